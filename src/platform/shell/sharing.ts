import { readBlob } from './files.ts';
import { findPlugin, isShellPresent, MissingAbilityError } from './runtime.ts';

/**
 * Hands a picture to the user: through the phone's share sheet, from which it can be kept or sent, or as a download. False when
 * the user has thought better of it.
 */
export async function sharePicture(picture: Blob, fileName: string): Promise<boolean> {
  const plugin = findPlugin('plugins.socialsharing');
  if (plugin?.shareWithOptions) {
    const files = [await readBlob(picture, 'readAsDataURL')];
    return new Promise((resolve, reject) => {
      plugin.shareWithOptions(
        { files, subject: fileName },
        (result: any) => resolve(result?.completed !== false),
        (failure: unknown) => reject(new Error(String(failure))),
      );
    });
  }
  const file = new File([picture], fileName, { type: picture.type });
  const isPhone = isShellPresent() || matchMedia('(pointer: coarse)').matches;
  if (isPhone && navigator.canShare?.({ files: [file] })) {
    try {
      await navigator.share({ files: [file] });
      return true;
    } catch (failure) {
      if ((failure as Error).name === 'AbortError') return false;
      // The browser may think the touch too long ago.
      if (isShellPresent()) throw failure;
    }
  }
  // A web view has nowhere to put a download.
  if (isShellPresent()) throw new MissingAbilityError('way to share a picture');
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = fileName;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
  return true;
}
