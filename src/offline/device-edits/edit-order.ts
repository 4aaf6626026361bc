import type { ActionEntry } from '../../edits/edit-versions.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { recordName } from '../../records/key-fields.ts';
import type { Record } from '../../records/record.ts';
import { isUnsent } from '../replication/device-tables.ts';
import { idOf } from './left-to-service.ts';

/**
 * Some changes of a record go into its table, and others straight to the data service. Tells on which side the latest is: one that
 * passed it would undo it, or be refused.
 */
export class EditOrder {
  /** Records that the data service has got past their tables, by resource and key, with the last row that these had then. */
  private readonly arrived = new Map<string, Promise<number>>();

  constructor(private readonly databaseName: string) {}

  noteArrivals(actions: ActionEntry[]): void {
    for (const { action, resource, recordKeys = [] } of actions) {
      if (action === 'Replicate') continue;
      const last = this.findLastRow(resource);
      for (const key of recordKeys) this.arrived.set(recordName(resource, key), last);
    }
  }

  /** Whether the table has yet to hear of a change that the data service has got past it. */
  async isBehind(tableName: string, record: Record, { resource, recordKeys }: ActionEntry): Promise<boolean> {
    const last = await this.arrived.get(recordName(resource, recordKeys?.[0]));
    return last !== undefined && !(await this.hasRow(tableName, record, last));
  }

  /** Whether the data service has yet to get a change out of the table. */
  async isUnsent(tableName: string, record: Record): Promise<boolean> {
    const table = resolveName('Qel.Core.LocalCache')?.getTableStatus(tableName)?.table ?? {};
    const waits = isUnsent(table, 'own');
    const sql = `EXISTS (SELECT 1 FROM ${quoted(tableName)} AS own WHERE _QEL_ID = ? AND ${waits})`;
    return (await this.findNumber(sql, [idOf(record), tableName])) > 0;
  }

  /** Whether the table has ever had the record. */
  isKnown(tableName: string, record: Record): Promise<boolean> {
    return this.hasRow(tableName, record, 0);
  }

  /** Whether a version of the record stands behind that row of its table. */
  private async hasRow(tableName: string, record: Record, last: number): Promise<boolean> {
    const sql = `(SELECT max(_SEQ_ID) FROM ${quoted(tableName)} WHERE _QEL_ID = ?)`;
    return (await this.findNumber(sql, [idOf(record)])) > last;
  }

  private async findLastRow(resource: string): Promise<number> {
    const sql = 'SELECT tableName FROM LastSyncIdTable WHERE resourceName = ?';
    const tables = openDatabase(this.databaseName).read(sql, [resource.toLowerCase()]);
    const [table] = await tables.catch(() => []);
    return table ? this.findNumber(`(SELECT max(_SEQ_ID) FROM ${quoted(table.tableName)})`) : 0;
  }

  private async findNumber(sql: string, values: string[] = []): Promise<number> {
    const rows = await openDatabase(this.databaseName)
      .read(`SELECT ${sql} AS number`, values)
      .catch(() => []);
    return rows[0]?.number ?? 0;
  }
}
