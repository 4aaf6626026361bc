import { hasDatabases } from './browser-database.ts';
import { POOL } from './messages.ts';

/** Milliseconds between two looks. A window that is loaded again has the databases back before the second. */
const RELOAD_TIME = 5000;

/** Whether a window has the databases. One that can't use them itself learns why. */
export async function areDatabasesTaken(): Promise<boolean> {
  const locks = await navigator.locks?.query();
  return locks?.held?.some(({ name }) => name === POOL) ?? false;
}

/**
 * Waits until the window that had the databases is closed for good. Whatever here asks for them next takes them: then they count
 * as free too.
 */
export async function whenDatabasesAreFree(pause = RELOAD_TIME): Promise<void> {
  for (let looks = 0; looks < 2; ) {
    await new Promise((resolve) => setTimeout(resolve, pause));
    looks = hasDatabases() || !(await areDatabasesTaken()) ? looks + 1 : 0;
  }
}
