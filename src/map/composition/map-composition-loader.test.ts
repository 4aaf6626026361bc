/*
 * Runs `findFile` and `loadAppSettings` of `MapCompLoader` against hand-made connections that
 * answer at once, without a service. The first table checks which path comes back and which
 * folders were asked, in order. The second checks that the settings are registered and the loader
 * is ready only after a composition was read.
 */
import { expect, test, vi } from 'vitest';
import { ApplicationObjects } from '../../foundation/registries/application-objects.ts';
import { MapCompLoader } from './map-composition-loader.ts';

const found = { Files: { File: { name: 'Home.mc.v2.xml' } } };

test.each<[string, Record<string, unknown>, string | undefined, string[]]>([
  ['in both folders', { U: found, P: found }, 'U/MapCompositions/Home.mc.v2.xml', ['U']],
  ['in the account folder', { U: { Files: {} }, P: found }, 'P/MapCompositions/Home.mc.v2.xml', ['U', 'P']],
  ['behind a folder that fails', { P: found }, 'P/MapCompositions/Home.mc.v2.xml', ['U', 'P']],
  ['nowhere', { U: {}, P: {} }, undefined, ['U', 'P']],
])('a composition %s', async (_where, answers, expected, asked) => {
  // A folder without an entry in `answers` takes the error callback, which has to lead on to the
  // next folder just as an answer without a file does.
  const getJson = vi.fn((_page: string, { folder_name }: any, success: any, error: any) =>
    answers[folder_name] ? success(answers[folder_name]) : error(),
  );
  const path = await new Promise((resolve) =>
    new MapCompLoader().findFile({ USER: 'U', PRODUCTION: 'P' }, { getJson } as any, '', resolve),
  );
  expect(path).toBe(expected);
  expect(getJson.mock.calls.map(([, { folder_name }]) => folder_name)).toEqual(asked);
});

test.each([
  ['a composition', '<Layers><AppSettings>own</AppSettings></Layers>', 'own'],
  ['a web page', '<html><body>Please log in</body></html>', undefined],
  ['no text', {}, undefined],
])('the settings of %s', async (_what, file, settings) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  ApplicationObjects.addMap('loaderMap');
  const registry = ApplicationObjects.loaderMap;
  const connection: any = { getFile: (_params: any, success: any) => success(file) };
  const loader = new MapCompLoader();
  // Success and failure both resolve, so the rows that fail reach the check below instead of
  // hanging.
  await new Promise<void>((resolve) =>
    loader.loadAppSettings('a.xml', connection, registry, () => resolve(), resolve),
  );
  expect([registry.getObjectByName('appSettings')?.textContent, loader.isReady()]).toEqual([
    settings,
    settings !== undefined,
  ]);
});
