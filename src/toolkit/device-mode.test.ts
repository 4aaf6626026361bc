/*
 * Checks how the app recognises its installed form, keeps the device awake and passes on battery
 * warnings. The shell is imitated by stubbed globals, which are removed after each test because
 * their mere presence changes the answers. Battery warnings are sent as plain window events.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Battery, isPhoneShell, Mode } from './device-mode.ts';

afterEach(() => vi.unstubAllGlobals());

const APP = 'file:///android_asset/www/index.html';

test.each([
  ['the installed app on a phone', true, APP, 'Mozilla/5.0 (Linux; Android 14)', true],
  [
    'the installed app on a tablet',
    true,
    'FILE:///private/app/index.html',
    'Mozilla/5.0 (iPad; CPU OS 17)',
    true,
  ],
  ['the installed app on a host of the shell', true, 'https://localhost/', 'Mozilla/5.0 (Android 14)', true],
  ['a page from the network in the shell', true, 'https://field.example/', 'Mozilla/5.0 (iPhone)', false],
  ['a page without a path', true, 'file:////', 'Mozilla/5.0 (iPhone)', false],
  ['the shell on a desktop', true, APP, 'Mozilla/5.0 (X11; Linux x86_64)', false],
  ['a phone browser', false, APP, 'Mozilla/5.0 (Linux; Android 14)', false],
])('%s: %s', (_page, hasShell, address, userAgent, result) => {
  if (hasShell) vi.stubGlobal('cordova', {});
  expect(isPhoneShell(address, userAgent)).toBe(result);
});

test('the device stays awake only when it can also run in the background', () => {
  const insomnia = { keepAwake: vi.fn(), allowSleepAgain: vi.fn() };
  const backgroundMode = { enable: vi.fn(), disable: vi.fn(), isActive: () => true };
  // Only the half that prevents sleep is there at first; without the background plugin neither
  // call may touch it.
  vi.stubGlobal('plugins', { insomnia });
  Mode.Awake();
  Mode.Normal();
  expect(insomnia.keepAwake).not.toHaveBeenCalled();
  expect(insomnia.allowSleepAgain).not.toHaveBeenCalled();
  vi.stubGlobal('cordova', { plugins: { backgroundMode } });
  Mode.Awake();
  expect([insomnia.keepAwake, backgroundMode.enable].map((call) => call.mock.calls.length)).toEqual([1, 1]);
  Mode.Normal();
  expect([insomnia.allowSleepAgain, backgroundMode.disable].map((call) => call.mock.calls.length)).toEqual([
    1, 1,
  ]);
  // This page is open in a browser, so it is not the installed app.
  expect(Mode.isRunInBackground()).toBe(false);
});

test('battery warnings of the shell become events', () => {
  const heard: unknown[] = [];
  const low = Battery.lowEventHandler.addCallback((battery: unknown) => heard.push(['low', battery]));
  const critical = Battery.criticalEventHandler.addCallback((battery: unknown) =>
    heard.push(['critical', battery]),
  );
  // The shell puts its values on the event object itself. Listeners must get just these two, not
  // the event.
  const warn = (name: string, level: number) =>
    window.dispatchEvent(Object.assign(new Event(name), { level, isPlugged: false }));
  // Sent before `init`, so nobody hears it: level 20 is missing from the list below.
  warn('batterylow', 20);
  Battery.init();
  warn('batterylow', 19);
  warn('batterycritical', 5);
  expect(heard).toEqual([
    ['low', { level: 19, isPlugged: false }],
    ['critical', { level: 5, isPlugged: false }],
  ]);
  // The handlers belong to the module and outlive the test, so its callbacks must be taken off.
  Battery.lowEventHandler.removeCallback(low);
  Battery.criticalEventHandler.removeCallback(critical);
});
