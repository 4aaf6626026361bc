/**
 * Keeps blobs in one IndexedDB store under their full location and hands them out through file,
 * folder and writer objects that answer by callback. A location that ends with a slash resolves to
 * a folder, which is never stored, and any other to a file if it has content. All of them go
 * through the same read and write, which wait for one shared opening of the database.
 */
type Callback = (value?: any) => void;

const NOT_FOUND = { code: 1 };

function answerOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** The files of the phone by their locations, in a database of the browser. Its folders are there when they are asked for. */
export function openFiles() {
  const opening = indexedDB.open('phone-files', 1);
  // Runs only when the browser has no database of this version yet, the one time a store may be
  // created. Another store needs a higher version number above.
  opening.onupgradeneeded = () => opening.result.createObjectStore('files');
  const database = answerOf(opening);

  const read = async (location: string): Promise<Blob | undefined> =>
    answerOf((await database).transaction('files').objectStore('files').get(location));

  const write = async (location: string, content: Blob): Promise<void> => {
    const store = (await database).transaction('files', 'readwrite').objectStore('files');
    // The transaction's end counts, not the put's success, because it can still abort after that.
    // Nothing is awaited before the put, since an idle transaction closes by itself.
    const kept = new Promise<void>((resolve, reject) => {
      store.transaction.oncomplete = () => resolve();
      store.transaction.onabort = () => reject(store.transaction.error);
    });
    store.put(content, location);
    await kept;
  };

  /** What can be done with a file, in the shape of the shell's plugin. */
  const fileAt = (location: string) => ({
    isFile: true,
    toURL: () => location,
    file: (done: Callback, fail: Callback) =>
      read(location).then((content) => (content ? done(content) : fail(NOT_FOUND)), fail),
    createWriter: (done: Callback) => {
      const writer: any = {
        truncate: (size: number) => end(read(location).then((content) => content!.slice(0, size))),
        // Adds at the end: 5 bytes written to a file of 10 give 15.
        write: (added: Blob) => end(read(location).then((content) => new Blob([content!, added]))),
      };
      // The catch stands before the last step, so onwriteend follows a failure too, after error is
      // set and onerror has been called.
      const end = (content: Promise<Blob>) =>
        content
          .then((changed) => write(location, changed))
          .catch((failure) => {
            writer.error = failure;
            writer.onerror?.();
          })
          .then(() => writer.onwriteend?.());
      done(writer);
    },
  });

  const folderAt = (location: string) => ({
    isDirectory: true,
    toURL: () => location,
    async getFile(name: string, { create = false }: { create?: boolean }, done: Callback, fail: Callback) {
      const content = await read(location + name);
      // An empty Blob is truthy, so a file without bytes counts as there.
      if (!content && !create) {
        fail(NOT_FOUND);
        return;
      }
      if (!content) await write(location + name, new Blob());
      done(fileAt(location + name));
    },
  });

  return {
    read,
    write,
    async resolve(location: string, done: Callback, fail: Callback): Promise<void> {
      if (location.endsWith('/')) done(folderAt(location));
      else if (await read(location)) done(fileAt(location));
      else fail(NOT_FOUND);
    },
  };
}
