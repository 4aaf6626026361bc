import { isContent } from '../../edits/media/media-names.ts';
import { isUnanswered } from '../../foundation/connection/types.ts';
import type { Database, Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { isSameVersion } from '../tables/joined-changes.ts';
import { type PullTarget, pullVersions } from './page-request.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** Characters. What is shorter is sent sooner than asked for. */
const SHORT = 20_000;

/** A value that an earlier version of the same record has too. */
interface Repeated {
  row: Row;
  field: string;
  former: Row;
}

async function repeatedIn(row: Row, tableName: string, database: Database): Promise<Repeated[]> {
  const repeated: Repeated[] = [];
  for (const [field, value] of Object.entries(row)) {
    if (typeof value !== 'string' || value.length < SHORT || !isContent(value)) continue;
    const [former] = await database.read(
      `SELECT _SEQ_ID, _CREATEDBY, _CREATEDDATE FROM ${quoted(tableName)}
       WHERE _QEL_ID = ? AND _SEQ_ID < ? AND ${quoted(field)} = ? ORDER BY _SEQ_ID DESC LIMIT 1`,
      [row._QEL_ID, row._SEQ_ID, value],
    );
    if (former) repeated.push({ row, field, former });
  }
  return repeated;
}

/**
 * Sees to it that a photo goes out once, however often the other values of its record change: the data service keeps it as a
 * file, and later versions name that. Gives the rows to send now; one whose photo only leaves with them has to wait, with all
 * that follow.
 */
export async function withKnownMedia(
  table: ReplicatedTable,
  rows: Row[],
  target: Omit<PullTarget, 'prepare' | 'applied'>,
): Promise<Row[]> {
  const repeated: Repeated[] = [];
  const ready: Row[] = [];
  for (const row of rows) {
    const found = await repeatedIn(row, table.tableName, target.database);
    if (found.some(({ former }) => former._SEQ_ID > table.lastRowId!)) break;
    repeated.push(...found);
    ready.push({ ...row });
  }
  if (repeated.length === 0) return ready;
  const ids = [...new Set(repeated.map(({ row }) => row._QEL_ID as string))];
  const known = await pullVersions(table, ids, target).catch((failure) => {
    if (isUnanswered(failure)) throw failure;
    return [];
  });
  for (const { row, field, former } of repeated) {
    const link = known.find((each) => each._QEL_ID === row._QEL_ID && isSameVersion(each, former))?.[field];
    if (!link || isContent(String(link))) continue;
    ready.find(({ _SEQ_ID }) => _SEQ_ID === row._SEQ_ID)![field] = link;
  }
  return ready;
}
