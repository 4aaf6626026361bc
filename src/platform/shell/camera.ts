import { findPlugin, isShellPresent } from './runtime.ts';

export interface PictureOptions {
  source: 'camera' | 'album';
  /** From 0 to 100. */
  quality: number;
}

/** A browser has no camera plugin, but lets the user take or choose a file. */
export function canTakePicture(): boolean {
  return Boolean(findPlugin('navigator.camera')) || !isShellPresent();
}

/**
 * Asks the user for one picture and gives its location: in the shell that of a file, in a browser a data address.
 * Fails when the user gives none.
 */
export function takePicture({ source, quality }: PictureOptions): Promise<string> {
  const plugin = findPlugin('navigator.camera');
  if (!plugin) return choosePicture(source, quality);
  const names = findPlugin('Camera');
  return new Promise((resolve, reject) => {
    plugin.getPicture(resolve, (failure: unknown) => reject(new Error(String(failure))), {
      quality,
      destinationType: names.DestinationType.FILE_URI,
      sourceType:
        source === 'album' ? names.PictureSourceType.SAVEDPHOTOALBUM : names.PictureSourceType.CAMERA,
      correctOrientation: true,
      mediaType: names.MediaType.PICTURE,
    });
  });
}

async function choosePicture(source: string, quality: number): Promise<string> {
  const file = await new Promise<File>((resolve, reject) => {
    // An iPhone can lose what is chosen in an element outside of the page.
    const input = document.body.appendChild(document.createElement('input'));
    input.hidden = true;
    input.type = 'file';
    input.accept = 'image/*';
    if (source === 'camera') input.setAttribute('capture', 'environment');
    const finish = () => {
      input.remove();
      const chosen = input.files?.[0];
      if (chosen) resolve(chosen);
      else reject(new Error('No picture was chosen.'));
    };
    input.addEventListener('change', finish);
    input.addEventListener('cancel', finish);
    input.click();
  });

  // Drawn anew: upright, and no larger than the quality asks for.
  const picture = await createImageBitmap(file, { imageOrientation: 'from-image' });
  const canvas = document.createElement('canvas');
  canvas.width = picture.width;
  canvas.height = picture.height;
  canvas.getContext('2d')!.drawImage(picture, 0, 0);
  picture.close();
  return canvas.toDataURL('image/jpeg', quality / 100);
}
