/** What the rest of the app asks of the edits that have not reached the data service. */
import { QelEvent } from '../../foundation/events/event.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { watchNetwork } from '../../platform/shell/network.ts';
import { originOf } from '../../records/key-fields.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { SEQUENCE_KEY } from '../edit-versions.ts';
import { keptIdsIn } from '../media/media.ts';
import { keptIdOf, replaceTexts } from '../media/media-names.ts';
import { editQueue, noteThrownAway } from '../persistence.ts';
import { recordIdOf, requestRoot, rowsOf } from '../request-rows.ts';
import { EDIT_KEYS, type SetAsideEdit, type StoredEdit } from './edit-journal.ts';
import type { SendReport } from './offline-queue.ts';
import {
  countInOutboxes,
  outboxChanged,
  outboxWith,
  sendOutboxes,
  troubleInOutboxes,
  type UnacceptedEdit,
  unacceptedInOutboxes,
  type WaitingEdit,
  waitingInOutboxes,
} from './outboxes.ts';

export { addOutbox, type Outbox, type UnacceptedEdit, type WaitingEdit } from './outboxes.ts';

/** How many edits lie on this device: those of one user, or of all. Whoever clears the storage or logs out asks first. */
export function countEdits(user?: string | null): { waiting: number; setAside: number } {
  const isWanted = (edit: { user?: string | null }) => !user || !edit.user || edit.user === user;
  return {
    waiting: editQueue.waitingEdits().filter(isWanted).length + countInOutboxes(user),
    setAside: editQueue.allSetAside().filter(isWanted).length + unacceptedInOutboxes(user).length,
  };
}

/** How many edits the device could not keep: they are lost when the page is closed or loaded again. */
export function countEditsOfPage(): number {
  return editQueue.notKept().length;
}

/** Milliseconds until a page that doesn't send takes the word of local storage for what waits. */
const OWNER_PATIENCE = 1000;

/** Resolves when it is known what waits. Local storage may have lost some edits, which come back from their copies. */
export async function whenEditsAreKnown(): Promise<void> {
  await within(OWNER_PATIENCE, editQueue.owned);
}

/** The highest number among the new records that the data service doesn't have yet. */
export async function highestQueuedNumber(): Promise<number> {
  await whenEditsAreKnown();
  const numbers = [...editQueue.waitingEdits(), ...editQueue.allSetAside()].flatMap(({ xml }) => {
    const root = requestRoot(xml);
    const inserts = (root ? rowsOf(root) : []).filter(({ action }) => action === 'Insert');
    return inserts.map(({ row }) => Number(row.getAttribute('_RECSEQ')) || 0);
  });
  return Math.max(0, ...numbers);
}

/** Resolves when all that was saved or thrown away so far is so on the disk too: the page may end. */
export async function whenEditsAreKept(): Promise<void> {
  // While tables are being loaded, the device takes seconds for a change.
  await Promise.all([editQueue.whenKept(), Connections.LOCAL?.getTransactionClient?.()?.whenWritten?.()]);
}

/**
 * Throws away every edit of the user that the data service doesn't have, for good: ask the user before. Those of other users
 * stay.
 */
export function discardEdits(): void {
  editQueue.discardAll();
}

/** Whether local storage keeps something for edits under that name. Nobody else may delete it. */
export function belongsToEdits(storageKey: string): boolean {
  return storageKey.startsWith(EDIT_KEYS) || storageKey === SEQUENCE_KEY;
}

/** A record as the user has left it, where the data service doesn't have that yet. */
export interface UnsentRecord {
  /** The data service has never had it. */
  isNew: boolean;
  isDeleted: boolean;
  /** The service fills in some of its values when it takes the edit. */
  isIncomplete: boolean;
  /** The fields that were saved, which need not be all, as texts. */
  values: Record<string, string>;
  /** Those with photos or recordings, for which the queue keeps names that mean nothing to others: see `readContents`. */
  media: Record<string, string>;
}

/** The user's records of a resource that wait to be sent, or were not accepted. */
export function unsentRecords(connectionId: string, resourceName: string): UnsentRecord[] {
  const records = new Map<string, Omit<UnsentRecord, 'media'>>();
  for (const edit of editQueue.unsent()) {
    const root = edit.connectionId === connectionId ? requestRoot(edit.xml) : null;
    for (const { action, resource, row } of root ? rowsOf(root) : []) {
      const id = recordIdOf(row);
      if (!id || resource.toLowerCase() !== resourceName.toLowerCase()) continue;
      const values = Object.fromEntries([...row.attributes].map(({ name, value }) => [name, value]));
      records.set(id, {
        isNew: action === 'Insert' || records.get(id)?.isNew === true,
        isDeleted: action === 'Delete' || values._STATUS === 'Deleted',
        isIncomplete: row.childElementCount > 0,
        values: { ...records.get(id)?.values, _QEL_ID: id, ...values },
      });
    }
  }
  return [...records.values()].map((record) => {
    const hasMedia = ([, value]: [string, string]) => keptIdsIn(value).length > 0;
    const fields = Object.entries(record.values);
    const values = Object.fromEntries(fields.filter((field) => !hasMedia(field)));
    return { ...record, values, media: Object.fromEntries(fields.filter(hasMedia)) };
  });
}

/** The value of an unsent record's field with its photos and recordings as whole contents; undefined when one can't be read now. */
async function withContents(value: string): Promise<string | undefined> {
  const contents = new Map<string, string>();
  try {
    for (const id of keptIdsIn(value)) {
      const content = await editQueue.contentOf(id);
      // Its edit has gone out meanwhile.
      if (content === undefined) return undefined;
      contents.set(id, content);
    }
  } catch (failure) {
    logError(failure);
    return undefined;
  }
  return replaceTexts(value, (text) => contents.get(keptIdOf(text) ?? '')) ?? value;
}

/** The fields with photos and recordings as a record may hold them, without those that can't be read now. */
export async function readContents(media: UnsentRecord['media']): Promise<Record<string, string>> {
  const whole: Record<string, string> = {};
  for (const [name, value] of Object.entries(media)) {
    const content = await withContents(value);
    if (content !== undefined) whole[name] = content;
  }
  return whole;
}

/** Calls back each time that the user has thrown edits away. Gives the way to end that. */
export function watchDiscards(callback: () => void): () => void {
  const handle = editQueue.discarded.addCallback(() => callback());
  return () => editQueue.discarded.removeCallback(handle);
}

/**
 * Calls back each time that edits have been sent, or could not be, and when they begin to wait for a login or have it. Gives the
 * way to end that.
 */
export function watchSending(callback: () => void): () => void {
  const events = [editQueue.runEnded, held, outboxChanged];
  const handle = () => callback();
  for (const event of events) event.addCallback(handle);
  return () => {
    for (const event of events) event.removeCallback(handle);
  };
}

/** Sends what waits, without publishing it. */
export function sendEdits(): Promise<SendReport> {
  return new Promise((resolve) => editQueue.send((report) => sendOutboxes(report, resolve)));
}

/** Why the data service takes no edits though it can be reached, in its own words. */
export const findTrouble = (): string | null => editQueue.getTrouble() ?? troubleInOutboxes();

function readable({ savedAt, xml, title }: StoredEdit): WaitingEdit {
  const root = requestRoot(xml);
  const rows = (root ? rowsOf(root) : []).map(({ action, resource, row }) => ({
    action,
    resource,
    values: {
      ...(title && { _DESCRIPTOR: title }),
      ...Object.fromEntries([...row.attributes].map(({ name, value }) => [name, value])),
    },
  }));
  return { savedAt: savedAt ?? 0, rows };
}

const describe = (edit: SetAsideEdit): UnacceptedEdit => ({
  ...readable(edit),
  id: edit.id,
  words: edit.words,
});

/** What the user has entered and the data service is still to get, the oldest first. */
export async function listWaitingEdits(user?: string | null): Promise<WaitingEdit[]> {
  const queued = editQueue.waitingEdits().filter((edit) => !user || !edit.user || edit.user === user);
  const edits = [...queued.map(readable), ...(await waitingInOutboxes(user))];
  return edits.sort((one, other) => one.savedAt - other.savedAt);
}

export function listUnacceptedEdits(user?: string | null): UnacceptedEdit[] {
  return [...editQueue.setAside().map(describe), ...unacceptedInOutboxes(user)];
}

/** The ids of those that hold the record. */
export function unacceptedEditsOf(record: DataRecord): string[] {
  const key = String(record.getKey());
  const field = record.getKeyField() ?? '_QEL_ID';
  const origin = originOf(record);
  const isOwn = ({ [field]: value, _SESSIONID, _RECSEQ }: Record<string, string>) =>
    value === key || (Boolean(_SESSIONID && _RECSEQ) && `${_SESSIONID}_${_RECSEQ}` === origin);
  return listUnacceptedEdits()
    .filter(({ rows }) => rows.some(({ values }) => isOwn(values)))
    .map(({ id }) => id);
}

export const isRefused = (record: DataRecord): boolean => unacceptedEditsOf(record).length > 0;

/**
 * Who saves a refused record once more, as it is, wants it sent again. An outbox that has it does so. Tells whether it takes a new edit
 * instead, which the queue joins with the one that it has set aside.
 */
export function needsNewEdit(record: DataRecord): boolean {
  const ids = unacceptedEditsOf(record);
  const inOutboxes = ids.filter(outboxWith);
  for (const id of inOutboxes) retryUnacceptedEdit(id).catch(logError);
  return ids.length > 0 && inOutboxes.length === 0;
}

export async function retryUnacceptedEdit(id: string): Promise<SendReport> {
  const outbox = outboxWith(id);
  if (outbox) await outbox.retry(id);
  else editQueue.retry(id);
  return sendEdits();
}

/** For good: ask the user before. */
export async function discardUnacceptedEdit(id: string): Promise<void> {
  const outbox = outboxWith(id);
  if (!outbox) {
    editQueue.discard(id);
    return;
  }
  const rows = outbox.listUnaccepted().flatMap((edit) => (edit.id === id ? edit.rows : []));
  await outbox.discard(id);
  noteThrownAway(rows.map(({ values, ...change }) => ({ ...change, id: values._QEL_ID })));
}

let stopSending = () => {};

/** Begins a new session; there while the user does without one. */
let logIn: (() => void) | null = null;

/** Notified when the edits begin to wait for a login, and when there is one. */
const held = new QelEvent<void>();

/** The way to a new session, where the edits wait for that. */
export const findLogin = (): (() => void) | null => logIn;

/** Calls back when the user has a session again after going without. Gives the way to end that. */
export function watchLogin(callback: () => void): () => void {
  const handle = held.addCallback(() => {
    if (!logIn) callback();
  });
  return () => held.removeCallback(handle);
}

/**
 * The user goes on without a session: edits no longer go out by themselves, because each try would ask for the login again.
 * The next one that the user saves does, and so does whoever calls `keepSendingEdits` after a login.
 */
export function holdEdits(startSession: () => void): void {
  stopSending();
  logIn = startSession;
  held._notify();
}

/** Milliseconds between two tries while edits wait. */
const INTERVAL = 60_000;

/** The same for edits that the device has no room for: they are lost when the app ends. */
const HURRY = 10_000;

/**
 * From now on, waiting edits go out by themselves: at once, when the network is back, when the user returns to the app, and
 * every minute, or sooner when the device has no room for them. Whoever renews the session calls it again.
 */
export function keepSendingEdits(): void {
  stopSending();
  const wasHeld = logIn !== null;
  logIn = null;
  if (wasHeld) held._notify();
  // Without it, a browser that runs short of space may throw away what waits.
  navigator.storage?.persist?.().catch(logError);
  const send = () => {
    if (editQueue.hasUnsent()) editQueue.send();
  };
  const sendWhenSeen = () => {
    if (document.visibilityState === 'visible') send();
  };
  const stopWatching = watchNetwork((isOnline) => isOnline && editQueue.send());
  const timer = setInterval(send, INTERVAL);
  const hurry = setInterval(() => countEditsOfPage() > 0 && send(), HURRY);
  document.addEventListener('visibilitychange', sendWhenSeen);
  editQueue.send();
  stopSending = () => {
    stopWatching();
    clearInterval(timer);
    clearInterval(hurry);
    document.removeEventListener('visibilitychange', sendWhenSeen);
  };
}
