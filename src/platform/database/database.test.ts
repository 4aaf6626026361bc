/*
 * Runs real SQLite databases in a browser and checks what they promise: order, rollback, repair
 * after damage, overwriting, and sharing between windows. One set of tests runs against both the
 * browser's storage and a plugin imitated over SQLite in memory, so the two stay interchangeable.
 * Most tests go through `transact` and `read`; the former turns a failure into text that can be
 * compared. Files in the origin's storage and the map behind `openDatabase` are shared by the
 * tests, so order matters: the first test wants an empty device, and several call `closeDatabases`
 * before they touch files, quotas or locks.
 */
import sqlite3InitModule from '@sqlite.org/sqlite-wasm';
import engineAddress from '@sqlite.org/sqlite-wasm/sqlite3.wasm?url';
import { afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { damageFile } from '../../../testing/damaged-files.ts';
import { BrowserDatabase, closeDatabases } from './browser-database.ts';
import { isDamage, mend, readDamaged } from './damage.ts';
import { type Database, type DatabaseFile, openDatabase, type Transaction } from './database.ts';
import { POOL } from './messages.ts';
import { whenDatabasesAreFree } from './other-window.ts';
import { PluginDatabase } from './plugin-database.ts';

/** Runs one transaction and tells how it ended. */
function transact(database: Database, work: (transaction: Transaction) => void): Promise<string> {
  // A rollback arrives as a string and not as a rejection, so several transactions can be gathered
  // in one `Promise.all` and their ends compared with plain texts.
  return database.transaction(work).then(
    () => 'committed',
    (error) => `rolled back: ${error.message}`,
  );
}

const read = (database: Database, sql: string, values: string[] = []) => database.read(sql, values);

/** The shell's plugin as it documents itself, over a database in memory. */
async function makePlugin() {
  const init = sqlite3InitModule as (options: object) => ReturnType<typeof sqlite3InitModule>;
  // SQLite's module reads this global while it initialises, so it has to be set before `init` is
  // called. The empty `warn` keeps its warnings out of the test output.
  (globalThis as any).sqlite3ApiConfig = { warn() {} };
  const sqlite3 = await init({ locateFile: () => engineAddress });
  return {
    openDatabase(
      options: { name: string; iosDatabaseLocation: string },
      opened: (database: unknown) => void,
    ) {
      if (!options.iosDatabaseLocation)
        throw new Error('Database location is now mandatory in openDatabase call.');
      // Each opening gives a new, empty database whatever its name, so nothing written here
      // survives a closing and opening again.
      const memory = new sqlite3.oo1.DB(':memory:');
      // The tail of a chain of promises: transactions, single statements and closing all attach to
      // it, which makes them run one after another on the one connection.
      let last = Promise.resolve();
      // Collects statements in a queue while `work` and the callbacks run, and executes them in
      // turn between BEGIN and COMMIT. `executeSql` itself only queues, so its callbacks come
      // later, never within the call.
      const run = async (work: (transaction: unknown) => void) => {
        const queue: [string, unknown[], any, any][] = [];
        const transaction = {
          executeSql: (...statement: [string, unknown[], any, any]) => void queue.push(statement),
        };
        memory.exec('BEGIN');
        try {
          work(transaction);
          // The length is looked at anew each round, because a success callback may have added
          // statements. The transaction commits only once a callback has left the queue empty.
          while (queue.length) {
            const [sql, bind, success, failure] = queue.shift()!;
            await null;
            let result: unknown;
            try {
              const list = memory.exec(sql, {
                bind: bind as [],
                rowMode: 'object',
                returnValue: 'resultRows',
              });
              const rows = { length: list.length, item: (index: number) => list[index] };
              // Both this number and `changes()` belong to the connection and not to the
              // statement: after a SELECT they still tell of the last write.
              const insertId = Number(memory.selectValue('SELECT last_insert_rowid()'));
              result = { rows, rowsAffected: memory.changes(), insertId };
            } catch (error) {
              // Only a handler that returns exactly `false` lets the transaction go on. No
              // handler, or one that returns nothing, gives `undefined`, so the error is thrown on
              // and leads to ROLLBACK.
              if (failure?.(transaction, error) !== false) throw error;
              continue;
            }
            success?.(transaction, result);
          }
          memory.exec('COMMIT');
        } catch (error) {
          memory.exec('ROLLBACK');
          throw error;
        }
      };
      const database = {
        transaction(work: (transaction: unknown) => void, error: () => void, success: () => void) {
          // With `error` as the second argument the chain is settled again after a rollback, so
          // the next transaction still gets its turn.
          last = last.then(() => run(work)).then(success, error);
        },
        close: (closed: () => void) =>
          void last.then(() => {
            memory.close();
            // The delay leaves a span in which the file is closed but nobody has been told yet.
            // Work that doesn't wait for the callback would meet a closed database.
            setTimeout(closed, 20);
          }),
        executeSql(sql: string, _values: unknown[], success: () => void, error: () => void) {
          // Runs without BEGIN, unlike `transaction`, as VACUUM needs: SQLite refuses it within a
          // transaction.
          last = last.then(() => void memory.exec(sql)).then(success, error);
        },
      };
      // Answers in a later task, so the caller has its return value from `openDatabase` before
      // `opened` is called.
      setTimeout(() => opened(database));
    },
    deleteDatabase: (_options: object, deleted: () => void) => void setTimeout(deleted),
  };
}

/** The first test, on an empty device: what others leave there would make room for these too. */
test('there is room for one more database, however many other users have left on the device', async () => {
  // Every round closes the databases but deletes nothing, so the files add up: the sixth user has
  // to find room beside five others.
  for (let user = 0; user < 6; user++) {
    closeDatabases();
    const database = openDatabase(`user ${user}`);
    const work = (transaction: Transaction) => transaction.execute('CREATE TABLE notes (text)');
    expect(await transact(database, work)).toBe('committed');
  }
  closeDatabases();
});

/** The databases' thread runs with files that can be closed and, under the name "full", can't grow. */
function watchFiles(name?: string): void {
  // Kept before the stub replaces the global; otherwise the stub would call itself without end.
  const RealWorker = Worker;
  const address = new URL('../../../testing/closable-databases.ts', import.meta.url);
  // An ordinary function, since an arrow function can't be called with `new`. The object it
  // returns takes the place of the new instance, so the caller gets a real worker, though from
  // another address than it asked for.
  vi.stubGlobal('Worker', function start() {
    return new RealWorker(address, { type: 'module', name });
  });
}

test('files that the browser has closed are opened again, with all that is in them', async () => {
  watchFiles();
  const database = openDatabase('closed by the browser');
  const add = () => transact(database, (transaction) => transaction.execute('INSERT INTO notes VALUES (1)'));
  await transact(database, (transaction) => transaction.execute('CREATE TABLE notes (number)'));
  expect(await add()).toBe('committed');
  new BroadcastChannel('close files').postMessage('');
  // The message reaches the thread at some later time, so rows are added until one attempt fails.
  // How many go in before that isn't fixed, which is why the next check only asks that the table
  // isn't empty.
  await expect.poll(add).toMatch('were closed');
  expect(await read(database, 'SELECT * FROM notes')).not.toHaveLength(0);
  expect(await add()).toBe('committed');
  vi.unstubAllGlobals();
  closeDatabases();
});

test('a thread that the browser has ended without a word is started again', async () => {
  watchFiles();
  const database = openDatabase('ended by the browser');
  await transact(database, (transaction) => transaction.execute('CREATE TABLE notes AS SELECT 1 AS number'));
  new BroadcastChannel('end thread').postMessage('');
  // Gives the thread time to end. A read sent at once might still be answered by the old one and
  // prove nothing.
  await new Promise((resolve) => setTimeout(resolve, 300));
  // A failed read becomes a text, which can't equal the expected rows, so the poll asks again
  // until a new thread answers or five seconds are over.
  await expect
    .poll(() => read(database, 'SELECT * FROM notes').catch(String), { timeout: 5000 })
    .toEqual([{ number: 1 }]);
  vi.unstubAllGlobals();
  closeDatabases();
  // One that only closes a file, as is done with damaged ones, hasn't ended.
  await database.reopen();
  expect(await read(database, 'SELECT * FROM notes')).toEqual([{ number: 1 }]);
  closeDatabases();
});

test('a file that a full device could not begin keeps nobody from the others', async () => {
  const database = openDatabase('there before');
  await transact(database, (transaction) => transaction.execute('CREATE TABLE notes AS SELECT 1 AS number'));
  closeDatabases();
  const root = await navigator.storage.getDirectory();
  const files = await (await root.getDirectoryHandle(`.${POOL}`)).getDirectoryHandle('.opaque');
  // An empty file among those of the pool, as is left when there was room for its name but not for
  // its contents. The databases were closed before, so the next read has to open the pool with
  // this file in it.
  await files.getFileHandle('begun', { create: true });
  watchFiles('full');
  expect(await read(database, 'SELECT * FROM notes')).toEqual([{ number: 1 }]);
  vi.unstubAllGlobals();
  closeDatabases();
});

// The databases are made in `beforeAll` and not in this table, because the table is built while
// tests are still being collected. Each kind has one database for all its tests.
describe.each([
  ['the browser', async () => new BrowserDatabase('contract')],
  ['the phone', async () => new PluginDatabase(await makePlugin(), 'contract', false)],
])('a database of %s', (_device, make) => {
  let database: DatabaseFile;

  beforeAll(async () => {
    database = await make();
    expect(
      await transact(database, (transaction) => {
        // The browser's storage may still hold the table from an earlier run, and CREATE TABLE
        // would fail on it.
        transaction.execute('DROP TABLE IF EXISTS notes');
        // `text` and `rank` have no declared type, so SQLite converts nothing on storing and the
        // tests see exactly what was bound.
        transaction.execute('CREATE TABLE notes (id INTEGER PRIMARY KEY, text, rank)');
      }),
    ).toBe('committed');
  });

  // Empties the table between tests. As `id` has no AUTOINCREMENT, numbering starts at 1 again,
  // which the test of `insertId` relies on.
  afterEach(() => transact(database, (transaction) => transaction.execute('DELETE FROM notes')));

  const insert = 'INSERT INTO notes (id, text, rank) VALUES (?, ?, ?)';

  test('what is left outlives the overwriting of what was deleted', async () => {
    await transact(database, (transaction) => {
      transaction.execute(insert, [1, 'gone', 1]);
      transaction.execute(insert, [2, 'left', 2]);
      transaction.execute('DELETE FROM notes WHERE id = 1');
    });
    await database.overwriteDeleted();
    expect(await read(database, 'SELECT text FROM notes')).toEqual([{ text: 'left' }]);
  });

  test('values come back as they were stored', async () => {
    await transact(database, (transaction) => {
      transaction.execute(insert, [1, "Žižkov 'x'; DROP TABLE notes", 1.5]);
      // A boolean comes back as text, and both `undefined` here and NaN below come back as null.
      transaction.execute(insert, [2, true, undefined]);
      transaction.execute(insert, [3, '5', Number.NaN]);
    });
    expect(await read(database, 'SELECT text, rank FROM notes ORDER BY id')).toEqual([
      { text: "Žižkov 'x'; DROP TABLE notes", rank: 1.5 },
      { text: 'true', rank: null },
      { text: '5', rank: null },
    ]);
    // Finds the row only if '5' was stored as text: in a column without a type, SQLite doesn't
    // count the number 5 as equal to it.
    expect(await read(database, 'SELECT id FROM notes WHERE text = ?', ['5'])).toEqual([{ id: 3 }]);
  });

  test('a transaction lasts while its callbacks give statements, and others wait for it', async () => {
    const steps: unknown[] = [];
    const first = transact(database, (transaction) => {
      steps.push('first');
      transaction.execute(insert, [null, 'a', 1], ({ insertId, rowsAffected }) => {
        steps.push([insertId, rowsAffected]);
        // Given from within a callback, when the queue is otherwise empty. The transaction has to
        // stay open for it, and it sees the row just inserted, so the count is 1.
        transaction.execute('SELECT count(*) AS n FROM notes', [], ({ rows }) => steps.push(rows[0].n));
      });
    });
    const second = transact(database, () => steps.push('second'));
    // Comes first in `steps`, since `work` is never called within `transaction` itself. "second"
    // comes last, after the nested SELECT of the first.
    steps.push('asked');
    expect(await Promise.all([first, second])).toEqual(['committed', 'committed']);
    expect(steps).toEqual(['asked', 'first', [1, 1], 1, 'second']);
  });

  test('a failed statement rolls all back, unless its handler goes on', async () => {
    // The second insert repeats id 1. Without "continue" the row "kept" goes too, and the table is
    // empty; with it only "twice" is missing, and "after" is still inserted.
    const fill = (goesOn: boolean) =>
      transact(database, (transaction) => {
        transaction.execute(insert, [1, 'kept', 1]);
        transaction.execute(insert, [1, 'twice', 1], undefined, () => (goesOn ? 'continue' : undefined));
        transaction.execute(insert, [2, 'after', 1]);
      });
    expect(await fill(false)).toMatch(/^rolled back: .*UNIQUE constraint failed: notes.id/);
    expect(await read(database, 'SELECT * FROM notes')).toEqual([]);
    expect(await fill(true)).toBe('committed');
    expect(await read(database, 'SELECT text FROM notes')).toEqual([{ text: 'kept' }, { text: 'after' }]);
  });

  test('look-ups find what was written before them and nothing later, and fail alone', async () => {
    const write = (id: number) =>
      transact(database, (transaction) => {
        // The nested statement makes the transaction last a round longer, so a look-up that didn't
        // wait for its end would show.
        transaction.execute(insert, [id, 'a', 1], () => transaction.execute('SELECT 1'));
      });
    const count = () => read(database, 'SELECT count(*) AS n FROM notes');
    // The expectation is attached at once, so the rejection is handled before the other results
    // are awaited. That it fails must not disturb the look-ups asked for beside it.
    const isMissing = expect(read(database, 'SELECT * FROM nowhere')).rejects.toThrow(/no such table/);
    const results = await Promise.all([count(), write(1), count(), count(), write(2), count()]);
    // Each look-up gives a list with one row, which `flat` unpacks. "committed" has no `n` and
    // stands for itself, while a count of 0 stays, as `??` only replaces null and undefined.
    expect(results.flat().map((row: any) => row.n ?? row)).toEqual([0, 'committed', 1, 1, 'committed', 2]);
    await isMissing;
  });

  test('a callback that throws rolls all back', async () => {
    const end = await transact(database, (transaction) => {
      transaction.execute(insert, [1, 'a', 1], () => {
        throw new Error('out of order');
      });
    });
    expect(end).toBe('rolled back: out of order');
    expect(await read(database, 'SELECT * FROM notes')).toEqual([]);
  });

  test('many rows go in at once, and those that fail can be left out', async () => {
    // Ids run from 0 to 298, and the last row, index 299, gets 0 again: 299 % 299. So exactly one
    // of 300 rows fails, after all others have been written.
    const rows = Array.from({ length: 300 }, (_, id) => [id % 299, `note ${id}`, id]);
    expect(await transact(database, (transaction) => transaction.executeMany(insert, rows))).toMatch(
      /UNIQUE/,
    );
    expect(await read(database, 'SELECT * FROM notes')).toEqual([]);
    const heard: unknown[] = [];
    const end = await transact(database, (transaction) => {
      transaction.executeMany(
        insert,
        rows,
        () => heard.push('done'),
        (_error, index) => heard.push(index),
      );
    });
    // The failed row is reported by its index in the list, not by its id, and before `done`, which
    // is called once for the whole list.
    expect([end, heard]).toEqual(['committed', [299, 'done']]);
    expect(await read(database, 'SELECT count(*) AS n FROM notes')).toEqual([{ n: 299 }]);
  });
});

test('a deleted database begins anew', async () => {
  for (const database of [
    new BrowserDatabase('deleted'),
    new PluginDatabase(await makePlugin(), 'deleted', false),
  ]) {
    // Without IF NOT EXISTS the second call can only succeed when the first table is gone.
    const fill = () => transact(database, (transaction) => transaction.execute('CREATE TABLE notes (text)'));
    expect(await fill()).toBe('committed');
    await database.remove();
    expect(await fill()).toBe('committed');
  }
});

test('what is given while the file is opened anew waits for that', async () => {
  const database = new PluginDatabase(await makePlugin(), 'reopened', false);
  await read(database, 'SELECT 1');
  const reopened = database.reopen();
  // Lets the reopening get under way, so that the read is given in the middle of it and not
  // before.
  await new Promise((done) => setTimeout(done));
  expect(await read(database, 'SELECT 1 AS one')).toEqual([{ one: 1 }]);
  await reopened;
});

test.each([
  ['Tree 4 page 9: unable to get the page. error code=266', 'rejects'],
  ['Freelist: failed to get page 7', 'rejects'],
  ['Tree 4 page 9: unable to get the page. error code=11', 'damaged'],
  ['row 3 missing from index IDX_Notes_APN', 'damaged'],
  ['ok', 'sound'],
])('a check that says "%s": %s', async (words, outcome) => {
  const read = async (sql: string) => (sql.startsWith('PRAGMA') ? [{ integrity_check: words }] : []);
  const found = mend({ read, reopen: async () => {} } as unknown as DatabaseFile);
  expect(
    await found.then(
      (isSound) => (isSound ? 'sound' : 'damaged'),
      () => 'rejects',
    ),
  ).toBe(outcome);
});

test.each([
  ['database disk image is malformed', true],
  ['could not execute statement: file is not a database (code 26 SQLITE_NOTADB)', true],
  ['sqlite3_prepare_v2 failure: malformed database schema (IDX_Notes_APN)', true],
  ['file is encrypted or is not a database', true],
  ['The storage of this device is full.', false],
  ['disk I/O error', false],
  ['database is locked', false],
  ['unable to open database file (code 14 SQLITE_CANTOPEN)', false],
  ['The data on this device is in use by another window. Close that window and try again.', false],
  ['malformed JSON', false],
])('"%s" speaks of damage: %s', (words, isSo) => {
  // Errors come as real `Error` objects or as plain ones with a message, and both must be judged
  // by their words. "malformed" alone isn't enough, as the JSON case shows.
  expect([isDamage(new Error(words)), isDamage({ message: words, code: 0 })]).toEqual([isSo, isSo]);
});

describe('in the browser', () => {
  test('kept files outlive a damaged page, and the other databases are not drawn into it', async () => {
    const cache = openDatabase('damaged cache', { isCache: true });
    // Enough text to fill many pages, so that losing one costs some rows but not most of them.
    const texts = Array.from({ length: 200 }, (_, number) => [`file ${number}`, 'x'.repeat(1000)]);
    await transact(cache, (transaction) => {
      transaction.execute('CREATE TABLE files (id UNIQUE, data)');
      transaction.executeMany('INSERT INTO files VALUES (?, ?)', texts);
    });
    await damageFile('damaged cache', (pages) => ({ loses: [pages - 2] }));
    const rows = await read(cache, 'SELECT * FROM files');
    expect(rows.length).toBeGreaterThan(150);
    expect(rows.length).toBeLessThan(200);
    // The first page holds SQLite's header and the list of tables. Without it nothing can be
    // saved, so the cache begins anew and the repeated read finds no table, instead of speaking of
    // damage.
    await damageFile('damaged cache', () => ({ loses: [0] }));
    expect(await read(openDatabase('beside it'), 'SELECT 1 AS one')).toEqual([{ one: 1 }]);
    await expect(read(cache, 'SELECT * FROM files')).rejects.toThrow(/no such table/);
  });

  test('whoever reads a damaged file learns that it was closed meanwhile', async () => {
    const database = new BrowserDatabase('read out');
    const needSameFile = await readDamaged(database);
    await needSameFile();
    closeDatabases();
    await expect(needSameFile()).rejects.toThrow(/closed/);
  });

  test('several databases are open at once, each with its own tables', async () => {
    // The slash, blank, question mark and ampersand would do harm if a name were used unescaped in
    // a path or an address.
    const names = ['FieldPorter_7_1', '_RECORD_CACHE_', 'a/b ?&', 'd4', 'd5', 'd6'];
    await Promise.all(
      names.map((name) =>
        transact(openDatabase(name), (transaction) => {
          transaction.execute('CREATE TABLE IF NOT EXISTS own (name)');
          transaction.execute('DELETE FROM own');
          transaction.execute('INSERT INTO own VALUES (?)', [name]);
        }),
      ),
    );
    for (const name of names) expect(await read(openDatabase(name), 'SELECT * FROM own')).toEqual([{ name }]);
    expect(openDatabase('d4')).toBe(openDatabase('d4'));
  });

  test('texts stay apart and whole in every script, and an empty one is no null', async () => {
    closeDatabases();
    const database = openDatabase('texts');
    for (const texts of [
      [''],
      ['', 'Miller', ''],
      ['Müller', '', '木', 'a', '👷'],
      ['x'.repeat(100_000), 'é'],
    ]) {
      // Columns are named "0", "1" and so on. JavaScript lists such keys in rising order, so
      // `Object.values` gives the texts in the order in which they were bound.
      const columns = texts.map((_text, i) => `? AS "${i}"`).join();
      const [row] = await read(database, `SELECT ${columns}`, texts);
      expect(Object.values(row)).toEqual(texts);
    }
  });

  test('what was deleted can be made unreadable', async () => {
    const database = openDatabase('contacts');
    const secret = 'Peña, behind the blue gate';
    await transact(database, (transaction) => {
      transaction.execute('CREATE TABLE kept (text)');
      transaction.execute('CREATE TABLE contacts (text)');
      // Repeated so often that it fills many pages: where a page's end cuts one copy in two,
      // others stay whole and can be found.
      transaction.execute('INSERT INTO contacts VALUES (?)', [secret.repeat(5000)]);
    });
    const isReadable = async () => {
      closeDatabases();
      const texts: string[] = [];
      const collect = async (folder: any) => {
        for await (const entry of folder.values()) {
          if (entry.kind === 'directory') await collect(entry);
          else texts.push(await (await entry.getFile()).text());
        }
      };
      // Tries again while files can't be read yet after the closing. A repeated try may collect
      // some files twice, which makes no difference to the search.
      await vi.waitFor(async () => collect(await navigator.storage.getDirectory()));
      return texts.some((text) => text.includes(secret));
    };
    await transact(database, (transaction) => transaction.execute('DROP TABLE contacts'));
    // Shows that the search does find the text and that DROP TABLE leaves it in the file. Without
    // this the later `false` would prove nothing.
    expect(await isReadable()).toBe(true);
    await database.overwriteDeleted();
    expect(await isReadable()).toBe(false);
    expect(await read(database, 'SELECT * FROM kept')).toEqual([]);
  });

  test('a transaction that breaks off half-way leaves nothing of it', async () => {
    const database = openDatabase('broken');
    const write = (text: string) => (transaction: Transaction) => {
      const rows = Array.from({ length: 10_000 }, (_, id) => [id, text.repeat(100)]);
      transaction.executeMany('REPLACE INTO notes VALUES (?, ?)', rows, () => {
        if (text === 'old') return;
        // All 10,000 rows have been replaced by now but not committed. The statement after it
        // keeps the transaction from ending before the closing takes effect.
        closeDatabases();
        transaction.execute("INSERT INTO notes VALUES (-1, 'late')");
      });
    };
    await transact(database, (transaction) => {
      transaction.execute('CREATE TABLE IF NOT EXISTS notes (id INTEGER PRIMARY KEY, text)');
    });
    expect(await transact(database, write('old'))).toBe('committed');
    expect(await transact(database, write('new'))).toMatch(/broken off/);
    // LIKE gives 1 or 0, so the sum counts the rows that still have the old text. A count of
    // 10,000 also rules out the late row with id -1.
    const kept = await read(database, "SELECT count(*) AS rows, sum(text LIKE 'old%') AS old FROM notes");
    expect(kept).toEqual([{ rows: 10_000, old: 10_000 }]);
    expect(await read(database, 'PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }]);
  });

  test('a second window learns that the databases are free, also when it has taken them itself', async () => {
    closeDatabases();
    let close = () => {};
    const other = new Promise<void>((resolve) => {
      close = resolve;
    });
    await new Promise<void>((held) => {
      // Plays the other window. A web lock is held until the promise its callback returned is
      // settled, so `close` decides when it is released, and `held` makes sure that it was granted
      // first.
      navigator.locks.request(POOL, () => {
        held();
        return other;
      });
    });
    let isFree = false;
    const told = whenDatabasesAreFree(50).then(() => {
      isFree = true;
    });
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(isFree).toBe(false);
    close();
    // This window may now take the databases before the waiting code notices that they were free.
    // `told` has to resolve all the same, or the test runs into its time limit.
    await read(openDatabase('second window'), 'SELECT 1');
    await told;
  });

  test('a full device still gives what it holds', async () => {
    const names = Array.from({ length: 8 }, (_, number) => `full ${number}`);
    const session = cdp() as { send(method: string, params: object): Promise<unknown> };
    // Called without a size, it lifts the override and gives the origin its normal quota back.
    const limit = (quotaSize?: number) =>
      session.send('Storage.overrideQuotaForOrigin', { origin: location.origin, quotaSize });
    closeDatabases();
    for (const name of names)
      await transact(openDatabase(name), (transaction) => {
        transaction.execute('CREATE TABLE notes AS SELECT 1 AS number');
      });
    // Makes each read below open its file anew under the limit, rather than use one that is
    // already open.
    closeDatabases();
    await limit(1);
    try {
      for (const name of names)
        expect(await read(openDatabase(name), 'SELECT * FROM notes')).toEqual([{ number: 1 }]);
    } finally {
      // Has to happen after a failure too, or the tests that follow would find no room.
      await limit();
    }
  });

  /** A page of its own that keeps a note, and says what it found before. */
  const PAGE = `<script type="module">
    import { openDatabase } from '${new URL('./database.ts', import.meta.url).href}';
    const say = (text) => parent.postMessage({ found: text }, '*');
    openDatabase('reload ${Date.now()}').transaction((transaction) => {
      transaction.execute('CREATE TABLE IF NOT EXISTS notes (text)');
      transaction.execute('SELECT text FROM notes', [], ({ rows }) => {
        found = rows.map((row) => row.text).join();
        transaction.execute('INSERT INTO notes VALUES (?)', ['note ' + rows.length]);
      });
    }).then(() => say(found), (error) => say(error.message));
    let found;
  </script>`;

  function nextMessage(): Promise<string> {
    // The listener is added as soon as this is called, so call it before whatever causes the
    // message, and await it afterwards. Messages without `found` are passed over.
    return new Promise((resolve) => {
      const listen = ({ data }: MessageEvent) => {
        if (!('found' in data)) return;
        removeEventListener('message', listen);
        resolve(data.found);
      };
      addEventListener('message', listen);
    });
  }

  test('data outlives a reload, and a second window is told why it has to wait', async () => {
    closeDatabases();
    const page = document.createElement('iframe');
    // A page from `srcdoc` has the origin of this one, so it shares its storage and locks and
    // counts as a second window. The name in PAGE is fixed once, so every reload opens the same
    // database.
    page.srcdoc = PAGE;
    const first = nextMessage();
    document.body.append(page);
    expect(await first).toBe('');
    // Each load reports what it found and then adds one note: the first finds nothing and writes
    // "note 0", the second finds that and writes "note 1", the third finds both.
    for (const found of ['note 0', 'note 0,note 1']) {
      const next = nextMessage();
      page.contentWindow!.location.reload();
      expect(await next).toBe(found);
    }
    const here = () => transact(openDatabase('d4'), () => {});
    expect(await here()).toMatch(/in use by another window/);
    // Removing the frame ends its page and what it holds, so the same call that was just refused
    // now goes through.
    page.remove();
    expect(await here()).toBe('committed');
  });
});
