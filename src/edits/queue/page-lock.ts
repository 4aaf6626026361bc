const LOCK = 'field client: edits';

/** Calls back once no other window of the app writes and sends edits; this one then does until it is closed. */
export function claimEdits(granted: () => void): void {
  if (!navigator.locks) {
    granted();
    return;
  }
  const hold = () => {
    granted();
    return new Promise<void>(() => {});
  };
  // A page that may not lock has no storage to share either.
  navigator.locks.request(LOCK, hold).catch(granted);
}
