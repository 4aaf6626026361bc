/*
 * Exercises the dispatcher from a loaded map composition to the command that a typed text ends in.
 * A helper registers the objects a dispatcher looks up and puts a getFile function in place of the
 * connection, so each test decides when a file comes or fails. The address command is spied on,
 * which shows what would be searched without running it. The tests share the global registries,
 * and the second one needs the map "m" that the first has added.
 */
import { expect, test, vi } from 'vitest';
import { QelEvent } from '../foundation/events/event.ts';
import { ApplicationObjects } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { getXmlDom } from '../foundation/util/xml.ts';
import { addressLocate } from './commands/address-locate.ts';
import { Locate } from './dispatcher.ts';

type Take = (answer: unknown) => void;

/** A dispatcher whose search files are read like this. */
function dispatcherReading(
  mapName: string,
  settings: string,
  getFile: (params: { file: string }, take: Take, fail: Take) => void,
) {
  const mapCompositionLoaded = new QelEvent<boolean>();
  ApplicationObjects.addMap(mapName);
  // The dispatcher looks these up by name. They have to be registered before it is made, because
  // its constructor subscribes to mapCompositionLoaded at once.
  const objects = {
    mapViewComponent: { mapCompositionLoaded },
    appSettings: getXmlDom(`<Settings>${settings}</Settings>`).documentElement,
    connectionID: 'MX',
  };
  for (const [name, object] of Object.entries(objects))
    ApplicationObjects[mapName].addObject(name, object as never);
  Connections.MX = { getFile } as any;
  return { dispatcher: new Locate({ mapName }), loadComposition: () => mapCompositionLoaded._notify(true) };
}

test('searches stay when another composition is loaded without a line, and go when their file is gone', async () => {
  const files: Record<string, string | Error> = {
    'A.xml': '<S><Search Keyword="apn"/></S>',
    'B.xml': '<S><Search Keyword="owner"/></S>',
  };
  const { dispatcher, loadComposition } = dispatcherReading(
    'm',
    '<Locate>A.xml</Locate><Locate>B.xml</Locate>',
    ({ file }, take, fail) => {
      const answer = files[file];
      if (answer instanceof Error) fail(answer);
      else take(answer);
    },
  );
  const loaded = vi.fn();
  dispatcher.addCallback('locatesLoaded', loaded);
  // The count is the total over the whole test, since the same listener hears each load.
  const keywordsOfLoad = async (count: number) => {
    loadComposition();
    await vi.waitFor(() => expect(loaded).toHaveBeenCalledTimes(count));
    return Object.keys(dispatcher.getlocates());
  };
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The load marks itself as built before it notifies, so a listener that throws must not leave
  // later searches waiting.
  const failing = dispatcher.addCallback('locatesLoaded', () => {
    throw new Error('broken listener');
  });
  expect(await keywordsOfLoad(1)).toEqual(['apn', 'owner']);
  const search = vi.spyOn(addressLocate, 'exec').mockImplementation(() => {});
  dispatcher.locate('12 Oak');
  expect(search.mock.lastCall?.[0]).toMatchObject({ isIncomplete: false });
  vi.restoreAllMocks();
  dispatcher.removeCallback(failing);
  // The two failures end differently: "offline" may pass, so the earlier text of A.xml stays in
  // use, while the 404 is a refusal that replaces B.xml with nothing. Only "apn" is left.
  files['A.xml'] = new Error('offline');
  files['B.xml'] = new Error('404 Not Found');
  expect(await keywordsOfLoad(2)).toEqual(['apn']);
});

test('a search whose command can not be made says so', async () => {
  const dispatcher = new Locate({ mapName: 'm' });
  // The entry has no service, so "gone:1" goes through its command node, with "1" as the input. No
  // load has started, so nothing is waited for.
  const node = getXmlDom('<Command><Class>Qel.Cookbook.Gone</Class></Command>').documentElement;
  Object.assign(dispatcher.getlocates(), { gone: { commandNode: node } });
  dispatcher.locate('gone:1');
  expect(document.querySelector('.toasts')?.textContent).toContain('This search is not available');
});

test('a search waits for its files, asks again for one that has failed, and gives way to a newer question', async () => {
  const asked: { take: Take; fail: Take }[] = [];
  const { dispatcher, loadComposition } = dispatcherReading(
    'slow',
    '<Locate>A.xml</Locate>',
    (_file, take, fail) => asked.push({ take, fail }),
  );
  const search = vi.spyOn(addressLocate, 'exec').mockImplementation(() => {});
  const signs: string[] = [];
  for (const name of ['locateStarted', 'locateCancelled'] as const)
    dispatcher.addCallback(name, () => signs.push(name));
  loadComposition();
  dispatcher.locate('12 Oak');
  dispatcher.locate('14 Oak');
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  // Ends the first load without a file. Only the newest question then asks again, which makes two
  // requests and not three.
  asked[0].fail(new Error('offline'));
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  expect(search).not.toHaveBeenCalled();
  asked[1].take('<S><Search type="locate"><Parcels><GetByKey KeyName="APN"/></Parcels></Search></S>');
  await vi.waitFor(() => expect(search).toHaveBeenCalled());
  const parcels = expect.objectContaining({ keyname: 'APN' });
  expect(search.mock.calls.map(([request]) => request)).toEqual([
    expect.objectContaining({ userInput: '14 Oak', service: { parcels }, isIncomplete: false }),
  ]);
  // Both questions announce that they wait, but the outdated "12 Oak" returns before it would
  // cancel or search.
  expect(signs).toEqual(['locateStarted', 'locateStarted', 'locateCancelled']);
  vi.restoreAllMocks();
});
