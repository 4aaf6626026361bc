/*
 * Runs pages of a note-editing app in one test, one after the other or side by side, against an
 * `EditService` in memory. Opening a page connects it, puts it in line for a window lock and
 * builds an offline queue over storages that stop answering when the page closes. Edits reach that
 * queue either as rows gathered by the transaction client or through the operation manager, and
 * each save resolves with a text of what its callbacks heard. Reading lays the rows still in the
 * queue over the service's record.
 */
import '../src/edits/names.ts';
import { Persistence } from '../src/edits/persistence.ts';
import { EditCopies } from '../src/edits/queue/edit-copies.ts';
import { EditWaits } from '../src/edits/queue/edit-waits.ts';
import {
  OfflineQueue,
  type OfflineQueueOptions,
  type SendReport,
  type StorageChange,
} from '../src/edits/queue/offline-queue.ts';
import { EditedRecords } from '../src/edits/records/edited-records.ts';
import { recordIdOf, requestRoot, rowsOf } from '../src/edits/request-rows.ts';
import { BrowserTextStore } from '../src/edits/text-store.ts';
import type { TransactionClient } from '../src/edits/transaction-client.ts';
import type { Connection } from '../src/foundation/connection/remote-connection.ts';
import { errorMessage } from '../src/foundation/connection/types.ts';
import { Connections } from '../src/foundation/registries/connections.ts';
import { OperationManager } from '../src/foundation/undo/operation-manager.ts';
import { JSON2RecordSet } from '../src/records/answers/answer-reader.ts';
import { Record as DataRecord } from '../src/records/record.ts';
import type { EditService } from './edit-service.ts';

/**
 * Pages compete only when they are given the same `lock`; without one, each page gets a lock of
 * its own.
 */
type EditAppOptions = OfflineQueueOptions & { user?: string; lock?: WindowLock; session?: string };

/** Lets one window after the other change what is kept, as the browser's own locks do. */
export class WindowLock {
  /**
   * Claims in order of arrival, of which the first holds the lock. With A, B and C in line, B's
   * release just drops B, and A's release then grants C.
   */
  private readonly waiting: { page: object; grant: () => void }[] = [];

  claim(page: object, grant: () => void): void {
    this.waiting.push({ page, grant });
    // An empty line grants within this very call, which lets `open` see right after building the
    // queue whether its page came first.
    if (this.waiting.length === 1) grant();
  }

  release(page: object): void {
    const position = this.waiting.findIndex((claim) => claim.page === page);
    // A page that has no claim, or has released it already, changes nothing here.
    if (position < 0) return;
    this.waiting.splice(position, 1);
    // The lock moves on only when its holder leaves. If a waiting page gave up and this ran
    // regardless, the holder would be granted a second time.
    if (position === 0) this.waiting[0]?.grant();
  }
}

type Action = 'insert' | 'update' | 'remove';

/** A storage that the page can't reach any more once it is closed, though its code may still run here. */
function whileOpen<Target extends object>(
  page: { isOpen: boolean },
  storage: Target,
  answerAfterwards: unknown,
): Target {
  return new Proxy(storage, {
    get(target, name) {
      const member = Reflect.get(target, name);
      if (typeof member !== 'function') return member;
      // Whether the page is open is checked at each call, so a method fetched before closing stops
      // working too. It runs on the real storage, because the browser's own storage methods refuse
      // a proxy as `this`.
      return (...values: unknown[]) => (page.isOpen ? member.apply(target, values) : answerAfterwards);
    },
  });
}

/** What the open pages hear when another one of them changes the storage. */
const listeners = new Map<object, (change: StorageChange) => void>();

function tellOthers(page: object, storage: Storage): Storage {
  const tell = (key: string, newValue: string | null) => {
    const others = [...listeners].filter(([other]) => other !== page);
    // The timer lets the writing page finish its current step before the others hear of it, as
    // with the browser's storage events.
    for (const [, heard] of others) setTimeout(heard, 0, { key, newValue });
  };
  return new Proxy(storage, {
    get(target, name) {
      const member = Reflect.get(target, name);
      if (typeof member !== 'function') return member;
      return (...values: [string, string]) => {
        // The change comes before the telling: if it throws, for instance because the storage is
        // full, nobody hears of it.
        const answer = member.apply(target, values);
        if (name === 'setItem') tell(...values);
        if (name === 'removeItem') tell(values[0], null);
        return answer;
      };
    },
  });
}

/** One page of the app. The next one finds what it has left on the device. */
export class EditApp {
  private readonly persistence: Persistence;
  private readonly notes: EditedRecords;

  private constructor(
    private readonly service: EditService,
    readonly queue: OfflineQueue,
    private readonly connection: Connection,
    private readonly session: string,
    readonly close: () => void,
  ) {
    this.persistence = new Persistence(queue, () => {});
    this.notes = new EditedRecords({
      resourceName: 'Notes',
      connectionId: 'MX',
      connectionObj: connection,
      keyFields: ['_QEL_ID'],
      getMetadata: () => null,
    });
    this.notes.observeTransactions();
  }

  static async open(
    service: EditService,
    { user, lock = new WindowLock(), session = 's', ...options }: EditAppOptions = {},
  ): Promise<EditApp> {
    const { connection, close } = await service.connect(user);
    await connection.getTransactionClient()!.reserveNumbers();
    const connections: Record<string, any> = { MX: connection };
    const page = { isOpen: true };
    let isFirst = false;
    // Whoever awaits a text store of a closed page gets this and stops there for good, neither
    // failing nor going on.
    const never = new Promise(() => {});
    // The device's name ties the copies to one service, so its next page opens the same store.
    const copies = new BrowserTextStore(`copies of ${service.device}`);
    const queue = new OfflineQueue({
      connections,
      copies: new EditCopies(whileOpen(page, copies, never)),
      claim: (granted) =>
        lock.claim(page, () => {
          isFirst = true;
          granted();
        }),
      pauses: [0, 0],
      ...options,
      storage: whileOpen(page, tellOthers(page, options.storage ?? localStorage), null),
      // The entries from `storage` on follow the spread, so options can't replace them, and a
      // storage given there is still wrapped. Those before it, such as `pauses`, can be replaced.
      watchOthers: (heard) => listeners.set(page, heard),
      pictures: whileOpen(page, new BrowserTextStore(), never),
    });
    // A page that stands in line doesn't wait here. Otherwise a test couldn't open a second page
    // while the first still holds the lock.
    if (isFirst) await queue.owned;
    return new EditApp(service, queue, connection, session, () => {
      close();
      page.isOpen = false;
      listeners.delete(page);
      // Must follow the change of `isOpen`: the release may grant the next page at once, and by
      // then this one may no longer reach the storage.
      lock.release(page);
      delete connections.MX;
    });
  }

  /** Ends the page, whatever it was doing, and opens the next one. */
  restart(options?: EditAppOptions): Promise<EditApp> {
    this.close();
    // Only the service carries over. User, lock, session and storage go back to their defaults
    // unless they are given again.
    return EditApp.open(this.service, options);
  }

  /** Saves rows in one request and tells what the callbacks hear. */
  save(action: Action, ...rows: Record<string, string>[]): Promise<string> {
    const client = this.connection.getTransactionClient() as TransactionClient;
    client.beginTransaction();
    for (const values of rows) {
      const toXml = (document: Document) => {
        const row = document.createElement('Row');
        // The row's own values come last, so a row can name another session than that of its page.
        for (const [name, value] of Object.entries({ _SESSIONID: this.session, ...values }))
          row.setAttribute(name, value);
        return row;
      };
      client[action]({ toXml }, 'Notes');
    }
    return new Promise((heard) => {
      // Failures resolve the promise as well. Two rows of which one was written give "1 of 2
      // written"; an `EditWaits` that isn't safe gives "not yet safe", and other failures give
      // their message.
      this.queue.add(
        { connectionId: 'MX', ...client.takeRequest()! },
        (_answer, attempted, written) => heard(`${written} of ${attempted} written`),
        (failure) =>
          heard(failure instanceof EditWaits && !failure.isSafe ? 'not yet safe' : errorMessage(failure)),
      );
    });
  }

  /** The number that the next new note of this page takes. */
  nextNumber(): number {
    return this.connection.getTransactionClient()!.getNextSequenceId();
  }

  /**
   * The service joins session and number into the id, so number 7 in the default session becomes
   * `s_7`. Inserting it again is refused while that record exists.
   */
  addNote(number: number, text = `note ${number}`): Promise<string> {
    return this.save('insert', { _RECSEQ: String(number), TEXT: text });
  }

  /** Saves a note as a card does that stays open: always as a new one. */
  saveCard(number: number, values: Record<string, string>): Promise<string> {
    const note = new DataRecord('_QEL_ID', 'Notes');
    // The id is put together just as the service does it, so the card's note and the stored record
    // go by the same one.
    const marks = { _QEL_ID: `${this.session}_${number}`, _SESSIONID: this.session, _RECSEQ: String(number) };
    for (const [name, value] of Object.entries({ ...marks, ...values })) note.val(name, value);
    return this.change(() => this.notes.addRecord(note));
  }

  /** Saves what differs from the note as it was read. */
  saveChanges(note: DataRecord, former: DataRecord): Promise<string> {
    return this.change(() => this.notes.updateRecord(note, former));
  }

  /**
   * The registry and the operation manager are shared by all pages here, so both are pointed at
   * this page before every change. `work` has to make its edits synchronously, as the group ends
   * right after it.
   */
  private change(work: () => void): Promise<string> {
    Connections.MX = this.connection;
    OperationManager.sendThrough(this.persistence);
    return new Promise((heard) => {
      OperationManager.beginOperationGroup();
      work();
      OperationManager.endOperationGroup(
        (_answer, attempted, written) => heard(`${written} of ${attempted} written`),
        (failure) =>
          heard(failure instanceof EditWaits && !failure.isSafe ? 'not yet safe' : errorMessage(failure)),
      );
    });
  }

  /** A note as a card shows it: what the service has, and over it what waits to be sent. */
  read(id: string, types: Record<string, string>): DataRecord {
    const rows = this.queue.unsent().flatMap(({ xml }) => rowsOf(requestRoot(xml)!));
    const unsent = rows.filter(({ row }) => recordIdOf(row) === id).flatMap(({ row }) => [...row.attributes]);
    // A later row wins for each attribute: with "b" and then "c" waiting for `TEXT`, the note
    // shows "c".
    const values = Object.fromEntries(unsent.map(({ name, value }) => [name, value]));
    const AttributeType = Object.entries(types).map(([name, type]) => ({ name, Datatype: { type } }));
    // Waiting values go over the service's. An id that the service doesn't have yet adds nothing,
    // which leaves the id and what waits.
    const Data = { Row: { _QEL_ID: id, ...this.service.records.get(id), ...values } };
    const answer: any = { Response: { Results: { Data, Schema: { ElementType: { AttributeType } } } } };
    return JSON2RecordSet(answer, '_QEL_ID', 'Notes')[0].getByIndex(0)!;
  }

  send(): Promise<SendReport> {
    return new Promise((heard) => this.queue.send(heard));
  }
}
