/*
 * Runs `clearFilesOf` against the browser's own IndexedDB, lets a deletion go through, races it
 * against a second store of the same name and blocks it with an open connection, then reads the
 * store to see what stayed.
 */
import { expect, test, vi } from 'vitest';
import { answerOf } from '../platform/database/indexed-db.ts';
import { clearFilesOf } from './emptied-files.ts';
import { BrowserTextStore } from './text-store.ts';

test('only where nothing but marks is left, the files go, and the marks are written anew', async () => {
  const deleting = vi.spyOn(indexedDB, 'deleteDatabase');
  const store = new BrowserTextStore('emptied', (text) => text === 'mark');
  await store.put('1', 'text');
  await store.put('2', 'mark');
  await clearFilesOf(store);
  expect(deleting).not.toHaveBeenCalled();
  expect(await store.ids()).toEqual(['1', '2']);
  await store.remove('1');
  await clearFilesOf(store);
  expect(deleting).toHaveBeenCalledOnce();
  expect(await store.all()).toEqual(new Map([['2', 'mark']]));
});

test('what another window writes while the files go stays', async () => {
  const [here, there] = [new BrowserTextStore('of two windows'), new BrowserTextStore('of two windows')];
  for (let pause = 0; pause < 40; pause++) {
    const clearing = clearFilesOf(here);
    // The pause asked for grows from 0 to 9.75 ms over the 40 rounds, so the write meets the
    // unfinished clearing at different stages.
    await new Promise((done) => setTimeout(done, pause / 4));
    await there.put('1', `${pause}`);
    await clearing;
    expect(await there.get('1')).toBe(`${pause}`);
    await there.remove('1');
  }
});

test('a window that doesn’t make way holds up nobody, and keeps its database', async () => {
  const store = new BrowserTextStore('held');
  await store.put('1', 'text');
  await store.remove('1');
  // A deletion waits for open connections. One left pending here would go ahead at `held.close()`
  // and could take the text that is written next.
  const held = await answerOf(indexedDB.open('held'));
  await clearFilesOf(store);
  const deleting = vi.spyOn(indexedDB, 'deleteDatabase');
  held.close();
  await store.put('1', 'text');
  expect(await store.get('1')).toBe('text');
  expect(deleting).not.toHaveBeenCalledWith('held');
});
