import type { Rank } from './line.ts';

/**
 * How long a request waits for its answer, in milliseconds. It counts as lost when nothing has come for so long; what is sent takes
 * its time beside that. A caller with a reason of his own, such as a setting, gives another limit. Threads load this file too.
 */

const LONGEST_SILENCE: Record<Rank, number> = {
  asked: 60_000,
  // The layer asks again, and draws what it has.
  records: 30_000,
  ground: 90_000,
  names: 90_000,
  sharpGround: 90_000,
  ahead: 60_000,
  spare: 60_000,
};

/** The app asks afterwards what has arrived of an edit. */
const EDIT_SILENCE = 20_000;

/** All later edits of a record wait until the app knows what has become of one. */
export const DOUBT_LIMIT = 10_000;

/** Photos and recordings take their time on a weak line, and on the server. */
const MEDIA_LIMIT = 300_000;

/** Characters in a millisecond on a line that is barely one. */
const SLOWEST = 2;

export const silenceLimit = (rank: Rank, sent = 0) =>
  Math.min(LONGEST_SILENCE[rank] + sent / SLOWEST, MEDIA_LIMIT);

export const editLimit = (sent: number, hasMedia: boolean) =>
  hasMedia ? MEDIA_LIMIT : EDIT_SILENCE + sent / SLOWEST;
