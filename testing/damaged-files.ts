import { vi } from 'vitest';
import { closeDatabases } from '../src/platform/database/browser-database.ts';
import { openDatabase } from '../src/platform/database/database.ts';
import { quoted } from '../src/platform/database/quoted.ts';

/** Where a file of the pool holds its contents, behind its name. */
const START = 4096;
const PAGE = 16384;

async function fileOf(name: string): Promise<FileSystemFileHandle> {
  const root = await navigator.storage.getDirectory();
  const pool = await (await root.getDirectoryHandle('.databases')).getDirectoryHandle('.opaque');
  for await (const file of (pool as any).values() as AsyncIterable<FileSystemFileHandle>) {
    const head = await (await file.getFile()).slice(0, 512).text();
    if (head.split('\0')[0] === `/${encodeURIComponent(name)}`) return file;
  }
  throw new Error(`There is no database "${name}"`);
}

/** Does to the file of a database what a failing memory does. `change` gets the number of its pages. */
export async function damageFile(
  name: string,
  change: (pages: number) => { keeps?: number; loses?: readonly number[] },
): Promise<void> {
  await openDatabase(name).read('PRAGMA wal_checkpoint(TRUNCATE)');
  closeDatabases();
  await vi.waitFor(async () => {
    const file = await fileOf(name);
    const pages = ((await file.getFile()).size - START) / PAGE;
    const { keeps, loses = [] } = change(pages);
    const writable = await file.createWritable({ keepExistingData: true });
    for (const page of loses)
      await writable.write({ type: 'write', position: START + page * PAGE, data: new Uint8Array(PAGE) });
    if (keeps !== undefined) await writable.truncate(START + keeps * PAGE);
    await writable.close();
  });
}

/** Takes away what was written since the last checkpoint, as a device does whose power fails. */
export async function loseLog(name: string): Promise<void> {
  closeDatabases();
  await vi.waitFor(async () => {
    const writable = await (await fileOf(`${name}-wal`)).createWritable({ keepExistingData: true });
    await writable.truncate(START);
    await writable.close();
  });
}

/** Has an index know nothing of what `work` does to its table. */
export async function passIndex(name: string, index: string, work: () => Promise<unknown>): Promise<void> {
  const database = openDatabase(name);
  const [entry] = await database.read('SELECT * FROM sqlite_master WHERE name = ?', [index]);
  const changeSchema = async (sql: string, values: string[] = []) => {
    await database.read('PRAGMA writable_schema = ON');
    await database.read(sql, values);
    await database.reopen();
  };
  await changeSchema('DELETE FROM sqlite_master WHERE name = ?', [index]);
  await work();
  const columns = Object.keys(entry);
  await changeSchema(
    `INSERT INTO sqlite_master (${columns.map(quoted).join()}) VALUES (${columns.map(() => '?').join()})`,
    Object.values(entry),
  );
}
