import { findPlugin, isShellPresent } from './runtime.ts';

/** Pixels of a canvas beyond which an iPhone leaves it blank. */
const LARGEST_PICTURE = 4096 * 4096;

/** The user has chosen a file that this device can't draw: photos of iPhones (HEIC) are such on most others. */
export class UnreadablePicture extends Error {}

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
  return drawAnew(file, quality);
}

/** Upright, and no larger than the quality and the device's canvases allow. */
async function drawAnew(file: File, quality: number): Promise<string> {
  const address = URL.createObjectURL(file);
  try {
    const picture = new Image();
    await new Promise((resolve, reject) => {
      picture.onload = resolve;
      picture.onerror = () => reject(new UnreadablePicture(`${file.name} can't be read as a picture.`));
      picture.src = address;
    });
    const { naturalWidth, naturalHeight } = picture;
    const scale = Math.min(1, Math.sqrt(LARGEST_PICTURE / (naturalWidth * naturalHeight)));
    const canvas = document.createElement('canvas');
    canvas.width = Math.floor(naturalWidth * scale);
    canvas.height = Math.floor(naturalHeight * scale);
    const pen = canvas.getContext('2d')!;
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
    const drawn = canvas.toDataURL('image/jpeg', quality / 100);
    // Some phones keep the memory of a canvas for long after it is gone.
    canvas.width = canvas.height = 0;
    return drawn;
  } finally {
    URL.revokeObjectURL(address);
  }
}
