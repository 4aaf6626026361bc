/** What somebody else has changed in records that were changed on this device too. */
import { isSessionExpired, isUnanswered, type ServerRow } from '../../foundation/connection/types.ts';
import type { Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { isEnd, isSameVersion } from '../tables/joined-changes.ts';
import { type AppliedChanges, applyPage } from './apply-page.ts';
import { type PullTarget, pullVersions } from './page-request.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** So many records are looked up with one statement. */
const PORTION = 200;

/** All versions that the data service has of these records. */
export async function versionsOf(
  table: ReplicatedTable,
  ids: string[],
  target: PullTarget,
): Promise<ServerRow[]> {
  return pullVersions(table, ids, target).catch((failure) => {
    if (isUnanswered(failure) || isSessionExpired(failure)) throw failure;
    return [];
  });
}

/**
 * The same for those records that were last changed on this device, and of which `rows` tell a version that it doesn't know. Who deletes a
 * record has nothing to add to it.
 */
export async function findVersions(
  table: ReplicatedTable,
  rows: ServerRow[],
  target: PullTarget,
): Promise<ServerRow[]> {
  const { lastRowId = 0 } = table;
  const ids = [...new Set(rows.map(({ _QEL_ID }) => _QEL_ID))];
  const portions = Array.from({ length: Math.ceil(ids.length / PORTION) }, (_, index) =>
    ids.slice(index * PORTION, (index + 1) * PORTION),
  );
  const found = portions.map((portion) =>
    target.database.read(
      `SELECT _QEL_ID, _SEQ_ID, _STATUS, _CREATEDBY, _CREATEDDATE FROM ${quoted(table.tableName)}
       WHERE _QEL_ID IN (${portion.map(() => '?').join()})`,
      portion,
    ),
  );
  const here = new Map<string, Row[]>(ids.map((id) => [id, []]));
  for (const version of (await Promise.all(found)).flat()) here.get(version._QEL_ID)?.push(version);
  const isOwn = ({ _SEQ_ID, _STATUS, _CREATEDBY }: Row) =>
    _STATUS === 'Active' &&
    (_SEQ_ID > lastRowId || (!!target.device && String(_CREATEDBY).startsWith(target.device)));
  const concerned = rows.filter((row) => {
    const versions = here.get(row._QEL_ID) ?? [];
    return !isEnd(row) && versions.some(isOwn) && !versions.some((version) => isSameVersion(version, row));
  });
  if (concerned.length === 0) return [];
  return versionsOf(table, [...new Set(concerned.map(({ _QEL_ID }) => _QEL_ID))], target);
}

/**
 * Has records whose changes are about to go out take in what others have changed since the last exchange: nothing of theirs is missing
 * at the data service then, not even for a moment.
 */
export async function takeInOthers(
  table: ReplicatedTable,
  target: PullTarget,
): Promise<{ changes: AppliedChanges; rows: ServerRow[] } | null> {
  const name = quoted(table.tableName);
  const known = await target.database.read(
    `SELECT _QEL_ID FROM ${name} WHERE _QEL_ID IN (SELECT _QEL_ID FROM ${name} WHERE _SEQ_ID > ? AND _STATUS = 'Active')
     GROUP BY _QEL_ID HAVING count(*) > 1`,
    [table.lastRowId],
  );
  if (known.length === 0) return null;
  const ids = known.map(({ _QEL_ID }) => _QEL_ID as string);
  const news = await pullVersions(table, ids, target, table.nextSyncId);
  const rows = news.filter(({ _RETIREDBY }) => !_RETIREDBY);
  const there = await findVersions(table, rows, target);
  if (there.length === 0) return null;
  await target.beforeStoring?.(rows);
  const changes = await applyPage(target.database, table, { rows, there, recordTo: 0, isFirstLoad: false });
  return { changes, rows };
}
