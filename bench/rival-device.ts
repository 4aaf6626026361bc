import { column, PowerSyncDatabase, Schema, Table, WASQLiteVFS } from '@powersync/web';
import workerAddress from '@powersync/web/bundled_worker?url';
import type { ServerRow } from '../src/foundation/connection/types.ts';

/** Stands in the texts of a batch where the numbers of its rows begin. */
const ROUND = '#round#';

/**
 * The test runner has wrapped the worker's imports in a function that only pages have, and the worker looks for its files
 * beside its own address: it is given both first.
 */
function startWorker(): Worker {
  const address = new URL(workerAddress, location.href).href;
  const setting = `
    globalThis.__vitest_browser_runner__ = { wrapDynamicImport: (load) => load() };
    Object.defineProperty(globalThis, 'location', { value: new URL('${address}') });`;
  const program = `
    import 'data:text/javascript,${encodeURIComponent(setting).replaceAll("'", '%27')}';
    import '${address}';`;
  const blob = new Blob([program], { type: 'text/javascript' });
  return new Worker(URL.createObjectURL(blob), { type: 'module' });
}

/** Fields that an index is made of, by its name. */
export type Indexes = Record<string, string[]>;

/**
 * A table of PowerSync's web client. It is given the lines that its service would send, so that it needs none. It keeps
 * its files in the quickest of its ways.
 */
export class RivalTable {
  private round = 0;
  private readonly database: PowerSyncDatabase;

  constructor(
    private readonly name: string,
    fields: string[],
    indexes: Indexes,
  ) {
    const columns = Object.fromEntries(fields.map((field) => [field, column.text]));
    this.database = new PowerSyncDatabase({
      schema: new Schema({ [name]: new Table(columns, { indexes }) }),
      database: {
        dbFilename: `${name}.db`,
        worker: startWorker,
        enableMultiTabs: false,
        vfs: WASQLiteVFS.OPFSWriteAheadVFS,
      },
    });
  }

  async open(): Promise<void> {
    await this.database.init();
    await this.control('start', '{}');
    await this.control('connection', 'established');
  }

  /** The line that brings the rows. Its numbers are filled in when it is applied, so that it can come again. */
  batchOf(rows: ServerRow[]): string {
    const data = rows.map((row, index) => ({
      op_id: `${ROUND}${String(index).padStart(6, '0')}`,
      op: 'PUT',
      object_type: this.name,
      object_id: row._QEL_ID,
      subkey: '',
      checksum: 0,
      data: JSON.stringify(row),
    }));
    return JSON.stringify({ data: { bucket: 'all', data, has_more: false } });
  }

  /** Takes a batch, and shows it in the table. */
  async apply(batch: string): Promise<void> {
    const round = String(++this.round);
    const last = `${round}999999`;
    const buckets = [{ bucket: 'all', checksum: 0, priority: 3 }];
    await this.control('line_text', JSON.stringify({ checkpoint: { last_op_id: last, buckets } }));
    await this.control('line_text', batch.replaceAll(ROUND, round));
    await this.control('line_text', JSON.stringify({ checkpoint_complete: { last_op_id: last } }));
  }

  async values(field: string): Promise<unknown[]> {
    const rows = await this.database.getAll<{ value: unknown }>(
      `SELECT "${field}" AS value FROM "${this.name}"`,
    );
    return rows.map(({ value }) => value);
  }

  private async control(command: string, payload: string): Promise<void> {
    await this.database.writeTransaction((transaction) =>
      transaction.execute('SELECT powersync_control(?, ?)', [command, payload]),
    );
  }
}
