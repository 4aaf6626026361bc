import { noteMediaLocation } from '../../edits/media/noted-locations.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { type AudioRecording, canRecordAudio, openRecording } from '../../platform/shell/audio.ts';
import { confirmNatively } from '../../platform/shell/dialogs.ts';
import { getTemporaryFolder } from '../../platform/shell/files.ts';
import { mostOfScreen } from '../../platform/shell/screen.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { SurfaceContainer } from '../../surfaces/container.ts';
import { callIfGiven, type MediaResult } from './media-result.ts';
import { RecorderCard } from './recorder-card.ts';

const NAME = 'Default Audio Recorder';
const TITLE = 'Audio Recorder';
const START_ANEW = 1;

/** What was asked for with one opening of the panel. */
interface Listeners {
  done: unknown;
  failed: unknown;
  /** The panel was closed without Done. */
  cancelled: unknown;
}

/** One file in the making. It reports to itself alone: a late report never reaches the next one. */
interface Clip {
  /** Counts the recordings of one opened panel. */
  number: number;
  location: string;
  recording: AudioRecording;
}

type Phase =
  | { name: 'rest' }
  | { name: 'recording'; clip: Clip }
  /** The device is still putting the file together. */
  | { name: 'stopped'; clip: Clip; isDoneWanted: boolean }
  /** The panel is gone, and with it whatever is still to come. */
  | { name: 'over' };

/** One opened panel, from the first look to Done. */
class RecorderRun {
  private container: SurfaceContainer | undefined;
  private readonly card = new RecorderCard({
    record: () => this.start(),
    stop: () => this.stop(),
    done: () => this.finish(),
  });
  private phase: Phase = { name: 'rest' };
  /** The newest that is complete. */
  private result: Pick<Clip, 'number' | 'location'> = { number: 0, location: '' };
  private lastNumber = 0;

  constructor(private readonly listeners: Listeners) {}

  get isRecording(): boolean {
    return this.phase.name === 'recording';
  }

  private isCurrent(clip: Clip): boolean {
    return 'clip' in this.phase && this.phase.clip === clip;
  }

  open(): void {
    const Factory = resolveName('Qel.Toolkit.UI.Surfaces.SurfaceContainerFactory');
    const parameters = {
      surfaceContainerType: 'modal',
      ...mostOfScreen(),
      title: TITLE,
      id: `AudioRecorder${getGuid()}`,
    };
    try {
      new Factory!().createSurfaceContainer(parameters, (container) => {
        this.container = container;
        container!.onDisposeListener?.addCallback(() => this.close());
        container!.render(this.card.element, () => container!.show());
      });
    } catch (failure) {
      error('Fail to open Audio Recorder');
      error(failure);
      showToast('The recorder can’t be opened.', { header: TITLE });
      this.close();
    }
  }

  private start(): void {
    if (this.isRecording) return;
    let clip: Clip | undefined;
    try {
      const location = `${getTemporaryFolder()}myrecording_${getGuid()}.wav`;
      const recording = openRecording(
        location,
        () => clip && this.complete(clip),
        (failure) => this.fail(clip, failure),
      );
      clip = { number: ++this.lastNumber, location, recording };
      // One that was stopped just now still completes; this one takes its place.
      this.phase = { name: 'recording', clip };
      recording.start();
      if (this.isCurrent(clip)) this.card.showRecording();
    } catch (failure) {
      this.fail(clip, { message: failure instanceof Error ? failure.message : String(failure) });
    }
  }

  private stop(): void {
    if (this.phase.name !== 'recording') return;
    const { clip } = this.phase;
    this.phase = { name: 'stopped', clip, isDoneWanted: false };
    this.card.showStopped();
    clip.recording.stop();
  }

  private complete(clip: Clip): void {
    clip.recording.release();
    const { phase } = this;
    if (phase.name === 'over') return;
    noteMediaLocation(clip.location);
    if (clip.number > this.result.number) this.result = clip;
    if (!this.isCurrent(clip)) return;
    this.phase = { name: 'rest' };
    // The device may end a recording by itself, as when a call comes in.
    if (phase.name === 'recording') this.card.showStopped();
    if (phase.name === 'stopped' && phase.isDoneWanted) this.finish();
  }

  private fail(clip: Clip | undefined, failure: { code?: number; message?: string }): void {
    const message = `recordAudio():Audio Error: ${failure.code}`;
    error(message);
    callIfGiven(this.listeners.failed, { message, ...failure });
    clip?.recording.release();
    if (clip && !this.isCurrent(clip)) return;
    this.phase = { name: 'rest' };
    this.card.showFailed(this.result.location !== '');
  }

  /** A recording that has been stopped but isn't complete is waited for. */
  private finish(): void {
    const { phase } = this;
    switch (phase.name) {
      case 'recording':
      case 'over':
        return;
      case 'stopped':
        phase.isDoneWanted = true;
        this.card.showWaiting();
        return;
      case 'rest':
        this.phase = { name: 'over' };
        this.container?.remove();
        callIfGiven(this.listeners.done, { value: this.result.location } satisfies MediaResult);
    }
  }

  /** The panel has gone. What was recorded without Done goes with it. */
  close(): void {
    const { phase } = this;
    if (phase.name === 'over') return;
    this.phase = { name: 'over' };
    if (phase.name === 'recording') phase.clip.recording.stop();
    if ('clip' in phase) phase.clip.recording.release();
    callIfGiven(this.listeners.cancelled, undefined);
  }

  /** Makes room for another run. */
  end(): void {
    this.close();
    this.container?.remove();
  }
}

let run: RecorderRun | undefined;

function open(listeners: Listeners): void {
  run?.end();
  run = new RecorderRun(listeners);
  run.open();
}

/** The app's own recorder, one for the whole app: a panel with one large button. */
export const DefaultAudioRecorder = {
  getName: () => NAME,

  /** It is always free: what runs is asked about when somebody else wants to record. */
  isEnabled: () => true,

  /** The status of no recording, which is all that it ever tells. */
  getStatus: () => 0,

  /** `done` gets the result, whose value is empty when nothing was recorded; `failed` what went wrong with a recording. */
  exec(done?: unknown, failed?: unknown, cancelled?: unknown): void {
    const listeners = { done, failed, cancelled };
    if (!canRecordAudio()) {
      error('Missing Audio Recorder Plugin!');
      showToast('This device can’t record.', { header: TITLE });
      callIfGiven(cancelled, undefined);
    } else if (run?.isRecording) {
      const answer = (button: number) => {
        if (button === START_ANEW) open(listeners);
        else callIfGiven(cancelled, undefined);
      };
      confirmNatively('Recorder is running. Do you want to start new recorder?', answer, TITLE);
    } else open(listeners);
  },
};
