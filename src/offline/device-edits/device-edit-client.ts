import { type DraftMark, markOf, wasStored } from '../../edits/drafts/draft-marks.ts';
import type { CommitReport, EditClient, RowOutcome } from '../../edits/edit-client.ts';
import { type ActionEntry, askVersionService, type TransactionEvent } from '../../edits/edit-versions.ts';
import { DELETED } from '../../edits/queue/deleted-records.ts';
import { highestQueuedNumber } from '../../edits/queue/waiting-edits.ts';
import { NUMBER_LIMIT, needsNumbers, reserveNumbers } from '../../edits/records/record-numbers.ts';
import { errorMessage, type IConnection } from '../../foundation/connection/types.ts';
import { IndexedCallbacks } from '../../foundation/events/indexed-callbacks.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { Resources, resourceKey } from '../../foundation/registries/resources.ts';
import { getConnectionId } from '../../foundation/util/basics.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { debug, error as logError } from '../../foundation/util/log.ts';
import { keepText, pageStorage } from '../../foundation/util/page-storage.ts';
import { within } from '../../foundation/util/within.ts';
import { cftidIndex } from '../../geometry/earth/cftid-index.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import type { Geometry } from '../../geometry/types.ts';
import { isFull } from '../../platform/database/damage.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { DOUBT_LIMIT } from '../../platform/line/limits.ts';
import { getDeviceId } from '../../platform/shell/device.ts';
import { protectedStorage } from '../../platform/shell/protected-storage.ts';
import { ValueMap } from '../../records/field-table.ts';
import { KEY_DELIMITER, originOf } from '../../records/key-fields.ts';
import type { Record } from '../../records/record.ts';
import { standardResourceName } from '../../records/resource-names.ts';
import { IRowAction } from '../../records/row-actions.ts';
import { RowCopies } from '../replication/row-copies.ts';
import { keepForDeleted } from '../replication/unsent-changes.ts';
import { forgetMarks, readMarks } from '../tables/draft-marks.ts';
import { NoSuchRecord, type RecordValues, RefusedChange, TeTransaction } from '../tables/versioned-rows.ts';
import { EditOrder } from './edit-order.ts';
import { LeftToService, ownRequestOf } from './left-to-service.ts';
import { copyMedia } from './media-in-rows.ts';

export interface DeviceClientParameters {
  /** The database of the tables. Its name also begins the keys in local storage. */
  name?: string;
  resolveLocalFileURIs?: boolean;
}

/** Milliseconds to wait for what the tables know of the numbers so far. */
const DATABASE_PATIENCE = 2000;

/** What local storage keeps behind the database's name. */
type KeptText = '_RECSEQ' | '_VERSIONID' | '_DEVICEID';

type ActionName = 'Insert' | 'Update' | 'Delete';

interface Action {
  action: ActionName;
  record: Record;
  resource: string;
}

/** Hears the words of the refusals, the number of changes written, and how each ended. */
export type DeviceCommitCallback = (messages: string, written: number, outcomes: RowOutcome[]) => void;

const EARLIER_FIRST =
  'An earlier change of this record has yet to be sent. Please make sure you are connected to the internet, and save again.';

/**
 * The edit client of the connection to the data on the device: it writes each change at once into the table of its
 * resource, from where the next replication sends it. Only edit versions are asked of the data service; each start goes on
 * with the next number of the device's own, without a request.
 */
export class TransactionClientLocal implements EditClient {
  /** The tables on the device by their resources' names in upper case. Read with the first commit, and when one is missing. */
  static LastSyncIdTable: ValueMap<string> | null = null;

  readonly params: DeviceClientParameters & { name: string };
  private versionId: string | null = null;
  private userDeviceId: string | null = null;
  private sequence: number | undefined;
  /** The numbers that follow belong to this page alone. */
  private hasOwnNumbers = false;
  private versionSequence = 1;
  private open: Action[] | null = null;
  /** Changes made while a commit runs, for which nobody has opened a transaction. They follow that commit. */
  private late: Action[] = [];
  private temporaryResourceName = '';
  private commitsUnderWay = 0;
  /** Commits run one after another, so that the changes of a record keep their order. */
  private last: Promise<unknown> = Promise.resolve();
  private readonly writers = new Map<string, TeTransaction>();
  private readonly observers = new IndexedCallbacks<{
    [Event in TransactionEvent]: (actions: ActionEntry[]) => void;
  }>();
  private readonly leftToService: LeftToService;
  private readonly order: EditOrder;

  constructor(
    /** Answers the questions for edit versions. */
    private readonly connection: IConnection,
    params?: DeviceClientParameters,
  ) {
    this.params = { resolveLocalFileURIs: false, ...params, name: params?.name ?? 'appDBs' };
    this.leftToService = new LeftToService(() => this.connectionId);
    this.order = new EditOrder(this.params.name);
    const remote = connection.getTransactionClient?.();
    remote?.addCallback('transactionComplete', (actions) => this.order.noteArrivals(actions));
  }

  private get connectionId(): string {
    return getConnectionId(this.connection) ?? 'MX';
  }

  transactionInProgress(): boolean {
    return this.commitsUnderWay > 0;
  }

  addCallback(event: TransactionEvent, callback: (actions: ActionEntry[]) => void): number | undefined {
    return this.observers.addCallback(event, callback) ?? undefined;
  }

  removeCallback(event: TransactionEvent, id?: string | number): void {
    this.observers.removeCallback(event, id);
  }

  // The edit version, and the numbers of new records.

  getVersionId(): string | null {
    return this.versionId;
  }

  setVersionId(id: string | null): void {
    this.versionId = id;
  }

  hasActiveVersion(): boolean {
    return Boolean(this.versionId);
  }

  /** The part of each version id that stands for this device and its user. */
  getUserDeviceId(): string | null {
    return this.userDeviceId;
  }

  getSequenceId(): number | undefined {
    const kept = this.sequence ?? Number.parseInt(this.read('_RECSEQ') ?? '', 10);
    this.sequence = Number.isNaN(kept) ? undefined : kept;
    return this.sequence;
  }

  /** Until the device has numbers of its own, its new records are named as those of the data service's own connection. */
  getNextSequenceId(): number | undefined {
    const remote = this.hasOwnNumbers ? null : this.connection.getTransactionClient?.();
    if (remote) return remote.getNextSequenceId();
    const { sequence } = this;
    if (sequence === undefined) return undefined;
    this.setSequenceId(sequence + 1);
    if (needsNumbers(sequence)) this.reserveNumbers();
    return sequence;
  }

  setSequenceId(sequence: number): void {
    this.sequence = sequence;
    this.keep('_RECSEQ', String(sequence));
  }

  /** From now on, new records get numbers that no other page has given, or will. */
  async reserveNumbers(): Promise<void> {
    const inTables = this.userDeviceId ? this.highestNumber(this.userDeviceId) : 0;
    const used = await Promise.all([inTables, highestQueuedNumber()]);
    const first = await reserveNumbers((this.getSequenceId() ?? 1) - 1, ...used);
    const next = this.getSequenceId() ?? 1;
    // Meanwhile the page may have given many. Where they were used up without a network, it begins anew.
    this.setSequenceId(next < NUMBER_LIMIT ? Math.max(first, next) : first);
    this.hasOwnNumbers = true;
  }

  /** The highest number that a record of the session has in the tables; 0 where they don't tell. */
  async highestNumber(session: string): Promise<number> {
    const ask = async () => {
      const tables = Object.values(await this.readTables());
      const highest = tables.map((tableName) =>
        openDatabase(this.params.name).read(
          `SELECT max(CAST(_RECSEQ AS INTEGER)) AS number FROM ${quoted(tableName)} WHERE _QEL_ID > ? AND _QEL_ID < ?`,
          // The character behind "_".
          [`${session}_`, `${session}\``],
        ),
      );
      return Math.max(0, ...(await Promise.all(highest)).map(([row]) => Number(row?.number)));
    };
    return (await within(DATABASE_PATIENCE, ask()).catch(debug)) ?? 0;
  }

  private read(key: KeptText): string | null {
    return pageStorage()?.getItem(this.params.name + key) ?? null;
  }

  private keep(key: KeptText, value: string): void {
    keepText(this.params.name + key, value);
  }

  private useVersion(id: string): void {
    this.versionId = id;
    this.userDeviceId = id.split('_', 1)[0];
  }

  /** Makes a version that the data service takes rows of, whenever they come. Records are numbered from 1 in it. */
  createVersion(
    name?: string,
    desc?: string,
    onSuccess?: (answer?: unknown) => void,
    onError?: (failure?: any) => void,
    recSeq: number = this.versionSequence,
  ): void {
    this.versionSequence = recSeq + 1;
    const { connection } = this;
    askVersionService(
      connection,
      { _qel_debug: true, action: 'create', recSeq, name, desc },
      (created) => {
        const id = created?.Response?.versionId;
        if (!id) {
          onError?.();
          return;
        }
        this.useVersion(String(id));
        askVersionService(
          connection,
          { action: 'checkIn', versionid: this.versionId },
          (answer) => {
            // Half an answer doesn't say that the data service takes rows of it.
            if (answer?.Response === undefined) {
              onError?.();
              return;
            }
            // Only now: before, the one that is kept may have come with another phone's backup.
            this.keep('_DEVICEID', getDeviceId());
            this.setSequenceId(1);
            onSuccess?.(answer);
          },
          onError,
        );
      },
      () => onError?.(),
    );
  }

  /** Keeps the version for the next start. The path is that of a file, which the device needs none of. */
  saveVersion(_filePath?: string | null, onSuccess?: () => void): void {
    if (this.versionId) this.keep('_VERSIONID', this.versionId);
    onSuccess?.();
  }

  private get copyName(): string {
    return `${this.params.name}_VERSIONID`;
  }

  /** Local storage reaches the disk late, and without a version nothing can be saved in the next start without a network. */
  async copyVersion(): Promise<void> {
    if (this.versionId) await protectedStorage.set(this.copyName, this.versionId);
  }

  /** Goes on with the version of a page that ended before its local storage was on the disk. Tells whether there is one. */
  async recallVersion(): Promise<boolean> {
    const copy = await protectedStorage.get(this.copyName);
    if (!copy || this.isFromOtherDevice()) return false;
    this.goOnWith(copy);
    return true;
  }

  private goOnWith(versionId: string): void {
    const [device, number] = versionId.split('_');
    this.useVersion(`${device}_${(Number.parseInt(number, 10) || 0) + 1}`);
    this.saveVersion();
    this.getSequenceId();
  }

  /**
   * Whether all this was made on another phone, from whose backup this one was set up. While both are in use, they would give the same
   * names to different records.
   */
  private isFromOtherDevice(): boolean {
    const maker = this.read('_DEVICEID');
    if (maker === null) this.keep('_DEVICEID', getDeviceId());
    return maker !== null && maker !== getDeviceId();
  }

  /** Goes on with the next number of the version that was kept on this device. The path may be left out. */
  getActiveVersion(onSuccess?: () => void, onError?: () => void): void;
  getActiveVersion(filePath?: string | null, onSuccess?: () => void, onError?: () => void): void;
  getActiveVersion(...values: any[]): void {
    const [onSuccess, onError] = typeof values[0] === 'function' ? values : values.slice(1);
    const kept = this.read('_VERSIONID');
    if (!kept || this.isFromOtherDevice()) {
      onError?.();
      return;
    }
    this.goOnWith(kept);
    onSuccess?.();
  }

  publishVersion(onSuccess?: () => void): void {
    onSuccess?.();
  }

  activateVersion(_versionId: string, onSuccess?: () => void): void {
    onSuccess?.();
  }

  // What is written at once can't be held back, taken back or handed on.

  discardVersion(_onSuccess?: () => void, onError?: () => void): void {
    onError?.();
  }

  discardChanges(_resourceName: string, _onSuccess?: () => void, onError?: () => void): void {
    onError?.();
  }

  suspendVersion(_onSuccess?: () => void, onError?: () => void): void {
    onError?.();
  }

  assignVersion(_versionId: string, _onSuccess?: () => void, onError?: () => void): void {
    onError?.();
  }

  // The open transaction.

  beginTransaction(): void {
    if (!this.versionId) debug('beginTransaction error: no active version');
    this.open = [];
    this.temporaryResourceName = '';
    debug('LocalTransactionClient: Begin transaction');
  }

  hasActiveTransaction(): boolean {
    return this.open !== null;
  }

  clearTransaction(): void {
    this.open = null;
    this.temporaryResourceName = '';
  }

  /** There is no document of what is written at once. */
  getTransactionXml(): undefined {
    return undefined;
  }

  setTransactionXml(_xml: string): void {}

  getTemporaryResourceName(): string {
    return this.temporaryResourceName;
  }

  setTemporaryResourceName(name: string): void {
    this.temporaryResourceName = name;
  }

  addTransaction(actionName: string, record: Record, resourceName: string): void {
    const actions = this.open ?? (this.commitsUnderWay > 0 ? this.late : null);
    if (!actions) {
      throw new Error(`LocalTransactionClient: ${actionName} of ${resourceName} without beginTransaction`);
    }
    actions.push({ action: actionName as ActionName, record, resource: resourceName });
    debug(`LocalTransactionClient: ${actionName} record`);
    if (!this.temporaryResourceName && /_T\d{1,3}/i.test(resourceName)) {
      this.temporaryResourceName = resourceName;
    }
  }

  insert(record: Record, resourceName: string): void {
    this.addTransaction('Insert', record, resourceName);
  }

  update(record: Record, resourceName: string): void {
    this.addTransaction('Update', record, resourceName);
  }

  remove(record: Record, resourceName: string): void {
    this.addTransaction('Delete', record, resourceName);
  }

  // Committing.

  /** One success is enough for `onSuccess`; the messages name what was not written. Nothing to write calls nobody. */
  commitTransaction(onSuccess?: DeviceCommitCallback, onError?: DeviceCommitCallback): void {
    if (!this.open?.length) {
      debug('TransactionClient: nothing to commit');
      return;
    }
    this.commit((report) => {
      if ('failure' in report) callSafely(onError, errorMessage(report.failure), 0, []);
      else {
        const written = report.outcomes.filter((words) => words === null).length;
        callSafely(written > 0 ? onSuccess : onError, String(report.answer), written, report.outcomes);
      }
    });
  }

  commit(done: (report: CommitReport) => void): void {
    const actions = this.open ?? [];
    this.clearTransaction();
    if (actions.length === 0) done({ answer: '', outcomes: [] });
    else this.write(actions, done);
  }

  whenWritten(): Promise<unknown> {
    return this.last;
  }

  /** Does something while nothing is written, after which the device may have other tables. */
  betweenCommits(work: () => Promise<void>): Promise<void> {
    const done = this.last.then(work).finally(() => {
      TransactionClientLocal.LastSyncIdTable = null;
    });
    this.last = done.catch(() => {});
    return done;
  }

  private write(actions: Action[], done: (report: CommitReport) => void): void {
    debug('LocalTransactionClient: Commit transaction start');
    const entries = actions.map((action) => this.describe(action));
    this.commitsUnderWay += 1;
    this.last = this.last.then(async () => {
      const outcomes: RowOutcome[] = [];
      for (const action of actions) {
        const outcome = await this.apply(action).catch((failure) => errorMessage(failure));
        if (outcome !== null) logError(`${action.action} ${action.resource}: ${outcome}`);
        outcomes.push(outcome);
      }
      this.commitsUnderWay -= 1;
      callSafely(done, { answer: outcomes.filter((words) => words !== null).join(' '), outcomes });
      this.observers.notify(outcomes.includes(null) ? 'transactionComplete' : 'transactionFailed', entries);
      const late = this.late.splice(0);
      if (late.length > 0) this.write(late, done);
    });
  }

  private describe({ action, record, resource }: Action): ActionEntry {
    const keyFields = Resources[resourceKey(resource, this.connectionId)]?.keyFields ?? [];
    const key = keyFields.map((name) =>
      name.toUpperCase() === '_QEL_ID' ? originOf(record) : String(record.val(name)),
    );
    return { action, resource, recordKeys: key.length > 0 ? [key.join(KEY_DELIMITER)] : [] };
  }

  /** Gives why the change was not written, or null. */
  private async apply(action: Action): Promise<RowOutcome> {
    const { record, resource } = action;
    const isNew = action.action === 'Insert';
    if (
      isNew &&
      [record.val('_SESSIONID'), record.val('_RECSEQ')].some((mark) => mark == null || mark === '')
    )
      return 'The new record has no number.';
    const tableName = await this.tableOf(resource);
    if (!tableName) return this.leftToService.send(action);
    const hasVersion = this.versionId && this.getSequenceId() !== undefined;
    if (!hasVersion || record.val(IRowAction.QEL_ROW_ACTION_FIELD)?.length > 0)
      return this.leave(action, tableName, EARLIER_FIRST);
    if (
      this.leftToService.waits(action) ||
      (await this.order.isBehind(tableName, record, this.describe(action)))
    )
      return this.leftToService.send(action);
    placeOnGround(record);
    const writer = this.writerOf(tableName);
    const values = valuesOf(record);
    const write = (name: ActionName) =>
      new Promise<Error | undefined>((heard) => writer[name](values, heard, markOf(record)));
    let failure = await write(action.action);
    if (failure && isFull(failure) && (await new RowCopies(this.params.name).giveWay()))
      failure = await write(action.action);
    // The app may have ended when the draft that it comes from was stored in part.
    if (failure && isNew && wasStored(record) && !(await write('Update'))) failure = undefined;
    if (!failure) {
      copyMedia(writer, values);
      return null;
    }
    if (!(failure instanceof RefusedChange)) return this.leave(action, tableName, failure.message);
    if (!(failure instanceof NoSuchRecord)) return failure.message;
    // One that never was there the data service may have got a moment ago.
    if (!(await this.order.isKnown(tableName, record))) return this.leftToService.send(action);
    // Whoever deletes what is deleted has what he wants.
    if (action.action === 'Delete' || values._STATUS === 'Deleted') return null;
    await keepForDeleted(ownRequestOf({ ...action, action: 'Update' }, this.connection), this.connection);
    return DELETED;
  }

  /** Leaves a change to the data service, once that has the earlier ones of the record: they would come after it, and undo it. */
  private async leave(action: Action, tableName: string, otherwise: string): Promise<RowOutcome> {
    const isUnsent = () => this.order.isUnsent(tableName, action.record);
    if (await isUnsent()) {
      const tables = resolveName('Qel.Core.LocalCache');
      if (tables) await within(DOUBT_LIMIT, new Promise((done) => tables.syncNow(done)));
      if (await isUnsent()) return otherwise;
    }
    return this.leftToService.send(action);
  }

  readDraftMarks(): Promise<DraftMark[]> {
    return readMarks(openDatabase(this.params.name));
  }

  forgetDraftMarks(isOpen: (draft: string) => boolean): Promise<void> {
    return forgetMarks(openDatabase(this.params.name), isOpen);
  }

  private writerOf(tableName: string): TeTransaction {
    const writer =
      this.writers.get(tableName) ?? new TeTransaction(this.versionId, this.params.name, tableName);
    this.writers.set(tableName, writer);
    return writer;
  }

  /**
   * The table of a resource; undefined when the device has none, or none that this window can open. Tables may have been
   * loaded since the list was read.
   */
  private async tableOf(resource: string): Promise<string | undefined> {
    const find = () => {
      const tables = TransactionClientLocal.LastSyncIdTable;
      return tables?.[resource.toUpperCase()] ?? tables?.[standardResourceName(resource).toUpperCase()];
    };
    const known = find();
    if (known !== undefined) return known;
    TransactionClientLocal.LastSyncIdTable = await this.readTables().catch((failure) => {
      debug(failure);
      return null;
    });
    return find();
  }

  private async readTables(): Promise<ValueMap<string>> {
    const problem = 'Error in execute local query: ';
    const { name } = this.params;
    const rows = await openDatabase(name)
      .read('SELECT * FROM LastSyncIdTable')
      .catch((failure: Error) => {
        throw new Error(problem + failure.message);
      });
    if (rows.length === 0) throw new Error(`${problem}can't select tableName from ${name}`);
    const tables = new ValueMap<string>();
    // The data service answers for a table until its first load has ended.
    for (const { tableName, resourceName, isLoaded } of rows) {
      if (isLoaded !== 0) tables[String(resourceName).toUpperCase()] = tableName;
    }
    return tables;
  }
}

function valuesOf(record: Record): RecordValues {
  return Object.fromEntries(record.getNames().map((name) => [name, record.getByName(name)]));
}

/** Tells the record where its geometry lies, as the data service does with the records that it writes. */
function placeOnGround(record: Record): void {
  const given = record.val('GEOMETRY');
  const geometry: Geometry | null = typeof given === 'string' ? readWkt(given) : given;
  if (!geometry) return;
  const { xMin, yMin, xMax, yMax } = geometry.getBounds();
  const centre = geometry.getCenter();
  const place = {
    ...{ _XMIN: xMin, _YMIN: yMin, _XMAX: xMax, _YMAX: yMax },
    _CFTID: cftidIndex.getCFTID(xMin, yMin, xMax, yMax),
    _X_COORD: centre?.x,
    _Y_COORD: centre?.y,
    SIDX: 'NA',
    _GEO_TYPE: geometry.getServerGeoType(),
  };
  for (const [name, value] of Object.entries(place)) record.val(name, value, false);
}
