/** Milliseconds that the phone may take to show a screen of its own. Whoever taps after that has none before him. */
const LONGEST_OPENING = 3000;

/** When their owners have had screens opened that have not ended. */
const opened = new WeakMap<object, number>();

/**
 * Opens a screen of the phone, such as its camera. Gives nothing when its owner has just done so: the second half of a double tap
 * comes before it shows.
 */
export async function openOnce<Result>(
  owner: object,
  open: () => Promise<Result>,
): Promise<Result | undefined> {
  const now = performance.now();
  if (now - (opened.get(owner) ?? Number.NEGATIVE_INFINITY) < LONGEST_OPENING) return undefined;
  opened.set(owner, now);
  try {
    return await open();
  } finally {
    opened.delete(owner);
  }
}
