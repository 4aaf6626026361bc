/*
 * Checks unit conversion against a small table and the resizing of the results grid. Conversion
 * reads its table from a registry passed as an argument, so a plain object is enough there. The
 * grid test uses the shared application objects and a published setting instead, and depends on
 * the order of its steps.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { publish } from '../names/names.ts';
import { ApplicationObjects } from '../registries/application-objects.ts';
import { convertUnit, normalizeUnit, resizeGrid } from './units.ts';

/**
 * An amount is multiplied by the factor of its own unit and divided by that of the target: 1 km in
 * ft is 1 × 1000 / 0.25 = 4000.
 */
const conversionTable = {
  m: { standardUnit: 'm', factor: 1, category: 'length' },
  km: { standardUnit: 'm', factor: 1000, category: 'length' },
  ft: { standardUnit: 'm', factor: 0.25, category: 'length' },
  kg: { standardUnit: 'kg', factor: 1, category: 'weight' },
};
const registry = {
  getObjectByName: (name: string) => (name === 'conversionTable' ? conversionTable : undefined),
};

// A fresh spy for each test keeps expected failures off the console and lets calls be counted from
// zero.
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

// Units are found in any letter case, and the result carries the table's spelling. A failure is
// returned, not thrown: value -1, an empty unit and a reason. The text '1' is refused, not
// converted.
test.each([
  [5, 'km', 'KM', { value: 5, unit: 'km' }],
  [5, 'km', 'm', { value: 5000, unit: 'm' }],
  [1, 'km', 'ft', { value: 4000, unit: 'ft' }],
  [1, 'km', 'kg', { value: -1, unit: '', error: expect.stringContaining('different category') }],
  [1, 'km', 'mile', { value: -1, unit: '', error: expect.stringContaining('match any name-value pair') }],
  ['1', 'km', 'm', { value: -1, unit: '', error: expect.stringContaining('wrong type') }],
])('%s %s in %s', (amount, source, target, expected) => {
  expect(convertUnit(amount, source, target, registry)).toEqual(expected);
});

test('without a table an amount stays as it is, and the log says so', () => {
  expect(normalizeUnit({ value: 5, unit: 'km' }, {})).toEqual({ value: 5, unit: 'km' });
  expect(console.error).toHaveBeenCalledTimes(2);
  expect(convertUnit(5, 'km', 'm', {})).toMatchObject({ value: -1 });
});

test('the results grid fits the screen, on the phone only', () => {
  ApplicationObjects.addMap('gridMap');
  const grid = { resize: vi.fn() };
  const container = document.createElement('div');
  container.innerHTML = '<div class="gridbox"></div>';
  const objects = ApplicationObjects.gridMap;
  objects.addObject('gridObject', {
    getCount: () => 1,
    getTabByIndex: () => ({ grid }),
    hasActiveTab: () => false,
  });
  objects.addObject('resultsListContainer', container);
  // The id of the root element must equal the name given to `addMap`, as the grid's objects are
  // looked up under it.
  const map = { getRootElement: () => ({ id: 'gridMap', clientHeight: 500 }) };

  resizeGrid(map);
  expect(grid.resize).not.toHaveBeenCalled();
  // The call expected to do nothing has to come before this, since the published version is what
  // lets the resizing through.
  publish('Qel.CommandContext', { appVersion: 'mobile' });
  resizeGrid(map);
  expect(grid.resize).toHaveBeenCalledOnce();
  // From the root's height of 500 the container gets 20 less, and the box inside it another 50
  // less, 430.
  expect(container.style.height).toBe('480px');
  expect((container.firstChild as HTMLElement).style.height).toBe('430px');
});
