import type { RecordAction } from '../../edits/records/edited-records.ts';
import {
  errorMessage,
  type IRemoteConnection,
  listOf,
  type ServerRow,
  serviceErrorOf,
} from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { DOUBT_LIMIT } from '../../platform/line/limits.ts';
import { inSpareTime } from '../../platform/line/spare-work.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { LayerMetadata } from '../../resources/metadata.ts';
import { Resource } from '../../resources/resource.ts';
import { type AppliedChanges, applyPage } from './apply-page.ts';
import type { Bookmarks, DeviceTables } from './device-tables.ts';
import { FollowedLayer } from './followed-layer.ts';
import { dropMoved, fillFields, fillUnsent } from './layer-changes.ts';
import { takeInOthers } from './others-changes.ts';
import { type PullProgress, type PullSettings, type PullTarget, pullRecords } from './page-request.ts';
import { pull } from './pull.ts';
import { push } from './push.ts';
import { sendQueuedOf, watchEdits } from './queued-edits.ts';
import type { RefusedRows } from './refused-rows.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';
import type { StatusLogs } from './status-log.ts';

/** The connection that answers from the tables on the device. */
const LOCAL = 'LOCAL';

/** Milliseconds for which a page that could not be stored is tried again as it came, before it is fetched anew. */
const KEPT = 600_000;

/** Milliseconds since the last exchange for which an edit goes out at once, without a question about what others have changed. */
const FRESH = 120_000;

const ACTIONS: RecordAction[] = ['Insert', 'Update', 'Delete'];

/** What the runs of all tables share. */
export interface Replication {
  connectionId: string;
  connection: IRemoteConnection;
  tables: DeviceTables;
  refusedRows: RefusedRows;
  logs: StatusLogs;
  settings: PullSettings;
  log(level: 'Info' | 'Debug' | 'Error', text: string): void;
  tellTrouble(words: string | null): void;
  hurry(table: ReplicatedTable): void;
  /** Hears how far a first load is. */
  loading(table: ReplicatedTable, progress: PullProgress): void;
}

/** Exchanges one table with the data service, run by run. */
export class TableRun {
  /** The device has the whole table: its resource is answered from there. */
  isLoaded = false;
  /** The table is there, in part at least. */
  private isMade = false;
  private isTidy = false;
  private readonly layer: FollowedLayer;
  /** What the table should hold has been compared with what it holds: once in each start. */
  private isCompared = false;
  private filling: Promise<void> | null = null;
  /** The last page that came, when the device had no room for it: fetching it again in each run would cost the line. */
  private notStored: { store(): Promise<void>; until: number } | null = null;
  /** When the device last had all that others have changed. */
  private exchangedAt = Number.NEGATIVE_INFINITY;
  /** Versions may have gone out since that took the place of ones that this device doesn't know. */
  private mayHaveReplaced = true;
  /** Pages have brought what somebody else has changed in records that were changed here. */
  private hasJoined = false;

  constructor(
    readonly table: ReplicatedTable,
    private readonly shared: Replication,
    bookmarks: Bookmarks | undefined,
  ) {
    this.layer = new FollowedLayer(table);
    table.lastRowId = bookmarks?.lastRowId ?? 0;
    table.nextSyncId = bookmarks?.nextSyncId ?? 1;
    if (!bookmarks) return;
    if (bookmarks.metadata) table.metadata = JSON.parse(bookmarks.metadata);
    this.isMade = true;
    this.isLoaded = bookmarks.isLoaded === 1;
    if (this.isLoaded) this.useTable();
    else table.tableCreated = true;
  }

  private get resource(): Resource {
    return Resource.getResource(this.table.resource, this.shared.connectionId)!;
  }

  /** From now on, the resource is answered from the device, and its edits are written there. */
  private useTable(): void {
    const { resource, table } = this;
    if (!resource.isReady() && table.metadata) resource.loadResourceMetadata(table.metadata);
    this.takeKeyField();
    if (Connections[LOCAL]) resource.setConnectionId(LOCAL);
  }

  private takeKeyField(): void {
    const [keyField] = this.resource.keyFields ?? [];
    if (keyField) this.table.id = keyField;
  }

  /** Sends what was written here, then brings what has changed there. A table that isn't whole yet is loaded first. */
  async run(): Promise<void> {
    if (!this.isLoaded) {
      await this.load();
      return;
    }
    const failure = await this.exchange().catch((reason) => reason ?? new Error('No reason was given.'));
    await this.tidy().catch((reason) => {
      throw failure ?? reason;
    });
    if (failure) throw failure;
    this.filling ??= this.fill().finally(() => {
      this.filling = null;
    });
  }

  /** Behind the run: nobody waits for it. What fails is tried again after the next one. */
  private async fill(): Promise<void> {
    const { table, shared, target } = this;
    try {
      await this.layer.followInSpareTime(target);
      this.layer.tellFields(this.resource);
      await fillFields(table, target);
      if (this.isCompared) return;
      const moved = await dropMoved(table, target);
      this.isCompared = true;
      this.announceGone(moved);
    } catch (failure) {
      shared.log('Error', `${table.tableName}: ${errorMessage(failure)}`);
    }
  }

  private async exchange(): Promise<void> {
    const { table, shared } = this;
    const direction = directionOf(table);
    // A version goes out whole, and would empty the fields that it doesn't know of. But no edit waits for long for that.
    if (direction !== 'pull' && (await shared.tables.countOutbox(table)).total > 0) {
      await within(DOUBT_LIMIT, this.layer.follow(this.target).catch(logError));
      await fillUnsent(table, this.target);
      if (direction !== 'push' && performance.now() - this.exchangedAt > FRESH) await this.takeInOthers();
      this.mayHaveReplaced = true;
    }
    if (direction !== 'pull' && (await push(table, shared)) === 0) {
      shared.log('Debug', `${table.tableName}: No records to push`);
    }
    if (direction === 'push') return;
    await this.storeKeptPage();
    await this.renewDiscarded();
    await shared.tables.followQuery(table);
    const { device } = this;
    const mayLack = device && this.mayHaveReplaced && (await shared.tables.hasReplaced(table, device));
    await pull(table, false, {
      ...this.pullTarget,
      device: mayLack ? device : undefined,
      applied: (changes, result) => {
        const rows = listOf(result.Data?.Row);
        this.layer.noteFields(Object.keys(rows[0] ?? {}));
        this.announce(changes, rows);
        this.hasJoined ||= changes.joined.length > 0;
      },
    });
    this.exchangedAt = performance.now();
    this.mayHaveReplaced = this.hasJoined;
    if (!this.hasJoined) return;
    // Until then, the data service lacks what one of both has entered.
    this.hasJoined = false;
    await push(table, shared);
  }

  private get target() {
    return { ...this.shared, database: this.shared.tables.database, device: this.device };
  }

  /** Begins the names of all edit versions of this device. */
  private get device(): string | undefined {
    const version = Connections[LOCAL]?.getTransactionClient?.()?.getVersionId();
    return version ? `${version.split('_')[0]}_` : undefined;
  }

  /** What doesn't come holds up no edit: whatever its version replaces unseen is found by the pull behind it. */
  private async takeInOthers(): Promise<void> {
    const settings = { ...this.shared.settings, requestTimeout: DOUBT_LIMIT };
    const taken = await takeInOthers(this.table, { ...this.target, settings }).catch(logError);
    if (taken) this.announce(taken.changes, taken.rows);
  }

  private get pullTarget(): PullTarget {
    return {
      ...this.target,
      notStored: (store) => {
        this.notStored = { store, until: performance.now() + KEPT };
      },
    };
  }

  /** Fails while there is still no room, so that nothing else is fetched. */
  private async storeKeptPage(): Promise<void> {
    const page = this.notStored;
    if (page && performance.now() < page.until) await page.store();
    this.notStored = null;
  }

  /** Records whose edits the user has thrown away become what the data service has. */
  private async renewDiscarded(): Promise<void> {
    const { table, shared, pullTarget } = this;
    const ids = await shared.refusedRows.discarded(table);
    if (ids.length === 0) return;
    const rows = await pullRecords(table, ids, pullTarget);
    const page = { rows, recordTo: 0, isFirstLoad: false, renewed: ids };
    const changes = await applyPage(pullTarget.database, table, page);
    await shared.refusedRows.forget(table, ids);
    this.announce(changes, rows);
    this.announceGone(ids.filter((id) => !rows.some((row) => row._QEL_ID === id)));
  }

  /** Once in each start of the app. What fails here does no harm. */
  private async tidy(): Promise<void> {
    if (this.isTidy) return;
    this.isTidy = true;
    const { table, shared } = this;
    await shared.tables.clearRetired(table).catch((failure) => {
      logError(`ERROR CLEARING DELETED RECORDS FROM ${table.tableName}`);
      shared.log('Error', `${table.tableName}: SQL error; Unable to clear deleted records`);
      throw failure;
    });
    await this.createIndexes();
    // Nobody has to wait for that.
    shared.tables.clearEmptyTexts(table).catch(logError);
  }

  // The first load.

  private async load(): Promise<void> {
    const { table, shared } = this;
    if (!table.metadata) {
      const metadata = await inSpareTime(() => this.requestMetadata());
      table.metadata = { ...metadata, part: table.query };
      this.layer.noteDescribed();
    }
    this.takeKeyField();
    if (this.isMade) await shared.tables.followQuery(table);
    await this.storeKeptPage();
    const rowsBefore = this.isMade ? await shared.tables.countRows(table) : 0;
    const edits = watchEdits(table, shared.connection);
    try {
      // The user may work meanwhile. What he has changed must be in the table before it takes the place of the data service. He may
      // make no pause: the last of it comes right behind that.
      for (const isFirst of [true, false]) {
        if (!isFirst && !edits.haveArrived()) break;
        await pull(table, isFirst, {
          ...this.pullTarget,
          prepare: () => this.makeTable(),
          applied: (_changes, _result, { done, total }) =>
            isFirst && shared.loading(table, { done: rowsBefore + done, total: rowsBefore + total }),
        });
        await sendQueuedOf(table, shared.connection);
      }
      await shared.tables.finishLoad(table);
      this.isLoaded = true;
      this.exchangedAt = performance.now();
      this.isTidy = true;
      // Whoever asks the device from now on waits for them.
      this.createIndexes();
      this.useTable();
      if (edits.haveArrived()) await this.exchange();
    } finally {
      edits.end();
    }
    this.resource.notify('recordChanged', [], 'Insert', true);
  }

  /** The first load of other tables may keep the line busy, so it is asked for as often as a page. */
  private async requestMetadata(): Promise<LayerMetadata> {
    const { resource, shared, table } = this;
    for (let attempt = 0; attempt <= (table.numRetries ?? 0); attempt++) {
      const answer = new Promise<LayerMetadata | null>((resolve) => resource.loadResourceMetadata(resolve));
      const metadata = await within(shared.settings.requestTimeout, answer);
      if (metadata) return metadata;
    }
    throw new Error('Unable to request metadata');
  }

  private async makeTable(): Promise<void> {
    if (this.isMade) return;
    const { table, shared } = this;
    await shared.tables.create(table).catch((failure) => {
      logError(`ERROR CREATING TABLE ${table.tableName}`);
      shared.log('Error', `${table.tableName}: SQL error; Unable to create table`);
      throw failure;
    });
    this.isMade = true;
  }

  private async createIndexes(): Promise<void> {
    const { table, shared } = this;
    try {
      await shared.tables.createIndexes(table);
      table.tableCreated = false;
    } catch {
      logError(`ERROR CREATING INDICES FOR ${table.tableName}`);
      shared.log('Error', `${table.tableName}: SQL error; Unable to create indices`);
    }
  }

  private announceGone(ids: string[]): void {
    const rows = ids.map((id) => ({ _QEL_ID: id }));
    this.announce({ Insert: [], Update: [], Delete: ids, joined: [] }, rows);
  }

  /** Tells whoever shows records of this resource what others have changed. */
  private announce(changes: AppliedChanges, rows: ServerRow[]): void {
    const actions = new Map<string, string>();
    for (const action of ACTIONS) for (const id of changes[action]) actions.set(id, action);
    for (const { _QEL_ID } of changes.joined) actions.set(_QEL_ID, 'Update');
    if (actions.size === 0) return;
    const { resource, table } = this;
    const isJoined = (row: ServerRow) => changes.joined.some(({ _QEL_ID }) => _QEL_ID === row._QEL_ID);
    const brought = rows.filter((row) => actions.has(row._QEL_ID) && !isJoined(row));
    const changed = [...brought, ...(changes.joined as ServerRow[])];
    const [records] = JSON2RecordSet(changed, resource.keyFields, table.resource, table.metadata?.Schema);
    for (const action of ACTIONS) {
      const concerned = (records?.toArray() ?? []).filter(
        (record) => actions.get(record.val('_QEL_ID')) === action,
      );
      if (concerned.length > 0) callSafely(() => resource.notify('recordChanged', concerned, action, true));
    }
  }
}

/** Whether a table may do without what is missing. */
export function isForgiven(table: ReplicatedTable, failure: unknown): boolean {
  if (table.ignoreSyncErrors) return true;
  if (!table.optional) return false;
  const serviceWords = String(serviceErrorOf(failure)?.message ?? '').toLowerCase();
  const words = errorMessage(failure).toLowerCase();
  return (
    serviceWords.includes('resource name does not exist') ||
    words.includes('no such table') ||
    words.includes('unable to request metadata')
  );
}
