/*
 * Runs one audio recording and reports it through the command's events as well as the callbacks
 * given to exec. Without the phone shell it gives up at once. Android hands over to a recorder
 * looked up by name, and other phones use the shell's capture call; a clip from either path ends
 * in the same finish function. On the capture path a failure also fires cancelled.
 */
import { noteMediaLocation } from '../../edits/media/noted-locations.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { error, warn } from '../../foundation/util/log.ts';
import { canCaptureAudio, captureAudio } from '../../platform/shell/audio.ts';
import { isAndroid } from '../../platform/shell/device.ts';
import { openOnce } from '../../platform/shell/open-once.ts';
import { isShellPresent } from '../../platform/shell/runtime.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import { callIfGiven, type MediaResult, wholeNumberOr } from './media-result.ts';

interface AudioParameters {
  /** The longest clip in seconds; 0 for any length. The recorder on Android has no limit. */
  audioDuration: string;
  [name: string]: any;
}

const NOT_SUPPORTED = 'Not support capture audio';
const NOT_AVAILABLE = 'Audio Note is not available.';

/** Records a clip and tells where it lies: on Android with the app's own recorder, elsewhere with the phone's. */
export class CaptureAudioCommand extends AbstractCommand<AudioParameters> {
  static readonly icon = 'microphone';

  readonly commandExecuted = new QelEvent<MediaResult>();
  /** There is no clip, and none will come from this run. */
  readonly cancelled = new QelEvent<void>();

  protected override getDefaultParameters(): AudioParameters {
    return { audioDuration: '0' };
  }

  override getName(): string {
    return 'Record Audio Command';
  }

  override exec(success?: unknown, failure?: unknown): void {
    // Listeners of the event hear the result before the success callback does, and the test checks
    // that order.
    const finish = (result: MediaResult) => {
      this.commandExecuted._notify(result);
      callIfGiven(success, result);
    };
    const giveUp = () => this.cancelled._notify();
    if (!isShellPresent()) {
      error('The phone shell is missing, so no audio can be recorded.');
      showToast('Only the app on a phone can record.', { header: this.label });
      giveUp();
    } else if (isAndroid()) {
      const recorder = resolveName('Qel.Cookbook.DefaultAudioRecorder');
      // A reason from this recorder is an object with a message, not a plain text as on the
      // capture path. It doesn't fire cancelled, because the panel stays open and can still
      // deliver a clip.
      if (recorder) recorder.exec(finish, (reason: unknown) => callIfGiven(failure, reason), giveUp);
      else {
        error('Missing Default Audio Recorder Component');
        giveUp();
      }
    } else this.captureWithPhone(finish, failure);
  }

  private async captureWithPhone(finish: (result: MediaResult) => void, failure: unknown): Promise<void> {
    if (!canCaptureAudio()) {
      callIfGiven(failure, NOT_SUPPORTED);
      error(NOT_SUPPORTED);
      this.cancelled._notify();
      return;
    }
    let path: string | undefined;
    try {
      // A duration of '30' is passed on as 30, while a text such as 'long' becomes 0.
      path = await openOnce(this, () => captureAudio(wholeNumberOr(0, this.params.audioDuration)));
    } catch {
      callIfGiven(failure, NOT_AVAILABLE);
      warn(NOT_AVAILABLE);
      this.cancelled._notify();
      return;
    }
    // A second tap while the recorder is open ends here without a report, so one clip is announced
    // once.
    if (path === undefined) return;
    const value = path.startsWith('file://') ? path : `file://${path}`;
    noteMediaLocation(value);
    finish({ value });
  }
}
