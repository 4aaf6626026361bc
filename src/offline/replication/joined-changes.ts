import type { ServerRow } from '../../foundation/connection/types.ts';
import type { Row, Transaction } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { type AppliedChanges, applyPage, type Column, columnsIn, timeOf } from './apply-page.ts';
import { inTransaction, NOT_REFUSED } from './device-tables.ts';
import { isSameVersion } from './known-media.ts';
import { type PullTarget, pullRecords, pullVersions } from './pull.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** They tell versions apart, and say nothing of the record. */
const MARKS = /^_(QEL_ID|SESSIONID|RECSEQ|SEQ_ID|STATUS|(CREATED|RETIRED)(BY|DATE))$/;

/** A shape, its bounds and its looks belong together. */
const SHAPE = /^(GEOMETRY|DRAW_TYPE|_(?!DESCRIPTOR$)\w+)$/;

const isSame = (one: Row, other: Row) => one._QEL_ID === other._QEL_ID && isSameVersion(one, other);

/** What differs between two versions of a record. */
function changedFields(former: Row, version: Row): Set<string> {
  const fields = Object.keys(version).filter((name) => !MARKS.test(name));
  const changed = fields.filter((name) => String(former[name] ?? '') !== String(version[name] ?? ''));
  const hasOtherShape = changed.some((name) => SHAPE.test(name));
  return new Set(hasOtherShape ? [...changed, ...fields.filter((name) => SHAPE.test(name))] : changed);
}

/** The columns in which a version of this device follows another one. Nothing where the later of the two says all that both say. */
function findTaken(
  [own, changedHere]: [Row, Set<string>],
  [other, changedThere]: [ServerRow, Set<string>],
  columns: Column[],
): Column[] | undefined {
  const isLater = timeOf(other) > timeOf(own);
  const taken = columns.filter(({ name }) => changedThere.has(name) && (isLater || !changedHere.has(name)));
  const isTaken = (name: string) => taken.some((column) => column.name === name);
  const isSaid = isLater ? [...changedHere].every(isTaken) : taken.length === 0;
  return isSaid ? undefined : taken;
}

/** What both say, as a version that is later than either. */
function join(own: Row, other: ServerRow, taken: Column[]): Row {
  const { _SEQ_ID: _number, ...joined } = own;
  for (const { name, write } of taken) joined[name] = write(other[name]);
  const time = new Date(Math.max(timeOf(own), timeOf(other)) + 1000);
  joined._CREATEDDATE = `${time.toISOString().slice(0, 19)}Z`;
  return joined;
}

/**
 * Versions go out whole, and the latest one holds. What somebody else has changed in other fields of the same record would be lost by
 * that, or what was entered here. So before they go out, the versions of this device take in what the data service has got since; of a
 * field that both have changed, the later value stays. Gives what has changed here.
 */
export async function joinChanges(
  table: ReplicatedTable,
  target: PullTarget,
): Promise<{ changes: AppliedChanges; rows: ServerRow[] }> {
  const { database } = target;
  const { lastRowId = 0 } = table;
  const name = quoted(table.tableName);
  const nothing = { changes: { Insert: [], Update: [], Delete: [] }, rows: [] };

  const here = await database.read(
    `SELECT _QEL_ID, _CREATEDBY, _CREATEDDATE FROM ${name}
     WHERE _QEL_ID IN (SELECT _QEL_ID FROM ${name} WHERE _SEQ_ID > ? AND _STATUS = 'Active')
       AND _QEL_ID IN (SELECT _QEL_ID FROM ${name} WHERE _SEQ_ID <= ? AND ${NOT_REFUSED})`,
    [lastRowId, lastRowId, table.tableName],
  );
  const ids = [...new Set(here.map(({ _QEL_ID }) => _QEL_ID as string))];
  if (ids.length === 0) return nothing;
  const current = await pullRecords(table, ids, target);
  const others = current.filter(
    (row) => row._STATUS === 'Active' && !here.some((version) => isSame(version, row)),
  );
  if (others.length === 0) return nothing;
  const idsOfOthers = others.map(({ _QEL_ID }) => _QEL_ID);
  const versionsThere = await pullVersions(table, idsOfOthers, target);

  const joinedRows: ServerRow[] = [];
  await inTransaction(database, (transaction) => {
    for (const other of others) {
      const sql = `SELECT * FROM ${name} WHERE _QEL_ID = ? AND ${NOT_REFUSED} ORDER BY _SEQ_ID DESC`;
      transaction.execute(sql, [other._QEL_ID, table.tableName], ({ rows: versions }) => {
        const own = versions.find(({ _SEQ_ID, _STATUS }) => _SEQ_ID > lastRowId && _STATUS === 'Active');
        const former = versions.find(({ _SEQ_ID }) => _SEQ_ID <= lastRowId);
        if (!own || !former) return;
        // Here and there, the same value may have another form.
        const formerThere = versionsThere.find((version) => isSame(version, former)) ?? former;
        const taken = findTaken(
          [own, changedFields(former, own)],
          [other, changedFields(formerThere, other)],
          columnsIn(other, table.metadata),
        );
        if (!taken) return;
        const joined = join(own, other, taken);
        addVersion(transaction, name, own._SEQ_ID, joined);
        joinedRows.push(joined as ServerRow);
      });
    }
  });
  const changes = await applyPage(database, table, { rows: others, recordTo: 0, isFirstLoad: false });
  const joinedIds = joinedRows.map(({ _QEL_ID }) => _QEL_ID);
  changes.Update.push(...joinedIds);
  return {
    changes,
    rows: [...joinedRows, ...others.filter(({ _QEL_ID }) => !joinedIds.includes(_QEL_ID))],
  };
}

/** Puts a version in the place of another one, which goes out too: what was entered is there to be read again. */
function addVersion(transaction: Transaction, name: string, former: number, row: Row): void {
  transaction.execute(
    `UPDATE ${name} SET _STATUS = 'Deleted', _RETIREDBY = ?, _RETIREDDATE = ? WHERE _SEQ_ID = ?`,
    [row._CREATEDBY, row._CREATEDDATE, former],
  );
  const values = Object.values(row);
  const places = values.map(() => '?');
  transaction.execute(
    `INSERT INTO ${name} (${Object.keys(row).map(quoted).join()}) VALUES (${places.join()})`,
    values,
  );
}
