import {
  errorMessage,
  type IRemoteConnection,
  isOffline,
  isSessionExpired,
  isTimeout,
  isTooLarge,
} from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import type { PersistError, PersistSuccess } from '../../foundation/undo/operation-manager.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { pageStorage } from '../../foundation/util/page-storage.ts';
import { within } from '../../foundation/util/within.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import {
  type Delivery,
  deliver,
  isTakingEdits,
  type RowFate,
  type SparedMedia,
  troubleOf,
} from '../delivery.ts';
import { noteArrival } from '../drafts/draft-marks.ts';
import { type RowOutcome, tellCallbacks } from '../edit-client.ts';
import { insertsAsUpdates, recordsOf, requestRoot, requestWith, shareRecords } from '../request-rows.ts';
import { BrowserTextStore, type TextStore } from '../text-store.ts';
import { bringingBack, DELETED, MAY_COME_BACK } from './deleted-records.ts';
import { EditCopies, isGoneMark } from './edit-copies.ts';
import {
  changeIn,
  EditJournal,
  type JournalEntry,
  type SetAsideEdit,
  type StoredEdit,
} from './edit-journal.ts';
import { EditPictures } from './edit-pictures.ts';
import { EditWaits } from './edit-waits.ts';
import { findArrived, OpenTries } from './open-tries.ts';
import { claimEdits } from './page-lock.ts';
import { judgeRefusal, TRIES } from './refusals.ts';
import { areDeleted } from './service-questions.ts';
import { SetAsideEdits } from './set-aside.ts';

/** Milliseconds before the second and the third try. */
const PAUSES = [300, 1500];

/** Milliseconds until whoever waits for a silent service is told. */
const SILENCE_TOLD = 8000;

/** Milliseconds to wait for the browser's database. A device on which it doesn't answer sends its edits all the same. */
const DATABASE_PATIENCE = 10_000;

/** Milliseconds until a page that doesn't get the lock takes itself for a second window. */
const GRACE = 300;

const NOT_KEPT =
  'The storage of this device is full. Your last changes wait to be sent, but they are lost if you close the app before: ' +
  'keep it open, or free some space.';

interface Entry {
  edit: StoredEdit;
  /** Its name in the journal; none as long as the storage doesn't take it. */
  key?: string;
  /** Under way while the photos are being kept. */
  keeping?: Promise<void>;
  /** Its photos have been copied, as far as that is possible. */
  hasCopies?: boolean;
  /** Whoever saved it, until he knows that it waits. */
  saver?: { onSuccess?: PersistSuccess; onError?: PersistError };
  /** Rows that the service has by now. */
  written: number;
  /** Why rows are set aside that can't be sent at all. */
  complaints: string[];
  /** The service's words about each row that it refused in the last try. */
  refusals: string[];
  /** How often it failed on its way, though the service was there. */
  faults: number;
  /** How often nobody could say what has become of its last try. */
  unclear: number;
  /** It holds up the queue: the others go first. */
  isPassedOver?: boolean;
}

function entryOf(edit: StoredEdit & { hasTakenIn?: boolean }, key?: string): Entry {
  // Earlier versions of the app said this of all its records at once.
  if (edit.hasTakenIn) edit.takenIn ??= [...recordsOf(edit)];
  delete edit.hasTakenIn;
  return {
    edit,
    key,
    hasCopies: !edit.unkept,
    written: 0,
    complaints: [],
    refusals: [],
    faults: 0,
    unclear: 0,
  };
}

/** What a run of the queue ends with. */
export interface SendReport {
  /** Nothing waits any more. */
  isEmpty: boolean;
  /** Edits of the user that are set aside. */
  notAccepted: number;
}

export type StorageChange = Pick<StorageEvent, 'key' | 'newValue'>;

const watchStorage = (heard: (change: StorageChange) => void) =>
  globalThis.addEventListener?.('storage', heard);

export interface OfflineQueueOptions {
  connections?: { [id: string]: any };
  storage?: Storage;
  pictures?: TextStore;
  copies?: EditCopies;
  /** Calls back once this page may change what is kept. */
  claim?: (granted: () => void) => void;
  /** Hears of each item that another window has written or removed. */
  watchOthers?: (heard: (change: StorageChange) => void) => void;
  pauses?: number[];
  patience?: number;
  databasePatience?: number;
}

/**
 * The way of all edits to the data service: one request after the other, in the order in which they were made. Each is kept
 * on the device from before it is sent until the service has named an outcome for each of its rows. When the service
 * can't be reached, it and all later ones wait; what the service doesn't take is set aside, and the user is told.
 *
 * Of several windows only one sends. The others leave their edits to it, by way of the storage.
 */
export class OfflineQueue {
  private readonly connections: { [id: string]: any };
  /** Notified when a run has ended, and when another window has changed what waits. */
  readonly runEnded = new QelEvent<SendReport>();
  /** Notified when the user has thrown edits away. */
  readonly discarded = new QelEvent<StoredEdit[]>();
  private readonly journal: EditJournal;
  private readonly aside: SetAsideEdits;
  private readonly pictures: EditPictures;
  private readonly copies: EditCopies;
  private readonly openTries = new OpenTries();
  private isDatabaseSilent = false;
  private readonly pauses: number[];
  private readonly patience: number;
  private readonly databasePatience: number;
  /** The edits of this page, and from the moment on that it holds the lock, all others on the device. */
  private entries: Entry[] = [];
  private isOwner = false;
  /** Resolves when this page is the one that sends. */
  readonly owned: Promise<void>;
  private isRunning = false;
  private waiting: ((report: SendReport) => void)[] = [];
  private isWarned = false;
  /** Refused in this run, one after the other in the same words. What comes next tells whether that was about them. */
  private doubtful: Entry[] = [];
  /** The service has taken an edit in this run. */
  private hasWritten = false;
  /** An edit has failed in this run, though the service was there. */
  private hasFaults = false;
  private trouble: string | null = null;

  constructor({
    connections = Connections,
    storage = pageStorage(),
    pictures = new BrowserTextStore(),
    copies = new EditCopies(new BrowserTextStore('waiting-edit-copies', isGoneMark)),
    claim = claimEdits,
    watchOthers = watchStorage,
    pauses = PAUSES,
    patience = SILENCE_TOLD,
    databasePatience = DATABASE_PATIENCE,
  }: OfflineQueueOptions = {}) {
    this.connections = connections;
    this.journal = new EditJournal(storage);
    this.copies = copies;
    this.aside = new SetAsideEdits(this.journal, copies);
    this.pictures = new EditPictures(pictures);
    this.pauses = pauses;
    this.patience = patience;
    this.databasePatience = databasePatience;
    this.owned = new Promise((resolve) => {
      claim(async () => {
        const copied = await this.fromDatabase(this.copies.read()).catch(logError);
        this.takeOver(copied ?? []);
        resolve();
        // Edits that can't be read now may need them.
        if (copied) this.forgetOldPictures();
      });
    });
    watchOthers((change) => this.hearOtherWindow(change));
  }

  // Several windows.

  /** From here on, no other page changes what is kept. `copied` is what earlier pages have copied to the browser's database. */
  private takeOver(copied: StoredEdit[]): void {
    const hasChanged = this.dropOutdated(copied);
    this.journal.passTimes(copied);
    this.journal.tidy();
    const own = new Map(this.entries.map((entry) => [entry.key, entry]));
    const kept = this.journal.waiting().map(({ key, edit }) => own.get(key) ?? entryOf(edit, key));
    this.aside.load();
    this.isOwner = true;
    // What this page had left, and is no longer there, has been sent by the window before it.
    const added = this.entries.filter(({ key }) => key === undefined);
    this.entries = kept;
    // They come after what was kept, whatever the device's clock has done since.
    for (const entry of added) {
      entry.edit.savedAt = Math.max(entry.edit.savedAt ?? 0, this.journal.nextTime());
      this.entries.push(entry);
    }
    const lost = this.lostOf(copied);
    for (const edit of lost) if (isSetAside(edit)) this.aside.takeBack(edit);
    this.takeUp(lost.filter((edit) => !isSetAside(edit)).map((edit) => entryOf(edit)));
    for (const entry of this.entries) this.keep(entry);
    if (own.size > 0 || lost.length > 0) this.run();
    else if (hasChanged) this.runEnded._notify(this.report(!this.hasPendingTransactions()));
  }

  /** Of the copies those whose edits are nowhere else: local storage has lost them. */
  private lostOf(copied: StoredEdit[]): StoredEdit[] {
    const kept = this.allKept();
    const known = new Set(kept.map(({ id }) => id));
    // Earlier versions of the app named a copy by the time of its edit, also when that was set aside under another id.
    const times = new Set(kept.map(({ savedAt }) => String(savedAt)));
    const unknown = copied.filter(({ id }) => !known.has(id));
    for (const { id } of unknown) if (times.has(id)) this.copies.forget(id);
    return unknown.filter(({ id }) => !times.has(id));
  }

  /**
   * Takes out of local storage what it only holds because it came back in a former state: edits that were sent or thrown away,
   * and texts that have changed since. Tells whether there were any.
   */
  private dropOutdated(copied: StoredEdit[]): boolean {
    const revisions = new Map(copied.map(({ id, revision }) => [id, revision ?? 0]));
    const isOutdated = ({ id, revision = 0 }: StoredEdit) =>
      this.copies.isGone(id) || (revisions.get(id) ?? 0) > revision;
    const waiting = this.journal.waiting().filter(({ edit }) => isOutdated(edit));
    const setAside = this.journal.setAside().filter(isOutdated);
    for (const { key } of waiting) this.journal.remove(key);
    for (const { id } of setAside) this.journal.forgetAside(id);
    const dropped = [...waiting.map(({ edit }) => edit), ...setAside];
    // It may come back once more.
    for (const { id } of dropped) if (this.copies.isGone(id)) this.copies.forget(id);
    this.copies.forgetOldMarks();
    return dropped.length > 0;
  }

  /** All that is on the device for the data service. */
  private allKept(): StoredEdit[] {
    return [...this.entries.map(({ edit }) => edit), ...this.aside.all()];
  }

  /** What the browser's database gives. Once it has not answered, nobody waits for it any more. */
  private async fromDatabase<Answer>(asked: Promise<Answer>): Promise<Answer | undefined> {
    if (this.isDatabaseSilent) return undefined;
    const answer = await within(
      this.databasePatience,
      asked.then((given) => ({ given })),
    );
    this.isDatabaseSilent = answer === undefined;
    return answer?.given;
  }

  /** Resolves when all that was saved so far outlives the app, but for what `notKept` tells. */
  async whenKept(): Promise<void> {
    await this.fromDatabase(Promise.all(this.entries.map(({ keeping }) => keeping)));
    await this.fromDatabase(this.copies.whenWritten());
  }

  private hearOtherWindow({ key, newValue }: StorageChange): void {
    const change = changeIn(key);
    if (!change) return;
    if (this.isOwner) {
      if (change === 'wish') this.send();
      else if (change === 'set aside') this.aside.load();
      else if (newValue === null) {
        // Its user has thrown it away there. News may be old: by now, another edit may have the name.
        if (key === null || this.journal.holds(key)) return;
        for (const entry of this.entries.filter((other) => other.key === key)) this.remove(entry);
      } else if (change === 'left') {
        this.takeIn();
        this.run();
      }
    }
    this.runEnded._notify(this.report(!this.hasPendingTransactions()));
  }

  /** Takes in what other windows have left. */
  private takeIn(): void {
    const known = new Set(this.entries.map(({ key }) => key));
    const left = this.journal.left().filter(({ key }) => !known.has(key));
    if (left.length === 0) return;
    // The copy of an edit may have come here before it.
    const ids = new Set(this.entries.map(({ edit }) => edit.id));
    const isKnown = ({ edit }: JournalEntry) => ids.has(edit.id) || this.copies.isGone(edit.id);
    for (const { key } of left.filter(isKnown)) this.journal.remove(key);
    this.takeUp(left.filter((entry) => !isKnown(entry)).map(({ key, edit }) => entryOf(edit, key)));
  }

  private takeUp(entries: Entry[]): void {
    this.entries.push(...entries);
    this.entries.sort((one, other) => (one.edit.savedAt ?? 0) - (other.edit.savedAt ?? 0));
    for (const entry of entries) this.keep(entry);
  }

  /**
   * Leaves an edit to the window that sends. Whoever saved it here hears that it waits, since the answer comes there; but this
   * page may only be about to get the lock.
   */
  private async leave(entry: Entry): Promise<void> {
    this.copies.keep(entry.edit);
    entry.key = this.journal.leave(entry.edit);
    if (entry.key === undefined && entry.edit.unkept) {
      // There is more room in the picture store.
      entry.keeping = this.keepPictures(entry);
      await entry.keeping;
      entry.keeping = undefined;
      if (!this.isOwner && !entry.edit.unkept) entry.key ??= this.journal.leave(entry.edit);
    }
    await within(GRACE, this.owned);
    if (this.isOwner && this.entries.includes(entry)) {
      this.keep(entry);
      this.tellInTime(entry);
      return;
    }
    const { key } = entry;
    this.tellThatItWaits(entry);
    if (key !== undefined) this.entries = this.entries.filter((other) => other !== entry);
  }

  // Whose edits they are.

  private isOwn({ user, connectionId }: StoredEdit): boolean {
    const current = this.connections[connectionId]?.userId;
    return !user || !current || user === current;
  }

  /** What to send next. What was passed over comes last, and behind it what was changed since in the same records. */
  private next(): Entry | undefined {
    const own = this.entries.filter((entry) => this.isOwn(entry.edit) && !this.doubtful.includes(entry));
    if (!own.some((entry) => entry.isPassedOver)) return own[0];
    const waiting = new Set<string>();
    for (const entry of own) {
      const records = [...recordsOf(entry.edit)];
      if (!entry.isPassedOver && !records.some((record) => waiting.has(record))) return entry;
      for (const record of records) waiting.add(record);
    }
    return own[0];
  }

  /** All that waits on the device, whoever made it. */
  waitingEdits(): StoredEdit[] {
    if (this.isOwner) return this.entries.map(({ edit }) => edit);
    const inPage = this.entries.filter(({ key }) => key === undefined);
    return [...this.journal.waiting(), ...inPage].map(({ edit }) => edit);
  }

  /** What the user has made and the service doesn't have, the oldest first: what waits, and what it didn't take. */
  unsent(): StoredEdit[] {
    const edits = [...this.setAside(), ...this.waitingEdits().filter((edit) => this.isOwn(edit))];
    return edits.sort((one, other) => (one.savedAt ?? 0) - (other.savedAt ?? 0));
  }

  /** Whether it has taken an edit of that id, as far as it remembers those that are done with. */
  knows(id: string): boolean {
    return this.copies.isGone(id) || this.allKept().some((edit) => edit.id === id);
  }

  /** The content of a photo or recording that waits; undefined where none has that id. */
  async contentOf(id: string): Promise<string | undefined> {
    const edit = this.unsent().find(({ media }) => media && Object.hasOwn(media, id));
    return edit && this.pictures.contentOf(edit, id);
  }

  /** Whether something is tried again without being asked for. */
  hasUnsent(): boolean {
    return this.hasPendingTransactions() || this.setAside().some(({ isUnsent }) => isUnsent);
  }

  hasPendingTransactions(): boolean {
    return this.waitingEdits().some((edit) => this.isOwn(edit));
  }

  /** Why the service takes nothing, though it can be reached, in its own words. */
  getTrouble(): string | null {
    return this.trouble;
  }

  // Taking new edits.

  /**
   * Takes a new request and sends it. When older ones wait, it waits behind them, and `onError` hears so before this
   * call returns; with photos in it, as soon as they are kept.
   */
  add(
    request: Omit<StoredEdit, 'id'> & { id?: string },
    onSuccess?: PersistSuccess,
    onError?: PersistError,
  ): void {
    const connection = this.connections[request.connectionId];
    const edit: StoredEdit = { id: getGuid(), ...request, savedAt: this.journal.nextTime() };
    if (connection?.userId) edit.user = connection.userId;
    const entry: Entry = { ...entryOf(edit), saver: { onSuccess, onError } };
    if (connection?.getTransactionClient?.()?.params?.resolveLocalFileURIs) this.detachPictures(entry);

    if (!this.isOwner) {
      this.entries.push(entry);
      this.leave(entry);
      return;
    }
    // What another window has left came before.
    this.takeIn();
    const mustWait = this.entries.some((other) => !other.saver && this.isOwn(other.edit));
    this.entries.push(entry);
    for (const each of this.entries) this.keep(each);
    if (mustWait) this.tellThatItWaits(entry);
    else this.tellInTime(entry);
    this.run();
  }

  private detachPictures(entry: Entry): void {
    if (this.pictures.detach(entry.edit)) entry.hasCopies = false;
  }

  /** Writes down what isn't kept yet, each edit by itself: where a large one finds no room, a small one may. */
  private keep(entry: Entry): void {
    entry.key ??= this.journal.add(entry.edit);
    if (entry.keeping) return;
    if (!entry.edit.media || entry.hasCopies) {
      this.copies.keep(entry.edit);
      return;
    }
    entry.keeping = this.keepPictures(entry).finally(() => {
      entry.keeping = undefined;
      entry.hasCopies = !entry.edit.unkept;
      if (this.entries.includes(entry)) this.copies.keep(entry.edit);
    });
  }

  private keepPictures(entry: Entry): Promise<void> {
    return this.pictures.keep(entry.edit, () => {
      if (this.isOwner) this.change(entry, entry.edit.xml);
    });
  }

  /** Nobody waits for a silent service for long. */
  private tellInTime(entry: Entry): void {
    setTimeout(() => this.entries.includes(entry) && this.tellThatItWaits(entry), this.patience);
  }

  /**
   * Local storage keeps photos that find no room elsewhere. Browsers take many minutes to write so much to the disk, and until then
   * nothing else that stands there is on it either.
   */
  private isInStorage({ key }: Entry): boolean {
    return key !== undefined && !this.entries.some(({ edit }) => edit.unkept);
  }

  /** Whether it outlives the app: one of the two places is enough. */
  private isKept(entry: Entry): boolean {
    return this.isInStorage(entry) || this.copies.holds(entry.edit.id);
  }

  private async tellThatItWaits(entry: Entry): Promise<void> {
    const { saver } = entry;
    if (!saver) return;
    entry.saver = undefined;
    if (entry.keeping) await entry.keeping;
    const isThere = this.isInStorage(entry) || (await this.fromDatabase(this.copies.willHold(entry.edit.id)));
    // Meanwhile it may have been sent, or set aside.
    const isSafe = isThere || this.isKept(entry) || !this.entries.includes(entry);
    if (isSafe) this.isWarned = false;
    else if (!this.isWarned) {
      this.isWarned = true;
      showAlert(NOT_KEPT);
    }
    callSafely(saver.onError, new EditWaits(isSafe));
  }

  // Sending.

  /** Sends all that waits, and once more what failed on its way. Calls made during a run are answered by that run. */
  send(callback?: (report: SendReport) => void): void {
    if (this.isOwner) for (const { id, isUnsent } of this.setAside()) if (isUnsent) this.retry(id, true);
    if (!this.isRunning && !this.hasPendingTransactions()) {
      callSafely(callback, this.report(true));
      return;
    }
    if (callback) this.waiting.push(callback);
    this.run();
  }

  private report(isEmpty: boolean): SendReport {
    return { isEmpty, notAccepted: this.setAside().length };
  }

  private async run(): Promise<void> {
    if (this.isRunning) return;
    this.isRunning = true;
    let isEmpty = false;
    try {
      isEmpty = this.isOwner ? await this.sendAll() : await this.letOtherWindowSend();
    } catch (failure) {
      logError(failure);
    }
    this.isRunning = false;
    if (!isEmpty) this.letAllWait();
    else if (this.isOwner && this.next()) {
      this.run();
      return;
    }
    this.aside.tellNews();
    const report = this.report(isEmpty);
    for (const callback of this.waiting.splice(0)) callSafely(callback, report);
    this.runEnded._notify(report);
  }

  private letAllWait(): void {
    for (const entry of [...this.entries]) this.tellThatItWaits(entry);
  }

  /** True when nothing waits any more. When that window is closed meanwhile, this one sends. */
  private async letOtherWindowSend(): Promise<boolean> {
    for (const entry of this.entries.filter(({ key }) => key === undefined)) this.leave(entry);
    this.journal.wish();
    for (let waited = 0; waited < this.patience; waited += GRACE) {
      if (
        await within(
          GRACE,
          this.owned.then(() => true),
        )
      )
        return this.sendAll();
      if (!this.hasPendingTransactions()) return true;
    }
    return false;
  }

  /** False when the run has to stop before all is sent. */
  private async sendAll(): Promise<boolean> {
    this.hasWritten = false;
    this.hasFaults = false;
    this.takeIn();
    // The device may have room for them by now.
    for (const entry of this.entries) this.keep(entry);
    let isGoingOn = true;
    for (let entry = this.next(); entry && isGoingOn; entry = this.next()) {
      isGoingOn = await this.sendEntry(entry);
    }
    if (isGoingOn) this.putDoubtfulAside();
    else this.doubtful = [];
    return isGoingOn;
  }

  /** One try. False when the run has to stop; the entry is still there unless it is done with. */
  private async sendEntry(entry: Entry): Promise<boolean> {
    const { connectionId } = entry.edit;
    const connection: IRemoteConnection | undefined = this.connections[connectionId];
    const client = connection?.getTransactionClient?.();
    if (!client || connection?.isReady?.() === false) {
      logError(`OfflineQueue: the connection "${connectionId}" is not there; its edits go on waiting`);
      return false;
    }
    if (entry.keeping) await this.fromDatabase(entry.keeping);
    if (entry.edit.openTry) {
      const state = await this.closeTry(entry, connection!);
      if (state === 'out of reach') return false;
      if (state === 'unclear' && entry.unclear < TRIES) {
        entry.isPassedOver = true;
        return this.next() !== entry;
      }
      // It has not arrived, and still holds the photos that it was to go without.
      if (state === 'clear' && this.entries.includes(entry)) this.forgetSpared(entry.edit);
    }
    if (!this.entries.includes(entry)) return true;
    // It takes in an earlier edit of the same record.
    if (this.doubtful.some(({ edit }) => shareRecords(edit, entry.edit))) this.putDoubtfulAside();
    this.aside.joinTo(
      entry.edit,
      (edit) => this.isOwn(edit),
      () => this.change(entry, entry.edit.xml),
    );
    if (!requestRoot(entry.edit.xml)) {
      return this.giveUp(entry, new Error(`The edit can not be read: ${entry.edit.xml.slice(0, 60)}`));
    }
    if (client.params.resolveLocalFileURIs) this.detachPictures(entry);
    if (entry.edit.openTry) entry.edit.wasSent = true;
    const delivery = await deliver(entry.edit, connection!, {
      contentOf: (id) => this.pictures.contentOf(entry.edit, id),
      beforeSending: (versionId) => this.openTry(entry, versionId),
      spare: (media, words, isFinal) =>
        this.spare({ ...entry.edit, ...media, marks: undefined, sparedFrom: entry.edit.id }, words, isFinal),
    });
    // Meanwhile the user may have thrown the edit away.
    if (!this.entries.includes(entry)) return true;
    return 'failure' in delivery ? this.weigh(entry, delivery) : this.settle(entry, delivery);
  }

  /** Notes that the edit goes out, so that the next page asks for it too when this one ends before the answer. */
  private async openTry(entry: Entry, versionId: string): Promise<void> {
    if (entry.edit.openTry?.versionId === versionId) return;
    entry.edit.openTry = this.openTries.begin(entry.edit, versionId);
    this.change(entry, entry.edit.xml);
    await this.fromDatabase(this.copies.whenWritten());
  }

  /**
   * Asks what has become of a try without an answer, and takes out of the edit what has arrived: others may have changed it
   * since. The service may never answer this question. Then the edit has to go out without.
   */
  private async closeTry(
    entry: Entry,
    connection: IRemoteConnection,
  ): Promise<'clear' | 'unclear' | 'out of reach'> {
    const { edit } = entry;
    let arrived: boolean[];
    try {
      arrived = await findArrived(edit, connection);
    } catch (failure) {
      this.trouble = troubleOf(failure);
      if (isSessionExpired(failure)) return 'out of reach';
      // An answer that the page may not read looks like no network.
      const isThere =
        !isOffline(failure) || this.hasWritten || (await isTakingEdits(connection.getTransactionClient()!));
      if (!isThere) return 'out of reach';
      entry.unclear += 1;
      return 'unclear';
    }
    entry.unclear = 0;
    const there = requestWith(edit.xml, (_row, index) => arrived[index]);
    if (there === null || !this.entries.includes(entry)) return 'clear';
    connection.getTransactionClient()!.announceWritten(there);
    entry.written += arrived.filter((isThere) => isThere).length;
    entry.refusals = [];
    const open = requestWith(edit.xml, (_row, index) => !arrived[index]);
    if (open !== null) {
      this.change(entry, open);
      return 'clear';
    }
    if (edit.marks) await noteArrival(edit.marks).catch(logError);
    this.complete(entry, null);
    return 'clear';
  }

  /**
   * A fault on the way is no refusal: the run stops, and the edit waits. Only when others get through and this one never
   * does, the fault lies with it.
   */
  private async weigh(entry: Entry, delivery: Extract<Delivery, { failure: unknown }>): Promise<boolean> {
    const { failure, isOnlyThis, isWithoutVersion } = delivery;
    if (isTooLarge(failure)) return this.giveUp(entry, failure);
    this.trouble = troubleOf(failure);
    if (isWithoutVersion && this.trouble !== null) {
      logError(failure);
      if (this.waiting.length > 0) {
        showAlert(
          'Unable to create version. Your changes are still kept on this device and can be sent later.',
        );
      }
    }
    if (!isOnlyThis) return false;
    this.letAllWait();
    entry.faults += 1;
    // Nobody waits for the next silence.
    if (isTimeout(failure)) entry.isPassedOver = true;
    if (entry.faults < TRIES) {
      await this.rest(entry.faults);
      return true;
    }
    if (entry.isPassedOver && this.hasWritten) return this.giveUp(entry, failure, true);
    entry.isPassedOver = true;
    // One of the others may show whether it is only this edit.
    const isFirst = !this.hasFaults;
    this.hasFaults = true;
    return isFirst && this.next() !== entry;
  }

  /** The service has named an outcome for each row: only those that it refused stay. */
  private async settle(
    entry: Entry,
    { answer, fates }: { answer: unknown; fates: RowFate[] },
  ): Promise<boolean> {
    const { edit } = entry;
    edit.openTry = undefined;
    if (fates.some(({ refusal, wasThere }) => refusal === null && !wasThere)) {
      this.hasWritten = true;
      this.trouble = null;
      this.putDoubtfulAside();
    }
    if (edit.takenIn && fates.some(({ wasThere }) => wasThere)) {
      // The earlier edit had arrived after all, but not what was corrected since.
      edit.takenIn = undefined;
      const isWritten = ({ refusal, wasThere }: RowFate) => refusal === null && !wasThere;
      const open = requestWith(edit.xml, (_row, index) => !isWritten(fates[index]))!;
      const areThere = fates.filter((fate) => !isWritten(fate)).map(({ wasThere }) => wasThere === true);
      entry.written += fates.filter(isWritten).length;
      this.change(entry, insertsAsUpdates(open, areThere));
      return true;
    }
    entry.written += fates.filter(({ refusal }) => refusal === null).length;
    const refused = fates.filter(({ refusal }) => refusal !== null);
    const incomplete = requestWith(edit.xml, (_row, index) => fates[index].isIncomplete === true);
    const open = requestWith(
      edit.xml,
      (_row, index) => fates[index].refusal !== null && !fates[index].isIncomplete,
    );
    entry.refusals = wordsOf(refused.filter(({ isIncomplete }) => !isIncomplete));
    if (incomplete !== null) {
      const complaints = wordsOf(refused.filter(({ isIncomplete }) => isIncomplete));
      entry.complaints.push(...complaints);
      if (open === null) {
        this.change(entry, incomplete);
        this.putAside(entry, joined(complaints));
      } else this.aside.add({ ...edit, id: getGuid(), xml: incomplete }, joined(complaints));
    }
    if (open === null) return this.complete(entry, answer);
    this.change(entry, open);
    this.aside.keepAll();
    if (judgeRefusal(this.countTry(entry)) === 'try again') {
      await this.rest(edit.tries ?? 1);
      return true;
    }
    if (!(await areDeleted(edit, this.connections[edit.connectionId]))) return this.refuse(entry);
    // That says nothing of the others. The user may want the records back.
    this.putAside(entry, MAY_COME_BACK);
    entry.refusals = entry.refusals.map(() => DELETED);
    return this.complete(entry, null);
  }

  /**
   * An edit was refused for good, or the service takes none at all: a database that is read-only for a while refuses
   * whatever comes. What the next edits hear tells one from the other.
   */
  private refuse(entry: Entry): boolean {
    const words = joined(entry.refusals);
    if (this.doubtful.some(({ refusals }) => joined(refusals) !== words)) this.putDoubtfulAside();
    this.doubtful.push(entry);
    if (entry.edit.isKnown && this.hasWritten) this.putDoubtfulAside();
    if (judgeRefusal(TRIES, this.doubtful.length) !== 'let all wait') return true;
    this.trouble = words;
    this.putDoubtfulAside(true);
    return false;
  }

  /** With `isUnsent` they are tried again by themselves, behind the others. */
  private putDoubtfulAside(isUnsent = false): void {
    for (const entry of this.doubtful.splice(0)) {
      this.putAside(entry, joined(entry.refusals), isUnsent);
      this.complete(entry, null);
    }
  }

  private countTry(entry: Entry): number {
    entry.edit.tries = (entry.edit.tries ?? 0) + 1;
    this.change(entry, entry.edit.xml);
    return entry.edit.tries;
  }

  private rest(tries: number): Promise<void> {
    return pause(this.pauses[Math.min(tries, this.pauses.length) - 1] ?? 0);
  }

  /** False when the change finds no room on the device. Somebody may have thrown the edit away while it was sent. */
  private change(entry: Entry, xml: string): boolean {
    entry.edit.xml = xml;
    entry.edit.revision = (entry.edit.revision ?? 0) + 1;
    if (!this.entries.includes(entry)) return false;
    if (!entry.keeping) this.copies.keep(entry.edit);
    return entry.key !== undefined && this.journal.replace(entry.key, entry.edit);
  }

  private complete(entry: Entry, answer: unknown): true {
    this.remove(entry);
    const written: RowOutcome[] = Array(entry.written).fill(null);
    const outcomes = [...written, ...entry.complaints, ...entry.refusals];
    tellCallbacks({ answer, outcomes }, entry.saver?.onSuccess, entry.saver?.onError);
    return true;
  }

  private async remove(entry: Entry): Promise<void> {
    this.entries = this.entries.filter((other) => other !== entry);
    if (entry.key !== undefined) this.journal.remove(entry.key);
    if (!this.aside.find(entry.edit.id)) this.copies.forget(entry.edit.id);
    await entry.keeping;
    this.forgetPictures(entry.edit);
  }

  private needsPicture(id: string): boolean {
    return this.allKept().some(({ media }) => media?.[id]);
  }

  private forgetOldPictures(): void {
    const isNeeded = (id: string) => this.needsPicture(id) || this.journal.mediaIds().has(id);
    this.pictures.forgetOld(isNeeded).catch(logError);
  }

  private forgetPictures(edit: StoredEdit): void {
    this.pictures.forget(edit, (id) => this.needsPicture(id));
  }

  // What the service doesn't take.

  private putAside(entry: Entry, words: string, isUnsent = false): void {
    if (!this.entries.includes(entry)) return;
    this.aside.add(entry.edit, words, isUnsent, entry.key);
    // What is written there belongs to the edit that is set aside.
    entry.key = undefined;
  }

  private giveUp(entry: Entry, failure: unknown, isUnsent = false): true {
    this.putAside(entry, errorMessage(failure), isUnsent);
    this.remove(entry);
    callSafely(entry.saver?.onError, failure);
    return true;
  }

  /**
   * Keeps what can't go out with its record, such as photos, among what was not accepted. Unless that is final, it is tried once more
   * by itself. Gives the way to forget it.
   */
  async spare(
    media: SparedMedia & Omit<StoredEdit, 'id'>,
    words: string,
    isFinal: boolean,
  ): Promise<() => void> {
    const { openTry: _openTry, tries: _tries, isKnown: _isKnown, ...rest } = media;
    const edit: StoredEdit = { ...rest, id: getGuid(), savedAt: media.savedAt ?? this.journal.nextTime() };
    // Those of an edit in this queue are kept with it.
    if (edit.unkept || !edit.sparedFrom) await this.pictures.keep(edit, () => {});
    // The answer to an earlier try may have been lost.
    const textOf = ({ xml }: StoredEdit) => xml.replace(/kept:\d+| versionId="[^"]*"/g, '');
    for (const other of this.setAside()) if (textOf(other) === textOf(edit)) this.throwAway(other);
    // Until the other try has been refused too, there is nothing to tell.
    this.aside.add({ ...edit, isKnown: !isFinal }, words, !isFinal);
    if (isFinal && !this.isRunning) this.aside.tellNews();
    await this.fromDatabase(this.copies.whenWritten());
    return () => {
      const kept = this.aside.find(edit.id);
      if (kept) this.throwAway(kept);
    };
  }

  private forgetSpared(edit: StoredEdit): void {
    const spared = this.setAside().filter(({ sparedFrom }) => sparedFrom === edit.id);
    for (const each of spared) if (shareRecords(each, edit)) this.throwAway(each);
  }

  /** The user's edits that are set aside, the oldest first. */
  setAside(): SetAsideEdit[] {
    return this.allSetAside().filter((edit) => this.isOwn(edit));
  }

  allSetAside(): SetAsideEdit[] {
    return this.isOwner ? this.aside.all() : this.journal.setAside();
  }

  /** Edits that only this page has: they are lost when it goes. */
  notKept(): StoredEdit[] {
    const lost = this.entries.filter((entry) => !this.isKept(entry));
    return [...lost.map(({ edit }) => edit), ...this.aside.ofPageAlone()];
  }

  /** Throws away all that the user has made and the service has not taken, for good. */
  discardAll(): void {
    const discarded = this.unsent();
    for (const entry of this.entries.filter(({ edit }) => this.isOwn(edit))) this.remove(entry);
    if (!this.isOwner) {
      for (const { key, edit } of this.journal.waiting()) {
        if (!this.isOwn(edit)) continue;
        this.journal.remove(key);
        this.copies.forget(edit.id);
      }
    }
    for (const edit of this.setAside()) this.throwAway(edit);
    this.discarded._notify(discarded);
  }

  /** Puts an edit that was set aside behind those that wait. `isKnown`: the user need not hear of it a second time. */
  retry(id: string, isKnown = false): void {
    const edit = this.allSetAside().find((other) => other.id === id);
    // A later edit of the same record will take it in; behind that one it would bring back the former values.
    if (!edit || this.waitingEdits().some((later) => shareRecords(later, edit))) return;
    const { words, isUnsent: _isUnsent, ...stored } = edit;
    if (words === MAY_COME_BACK) stored.xml = bringingBack(stored.xml);
    // What was refused three times need not be tried as often again.
    const marks = isKnown && { isKnown, tries: TRIES - 1 };
    const revision = (edit.revision ?? 0) + 1;
    const entry = entryOf({ ...stored, revision, savedAt: this.journal.nextTime(), ...marks });
    if (!this.isOwner) {
      this.copies.keep(entry.edit);
      if (this.journal.leave(entry.edit)) this.journal.forgetAside(id);
      return;
    }
    this.entries.push(entry);
    this.keep(entry);
    this.aside.forget(edit);
    // There may be room now.
    this.keep(entry);
  }

  /** Throws an edit away that was set aside, for good. */
  discard(id: string): void {
    const edit = this.allSetAside().find((other) => other.id === id);
    if (!edit) return;
    this.throwAway(edit);
    this.discarded._notify([edit]);
  }

  private throwAway(edit: SetAsideEdit): void {
    this.aside.forget(edit);
    this.copies.forget(edit.id);
    if (this.isOwner) this.forgetPictures(edit);
  }
}

const isSetAside = (edit: StoredEdit): edit is SetAsideEdit => 'words' in edit;

const wordsOf = (fates: RowFate[]): string[] => fates.map(({ refusal }) => refusal ?? '');

/** Each of the words once. */
const joined = (words: string[]): string => [...new Set(words)].join(' ');

function pause(milliseconds: number): Promise<void> {
  return new Promise((done) => setTimeout(done, milliseconds));
}
