import { expect, test, vi } from 'vitest';
import { BrowserTextStore } from './text-store.ts';

test('a database that the browser has closed is opened again', async () => {
  const opening = vi.spyOn(indexedDB, 'open');
  const store = new BrowserTextStore('closed by the browser');
  await store.put('1', 'before');
  const database: IDBDatabase = opening.mock.results[0].value.result;
  database.close();
  database.dispatchEvent(new Event('close'));
  await store.put('2', 'after');
  expect(await store.ids()).toEqual(['1', '2']);
});
