import { noteMediaLocation } from '../../edits/media/noted-locations.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { error } from '../../foundation/util/log.ts';
import { canTakePicture, takePicture, UnreadablePicture } from '../../platform/shell/camera.ts';
import { openOnce } from '../../platform/shell/open-once.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import { callIfGiven, type MediaResult, wholeNumberOr } from './media-result.ts';

/** Where a picture comes from. */
export const ImageSource = { CAMERA: 'CAMERA', ALBUM: 'ALBUM' } as const;

/** How cameras and albums say that the user went back. Whoever did needs no word about it. */
const CANCELLED = /cancel|no (image|picture)/i;

interface PhotoParameters {
  imageSource: string;
  /** From 0 to 100. */
  quality: string;
  [name: string]: any;
}

/** Takes a picture with the camera, or lets the user pick one from the album, and tells where it lies. */
export class TakePhotoCommand extends AbstractCommand<PhotoParameters> {
  static readonly icon = 'camera';

  readonly commandExecuted = new QelEvent<MediaResult>();
  /** There is no picture, and none will come from this run. */
  readonly cancelled = new QelEvent<void>();

  protected override getDefaultParameters(): PhotoParameters {
    return { imageSource: ImageSource.CAMERA, quality: '50' };
  }

  override getName(): string {
    return 'Take Photo Command';
  }

  override async exec(success?: unknown, failure?: unknown): Promise<void> {
    const fail = (message: string) => {
      callIfGiven(failure, message);
      this.cancelled._notify();
    };
    if (!canTakePicture()) {
      error('Photo Feature Not Supported');
      showToast('This device has no camera.', { header: this.label });
      fail('Photo Feature Not Supported');
      return;
    }
    const { imageSource, quality } = this.params;
    const isAlbum = String(imageSource).toUpperCase() === ImageSource.ALBUM;
    const source = isAlbum ? 'album' : 'camera';
    let location: string | undefined;
    try {
      location = await openOnce(this, () => takePicture({ source, quality: wholeNumberOr(50, quality) }));
    } catch (reason) {
      if (!CANCELLED.test(String(reason))) {
        const advice =
          reason instanceof UnreadablePicture
            ? 'This device can’t read that file. Choose a photo of another kind, such as JPEG.'
            : 'Look in the phone’s settings whether the app may use the camera.';
        showToast(advice, { header: 'There is no photo' });
      }
      fail('Photo Not Captured');
      return;
    }
    if (location === undefined) return;
    noteMediaLocation(location);
    callIfGiven(success, location);
    this.commandExecuted._notify({ value: location });
  }
}
