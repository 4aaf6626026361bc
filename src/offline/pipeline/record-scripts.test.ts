/*
 * Checks how display filters, user scripts and record processors are loaded, shared and reported
 * as failed, against a fake `Connections.MX` that serves script texts from memory. A test puts its
 * texts into `scripts`, and the fake notes the requested paths in `asked`, so that requests can be
 * counted. The setup empties `uniqueScripts` but leaves script modules as they are, so a user
 * script that must be fetched afresh needs an id or file name that no earlier test has loaded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadClasses } from '../../foundation/connection/scripts/class-scripts.ts';
import { getScriptModule } from '../../foundation/connection/scripts/script-modules.ts';
import { publishGlobal } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import {
  loadDisplayScripts,
  loadRecordProcessors,
  loadUserScripts2,
  uniqueScripts,
} from './record-scripts.ts';

/**
 * The limit is kept on the object itself, so two ids that share this script can only differ if
 * each load defines an object of its own.
 */
const FILTER = `
  Qel.Layer.SizeFilter = {
    updateParams: function (params) { this.least = params.least; },
    isShown: function (size) { return size >= this.least; },
  };`;

let scripts: Record<string, string>;
let asked: string[];
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  asked = [];
  scripts = {};
  uniqueScripts.clear();
  Connections.MX = {
    getScript(path: string, callback: (definitions?: any) => void) {
      asked.push(path);
      if (scripts[path]) loadClasses(scripts[path], path).then(callback);
      else callback();
    },
    getJson(_page: string, { File }: any, success: (text: string) => void, error: (failure: string) => void) {
      asked.push(File);
      setTimeout(() => (File in scripts ? success(scripts[File]) : error('404 Not Found')));
    },
  } as any;
});
afterEach(() => {
  vi.restoreAllMocks();
  delete Connections.MX;
});

function loadFilters(ids: string[], reference: { displayFilters?: any[] }, least = 5): Promise<unknown> {
  const entries = ids.map((uniqueID, i) => ({ uniqueID, params: { least: least + i } }));
  const paths = ids.map((id) => (id === 'missing' ? 'missing.js' : 'filter.js'));
  const classNames = ids.map(() => 'Qel.Layer.SizeFilter');
  return new Promise((resolve) => loadDisplayScripts(paths, entries, classNames, resolve, reference));
}

test('a display filter is loaded once, and serves every reference that names it', async () => {
  scripts['filter.js'] = FILTER;
  const first: any = {};
  const again: any = {};
  await Promise.all([loadFilters(['a', 'b', 'a'], first), loadFilters(['a'], again)]);
  expect(asked).toEqual(['filter.js', 'filter.js']);
  // The first 'a' sets its limit to 5 and 'b' to 6. The 7 of the repeated 'a' is not applied, and
  // its object isn't put in a second time, so two filters remain.
  expect(first.displayFilters.map((filter: any) => filter.isShown(5))).toEqual([true, false]);
  expect(again.displayFilters[0]).toBe(first.displayFilters[0]);

  const later: any = {};
  let isDone = false;
  loadFilters(['b'], later).then(() => {
    isDone = true;
  });
  expect(later.displayFilters).toEqual([first.displayFilters[1]]);
  await vi.waitFor(() => expect(isDone).toBe(true));
});

test('a script that fails is left out, and the callback comes all the same', async () => {
  scripts['filter.js'] = FILTER;
  const reference: any = {};
  await loadFilters(['missing', 'c'], reference);
  // The failed script leaves position 0 empty instead of moving 'c' up, since filters are stored
  // by position.
  expect(Object.keys(reference.displayFilters)).toEqual(['1']);
  // An empty list must call back too, or these awaits would never end.
  await loadFilters([], reference);
  expect(await new Promise((resolve) => loadUserScripts2([], resolve))).toEqual([]);
  expect(await new Promise((resolve) => loadRecordProcessors([], [], resolve))).toEqual([]);
  expect(
    await new Promise((resolve) => loadRecordProcessors(['missing.js'], [['Qel', 'Missing']], resolve)),
  ).toEqual([]);
});

test('who draws hears of a script that may come later, and not of one that is missing or wrong', async () => {
  const load = (src: string) => {
    const entry = { uniqueID: src, src, userParams: { src } };
    return new Promise((resolve) => loadUserScripts2([entry], (_scripts, failure) => resolve(failure)));
  };
  scripts.wrong = 'exports.(';
  expect([await load('missing'), await load('wrong')]).toEqual([undefined, undefined]);
  // Unlike a missing file or a syntax error, a timeout may pass, so this very error object must
  // reach the callback.
  const cut = new Error('Timeout');
  Connections.MX.getJson = (_page: string, _params: any, _take: any, fail: any) => fail(cut);
  Connections.MX.getScript = (_path: string, done: any) => done(undefined, cut);
  expect(await load('late')).toBe(cut);
  expect(await loadFilters(['late'], {})).toBe(cut);
});

test('user scripts share their module and come in the order of their entries', async () => {
  publishGlobal('applicationObjects', { getObjectByName: () => ({ APPLICATION: 'Apps' }) });
  scripts['Scripts/x'] = 'exports.isUserDefined = true; exports.double = function (n) { return 2 * n; };';
  scripts['Apps/js/weighter_matcher.js'] = 'exports.init = function () {};';
  scripts['Other/js/weighter_matcher.js'] = 'exports.init = function () {};';
  const entry = (uniqueID: string, src: string) => ({
    uniqueID,
    src,
    userParams: { src, params: {} as any },
  });
  // Whitespace is taken out of the id and the last part of the path is added: 'my script ' and
  // 'myscript' both become 'myscriptx' and share one module, while their ids keep m1 and m2 apart.
  const entries = [
    entry('my script ', 'Scripts/x'),
    entry('m1', 'Apps/js/weighter_matcher.js'),
    entry('gone', 'Scripts/gone'),
    entry('m2', 'Other/js/weighter_matcher.js'),
    entry('myscript', 'Scripts/x'),
  ];
  const userScripts = await new Promise<any[]>((resolve) => loadUserScripts2(entries, resolve as any));
  expect(userScripts.map(({ src }) => src)).toEqual([
    'myscriptx',
    'm1weighter_matcher.js',
    'm2weighter_matcher.js',
    'myscriptx',
  ]);
  expect(asked.filter((path) => path === 'Scripts/x')).toHaveLength(1);
  expect((await getScriptModule('myscriptx', '')).double(4)).toBe(8);
  // With both modules loaded the callback must run within the call; a later one would leave
  // `again` empty at the check.
  let again: unknown[] = [];
  loadUserScripts2([entries[0], entries[4]], (found) => {
    again = found;
  });
  expect(again).toHaveLength(2);
  const types = entries.map(
    ({ userParams }) => userParams.params._qel_?.Collections.RECORD_FIELD_TYPES.Double.name,
  );
  // Only m1 has its path below the APPLICATION folder 'Apps'; m2 has the same file name in another
  // folder, and 'gone' is given up before its params are touched.
  expect(types).toEqual([undefined, 'double', undefined, undefined, undefined]);
});
