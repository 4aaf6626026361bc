import { watchCommits } from '../../edits/edit-client.ts';
import type { ActionEntry } from '../../edits/edit-versions.ts';
import { addOutbox, findLogin, watchLogin } from '../../edits/queue/waiting-edits.ts';
import {
  errorMessage,
  type IRemoteConnection,
  isSessionExpired,
  isUnanswered,
  OFFLINE_MESSAGE,
} from '../../foundation/connection/types.ts';
import { type EventCallback, QelEvent } from '../../foundation/events/event.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections, remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { clone } from '../../foundation/util/copies.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { mend, orNothing, readDamaged } from '../../platform/database/damage.ts';
import { openDatabase, watchDamage } from '../../platform/database/database.ts';
import { DOUBT_LIMIT } from '../../platform/line/limits.ts';
import { watchNetwork } from '../../platform/shell/network.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { IGNORED_FIELDS } from './apply-page.ts';
import { DeviceOutbox } from './device-outbox.ts';
import { type Bookmarks, DeviceTables } from './device-tables.ts';
import { leaveFormerTables } from './former-tables.ts';
import type { PullProgress } from './page-request.ts';
import { sendQueue, sendQueuedOf } from './queued-edits.ts';
import { RefusedRows } from './refused-rows.ts';
import { forgetState, type ReplicatedTable } from './replicated-table.ts';
import { RowCopies } from './row-copies.ts';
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

/** Milliseconds for which a file counts as sound after a check, which reads all of it. */
const SOUND_HOLDS = 3_600_000;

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

/** What the engine does. `callbacks` hear the end of a run: of this one, or of the next one while there is none. */
type Phase =
  /** Nobody has started it since it was set up. */
  | { name: 'new'; callbacks: RunCallback[] }
  /** `failing` names the tables for which the last run has failed. */
  | { name: 'rest'; callbacks: RunCallback[]; failing: ReadonlySet<string> }
  | Run;

interface Run {
  name: 'run';
  callbacks: RunCallback[];
  /** A run that was asked for during this one, with the callbacks for its end. */
  next: RunCallback[] | null;
  /** Nothing keeps it under way but first loads, which may take long. */
  isOnlyLoading: boolean;
  /** The exchange of the tables that are there, while others are loaded. */
  meanwhile: Promise<void> | null;
}

/** Milliseconds after a change until the next run sends it: whoever has saved something may close the app. */
const SOON = 2000;

const SET_UP_ANEW = 'The tables have been set up anew meanwhile.';

const MAY_LACK =
  'The storage of this device was damaged. Some of what you entered last may be missing: please have a look at it.';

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
  /** Somebody has heard of damage from the database. "proven": it can't be mended, and its tables are to be loaded anew. */
  private damage: 'none' | 'suspected' | 'proven' = 'none';
  private soundUntil = 0;
  /** Another one takes its place when the engine is set up anew: a run that finds that has nothing more to say. */
  private phase: Phase = { name: 'new', callbacks: [] };
  /** Names of the tables in which something was written that the run under way may have passed, or that waits for the next one. */
  private readonly hurried = new Set<string>();
  private stopWatchingNetwork: (() => void) | undefined;
  private stopWatchingLogin: (() => void) | undefined;
  private stopWatchingDamage: (() => void) | undefined;
  private copies: RowCopies | null = null;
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
    this.leaveTables();
    this.damage = 'none';
    this.soundUntil = 0;
    this.breakOff();
    this.phase = { name: 'new', callbacks: callback ? [callback] : [] };
    this.interval = Math.max(0, Number(interval) || 0);
    this.takeParameters(parameters ?? {});
    this.takeTables(tables ?? []);
    this.copies = new RowCopies(databaseName);
    this.stopWatchingNetwork ??= watchNetwork((isOnline) => isOnline && this.goOnline());
    this.stopWatchingLogin ??= watchLogin(() => this.goOnline());
    this.stopWatchingDamage ??= watchDamage((name) => name === this.databaseName && this.hearDamage());
    if (this.settings.syncOnStartup === true) this.startSyncing();
  }

  /** Whatever still goes on with them writes nothing any more. */
  private leaveTables(): void {
    this.deviceTables?.end();
    this.deviceTables = null;
    this.removeOutbox?.();
    this.outbox = null;
    this.runs = null;
    this.opened = null;
  }

  /** The run under way has no end any more. Whoever waits for it, or for the next one, hears so. */
  private breakOff(): void {
    const { phase, tables } = this;
    const next = phase.name === 'run' ? phase.next : null;
    if (phase.name === 'run') phase.next = null;
    const callbacks = [...phase.callbacks, ...(next ?? [])];
    const error = new Error(SET_UP_ANEW);
    const failures = tables.map((table) => ({ table, error }));
    for (const callback of callbacks) queueMicrotask(() => tellEnd(callback, failures));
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
      forgetState(table);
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
    if (this.phase.name !== 'new') return;
    this.startRun(this.phase.callbacks);
    if (this.tables.length > 0) this.tableChangeEvents.onSyncStart._notify();
  }

  /** Asks for a run now. One that is under way may have passed what was written since, so another follows it. */
  syncNow(callback?: RunCallback): void {
    const { phase } = this;
    const callbacks = typeof callback === 'function' ? [callback] : [];
    switch (phase.name) {
      case 'new':
      case 'rest':
        this.startRun([...phase.callbacks, ...callbacks]);
        return;
      case 'run':
        phase.next = [...(phase.next ?? []), ...callbacks];
        if (phase.isOnlyLoading) this.runMeanwhile(phase);
    }
  }

  private startRun(callbacks: RunCallback[]): void {
    this.clearSyncCycleTimeout();
    this.hurried.clear();
    const run: Run = { name: 'run', callbacks, next: null, isOnlyLoading: false, meanwhile: null };
    this.phase = run;
    const { tables } = this;
    this.runTables(run)
      .catch((failure): TableFailure[] => {
        logError(failure);
        return tables.map((table) => ({ table, error: failure }));
      })
      .then(async (failures) => {
        if (this.phase === run) await this.outbox?.update();
        if (this.phase === run) this.endRun(run, failures);
      });
  }

  private async runTables(run: Run): Promise<TableFailure[]> {
    // Whoever listens right after `init` hears of the end too.
    await null;
    if (this.phase !== run) return [];
    if (this.tables.length === 0) {
      // Something may wait in those of a former configuration. The app has nothing to wait for.
      this.openTables().catch(logError);
      return [];
    }
    const opened = await this.openTables().catch((failure) => {
      if (this.damage === 'none') throw failure;
      return [];
    });
    const runs = this.damage === 'none' ? opened : await this.leaveDamage(run);
    if (this.phase !== run) return [];
    this.tableChangeEvents.onSyncStart._notify();
    sendQueue();
    const missing = runs.filter((table) => !table.isLoaded);
    const loads = this.runAll(missing);
    const failures = await this.runAll(runs.filter((table) => !missing.includes(table)));
    if (missing.length === 0 || this.phase !== run) return failures;
    run.isOnlyLoading = true;
    if (run.next) this.runMeanwhile(run);
    else if (this.interval > 0) this.runLater();
    failures.push(...(await loads));
    run.isOnlyLoading = false;
    await run.meanwhile;
    return failures;
  }

  /** What is saved or asked for doesn't wait until all tables have been loaded: those that are there are exchanged. */
  private runMeanwhile(run: Run): void {
    run.meanwhile ??= this.exchangeLoaded(run);
  }

  private async exchangeLoaded(run: Run): Promise<void> {
    while (run.next && run.isOnlyLoading) {
      const callbacks = run.next;
      run.next = null;
      this.hurried.clear();
      sendQueue();
      const failures = await this.runAll(this.runs?.filter((table) => table.isLoaded) ?? []);
      await this.outbox?.update();
      for (const callback of callbacks) tellEnd(callback, failures);
    }
    // Whoever has just heard of the end may ask for the next one at once.
    run.meanwhile = null;
    if (this.phase === run && run.isOnlyLoading && this.interval > 0) this.runLater();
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
    const copies = this.copies!;
    let bookmarks: Map<string, Bookmarks>;
    try {
      bookmarks = await tables.open();
    } catch (failure) {
      logError('ERROR CREATING LastSyncIdTable');
      this.log('Error', 'LastSyncIdTable: SQL error; Unable to create LastSyncIdTable ');
      throw failure;
    }
    const givenBack = copies.giveBack(this.connectionObj!, this.connectionId).catch(logError);
    await within(DOUBT_LIMIT, givenBack);
    await leaveFormerTables(this.tables, bookmarks, tables, copies, this.connectionObj!, this.connectionId);
    const refusedRows = new RefusedRows(tables.database, this.tables);
    await refusedRows.load();
    if (this.deviceTables !== tables) throw new Error(SET_UP_ANEW);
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
      makeRoom: () => within(DOUBT_LIMIT, copies.giveWay().catch(logError)),
      beforeRowsGo: () => within(DOUBT_LIMIT, copies.follow().catch(logError)),
      loading: (table, progress) => this.loading._notify({ ...progress, table }),
    };
    this.runs = this.tables.map((table) => new TableRun(table, shared, bookmarks.get(table.tableName)));
    this.watchCommits();
    const user = this.connectionObj?.userId ?? null;
    this.outbox = new DeviceOutbox(this.tables, tables, refusedRows, copies, user, () => {
      return new Promise((resolve) => this.syncNow(() => resolve()));
    });
    this.removeOutbox = addOutbox(this.outbox);
    await this.outbox.update();
    return this.runs;
  }

  // A damaged database.

  /** The run that comes next deals with it, whoever has met it. */
  private hearDamage(): void {
    if (this.damage !== 'none' || performance.now() < this.soundUntil) return;
    this.damage = 'suspected';
    if (this.phase.name !== 'new' && !findLogin()) this.syncNow();
  }

  /**
   * Mends the database or puts a new one in its place, into which the tables are loaded as at a first start. What was entered goes out
   * with the queue of edits. Without the data service, damaged tables go on answering what they can.
   */
  private async leaveDamage(run: Run): Promise<TableRun[]> {
    const { copies, tables } = this;
    const database = openDatabase(this.databaseName);
    // The next one may be another user's.
    const needTurn = () => {
      if (this.phase !== run) throw new Error(SET_UP_ANEW);
    };
    if (this.damage === 'suspected') {
      const isMended = await mend(database);
      needTurn();
      this.damage = isMended ? 'none' : 'proven';
    }
    if (this.damage === 'none') {
      this.soundUntil = performance.now() + SOUND_HOLDS;
      return this.openTables();
    }
    const needSameFile = await readDamaged(database);
    const canAnswer = await this.openTables().then(() => true, orNothing(false));
    if (canAnswer && !(await this.isServiceThere())) throw new Error(OFFLINE_MESSAGE);
    const replace = async () => {
      const isAllCopied = await within(DOUBT_LIMIT, copies!.holdAll());
      if (isAllCopied === undefined)
        throw new Error('What waits in the damaged tables is still being copied.');
      await needSameFile();
      needTurn();
      if (!isAllCopied) showAlert(MAY_LACK);
      this.leaveTables();
      await database.remove();
    };
    const client = Connections.LOCAL?.getTransactionClient?.();
    await (client?.betweenCommits?.(replace) ?? replace());
    needTurn();
    for (const table of tables) forgetState(table);
    this.damage = 'none';
    return this.openTables();
  }

  private isServiceThere(): Promise<boolean> {
    return new Promise((resolve) =>
      this.connectionObj!.checkConnectionStatus({ maxAge: 0 }, (speed, failure) =>
        resolve(speed?.online ?? !(isUnanswered(failure) || isSessionExpired(failure))),
      ),
    );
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

  private endRun(run: Run, failures: TableFailure[]): void {
    const failing = new Set(failures.map(({ table }) => table.tableName));
    const rest: Phase = { name: 'rest', callbacks: run.next ?? [], failing };
    this.phase = rest;
    this.log('Info', 'Sync Complete');
    for (const [index, table] of this.tables.entries()) Object.assign(table, clone(this.configured[index]));
    if (failures.length > 0) this.log('Info', 'SyncRequired = true');
    if (this.interval > 0 && this.tables.length > 0) {
      this.runLater();
      this.log('Info', 'Sync timeout has been set');
    }
    const success = this.tables.length > 0 ? 'All tables synced successfully' : 'No table is synced';
    this.tableChangeEvents.onSyncEnd._notify(
      failures.length > 0 ? { Error: failures[0].error } : { Success: success },
    );
    for (const callback of run.callbacks) tellEnd(callback, failures);
    if (run.next && this.phase === rest) this.startRun(rest.callbacks);
  }

  private hasFailed(tableName: string): boolean {
    return this.phase.name === 'rest' && this.phase.failing.has(tableName);
  }

  /** What was written in a table that has just failed waits for the next run that comes by itself. */
  private get isHurried(): boolean {
    return [...this.hurried].some((name) => !this.hasFailed(name));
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
    const hasFailed = this.phase.name === 'rest' && this.phase.failing.size > 0;
    if (!(hasFailed || this.outbox?.countWaiting()) || findLogin()) return;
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
    const ends = [
      watchCommits(Connections.LOCAL?.getTransactionClient?.(), (actions) => this.noteCommit(actions)),
      watchCommits(this.connectionObj?.getTransactionClient?.(), (actions) => this.fetchEdited(actions)),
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
    if (isBetweenRuns) this.runLater();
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
    // Nothing comes back of what was in them.
    within(DOUBT_LIMIT, Promise.resolve(this.copies?.giveWay()).catch(logError))
      .then(() => this.openDeviceTables().drop(wanted))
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
