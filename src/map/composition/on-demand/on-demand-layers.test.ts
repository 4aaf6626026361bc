/*
 * Runs `GetOnDemandLayer` through a real `Connection` to a test service that is opened once for
 * all tests here. `beforeEach` empties what the client remembers, but does not open the service
 * anew, so files and layers put there by one test can still be there in the next. Many checks
 * count the requests that the service has seen, to show what was answered from memory. The last
 * two tests cover layer names and the search for styles with the same set-up.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../../dev/service/test-world.ts';
import { Connection } from '../../../foundation/connection/remote-connection.ts';
import { responseCache } from '../../../foundation/connection/response-cache.ts';
import { publish } from '../../../foundation/names/names.ts';
import { ApplicationObjects } from '../../../foundation/registries/application-objects.ts';
import { Connections } from '../../../foundation/registries/connections.ts';
import { Resources } from '../../../foundation/registries/resources.ts';
import { getXmlDom } from '../../../foundation/util/xml.ts';
import '../../names.ts';
import { findStyle } from '../../../styles/layers/style-search.ts';
import { layerNameEquals } from '../layer-tools.ts';
import { GetOnDemandLayer } from './on-demand-layers.ts';
import { templatesRead } from './on-demand-templates.ts';

/**
 * The known folders that aliases such as `$(USER)` stand for: `$(USER)/Trees` becomes
 * `Wrenford.ida/Trees`.
 */
const FOLDERS = {
  USER: 'Wrenford.ida',
  PRODUCTION: 'Wrenford.Public',
  APPLICATION: 'App.Vantu',
  MAP_FOLDER: 'Wrenford.ida',
};

/**
 * No layer is ever found on this map, so each call has to make its own reference. What survives
 * between calls lies in `Resources` and in the templates that were read.
 */
const map: any = {
  getRootElement: () => ({ id: 'onDemandMap' }),
  getByKey: vi.fn(() => null),
};

let world: TestWorld;

beforeAll(async () => {
  world = await openWorld();
  // The connection wants the bare address of the page, so the query is cut off.
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, undefined, reject));
  Connections.MX = connection;
});

afterAll(() => {
  delete Connections.MX;
});

// Cached responses, loaded resources and templates would each spare a later test its requests and
// spoil the counts, so all three are dropped before the map gets its registry and default
// configuration.
beforeEach(() => {
  responseCache.clearAll();
  for (const key of Object.keys(Resources)) delete Resources[key];
  publish('Qel.Util.OnDemandLayers', undefined);
  ApplicationObjects.addMap('onDemandMap');
  const registry = ApplicationObjects.onDemandMap;
  registry.addObject('connectionID', 'MX');
  registry.addObject('KNOWNFOLDERLOCATIONS', { ...FOLDERS });
  configure('$(APPLICATION)/OnDemandLayers.xml');
});

/**
 * Replaces the settings of the map. The order of the paths matters, since the first file to define
 * a template wins; without arguments there are no configuration files at all.
 */
function configure(...paths: string[]): void {
  const configs = paths.map((path) => `<OnDemandLayerConfig>${path}</OnDemandLayerConfig>`).join('');
  const xml = `<AppSettings><OnDemandLayerConfigs>${configs}</OnDemandLayerConfigs></AppSettings>`;
  ApplicationObjects.onDemandMap.addObject('appSettings', getXmlDom(xml).documentElement);
}

const putFile = (file: string, data: string) => world.ask('PutFile.aspx', { file, data });

/** Gives what the success callback got, or the message of the other. */
const ask = (name: string, template: string, ...options: unknown[]): Promise<any> =>
  new Promise((resolve) =>
    GetOnDemandLayer(name, template, map, ...options, (...found: unknown[]) => resolve(found), resolve),
  );

/**
 * The service's list goes on growing, so a test takes the length before and after and compares the
 * difference.
 */
const requestsTo = async (page: string): Promise<any[]> =>
  (await world.state()).requests.filter((request: any) => request.page.toLowerCase().endsWith(page));

// The title holds quotes, angle brackets and `$&`, which would come back changed if it were put
// into the definition unescaped or as a plain replacement pattern.
test('a layer is made from its template once, and from then on it is there', async () => {
  const [reference, template, isNew] = await ask('$(USER)/Trees', 'Notes', 'Trees & "$&" <old>');
  expect([reference.title, template.Name, isNew]).toEqual(['Trees & "$&" <old>', 'Notes', true]);
  expect(reference.getResource().hasField('NOTETYPE')).toBe(true);
  expect(reference.getResource().useStagingFolder).toBe(true);

  // The second call finds the metadata on the resource and the templates still valid for the same
  // folder, so it sends nothing. `isNew` is undefined here, not false, because an existing layer
  // is reported without that argument.
  const before = (await world.state()).requests.length;
  const [again, , isNewAgain] = await ask('$(USER)/Trees', 'Notes', undefined, false);
  expect([again.title, isNewAgain]).toEqual(['Trees & "$&" <old>', undefined]);
  expect((await world.state()).requests.length).toBe(before);

  // With its resource gone, the layer is loaded from the service again. The staging flag was set
  // on the old resource object only, so the new one does not have it.
  delete Resources['WRENFORD.IDA/TREES_MX'];
  const [known, , isNewNow] = await ask('$(USER)/Trees', 'Notes');
  expect([isNewNow, known.getResource().useStagingFolder]).toEqual([undefined, false]);
});

test('several layers asked for at once read the configuration once; the first file wins', async () => {
  await putFile(
    'Wrenford.Public/OnDemand.xml',
    '<Templates><OnDemandLayer><Name> Notes </Name><Definition>none.xml</Definition></OnDemandLayer></Templates>',
  );
  // `Notes` is in the first two files, and the first one points to a definition that does not
  // exist, so the failure below proves which of them was used. `Sites` comes from the second file,
  // and the missing third does no harm.
  configure('$(PRODUCTION)/OnDemand.xml', '$(APPLICATION)/OnDemandLayers.xml', 'missing.xml');
  const before = (await requestsTo('getfile.aspx')).length;
  const [failure, [sites]] = await Promise.all([
    ask('$(USER)/Other', 'Notes'),
    ask('$(USER)/Sites', 'Sites'),
  ]);
  expect(failure).toMatch(/^Error creating layer "Wrenford.ida\/Other"\.File not found/);
  expect(sites.getResource().isReady()).toBe(true);
  expect(templatesRead()).toMatchObject({
    MapFolder: 'WRENFORD.IDA',
    Sites: { ResourceName: 'Wrenford.ida/Sites' },
  });
  // Three files of configuration, and the definition of the one layer that isn't there.
  expect((await requestsTo('getfile.aspx')).length - before).toBe(4);
});

test('a configuration of which a weak line has cut off a part is read again for the next layer', async () => {
  await putFile(
    'Wrenford.Public/More.xml',
    '<Templates><OnDemandLayer><Name>More</Name><Definition>none.xml</Definition></OnDemandLayer></Templates>',
  );
  configure('$(APPLICATION)/OnDemandLayers.xml', '$(PRODUCTION)/More.xml');
  // Only one call fails; the calls after it go to the service again, which lets the second `ask`
  // find the template.
  vi.spyOn(Connections.MX, 'getFile').mockImplementationOnce((_last: unknown, _take: unknown, fail: any) =>
    fail(new Error('offline')),
  );
  expect(await ask('$(USER)/More', 'More')).toBe("There is no available template called 'More'");
  // By now there is one, whose own file is missing.
  expect(await ask('$(USER)/More', 'More')).toMatch(/^Error creating layer/);
});

// Goes through the ways to fail, each beside a case that still succeeds because the layer itself
// exists.
test('who asks is told what is missing', async () => {
  const noTemplate = "There is no available template called 'None'";
  expect(await ask('', 'Notes')).toBe('Missing required parameters');
  expect(await ask('$(USER)/Nothing', 'None')).toBe(noTemplate);
  // The layer is there, but overwriting it takes a template, so this fails where the next call,
  // without the flag, succeeds with an undefined template.
  expect(await ask('$(USER)/Notes', 'None', true)).toBe(noTemplate);
  const [notes, template] = await ask('$(USER)/Notes', 'None');
  expect([notes.resourceName, template]).toEqual(['Wrenford.ida/Notes', undefined]);

  // `templatesRead` gives the very object that `GetOnDemandLayer` works with, so a template added
  // here is used by the next call for the same folder.
  templatesRead()!.Bad = { Name: 'Bad', Class: 'Worker' };
  expect(await ask('$(USER)/Nothing', 'Bad')).toBe("Template 'Bad' has invalid class name 'Worker'.");

  // The message follows the full stop directly, so the space in the expected text is the one that
  // the service's message begins with.
  await world.control({ fail: { page: 'layercreate', message: ' The disk is full' } });
  expect(await ask('$(USER)/Nothing', 'Notes')).toBe(
    'Error creating layer "Wrenford.ida/Nothing". The disk is full',
  );

  // Forgetting the templates forces a new read, which now finds no files. Only a layer that exists
  // and is not to be overwritten can still be had.
  publish('Qel.Util.OnDemandLayers', undefined);
  configure();
  const noFiles = 'No On-Demand Layer configuration files can be found.';
  expect(await ask('$(USER)/Nothing', 'Notes')).toBe(noFiles);
  expect(await ask('$(USER)/Notes', 'Notes', true)).toBe(noFiles);
  expect((await ask('$(USER)/Notes', 'Notes'))[0].resourceName).toBe('Wrenford.ida/Notes');
});

// Neither case nor the choice between full stop and slash tells two names apart.
test.each([
  ['Acct.Folder.Layer', 'acct/folder/layer', true],
  ['Acct/Layer', 'Acct/Layers', false],
  ['', '', false],
])('%j and %j name one layer: %j', (one, other, same) => {
  expect(layerNameEquals(one, other)).toBe(same);
});

// Without `Styles` in the settings nothing is found. With them, the first path leads to
// `Wrenford.ida/Value.sld.xml`, which gives no hit, and the second fills in the folder and name of
// the layer.
test('a style is found along the templates of the settings', async () => {
  const registry = ApplicationObjects.onDemandMap;
  const find = (): Promise<unknown[]> =>
    new Promise((resolve) => {
      findStyle('Wrenford.Public.Property/Parcels', 'Value.sld.xml', Connections.MX, registry, (...found) =>
        resolve(found),
      );
    });
  expect(await find()).toEqual([]);
  const paths = ['$(USER)/$(FILE_NAME)', '$(LAYER_FOLDER)/Styles/$(LAYER_NAME)/$(FILE_NAME)'];
  const styles = paths.map((path) => `<Style>${path}</Style>`).join('');
  const settings = getXmlDom(`<AppSettings><Styles>${styles}</Styles></AppSettings>`).documentElement;
  registry.addObject('appSettings', settings);
  expect(await find()).toEqual(['Wrenford.Public.Property/Styles/Parcels/Value.sld.xml', 1]);
});
