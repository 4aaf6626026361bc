import { afterEach, expect, test, vi } from 'vitest';
import { settings } from './settings.ts';
import { type VersionCheckResult, verifyAppVersion } from './version-check.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** Checks an installed version against a store that answers with the page of the given version. */
async function check(installed: string, inStore: string, status = 200) {
  settings.stores.google = { detailsAddress: 'https://store.test/details', linkAddress: 'market://details' };
  const version = `<div></div><div></div><div></div>
    <div class="hAyfc"><span></span><span><div><span>${inStore}</span></div></span></div>`;
  const fetch = vi.fn(async (_address: string) => new Response(`<main>${version}</main>`, { status }));
  const confirm = vi.fn();
  const open = vi.fn();
  vi.stubGlobal('fetch', fetch);
  vi.stubGlobal('BuildInfo', { version: installed, packageName: 'test.field' });
  vi.stubGlobal('cordova', { InAppBrowser: { open } });
  vi.stubGlobal('navigator', { userAgent: 'Android', notification: { confirm } });
  const result = await new Promise<VersionCheckResult>(verifyAppVersion);
  expect(fetch.mock.calls).toEqual([['https://store.test/details?id=test.field']]);
  return { result, confirm, open };
}

test.each([
  ['2.2.3', '2.2.4', false, 2.23, 2.24],
  ['2.9.0', '2.10.0', false, 2.9, 2.1],
  ['2.10.0', '2.9.0', true, 2.1, 2.9],
  ['5', '4.9', true, 0.5, 4.9],
  ['2.2', '2.2.0', true, 2.2, 2.2],
  ['2.2.3', '', true, 2.23, null],
  ['2.2.3', 'Varies with device', true, 2.23, null],
])('version %s with %s in the store: up to date %s', async (installed, inStore, isUpToDate, own, store) => {
  const { result, confirm } = await check(installed, inStore);
  expect(result).toEqual({ isUpToDate, appVersion: own, storeVersion: store });
  expect(confirm).toHaveBeenCalledTimes(isUpToDate ? 0 : 1);
});

test('a store that fails keeps nobody out, and an update leads to the store', async () => {
  expect((await check('1.0', '2.0', 503)).result.isUpToDate).toBe(true);
  const { confirm, open } = await check('1.0', '2.0');
  const [message, close, title, buttons] = confirm.mock.calls[0];
  expect([message.slice(0, 48), title, buttons]).toEqual([
    'It looks like this isn’t the latest version of t',
    'Orvanta Mobile',
    ['Update'],
  ]);
  close(0);
  expect(open).toHaveBeenCalledWith('market://details?id=test.field', '_system', '');
});
