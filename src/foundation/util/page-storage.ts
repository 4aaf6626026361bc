/** Local storage, where there is one: a worker has none, and a page may be denied its own. */
export function pageStorage(): Storage | undefined {
  try {
    return globalThis.localStorage;
  } catch {
    return undefined;
  }
}
