/*
 * Starts the whole app again and again against a test service that can be cut off, made to fail or
 * given changed files, and checks what the device supplies by itself. The first start, before the
 * tests, fills the device's tables; each test then builds on what earlier starts have stored and
 * on the connection they left behind, so the order of the tests matters. Most waits poll with a
 * limit, since syncing, sending edits and finding the service again go on after a start has ended.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { tablesAreWhole } from '../../testing/whole-tables.ts';
import { changeAndClose } from '../edits/operation-groups.ts';
import { editQueue } from '../edits/persistence.ts';
import { ListLoader } from '../forms/fields/list-loader.ts';
import type { FieldProps } from '../forms/fields/types.ts';
import { isSwitchedOnline } from '../foundation/connection/connectivity.ts';
import { responseCache } from '../foundation/connection/response-cache.ts';
import { resolveName } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import type { QelMap } from '../map/object/types.ts';
import { LocalCache } from '../offline/replication/local-cache.ts';
import { openDatabase } from '../platform/database/database.ts';
import { Resource } from '../resources/resource.ts';
import { getLdr } from '../styles/style-rules.ts';
import { ShowInSurfaceCommand } from '../surfaces/commands/show-in-surface.ts';
import { AppInstantiator } from './app-instantiator.ts';
import { startApp } from './entry.ts';
import { forgetLastStart, keepLastStart, mayUseLastStart, readLastStart } from './last-start.ts';
// Loaded before the start: in a test it comes in a thousand files.
import './rooms.ts';
import { settings } from './settings.ts';

/** Starts of somebody who has all tables and files on the device: with a slow service, and without any. */
let world: TestWorld;
const NOTES = 'Wrenford.ida/Notes';
const DRAWINGS = 'Wrenford.ida.Drawings/Drawings';

/** As in a page that has just been loaded. */
function startPage(): Promise<void> {
  // This memory outlives a start within one test run. Left filled, it could give answers that
  // ought to come from the device's storage.
  responseCache.clearAll();
  document.body.innerHTML = '<div id="root"><div class="splash">Splash</div></div>';
  // Taken away so that the check after the start proves that this start has set it, not an earlier
  // one.
  delete document.documentElement.dataset.ready;
  return startApp();
}

/**
 * Gives the texts of the marks that were visible at some time during the start, each once, in the
 * order in which they were first seen.
 */
async function start(): Promise<string[]> {
  const marks = new Set<string>();
  const observer = new MutationObserver(() => {
    for (const mark of document.querySelectorAll('.startup-mark:not(.hide)')) marks.add(mark.textContent!);
  });
  // Attributes are watched too, because a mark may appear merely by losing its class "hide",
  // without a change to the tree.
  observer.observe(document.body, { subtree: true, childList: true, attributes: true });
  await startPage();
  observer.disconnect();
  expect(document.documentElement.dataset.ready).toBe('true');
  return [...marks];
}

beforeAll(async () => {
  world = await openWorld();
  const [address] = world.address('').split('?');
  // Must come before the first start, or the app would talk to other addresses than the test
  // service.
  Object.assign(settings, {
    serviceAddress: address,
    dataCentreAddress: address,
    cacheDomainName: `${address}UserData/`,
  });
  await start();
  // The start ends before the tables are full. Without this wait, a start with no network could
  // find records missing.
  await tablesAreWhole();
});

/**
 * The default connection is looked up at each call, so it is the one that stands there after the
 * latest start.
 */
const ask = (page: string, params: object, connection = Connections.MX) =>
  new Promise<any>((resolve, reject) => connection.getJson(page, params, resolve, reject));

test('without a network the app starts with what the device holds, and what is saved then arrives once', async () => {
  // A table that the configuration has got since then is no reason to stand there without all others.
  const database = openDatabase(`FieldPorter_${(Connections.MX as any).userId}`);
  await database.transaction((transaction) =>
    transaction.execute("UPDATE LastSyncIdTable SET isLoaded = 0 WHERE tableName = 'Contacts'"),
  );
  const { longitude: x, latitude: y } = (resolveName('map') as QelMap).getCenter();
  // Walks round a square about the map's centre: (-,-), (+,-), (+,+), (-,+) and again (-,-), each
  // 0.001 degrees away. At i = 4, 4 % 4 is 0, so the last corner equals the first and closes the
  // ring.
  const corners = [-1, 1, 1, -1, -1].map(
    (side, i) => `${x + side / 1000} ${y + (i % 4 < 2 ? -1 : 1) / 1000}`,
  );
  const GEOMETRY = `POLYGON((${corners.join()}))`;
  const values = { GEOMETRY, _SYMBOLOGY: 'BasicSymbolizer=SIZE:4', _SESSIONID: '7', _RECSEQ: '1' };
  await world.control({ change: { resource: DRAWINGS, action: 'Insert', values } });
  // The drawing was put in at the service, so it has to be synced to the device before the network
  // goes. The other way round, the map would have nothing to show.
  await new Promise<void>((resolve) => LocalCache.syncNow(() => resolve()));
  await world.control({ offline: true });
  expect(await start()).toEqual(['Done', 'Offline']);
  expect(isSwitchedOnline()).toBe(false);

  // What the user has drawn before is on the map.
  const map = resolveName('map') as QelMap;
  const { resourceReference } = map.getByKey('resourceName', DRAWINGS)!;
  await vi.waitFor(() => {
    const question = { map, e: { xy: { x: 0, y: 0 }, mapEvent: { location: map.getCenter() } } };
    // A new mock for each try, read right after the search. A try passes only if the search has
    // answered by then with exactly one record; otherwise the wait tries again.
    const found = vi.fn();
    (resourceReference as any).search(question, found);
    expect(found.mock.calls[0][1]).toHaveLength(1);
  }, 40_000);

  // Files, listings and styles are answered by the device. What it doesn't keep is not there, so that others are tried.
  const folder = 'Wrenford.Public.Config';
  expect(await ask('GetFile.aspx', { file: `${folder}/Settings.xml` })).toMatch(/^<\?xml/);
  const listing = await ask('BrowsePath.aspx', { folder_name: folder, search_pattern: 'Settings.xml' });
  // Asked for as Settings.xml, the file is listed in lower case.
  expect(listing.Files.File).toMatchObject({ name: 'settings.xml', path: 'settings.xml' });
  await expect(ask('GetFile.aspx', { file: 'Wrenford.ida.Config/Settings.xml' })).rejects.toMatchObject({
    Response: { Error: { message: 'File not found: Wrenford.ida.Config/Settings.xml' } },
  });
  const style = 'Wrenford.Public.Property/Styles/Parcels/Default.sld.xml';
  const rules = await new Promise<any>((resolve, reject) => getLdr('MX', null, style, resolve, reject));
  expect(rules.Type).toBe('POLYGON');
  // Also where the records are not on the device, what the layer is like is known.
  const parks = { layers: 'Wrenford.Public.Base/Parks' };
  for (const connection of [Connections.MX, Connections.LOCAL]) {
    const { Layers } = await ask('BrowseLayers.aspx', parks, connection as typeof Connections.MX);
    expect(Layers.Layer.Schema.ElementType.AttributeType.length).toBeGreaterThan(0);
  }

  // A card and a form's choices find the records that the device holds, though nobody has named its connection.
  const property = 'Wrenford.Public.Property';
  const parcel = { ResourceName: `${property}/Parcels`, KeyFields: 'APN', KeyValues: '15-130-09' };
  const card = new ShowInSurfaceCommand({ ...parcel, SurfaceName: 'summary', SurfaceType: 'modal' });
  // Listens before the command runs, so that an early end isn't missed.
  const isShown = new Promise((resolve) => card.commandExecuted.addCallback(resolve));
  card.exec();
  expect(await isShown).toMatchObject({ executed: true });
  // The condition 1=1 holds for every record, so the choices aren't narrowed.
  const uses = {
    layer: `${property}/LandUses`,
    query: '1=1',
    labelfieldname: 'NAME',
    valuefieldname: 'NAME',
  };
  const choices = new ListLoader({ name: 'MultiSelect', takesAll: true }, uses as unknown as FieldProps);
  choices.take(uses as unknown as FieldProps);
  await vi.waitFor(() => expect(choices.list.entries.length).toBeGreaterThan(1));

  const notes = Resource.getResource(NOTES, 'MX')!;
  const note = notes.getNewRecord();
  note.val('TITLE', 'Written in a cellar');
  // Waits for the callback of the change. The service is still away then, so the note can be on
  // the device only.
  await new Promise<void>((resolve, reject) =>
    changeAndClose(
      [note],
      () => notes.addRecord(note),
      (failure) => (failure ? reject(failure) : resolve()),
    ),
  );

  await world.control({ offline: false });
  // returnToService listens for this event and looks for the service at once, instead of at its
  // next timed try.
  document.dispatchEvent(new Event('visibilitychange'));
  const query = { datasource: NOTES, query: "TITLE = 'Written in a cellar'" };
  // Asks the service itself, past the app. A note sent twice would give 2 and never pass.
  await vi.waitFor(async () => {
    const { Results } = (await world.ask('GetQuery.aspx', query)).Response;
    expect(Results.totalRecords).toBe('1');
  }, 30_000);
  expect(isSwitchedOnline()).toBe(true);
  const { transactions } = await world.state();
  // One row in all: the note. The drawing inserted through the control of the test world doesn't
  // appear among the transactions.
  expect(transactions.flatMap(({ rows }: any) => rows.map(({ action }: any) => action))).toEqual([
    'Replicate',
  ]);
});

test('the start waits for nothing that the device has; what has changed meanwhile holds from the next one', async () => {
  await tablesAreWhole();
  const user = (Connections.MX as any).userId;
  // Makes a check for waitFor: it throws until the word turns up somewhere in what is kept of the
  // last start, and each throw leads to another try.
  const isKnown = (word: string) => async () => {
    if (!JSON.stringify([...(await readLastStart(user))]).includes(word))
      throw new Error(`No ${word} is kept`);
  };
  await vi.waitFor(isKnown('localCacheTables'), 30_000);
  const file = 'Wrenford.Public.Vantu/AppConfig.json';
  const config = (await world.ask('GetFile.aspx', { file })) as object;
  // From here the service's configuration differs from the kept one, and isNew shows which of the
  // two a start has used.
  await world.ask('PutFile.aspx', { file, data: JSON.stringify({ ...config, isNew: true }) });
  // Nobody asks for an edit version, a file or a layer any more and gets an answer.
  const pages = ['version.aspx', 'browsepath', 'getfile', 'browselayers', 'sync.aspx'];
  // The number of times is far above what a start asks for, so these pages fail until the world is
  // mended. A start that waited for one of them couldn't end with Done alone.
  await world.control({ fail: pages.map((page) => ({ page, status: 500, times: 9999 })) });

  expect(await start()).toEqual(['Done']);
  expect(StoreManager.get('QEL.OVV.VantuConfig')).not.toHaveProperty('isNew');
  const xml = '<Request><Insert resource="Wrenford.ida/Inspections"><Row TITLE="early"/></Insert></Request>';
  editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' });
  await world.control({ mend: true });
  // The event is sent on every try, which may prompt the app repeatedly. The edit must still
  // arrive exactly once.
  await vi.waitFor(async () => {
    document.dispatchEvent(new Event('visibilitychange'));
    const { transactions } = await world.state();
    expect(transactions.filter((sent: any) => sent.xml.includes('early'))).toHaveLength(1);
  }, 30_000);

  await start();
  // The new configuration is kept for later during this start, and only the start after it is
  // checked for isNew.
  await vi.waitFor(isKnown('isNew'), 30_000);
  await start();
  expect(StoreManager.get('QEL.OVV.VantuConfig')).toHaveProperty('isNew');
});

test('a service that goes away during such a start is looked for behind the open map', async () => {
  // Not awaited, so that the service can be cut off in the middle, once the progress display has
  // come to the map.
  const starting = start();
  await vi.waitFor(() =>
    expect(document.querySelector('#progress-tracker')?.textContent).toContain('Loading Map'),
  );
  await world.control({ offline: true });
  expect(await starting).toEqual(['Done']);
  // The start itself ended without the Offline mark; the app notices the loss only afterwards.
  await vi.waitFor(() => expect(isSwitchedOnline()).toBe(false), 30_000);
  await world.control({ offline: false });
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitFor(() => expect(isSwitchedOnline()).toBe(true), 30_000);
});

test('a login that gets no answer leaves such a start to the device, until the service gives one', async () => {
  await world.control({ fail: { page: 'getsik', cut: 'before', times: 99 } });
  await start();
  expect(isSwitchedOnline()).toBe(false);
  await world.control({ mend: true });
  // No event prompts the app here, so its own repeated tries have to find the service.
  await vi.waitFor(() => expect(isSwitchedOnline()).toBe(true), 30_000);
});

test('what the service has said before ends no start, and holds for a few at most without a newer word', async () => {
  const user = (Connections.MX as any).userId;
  const said = await readLastStart(user);
  expect(said.size).toBeGreaterThan(0);
  // Keeps the same keys but answers the service won't give, so that comparing them with the real
  // ones must lead to a restart.
  keepLastStart(user, new Map([...said.keys()].map((key) => [key, { answer: 'Somebody else' }])));
  await vi.waitFor(async () =>
    expect(JSON.stringify([...(await readLastStart(user))])).toContain('Somebody'),
  );
  // Replaced so that the restart is only counted and doesn't run within the test. The start before
  // it isn't awaited, as the test waits for this call instead.
  const restart = vi.spyOn(AppInstantiator, 'restart').mockImplementation(() => {});
  startPage();
  await vi.waitFor(() => expect(restart).toHaveBeenCalledOnce(), 30_000);
  restart.mockRestore();
  expect(await start()).toEqual(['Done']);

  await vi.waitFor(async () => expect((await readLastStart(user)).size).toBe(said.size), 30_000);
  await vi.waitFor(() => expect(mayUseLastStart()).toBe(true));
  // The wait above has already used up one yes. With two more here that makes three, and the next
  // call is refused.
  expect([mayUseLastStart(), mayUseLastStart(), mayUseLastStart()]).toEqual([true, true, false]);
});

test('files that somebody has broken on the service leave everybody with what they held before', async () => {
  const user = (Connections.MX as any).userId;
  const files = {
    'Wrenford.Public.Vantu/MapCompositions/Home.mc.v2.xml': '<Layers><MapView',
    'Wrenford.Public.Vantu/AppConfig.json': '{"menusToLoad": [',
    'App.Vantu.CacheConfig/OVVCacheConfig.xml': '<Layers>',
  };
  for (const [file, data] of Object.entries(files)) await world.ask('PutFile.aspx', { file, data });
  // With the last start forgotten, this one has to ask the service and so meets the broken files
  // at once.
  forgetLastStart(user);
  expect(await start()).toEqual(['Done']);
  // The layer can't come from the cut-off map file, so it shows that an earlier copy was used.
  expect((resolveName('map') as QelMap).getByKey('resourceName', DRAWINGS)).toBeTruthy();
  expect(StoreManager.get('QEL.OVV.VantuConfig.menusToLoad')).not.toHaveLength(0);
  await vi.waitFor(() => {
    expect(document.body.textContent).toContain('Your map can’t be read now.');
    expect(document.body.textContent).toContain('Your app’s set-up can’t be read now.');
  });
});
