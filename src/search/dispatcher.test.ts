import { expect, test, vi } from 'vitest';
import { QelEvent } from '../foundation/events/event.ts';
import { ApplicationObjects } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { getXmlDom } from '../foundation/util/xml.ts';
import { addressLocate } from './commands/address-locate.ts';
import { Locate } from './dispatcher.ts';

test('searches stay when another composition is loaded without a line, and go when their file is gone', async () => {
  const mapCompositionLoaded = new QelEvent<boolean>();
  ApplicationObjects.addMap('m');
  const objects = {
    mapViewComponent: { mapCompositionLoaded },
    appSettings: getXmlDom('<Settings><Locate>A.xml</Locate><Locate>B.xml</Locate></Settings>')
      .documentElement,
    connectionID: 'MX',
  };
  for (const [name, object] of Object.entries(objects)) ApplicationObjects.m.addObject(name, object as never);
  const files: Record<string, string | Error> = {
    'A.xml': '<S><Search Keyword="apn"/></S>',
    'B.xml': '<S><Search Keyword="owner"/></S>',
  };
  Connections.MX = {
    getFile({ file }: { file: string }, take: (text: unknown) => void, fail: typeof take) {
      const answer = files[file];
      if (answer instanceof Error) fail(answer);
      else take(answer);
    },
  } as any;
  const dispatcher = new Locate({ mapName: 'm' });
  const loaded = vi.fn();
  dispatcher.addCallback('locatesLoaded', loaded);
  const keywordsOfLoad = async (count: number) => {
    mapCompositionLoaded._notify(true);
    await vi.waitFor(() => expect(loaded).toHaveBeenCalledTimes(count));
    return Object.keys(dispatcher.getlocates());
  };
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const failing = dispatcher.addCallback('locatesLoaded', () => {
    throw new Error('broken listener');
  });
  expect(await keywordsOfLoad(1)).toEqual(['apn', 'owner']);
  const search = vi.spyOn(addressLocate, 'exec').mockImplementation(() => {});
  dispatcher.locate('12 Oak');
  expect(search.mock.lastCall?.[0]).toMatchObject({ isIncomplete: false });
  vi.restoreAllMocks();
  dispatcher.removeCallback(failing);
  files['A.xml'] = new Error('offline');
  files['B.xml'] = new Error('404 Not Found');
  expect(await keywordsOfLoad(2)).toEqual(['apn']);
});

test('a search whose command can not be made says so', async () => {
  const dispatcher = new Locate({ mapName: 'm' });
  const node = getXmlDom('<Command><Class>Qel.Cookbook.Gone</Class></Command>').documentElement;
  Object.assign(dispatcher.getlocates(), { gone: { commandNode: node } });
  dispatcher.locate('gone:1');
  expect(document.querySelector('.toasts')?.textContent).toContain('This search is not available');
});
