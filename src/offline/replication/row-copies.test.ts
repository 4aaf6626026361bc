/*
 * Two users each leave only a null mark in the shared store of copies, which must not keep its
 * database from being deleted.
 */
import { expect, test, vi } from 'vitest';
import { clearEmptiedFiles } from '../../edits/emptied-files.ts';
import { BrowserStore } from '../../edits/text-store.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { BOOKMARKS } from './device-tables.ts';
import { RowCopies } from './row-copies.ts';

test('the files of copies go where nothing waits any more, also beside the marks of other users', async () => {
  for (const name of ['ida', 'noor']) {
    // Without rows here, `follow` finds no table to copy and just puts the mark.
    await openDatabase(name).transaction((transaction) =>
      transaction.execute(`CREATE TABLE ${BOOKMARKS} (tableName)`),
    );
    await new RowCopies(name).follow();
  }
  const deleting = vi.spyOn(indexedDB, 'deleteDatabase');
  await clearEmptiedFiles();
  expect(deleting).toHaveBeenCalledWith('waiting-rows');
  // Each mark's key is the JSON of `[databaseName]`, and has to outlast the deletion.
  expect(await new BrowserStore('waiting-rows').ids()).toEqual(['["ida"]', '["noor"]']);
});
