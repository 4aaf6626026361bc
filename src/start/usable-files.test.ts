/*
 * Runs UsableFiles against a small fake service whose map can be removed and whose failure can be
 * swapped between calls. Reading the map once fills the memory of UsableFiles, and the later
 * questions show when that copy steps in.
 */
import { expect, test } from 'vitest';
import type { FileSource } from '../foundation/connection/types.ts';
import { UsableFiles } from './usable-files.ts';

const MAP = '<MapComposition><AppSettings/></MapComposition>';
const SEARCH = { folder_name: 'Public', search_pattern: 'MapCompositions/Home.xml' };
const NOT_FOUND = { Response: { Error: { message: 'File not found', code: 'FILE_NOT_FOUND' } } };

/** A service from which the map can be deleted, and a line that can break. */
function openFiles() {
  // The source looks at this object on each call, so a test can change the service after
  // UsableFiles has been built.
  const service = { map: MAP as string | undefined, failure: NOT_FOUND as unknown };
  const source: FileSource = {
    getJson: (_page, _params, success) =>
      success?.({ Files: service.map ? { File: { path: 'there' } } : {} } as any),
    getFile: (_params, success, error) =>
      service.map ? success?.(service.map as any) : error?.(service.failure as any),
  };
  const files = new UsableFiles(source, 'somebody', SEARCH);
  const find = (search = SEARCH) =>
    new Promise<any>((resolve) => files.getJson('BrowsePath.aspx', search, resolve));
  // Success and failure both resolve, so a test gets whichever came and compares it directly.
  const read = () =>
    new Promise((resolve) => files.getFile({ file: 'Home.xml', outputFormat: 'string' }, resolve, resolve));
  return { service, find, read };
}

test('a map that was deleted on the service is found and read as it was', async () => {
  const { service, find, read } = openFiles();
  expect(await read()).toBe(MAP);
  service.map = undefined;
  // The service now answers without a File. Since a former map is in memory, the answer is
  // replaced by one whose path is the search pattern itself.
  expect((await find()).Files.File.path).toBe(SEARCH.search_pattern);
  // Another folder makes this a different question from the last search, so the service's empty
  // answer passes through.
  expect((await find({ ...SEARCH, folder_name: 'Own' })).Files).toEqual({});
  expect(await read()).toBe(MAP);
  // It is asked for again.
  service.failure = new Error('offline');
  // A plain Error counts as no answer at all, unlike NOT_FOUND, so the failure is passed on
  // although a former map is in memory.
  expect(await read()).toBe(service.failure);
});

test('a map that never was there is none', async () => {
  const { service, find, read } = openFiles();
  service.map = undefined;
  expect((await find()).Files).toEqual({});
  // Nothing was read before, and the other test never calls keep, so there is no former map for
  // this user either.
  expect(await read()).toBe(NOT_FOUND);
});
