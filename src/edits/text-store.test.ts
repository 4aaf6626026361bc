/*
 * Checks that a text store outlives the loss of its database connection. Each test writes an
 * entry, takes the connection away in one way, then writes again through the same or a new store.
 * Reading both entries back shows that the earlier text was still reached. Database names differ
 * from test to test, so no entries mix.
 */
import { expect, test, vi } from 'vitest';
import { answerOf } from '../platform/database/indexed-db.ts';
import { BrowserTextStore } from './text-store.ts';

test('a database that the browser has closed is opened again', async () => {
  const opening = vi.spyOn(indexedDB, 'open');
  const store = new BrowserTextStore('closed by the browser');
  await store.put('1', 'before');
  const database: IDBDatabase = opening.mock.results[0].value.result;
  database.close();
  // A script's own close() fires no close event, so the event is sent by hand.
  database.dispatchEvent(new Event('close'));
  await store.put('2', 'after');
  expect(await store.ids()).toEqual(['1', '2']);
});

test('a later version of the app adds a store beside an open page, and this version goes on with its own', async () => {
  const store = new BrowserTextStore('of two versions');
  await store.put('1', 'before');
  // This upgrade stays blocked until the store's open connection has closed.
  const later = indexedDB.open('of two versions', 2);
  later.onupgradeneeded = () => later.result.createObjectStore('more');
  (await answerOf(later)).close();
  await store.put('2', 'after');
  expect(await new BrowserTextStore('of two versions').ids()).toEqual(['1', '2']);
});

test('a page that WebKit refuses its databases gets to them all the same', async () => {
  const store = new BrowserTextStore('lost to the page');
  await store.put('1', 'before');
  const lost = 'Connection to Indexed Database server lost. Refresh the page to try again';
  vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    const request = { error: new DOMException(lost, 'UnknownError') } as IDBOpenDBRequest;
    // The timer leaves the caller time to set onerror.
    setTimeout(() => request.onerror!(new Event('error')));
    return request;
  });
  const [again, other] = [new BrowserTextStore('lost to the page'), new BrowserTextStore('new to the page')];
  await Promise.all([again.put('2', 'after'), other.put('1', 'other')]);
  expect(await again.all()).toEqual(
    new Map([
      ['1', 'before'],
      ['2', 'after'],
    ]),
  );
});
