/** Contents of photos and recordings that wait to be sent, as data addresses by their ids. */
export interface PictureStore {
  put(id: string, content: string): Promise<void>;
  get(id: string): Promise<string | undefined>;
  remove(id: string): Promise<void>;
  ids(): Promise<string[]>;
}

const DATABASE = 'waiting-edits';
const PICTURES = 'pictures';

function answerOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** In the browser's database, which has room for more than the text storage. */
export class BrowserPictureStore implements PictureStore {
  /**
   * The promise is kept rather than the database, so calls that come while it is still opening
   * share one connection.
   */
  private database: Promise<IDBDatabase> | undefined;

  private open(): Promise<IDBDatabase> {
    this.database ??= new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open(DATABASE, 1);
      // Runs when the browser has no database of this name yet. The store is made without a key
      // path, so `put` has to hand over the id as the key.
      request.onupgradeneeded = () => request.result.createObjectStore(PICTURES);
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    }).catch((failure) => {
      // A failed opening is forgotten, so the next call tries again instead of getting the same
      // failure.
      this.database = undefined;
      throw failure;
    });
    return this.database;
  }

  private async store(mode: IDBTransactionMode): Promise<IDBObjectStore> {
    // With 'strict', the browser is asked to report the end of a transaction only once its data is
    // on the disk.
    return (await this.open()).transaction(PICTURES, mode, { durability: 'strict' }).objectStore(PICTURES);
  }

  async put(id: string, content: string): Promise<void> {
    // The request has to follow at once: a transaction with no request left ends by itself, so
    // nothing slow may be awaited in between.
    const store = await this.store('readwrite');
    // A full storage shows only when the transaction ends.
    const isWritten = new Promise<void>((resolve, reject) => {
      store.transaction.oncomplete = () => resolve();
      store.transaction.onabort = () => reject(store.transaction.error);
    });
    store.put(content, id);
    await isWritten;
  }

  async get(id: string): Promise<string | undefined> {
    return answerOf((await this.store('readonly')).get(id));
  }

  async remove(id: string): Promise<void> {
    await answerOf((await this.store('readwrite')).delete(id));
  }

  async ids(): Promise<string[]> {
    return (await answerOf((await this.store('readonly')).getAllKeys())).map(String);
  }
}
