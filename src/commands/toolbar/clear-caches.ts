import { responseCache } from '../../foundation/connection/response-cache.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { openDatabase } from '../../platform/database/database.ts';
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
        for (const table of tables) transaction.execute(`DROP TABLE IF EXISTS ${table}`);
      },
      (failure) => {
        logError(failure);
        showResult(`${name} could not be cleared: ${failure.message}`);
      },
      () => showResult(`${name} cleared.`),
    );
  }
}
