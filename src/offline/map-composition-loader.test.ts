/*
 * Checks which folders are searched for a composition and which path comes back. A mocked
 * `getJson` answers from a table keyed by folder name, and the order of its calls is compared
 * along with the path.
 */
import { expect, test, vi } from 'vitest';
import { MapCompLoader } from './map-composition-loader.ts';

const found = { Files: { File: { name: 'Home.mc.v2.xml' } } };

test.each<[string, Record<string, unknown>, string | undefined, string[]]>([
  ['in both folders', { U: found, P: found }, 'U/MapCompositions/Home.mc.v2.xml', ['U']],
  ['in the account folder', { U: { Files: {} }, P: found }, 'P/MapCompositions/Home.mc.v2.xml', ['U', 'P']],
  ['behind a folder that fails', { P: found }, 'P/MapCompositions/Home.mc.v2.xml', ['U', 'P']],
  ['nowhere', { U: {}, P: {} }, undefined, ['U', 'P']],
])('a composition %s', async (_where, answers, expected, asked) => {
  // A folder that the table lacks takes the error callback, while `{}` is a success that lists no
  // files.
  const getJson = vi.fn((_page: string, { folder_name }: any, success: any, error: any) =>
    answers[folder_name] ? success(answers[folder_name]) : error(),
  );
  const path = await new Promise((resolve) =>
    new MapCompLoader().findFile({ USER: 'U', PRODUCTION: 'P' }, { getJson } as any, '', resolve),
  );
  expect(path).toBe(expected);
  expect(getJson.mock.calls.map(([, { folder_name }]) => folder_name)).toEqual(asked);
});
