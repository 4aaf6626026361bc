import { QelEvent } from '../../foundation/events/event.ts';
import type { ReplicatedTable } from './replicated-table.ts';

type SyncStatus =
  | 'UNLOADED'
  | 'PULL_START'
  | 'PULL_END'
  | 'PUSH_START'
  | 'PUSH_END'
  | 'SYNCED'
  | 'RECORDS IN OUTBOX'
  | 'ERROR';

/** What happened to a table, and when. */
interface TableStatus {
  tableName: string;
  status: SyncStatus | '';
  debug: string | null;
  /** The number of rows that the status is about; an empty text where there are none. */
  context: number | '';
  /** The answer of the data service, or the error, that goes with it. */
  json: unknown;
  timeStamp: Date | null;
  table: ReplicatedTable;
}

/** The last statuses of one table, the newest first. */
export interface TableStatusLog extends Array<TableStatus> {
  table: ReplicatedTable;
}

interface TableStatusChange {
  oldTableStatus?: TableStatus;
  newTableStatus: TableStatus;
}

const LENGTH = 5;

interface StatusDetails {
  debug?: string;
  count?: number;
  json?: unknown;
}

const statusOf = (
  table: ReplicatedTable,
  status: SyncStatus,
  { debug = '', count = 0, json = null }: StatusDetails = {},
): TableStatus => ({
  tableName: table.tableName,
  status,
  debug,
  context: count || '',
  json,
  timeStamp: new Date(),
  table,
});

/** The statuses of all tables. Each table has an event that tells its new ones. */
export class StatusLogs {
  private readonly logs = new Map<string, TableStatusLog>();

  constructor(
    private readonly events: { [name: string]: QelEvent },
    private readonly report: (status: TableStatus) => void,
  ) {}

  clear(): void {
    this.logs.clear();
  }

  open(table: ReplicatedTable): void {
    const { tableName } = table;
    const first = { ...statusOf(table, 'UNLOADED'), debug: null };
    this.logs.set(tableName, Object.assign([first], { table }));
    this.events[tableName] = new QelEvent<TableStatusChange>();
  }

  of(tableName: string): TableStatusLog | undefined {
    return this.logs.get(tableName);
  }

  all(): { [tableName: string]: TableStatusLog } {
    return Object.fromEntries(this.logs);
  }

  record(tableName: string, status: SyncStatus, more?: StatusDetails): TableStatus | undefined {
    const log = this.logs.get(tableName);
    if (!log) return undefined;
    const { table } = log;
    const newTableStatus = statusOf(table, status, more);
    const [oldTableStatus] = log;
    log.unshift(newTableStatus);
    log.length = Math.min(log.length, table.statusLogLength ?? LENGTH);
    this.report(newTableStatus);
    this.events[tableName]?._notify({ oldTableStatus, newTableStatus });
    return newTableStatus;
  }
}
