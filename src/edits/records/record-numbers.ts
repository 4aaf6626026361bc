import { error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { BrowserTextStore } from '../text-store.ts';

/** New records are named after their session and a whole number below this one. */
export const NUMBER_LIMIT = 1_000_000_000;

/**
 * Numbers of records are counted in seconds from here on wherever a start can't know the last one. Long ago, so that a device whose
 * clock is some years behind gets high numbers too. Milliseconds since 1970.
 */
const FIRST_DAY = Date.UTC(2020, 0, 1);

/** So many numbers a page takes for itself at once. */
const PORTION = 1000;

/** Milliseconds to wait for the browser's database. */
const DATABASE_WAIT = 3000;

/** Without the database, pages that follow each other at once are kept apart by chance. */
const SPREAD = 100_000;

const NEXT = 'next';

/** What stands here is on the disk as soon as it is written, and no two windows write at once. */
const reserved = new BrowserTextStore('record-numbers');

/**
 * Takes a portion of numbers that no other page has given to new records, or will, and gives the first of them. A number used twice would
 * cost a record. `used` are numbers of records that are known. Local storage can't tell the last one: browsers write it to the disk
 * late, and a phone may end the app before.
 */
export async function reserveNumbers(...used: number[]): Promise<number> {
  const above = (...numbers: number[]) =>
    Math.max(1, ...numbers.filter((number) => number > 0 && number < NUMBER_LIMIT - PORTION));
  const first = above(Math.floor((Date.now() - FIRST_DAY) / 1000), ...used.map((number) => number + 1));
  const raised = reserved.change(NEXT, (next) => String(above(first, Number(next)) + PORTION));
  const end = await within(DATABASE_WAIT, raised).catch(logError);
  return end ? Number(end) - PORTION : first + Math.floor(Math.random() * SPREAD);
}

/** Whether a page that has come to this number takes further ones: it still has some until they are there. */
export const needsNumbers = (number: number): boolean => number % (PORTION / 2) === 0;
