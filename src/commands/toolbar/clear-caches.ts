import { responseCache } from '../../foundation/connection/response-cache.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { Resources } from '../../foundation/registries/resources.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { keepDescription } from '../../offline/kept-files/answers-from-device.ts';
import { deviceCache } from '../../offline/kept-files/device-cache.ts';
import { FileCacheManager } from '../../offline/kept-files/file-cache-manager.ts';
import { openDatabase, type Row, type Transaction } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { showConfirm } from '../../platform/widgets/alert.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { isServiceThere } from './service-there.ts';

/** Tells of each table on the device which of its rows the data service has. Without it, what waits is never sent. */
const BOOKMARKS = 'LastSyncIdTable';

function unlessRowsWait(transaction: Transaction, drop: () => void): void {
  const goOn = () => 'continue';
  const look = ([bookmark, ...others]: Row[]) => {
    if (!bookmark) {
      drop();
      return;
    }
    const sql = `SELECT 1 FROM ${quoted(bookmark.tableName)} WHERE _SEQ_ID > ? LIMIT 1`;
    transaction.execute(
      sql,
      [bookmark.lastRowId],
      ({ rows }) => {
        if (rows.length === 0) look(others);
      },
      () => {
        // A table that is gone has no rows.
        look(others);
        return 'continue';
      },
    );
  };
  transaction.execute(`SELECT tableName, lastRowId FROM ${BOOKMARKS}`, [], ({ rows }) => look(rows), goOn);
}

/** Tables that can be had again from the data service. The user's own lie elsewhere. */
const APPLICATION_TABLES = [
  BOOKMARKS,
  'LocalActivityPlanClass',
  'LocalUnitConversionTable',
  'LocalVectorImages',
];

function clearApplicationCache(): Promise<void> {
  return openDatabase('appDBs', { isCache: true }).transaction((transaction) => {
    for (const table of APPLICATION_TABLES) {
      const drop = () => transaction.execute(`DROP TABLE IF EXISTS ${table}`);
      if (table === BOOKMARKS) unlessRowsWait(transaction, drop);
      else drop();
    }
  });
}

/** Milliseconds before the second try to get the files back. Each pause after it is twice as long. */
const FIRST_PAUSE = 30_000;

/** Brings back what lists, forms and the next start without a network need, on a bad line in several tries. */
async function fetchAgain(): Promise<void> {
  for (const resource of Object.values(Resources)) {
    if (resource.getMetadata()?.Permissions != null) keepDescription(resource).catch(logError);
  }
  for (let pause = FIRST_PAUSE; !(await FileCacheManager.runAgain().catch(() => false)); pause *= 2) {
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}

const NOTHING_LEFT =
  'There is no connection. Without these files, lists and forms stay empty, and the app can’t be started again until ' +
  'the connection is back.';

/** Drops what is kept of the data service, says of each database how that ended, and fetches the files anew. */
export async function clearCaches(): Promise<void> {
  const isSure = async () =>
    (await showConfirm(NOTHING_LEFT, { buttons: ['Clear', 'Cancel'], isDanger: true })) === 1;
  if (!(await isServiceThere()) && !(await isSure())) return;
  responseCache.clearAll();
  const endNotice = tellWhenSlow('Clearing…');
  const tell = (name: string, work: Promise<void>) =>
    work.then(
      () => showToast(`${name} cleared.`),
      (failure) => {
        logError(failure);
        showToast(`${name} could not be cleared: ${errorMessage(failure)}`);
      },
    );
  await Promise.all([
    tell('Record cache', deviceCache.clearAll()),
    tell('Application cache', clearApplicationCache()),
  ]);
  endNotice();
  fetchAgain();
}
