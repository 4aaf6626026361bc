/** The answer to a request to the browser's own database. */
export function answerOf<Answer>(request: IDBRequest<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** Resolves only when the change is on the disk: the page may reload right after it. A full storage shows only here. */
export function whenWritten(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });
}

/** A hidden frame, and with it a way to the databases of its own. */
let frame: HTMLIFrameElement | undefined;

export const factory = (): IDBFactory => frame?.contentWindow?.indexedDB ?? indexedDB;

/**
 * Opens one of the browser's own databases; whoever holds it hears when it is closed, and opens it again.
 *
 * Another version of the app may need more stores: a window that is open makes way for it, and whoever goes back to this version
 * finds his own stores all the same, since it asks for no number.
 *
 * An iPhone may end the process that has the databases while the app rests. From then on WebKit opens none for the page ("Refresh the page
 * to try again"), but it does for a new frame: what the user has entered needn't go with the page.
 */
export async function openStores(
  name: string,
  stores: readonly string[],
  closed: () => void,
): Promise<IDBDatabase> {
  const open = async (from: IDBFactory, version?: number): Promise<IDBDatabase> => {
    const request = from.open(name, version);
    const missing = () => stores.filter((store) => !request.result.objectStoreNames.contains(store));
    request.onupgradeneeded = () => {
      for (const store of missing()) request.result.createObjectStore(store);
    };
    const database = await answerOf(request);
    if (missing().length > 0) {
      // Somebody is deleting it, or has ended in the middle of that.
      database.close();
      return open(from, database.version + 1);
    }
    database.onclose = closed;
    database.onversionchange = () => {
      database.close();
      closed();
    };
    return database;
  };
  const tried = factory();
  try {
    return await open(tried);
  } catch (failure) {
    if (!/server lost/i.test((failure as Error | null)?.message ?? '')) throw failure;
    // Another one may have made the frame meanwhile.
    if (factory() === tried) {
      frame?.remove();
      frame = document.createElement('iframe');
      frame.hidden = true;
      document.documentElement.append(frame);
    }
    return open(factory());
  }
}
