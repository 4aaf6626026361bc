/** Milliseconds that a phone may take to show a screen of its own, and later to hand over what the user has made there. */
const LONGEST_WAIT = 10_000;

/** When their owners have had screens opened that have not ended. */
const opened = new WeakMap<object, number>();

/** When the user came back to the app. */
let returned = 0;
document.addEventListener('visibilitychange', () => {
  returned = performance.now();
});

/**
 * Opens a screen of the phone, such as its camera. Gives nothing while its owner still waits for one: a second tap comes before it
 * shows, or before the picture is there. One that never answers is given up.
 */
export async function openOnce<Result>(
  owner: object,
  open: () => Promise<Result>,
): Promise<Result | undefined> {
  const now = performance.now();
  const before = opened.get(owner);
  if (before !== undefined && now - Math.max(before, returned) < LONGEST_WAIT) return undefined;
  opened.set(owner, now);
  try {
    return await open();
  } finally {
    opened.delete(owner);
  }
}
