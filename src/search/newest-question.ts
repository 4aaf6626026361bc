let newest = 0;

/** Tells from now on whether somebody has begun to look for something else since. */
export function followNewest(): () => boolean {
  const own = newest;
  return () => own === newest;
}

/**
 * Begins to look for something. On a slow line several questions are on their way at once, in any order; only the answer
 * to the newest one moves the map and opens a card. The function tells whether it still is the newest.
 */
export function askNewest(): () => boolean {
  newest++;
  return followNewest();
}
