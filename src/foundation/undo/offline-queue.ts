import { showAlert } from '../../platform/widgets/alert.ts';
import { isOffline, isRefusal } from '../connection/types.ts';
import { Connections } from '../registries/connections.ts';
import { error as logError } from '../util/log.ts';

/** A transaction that waits for the network, as it is kept in local storage. */
export interface TransactionQueueItem {
  connectionId: string;
  temporaryResourceName: string;
  /** The whole request document, under the version it was made in. */
  xml: string;
}

const START = 'tqStart';
const END = 'tqEnd';
const ITEM = 'tqItem';
/** Items that can't be read are kept under this name, out of the way of the others. */
const UNREADABLE = 'tqUnreadable';

/**
 * The transactions made without a network, in the order in which they were made. They outlive the page: an item is
 * written before the queue counts it, and the queue stops counting it before it is deleted, so that a page that
 * ends in between loses nothing.
 */
export class OfflineQueue {
  private start = 0;
  private end = 0;
  private isSending = false;
  private waiting: ((isEmpty: boolean) => void)[] = [];

  constructor(private readonly storage: Storage | undefined) {
    if (!storage) return;
    this.start = Number.parseInt(storage.getItem(START) ?? '', 10);
    this.end = Number.parseInt(storage.getItem(END) ?? '', 10);
    if (!(this.end - this.start > 0)) {
      this.start = 0;
      this.end = 0;
      storage.setItem(START, '0');
      storage.setItem(END, '0');
    }
  }

  get isEmpty(): boolean {
    return this.end - this.start <= 0;
  }

  hasPendingTransactions(): boolean {
    return !this.isEmpty && this.storage?.getItem(ITEM + this.start) != null;
  }

  /** Throws when the device can't keep the item, for example because its storage is full. */
  append(item: TransactionQueueItem): void {
    if (!this.storage)
      throw new Error('The transaction can not wait for the network: there is no local storage');
    this.storage.setItem(ITEM + this.end, JSON.stringify(item));
    this.storage.setItem(END, String(this.end + 1));
    this.end += 1;
  }

  /**
   * Sends the waiting transactions one by one, the oldest first. The callback hears true when the queue has been
   * emptied, and false when the run stopped before; calls made during a run are answered by that run.
   */
  send(callback?: (isEmpty: boolean) => void): void {
    if (typeof callback === 'function') this.waiting.push(callback);
    if (this.isSending) return;
    this.isSending = true;
    this.sendNext();
  }

  private sendNext(): void {
    if (this.isEmpty) return this.finish(true);
    const item = this.readFirst();
    if (!item) return this.setFirstAside();
    const client = (Connections as any)[item.connectionId]?.getTransactionClient?.();
    if (!client) {
      logError(
        `OfflineQueue: "${item.connectionId}" is no registered connection; its transactions go on waiting`,
      );
      return this.finish(false);
    }
    if (client.hasActiveVersion()) return this.sendItem(client, item);
    client.createVersion(
      undefined,
      undefined,
      () => this.sendItem(client, item),
      (failure: unknown) => {
        if (!isOffline(failure)) {
          showAlert(
            'Unable to create version. Your edits are still kept on this device and can be sent later.',
          );
        }
        this.finish(false);
      },
    );
  }

  /**
   * Sets the text and commits it in one step, so that no edit made meanwhile can join the document. A document that
   * was open before is open again afterwards.
   */
  private sendItem(client: any, item: TransactionQueueItem): void {
    const open = client.hasActiveTransaction()
      ? { xml: client.getTransactionXml(), resource: client.getTemporaryResourceName() }
      : null;
    client.setTransactionXml(item.xml);
    client.setTemporaryResourceName(item.temporaryResourceName);
    const isReadable = client.hasActiveTransaction();
    if (isReadable) {
      client.commitTransaction(
        () => this.dropFirst(),
        (failure: unknown) => {
          if (!isRefusal(failure)) return this.finish(false);
          logError(`OfflineQueue: the data service refused ${ITEM}${this.start}; it is dropped`);
          this.dropFirst();
        },
        true,
      );
    }
    if (open) {
      client.setTransactionXml(open.xml);
      client.setTemporaryResourceName(open.resource);
    }
    if (!isReadable) this.setFirstAside();
  }

  private readFirst(): TransactionQueueItem | null {
    try {
      const item = JSON.parse(this.storage?.getItem(ITEM + this.start) ?? 'null');
      return typeof item?.xml === 'string' && typeof item.connectionId === 'string' ? item : null;
    } catch {
      return null;
    }
  }

  /** An item that can't be read would hold up the queue for ever; its text is kept under another name. */
  private setFirstAside(): void {
    const text = this.storage?.getItem(ITEM + this.start);
    logError(`OfflineQueue: ${ITEM}${this.start} can not be read`);
    try {
      if (text != null) this.storage?.setItem(UNREADABLE + this.start, text);
    } catch {
      return this.finish(false);
    }
    this.dropFirst();
  }

  private dropFirst(): void {
    const name = ITEM + this.start;
    this.start += 1;
    this.storage?.setItem(START, String(this.start));
    this.storage?.removeItem(name);
    this.sendNext();
  }

  private finish(isEmpty: boolean): void {
    this.isSending = false;
    const waiting = this.waiting;
    this.waiting = [];
    for (const callback of waiting) {
      try {
        callback(isEmpty);
      } catch (failure) {
        logError(failure);
      }
    }
  }
}
