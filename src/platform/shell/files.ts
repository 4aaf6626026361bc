import { isAndroid } from './device.ts';
import { findPlugin, MissingAbilityError } from './runtime.ts';

function readBlob(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

/** The shell reports failures as records that hold only a code. */
function fileError(what: string, failure: any): Error {
  return new Error(`${what} (code ${failure?.code ?? failure}).`);
}

/** The file at a local address, as the camera and the recorder give it, as a data address with its whole content. */
export async function readAsDataAddress(address: string): Promise<string> {
  const resolveAddress = findPlugin('resolveLocalFileSystemURL');
  if (/^(data|blob):/i.test(address) || !resolveAddress) {
    const answer = await fetch(address);
    if (!answer.ok) throw new Error(`The file ${address} can not be read (status ${answer.status}).`);
    return readBlob(await answer.blob());
  }
  const file = await new Promise<Blob>((resolve, reject) => {
    const fail = (failure: any) => reject(fileError(`The file ${address} can not be read`, failure));
    resolveAddress(address, (entry: any) => entry.file(resolve, fail), fail);
  });
  return readBlob(file);
}

/** Address of the folder for recordings in the making, with "/" at the end. */
export function getTemporaryFolder(): string {
  const folders = findPlugin('cordova.file');
  const folder = isAndroid()
    ? folders?.externalCacheDirectory
    : (folders?.tempDirectory ?? folders?.cacheDirectory);
  if (!folder) throw new MissingAbilityError('folder for temporary files');
  return folder;
}

/** A text file that the app keeps for itself on the device. */
export interface KeptFile {
  read(): Promise<string>;
  /** Replaces the whole text. */
  write(text: string): Promise<void>;
}

/** Whether the app can keep files of its own; a browser can't. */
export function canKeepFiles(): boolean {
  return Boolean(findPlugin('cordova.file.dataDirectory'));
}

/** Opens a kept file, which is made when it is missing. */
export async function openKeptFile(name: string): Promise<KeptFile> {
  if (!canKeepFiles()) throw new MissingAbilityError('storage for files of the app');
  const entry = await new Promise<any>((resolve, reject) => {
    const fail = (failure: any) => reject(fileError(`The file ${name} can not be opened`, failure));
    findPlugin('resolveLocalFileSystemURL')(
      findPlugin('cordova.file.dataDirectory'),
      (folder: any) => folder.getFile(name, { create: true }, resolve, fail),
      fail,
    );
  });
  return {
    read: () =>
      new Promise((resolve, reject) => {
        entry.file((file: Blob) => {
          const reader = new FileReader();
          reader.onload = () => resolve(reader.result as string);
          reader.onerror = () => reject(reader.error);
          reader.readAsText(file);
        }, reject);
      }),
    write: (text) =>
      new Promise((resolve, reject) => {
        entry.createWriter((writer: any) => {
          writer.onerror = () => reject(fileError(`The file ${name} can not be written`, writer.error));
          writer.onwriteend = () => {
            writer.onwriteend = () => resolve();
            writer.write(new Blob([text], { type: 'text/plain' }));
          };
          writer.truncate(0);
        }, reject);
      }),
  };
}

/** The app's folders in which the camera, the album and the recorder leave their files. */
const MEDIA_FOLDERS = [
  'cacheDirectory',
  'externalCacheDirectory',
  'tempDirectory',
  'dataDirectory',
  'externalDataDirectory',
  'documentsDirectory',
];

/**
 * Whether a local address is a photo or recording of the app: a file below one of its media folders, one that the
 * user has picked from the album, or a picture that a browser gave with its whole content.
 */
export function isOwnMedia(address: string): boolean {
  if (/^(content:\/\/|data:(image|audio)\/)/i.test(address)) return true;
  const folders = findPlugin('cordova.file') ?? {};
  let path: string;
  try {
    path = decodeURIComponent(address);
  } catch {
    return false;
  }
  if (path.split(/[/\\]/).includes('..')) return false;
  return MEDIA_FOLDERS.some((name) => folders[name] && path.startsWith(decodeURIComponent(folders[name])));
}
