/*
 * Drives verifyAppVersion from installed version to dialog, with a test service in the place of
 * both stores. Each check sets the store's version, stubs the device's globals and waits for the
 * callback's result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { settings } from './settings.ts';
import { type VersionCheckResult, verifyAppVersion } from './version-check.ts';

let world: TestWorld;
const confirm = vi.fn();
const open = vi.fn();

beforeEach(async () => {
  world = await openWorld();
  // The query is cut off because the check appends its own "?id=" to these addresses.
  const [service] = world.address('').split('?');
  settings.stores = {
    apple: { appId: '5', lookupAddress: `${service}store/lookup`, linkAddress: 'store://5' },
    google: { detailsAddress: `${service}store/details`, linkAddress: 'market://details' },
  };
  // Both mocks live as long as the module, so without this the call counts would add up across
  // tests.
  vi.clearAllMocks();
  vi.stubGlobal('cordova', { InAppBrowser: { open } });
});
afterEach(() => vi.unstubAllGlobals());

/** Checks an installed version on a device against what the stores have. */
async function check(
  installed: string,
  storeVersion: string,
  userAgent = 'Android',
): Promise<VersionCheckResult> {
  await world.control({ storeVersion });
  vi.stubGlobal('BuildInfo', { version: installed, packageName: 'test.field' });
  vi.stubGlobal('navigator', { userAgent, notification: { confirm } });
  // The function goes in as the promise's executor: resolve becomes its callback, and the second
  // argument, reject, is ignored.
  return new Promise<VersionCheckResult>(verifyAppVersion);
}

// The last two columns are for showing only. 2.10.0 becomes 2.100, which is 2.1 and looks smaller
// than 2.9, while the comparison goes part by part and finds 10 above 9. A version without a dot
// counts wholly as decimals, so 5 becomes 0.5. Texts that are not dotted numbers give null.
test.each([
  ['2.2.3', '2.2.4', false, 2.23, 2.24],
  ['2.9.0', '2.10.0', false, 2.9, 2.1],
  ['2.10.0', '2.9.0', true, 2.1, 2.9],
  ['5', '4.9', true, 0.5, 4.9],
  ['2.2', '2.2.0', true, 2.2, 2.2],
  ['2.2.3', '', true, 2.23, null],
  ['2.2.3', 'Varies with device', true, 2.23, null],
])('version %s with "%s" in the store: up to date %s', async (installed, inStore, isUpToDate, own, store) => {
  for (const device of ['Android', 'iPad']) {
    expect(await check(installed, inStore, device)).toEqual({
      isUpToDate,
      appVersion: own,
      storeVersion: store,
    });
  }
  // An outdated version asks once on each of the two devices.
  expect(confirm).toHaveBeenCalledTimes(isUpToDate ? 0 : 2);
});

test('an update leads to the store; a store that fails keeps nobody out', async () => {
  await check('1.0', '2.0');
  const [message, close, title, buttons] = confirm.mock.calls[0];
  expect([message.slice(0, 48), title, buttons]).toEqual([
    'It looks like this isn’t the latest version of t',
    'Orvanta Mobile',
    ['Update'],
  ]);
  // The callback takes no notice of the button's index, so 0 leads to the store as well.
  close(0);
  expect(open).toHaveBeenCalledWith('market://details?id=test.field', '_system', '');

  await world.control({ fail: { page: 'store/', status: 503 } });
  // The 503 makes the question throw, and the catch reports the app as up to date although 1.0 is
  // older than 2.0.
  expect((await check('1.0', '2.0')).isUpToDate).toBe(true);
});
