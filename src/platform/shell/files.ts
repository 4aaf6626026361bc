import { isAndroid } from './device.ts';
import { findPlugin, MissingAbilityError } from './runtime.ts';

/** The shell's own file objects can be read in no other way. */
export function readBlob(blob: Blob, form: 'readAsText' | 'readAsDataURL'): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader[form](blob);
  });
}

/** Calls the shell, which reports a failure as a record that holds only a code; `complaint` says what went wrong. */
function askShell<Result>(
  complaint: string,
  call: (done: (result: Result) => void, fail: (failure: any) => void) => void,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    call(resolve, (failure) => reject(new Error(`${complaint} (code ${failure?.code ?? failure}).`)));
  });
}

/** The file at a local address, as the camera and the recorder give it, as a data address with its whole content. */
export async function readAsDataAddress(address: string): Promise<string> {
  const resolveAddress = findPlugin('resolveLocalFileSystemURL');
  if (/^(data|blob):/i.test(address) || !resolveAddress) {
    const answer = await fetch(address);
    if (!answer.ok) throw new Error(`The file ${address} can not be read (status ${answer.status}).`);
    return readBlob(await answer.blob(), 'readAsDataURL');
  }
  const file = await askShell<Blob>(`The file ${address} can not be read`, (done, fail) =>
    resolveAddress(address, (entry: any) => entry.file(done, fail), fail),
  );
  return readBlob(file, 'readAsDataURL');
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
  const entry = await askShell<any>(`The file ${name} can not be opened`, (done, fail) =>
    findPlugin('resolveLocalFileSystemURL')(
      findPlugin('cordova.file.dataDirectory'),
      (folder: any) => folder.getFile(name, { create: true }, done, fail),
      fail,
    ),
  );
  const notWritten = `The file ${name} can not be written`;
  return {
    async read() {
      const file = await askShell<Blob>(`The file ${name} can not be read`, (done, fail) =>
        entry.file(done, fail),
      );
      return readBlob(file, 'readAsText');
    },
    async write(text) {
      const writer = await askShell<any>(notWritten, (done, fail) => entry.createWriter(done, fail));
      const finish = (start: () => void) =>
        askShell<void>(notWritten, (done, fail) => {
          writer.onerror = () => fail(writer.error);
          writer.onwriteend = () => done();
          start();
        });
      await finish(() => writer.truncate(0));
      await finish(() => writer.write(new Blob([text], { type: 'text/plain' })));
    },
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

/** A file by the app's folder that it lies in and its path below that. */
export interface MediaPlace {
  folder: string;
  path: string;
}

/** Where a file of the app lies; undefined for a file elsewhere. */
export function placeOf(address: string): MediaPlace | undefined {
  const folders = findPlugin('cordova.file') ?? {};
  const folder = MEDIA_FOLDERS.find((name) => folders[name] && address.startsWith(folders[name]));
  return folder === undefined ? undefined : { folder, path: address.slice(folders[folder].length) };
}

export function addressOfPlace({ folder, path }: MediaPlace): string | undefined {
  const address = findPlugin('cordova.file')?.[folder];
  return address && address + path;
}
