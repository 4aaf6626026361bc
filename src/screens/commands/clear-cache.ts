import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import { responseCache } from '../../foundation/connection/response-cache.ts';
import { SilentEvent } from '../../foundation/events/event.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { deviceCache } from '../../offline/kept-files/device-cache.ts';
import { openDatabase } from '../../platform/database/database.ts';

const TABLES = ['BROWSEPATHTABLE', 'FILETABLE'];

/** Forgets the files and folder listings that are kept on the device; both kinds, or neither. */
export class ClearCache extends AbstractCommand<{ DbName: string; DbSize: string }> {
  readonly commandExecuted = new SilentEvent();

  protected override getDefaultParameters() {
    // The size was an estimate for the database; today it grows as it needs to.
    return { DbName: '_RECORD_CACHE_', DbSize: '50000' };
  }

  override getName(): string {
    return 'Clear Cache Command';
  }

  override exec(): void {
    responseCache.clearAll();
    const cleared = openDatabase(this.params.DbName, { isCache: true }).transaction((transaction) => {
      for (const table of TABLES) {
        transaction.execute(`DELETE FROM ${table}`, [], undefined, () => error(`${table} does not exist`));
      }
      debug('Record cache cleared.');
    });
    cleared.then(() => deviceCache.tablesChanged()).catch(error);
  }
}
