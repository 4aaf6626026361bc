import {
  errorMessage,
  type IConnection,
  isOffline,
  isRefusal,
  isSessionExpired,
  isTooLarge,
} from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import type { PersistError, PersistSuccess } from '../../foundation/undo/operation-manager.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { pageStorage } from '../../foundation/util/page-storage.ts';
import { within } from '../../foundation/util/within.ts';
import { IN_USE_ELSEWHERE } from '../../platform/database/messages.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { type RowOutcome, tellCallbacks } from '../edit-client.ts';
import { detachMedia, holdsMedia, mediaIdsIn, readMedia } from '../media/media.ts';
import { BrowserPictureStore, type PictureStore } from '../media/picture-store.ts';
import {
  insertsAsUpdates,
  joinRequests,
  type RequestRow,
  requestRoot,
  requestWith,
  rowsOf,
  type TransactionRequest,
  UNCLEAR_ANSWER,
} from '../request-rows.ts';
import type { TransactionClient } from '../transaction-client.ts';
import { EditJournal, type SetAsideEdit, type StoredEdit } from './edit-journal.ts';
import { EditWaits } from './edit-waits.ts';
import { claimEdits } from './page-lock.ts';
import { hasArrived, isVersionOpen, openVersion, sendRequest } from './service-questions.ts';
import { SetAsideEdits } from './set-aside.ts';

/** How often the service may fail to take an edit while it answers everything else. */
const TRIES = 3;

/** Milliseconds before the second and the third try. */
const PAUSES = [300, 1500];

/** Milliseconds until whoever waits for a silent service, or for another window, is told. */
const PATIENCE = 8000;

const NOT_KEPT =
  'The storage of this device is full. Your last edits wait to be sent, but they are lost if you close the app before: ' +
  'keep it open, or free some space.';

interface Entry {
  edit: StoredEdit;
  /** Its number in the journal; none as long as the storage doesn't take it. */
  number?: number;
  /** Under way while the photos are being kept. */
  keeping?: Promise<void>;
  /** Its photos have been copied, as far as that is possible. */
  hasCopies?: boolean;
  onSuccess?: PersistSuccess;
  onError?: PersistError;
  /** Whoever saved it knows that it waits. */
  isTold: boolean;
  written: number;
  /** It was sent again because its edit version was over. */
  isInNewVersion?: boolean;
}

/** What a run of the queue ends with. */
export interface SendReport {
  /** Nothing waits any more. */
  isEmpty: boolean;
  /** Edits of the user that are set aside. */
  notAccepted: number;
}

export interface OfflineQueueOptions {
  connections?: { [id: string]: any };
  storage?: Storage;
  pictures?: PictureStore;
  /** Calls back once this page may write what is kept. */
  claim?: (granted: () => void) => void;
  pauses?: number[];
  patience?: number;
}

/**
 * The way of all edits to the data service: one request after the other, in the order in which they were made. Each is kept
 * on the device from before it is sent until the service has named an outcome for each of its rows. When the service
 * can't be reached, it and all later ones wait; what the service doesn't take is set aside, and the user is told.
 */
export class OfflineQueue {
  private readonly connections: { [id: string]: any };
  /** Notified when a run has ended. */
  readonly runEnded = new QelEvent<SendReport>();
  /** Notified when the user has thrown edits away. */
  readonly discarded = new QelEvent<void>();
  private readonly journal: EditJournal;
  private readonly aside: SetAsideEdits;
  private readonly pictures: PictureStore;
  private readonly pauses: number[];
  private readonly patience: number;
  /** The edits of this page, and from the moment on that it holds the lock, all others on the device. */
  private entries: Entry[] = [];
  private isOwner = false;
  private readonly owned: Promise<void>;
  private isRunning = false;
  private waiting: ((report: SendReport) => void)[] = [];
  private isWarned = false;

  constructor({
    connections = Connections,
    storage = pageStorage(),
    pictures = new BrowserPictureStore(),
    claim = claimEdits,
    pauses = PAUSES,
    patience = PATIENCE,
  }: OfflineQueueOptions = {}) {
    this.connections = connections;
    this.journal = new EditJournal(storage);
    this.aside = new SetAsideEdits(this.journal);
    this.pictures = pictures;
    this.pauses = pauses;
    this.patience = patience;
    this.owned = new Promise((resolve) => {
      claim(() => {
        this.takeOver();
        resolve();
      });
    });
  }

  /** From here on, no other page writes what is kept. */
  private takeOver(): void {
    this.journal.tidy();
    const kept = this.journal.waiting().map(
      ({ number, edit }): Entry => ({
        edit,
        number,
        hasCopies: !edit.unkept,
        isTold: true,
        written: 0,
      }),
    );
    this.aside.load();
    this.isOwner = true;
    const own = this.entries;
    this.entries = kept;
    // They come after what was kept, whatever the device's clock has done since.
    for (const entry of own) {
      entry.edit.savedAt = Math.max(entry.edit.savedAt ?? 0, this.nextTime());
      this.entries.push(entry);
    }
    for (const entry of own) this.keep(entry);
    this.forgetOldPictures().catch(logError);
    if (own.length > 0) this.run();
  }

  private async forgetOldPictures(): Promise<void> {
    for (const id of await this.pictures.ids()) {
      const isOpen = this.entries.some(({ edit }) => edit.media?.[id]) || this.journal.mentions(id);
      if (!isOpen) await this.pictures.remove(id);
    }
  }

  // Whose edits they are.

  private isOwn({ user, connectionId }: StoredEdit): boolean {
    const current = this.connections[connectionId]?.userId;
    return !user || !current || user === current;
  }

  private next(): Entry | undefined {
    return this.entries.find(({ edit }) => this.isOwn(edit));
  }

  /** All that waits on the device, whoever made it. */
  waitingEdits(): StoredEdit[] {
    const edits = this.entries.map(({ edit }) => edit);
    return this.isOwner ? edits : [...this.journal.waiting().map(({ edit }) => edit), ...edits];
  }

  /** What the user has made and the service doesn't have, the oldest first: what waits, and what it didn't take. */
  unsent(): StoredEdit[] {
    const edits = [...this.setAside(), ...this.waitingEdits().filter((edit) => this.isOwn(edit))];
    return edits.sort((one, other) => (one.savedAt ?? 0) - (other.savedAt ?? 0));
  }

  hasPendingTransactions(): boolean {
    return this.waitingEdits().some((edit) => this.isOwn(edit));
  }

  // Taking new edits.

  /**
   * Takes a new request and sends it. When older ones wait, it waits behind them, and `onError` hears so before this
   * call returns; with photos in it, as soon as they are kept.
   */
  add(
    request: TransactionRequest & Pick<StoredEdit, 'connectionId' | 'tries'>,
    onSuccess?: PersistSuccess,
    onError?: PersistError,
  ): void {
    const connection = this.connections[request.connectionId];
    const edit: StoredEdit = { ...request, savedAt: this.nextTime() };
    if (connection?.userId) edit.user = connection.userId;
    const entry: Entry = { edit, onSuccess, onError, isTold: false, written: 0 };
    if (connection?.getTransactionClient?.()?.params?.resolveLocalFileURIs) this.detachMedia(entry);

    const mustWait = this.entries.some((other) => other.isTold && this.isOwn(other.edit));
    this.entries.push(entry);
    if (this.isOwner) for (const each of this.entries) this.keep(each);
    if (mustWait) this.tellThatItWaits(entry);
    else setTimeout(() => this.entries.includes(entry) && this.tellThatItWaits(entry), this.patience);
    this.run();
  }

  /** Each edit has a later time than the one before it, also when the device's clock is put back. */
  private nextTime(): number {
    return Math.max(Date.now(), (this.entries.at(-1)?.edit.savedAt ?? 0) + 1);
  }

  /** Photos are kept beside the texts, which have little room. */
  private detachMedia(entry: Entry): void {
    const { xml, media, contents } = detachMedia(entry.edit.xml);
    if (Object.keys(media).length === 0) return;
    entry.edit.media = { ...entry.edit.media, ...media };
    if (contents.size > 0) entry.edit.unkept = { ...entry.edit.unkept, ...Object.fromEntries(contents) };
    entry.edit.xml = xml;
  }

  /** Writes down what isn't kept yet, each edit by itself: where a large one finds no room, a small one may. */
  private keep(entry: Entry): void {
    entry.number ??= this.journal.add(entry.edit);
    if (entry.keeping || !entry.edit.media || entry.hasCopies) return;
    entry.keeping = this.keepMedia(entry).finally(() => {
      entry.keeping = undefined;
      entry.hasCopies = !entry.edit.unkept;
    });
  }

  /**
   * Files are copied too: the system may empty the folder that the camera leaves them in. Until the picture store has them,
   * photos without a file are kept with their edit: the page may end at any moment.
   */
  private async keepMedia(entry: Entry): Promise<void> {
    const { edit } = entry;
    for (const [id, source] of Object.entries(edit.media ?? {})) {
      const content = edit.unkept?.[id];
      if (!content && !source.address) continue;
      try {
        await this.pictures.put(id, content ?? (await readMedia(source)));
      } catch (failure) {
        logError(failure);
        continue;
      }
      if (!content) continue;
      const { [id]: _kept, ...unkept } = edit.unkept ?? {};
      edit.unkept = Object.keys(unkept).length > 0 ? unkept : undefined;
      this.change(entry, edit.xml);
    }
  }

  private async tellThatItWaits(entry: Entry): Promise<void> {
    if (entry.isTold) return;
    entry.isTold = true;
    const { onError } = entry;
    entry.onSuccess = undefined;
    entry.onError = undefined;
    if (entry.keeping) await entry.keeping;
    const isSafe = this.journal.holdsAll(entry.number, entry.edit);
    if (isSafe) this.isWarned = false;
    else if (this.isOwner && !this.isWarned) {
      this.isWarned = true;
      showAlert(NOT_KEPT);
    }
    callSafely(onError, new EditWaits(isSafe));
  }

  // Sending.

  /** Sends all that waits, and once more what failed on its way. Calls made during a run are answered by that run. */
  send(callback?: (report: SendReport) => void): void {
    for (const { id, isUnsent } of this.setAside()) if (isUnsent) this.retry(id, true);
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
      isEmpty = await this.sendAll();
    } catch (failure) {
      logError(failure);
    }
    this.isRunning = false;
    if (!isEmpty) this.letAllWait();
    else if (this.next()) {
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

  /** False when the run has to stop before all is sent. */
  private async sendAll(): Promise<boolean> {
    if (!this.isOwner) {
      const isOwner = await within(
        this.patience,
        this.owned.then(() => true),
      );
      if (!isOwner) {
        // Whoever only has a second window open, and no edits in it, need not care.
        if (this.waiting.length > 0 || (this.entries.length > 0 && !this.isWarned)) {
          this.isWarned = true;
          showAlert(`${IN_USE_ELSEWHERE} Close that window: until then, your edits wait in this one.`);
        }
        return false;
      }
    }
    for (let entry = this.next(); entry; entry = this.next()) {
      if (!(await this.deliver(entry))) return false;
    }
    return true;
  }

  /** One try. False when the run has to stop; the entry is still there unless it is done with. */
  private async deliver(entry: Entry): Promise<boolean> {
    const { connectionId } = entry.edit;
    const connection = this.connections[connectionId];
    const client: TransactionClient | undefined = connection?.getTransactionClient?.();
    if (!client || connection.isReady?.() === false) {
      logError(`OfflineQueue: the connection "${connectionId}" is not there; its edits go on waiting`);
      return false;
    }
    this.aside.joinTo(
      entry.edit,
      (edit) => this.isOwn(edit),
      () => this.change(entry, entry.edit.xml),
    );
    const root = requestRoot(entry.edit.xml);
    if (!root)
      return this.giveUp(entry, new Error(`The edit can not be read: ${entry.edit.xml.slice(0, 60)}`));
    if (!client.hasActiveVersion() && !(await this.openVersion(client))) return false;
    const request = await this.withMedia(entry, client);
    if (!request) return true;

    const report = await sendRequest(client, request);
    if ('failure' in report) return this.weigh(entry, client, report.failure);
    return this.settle(entry, client, connection, report.answer, report.outcomes);
  }

  private async openVersion(client: TransactionClient): Promise<boolean> {
    const failure = await openVersion(client);
    if (failure === undefined) return true;
    if (!isOffline(failure)) {
      logError(failure);
      if (this.waiting.length > 0) {
        showAlert(
          'Unable to create version. Your edits are still kept on this device and can be sent later.',
        );
      }
    }
    return false;
  }

  /** The request with its photos. Rows whose photo is gone are set aside; null when the rest has to be tried anew. */
  private async withMedia(entry: Entry, client: TransactionClient): Promise<TransactionRequest | null> {
    const { edit } = entry;
    if (client.params.resolveLocalFileURIs) this.detachMedia(entry);
    const ids = mediaIdsIn(edit.xml, edit.media);
    if (ids.length === 0) return this.entries.includes(entry) ? edit : null;
    const contents = new Map<string, string>();
    let failure: unknown;
    for (const id of ids) {
      try {
        const kept = edit.unkept?.[id] ?? (await this.pictures.get(id).catch(logError));
        contents.set(id, kept ?? (await readMedia(edit.media?.[id] ?? {})));
      } catch (reason) {
        logError(reason);
        failure = reason;
      }
    }
    // Meanwhile the user may have thrown the edit away.
    if (!this.entries.includes(entry)) return null;
    if (failure === undefined) return { ...edit, contents };

    const missing = ids.filter((id) => !contents.has(id));
    const isComplete = ({ row }: RequestRow) => !missing.some((id) => holdsMedia(row, id));
    const complete = requestWith(edit.xml, isComplete);
    if (complete === null) this.giveUp(entry, failure);
    else {
      const incomplete = requestWith(edit.xml, (row) => !isComplete(row))!;
      this.aside.add({ ...edit, xml: incomplete }, errorMessage(failure));
      this.change(entry, complete);
      this.aside.keepAll();
    }
    return null;
  }

  /**
   * After a failure: does the service answer at all? Then the fault may lie with the edit, and it gets two more tries.
   * Nothing is ever given up on the word of a line that is down.
   */
  private async weigh(entry: Entry, client: TransactionClient, failure: unknown): Promise<boolean> {
    if (isSessionExpired(failure)) return false;
    if (!isRefusal(failure) && !isTooLarge(failure)) this.letAllWait();
    const isOpen = await isVersionOpen(client);
    if (isOpen === null) return false;
    if (!isOpen && !entry.isInNewVersion) {
      entry.isInNewVersion = true;
      return this.openVersion(client);
    }
    if (this.countTry(entry) >= TRIES || isTooLarge(failure)) {
      return this.giveUp(entry, failure, !isRefusal(failure) && !isTooLarge(failure));
    }
    if (errorMessage(failure) === UNCLEAR_ANSWER) return false;
    await this.rest(entry);
    return true;
  }

  private countTry(entry: Entry): number {
    entry.edit.tries = (entry.edit.tries ?? 0) + 1;
    this.change(entry, entry.edit.xml);
    return entry.edit.tries;
  }

  private rest({ edit }: Entry): Promise<void> {
    return pause(this.pauses[Math.min(edit.tries ?? 1, this.pauses.length) - 1] ?? 0);
  }

  /** The service has named an outcome for each row: only those that it refused stay. */
  private async settle(
    entry: Entry,
    client: TransactionClient,
    connection: IConnection,
    answer: unknown,
    outcomes: RowOutcome[],
  ): Promise<boolean> {
    entry.written += outcomes.filter((words) => words === null).length;
    const refused = requestWith(entry.edit.xml, (_row, index) => outcomes[index] !== null);
    if (refused === null) return this.complete(entry, answer);
    this.change(entry, refused);

    const rows = rowsOf(requestRoot(refused)!);
    const areDone: boolean[] = [];
    for (const row of rows) {
      const isDone = await hasArrived(row, connection, entry.edit.temporaryResourceName);
      // Whoever never answers this question must not hold up what follows.
      if (isDone === null)
        return this.weigh(
          entry,
          client,
          outcomes.find((words) => words !== null),
        );
      areDone.push(isDone);
    }
    if (entry.edit.hasTakenIn && areDone.includes(true)) {
      // The earlier edit had arrived after all, but not what was corrected since.
      entry.edit.hasTakenIn = false;
      this.change(entry, insertsAsUpdates(refused, areDone));
      return true;
    }
    entry.written += areDone.filter(Boolean).length;
    const arrived = requestWith(refused, (_row, index) => areDone[index]);
    if (arrived !== null) client.announceWritten(arrived);
    const open = requestWith(refused, (_row, index) => !areDone[index]);
    if (open === null) return this.complete(entry, answer);
    this.change(entry, open);
    if (this.countTry(entry) < TRIES) {
      await this.rest(entry);
      return true;
    }
    const refusals = outcomes.filter((words) => words !== null).filter((_words, index) => !areDone[index]);
    this.putAside(entry, [...new Set(refusals)].join(' '));
    return this.complete(entry, answer, refusals);
  }

  /** False when the change finds no room on the device. Somebody may have thrown the edit away while it was sent. */
  private change(entry: Entry, xml: string): boolean {
    entry.edit.xml = xml;
    if (!this.entries.includes(entry)) return false;
    return entry.number !== undefined && this.journal.replace(entry.number, entry.edit);
  }

  private complete(entry: Entry, answer: unknown, refusals: RowOutcome[] = []): true {
    this.remove(entry);
    const written: RowOutcome[] = Array(entry.written).fill(null);
    tellCallbacks({ answer, outcomes: [...written, ...refusals] }, entry.onSuccess, entry.onError);
    return true;
  }

  private async remove(entry: Entry): Promise<void> {
    this.entries = this.entries.filter((other) => other !== entry);
    if (entry.number !== undefined) this.journal.remove(entry.number);
    await entry.keeping;
    this.forgetPictures(entry.edit);
  }

  private forgetPictures({ media }: StoredEdit): void {
    const isStillNeeded = (id: string) =>
      this.entries.some(({ edit }) => edit.media?.[id]) || this.aside.all().some((edit) => edit.media?.[id]);
    for (const id of Object.keys(media ?? {})) {
      if (!isStillNeeded(id)) this.pictures.remove(id).catch(logError);
    }
  }

  // What the service doesn't take.

  private putAside(entry: Entry, words: string, isUnsent = false): void {
    if (!this.entries.includes(entry)) return;
    this.aside.add(entry.edit, words, isUnsent, entry.number);
    // What is written there belongs to the edit that is set aside.
    entry.number = undefined;
  }

  private giveUp(entry: Entry, failure: unknown, isUnsent = false): true {
    this.putAside(entry, errorMessage(failure), isUnsent);
    this.remove(entry);
    callSafely(entry.onError, failure);
    return true;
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
    const waiting = this.entries.map(({ number, edit }) => ({
      isKept: this.journal.holdsAll(number, edit),
      edit,
    }));
    return [...waiting.filter(({ isKept }) => !isKept).map(({ edit }) => edit), ...this.aside.ofPageAlone()];
  }

  /** Throws away all that the user has made and the service has not taken, for good. */
  discardAll(): void {
    for (const entry of this.entries.filter(({ edit }) => this.isOwn(edit))) this.remove(entry);
    for (const edit of this.setAside()) this.throwAway(edit);
    this.discarded._notify();
  }

  /** Puts an edit that was set aside behind those that wait. `isKnown`: the user need not hear of it a second time. */
  retry(id: string, isKnown = false): void {
    const edit = this.aside.find(id);
    // A later edit of the same record will take it in; behind that one it would bring back the former values.
    if (!edit || this.entries.some((entry) => joinRequests(entry.edit.xml, edit.xml))) return;
    const { id: _id, words: _words, isUnsent: _isUnsent, ...stored } = edit;
    const entry: Entry = {
      edit: { ...stored, savedAt: this.nextTime(), ...(isKnown && { isKnown }) },
      hasCopies: !stored.unkept,
      isTold: true,
      written: 0,
    };
    this.entries.push(entry);
    this.keep(entry);
    this.aside.forget(edit);
    // There may be room now.
    this.keep(entry);
  }

  /** Throws an edit away that was set aside, for good. */
  discard(id: string): void {
    const edit = this.aside.find(id);
    if (!edit) return;
    this.throwAway(edit);
    this.discarded._notify();
  }

  private throwAway(edit: SetAsideEdit): void {
    this.aside.forget(edit);
    this.forgetPictures(edit);
  }
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((done) => setTimeout(done, milliseconds));
}
