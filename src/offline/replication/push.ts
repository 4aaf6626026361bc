import { deliverRequest, troubleOf } from '../../edits/delivery.ts';
import { editQueue } from '../../edits/persistence.ts';
import { judgeRefusal } from '../../edits/queue/refusals.ts';
import { tellOfRefusals } from '../../edits/queue/set-aside.ts';
import { RequestDraft } from '../../edits/request-draft.ts';
import { IDENTITY, requestRoot, rowsOf, type TransactionRequest } from '../../edits/request-rows.ts';
import {
  errorMessage,
  type IRemoteConnection,
  isTooLarge,
  isUnanswered,
} from '../../foundation/connection/types.ts';
import { getConnectionId } from '../../foundation/util/basics.ts';
import { setField } from '../../foundation/util/xml.ts';
import { orLater } from '../../platform/database/damage.ts';
import type { Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { attributesOf } from '../../resources/metadata.ts';
import { columnTypesOf } from '../tables/columns.ts';
import { type DeviceTables, raiseRows, writeBookmarks } from './device-tables.ts';
import { withKnownMedia } from './known-media.ts';
import type { PullSettings } from './page-request.ts';
import type { RefusedRows } from './refused-rows.ts';
import type { ReplicatedTable } from './replicated-table.ts';
import type { StatusLogs } from './status-log.ts';

/** What one request carries at most. A day's photos in one request would never arrive over a weak line. */
const MAX_ROWS = 100;
const MAX_CHARACTERS = 5_000_000;

/** What a request carries after one that got no answer: photos go out one by one then. Each that arrives makes room for more. */
const LEAST_CHARACTERS = 100_000;
let room = MAX_CHARACTERS;

interface PushTarget {
  connection: IRemoteConnection;
  refusedRows: RefusedRows;
  tables: DeviceTables;
  logs: StatusLogs;
  settings: PullSettings;
  /** Hears after each push why the service has not taken everything, though it was there; null when it has. */
  tellTrouble(words: string | null): void;
  /** Asks for the table's next run soon. */
  hurry(table: ReplicatedTable): void;
  /** Gives the tables what the device can do without. */
  makeRoom(): Promise<unknown>;
}

interface Refusal {
  row: Row;
  words: string;
  /** There is no use in another try. */
  isFinal?: boolean;
}

/** How often versions of records were refused in this run of the app, by table and version. */
const refusals = new Map<string, number>();

const versionOf = ({ tableName }: ReplicatedTable, { _QEL_ID, _CREATEDBY, _CREATEDDATE }: Row) =>
  [tableName, _QEL_ID, _CREATEDBY, _CREATEDDATE].join(' ');

/**
 * Sends the rows that were written on the device since the last push, in their order and in portions. After each portion the
 * bookmark moves: what has arrived is never sent again. Refused rows go back behind the others, and are tried again with the
 * next push, which comes soon: the user is to hear of them while the work is still at hand. Fails when a portion got no answer.
 */
export async function push(table: ReplicatedTable, target: PushTarget): Promise<void> {
  const { tables, logs } = target;
  const { total, last } = await tables.countOutbox(table);
  if (total === 0 && !table.arrived) return;
  logs.record(table.tableName, 'PUSH_START', {
    debug: `${total} RECORDS BEING PREPARED FOR PUSH`,
    count: total,
  });
  let answer: unknown;
  let taken = 0;
  let open = 0;
  let trouble: string | null = null;
  let sentTo = table.lastRowId;
  let isHeldUp = false;
  try {
    // Rows that are written meanwhile, and refused ones, stand above the last one.
    for (let rows = await nextPortion(); rows.length > 0; rows = await nextPortion()) {
      sentTo = rows.at(-1)!._SEQ_ID;
      const due = rows.filter((row) => !table.arrived?.includes(row._SEQ_ID));
      const sent = due.length > 0 ? await sendPortion(table, due, target) : { answer, refused: [] };
      room = Math.min(room * 4, MAX_CHARACTERS);
      answer = sent.answer;
      taken += due.length - sent.refused.length;
      trouble = sent.refused.at(-1)?.words ?? trouble;
      const left: number | null = isHeldUp ? null : await settle(table, rows, sent.refused, target);
      open += left ?? 0;
      isHeldUp = left === null;
      if (!isHeldUp) continue;
      const arrived = due.filter((row) => !sent.refused.some((refusal) => refusal.row === row));
      table.arrived = [...(table.arrived ?? []), ...arrived.map(({ _SEQ_ID }) => _SEQ_ID)];
    }
    if (!isHeldUp) table.arrived = undefined;
    // Where several are refused and none is taken, the fault may be the service's own, and may pass.
    if (open > 0 && judgeRefusal(0, taken > 0 ? 0 : open) !== 'let all wait') target.hurry(table);
  } catch (failure) {
    if (isUnanswered(failure)) room = LEAST_CHARACTERS;
    trouble = troubleOf(failure);
    logs.record(table.tableName, 'ERROR', { debug: errorMessage(failure), json: failure });
    throw failure;
  } finally {
    target.tellTrouble(trouble);
  }
  logs.record(table.tableName, 'PUSH_END', { debug: `${taken} RECORDS PUSHED`, count: taken, json: answer });

  async function nextPortion(): Promise<Row[]> {
    const from = { ...table, lastRowId: sentTo };
    const rows = await tables.readOutbox(from, last, MAX_ROWS, room);
    return withKnownMedia(from, rows, { ...target, database: tables.database });
  }
}

/**
 * The request that carries the rows as they are stored: their times must come back letter for letter. Of a record that the data
 * service knows, an empty text takes the former value of a field away.
 */
export function requestFor(
  table: ReplicatedTable,
  rows: Row[],
  connection: IRemoteConnection,
): TransactionRequest {
  const fields = Object.keys(columnTypesOf(table.metadata ?? null));
  const described = new Set(attributesOf(table.metadata ?? null).map(({ name }) => name));
  // What was entered in a field that the layer has no longer goes too. Whoever delivers it keeps what the service refuses.
  const isLost = (name: string) =>
    name !== 'isKnown' && /^\p{L}[\p{L}\w]*$/u.test(name) && !described.has(name);
  const lostIn = (row: Row) => Object.keys(row).filter((name) => row[name] !== null && isLost(name));
  // Of a field that the configuration doesn't have fetched, nobody knows here what the service holds.
  const fetched =
    table.fields && table.fields !== '*'
      ? String(table.fields)
          .toLowerCase()
          .split(/\s*,\s*/)
      : null;
  const isFetched = (name: string) => !fetched || fetched.includes(name.toLowerCase());
  const draft = new RequestDraft(connection, connection.getTransactionClient()?.getVersionId() ?? null);
  for (const row of rows) {
    const toXml = (document: Document) => {
      const element = document.createElement('Row');
      for (const name of [...fields, ...lostIn(row)]) {
        const value = row[name] ?? (row.isKnown && !name.startsWith('_') && isFetched(name) ? '' : null);
        if (value !== null) setField(element, name, value);
      }
      return element;
    };
    draft.add('Replicate', { toXml }, table.resource);
  }
  return draft.toRequest();
}

/** Whether a row says something that the version before it didn't: each version goes out whole. */
async function isEntered(xml: string, table: ReplicatedTable, { tables }: PushTarget): Promise<boolean> {
  const [{ row }] = rowsOf(requestRoot(xml)!);
  const [former] = await tables.database.read(
    `SELECT * FROM ${quoted(table.tableName)} WHERE _QEL_ID = ? AND _SEQ_ID <= ? ORDER BY _SEQ_ID DESC LIMIT 1`,
    [row.getAttribute('_QEL_ID'), table.lastRowId],
  );
  const isNews = ({ name, value }: Attr) => !IDENTITY.includes(name) && String(former[name]) !== value;
  return !former || [...row.attributes].some(isNews);
}

/** Sends the rows until the service has named an outcome for each of them. */
async function sendPortion(
  table: ReplicatedTable,
  rows: Row[],
  target: PushTarget,
  tally = { taken: 0, refusedAlone: 0 },
): Promise<{ answer: unknown; refused: Refusal[] }> {
  const connectionId = getConnectionId(target.connection) ?? 'MX';
  const request = requestFor(table, rows, target.connection);
  const delivery = await deliverRequest(request, target.connection, async (media, words, isFinal) => {
    if (!(await isEntered(media.xml, table, target))) return () => {};
    const { userId: user } = target.connection;
    return editQueue.spare({ ...request, connectionId, user, ...media }, words, isFinal);
  });
  const isTooMuch = 'failure' in delivery && isTooLarge(delivery.failure);
  if ('failure' in delivery && !isTooMuch) throw delivery.failure;
  if ('fates' in delivery && !delivery.isRefusedAsWhole) {
    tally.taken += delivery.fates.filter((fate) => !fate.isIncomplete).length;
    const refused = delivery.fates.flatMap(({ refusal, isIncomplete }, index) =>
      refusal === null ? [] : [{ row: rows[index], words: refusal, isFinal: isIncomplete }],
    );
    return { answer: delivery.answer, refused };
  }
  const failure = 'failure' in delivery ? delivery.failure : delivery.answer;
  // One row may be the reason why the service doesn't take all of them.
  if (rows.length === 1) {
    tally.refusedAlone += 1;
    if (tally.taken === 0 && judgeRefusal(0, tally.refusedAlone) === 'let all wait') throw failure;
    const refusal = { row: rows[0], words: errorMessage(failure), isFinal: isTooMuch };
    return { answer: null, refused: [refusal] };
  }
  const middle = Math.ceil(rows.length / 2);
  const first = await sendPortion(table, rows.slice(0, middle), target, tally);
  const second = await sendPortion(table, rows.slice(middle), target, tally);
  return { answer: second.answer, refused: [...first.refused, ...second.refused] };
}

/**
 * Moves the bookmark behind the portion, after refused rows have got a place behind all others. Gives how many of them will be
 * tried again; null where the device has no room for that place, and the bookmark stays.
 */
async function settle(
  table: ReplicatedTable,
  rows: Row[],
  refused: Refusal[],
  target: PushTarget,
): Promise<number | null> {
  const open: Refusal[] = [];
  const final: Refusal[] = [];
  for (const refusal of refused) {
    const version = versionOf(table, refusal.row);
    const tries = (refusals.get(version) ?? 0) + 1;
    const isFinal = refusal.isFinal || judgeRefusal(tries) === 'set aside';
    refusals.set(version, isFinal ? 0 : tries);
    (isFinal ? final : open).push(refusal);
  }
  const next: ReplicatedTable = { ...table, lastRowId: rows.at(-1)!._SEQ_ID };
  const isOpen = (row: Row) => open.some((refusal) => refusal.row === row);
  let hasReplaced = false;
  const note = () =>
    target.tables.database
      .transaction((transaction) => {
        const settled = rows.filter((row) => !isOpen(row));
        for (const { row } of open) raiseRows(transaction, table.tableName, '_SEQ_ID = ?', [row._SEQ_ID]);
        for (const { row, words } of final) target.refusedRows.add(transaction, table, row, words);
        const added = final.map(({ row }) => row);
        hasReplaced = target.refusedRows.replace(transaction, table, settled, added);
        writeBookmarks(transaction, next);
      })
      .then(() => true, orLater(false));
  let isNoted = await note();
  if (!isNoted) {
    await target.makeRoom();
    isNoted = await note();
  }
  if (!isNoted && (refused.length > 0 || hasReplaced)) return null;
  table.lastRowId = next.lastRowId;
  if (hasReplaced) await target.refusedRows.load();
  if (refused.length === 0) return 0;
  const words = [...new Set(refused.map((refusal) => refusal.words))].join(' ');
  target.logs.record(table.tableName, 'ERROR', { debug: words, count: refused.length, json: refused });
  if (final.length === 0) return open.length;
  await target.refusedRows.load();
  tellOfRefusals(new Set(final.map(({ row }) => row._QEL_ID)).size, final[0].words);
  return open.length;
}
