import { within } from '../foundation/util/within.ts';
import { deviceCache } from '../offline/kept-files/device-cache.ts';
import { questionsOfLastStart, type Said, type SaidBefore } from './start-reads.ts';

/**
 * What the data service has said to a user's last start. It lies among the kept files and goes with them, and is only written when
 * all of them are there: whoever finds it can start without waiting for the service.
 */
const fileOf = (userId: string) => `LastStart/${userId}.json`;

const FORM = { outputformat: 'json' };

/** Milliseconds for which a start waits for the device's databases: another window may have them. */
const DATABASE_WAIT = 1000;

/** Nothing for somebody who has never started here, so that nobody waits for that. */
export async function readLastStart(userId: string | null): Promise<SaidBefore> {
  if (!userId || questionsOfLastStart(userId).length === 0) return new Map();
  const entries = await within(
    DATABASE_WAIT,
    new Promise<[string, Said][] | undefined>((resolve) =>
      deviceCache.get('getfile', fileOf(userId), FORM, resolve),
    ),
  );
  return new Map(Array.isArray(entries) ? entries : []);
}

export function keepLastStart(userId: string, said: SaidBefore): void {
  deviceCache.set('getfile', fileOf(userId), [...said], FORM);
}

/** The next start waits for the data service. */
export function forgetLastStart(userId: string): void {
  deviceCache.clear('getfile', fileOf(userId));
}
