import { responseCache } from '../../foundation/connection/response-cache.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { deviceCache } from '../../offline/kept-files/device-cache.ts';
import { openDatabase, type Row, type Transaction } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';

/** Databases with tables that can be had again from the data service. The user's own tables lie elsewhere. */
const CACHES = [
  {
    database: '_RECORD_CACHE_',
    name: 'Record cache',
    tables: ['BROWSEPATHTABLE', 'FILETABLE', 'QUERYTABLE', 'RECORDTABLE'],
  },
  {
    database: 'appDBs',
    name: 'Application cache',
    tables: ['LastSyncIdTable', 'LocalActivityPlanClass', 'LocalUnitConversionTable', 'LocalVectorImages'],
  },
];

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

/** Drops what is kept of the data service, and says of each database how that ended. */
export function clearCaches(): void {
  responseCache.clearAll();
  const finishOne = countDown(CACHES.length, tellWhenSlow('Clearing…'));
  const showResult = (text: string) => {
    finishOne();
    showToast(text);
  };
  for (const { database, name, tables } of CACHES) {
    openDatabase(database, { isCache: true }).transaction(
      (transaction) => {
        for (const table of tables) {
          const drop = () => transaction.execute(`DROP TABLE IF EXISTS ${table}`);
          if (table === BOOKMARKS) unlessRowsWait(transaction, drop);
          else drop();
        }
      },
      (failure) => {
        logError(failure);
        showResult(`${name} could not be cleared: ${failure.message}`);
      },
      () => {
        deviceCache.tablesChanged();
        showResult(`${name} cleared.`);
      },
    );
  }
}
