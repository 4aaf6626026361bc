import { warn } from './log.ts';

/** Local storage, where there is one: a worker has none, and a page may be denied its own. */
export function pageStorage(): Storage | undefined {
  try {
    return globalThis.localStorage;
  } catch {
    return undefined;
  }
}

/** Keeps a text under that name. False where there is no room: whoever can do without goes on. */
export function keepText(name: string, text: string): boolean {
  try {
    const storage = pageStorage();
    storage?.setItem(name, text);
    return storage !== undefined;
  } catch (failure) {
    warn(failure);
    return false;
  }
}
