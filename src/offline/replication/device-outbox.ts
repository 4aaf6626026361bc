import type { Outbox, UnacceptedEdit, WaitingEdit } from '../../edits/queue/waiting-edits.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import type { Row } from '../../platform/database/database.ts';
import { DOUBT_LIMIT } from '../../platform/line/limits.ts';
import type { DeviceTables } from './device-tables.ts';
import type { RefusedRows } from './refused-rows.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';
import type { RowCopies } from './row-copies.ts';

function describe(action: string, resource: string, row: Row): WaitingEdit {
  const fields = Object.entries(row).filter(([, value]) => value !== null);
  // Some are photos.
  const values = Object.fromEntries(fields.map(([name, value]) => [name, String(value).slice(0, 200)]));
  return { savedAt: Date.parse(row._CREATEDDATE) || 0, rows: [{ action, resource, values }] };
}

/** What was written into the device's tables and the data service doesn't have, for whoever asks what isn't saved yet. */
export class DeviceOutbox implements Outbox {
  readonly changed = new QelEvent<void>();
  /** What the data service said instead of taking the last rows that were sent. */
  trouble: string | null = null;
  private waiting = 0;
  private toldState = '0,';

  constructor(
    private readonly tables: ReplicatedTable[],
    private readonly deviceTables: DeviceTables,
    private readonly refusedRows: RefusedRows,
    private readonly copies: RowCopies,
    /** The tables belong to one user. */
    private readonly userId: string | null,
    private readonly sync: () => Promise<void>,
  ) {}

  /** Rows were written a moment ago. Until they are counted, nobody must hear that nothing waits. */
  noteCommit(): Promise<void> {
    this.waiting ||= 1;
    return this.update();
  }

  /** Counts anew, after rows were written or sent. */
  async update(): Promise<void> {
    const counts = this.tables.map(async (table) => {
      if (directionOf(table) === 'pull') return 0;
      const outbox = await this.deviceTables.countOutbox(table).catch(() => null);
      return outbox?.records ?? this.readCopies(this.copies.countIn(table.tableName), 0);
    });
    this.waiting = (await Promise.all(counts)).reduce((sum, count) => sum + count, 0);
    this.copies.follow().catch(logError);
    if (this.waiting === 0) this.trouble = null;
    const state = [this.waiting, this.trouble, ...this.refusedRows.list().map(({ id }) => id)].join();
    if (state === this.toldState) return;
    this.toldState = state;
    this.changed._notify();
  }

  /** What waits in a table that can't be read. One that isn't there has nothing to send. */
  private async readCopies<Answer>(asked: Promise<Answer>, nothing: Answer): Promise<Answer> {
    return (
      (await within(
        DOUBT_LIMIT,
        asked.catch(() => nothing),
      )) ?? nothing
    );
  }

  private isOwnedBy(user?: string | null): boolean {
    return !user || !this.userId || user === this.userId;
  }

  countWaiting(user?: string | null): number {
    return this.isOwnedBy(user) ? this.waiting : 0;
  }

  getTrouble(): string | null {
    return this.trouble;
  }

  async listWaiting(user?: string | null): Promise<WaitingEdit[]> {
    if (this.countWaiting(user) === 0) return [];
    const lists = this.tables.map(async (table) => {
      if (directionOf(table) === 'pull') return [];
      const { resource } = table;
      const rows = await this.deviceTables.listWaiting(table).catch(() => null);
      if (!rows)
        return (await this.readCopies(this.copies.changesIn(table.tableName), [])).map(
          ({ action, madeAt, values }) => describe(action, resource, { ...values, _CREATEDDATE: madeAt }),
        );
      return rows.map(({ isNew, ...row }) =>
        describe(row._STATUS === 'Deleted' ? 'Delete' : isNew ? 'Insert' : 'Update', resource, row),
      );
    });
    return (await Promise.all(lists)).flat();
  }

  listUnaccepted(user?: string | null): UnacceptedEdit[] {
    return this.isOwnedBy(user) ? this.refusedRows.list() : [];
  }

  async send(): Promise<boolean> {
    await this.update();
    if (this.waiting === 0) return true;
    await this.sync();
    await this.update();
    return this.waiting === 0;
  }

  async retry(id: string): Promise<void> {
    await this.refusedRows.retry(id);
    await this.update();
  }

  async discard(id: string): Promise<void> {
    await this.refusedRows.discard(id);
    await this.update();
    // Brings the record as the data service has it.
    this.sync();
  }
}
