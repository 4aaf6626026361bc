import {
  errorMessage,
  type IRemoteConnection,
  listOf,
  serviceErrorOf,
} from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { DOUBT_LIMIT } from '../../platform/line/limits.ts';
import { inSpareTime } from '../../platform/line/spare-work.ts';
import type { LayerMetadata } from '../../resources/metadata.ts';
import { Resource } from '../../resources/resource.ts';
import { applyPage } from './apply-page.ts';
import type { Bookmarks, DeviceTables } from './device-tables.ts';
import { keepUnseenChanges } from './ended-records.ts';
import { FollowedLayer } from './followed-layer.ts';
import { KeptPage } from './kept-page.ts';
import { fillUnsent, type Target } from './layer-changes.ts';
import { takeInOthers } from './others-changes.ts';
import { type PullProgress, type PullSettings, pullRecords } from './page-request.ts';
import { pull } from './pull.ts';
import { push } from './push.ts';
import { sendQueuedOf, watchEdits } from './queued-edits.ts';
import { announceChanges, announceGone } from './record-news.ts';
import type { RefusedRows } from './refused-rows.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';
import type { StatusLogs } from './status-log.ts';

/** The connection that answers from the tables on the device. */
const LOCAL = 'LOCAL';

/** Milliseconds since the last exchange for which an edit goes out at once, without a question about what others have changed. */
const FRESH = 120_000;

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
  makeRoom(): Promise<unknown>;
  /** Has to be waited for before rows are deleted that were written here: one that is missing counts as lost by the device. */
  beforeRowsGo(): Promise<unknown>;
  /** Hears how far a first load is. */
  loading(table: ReplicatedTable, progress: PullProgress): void;
}

/** What the device knows of those versions that its own have replaced at the data service. */
type Replaced =
  | 'known'
  /** Some that it has never seen may be among them. */
  | 'in doubt'
  /** It has found some. What they say beside its own waits to be sent in further versions. */
  | 'joined';

/** How much the device has of a table. */
type Phase =
  | { name: 'missing' }
  /** A first load has begun, and goes on where it stopped. The data service answers for the resource. */
  | { name: 'begun' }
  | Whole;

/** The resource is answered from the table, and edits are written there. */
interface Whole {
  name: 'whole';
  /** When the device last had all that others have changed. */
  exchangedAt: number;
  replaced: Replaced;
  /** Once in each start of the app: the table has all its indexes. */
  isIndexed: boolean;
  /** Once in each start: versions that are over have gone. */
  isCleared: boolean;
}

/** Exchanges one table with the data service, run by run. */
export class TableRun {
  private phase: Phase;
  private readonly layer: FollowedLayer;
  private readonly keptPage = new KeptPage();
  private last: Promise<void> = Promise.resolve();
  private filling: Promise<void> | null = null;

  constructor(
    readonly table: ReplicatedTable,
    private readonly shared: Replication,
    bookmarks: Bookmarks | undefined,
  ) {
    this.layer = new FollowedLayer(table);
    table.lastRowId = bookmarks?.lastRowId ?? 0;
    table.nextSyncId = bookmarks?.nextSyncId ?? 1;
    if (bookmarks?.metadata) table.metadata = JSON.parse(bookmarks.metadata);
    if (bookmarks?.isLoaded === 1) {
      this.phase = {
        name: 'whole',
        exchangedAt: Number.NEGATIVE_INFINITY,
        replaced: 'in doubt',
        isIndexed: false,
        isCleared: false,
      };
      this.useTable();
    } else {
      this.phase = { name: bookmarks ? 'begun' : 'missing' };
      if (bookmarks) table.tableCreated = true;
    }
  }

  /** The device has the whole table: its resource is answered from there. */
  get isLoaded(): boolean {
    return this.phase.name === 'whole';
  }

  /**
   * Sends what was written here, then brings what has changed there. A table that isn't whole yet is loaded first. One run follows the
   * other: two at once would move the bookmarks against each other.
   */
  run(): Promise<void> {
    const run = this.last.then(() => this.runPhase());
    this.last = run.catch(() => {});
    return run;
  }

  private runPhase(): Promise<void> {
    const { phase } = this;
    switch (phase.name) {
      case 'missing':
      case 'begun':
        return this.load();
      case 'whole':
        return this.runWhole(phase);
    }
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

  /** Begins the names of all edit versions of this device. */
  private get device(): string | undefined {
    const version = Connections[LOCAL]?.getTransactionClient?.()?.getVersionId();
    return version ? `${version.split('_')[0]}_` : undefined;
  }

  private get target(): Target {
    const { table, shared, device } = this;
    const target = { ...shared, database: shared.tables.database, device };
    return {
      ...target,
      beforeStoring: (rows) => keepUnseenChanges(table, rows, target),
      notStored: (store) => this.keptPage.keep(store),
    };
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
    if (this.phase.name === 'begun') await shared.tables.followQuery(table);
    await this.keptPage.store();
    const rowsBefore = this.phase.name === 'begun' ? await shared.tables.countRows(table) : 0;
    const edits = watchEdits(table, shared.connection);
    try {
      // The user may work meanwhile. What he has changed must be in the table before it takes the place of the data service. He may
      // make no pause: the last of it comes right behind that.
      for (const isFirst of [true, false]) {
        if (!isFirst && !edits.haveArrived()) break;
        await pull(table, isFirst, {
          ...this.target,
          // Versions that this device has replaced earlier are over: here they would take their records away.
          device: undefined,
          prepare: () => this.makeTable(),
          applied: (_changes, _result, { done, total }) =>
            isFirst && shared.loading(table, { done: rowsBefore + done, total: rowsBefore + total }),
        });
        await sendQueuedOf(table, shared.connection);
      }
      await shared.tables.noteLoaded(table, true);
      const whole: Whole = {
        name: 'whole',
        exchangedAt: performance.now(),
        replaced: 'in doubt',
        isIndexed: true,
        isCleared: true,
      };
      this.phase = whole;
      // Whoever asks the device from now on waits for them.
      this.createIndexes();
      this.useTable();
      if (edits.haveArrived()) await this.exchange(whole);
    } finally {
      edits.end();
      // Whoever shows its records reads them from the device from now on.
      if (this.isLoaded) this.resource.notify('recordChanged', [], 'Insert', true);
    }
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
    if (this.phase.name !== 'missing') return;
    const { table, shared } = this;
    await shared.tables.create(table).catch((failure) => {
      logError(`ERROR CREATING TABLE ${table.tableName}`);
      shared.log('Error', `${table.tableName}: SQL error; Unable to create table`);
      throw failure;
    });
    this.phase = { name: 'begun' };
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

  // A whole table.

  private async runWhole(whole: Whole): Promise<void> {
    const failure = await this.exchange(whole).catch((reason) => reason ?? new Error('No reason was given.'));
    await this.tidy(whole).catch((reason) => {
      throw failure ?? reason;
    });
    if (failure) throw failure;
    this.filling ??= this.fill().finally(() => {
      this.filling = null;
    });
  }

  private async exchange(whole: Whole): Promise<void> {
    switch (directionOf(this.table)) {
      case 'push':
        return this.send(whole);
      case 'pull':
        return this.bring(whole);
      case 'both':
        await this.send(whole);
        return this.bring(whole);
    }
  }

  private async send(whole: Whole): Promise<void> {
    const { table, shared } = this;
    await shared.tables.noteExchanged(table);
    if ((await shared.tables.countOutbox(table)).total === 0 && !table.arrived) {
      shared.log('Debug', `${table.tableName}: No records to push`);
      return;
    }
    // A version goes out whole, and would empty the fields that it doesn't know of. But no edit waits for long for that.
    await within(DOUBT_LIMIT, this.layer.follow(this.target).catch(logError));
    await fillUnsent(table, this.target);
    const isStale = performance.now() - whole.exchangedAt > FRESH;
    if (directionOf(table) === 'both' && isStale) await this.takeInOthers();
    whole.replaced = 'in doubt';
    await push(table, shared);
  }

  /** What doesn't come holds up no edit: whatever its version replaces unseen is found by the pull behind it. */
  private async takeInOthers(): Promise<void> {
    const { table, shared, target } = this;
    const settings = { ...shared.settings, requestTimeout: DOUBT_LIMIT };
    const taken = await takeInOthers(table, { ...target, settings }).catch(logError);
    if (taken) announceChanges(this.resource, table, taken.changes, taken.rows);
  }

  private async bring(whole: Whole): Promise<void> {
    const { table, shared } = this;
    const mayLack =
      whole.replaced !== 'known' && this.device && (await shared.tables.hasReplaced(table, this.device));
    const device = mayLack ? this.device : undefined;
    await this.keptPage.store(device);
    await this.renewDiscarded();
    await shared.tables.followQuery(table);
    await pull(table, false, {
      ...this.target,
      device,
      applied: (changes, result) => {
        const rows = listOf(result.Data?.Row);
        this.layer.noteFields(Object.keys(rows[0] ?? {}));
        announceChanges(this.resource, table, changes, rows);
        if (changes.joined.length > 0) whole.replaced = 'joined';
      },
    });
    whole.exchangedAt = performance.now();
    if (whole.replaced !== 'joined') {
      whole.replaced = 'known';
      return;
    }
    // Until then, the data service lacks what one of both has entered.
    whole.replaced = 'in doubt';
    await push(table, shared);
  }

  /** Records whose edits the user has thrown away become what the data service has. */
  private async renewDiscarded(): Promise<void> {
    const { resource, table, shared, target } = this;
    const ids = await shared.refusedRows.discarded(table);
    if (ids.length === 0) return;
    const rows = await pullRecords(table, ids, target);
    const page = { rows, recordTo: 0, isFirstLoad: false, renewed: ids };
    await shared.beforeRowsGo();
    const changes = await applyPage(target.database, table, page);
    await shared.refusedRows.forget(table, ids);
    announceChanges(resource, table, changes, rows);
    const gone = ids.filter((id) => !rows.some((row) => row._QEL_ID === id));
    announceGone(resource, table, gone);
  }

  /** Once in each start of the app. What fails here does no harm. */
  private async tidy(whole: Whole): Promise<void> {
    const { table, shared } = this;
    // Versions that are over tell which ones were replaced here, and what a record was before somebody else changed it too.
    const areNeeded = whole.replaced !== 'known' && directionOf(table) !== 'push';
    if (!whole.isCleared && !areNeeded) {
      whole.isCleared = true;
      await shared.beforeRowsGo();
      await shared.tables.clearRetired(table).catch((failure) => {
        logError(`ERROR CLEARING DELETED RECORDS FROM ${table.tableName}`);
        shared.log('Error', `${table.tableName}: SQL error; Unable to clear deleted records`);
        throw failure;
      });
    }
    if (whole.isIndexed) return;
    whole.isIndexed = true;
    await this.createIndexes();
    // Nobody has to wait for that.
    shared.tables.clearEmptyTexts(table).catch(logError);
  }

  /** Behind the run: nobody waits for it. What fails is tried again after the next one. */
  private async fill(): Promise<void> {
    const { resource, table, shared, target } = this;
    try {
      announceGone(resource, table, await this.layer.catchUp(resource, target));
    } catch (failure) {
      shared.log('Error', `${table.tableName}: ${errorMessage(failure)}`);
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
