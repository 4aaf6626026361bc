import type { Database, DatabaseFile, Row } from './database.ts';
import { quoted } from './quoted.ts';

/**
 * What SQLite says of a damaged file, also in the middle of a plugin's own words. A full device, closed files or a file in use elsewhere
 * sound different: those pass.
 */
const DAMAGE = /disk image is malformed|malformed database schema|is not a database/i;

export const isDamage = (failure: unknown): boolean =>
  DAMAGE.test(String((failure as Error | null)?.message ?? failure));

/** Whether something wasn't written because there is no room. */
export const isFull = (failure: Error): boolean => /\b(storage|disk)\b.* full\b/i.test(failure.message);

/** For what can wait until there is room. All other failures pass. */
export const orLater =
  <Later>(later: Later) =>
  (failure: Error): Later => {
    if (!isFull(failure)) throw failure;
    return later;
  };

/** For what a damaged file can't give any more. All other failures pass, and say nothing about what is in it. */
export const orNothing =
  <Nothing>(nothing: Nothing) =>
  (failure: unknown): Nothing => {
    if (!isDamage(failure)) throw failure;
    return nothing;
  };

/** A check lists a page that the device doesn't give now among the faults of the file. One that is damaged has the number 11. */
const NOT_GIVEN = /failed to get page|unable to get the page\. error code=(?!11\b)/;

async function isSound(database: Database): Promise<boolean> {
  const [row] = await database.read('PRAGMA integrity_check(1)').catch(orNothing([]));
  if (NOT_GIVEN.test(row?.integrity_check)) throw new Error(row.integrity_check);
  return row?.integrity_check === 'ok';
}

/**
 * Whether all that the database holds can be read, after indexes that contradicted their tables have been made anew. What was damaged
 * in memory alone is sound in a file that has just been opened. Fails when that can't be told now.
 */
export async function mend(database: DatabaseFile): Promise<boolean> {
  await database.reopen().catch(orNothing(undefined));
  if (await isSound(database)) return true;
  await database.read('REINDEX').catch((failure) => {
    // Rows that are there twice.
    if (!/unique/i.test(failure.message)) orNothing([])(failure);
  });
  return isSound(database);
}

/**
 * Reads on where pages are missing, or where the list of tables is damaged in part. That holds until the file is closed, which may happen
 * behind an app that rests: then sound rows seem to be damaged. Gives what fails in that case, to be asked before the file is deleted.
 */
export async function readDamaged(database: Database): Promise<() => Promise<void>> {
  const setting = 'PRAGMA writable_schema';
  const ask = async () => (await database.read(setting).catch(orNothing([])))[0]?.writable_schema;
  const [, before] = await Promise.all([database.read(`${setting} = ON`).catch(orNothing([])), ask()]);
  return async () => {
    if ((await ask()) !== before) throw new Error('The damaged file was closed while it was being read.');
  };
}

/** So many questions are enough to get around the damaged pages of a table. Only of a very large one, sound rows beside them are left. */
const MOST_QUESTIONS = 3000;

/** Where nobody can tell how many rows a table has. */
const MANY_ROWS = 1000;

/** The rows of a damaged table that can be read, one by one around the damage. */
async function readRows(database: Database, table: string): Promise<Row[]> {
  const sql = `SELECT * FROM ${quoted(table)} NOT INDEXED WHERE rowid BETWEEN ? AND ? ORDER BY rowid`;
  // Where neither the first nor the last row can be looked for, the way to all of them is gone.
  const ends = [0, Number.MAX_SAFE_INTEGER].map((number) => {
    const lookUp = `SELECT rowid FROM ${quoted(table)} NOT INDEXED WHERE rowid = ?`;
    return database.read(lookUp, [number]).then(() => true, orNothing(false));
  });
  if (!(await Promise.all(ends)).includes(true)) return [];
  let questions = 0;
  // The look-ups of both halves travel together.
  const read = async (first: number, last: number): Promise<Row[]> => {
    if (first > last) return [];
    questions += 1;
    const found = await database.read(sql, [first, last]).catch(orNothing(null));
    if (found || first === last || questions > MOST_QUESTIONS) return found ?? [];
    const middle = Math.floor((first + last) / 2);
    return (await Promise.all([read(first, middle), read(middle + 1, last)])).flat();
  };
  return read(1, await lastRowOf(database, table));
}

/** The number of a table's last row, where that can be read. */
async function lastRowOf(database: Database, table: string): Promise<number> {
  const sql = `SELECT max(rowid) AS last FROM ${quoted(table)} NOT INDEXED`;
  const [row] = await database.read(sql).catch(orNothing([{ last: MANY_ROWS }]));
  return row?.last ?? 0;
}

/** Puts a new file in the place of a damaged one, with all rows that can still be read. For small databases: they pass through memory. */
export async function rebuild(database: DatabaseFile): Promise<void> {
  const needSameFile = await readDamaged(database);
  const tables = await database
    .read("SELECT name, sql FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
    .catch(orNothing([]));
  const contents: { name: string; sql: string; rows: Row[] }[] = [];
  for (const { name, sql } of tables) {
    contents.push({ name, sql, rows: await readRows(database, name) });
  }
  await needSameFile();
  await database.remove();
  await database.transaction((transaction) => {
    for (const { name, sql, rows } of contents) {
      transaction.execute(sql);
      if (rows.length === 0) continue;
      const columns = Object.keys(rows[0]);
      const places = columns.map(() => '?').join();
      transaction.executeMany(
        `INSERT OR IGNORE INTO ${quoted(name)} (${columns.map(quoted).join()}) VALUES (${places})`,
        rows.map((row) => columns.map((column) => row[column])),
      );
    }
  });
}
