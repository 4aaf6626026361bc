import type { EditClient } from '../../edits/edit-client.ts';
import type { ActionEntry } from '../../edits/edit-versions.ts';
import { addOutbox, findLogin } from '../../edits/queue/waiting-edits.ts';
import { errorMessage, type IRemoteConnection } from '../../foundation/connection/types.ts';
import { type EventCallback, QelEvent } from '../../foundation/events/event.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections, remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { clone } from '../../foundation/util/copies.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { watchNetwork } from '../../platform/shell/network.ts';
import { IGNORED_FIELDS } from './apply-page.ts';
import { DeviceOutbox } from './device-outbox.ts';
import { type Bookmarks, DeviceTables } from './device-tables.ts';
import type { PullProgress } from './page-request.ts';
import { sendQueue, sendQueuedOf } from './queued-edits.ts';
import { RefusedRows } from './refused-rows.ts';
import type { ReplicatedTable } from './replicated-table.ts';
import { StatusLogs, type TableStatusLog } from './status-log.ts';
import { isForgiven, type Replication, TableRun } from './table-run.ts';

export interface ReplicationParameters {
  /** The first run begins with `init`. */
  syncOnStartup?: boolean;
  /** Kilobits per second below which a table does not count as synced. */
  connectionSpeedThreshold?: number;
  /** The smallest page that failures lead to, for tables without a wish of their own. */
  minRecords?: number | string;
  /** Milliseconds to wait for the description of a table, and for a silent line. */
  requestTimeout?: number;
  /** Its "appLogger" hears of all progress. */
  applicationObjects?: ObjectRegistry;
}

/** Milliseconds for which a measured speed holds: each measurement loads a file, and a run comes every minute. */
const SPEED_HOLDS = 600_000;

const DEFAULTS = { syncOnStartup: true, connectionSpeedThreshold: 10, requestTimeout: 60_000 };

export interface TableFailure {
  table: ReplicatedTable;
  error: unknown;
}

/** Hears of the tables that a run has failed for; nothing when there are none. */
export type RunCallback = (failures?: TableFailure[]) => void;

export type SyncResult = { Success: string } | { Error: unknown };

/** Which tables have rows that are still to be sent. */
export interface Outboxes {
  tablesWithRecordsInOutbox: number;
  [tableName: string]: number | { recordsInOutbox: boolean; error?: unknown };
}

/** A callback of an event, with the event's name. */
type Handle = EventCallback & { eventName?: string };

/** Milliseconds after a change until the next run sends it: whoever has saved something may close the app. */
const SOON = 2000;

/** Members of a table's configuration that belong to the engine. */
const RUN_STATE = [
  'lastRowId',
  'nextSyncId',
  'metadata',
  'columns',
  'tableCreated',
  'smallPages',
  'fittingRows',
];

function tellEnd(callback: RunCallback, failures: TableFailure[]): void {
  if (failures.length > 0) callSafely(callback, failures);
  else callSafely(callback);
}

/**
 * Keeps tables of the data service on the device, and in step with it. A run sends what was written here, then brings what has
 * changed there. There is one engine in the app, which `init` sets up.
 */
export class LocalCacheEngine {
  readonly SystemFields = { QEL_ID: '_QEL_ID', SEQUENCE_ID: '_SEQ_ID', STATUS: '_STATUS' };
  readonly IgnoreFields = IGNORED_FIELDS;
  /** Megabytes. */
  readonly MAX_DB_SIZE = 40;

  connectionObj: IRemoteConnection | undefined;
  /** "onSyncStart", "onSyncEnd", and one event per table, by its name. */
  readonly tableChangeEvents: { [name: string]: QelEvent } = Object.assign(Object.create(null), {
    onSyncStart: new QelEvent(),
    onSyncEnd: new QelEvent<SyncResult>(),
  });
  /** Hears how far the first load of a table is. */
  readonly loading = new QelEvent<PullProgress & { table: ReplicatedTable }>();

  private connectionId = '';
  private databaseName = '';
  private tables: ReplicatedTable[] = [];
  private configured: ReplicatedTable[] = [];
  private readonly logs = new StatusLogs(this.tableChangeEvents, ({ tableName, status, debug }) =>
    this.log(status === 'ERROR' ? 'Error' : 'Debug', `${tableName}: ${status}; ${debug}`),
  );
  private logger: { [level: string]: ((text: string, date: Date) => void) | undefined } | undefined;
  private settings = { ...DEFAULTS, minRecords: 30 };
  /** Seconds. */
  private interval = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private deviceTables: DeviceTables | null = null;
  private runs: TableRun[] | null = null;
  /** They are being made, or are there. */
  private opened: Promise<TableRun[]> | null = null;
  private hasStarted = false;
  private isRunning = false;
  /** Names of the tables for which the last run has failed. */
  private failing = new Set<string>();
  /** Names of the tables in which something was written that the run under way may have passed, or that waits for the next one. */
  private readonly hurried = new Set<string>();
  /** Called at the end of this run, or of the next one while there is none. */
  private callbacks: RunCallback[] = [];
  /** A run that was asked for during this one, with the callbacks for its end. */
  private next: RunCallback[] | null = null;
  /** Nothing keeps the run under way but first loads, which may take long. */
  private isOnlyLoading = false;
  /** The exchange of the tables that are there, while others are loaded. */
  private meanwhile: Promise<void> | null = null;
  private stopWatchingNetwork: (() => void) | undefined;
  private outbox: DeviceOutbox | null = null;
  private removeOutbox: (() => void) | undefined;

  // Setting up.

  init(
    connectionId: string,
    databaseName: string,
    size: number | null | undefined,
    tables: ReplicatedTable[],
    interval?: number,
    callback?: RunCallback,
    parameters?: ReplicationParameters,
  ): void;
  init(
    connectionId: string,
    databaseName: string,
    tables: ReplicatedTable[],
    interval?: number,
    callback?: RunCallback,
    parameters?: ReplicationParameters,
  ): void;
  init(connectionId: string, databaseName: string, ...rest: any[]): void {
    // The databases that the app opens take the room they need.
    const [tables, interval, callback, parameters] = Array.isArray(rest[0]) ? rest : rest.slice(1);
    this.clearSyncCycleTimeout();
    this.connectionId = connectionId;
    this.connectionObj = remoteConnectionWithId(connectionId);
    this.databaseName = databaseName;
    this.deviceTables?.end();
    this.deviceTables = null;
    this.removeOutbox?.();
    this.outbox = null;
    this.runs = null;
    this.opened = null;
    this.hasStarted = false;
    this.isRunning = false;
    this.failing.clear();
    this.isOnlyLoading = false;
    this.next = null;
    this.callbacks = callback ? [callback] : [];
    this.interval = Math.max(0, Number(interval) || 0);
    this.takeParameters(parameters ?? {});
    this.takeTables(tables ?? []);
    this.stopWatchingNetwork ??= watchNetwork((isOnline) => isOnline && this.goOnline());
    if (this.settings.syncOnStartup === true) this.startSyncing();
  }

  private takeParameters(parameters: ReplicationParameters): void {
    const minRecords = Number.parseInt(String(parameters.minRecords), 10);
    this.settings = {
      ...DEFAULTS,
      ...parameters,
      requestTimeout: parameters.requestTimeout || DEFAULTS.requestTimeout,
      minRecords: Number.isNaN(minRecords) ? this.settings.minRecords : minRecords,
    };
    this.logger = parameters.applicationObjects?.getObjectByName('appLogger');
  }

  private takeTables(tables: ReplicatedTable[]): void {
    this.tables = tables;
    this.logs.clear();
    for (const table of tables) {
      for (const name of RUN_STATE) delete table[name];
      if (table.oneWaySync) table.oneWaySync = String(table.oneWaySync).toLowerCase();
      if (typeof table.numRetries !== 'number') table.numRetries = 3;
      this.logs.open(table);
    }
    this.configured = clone(tables);
  }

  private log(level: 'Info' | 'Debug' | 'Error', text: string): void {
    callSafely(() => this.logger?.[level]?.(`Sync: ${text}`, new Date()));
  }

  // Runs.

  /** Starts the first run. Only the first call after `init` does anything. */
  startSyncing(): void {
    if (this.hasStarted) return;
    if (this.tables.length > 0) this.tableChangeEvents.onSyncStart._notify();
    this.startRun();
  }

  /** Asks for a run now. One that is under way may have passed what was written since, so another follows it. */
  syncNow(callback?: RunCallback): void {
    if (this.isRunning) this.next ??= [];
    if (typeof callback === 'function') (this.next ?? this.callbacks).push(callback);
    if (!this.isRunning) this.startRun();
    else if (this.isOnlyLoading) this.runMeanwhile();
  }

  private startRun(): void {
    this.clearSyncCycleTimeout();
    this.failing.clear();
    this.hurried.clear();
    this.hasStarted = true;
    this.isRunning = true;
    const { tables } = this;
    this.runTables()
      .catch((failure): TableFailure[] => {
        logError(failure);
        return tables.map((table) => ({ table, error: failure }));
      })
      .then(async (failures) => {
        await this.outbox?.update();
        // Otherwise `init` has begun anew.
        if (tables === this.tables) this.endRun(failures);
      });
  }

  private async runTables(): Promise<TableFailure[]> {
    // Whoever listens right after `init` hears of the end too.
    await null;
    if (this.tables.length === 0) return [];
    const runs = await this.openTables();
    this.tableChangeEvents.onSyncStart._notify();
    sendQueue();
    const missing = runs.filter((run) => !run.isLoaded);
    const loads = this.runAll(missing);
    const failures = await this.runAll(runs.filter((run) => !missing.includes(run)));
    if (missing.length === 0 || runs !== this.runs) return failures;
    this.isOnlyLoading = true;
    if (this.next) this.runMeanwhile();
    else if (this.isHurried && this.interval > 0) this.runLater();
    failures.push(...(await loads));
    if (runs === this.runs) this.isOnlyLoading = false;
    await this.meanwhile;
    return failures;
  }

  /** What is saved or asked for doesn't wait until all tables have been loaded: those that are there are exchanged. */
  private runMeanwhile(): void {
    this.meanwhile ??= this.exchangeLoaded().finally(() => {
      this.meanwhile = null;
    });
  }

  private async exchangeLoaded(): Promise<void> {
    while (this.next && this.isOnlyLoading) {
      const callbacks = this.next;
      this.next = null;
      this.hurried.clear();
      sendQueue();
      const failures = await this.runAll(this.runs?.filter((run) => run.isLoaded) ?? []);
      await this.outbox?.update();
      for (const callback of callbacks) tellEnd(callback, failures);
    }
  }

  private async runAll(runs: TableRun[]): Promise<TableFailure[]> {
    const failures: TableFailure[] = [];
    await Promise.all(
      runs.map(async (run) => {
        const error = await this.runTable(run).then(
          () => undefined,
          (failure) => failure ?? new Error('No reason was given.'),
        );
        const isFailed = error !== undefined && !isForgiven(run.table, error);
        if (isFailed) {
          this.log('Error', `${run.table.tableName}: ${errorMessage(error)}`);
          failures.push({ table: run.table, error });
        }
        if ((await this.isFastEnough()) && !isFailed) this.logs.record(run.table.tableName, 'SYNCED');
      }),
    );
    return failures;
  }

  private async runTable(run: TableRun): Promise<void> {
    // A first load sends nothing, and has time for them until the table takes over.
    if (run.isLoaded) await sendQueuedOf(run.table, this.connectionObj!);
    await run.run();
  }

  /** Has the tables answer that are on the device as a whole. The first run does so too. */
  openTables(): Promise<TableRun[]> {
    if (this.opened) return this.opened;
    const opened = this.makeRuns();
    this.opened = opened;
    opened.catch(() => {
      if (this.opened === opened) this.opened = null;
    });
    return opened;
  }

  private async makeRuns(): Promise<TableRun[]> {
    const tables = this.openDeviceTables();
    let bookmarks: Map<string, Bookmarks>;
    try {
      bookmarks = await tables.open();
    } catch (failure) {
      logError('ERROR CREATING LastSyncIdTable');
      this.log('Error', 'LastSyncIdTable: SQL error; Unable to create LastSyncIdTable ');
      throw failure;
    }
    const refusedRows = new RefusedRows(tables.database, this.tables);
    await refusedRows.load();
    const shared: Replication = {
      connectionId: this.connectionId,
      connection: this.connectionObj!,
      tables,
      refusedRows,
      logs: this.logs,
      settings: this.settings,
      log: (level, text) => this.log(level, text),
      tellTrouble: (words) => {
        if (this.outbox) this.outbox.trouble = words;
      },
      hurry: ({ tableName }) => this.hurried.add(tableName),
      loading: (table, progress) => this.loading._notify({ ...progress, table }),
    };
    this.runs = this.tables.map((table) => new TableRun(table, shared, bookmarks.get(table.tableName)));
    this.watchCommits();
    const user = this.connectionObj?.userId ?? null;
    this.outbox = new DeviceOutbox(this.tables, tables, refusedRows, user, () => {
      return new Promise((resolve) => this.syncNow(() => resolve()));
    });
    this.removeOutbox = addOutbox(this.outbox);
    await this.outbox.update();
    return this.runs;
  }

  private openDeviceTables(): DeviceTables {
    this.deviceTables ??= new DeviceTables(openDatabase(this.databaseName));
    return this.deviceTables;
  }

  private isFastEnough(): Promise<boolean> {
    return new Promise((resolve) => {
      this.connectionObj!.checkConnectionStatus({ maxAge: SPEED_HOLDS }, (speed, failure) => {
        const isSlow = !failure && speed && speed.kbps < this.settings.connectionSpeedThreshold;
        resolve(!isSlow);
      });
    });
  }

  private endRun(failures: TableFailure[]): void {
    this.isRunning = false;
    this.log('Info', 'Sync Complete');
    for (const [index, table] of this.tables.entries()) Object.assign(table, clone(this.configured[index]));
    this.failing = new Set(failures.map(({ table }) => table.tableName));
    if (failures.length > 0) this.log('Info', 'SyncRequired = true');
    if (this.interval > 0 && this.tables.length > 0) {
      this.runLater();
      this.log('Info', 'Sync timeout has been set');
    }
    const { callbacks, next } = this;
    this.callbacks = next ?? [];
    this.next = null;
    const success = this.tables.length > 0 ? 'All tables synced successfully' : 'No table is synced';
    this.tableChangeEvents.onSyncEnd._notify(
      failures.length > 0 ? { Error: failures[0].error } : { Success: success },
    );
    for (const callback of callbacks) tellEnd(callback, failures);
    if (next && !this.isRunning) this.startRun();
  }

  /** What was written in a table that has just failed waits for the next run that comes by itself. */
  private get isHurried(): boolean {
    return [...this.hurried].some((name) => !this.failing.has(name));
  }

  private runLater(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.runAgain(), this.isHurried ? SOON : this.interval * 1000);
  }

  /** While the user does without a session, each run would only ask for the login again. */
  private runAgain(): void {
    this.hurried.clear();
    if (findLogin()) this.runLater();
    else this.syncNow();
  }

  private async goOnline(): Promise<void> {
    this.log('Info', 'Device online');
    await this.outbox?.update();
    // Without a run meanwhile, nothing has failed, and what was saved waits all the same.
    if (!(this.failing.size > 0 || this.outbox?.countWaiting()) || findLogin()) return;
    this.log('Info', 'Sync start after coming back online');
    this.syncNow();
  }

  /** Ends the runs that come by themselves, until somebody asks for one. */
  clearSyncCycleTimeout(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  // Statuses.

  /** Tables that the device should hold as a whole, and doesn't yet. The data service answers for them. */
  missingTables(): ReplicatedTable[] {
    const missing = this.runs?.filter((run) => !run.isLoaded).map(({ table }) => table) ?? this.tables;
    return missing.filter((table) => !table.optional && !table.ignoreSyncErrors);
  }

  getTableStatus(tableName: string): TableStatusLog | undefined {
    return this.logs.of(tableName);
  }

  getAllTableStatuses(): { [tableName: string]: TableStatusLog } {
    return this.logs.all();
  }

  /** Also hears "onSyncStart" and "onSyncEnd", by their names. */
  addCallback(tableName: string, callback: EventCallback): Handle {
    this.tableChangeEvents[tableName] ??= new QelEvent();
    const handle: Handle = (event, properties) => callback(event, properties);
    handle.eventName = tableName;
    return this.tableChangeEvents[tableName].addCallback(handle);
  }

  removeCallback(handle: Handle): -1 | undefined {
    const event = this.tableChangeEvents[handle?.eventName ?? ''];
    if (!event) return -1;
    event.removeCallback(handle);
    return undefined;
  }

  // What was written here and is still to be sent.

  private stopWatchingCommits: (() => void) | undefined;

  private watchCommits(): void {
    this.stopWatchingCommits?.();
    const watch = (client: EditClient | null | undefined, heard: (actions: ActionEntry[]) => void) => {
      const id = client?.addCallback('transactionComplete', heard);
      return () => id !== undefined && client?.removeCallback('transactionComplete', id);
    };
    const ends = [
      watch(Connections.LOCAL?.getTransactionClient?.(), (actions) => this.noteCommit(actions)),
      watch(this.connectionObj?.getTransactionClient?.(), (actions) => this.fetchEdited(actions)),
    ];
    this.stopWatchingCommits = () => {
      for (const end of ends) end();
    };
  }

  /** Brings what the data service has got past the tables, such as the undo of an edit that is older than they are. */
  private fetchEdited(actions: ActionEntry[]): void {
    const isHere = (name: string) =>
      this.runs?.some(
        ({ isLoaded, table }) => isLoaded && table.resource.toLowerCase() === name.toLowerCase(),
      );
    if (actions.some(({ action, resource }) => action !== 'Replicate' && isHere(resource))) this.syncNow();
  }

  private noteCommit(actions: ActionEntry[]): void {
    const wasHurried = this.isHurried;
    for (const { resource, recordKeys = [] } of actions) {
      for (const table of this.tables) {
        if (table.resource.toLowerCase() !== resource.toLowerCase()) continue;
        this.hurried.add(table.tableName);
        const count = recordKeys.length;
        this.logs.record(table.tableName, 'RECORDS IN OUTBOX', {
          debug: `${count} RECORDS IN OUTBOX`,
          count,
        });
      }
    }
    this.outbox?.noteCommit();
    if (wasHurried || !this.isHurried) return;
    const isBetweenRuns = this.timer !== undefined;
    if (isBetweenRuns || (this.isOnlyLoading && this.interval > 0)) this.runLater();
  }

  /** Tells whether the table has rows that are still to be sent. */
  checkOutbox(
    table: ReplicatedTable,
    callback: (tableName: string, hasRows: boolean, failure?: unknown) => void,
  ): void {
    const { tableName } = table;
    if (!this.connectionId) {
      logError('Qel.Core.LocalCache.init() has not been called.');
      callSafely(callback, tableName, false);
      return;
    }
    this.openDeviceTables()
      .countOutbox(table)
      .then(
        ({ total }) => callSafely(callback, tableName, total > 0),
        (failure) => {
          const isMissing = errorMessage(failure).toLowerCase().includes('no such table');
          if (table.optional && isMissing) callSafely(callback, tableName, false);
          else callSafely(callback, tableName, false, failure);
        },
      );
  }

  checkOutboxes(callback: (outboxes: Outboxes) => void): void {
    const outboxes: Outboxes = { tablesWithRecordsInOutbox: 0 };
    let open = this.tables.length;
    if (open === 0) {
      callSafely(callback, outboxes);
      return;
    }
    for (const table of this.tables) {
      this.checkOutbox(table, (tableName, hasRows, error) => {
        if (hasRows) outboxes.tablesWithRecordsInOutbox += 1;
        if (hasRows) outboxes[tableName] = { recordsInOutbox: true };
        else if (error) outboxes[tableName] = { recordsInOutbox: false, error };
        open -= 1;
        if (open === 0) callSafely(callback, outboxes);
      });
    }
  }

  /** Takes tables off the device. Whoever does so loads the page anew. */
  dropTable(tables?: ReplicatedTable | ReplicatedTable[], callback?: (failure?: unknown) => void): void {
    if (!tables) {
      logError('Local Cache: No table provided to dropTable method');
      return;
    }
    const wanted = [tables].flat();
    if (wanted.length === 0 || !this.connectionId) {
      if (wanted.length > 0) logError('Localcache has not been initialized');
      callSafely(callback);
      return;
    }
    this.openDeviceTables()
      .drop(wanted)
      .then(
        () => callSafely(callback),
        (failure) => {
          logError(`Local Cache: Transaction failed while trying to drop table - ${errorMessage(failure)}`);
          callSafely(callback, failure);
        },
      );
  }
}

export const LocalCache = new LocalCacheEngine();
