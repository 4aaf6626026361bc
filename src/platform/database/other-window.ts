import { POOL } from './messages.ts';

/** Milliseconds after which a window that was loaded again has the databases back. */
const RELOAD_TIME = 5000;

/** Whether a window has the databases. One that can't use them itself learns why. */
export async function areDatabasesTaken(): Promise<boolean> {
  const locks = await navigator.locks?.query();
  return locks?.held?.some(({ name }) => name === POOL) ?? false;
}

/** Waits until the window that has the databases is closed for good. */
export async function whenDatabasesAreFree(): Promise<void> {
  do {
    await navigator.locks.request(POOL, () => {});
    await new Promise((resolve) => setTimeout(resolve, RELOAD_TIME));
  } while (await areDatabasesTaken());
}
