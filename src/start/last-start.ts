import { keepText, pageStorage } from '../foundation/util/page-storage.ts';
import { startFiles } from './start-files.ts';
import { questionsOfLastStart, type Said, type SaidBefore } from './start-reads.ts';

/**
 * What the data service has said to a user's last start. It lies among the kept files and goes with them, and is only written when
 * all of them are there: whoever finds it can start without waiting for the service.
 */
const fileOf = (userId: string) => `LastStart/${userId}.json`;

/** Nothing for somebody who has never started here, so that nobody waits for that. */
export async function readLastStart(userId: string | null): Promise<SaidBefore> {
  if (!userId || questionsOfLastStart(userId).length === 0) return new Map();
  const entries = await startFiles.read(fileOf(userId));
  return new Map<string, Said>(Array.isArray(entries) ? entries : []);
}

export function keepLastStart(userId: string, said: SaidBefore): void {
  startFiles.write(fileOf(userId), [...said], (failure) => {
    // On a full device the former one is still there.
    if (failure) forgetLastStart(userId);
    else countStarts(0);
  });
}

/** The next start waits for the data service. */
export function forgetLastStart(userId: string | null): void {
  if (!userId) return;
  // That holds at once, and also where the database can't be written.
  countStarts(MOST_STARTS);
  startFiles.clear(fileOf(userId));
}

/** How many starts in a row go by what the service has said before. It may be the very thing that ends them too early to ask again. */
const MOST_STARTS = 3;

/** The place in local storage for their number. */
const STARTS = 'StartsWithoutNews';

/** Tells whether the number is kept. */
const countStarts = (starts: number): boolean => keepText(STARTS, String(starts));

/** Whether this start may go by it, which counts as one. */
export function mayUseLastStart(): boolean {
  const starts = Number(pageStorage()?.getItem(STARTS) ?? 0);
  return starts < MOST_STARTS && countStarts(starts + 1);
}
