/*
 * Loads map compositions into a map that works against a test service, and compares what is shown
 * with what is saved. One connection, registered as `MX`, serves the whole run, while each test
 * gets a fresh map. The helpers build compositions as XML text, `load` puts them on the map, and
 * the result is read back as the ids of the layers shown or as the tags in the saved text. Where
 * these two differ, a layer is kept without being shown, or shown without being saved.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { publish } from '../../foundation/names/names.ts';
import { ApplicationObjects } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { getXmlDom } from '../../foundation/util/xml.ts';
import { loadMapControl, mapControl } from '../../platform/map-control/map-control.ts';
import '../../records/names.ts';
import '../../drawing/names.ts';
import '../../streaming/names.ts';
import '../../styles/names.ts';
import { MapType } from '../facade/map-type.ts';
import { getMap } from '../facade/view.ts';
import { ImageryManager } from '../layers/imagery-manager.ts';
import '../names.ts';
import { zOrder } from '../object/z-order.ts';
import { type ComposedMap, initMapComposition } from './composition.ts';
import { MapViewComponent } from './default-composition.ts';

const HOME = 'Wrenford.Public.Vantu/MapCompositions/Home.mc.v2.xml';

let world: TestWorld;
let map: ComposedMap;

beforeAll(async () => {
  await loadMapControl();
  world = await openWorld();
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, undefined, reject));
  // The connection is registered once it has its session, since a layer whose connection isn't
  // ready is put aside as missing.
  Connections.MX = connection;
});

afterAll(() => {
  delete Connections.MX;
});

beforeEach(() => {
  map = openMap();
});

afterEach(closeMap);

function openMap(): ComposedMap {
  const element = document.createElement('div');
  element.id = 'compositionMap';
  element.style.cssText = 'width: 300px; height: 200px';
  document.body.append(element);
  ApplicationObjects.addMap(element.id);
  const opened = getMap(element, { mapType: MapType.AERIAL, hideOverlays: true });
  initMapComposition(opened);
  // The z-order object is shared by the maps of all tests here, so it starts from 0 again.
  // Otherwise the highest index of an earlier test would carry over.
  zOrder.MaxZIndex = 0;
  return opened as ComposedMap;
}

function closeMap(): void {
  const element = map.getRootElement();
  map.dispose();
  element.remove();
}

const load = (xml: string) =>
  new Promise<void>((resolve, reject) => map.load(xml, resolve, () => reject(new Error('no composition'))));

/** A tile layer on a connection. */
const tiles = (tag: string, attributes = '', source = 'MX') =>
  `<Layer Class='Qel.Layer.TileLayer' Source='${source}' ${attributes}><Tag>${tag}</Tag><LayerResources>` +
  `<Resource Name='Wrenford.Public.Base/Streets'><Tag>${tag}Streets</Tag><Filter>NAME &lt;&gt; 'x'</Filter></Resource>` +
  '</LayerResources></Layer>';

/**
 * Takes the tags directly under a layer, in document order, and so leaves out those of its
 * resources, such as `aStreets`.
 */
const tagsOf = (xml: string) =>
  [...getXmlDom(xml).querySelectorAll('Layer > Tag')].map(({ textContent }) => textContent).join(' ');

/** The settings of all layers: the texts of the innermost elements. */
const settingsIn = (xml: string) =>
  [...getXmlDom(xml).querySelectorAll('Layer *')]
    .filter(({ childElementCount }) => childElementCount === 0)
    .map(({ nodeName, textContent }) => `${nodeName}: ${resolveFolderAliases(textContent, Connections.MX)}`);

/**
 * The order is that of the map's list, not of drawing: a layer that came late stands at the end
 * even when it is drawn between others.
 */
const shownTags = () => map.qelLayers.map(({ id }) => id).join(' ');

test('the sample map is the same after it has been saved and loaded again', async () => {
  const text = await (await fetch(world.address('GetFile.aspx', { file: HOME, output: 'string' }))).text();
  await load(text);
  expect(shownTags()).toBe(tagsOf(text));
  const saved = map.save();
  // Tile sources are saved without their tag.
  const lost = settingsIn(text).filter((setting) => !settingsIn(saved).includes(setting));
  // A setting is lost when its element name and text occur together nowhere in the saved text.
  // Order and number of occurrences don't count.
  expect(lost).toEqual(['Tag: FloodZoneTiles']);
  closeMap();
  map = openMap();
  await load(saved);
  expect(map.save()).toBe(saved);
  expect(shownTags()).toBe(tagsOf(text));
});

test('a layer whose connection is missing keeps its settings and its place, and comes when it is announced', async () => {
  const xml = `<Layers>${tiles('a')}${tiles('late', "GroupName='Own'", 'LATER')}${tiles('b')}</Layers>`;
  await load(xml);
  expect(shownTags()).toBe('a b');
  const saved = map.save();
  expect(tagsOf(saved)).toBe('a late b');
  expect(saved).toContain(new XMLSerializer().serializeToString(getXmlDom(xml).querySelectorAll('Layer')[1]));
  closeMap();
  map = openMap();
  await load(saved);
  expect(map.save()).toBe(saved);

  Connections.connectionAdded!._notify('OTHER');
  expect(map.layersNotLoaded).toHaveLength(1);
  // Setting the entry is announcement enough, and the layer has to be made during it, because the
  // connection is gone again after the next line.
  Connections.LATER = Connections.MX;
  delete Connections.LATER;
  expect([shownTags(), map.layersNotLoaded]).toEqual(['a b late', []]);
  const [reference] = map.qelLayers[2].getResourceReferences();
  expect([map.qelLayers[2].groupName, reference.filter]).toEqual(['Own', "NAME <> 'x'"]);
  // If `a` has the index 1 and `b` 2, the late layer takes 2, one above the highest layer below
  // it, and `b` moves to 3.
  expect(tagsOf(map.save())).toBe('a late b');
});

test('layers that come late take their places, in whatever order they come', async () => {
  const late = (tag: string, source: string) => tiles(tag, '', source);
  const layers = [
    late('1', 'FIRST'),
    late('2', 'SECOND'),
    tiles('3'),
    late('4', 'FIRST'),
    late('5', 'SECOND'),
  ];
  await load(`<Layers>${layers.join('')}${tiles('fixed', "ZIndex='2'", 'FIRST')}${tiles('6')}</Layers>`);
  // `SECOND` comes first, so 2 and 5 arrive before 1 and 4. A layer that leaves the list of
  // missing ones enters the `below` lists of those that follow it there: 4 starts with 3 below it,
  // has 2 and 3 once 2 has come, and 1, 2 and 3 when its own turn comes. So the saved order is the
  // same before each announcement.
  for (const id of ['SECOND', 'FIRST']) {
    expect(tagsOf(map.save())).toBe('1 2 3 4 5 fixed 6');
    Connections[id] = Connections.MX;
    delete Connections[id];
  }
  const moving = map.qelLayers.filter(({ id }) => id !== 'fixed').sort((a, b) => a.zIndex! - b.zIndex!);
  expect(moving.map(({ id }) => id).join(' ')).toBe('1 2 3 4 5 6');
});

test('a connection without a session holds up nothing but its own layers', async () => {
  const idle = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'IDLE' });
  // Registered before `init`, the connection exists but isn't ready, which holds its layer back
  // just as an absent one does.
  Connections.IDLE = idle;
  await load(`<Layers>${tiles('a')}${tiles('idle', '', 'IDLE')}${tiles('b')}</Layers>`);
  expect([shownTags(), tagsOf(map.save())]).toEqual(['a b', 'a idle b']);
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  await new Promise<void>((resolve, reject) => idle.init(key, resolve, undefined, reject));
  delete Connections.IDLE;
  expect([shownTags(), tagsOf(map.save())]).toEqual(['a b idle', 'a idle b']);
});

test('layers are written from the lowest to the highest, and those with a fixed place last', async () => {
  await load(`<Layers>${tiles('a')}${tiles('fixed', "ZIndex='1'")}${tiles('c')}${tiles('hidden')}</Layers>`);
  const [a, , c, hidden] = map.qelLayers;
  hidden.isSerialized = false;
  a.zIndex = 3;
  c.zIndex = 2;
  // The fixed layer goes last in spite of its index 1. The others follow their indexes, so `c`
  // with 2 precedes `a` with 3.
  expect(tagsOf(map.save())).toBe('c a fixed');
});

test('what no layer can be made of does not hold up the others, and is saved as it was, in its place', async () => {
  // None of these names gives a layer class: some lead nowhere, others to something that exists
  // but isn't a layer. The `Layer` inside `Own` must not be listed by itself, since it is saved
  // with the element around it.
  const strange = ['Qel.Nothing', 'Worker', 'Qel.Util.getGuid', 'Qel.Layer.ResourceReference', '']
    .map((name, index) => `<Layer Class="${name}"><Tag>${index}</Tag><Own a="1"><Layer/></Own></Layer>`)
    .join('');
  // The class is known, but without a resource or a source of tiles no layer is made. It has no
  // tag, so the comparison of the text has to show that it is kept.
  const empty = '<Layer Class="Qel.Layer.TileLayer" Source="MX"/>';
  const setting = '<AppSettings><Layer>x</Layer></AppSettings>';
  const shared = tiles('a').replace('<Filter>', '<SharePropsWith>LateStreets,gone</SharePropsWith><Filter>');
  await load(
    `<Layers>${setting}${shared}${strange}${empty}${tiles('late', '', 'LATER')}${tiles('b')}</Layers>`,
  );
  expect(shownTags()).toBe('a b');
  const saved = map.save();
  expect(tagsOf(saved)).toBe('a 0 1 2 3 4 late b');
  expect(saved).toContain(strange + empty);
  // Two pieces mean one occurrence: the layer inside the settings isn't saved a second time as a
  // missing one.
  expect(saved.split(setting)).toHaveLength(2);
  expect(saved).toContain('<SharePropsWith>LateStreets</SharePropsWith>');
  closeMap();
  map = openMap();
  await load(saved);
  expect(map.save()).toBe(saved);
  // The layers that aren't on the map had `a` below them. With it gone they count as index 0, and
  // so still precede `b`, in their old order.
  map.removeEntity('a');
  expect(tagsOf(map.save())).toBe('0 1 2 3 4 late b');
});

test('tiles from outside need no connection', async () => {
  const source = `<TileSource Class='Qel.Layer.XyzTileSource'><UriFormat>/none/{z}/{x}/{y}</UriFormat></TileSource>`;
  await load(
    `<Layers><Layer Class='Qel.Layer.TileLayer'><Tag>a</Tag><TileSources>${source}</TileSources></Layer></Layers>`,
  );
  expect(shownTags()).toBe('a');
});

test('the base map and its labels are there when the map is loaded', async () => {
  const imagery = new ImageryManager({ mapObj: map, minMercatorZoom: 20 });
  ApplicationObjects.compositionMap.addObject('imageryManager', imagery as any);
  const view = '<MapView Latitude="38.5" Longitude="-98.25" Scale="3557" Type="road" Labels="visible"/>';
  await load(`<Layers>${view}${tiles('a')}</Layers>`);
  expect([map.getMapTypeId(), imagery.getMapType()]).toEqual([mapControl().MapTypeId.road, MapType.ROAD]);
  expect(map.save(true)).toContain(view);
  expect([shownTags(), tagsOf(map.save())]).toEqual(['RoadsLayer AerialLayer HybridLayer a', 'a']);

  // Here the control's own map is blank, and its labels are still those of the roads.
  map.setView({ zoom: 20 });
  imagery.setMapType(MapType.AERIAL);
  await load(map.save(true));
  expect(imagery.getMapType()).toBe(MapType.AERIAL);
});

describe('the view', () => {
  const view = (attributes: string) =>
    `<Layers><MapView Latitude="38.5" Longitude="-98.25" ${attributes}/></Layers>`;

  test('is shown on the blank map, whose imagery comes when the layers are there', async () => {
    // Collects the loading flag at three moments: before the load, while the imagery is set up,
    // and when the loaded event comes. The imagery has to be set up while the flag still stands.
    const loading: unknown[] = [map.mapCompositionLoading];
    const noteState = () => loading.push(map.mapCompositionLoading);
    const imagery = { setupImagery: vi.fn(noteState), getMapType: () => MapType.HYBRID };
    ApplicationObjects.compositionMap.addObject('imageryManager', imagery as any);
    map.mapCompositionLoaded.addCallback(noteState);
    await load(view('Scale="4513" Type="road" Labels="hidden"'));
    expect(loading).toEqual([undefined, true, false]);
    const { MapTypeId, LabelOverlay } = mapControl();
    expect([map.getZoom(), map.getMapTypeId(), map.getLabelOverlay()]).toEqual([
      17,
      MapTypeId.mercator,
      LabelOverlay.hidden,
    ]);
    expect(imagery.setupImagery).toHaveBeenCalledExactlyOnceWith(MapTypeId.road);
    // The scale 4513 was shown as zoom 17, and saving writes the scale of that zoom, 3557.
    expect(map.save()).toBe(view('Scale="3557" Type="road" Labels="hidden"'));

    // Plain saving writes the home view, which moving the map doesn't change; `save(true)` writes
    // the current one. One zoom level more halves the scale, from 3557 to 1779, and the type comes
    // from the imagery manager, whose HYBRID is written as aerial.
    map.setView({ zoom: 18 });
    expect(map.save()).toContain('Scale="3557" Type="road"');
    expect(map.save(true)).toContain('Scale="1779" Type="aerial"');
  });

  // `toString` is a name that plain objects inherit, so a bare lookup in a table of types would
  // find something under it.
  test.each([
    ['an unknown map type is the aerial one', 'Scale="3557" Type="toString"', 'Scale="3557" Type="aerial"'],
    ['unknown labels are left as they are', 'Scale="3557" Labels="none"', 'Scale="3557" Type="aerial"'],
    ['without a scale there is no view', 'Type="road"', null],
  ])('%s', async (_case, written, saved) => {
    await load(view(written));
    expect(map.homeView ? map.save() : null).toBe(saved && view(saved));
  });

  test('a map control that never reports the labels is not waited for', async () => {
    vi.useFakeTimers();
    map.getLabelOverlay = () => 'unknown';
    const loaded = vi.fn();
    map.load(view('Scale="3557" Labels="visible"'), loaded);
    vi.advanceTimersByTime(4000);
    expect(loaded).not.toHaveBeenCalled();
    vi.advanceTimersByTime(2000);
    vi.useRealTimers();
    expect(loaded).toHaveBeenCalledOnce();
  });
});

test('application settings are found by their path and saved as they are', async () => {
  const settings =
    '<AppSettings><Styles mode="own"><Style>first</Style><Group><Style>second</Style></Group></Styles></AppSettings>';
  await load(`<Layers>${settings}</Layers>`);
  const found = (path: string) => map.getAppSetting(path);
  expect(found('Styles/Style/text()')).toBe('first');
  // `Style[1]` is the one inside `Group`, because a step looks among all descendants. In the next
  // path the unreadable index counts as 0.
  expect(found('Styles/Style[1]/text()')).toBe('second');
  expect(found('Styles/Style[x]/text()')).toBe('first');
  expect(found('Styles/@mode')).toBe('own');
  // In turn: a last step that is neither `text()` nor an attribute, an index past the end, a step
  // without a name, an attribute that isn't set, and the empty path.
  for (const nothing of ['Styles/Style', 'Styles/Style[2]/text()', '[1]/text()', 'Styles/@none', '']) {
    expect(found(nothing)).toBeNull();
  }
  expect(ApplicationObjects.compositionMap.getObjectByName('appsettings' as string)).toBe(map.appSettings);
  expect(map.save()).toContain(settings);
});

describe('the default composition', () => {
  const FOLDERS = {
    USER: '$(ACCOUNT_NAME).$(LOGIN_NAME).Vantu',
    PRODUCTION: '$(ACCOUNT_NAME).Public.Vantu',
    APPLICATION: 'App.Vantu',
  };

  beforeEach(() => {
    const applicationObjects = ApplicationObjects.compositionMap;
    applicationObjects.addObject('connectionID', 'MX');
    publish('Qel.CommandContext', { applicationObjects });
  });

  afterEach(() => publish('Qel.CommandContext', undefined));

  const put = (folder: string, name: string, data: string) =>
    world.ask('PutFile.aspx', { file: `${folder}/MapCompositions/${name}.xml`, data });

  /** Loads and gives the outcome. */
  function show(name: string, defaultFolder = FOLDERS.PRODUCTION): Promise<[boolean, MapViewComponent]> {
    const loader = new MapViewComponent(map, Connections.MX, defaultFolder, name, null, null, FOLDERS);
    return new Promise((resolve) => {
      loader.mapCompositionLoaded.addCallback((isLoaded) => resolve([isLoaded, loader]));
      loader.init();
    });
  }

  test("is the user's own before the account's, and takes the place of all but persistent layers", async () => {
    await load(`<Layers>${tiles('kept')}${tiles('old')}${tiles('waiting', '', 'LATER')}</Layers>`);
    map.qelLayers[0].isPersistent = true;
    await put('Wrenford.Public.Vantu', 'Both', `<Layers>${tiles('public')}</Layers>`);
    expect(await show('Both')).toMatchObject([true, { status: 'LOADED' }]);
    expect(shownTags()).toBe('kept public');

    await put('Wrenford.ida.Vantu', 'Both', `<Layers>${tiles('own')}</Layers>`);
    const [, loader] = await show('Both');
    expect(loader.getCurrentMapView()).toEqual({ path: 'MapCompositions/Both.xml', folder: FOLDERS.USER });
    expect(shownTags()).toBe('kept own');
    // The list of missing layers was replaced too: the one that waited for `LATER` neither comes
    // nor is saved.
    Connections.connectionAdded!._notify('LATER');
    expect([shownTags(), tagsOf(map.save())]).toEqual(['kept own', 'kept own']);
  });

  test('is not looked for beyond the default folder', async () => {
    await put('App.Vantu', 'AppOnly', `<Layers>${tiles('app')}</Layers>`);
    // With the account's folder as the default, the application's folder isn't reached.
    // `Elsewhere` is none of the three folders, and then the file is found.
    expect((await show('AppOnly'))[0]).toBe(false);
    expect((await show('AppOnly', 'Elsewhere'))[0]).toBe(true);
  });

  // The page is well-formed XML but holds none of a composition's elements, and the half file
  // doesn't parse. Neither may clear the map or leave the loading flag set.
  test.each([
    ['a web page', '<html><body>Please log in</body></html>'],
    ['half a file', `<Layers>${tiles('a')}`],
  ])('%s in its place changes nothing', async (_case, text) => {
    await load(`<Layers>${tiles('old')}</Layers>`);
    await put('Wrenford.Public.Vantu', 'Broken', text);
    expect(await show('Broken')).toMatchObject([false, { status: 'READY' }]);
    expect([shownTags(), map.mapCompositionLoading]).toEqual(['old', false]);
  });
});
