import { isOffline, isRefusal, OFFLINE_MESSAGE } from '../foundation/connection/types.ts';
import { Connections } from '../foundation/registries/connections.ts';
import type { PersistError, PersistSuccess } from '../foundation/undo/operation-manager.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { error as logError } from '../foundation/util/log.ts';
import { showAlert } from '../platform/widgets/alert.ts';
import type { TransactionClient } from './transaction-client.ts';

/** What a transaction client holds of an open transaction. */
export interface TransactionRequest {
  /** The whole request document, under the version it was made in. */
  xml: string;
  temporaryResourceName: string;
  useStagingFolder?: boolean;
}

/** A transaction on its way to the data service, as it is kept in local storage. */
export interface TransactionQueueItem extends TransactionRequest {
  connectionId: string;
}

interface Entry {
  /** Null when the stored text can't be read. */
  item: TransactionQueueItem | null;
  /** Its number in the storage; none as long as the storage doesn't take it. */
  number?: number;
  onSuccess?: PersistSuccess;
  onError?: PersistError;
}

const START = 'tqStart';
const END = 'tqEnd';
const ITEM = 'tqItem';
/** Items that can't be read are kept under this name, out of the way of the others. */
const UNREADABLE = 'tqUnreadable';

const NOT_KEPT =
  'The storage of this device is full: your last edits are lost if you close the app before they are sent. ' +
  'Free some space, then save again.';

/** The client must have an open transaction. */
export function readRequest(client: TransactionClient): TransactionRequest {
  return {
    xml: client.getTransactionXml()!,
    temporaryResourceName: client.getTemporaryResourceName(),
    ...(client.useStagingFolder && { useStagingFolder: true }),
  };
}

function openRequest(client: TransactionClient, request: TransactionRequest): void {
  client.setTransactionXml(request.xml);
  client.setTemporaryResourceName(request.temporaryResourceName);
  client.useStagingFolder = request.useStagingFolder === true;
}

/**
 * The way of all transactions to the data service: one after the other, in the order in which they were made. Each is
 * in local storage from before it is sent until the service has answered, so that neither a lost network nor a page that
 * ends in between loses an edit. Once one doesn't get through, it and all later ones wait until `send` is called.
 * The counters are read from the storage each time, since a second page of the app may share it.
 */
export class OfflineQueue {
  /** Transactions of this page: those that are being sent, and those that the storage doesn't take. */
  private recent: Entry[] = [];
  private run: 'none' | 'new edits' | 'waiting edits' = 'none';
  private waiting: ((isEmpty: boolean) => void)[] = [];

  constructor(private readonly storage: Storage | undefined) {
    if (!storage || this.read(END) - this.read(START) > 0) return;
    try {
      storage.setItem(START, '0');
      storage.setItem(END, '0');
    } catch (failure) {
      logError(failure);
    }
  }

  private read(counter: string): number {
    return Number.parseInt(this.storage?.getItem(counter) ?? '', 10);
  }

  hasPendingTransactions(): boolean {
    return this.first() !== null;
  }

  private first(): Entry | null {
    const end = this.read(END);
    for (let number = this.read(START); number < end; number++) {
      const text = this.storage!.getItem(ITEM + number);
      if (text === null) continue;
      return this.recent.find((entry) => entry.number === number) ?? { number, item: readItem(text) };
    }
    return this.recent[0] ?? null;
  }

  /**
   * Takes a new transaction and sends it, unless older ones wait: then it waits behind them, and `onError` hears
   * "offline" before this call returns.
   */
  add(item: TransactionQueueItem, onSuccess?: PersistSuccess, onError?: PersistError): void {
    const mustWait = this.run === 'waiting edits' || (this.run === 'none' && this.first() !== null);
    this.recent.push({ item, onSuccess, onError });
    this.store();
    if (mustWait) this.letWait();
    else if (this.run === 'none') {
      this.run = 'new edits';
      this.sendNext();
    }
  }

  /** Writes down what isn't in the storage yet: each item before the queue counts it. */
  private store(): void {
    const { storage } = this;
    if (!storage) return;
    try {
      for (const entry of this.recent) {
        if (entry.number !== undefined) continue;
        const number = this.read(END) || 0;
        storage.setItem(ITEM + number, JSON.stringify(entry.item));
        if (Number.isNaN(this.read(START))) storage.setItem(START, '0');
        storage.setItem(END, String(number + 1));
        entry.number = number;
      }
    } catch (failure) {
      logError(failure);
    }
  }

  /** Tells the owners of the new transactions that these wait. Those that the storage doesn't take stay at hand. */
  private letWait(): void {
    const untold = this.recent.map(({ number, onError }) => ({
      onError,
      message: number !== undefined || !this.storage ? OFFLINE_MESSAGE : NOT_KEPT,
    }));
    this.recent = this.recent.filter(({ number }) => number === undefined);
    for (const entry of this.recent) {
      entry.onSuccess = undefined;
      entry.onError = undefined;
    }
    if (untold.some(({ message }) => message === NOT_KEPT)) showAlert(NOT_KEPT);
    for (const { onError, message } of untold) callSafely(onError, new Error(message));
  }

  /**
   * Sends the waiting transactions. The callback hears true when the queue has been emptied, and false when the run
   * stopped before; calls made during a run are answered by that run.
   */
  send(callback?: (isEmpty: boolean) => void): void {
    if (typeof callback === 'function') this.waiting.push(callback);
    if (this.run !== 'none') return;
    this.run = 'waiting edits';
    this.sendNext();
  }

  private sendNext(): void {
    const entry = this.first();
    if (!entry) return this.finish(true);
    if (!entry.item) return this.setAside(entry);
    const { connectionId } = entry.item;
    const client = Connections[connectionId]?.getTransactionClient?.();
    if (!client) {
      logError(`OfflineQueue: "${connectionId}" is no registered connection; its transactions go on waiting`);
      return this.finish(false);
    }
    if (this.run === 'new edits') this.commit(client, entry);
    else this.withVersion(client, () => this.commit(client, entry));
  }

  private withVersion(client: TransactionClient, proceed: () => void): void {
    if (client.hasActiveVersion()) return proceed();
    client.createVersion(undefined, undefined, proceed, (failure: unknown) => {
      if (!isOffline(failure)) {
        showAlert(
          'Unable to create version. Your edits are still kept on this device and can be sent later.',
        );
      }
      this.finish(false);
    });
  }

  /**
   * Opens the request and commits it in one step, so that no edit made meanwhile can join it. A request that was open
   * before is open again afterwards.
   */
  private commit(client: TransactionClient, entry: Entry, isSecondTry = false): void {
    const open = client.hasActiveTransaction() ? readRequest(client) : null;
    openRequest(client, entry.item!);
    const isReadable = client.hasActiveTransaction();
    const succeed = (answer: unknown, attempted: number, written: number) => {
      // The empty page of a proxy on the way doesn't say that anything was written.
      if (!answer || typeof answer !== 'object') return this.finish(false);
      this.drop(entry);
      callSafely(entry.onSuccess, answer, attempted, written);
      this.sendNext();
    };
    const fail = (failure: unknown) => {
      if (!isRefusal(failure)) this.finish(false);
      else if (isSecondTry || !client.checkVersion) this.refuse(entry, failure);
      else this.checkVersion(client, entry, failure);
    };
    if (isReadable) client.commitTransaction(succeed, fail, true);
    if (open) openRequest(client, open);
    if (!isReadable) this.setAside(entry);
  }

  /** A version that has been ended elsewhere refuses every edit; then the edit goes into a new one. */
  private checkVersion(client: TransactionClient, entry: Entry, refusal: unknown): void {
    client.checkVersion(
      (isOpen: boolean) => {
        if (isOpen) this.refuse(entry, refusal);
        else this.withVersion(client, () => this.commit(client, entry, true));
      },
      (failure: unknown) => {
        if (isRefusal(failure)) this.refuse(entry, refusal);
        else this.finish(false);
      },
    );
  }

  private refuse(entry: Entry, refusal: unknown): void {
    logError(`OfflineQueue: the data service refused ${ITEM}${entry.number}; it is dropped`);
    this.drop(entry);
    callSafely(entry.onError, refusal);
    this.sendNext();
  }

  /** An item that can't be read would hold up the queue for ever; its text is kept under another name. */
  private setAside(entry: Entry): void {
    const { number } = entry;
    const failure = new Error(`OfflineQueue: ${ITEM}${number} can not be read`);
    logError(failure);
    const text = this.storage?.getItem(ITEM + number);
    this.drop(entry);
    try {
      if (text != null) this.storage?.setItem(UNREADABLE + number, text);
    } catch (failure) {
      logError(failure);
    }
    callSafely(entry.onError, failure);
    this.sendNext();
  }

  /** The queue stops counting an item before the item is deleted. */
  private drop(entry: Entry): void {
    this.recent = this.recent.filter((other) => other !== entry);
    const { storage } = this;
    if (!storage || entry.number === undefined) return;
    try {
      storage.setItem(START, String(Math.max(this.read(START), entry.number + 1)));
    } catch (failure) {
      // A full storage has no room for one more digit. Numbers without an item are passed over.
      logError(failure);
    }
    storage.removeItem(ITEM + entry.number);
  }

  private finish(isEmpty: boolean): void {
    const hasUntold = this.run === 'new edits' && !isEmpty;
    this.run = 'none';
    const waiting = this.waiting;
    this.waiting = [];
    if (hasUntold) this.letWait();
    for (const callback of waiting) callSafely(callback, isEmpty);
  }
}

function readItem(text: string): TransactionQueueItem | null {
  try {
    const item = JSON.parse(text);
    return typeof item?.xml === 'string' && typeof item.connectionId === 'string' ? item : null;
  } catch {
    return null;
  }
}
