import { expect, test, vi } from 'vitest';
import { answerOf } from '../platform/database/indexed-db.ts';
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

test('a later version of the app adds a store beside an open page, and this version goes on with its own', async () => {
  const store = new BrowserTextStore('of two versions');
  await store.put('1', 'before');
  const later = indexedDB.open('of two versions', 2);
  later.onupgradeneeded = () => later.result.createObjectStore('more');
  (await answerOf(later)).close();
  await store.put('2', 'after');
  expect(await new BrowserTextStore('of two versions').ids()).toEqual(['1', '2']);
});

test('only where nothing but marks is left, the files go, and the marks are written anew', async () => {
  const deleting = vi.spyOn(indexedDB, 'deleteDatabase');
  const store = new BrowserTextStore('emptied', (text) => text === 'mark');
  await store.put('1', 'text');
  await store.put('2', 'mark');
  await store.clearFiles();
  expect(deleting).not.toHaveBeenCalled();
  expect(await store.ids()).toEqual(['1', '2']);
  await store.remove('1');
  await store.clearFiles();
  expect(deleting).toHaveBeenCalledOnce();
  expect(await store.all()).toEqual(new Map([['2', 'mark']]));
});

test('what another window writes while the files go stays', async () => {
  const [here, there] = [new BrowserTextStore('of two windows'), new BrowserTextStore('of two windows')];
  for (let pause = 0; pause < 40; pause++) {
    const clearing = here.clearFiles();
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
  const held = await answerOf(indexedDB.open('held'));
  await store.clearFiles();
  const deleting = vi.spyOn(indexedDB, 'deleteDatabase');
  held.close();
  await store.put('1', 'text');
  expect(await store.get('1')).toBe('text');
  expect(deleting).not.toHaveBeenCalledWith('held');
});

test('a page that WebKit refuses its databases gets to them all the same', async () => {
  const store = new BrowserTextStore('lost to the page');
  await store.put('1', 'before');
  const lost = 'Connection to Indexed Database server lost. Refresh the page to try again';
  vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    const request = { error: new DOMException(lost, 'UnknownError') } as IDBOpenDBRequest;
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
