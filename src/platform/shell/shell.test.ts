/*
 * Exercises the shell wrappers through the functions that the app calls, mostly in the form that a
 * page without plugins gets. Where a plugin is needed, a stub goes on the global object, because
 * findPlugin looks there at each use; spies take the place of browser services and of the clock.
 * Stubs and spies end with each test, but module state does not: the opened protected storage and
 * the last return to the app live on into later tests.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { openWorld } from '../../../dev/service/test-world.ts';
import { Retry, retryAll } from '../line/retry.ts';
import { getDeviceId } from './device.ts';
import { confirmNatively } from './dialogs.ts';
import { openKeptFile } from './files.ts';
import { watchHeading } from './motion.ts';
import { watchNetwork } from './network.ts';
import { openOnce } from './open-once.ts';
import { type PositionFix, watchPosition } from './position.ts';
import { openStorage, protectedStorage } from './protected-storage.ts';
import { findPlugin, isShellPresent } from './runtime.ts';
import { openInAppBrowser, openLinksOutside, openOutside, openWindow } from './windows.ts';

afterEach(() => {
  // A cordova stub left behind would make isShellPresent answer true in the later test that
  // expects false.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('a page that is denied its storage has an id of its own all the same', () => {
  // Reading the property itself throws here, before any getItem could be called.
  vi.spyOn(window, 'localStorage', 'get').mockImplementation(() => {
    throw new DOMException('denied', 'SecurityError');
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(getDeviceId()).toMatch(/^\w{32}$/);
  // Storage still throws, so equal ids show that the id is held somewhere else between calls.
  expect(getDeviceId()).toBe(getDeviceId());
});

describe('protected storage', () => {
  // The umlaut takes two bytes in UTF-8, so the round trip also checks the encoding; the plain
  // "token" is what the stored bytes are searched for.
  const secret = 'token-ä-4711';

  test('keeps a text, and keeps it unreadable', async () => {
    await protectedStorage.set('_qel_token', secret);
    expect(await protectedStorage.get('_qel_token')).toBe(secret);

    const database = await new Promise<IDBDatabase>((resolve) => {
      // Without a version the database opens as it stands. The set above must come first, or this
      // would create one without stores.
      const opening = indexedDB.open('field-client');
      opening.onsuccess = () => resolve(opening.result);
    });
    const readAll = (store: string) =>
      new Promise<any[]>((resolve) => {
        const reading = database.transaction(store).objectStore(store).getAll();
        reading.onsuccess = () => resolve(reading.result);
      });
    const [entry] = await readAll('texts');
    // A TextDecoder replaces invalid bytes instead of throwing, so encrypted data can be searched
    // like a text.
    expect(new TextDecoder().decode(entry.data)).not.toContain('token');
    const [key] = await readAll('keys');
    // The key was generated as not extractable: the page may hold and use the object, but export
    // rejects.
    await expect(crypto.subtle.exportKey('raw', key)).rejects.toThrow();
    database.close();

    await protectedStorage.remove('_qel_token');
    expect(await protectedStorage.get('_qel_token')).toBeNull();
  });

  test('is opened again after the browser has closed it', async () => {
    const transactions = vi.spyOn(IDBDatabase.prototype, 'transaction');
    await protectedStorage.set('_qel_token', secret);
    // The spy lets calls through and records their `this`; the last one is the connection on which
    // set wrote the text.
    const database = transactions.mock.contexts.at(-1) as IDBDatabase;
    database.close();
    // A page's own close() raises no close event, so it is sent by hand. If the closed connection
    // were used again, transaction() would throw.
    database.dispatchEvent(new Event('close'));
    // The text is readable only if the new connection finds the old key again; with a fresh key,
    // decryption would fail and get would give null.
    expect(await protectedStorage.get('_qel_token')).toBe(secret);
    await protectedStorage.remove('_qel_token');
  });

  test("uses the phone's key store once the device is ready", async () => {
    const texts = new Map<string, string>();
    class SecureStorage {
      constructor(opened: () => void) {
        setTimeout(opened);
      }
      keys = (done: (keys: string[]) => void) => done([...texts.keys()]);
      /**
       * An unknown key is a failure for this plugin. The null for "other" below therefore depends
       * on the wrapper asking for the keys first.
       */
      get = (done: (text: string) => void, fail: (error: string) => void, key: string) =>
        texts.has(key) ? done(texts.get(key)!) : fail(`Key [${key}] not found.`);
      set = (done: (key: string) => void, _fail: unknown, key: string, text: string) => {
        texts.set(key, text);
        done(key);
      };
    }
    // An empty cordova object means a shell whose plugins are not there yet, so openStorage has to
    // wait for deviceready before it looks for SecureStorage.
    vi.stubGlobal('cordova', {});
    // Called directly, since protectedStorage would hand back the storage that earlier tests have
    // opened. Its listener is in place before this call returns, so the event below is not missed.
    const opening = openStorage();
    vi.stubGlobal('cordova', { plugins: { SecureStorage } });
    document.dispatchEvent(new Event('deviceready'));
    const storage = await opening;
    await storage.set('_qel_token', secret);
    expect([...texts]).toEqual([['_qel_token', secret]]);
    expect(await storage.get('_qel_token')).toBe(secret);
    expect(await storage.get('other')).toBeNull();
  });
});

describe('the in-app browser in place of the shell', () => {
  test('stays hidden, tells where it arrived, and closes', async () => {
    const closed = vi.fn();
    const arrived = await new Promise<string>((resolve) => {
      const browser = openInAppBrowser('/package.json?&sik=5', {
        isHidden: true,
        onLoaded(address) {
          expect(document.querySelector('iframe')!.checkVisibility()).toBe(false);
          browser.show();
          expect(document.querySelector('iframe')!.checkVisibility()).toBe(true);
          browser.close();
          // The second call must be harmless: onClosed is expected once.
          browser.close();
          resolve(address);
        },
        onClosed: closed,
      });
    });
    expect(arrived).toBe(`${location.origin}/package.json?&sik=5`);
    expect(document.querySelector('iframe')).toBeNull();
    expect(closed).toHaveBeenCalledOnce();
  });

  test.each<[string, string, () => Promise<string>]>([
    ['can not be followed', 'another host', async () => location.origin.replace('localhost', '127.0.0.1')],
    [
      'comes from a gateway',
      '503',
      async () => {
        const world = await openWorld();
        await world.control({ fail: { page: 'login.aspx', status: 503 } });
        return world.address('login.aspx');
      },
    ],
  ])('says so when a page %s', async (_how, message, find) => {
    const address = await find();
    const failure = await new Promise((resolve) => {
      const browser = openInAppBrowser(address, {
        onFailed(reason) {
          browser.close();
          resolve(reason);
        },
      });
    });
    expect(failure).toMatchObject({ address, message: expect.stringContaining(message) });
  });
});

test('a kept file is replaced as a whole, and left alone when it can not be emptied', async () => {
  let content = 'a longer text';
  let isLocked = false;
  const writer: any = {
    truncate: () => end(() => (content = '')),
    write: vi.fn(async (blob: Blob) => {
      const text = await blob.text();
      // Like a real file, this keeps what lies beyond the written part: without truncate, "short"
      // over "a longer text" would leave "shortger text".
      end(() => (content = text + content.slice(text.length)));
    }),
  };
  /** The phone's writer says that it has ended also after a failure. */
  const end = (change: () => void) =>
    setTimeout(() => {
      writer.error = isLocked ? { code: 6 } : null;
      if (isLocked) writer.onerror();
      else change();
      writer.onwriteend();
    });
  const entry = {
    file: (done: (file: Blob) => void) => done(new Blob([content])),
    createWriter: (done: (made: unknown) => void) => done(writer),
  };
  const folder = { getFile: (_name: string, _options: object, done: (file: unknown) => void) => done(entry) };
  vi.stubGlobal('cordova', { file: { dataDirectory: 'file:///data/' } });
  vi.stubGlobal('resolveLocalFileSystemURL', (_address: string, done: (found: unknown) => void) =>
    done(folder),
  );
  const file = await openKeptFile('log.txt');
  await file.write('short');
  expect(await file.read()).toBe('short');
  isLocked = true;
  await expect(file.write('new')).rejects.toThrow('log.txt can not be written (code 6)');
  // The one call is that of "short": the failed truncate stops write before the new text is sent.
  expect(writer.write).toHaveBeenCalledOnce();
});

test.each([
  ['in the app', openInAppBrowser],
  ['in a window', (address: string) => openWindow(address, '_self')],
  ['outside', openOutside],
])('an address that is a script is not opened %s', (_where, open) => {
  // URL parsing drops the leading space and the line break, so the browser would see a javascript:
  // address where a plain comparison of the beginning would not.
  expect(() => open(' java\nscript:document.title="taken"')).toThrow('script');
});

test('links and windows open pages that can not lead this one elsewhere', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  openWindow('https://x.test/', 'report', 'width=300');
  openLinksOutside();
  document.body.innerHTML = '<a href="/files/a.pdf"><b>File</b></a><a href="#below">Below</a>';
  // The click lands on the inner element, so the link has to be found from there. The link to a
  // place in the page must not reach window.open.
  document.querySelector('b')!.click();
  document.querySelector<HTMLElement>('[href="#below"]')!.click();
  expect(open.mock.calls).toEqual([
    ['https://x.test/', 'report', 'width=300,noopener'],
    [new URL('/files/a.pdf', location.href).href, '_blank', 'noopener'],
  ]);
  open.mockRestore();
});

test('a screen of the phone opens once for a double tap and until its answer is there, which may never come', () => {
  const now = vi.spyOn(performance, 'now');
  // This promise never settles, so openOnce never reaches its finally and the owner stays
  // registered.
  const open = vi.fn(() => new Promise<void>(() => {}));
  const owner = {};
  const tapAt = (time: number) => {
    now.mockReturnValue(time);
    openOnce(owner, open);
    return open.mock.calls.length;
  };
  expect([tapAt(0), tapAt(300)]).toEqual([1, 1]);
  now.mockReturnValue(60_000);
  document.dispatchEvent(new Event('visibilitychange'));
  // The wait counts from the return at 60,000: after 2,000 ms the tap is still refused, after
  // 15,000 ms, beyond the limit of 10,000, the screen opens again.
  expect([tapAt(62_000), tapAt(75_000)]).toEqual([1, 2]);
});

test('an element is no plugin, whatever its id', () => {
  // The browser offers the form as window.cordova and the input as its property, so both steps of
  // the path would find something.
  document.body.innerHTML = '<form id="cordova"><input name="InAppBrowser"></form>';
  expect([isShellPresent(), findPlugin('cordova.InAppBrowser')]).toEqual([false, undefined]);
});

test.each([
  ['the second button', (dialog: HTMLElement) => dialog.querySelectorAll('footer button')[1], 2],
  ['the way back', () => null, 0],
])('a question closed with %s answers once', async (_way, findButton, expected) => {
  const answer = vi.fn();
  confirmNatively('Start anew?', answer, 'Session expired', ['Yes', 'No']);
  const dialog = document.querySelector('dialog')!;
  const button = findButton(dialog) as HTMLButtonElement | null;
  if (button) button.click();
  else dialog.close();
  // The answer comes through a promise, so it is not there right after the click.
  await vi.waitFor(() => expect(answer).toHaveBeenCalled());
  expect(answer.mock.calls).toEqual([[expected]]);
});

test('a position fix can be copied and written as JSON', () => {
  // The values sit on the prototype, as in the browser's own records, where JSON.stringify does
  // not see them. Measures absent here become undefined and drop out of the JSON.
  const device: any = {
    coords: Object.create({ latitude: 47.5, longitude: 8.25, accuracy: 4, heading: 90 }),
    timestamp: 1000,
  };
  const clear = vi.spyOn(navigator.geolocation, 'clearWatch');
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation((onFix) => {
    onFix(device);
    return 12;
  });
  const fixes: PositionFix[] = [];
  const end = watchPosition(
    (fix) => fixes.push(fix),
    () => {},
    { timeout: 3000 },
  );
  expect(JSON.parse(JSON.stringify(fixes))).toEqual([
    { coords: { latitude: 47.5, longitude: 8.25, accuracy: 4, heading: 90 }, timestamp: 1000 },
  ]);
  end();
  expect(clear).toHaveBeenCalledWith(12);
});

test('after a new login, what was refused is asked for at once, and only once', () => {
  const ask = vi.fn();
  new Retry(ask).failed();
  retryAll();
  // Nothing may be left for the second round, although the mock reports no outcome of the first.
  retryAll();
  expect(ask).toHaveBeenCalledOnce();
});

test('the network is reported once for each change, though page and shell both tell it', () => {
  const online = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(true);
  const seen: boolean[] = [];
  const end = watchNetwork((isOnline) => seen.push(isOnline));
  online.mockReturnValue(false);
  window.dispatchEvent(new Event('offline'));
  // The state is already known as offline from the window's event, so this one changes nothing.
  document.dispatchEvent(new Event('offline'));
  online.mockReturnValue(true);
  window.dispatchEvent(new Event('online'));
  end();
  online.mockReturnValue(false);
  // The state really differs now, so only the ended watch keeps a third entry out.
  window.dispatchEvent(new Event('offline'));
  expect(seen).toEqual([false, true]);
});

test('the compass counts clockwise from north', () => {
  const headings: number[] = [];
  const end = watchHeading(
    (heading) => headings.push(heading),
    () => {},
  );
  window.dispatchEvent(new DeviceOrientationEvent('deviceorientationabsolute', { alpha: 90 }));
  // Comes within the 250 ms interval after the first reading and is dropped; it would have given
  // 280. The first gives 360 - 90 = 270, as alpha grows counterclockwise.
  window.dispatchEvent(new DeviceOrientationEvent('deviceorientationabsolute', { alpha: 80 }));
  end();
  expect(headings).toEqual([270]);
});
