import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';

/**
 * The way that everybody takes, from the first letter of an address to a photo on the data service: in the whole app, on a phone
 * that loses its line on the way and is put away in between.
 */
let world: TestWorld;

beforeAll(async () => {
  indexedDB.deleteDatabase('phone-files');
  world = await openWorld();
});
afterAll(() => closeApp());

const closeApp = () => document.querySelector('iframe')?.remove();

type Page = Window & typeof globalThis;

/** The app in a page of its own, as a phone's shell opens it. */
async function openApp({ isOnline }: { isOnline: boolean }): Promise<Page> {
  closeApp();
  const [address] = world.address('').split('?');
  const frame = document.createElement('iframe');
  frame.style.cssText = 'width:390px;height:844px;border:0';
  frame.srcdoc = `<div id="root"><div class="splash"></div></div><script type="module">
    // The test server has the modules load each other through this.
    window.__vitest_browser_runner__ = { wrapDynamicImport: (load) => load() };
    Object.defineProperty(navigator, 'onLine', { get: () => window.isOnline ?? ${isOnline} });
    import '/dev/phone/phone.ts';
    import { settings } from '/src/start/settings.ts';
    Object.assign(settings, {
      serviceAddress: '${address}',
      loginAddress: '${address}login.aspx?',
      loginReturnAddress: '${address}login-successful.html',
      cacheDomainName: '${address}UserData/',
    });
    import('/src/start/main.ts');
  </script>`;
  document.body.append(frame);
  return frame.contentWindow as Page;
}

const isReady = (page: Page) =>
  vi.waitFor(() => expect(page.document.documentElement.dataset.ready).toBe('true'), PATIENCE);

/** Taps the button as soon as it can be seen. */
async function tap(document: Document, label: string): Promise<void> {
  const button = await vi.waitFor(() => {
    const found = [...document.querySelectorAll<HTMLElement>('button:enabled')].find(
      (each) => each.textContent?.trim() === label && each.checkVisibility(),
    );
    expect(found, label).toBeTruthy();
    return found!;
  });
  button.click();
}

async function type(page: Page, selector: string, text: string): Promise<void> {
  const box = await vi.waitUntil(() => page.document.querySelector<HTMLInputElement>(selector));
  box.focus();
  box.value = text;
  box.dispatchEvent(new page.InputEvent('input', { bubbles: true }));
}

/** The line between the phone and the service, which the phone hears of as well. */
async function setLine(page: Page, isOnline: boolean): Promise<void> {
  await world.control({ offline: !isOnline });
  (page as any).isOnline = isOnline;
  page.dispatchEvent(new Event(isOnline ? 'online' : 'offline'));
}

/** The photos that the stand-in phone has kept. */
async function photosOnPhone(): Promise<Blob[]> {
  const answerOf = <Result>(request: IDBRequest<Result>) =>
    new Promise<Result>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = reject;
    });
  const database = await answerOf(indexedDB.open('phone-files'));
  const files: Blob[] = await answerOf(database.transaction('files').objectStore('files').getAll());
  database.close();
  return files.filter((file) => file.type === 'image/jpeg');
}

const bytesOf = async (content: Blob | Response) => new Uint8Array(await content.arrayBuffer());

/** Milliseconds. The app starts twice, and a test server hands it out in a thousand files. */
const PATIENCE = 240_000;

test(
  'a photo note that is finished without a network is on the service once, byte for byte',
  async () => {
    const page = await openApp({ isOnline: true });
    const login = await vi.waitUntil(() =>
      page.document.querySelector('iframe')?.contentDocument?.querySelector('button'),
    );
    login.click();
    await isReady(page);
    await vi.waitFor(
      () => expect(page.document.body.textContent).toContain('Ready for work offline'),
      PATIENCE,
    );

    await type(page, '#search-bar-input', '147 Hazel S');
    const suggestion = await vi.waitUntil(() =>
      [...page.document.querySelectorAll<HTMLElement>('[role=option], li, button')].find((each) =>
        /^147 hazel street/i.test(each.textContent?.trim() ?? ''),
      ),
    );
    suggestion.click();
    await tap(page.document, 'Photo');
    await tap(page.document, 'Take photo');
    await tap(page.document, 'Take the photo');
    await vi.waitUntil(() => page.document.querySelector('form img'));
    await setLine(page, false);
    await type(page, '#TITLE', 'The fence');
    await tap(page.document, 'Finish');
    await vi.waitFor(() => expect(page.document.body.textContent).toContain('The photo is saved'));

    const next = await openApp({ isOnline: false });
    await isReady(next);
    expect((await world.state()).media).toEqual([]);
    await setLine(next, true);
    const [photo, ...others] = await photosOnPhone();
    expect(others).toEqual([]);
    const question = {
      datasource: 'Wrenford.ida/Notes',
      fields: 'APN,IMAGE_BODY',
      query: "TITLE = 'The fence'",
    };
    const note = await vi.waitUntil(
      async () => (await world.ask('GetQuery.aspx', question)).Response.Results.Data?.Row,
    );
    // A list would be several notes.
    expect(note.APN).toBe('11-114-18');
    const [link, id] = note.IMAGE_BODY.split('?id=');
    expect(await bytesOf(await fetch(world.address(link, { id })))).toEqual(await bytesOf(photo));
  },
  PATIENCE,
);
