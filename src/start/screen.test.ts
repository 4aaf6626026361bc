import { beforeAll, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { resolveName } from '../foundation/names/names.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { setView } from '../map/facade/view.ts';
import type { QelMap } from '../map/object/types.ts';
import { getJSONRow } from '../records/answers/answer-rows.ts';
import { latLngToPixel, PixelReference } from '../resources/pixels.ts';
import type { SFLResourceReference } from '../streaming/reference/sfl-resource-reference.ts';
import { startApp } from './entry.ts';
// Loaded before the start: in a test it comes in a thousand files, and the login would wait behind them.
import './rooms.ts';
import { settings } from './settings.ts';

/** The app as its user sees it, against the data service. */
let world: TestWorld;
/** The marks at the card's rows, one line for each change. */
const cardTexts: string[] = [];

beforeAll(async () => {
  performance.setResourceTimingBufferSize(10_000);
  world = await openWorld();
  const [address] = world.address('').split('?');
  Object.assign(settings, { serviceAddress: address, dataCentreAddress: address });
  // One layer can be made, the other can't; neither may hold the start-up.
  const config = { layersToLoad: ['$(USER)/Notes', '$(USER)/NoSuchLayer'], menusToLoad: [] };
  await world.ask('PutFile.aspx', {
    file: 'Wrenford.ida.Vantu/AppConfig.json',
    data: JSON.stringify(config),
  });

  document.body.innerHTML = '<div id="root"></div>';
  new MutationObserver(() => {
    const marks = [...document.querySelectorAll('.startup-row')].map((row) => {
      const isRunning = row.querySelector('.pulse:not(.hide)') !== null;
      return isRunning ? '...' : (row.querySelector('.startup-mark:not(.hide)')?.textContent ?? '');
    });
    const text = marks.join('|');
    if (text && text !== cardTexts.at(-1)) cardTexts.push(text);
  }).observe(document.body, { subtree: true, childList: true, attributes: true });
  await startApp();
});

const map = (): QelMap => resolveName('map')!;

test('the card walks through its steps, and then the map of the default composition fills the screen', async () => {
  expect(document.documentElement.dataset.ready).toBe('true');
  expect(cardTexts.filter((text) => text.includes('...'))).toEqual([
    '...|||',
    'Done|...||',
    'Done|Done|...|',
    'Done|Done|Done|...',
  ]);
  const { width, height } = document.getElementById('qelMapDiv')!.getBoundingClientRect();
  expect([width, height]).toEqual([innerWidth, innerHeight]);
  expect(document.elementFromPoint(innerWidth / 2, innerHeight / 2)?.closest('#qelMapDiv')).toBeTruthy();
  expect(map().getCenter().latitude).toBeCloseTo(38.42, 2);
  // Images came for this place alone, and not for the one where the map waited for it.
  const findTiles = () =>
    performance.getEntriesByType('resource').filter(({ name }) => name.includes('/basemap/'));
  await vi.waitFor(() => expect(findTiles().length).toBeGreaterThan(0));
  expect(findTiles().filter(({ name }) => /\/17\/6553\d\//.test(name))).toEqual([]);
  expect(Object.keys(StoreManager.get('QEL.OVV.LegendPanel.qelLayers')!)).toEqual([
    'FloodZone',
    'Parks',
    'Parcels',
    'HouseNumbers',
    'MySites',
    'MyNotes',
    'Drawings',
  ]);
});

test('a tap finds the parcel under the finger and marks it; a tap on nothing takes the mark away', async () => {
  const datasource = 'Wrenford.Public.Property/Parcels';
  const answer = await world.ask('GetQuery.aspx', { datasource, query: "APN = '11-115-02'" });
  const { _X_COORD, _Y_COORD, _QEL_ID } = answer.Response.Results.Data.Row;
  const location = { latitude: Number(_Y_COORD), longitude: Number(_X_COORD) };
  const { x, y } = latLngToPixel(map(), location, PixelReference.Control);
  const tap = (position: { x: number; y: number }) =>
    userEvent.click(document.getElementById('qelMapDiv')!, { position });
  const panel = () => StoreManager.get('QEL.OVV.DetailPanel')!;
  /** How many records the highlight layer holds. */
  const marks = () => {
    const [reference] = map().getQelLayerById('HiliteParcels')!.getResourceReferences();
    const bucket = (reference as SFLResourceReference).getBucketById('catchAll');
    return Object.values(getJSONRow(bucket) ?? {}).flat().length;
  };

  const parcels = map().getByKey('resourceName', datasource)!.resourceReference;
  await vi.waitFor(() => expect(parcels.isIdentifiable()).toBe(true));
  // A second tap would end the search of the first.
  await tap({ x, y });
  await vi.waitFor(() => expect(String(panel().recordSet?.getByIndex(0)?.val('_QEL_ID'))).toBe(_QEL_ID));
  expect(panel().status).toBe('DETAILPANEL_SHOW');
  await vi.waitFor(() => expect(marks()).toBe(1));
  // The card has moved the map by then, if it must.
  await vi.waitFor(() => expect(document.querySelector('.sheet-grip')).toBeTruthy());
  await new Promise((resolve) => setTimeout(resolve));

  // Pulled up, then turned to its side and back: the card begins with its name, and is as far up as it was.
  const card = document.querySelector('.id-panel-details')!;
  await vi.waitFor(() => expect(card.querySelectorAll('.field-value').length).toBeGreaterThan(3));
  card.scrollTo({ top: 2000, behavior: 'instant' });
  const pulled = card.scrollTop;
  expect(pulled).toBeGreaterThan(50);
  await new Promise(requestAnimationFrame);
  await page.viewport(844, 390);
  await vi.waitFor(() => expect([card.scrollTop, card.clientWidth < 390]).toEqual([0, true]));
  await page.viewport(390, 844);
  await vi.waitFor(() => expect(card.scrollTop).toBe(pulled));

  // Where no parcel lies, somewhere in the sea of fields around the county.
  setView(map(), { center: { x: -90, y: 30 } });
  await tap({ x: 200, y: 300 });
  await vi.waitFor(() => expect(panel().status).toBe('DETAILPANEL_CLOSE'));
  await vi.waitFor(() => expect(marks()).toBe(0));
});

test('beyond the last level of the map control, the data service draws the base map', async () => {
  setView(map(), { center: { x: -98.1212, y: 38.42 }, zoom: 20 });
  await vi.waitFor(() => expect(map().getMapTypeId()).toBe('mercator'));
  setView(map(), { zoom: 17 });
  await vi.waitFor(() => expect(map().getMapTypeId()).toBe('aerial'));
});

test('what the map could not show without a network comes when it is back', () => {
  const redraw = vi.spyOn(map(), 'askAgain');
  const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  dispatchEvent(new Event('offline'));
  expect(redraw).not.toHaveBeenCalled();
  network.mockRestore();
  dispatchEvent(new Event('online'));
  expect(redraw).toHaveBeenCalledOnce();
});
