/*
 * Tries the lists and tooltips on a sample map with layers whose answers each test lays down.
 * Every test starts with a new map, registry and selector, joined by setupMapLists. The first
 * group adds layers, taps the map and reads the list from the page; the second hands records
 * straight to Tooltip and TooltipList. Only setTimeout and clearTimeout are faked, so time passes
 * when a test advances it, while promises settle as usual.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { removeMap, sampleMap } from '../../../testing/sample-map.ts';
import { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { IMapLayer } from '../../map/object/map-layer.ts';
import type { Hit } from '../../map/selection/hits.ts';
import { SmartSelector } from '../../map/selection/smart-selector.ts';
import { Record } from '../../records/record.ts';
import { Resource } from '../../resources/resource.ts';
import type { DisambiguationDialog } from './disambiguation-dialog.ts';
import { setupMapLists } from './map-lists.ts';
import { Tooltip } from './tooltip.ts';
import { TooltipList } from './tooltip-list.ts';

let map: any;
let registry: ObjectRegistry;
let selector: SmartSelector;
let dialog: DisambiguationDialog;

beforeEach(async () => {
  map = await sampleMap();
  // Comes after the map has been awaited, so that its loading still has real timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  registry = new ObjectRegistry();
  selector = new SmartSelector(map, registry);
  selector.init(true);
  setupMapLists(selector, registry);
  dialog = registry.getObjectByName('DisambiguationDialog')!;
});

afterEach(() => {
  vi.useRealTimers();
  removeMap(map);
});

/** A layer that has these records wherever it is asked. What the data service adds has to be named apart. */
function addLayer(title: string, rows: object[], settings: object = {}, further: object[] = []): void {
  const reference: any = {
    title,
    tooltip: true,
    isVisible: () => true,
    isIdentifiable: () => true,
    getResource: () => null,
    getDataResourceName: () => `Acct/${title}`,
    // Answers at once and whatever the question. A row's own _qel_visible comes after the default
    // and so can turn it off.
    search: (question: unknown, callback: any) =>
      callback(
        question,
        rows.map((row) => ({ record: { _qel_visible: true, ...row }, resourceReference: reference })),
      ),
    locateOnService: (_position: unknown, _map: unknown, _fields: unknown, callback: any) =>
      callback({ Response: { Results: { Data: { Row: further } } } }),
    ...settings,
  };
  const layer = new IMapLayer();
  // A later layer gets a higher zIndex and goes to the front, so the lists name the layer added
  // last first.
  Object.assign(layer, { id: title, zIndex: map.qelLayers.length, _resourceReferences: [reference] });
  map.qelLayers.unshift(layer);
}

function tap(): void {
  const xy = { x: 150, y: 60 };
  const location = map.tryPixelToLocation(xy, 0);
  map.EM.notify({ eventType: 'onmouseclick', xy, mapEvent: { location } });
  // Under fake timers nothing that waits would run after the click; this runs all that falls due
  // within 250 ms.
  vi.advanceTimersByTime(250);
}

/**
 * Looked up at each use, since the box is not there before the first list.
 */
const box = () => map.getRootElement().querySelector('#dialogbox') as HTMLElement;
/**
 * Takes in the closing entries too, such as "More Results" and "Close".
 */
const entries = () => Array.from(box().querySelectorAll('li'), (entry) => entry.textContent);
const press = (text: string) =>
  Array.from<HTMLElement>(box().querySelectorAll('li'))
    .find(({ textContent }) => textContent === text)!
    .click();

describe('the records at a tapped place', () => {
  test('are named when there are two or more, by their descriptor or else by what they are', () => {
    addLayer('Parcels', [{ _DESCRIPTOR: '137 <b>Glebe</b> Lane' }]);
    tap();
    // A single record opens no list.
    expect(dialog.isVisible()).toBe(false);
    // Neither record has a usable descriptor, as 0 counts as none, so both are named by their
    // layer and numbered.
    addLayer('Notes', [{ _QEL_ID: 1 }, { _QEL_ID: 2, _DESCRIPTOR: 0 }]);
    addLayer('Without tooltips', [{}], { tooltip: false });
    addLayer('Not drawn', [{ _qel_visible: false }]);
    addLayer('Only to be asked', [{ _qel_visible: false }], { disableRendering: true });
    // The kind may be text or a number: '3' and 3 both give "Line", and only the second gets a
    // number. The third goes by its label.
    addLayer('My drawings', [{ DRAW_TYPE: '3' }, { DRAW_TYPE: 3 }, { DRAW_TYPE: 1, LABEL: 'Gate' }]);
    tap();
    // The layers stand in reverse order of their adding. Two are absent: the one without tooltips
    // and the one whose record is not visible. The descriptor's tags appear as plain text.
    expect(entries()).toEqual([
      'Line',
      'Line 2',
      'Gate',
      'Only to be asked 1',
      'Notes 1',
      'Notes 2',
      '137 <b>Glebe</b> Lane',
      'More Results',
      'Close',
    ]);
    const { left, top, width } = box().getBoundingClientRect();
    const corner = map.getRootElement().getBoundingClientRect();
    // The tap was at 150, 60: the list begins ten pixels below it and is centred on it.
    expect(Math.round(top - corner.top)).toBe(70);
    expect(Math.round(left - corner.left + width / 2)).toBe(150);
  });

  test('are named where the card leaves room for them, which opens after the list', async () => {
    addLayer('Parcels', [{ _DESCRIPTOR: 'Parcel' }]);
    addLayer('Notes', [{ _DESCRIPTOR: 'Note' }]);
    let free = 900;
    dialog.freeRoom = () => ({ x: [0, 300], y: [-300, free] });
    // Plays the card that opens and takes room. The placing is queued as a microtask, so it finds
    // the room already reduced to 60.
    selector.addCallback('rlsFound', () => {
      free = 60;
    });
    tap();
    // Lets that microtask run before anything is measured.
    await Promise.resolve();
    const { bottom } = box().getBoundingClientRect();
    // The list has moved above the tap and ends ten pixels short of its y of 60.
    expect(Math.round(bottom - map.getRootElement().getBoundingClientRect().top)).toBe(50);
  });

  test('are selected by a touch of their entry, which closes the list', () => {
    addLayer('Parcels', [{ _QEL_ID: 'p1', _DESCRIPTOR: 'Parcel' }]);
    addLayer('Notes', [{ _QEL_ID: 'n1', _DESCRIPTOR: 'Note' }]);
    const found: unknown[] = [];
    selector.addCallback('rlsFound', (records) => found.push(records.getByIndex(0)!.val('_QEL_ID')));
    tap();
    press('Parcel');
    // The tap itself already reports n1, from the layer added last; p1 follows from the touched
    // entry.
    expect([found, dialog.isVisible()]).toEqual([['n1', 'p1'], false]);
  });

  test('are no longer offered once one of them is deleted', () => {
    const notes = new Resource('Notes', 'MX');
    addLayer('Parcels', [{ _QEL_ID: 'p1', _DESCRIPTOR: 'Parcel' }]);
    // The layer hands out this resource, so that changes told on it can reach the list.
    addLayer('Notes', [{ _QEL_ID: 'n1', _DESCRIPTOR: 'Note' }], { getResource: () => notes });
    tap();
    const tell = (action: 'Update' | 'Delete', id: string) => {
      const record = new Record('_QEL_ID', 'Notes');
      record.val('_QEL_ID', id);
      // A colleague has done it.
      notes.notify('recordChanged', [record], action, true);
    };
    // Neither a change to a listed record nor the deletion of one that isn't listed closes the
    // list.
    tell('Update', 'n1');
    tell('Delete', 'n2');
    expect(dialog.isVisible()).toBe(true);
    tell('Delete', 'n1');
    expect(dialog.isVisible()).toBe(false);
  });

  test('are joined by what only the data service knows', () => {
    addLayer('Parcels', [{ _QEL_ID: 'p1', _DESCRIPTOR: 'Parcel' }]);
    const atService = [
      { _QEL_ID: 'n1', _DESCRIPTOR: 'Note' },
      { _QEL_ID: 'n2', _DESCRIPTOR: 'Further note' },
    ];
    // The layer knows n1 alone while the service returns n1 and n2, so n1 arrives twice and must
    // still be listed once.
    addLayer('Notes', [atService[0]], {}, atService);
    tap();
    // Meanwhile a list was opened and closed.
    selector.dismiss();
    press('More Results');
    // By now everybody has been asked.
    expect(entries()).toEqual(['Note', 'Further note', 'Parcel', 'Close']);
    press('Close');
    expect(dialog.isVisible()).toBe(false);
  });

  test('leave when the phone’s back button is pressed', () => {
    addLayer('Notes', [{}, {}]);
    tap();
    document.dispatchEvent(new Event('backbutton'));
    expect(dialog.isVisible()).toBe(false);
  });

  test('leave by themselves after five seconds without the pointer', () => {
    addLayer('Notes', [{}, {}]);
    tap();
    vi.advanceTimersByTime(4900);
    box().dispatchEvent(new PointerEvent('pointerenter'));
    // Twice the closing time passes, but the pointer is in the box, so the list stays.
    vi.advanceTimersByTime(10_000);
    expect(dialog.isVisible()).toBe(true);
    box().dispatchEvent(new PointerEvent('pointerleave'));
    // Leaving starts the full five seconds again: still open after 4900 ms, closed after 5000.
    vi.advanceTimersByTime(4900);
    expect(dialog.isVisible()).toBe(true);
    vi.advanceTimersByTime(100);
    expect(dialog.isVisible()).toBe(false);
  });
});

describe('tooltips', () => {
  // The record isn't marked visible here; a test that wants it listed sets _qel_visible or
  // disableRendering.
  const hit = (record: object, reference: object = {}) =>
    ({
      record,
      resourceReference: { tooltip: true, title: 'Parcels', getResource: () => null, ...reference },
    }) as Hit;
  // Gives one array of texts per entry. Line breaks and the edit icon have no text and are
  // filtered out.
  const lines = (parent: ParentNode) =>
    Array.from(parent.querySelectorAll('.infoboxText-value, .tooltipText-value'), (item) =>
      Array.from(item.childNodes, ({ textContent }) => textContent).filter(Boolean),
    );

  // In the last case A is the twenty-first name and is cut off. The twenty X before it are not in
  // the record, so the layer's name is all that remains.
  test.each([
    ['the fields in their order', { tooltipFields: 'A,B' }, { B: 'b', A: 'a' }, ['a', 'b']],
    ['no empty field', { tooltipFields: 'A,B,C,D' }, { A: '', B: 0, C: false, D: 'd' }, ['d']],
    ['the default fields', { tooltipFields: '', defaultTooltipFields: 'B' }, { A: 'a', B: 'b' }, ['b']],
    ['the layer when there is nothing else', {}, { A: 'a' }, ['Parcels 1']],
    ['twenty fields at most', { tooltipFields: `${'X,'.repeat(20)}A` }, { A: 'a' }, ['Parcels 1']],
  ])('tell %s', (_what, reference, record, expected) => {
    const tooltip = new Tooltip(map, registry);
    // Without displayParams the record is only remembered; showing it takes the explicit call
    // below.
    tooltip.updateActiveRLS({ record: hit({ ...record, _qel_visible: true }, reference) });
    expect(tooltip.isVisible()).toBe(false);
    tooltip.showDisplay();
    expect(lines(map.getRootElement())).toEqual([expected]);
  });

  test('of a layer that draws nothing show one by one without tooltips too, but not in the list', () => {
    const entry = hit({}, { tooltip: false, disableRendering: true });
    const tooltip = new Tooltip(map, registry);
    // The empty displayParams are enough to have it shown at once, with the defaults.
    tooltip.updateActiveRLS({ record: entry, displayParams: {} });
    expect(tooltip.isVisible()).toBe(true);
    const list = new TooltipList(map, registry);
    const shown = vi.fn();
    list.addCallback('onDisplayComplete', shown);
    selector.rlsSortedList = [[entry]];
    list.showDisplay(selector);
    expect([list.state.visible, shown.mock.calls.length]).toEqual([false, 0]);
    // The same entry is still left out; the list now holds only the way to more results, and
    // observers are told.
    list.showDisplay(selector, { showIfEmpty: true });
    expect([list.state.visible, shown.mock.calls.length]).toEqual([true, 1]);
  });

  test('lead to the choice of their fields', () => {
    const load = vi.fn();
    registry.addObject('tooltipPicker', { load });
    const reference = { getResource: () => ({ keyFields: ['A', 'B'] }) };
    const entry = hit({ _qel_visible: true, A: 1, B: 2 }, reference);
    selector.rlsSortedList = [[entry]];
    new TooltipList(map, registry).showDisplay(selector);
    // The click lands on the link and bubbles to the icon, which has the listener.
    map.getRootElement().querySelector('.tooltip_icon a').click();
    // The key joins the values of both key fields, 1 and 2, with "+*+" between them.
    expect(load).toHaveBeenCalledWith(entry.resourceReference, '1+*+2');
  });
});
