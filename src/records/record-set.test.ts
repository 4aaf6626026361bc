/*
 * Pins down how a `RecordSet` keeps its members and tells others of changes, and how it copies
 * itself, answers, undoes and searches by geometry. `recordOf` and `setOf` build most of the data,
 * and `listenTo` turns events into short texts that can be compared in order. The undo history
 * belongs to `OperationManager` and not to a set, so a test that undoes must account for every
 * step it recorded. The case without the planar library stands ahead of the spatial block, whose
 * `beforeAll` loads it.
 */
import { afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { loadPlanarLibrary } from '../geometry/planar/planar.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import { Record } from './record.ts';
import { RecordSet } from './record-set.ts';

// Two tests silence the console; without this, later ones would run with it still silenced.
afterEach(() => vi.restoreAllMocks());

function recordOf(id: unknown, values: { [name: string]: unknown } = {}): Record {
  const record = new Record(['ID'], 'Land/Parcels');
  record.setByName('ID', id);
  for (const [name, value] of Object.entries(values)) record.setByName(name, value);
  return record;
}

function setOf(ids: unknown[], limit?: number): RecordSet {
  const set = new RecordSet(['ID'], ['ID', 'NAME'], limit);
  // The set is filled before a test can attach a listener, so these additions are never among the
  // events heard.
  set.addRecordCollection(ids.map((id) => recordOf(id)));
  return set;
}

/** What observers and followers of the set hear, in order. */
function listenTo(set: RecordSet): string[] {
  const heard: string[] = [];
  // Each is the rest of an event name after `record`, hence the odd `sCleared` for
  // `recordsCleared`.
  const types = ['Added', 'Updated', 'Removed', 'CollectionAdded', 'CollectionRemoved', 'sCleared'] as const;
  // Events about one record carry its position, the others a list. Removing keys 1, 3 and 7 from
  // 1, 2, 3 therefore reads "recordCollectionRemoved 2".
  const describeEvent = ({ eventType, subType, index, data }: any) =>
    `${eventType}${subType ?? ''} ${index ?? data.length}`;
  for (const type of [...types.map((name) => `record${name}` as const), 'onChange' as const]) {
    set.addCallback(type, (event) => heard.push(`observer: ${describeEvent(event)}`));
  }
  set.onChange.addCallback((event) => heard.push(`follower: ${describeEvent(event)}`));
  return heard;
}

// Counts cover what really changed: of 8, 9 and 1 only two are new. Replacing several is not
// announced at all, while removing none still is, with 0. The text "2" replaces the record with
// the number 2, at position 1.
test.each([
  ['adding a record', (set: RecordSet) => set.setRecord(recordOf(9)), ['recordAdded 3']],
  ['replacing one', (set: RecordSet) => set.setRecord(recordOf('2')), ['recordUpdated 1']],
  [
    'adding several',
    (set: RecordSet) => set.addRecordCollection([8, 9, 1].map((id) => recordOf(id))),
    ['recordCollectionAdded 2'],
  ],
  ['replacing several', (set: RecordSet) => set.addRecordCollection([recordOf(1)]), []],
  [
    'removing several',
    (set: RecordSet) => set.removeRecordCollection([1, 3, 7]),
    ['recordCollectionRemoved 2'],
  ],
  ['removing none', (set: RecordSet) => set.removeRecordCollection([7]), ['recordCollectionRemoved 0']],
  ['clearing', (set: RecordSet) => set.clearRecords(), ['recordsCleared 3']],
  ['clearing silently', (set: RecordSet) => set.clear(), []],
])('%s is heard once by observers and then by followers', (_what, change, events) => {
  const set = setOf([1, 2, 3]);
  const heard = listenTo(set);
  change(set);
  // Each expected event stands for two entries, since the observer must hear it before the
  // follower does.
  expect(heard).toEqual(events.flatMap((event) => [`observer: ${event}`, `follower: ${event}`]));
});

test('a removed record is announced by two events, of which followers hear the second', () => {
  const set = setOf([1, 2, 3]);
  const heard = listenTo(set);
  expect(set.removeRecord(2)?.getKey()).toBe(2);
  // A second removal finds nothing, gives null and adds no event to the three below.
  expect(set.removeRecord(2)).toBeNull();
  expect(heard).toEqual([
    'observer: recordRemoved 1',
    'observer: onChangerecordDeleted 1',
    'follower: onChangerecordDeleted 1',
  ]);
  // Later members move up, so key 3 now stands at position 1.
  expect(set.getByIndex(1)?.getKey()).toBe(3);
});

test('a full set refuses new keys and still replaces', () => {
  const [error, warn] = [vi.spyOn(console, 'error'), vi.spyOn(console, 'warn')].map((log) =>
    log.mockReturnValue(),
  );
  const set = setOf([1, 2, 3, 4, 5], 3);
  // Records 4 and 5 are both refused, yet the collection gives one warning, not one per record.
  expect(warn).toHaveBeenCalledOnce();
  expect(set.setRecord(recordOf(4))).toBeNull();
  expect(error).toHaveBeenCalledWith('Exceed max records in the collection!');
  // Key "3" is already held, so the limit of 3 doesn't apply: the count stays the same.
  expect(set.setRecord(recordOf('3', { NAME: 'new' }))).not.toBeNull();
  expect(set.getKeys()).toEqual(['1', '2', '3']);
  expect(set.getRecord(3)?.val('NAME')).toBe('new');
});

test('keys may be names that every object carries', () => {
  const set = setOf(['constructor', '__proto__', 'toString']);
  expect(set.getCount()).toBe(3);
  // This key was never stored. A lookup that reached inherited members would give a function
  // instead of null.
  expect(set.getRecord('valueOf')).toBeNull();
  expect(set.removeRecordCollection(['__proto__'])).toHaveLength(1);
});

test('the changes of members are passed on once, and those of former members no longer', () => {
  const set = new RecordSet();
  const [replaced, removed, cleared] = ['a', 'b', 'c'].map((id) => recordOf(id));
  // `cleared` goes in twice on purpose: a second subscription would make its one change heard
  // twice.
  for (const record of [replaced, removed, cleared, cleared]) set.setRecord(record);
  const heard: unknown[] = [];
  set.onRecordChange.addCallback(({ sender }) => heard.push(sender.getKey()));

  cleared.val('NAME', 'x');
  set.setRecord(recordOf('a'));
  set.removeRecord('b');
  // By now `a` has been replaced and `b` removed, so neither of these two changes may reach the
  // set's listeners.
  replaced.val('NAME', 'x');
  removed.val('NAME', 'x');
  set.clear();
  cleared.val('NAME', 'y');

  expect(heard).toEqual(['c']);
});

test('a copy holds all members, however many the source took', () => {
  const source = setOf(
    Array.from({ length: 2500 }, (_, i) => i),
    5000,
  );
  const copy = source.clone();
  copy.getRecord(7)?.val('NAME', 'copy');
  // All 2500 members arrive although the copy's own limit is 2000, as the last line shows;
  // applying that limit while copying would lose 500.
  expect(copy.getCount()).toBe(2500);
  expect(source.getRecord(7)?.val('NAME')).toBeUndefined();
  expect(setOf([1], 5000).clone().getMaxRecords()).toBe(2000);
});

test('the members of a copy share what those of the source share', () => {
  const source = setOf([1, 2]);
  const owners = setOf(['owner']);
  for (const record of source.toArray()) record.addLink('owners', owners);
  const [one, other] = source
    .clone()
    .toArray()
    .map((record) => record.getProperty('link').owners);
  // Both source records link to one owner set. Its copy has to be made once and shared, or a
  // change to the owners of one record would no longer show in the other.
  expect(one).toBe(other);
  expect(one).not.toBe(owners);
});

// `Row` is null for no member, a bare object for one and a list from two on. The total is text in
// the first two cases and a number in the third, so the types matter here.
test('as an answer, a set has the rows that its number of members calls for', () => {
  const rowOf = (set: RecordSet) => set.toServerJSON().Response.Results;
  expect(rowOf(setOf([]))).toMatchObject({ Data: { Row: null }, totalRecords: '0', recordFrom: '-1' });
  expect(rowOf(setOf([1]))).toMatchObject({ Data: { Row: { ID: 1 } }, totalRecords: '1' });
  expect(rowOf(setOf([1, 2]))).toMatchObject({ Data: { Row: [{ ID: 1 }, { ID: 2 }] }, totalRecords: 2 });
});

// The number 0 counts as empty, just like blank text.
test.each([
  ['', true, false],
  [' \t', true, false],
  [0, true, false],
  ['abc', false, false],
  ['2020-01-31 00:00:00.0', false, true],
])('%j is empty: %s, a date: %s', (value, isEmpty, isDate) => {
  expect([new RecordSet().IsEmpty(value), new RecordSet().IsDate(value)]).toEqual([isEmpty, isDate]);
});

test('undo takes back an addition, a replacement and a removal', () => {
  const set = setOf(['a', 'b']);
  set.setRecord(recordOf('c'), false, true);
  set.setRecord(recordOf('a', { NAME: 'new' }), false, true);
  set.removeRecord('b', false, true);
  expect(set.getKeys()).toEqual(['a', 'c']);

  // Steps come back last first: this brings back `b`, the next restores the former `a`, and the
  // third takes `c` out. The redo then repeats the addition of `c`.
  OperationManager.undo();
  OperationManager.undo();
  expect(set.getRecord('a')?.val('NAME')).toBeUndefined();
  OperationManager.undo();
  expect(set.getKeys()).toEqual(['a', 'b']);
  OperationManager.redo();
  expect(set.getKeys()).toEqual(['a', 'b', 'c']);
});

test('as long as the planar library is not there, nothing is found', () => {
  const point = readWkt('POINT(1 1)');
  const set = new RecordSet();
  set.setRecord(recordOf(1, { GEOMETRY: point }));
  expect([set.getIntersectedRecords(point), set.nearest(point)]).toEqual([[], null]);
});

describe('spatial queries', () => {
  beforeAll(loadPlanarLibrary);

  function setOfShapes(shapes: { [id: string]: string | null }): RecordSet {
    const set = new RecordSet();
    // The order of members decides the order of results and the winner of a tie. `Object.entries`
    // keeps the written order only for ids that don't look like whole numbers.
    for (const [id, wkt] of Object.entries(shapes)) set.setRecord(recordOf(id, { GEOMETRY: readWkt(wkt) }));
    return set;
  }

  test('find points, lines and simple polygons that touch the subject, and pass over what is malformed', () => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const set = setOfShapes({
      none: null,
      broken: 'POLYGON((0 0,1 1))',
      far: 'POLYGON((5 5,6 5,6 6,5 5))',
      edge: 'POLYGON((0 0,2 0,2 2,0 2,0 0))',
      line: 'LINESTRING(0 1,4 1)',
      multi: 'MULTIPOLYGON(((0 0,2 0,2 2,0 2,0 0)))',
      point: 'POINT(2 1)',
    });
    const found = (wkt: string) => set.getIntersectedRecords(readWkt(wkt)).map((record) => record.getKey());
    // Touching is enough: the point lies on the right side of `edge`, on `line`, and exactly at
    // `point`.
    expect(found('POINT(2 1)')).toEqual(['edge', 'line', 'point']);
    // This square covers `multi` as well, which has the same outline as `edge`, but multipolygons
    // are not found. `none` and `broken` are passed over without failing the search.
    expect(found('POLYGON((0 0,9 0,9 9,0 9,0 0))')).toEqual(['far', 'edge', 'line', 'point']);
    expect(found('CIRCLE((1 1,2 2))')).toEqual([]);
  });

  test('find the nearest record within the range', () => {
    // 0.0001 degrees are about 11 metres on the map.
    const set = setOfShapes({
      far: 'POINT(0.002 0)',
      second: 'POINT(0.0004 0)',
      first: 'LINESTRING(0.0002 0,0.0002 1)',
      same: 'POINT(-0.0002 0)',
    });
    const subject = readWkt('POINT(0 0)');
    // A range of 0 sets no limit, as `first` is found some 22 metres away. `same` is equally far
    // on the other side, but the earlier member wins.
    expect(set.nearest(subject, 0)?.record.getKey()).toBe('first');
    expect(set.nearest(subject)?.distance).toBeCloseTo(22.26, 1);
    // The closest record is 0.0002 degrees away, about 22.26 metres, so a range of 5 leaves
    // nothing.
    expect(set.nearest(subject, 5)).toBeNull();
  });
});
