/*
 * Feeds hand-built answers of the data service to JSON2RecordSet and checks the keys, typed
 * values, calculated fields and links of the record sets that come back. Small builders make the
 * envelope and the schema, and small readers reduce a set to plain arrays, so that an expectation
 * shows a whole set at once. The script host is loaded before the first test, since several
 * schemas carry scripts. The last test takes its answers from a test service instead and reads
 * them the same way.
 */
import { afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { openWorld } from '../../../dev/service/test-world.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { Record } from '../record.ts';
import type { RecordSet } from '../record-set.ts';
import { JSON2RecordSet } from './answer-reader.ts';

beforeAll(loadScriptHost);
// Some tests mute the console with a spy; restoring it keeps one test's silence from hiding
// messages in the next.
afterEach(() => vi.restoreAllMocks());

/**
 * What the results contain decides how they are read: a RecordSet list is a chained answer, a
 * Schema with a RecordSet is a nested one, and everything else is a single result.
 */
function answerWith(results: any): any {
  return { Response: { Results: results } };
}

/**
 * A plain string is short for a data type. An object is spread beside the name as it is, which
 * lets a test give a script or a basecolumn, with or without a type.
 */
function schemaOf(attributes: { [name: string]: string | { [member: string]: unknown } }): any {
  const AttributeType = Object.entries(attributes).map(([name, type]) =>
    typeof type === 'string' ? { name, Datatype: { type } } : { name, ...type },
  );
  return { ElementType: { AttributeType } };
}

function valuesOf(set: RecordSet, field: string): unknown[] {
  return set.toArray().map((record) => record.val(field));
}

/** The key of each record with those of the records that it links to. */
function linksOf(set: RecordSet, link: string): unknown[] {
  // Gives undefined both for a record without links and for one that lacks this link, so a link
  // that was skipped differs from one with an empty set.
  return set.toArray().map((record) => [record.getKey(), record.getProperty('link')?.[link]?.getKeys()]);
}

describe('without key fields', () => {
  test('rows are numbered in answer order, and a number of their own wins', () => {
    // The null row gives no record but still uses up its number: the rows count as 1, 2, 3, 4, the
    // second is dropped, and the fourth replaces its 4 with 'own'.
    const rows = [{ APN: 'a' }, null, { APN: 'b' }, { APN: 'c', _QEL_ID: 'own' }];
    const [set] = JSON2RecordSet(answerWith({ Data: { Row: rows }, Schema: schemaOf({ APN: 'string' }) }));
    expect(set.getKeys()).toEqual(['1', '3', 'own']);
    expect(set.getColumnNames()).toEqual(['_QEL_ID', 'APN']);
    expect(set.getByIndex(0)?.getNames()).toEqual(['_QEL_ID', 'APN']);
  });

  test.each([
    ['one row', { Row: { A: 1 } }, 1],
    ['no row', { Row: null }, 0],
    ['no data', null, 0],
    ['the name of a kept result', { Row: { A: 1 } }, 1, { CachedAs: 'Temp/1' } as any],
  ])('an answer with %s is one set', (_what, Data, count, RecordSet = undefined) => {
    // The empty key text counts as no key fields, so the rows are numbered. The kept result's
    // RecordSet is an object and not a list, so the answer is still read as a single result.
    const sets = JSON2RecordSet(answerWith({ Data, datasource: 'Land/Parcels', RecordSet }), '', 'Other');
    expect(sets.map((set) => set.getCount())).toEqual([count]);
  });
});

test.each([
  ['nothing', null, []],
  ['a text', 'offline' as any, []],
  ['an answer without results', { Response: { versionId: '5' } } as any, []],
  ['an error', { error: 'no such layer' } as any, { parseError: 'no such layer' }],
])('%s gives no record sets', (_what, answer, result) => {
  // A failed answer yields a plain object with parseError in place of an array, so a caller has to
  // look for the error before it loops over the sets.
  expect(JSON2RecordSet(answer)).toEqual(result);
});

// Text that holds no number becomes null and not NaN. The long value exceeds 2 ** 53, beyond which
// a number would lose digits, so it stays text. A date without a zone is local time, while
// 10:00:00.5 at -07 is 17:00:00.500 in UTC.
test.each([
  ['int', '12ab', 12],
  ['int', '', null],
  ['int', 'n/a', null],
  ['double', '1.5e2', 150],
  ['float', '2.5', 2.5],
  ['bool', 'TRUE', true],
  ['bool', '1', true],
  ['bool', 'yes', false],
  ['bool', true, true],
  ['bool', '', null],
  ['json', '', ''],
  ['date', '2020-01-31 00:00:00.0', new Date(2020, 0, 31)],
  ['date', '2020-01-31', new Date(2020, 0, 31)],
  ['datetime', '2020-01-31T10:00:00Z', new Date(Date.UTC(2020, 0, 31, 10))],
  ['datetime', '2020-01-31 10:00:00.5-07', new Date(Date.UTC(2020, 0, 31, 17, 0, 0, 500))],
  ['date', 'soon', null],
  ['json', '{"a":[1]}', { a: [1] }],
  ['long', '12345678901234567890', '12345678901234567890'],
  ['int', null, null],
])('a value of type %s that comes as %j', (type, value, result) => {
  const answer = answerWith({ Data: { Row: { A: value } }, Schema: schemaOf({ A: type }) });
  expect(JSON2RecordSet(answer)[0].getByIndex(0)?.val('A')).toEqual(result);
});

test('the schema names the field and its type; without one a geometry is read all the same', () => {
  const ring = 'POLYGON((0 0,0 2,2 2,2 0,0 0))';
  // The key is given as AREA, the name after renaming, and not as the SIZE of the row. Both rows
  // hold the same ring, so the differing shapes can come from DRAW_TYPE alone: '5' gives a circle
  // and 7 gives bounds.
  const [set] = JSON2RecordSet(
    answerWith({
      Resource: 'Land/Parcels',
      Data: {
        Row: [
          { SIZE: '4', GEOMETRY: ring, DRAW_TYPE: '5', _LATFIELD: 1 },
          { GEOMETRY: ring, DRAW_TYPE: 7 },
        ],
      },
      Schema: schemaOf({ SIZE: { basecolumn: 'AREA', Datatype: { type: 'int' } } }),
      ...{ xMin: '0', yMin: '1', xMax: '2', yMax: '3' },
    }),
    'AREA',
    'Parcels',
  );
  const record = set.getByIndex(0)!;
  expect(record.getNames()).toEqual(['AREA', 'GEOMETRY', 'DRAW_TYPE']);
  expect([record.val('AREA'), record.getDataTypeByName('AREA')]).toEqual([4, 'int']);
  expect(valuesOf(set, 'GEOMETRY').map((geometry: any) => geometry.TYPE)).toEqual(['CIRCLE', 'BOUNDS']);
  // The set's columns keep the schema's own name, SIZE, though the records call the field AREA.
  // For the first result the caller's resource name goes before the one in the answer.
  expect([set.getColumnNames(), record.getResourceName()]).toEqual([['SIZE'], 'Parcels']);
  expect(set.bounds).toMatchObject({ xMin: 0, yMin: 1, xMax: 2, yMax: 3 });
});

test('records of one answer can change their fields without touching each other', () => {
  const [set] = JSON2RecordSet(answerWith({ Data: { Row: [{ A: 1 }, { A: 2 }] } }));
  const [first, second] = set.toArray();
  // Adding and removing a field shifts positions in the first record. If both records changed one
  // common list of names, the second would lose A or find it at another index.
  first.val('NEW', 1);
  first.remove('A');
  expect(second.getNames()).toEqual(['_QEL_ID', 'A']);
  expect(second.getIndexByName('A')).toBe(1);
});

test('calculated fields are computed for all rows, each from its own values', () => {
  const Schema = schemaOf({
    A: 'int',
    TWICE: { script: "record.val('A') * 2" },
    MORE: { script: "record.val('TWICE') + 1" },
    KEY: { script: "record.getKey() + record.val('A')" },
    BAD: { script: "record.val('A').missing.member" },
    KEPT: { script: "record.val('A').missing.member" },
  });
  // MORE stands before TWICE, which it needs, so the result must not depend on field order: A = 1
  // gives TWICE 2 and MORE 3, and A = 5 gives 10 and 11. KEY joins text, '1' + 1 being '11'. The
  // failing scripts leave the value that came with the row, null or 'old'.
  const row = (A: string) => ({ A, MORE: null, TWICE: null, KEY: null, BAD: null, KEPT: 'old' });
  const [set] = JSON2RecordSet(answerWith({ Data: { Row: [row('1'), row('5')] }, Schema }));
  expect(valuesOf(set, 'MORE')).toEqual([3, 11]);
  expect(valuesOf(set, 'KEY')).toEqual(['11', '25']);
  expect(valuesOf(set, 'BAD')).toEqual([null, null]);
  expect(valuesOf(set, 'KEPT')).toEqual(['old', 'old']);

  // A later change runs through the whole chain, 10 to 20 to 21, and leaves the other record at
  // 11.
  set.getByIndex(0)?.val('A', 10);
  expect(valuesOf(set, 'MORE')).toEqual([21, 11]);
});

test('calculated fields come out as if each field of each record had been set by itself', () => {
  const scripts = [
    "record.val('A') + record.val('B')",
    "record.val('C1') ? record.val('C1') * 2 : null",
    "return record.val('A') > 2 ? 'x' : undefined",
    "record.val('A').missing.member",
    "record.getKey() + record.val('C2')",
    "record.val('C0') || record.val('MISSING')",
  ];
  let seed = 3;
  // A generator with a fixed seed, so that a failing round comes back on the next run. Results are
  // whole numbers from 0 to limit - 1.
  const random = (limit: number) => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((seed / 2 ** 31) * limit);
  };
  for (let round = 0; round < 100; round++) {
    // Scripts are drawn with repetition, so two fields can share one, and a field can get a script
    // that reads the field itself.
    const chosen = new Map(['C0', 'C1', 'C2'].map((name) => [name, scripts[random(scripts.length)]]));
    const names = ['ID', 'A', 'B', ...chosen.keys()].sort(() => random(3) - 1);
    // Each value is 1, 2, 3 or null, as a drawn 0 turns into null. Calculated fields get such a
    // value too, which a failing script may leave in place.
    const Row = ['r1', 'r2', 'r3'].map((id) =>
      Object.fromEntries(names.map((name) => [name, name === 'ID' ? id : random(4) || null])),
    );
    const Schema = schemaOf(Object.fromEntries([...chosen].map(([name, script]) => [name, { script }])));
    const [set] = JSON2RecordSet(answerWith({ Data: { Row }, Schema }), 'ID');
    for (const row of Row) {
      // The yardstick is a record filled field by field in the order of the row, and refreshed
      // once all its values and scripts are there.
      const record = new Record('ID');
      for (const name of names) record.val(name, row[name], null, chosen.get(name));
      record.refresh();
      expect(names.map((name) => set.getRecord(row.ID)?.val(name))).toEqual(
        names.map((name) => record.val(name)),
      );
    }
  }
});

describe('chained results', () => {
  test('are linked by the rows that the positions name, also behind rows that gave no record', () => {
    vi.spyOn(console, 'error').mockReturnValue();
    const answer = answerWith({
      RecordSet: [
        {
          Resource: 'Parcels',
          Data: {
            Row: [
              null,
              { APN: 'a', Link: { Name: 'owners', ToResource: 'Owners', value: '0,3,9' } },
              { APN: 'b', Link: [{ Name: 'Owners', Class: 'Qel.Sorbel.Links.TransactionLink', value: '4' }] },
              { APN: 'c', Link: { Name: 'Owners', ToResource: 'Owners', value: '0' } },
            ],
          },
        },
        {
          Resource: 'Owners',
          Data: {
            Row: [
              { _QEL_ID: 'x' },
              { _QEL_ID: 'x' },
              { toString: 'broken' },
              { _QEL_ID: 'y' },
              { _QEL_ID: 'z' },
            ],
          },
        },
      ],
    });
    const [parcels, owners] = JSON2RecordSet(answer, 'APN');
    // Positions count rows, not records: '0,3,9' finds x and y although row 2 gave no record, and
    // 9 is past the end and drops out. The link of c has the same name as its target and is
    // skipped.
    expect(linksOf(parcels, 'owners')).toEqual([
      ['a', ['x', 'y']],
      ['b', undefined],
      ['c', undefined],
    ]);
    // A transaction link finds its target by its own name, so b needs no ToResource; position 4 is
    // z.
    expect(linksOf(parcels, 'Owners')).toEqual([
      ['a', undefined],
      ['b', ['z']],
      ['c', undefined],
    ]);
    // All records of the answer hold the same map, which fills up as the results are read. That is
    // how a parcel reaches the owners, which are read after it.
    expect(parcels.getByIndex(0)?.getProperty('chainedRecordSets').Owners).toBe(owners);
    expect(owners.getByIndex(0)?.getProperty('chainedRecordSets').Parcels).toBe(parcels);
  });

  test('of the same name become one set, the later one in the place of the earlier', () => {
    const results = ['A', 'B', 'A'].map((Resource, i) => ({ Resource, Data: { Row: { APN: String(i) } } }));
    const sets = JSON2RecordSet(answerWith({ RecordSet: results }), ['APN']);
    // Setting a name again in a Map keeps its first place, so the third result takes over the slot
    // of the first. It also counts as the root result and is keyed by APN.
    expect(sets.map((set) => valuesOf(set, 'APN'))).toEqual([['2'], ['1']]);
    expect(sets[0].getKeys()).toEqual(['2']);
  });
});

test('nested rows become sets of their own, linked by their keys', () => {
  const note = (id: string) => ({ _QEL_ID: id, TEXT: id });
  const ownersOf = (...owners: unknown[]) => ({ Name: 'owners', Resource: 'Owners', Row: owners });
  const notes = { Name: 'notes', Resource: 'Notes', Row: note('n1') };
  const answer = answerWith({
    Schema: {
      RecordSet: [
        { Resource: 'Parcels', ...schemaOf({ APN: 'int' }) },
        { Resource: 'Owners', ...schemaOf({ AGE: 'int' }) },
      ],
    },
    Data: {
      Resource: 'Parcels',
      Row: [
        { APN: '1' },
        { APN: '2', Link: ownersOf({ _QEL_ID: 'o1', AGE: '40', Link: notes }, { _QEL_ID: 'o2' }) },
      ],
    },
  });
  const sets = JSON2RecordSet(answer, 'APN');
  // Children are collected before the rows that hold them, so the notes inside an owner come ahead
  // of the owners.
  expect(sets.map((set) => set.getKeys())).toEqual([['1', '2'], ['n1'], ['o1', 'o2']]);
  expect(linksOf(sets[0], 'owners')).toEqual([
    [1, undefined],
    [2, ['o1', 'o2']],
  ]);
  expect(linksOf(sets[2], 'notes')).toEqual([
    ['o1', ['n1']],
    ['o2', undefined],
  ]);
  expect(valuesOf(sets[2], 'AGE')).toEqual([40, undefined]);
});

test('nested rows beyond what a set can take are linked all the same', () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const notesOf = (apn: number) => Array.from({ length: 5 }, (_, i) => ({ _QEL_ID: `${apn}_${i}` }));
  const Row = Array.from({ length: 500 }, (_, APN) => ({
    APN,
    Link: { Name: 'notes', Resource: 'Notes', Row: notesOf(APN) },
  }));
  // All 2500 notes go into one set, and the last parcel's five are at its very end. Where the set
  // doesn't know a key, the record is found by the row object itself, which works because
  // flattening passes on the same objects.
  const [parcels] = JSON2RecordSet(
    answerWith({ Schema: { RecordSet: { Resource: 'Parcels' } }, Data: { Row, Resource: 'Parcels' } }),
    'APN',
  );
  expect(linksOf(parcels, 'notes')[499]).toEqual([499, notesOf(499).map((note) => note._QEL_ID)]);
});

test('a bare list of rows takes the schema of the caller and keeps its links as they are', () => {
  const Link = [{ Name: 'owners', value: '0' }];
  const [set] = JSON2RecordSet([{ A: '1', Link }, { A: '2' }], null, 'Parcels', schemaOf({ A: 'int' }));
  expect(valuesOf(set, 'A')).toEqual([1, 2]);
  // Here the numbering column goes to the end, whereas an answer with an envelope has it in front.
  expect(set.getColumnNames()).toEqual(['A', '_QEL_ID']);
  expect(set.getByIndex(0)?.getProperty('link')).toBe(Link);
  expect(set.getByIndex(0)?.toJSON().record.A).toBe(1);
  // An empty list still gives one empty set, unlike a missing answer, which gives none.
  expect(JSON2RecordSet([]).map((empty) => empty.getCount())).toEqual([0]);
});

test('the data service links owners to parcels in both forms, with typed fields and shapes', async () => {
  const world = await openWorld();
  const Owners = {
    Class: 'Qel.Sorbel.Links.KeyLink',
    To: '$(ACCOUNT_NAME).Public.Property/Owners',
    FromKey: 'APN',
    ToKey: 'APN',
  };
  // Only OWNER_NAME is asked of the owners, yet each must also come with the APN that ties it to
  // its parcel.
  const query = {
    datasource: 'Wrenford.Public.Property/Parcels',
    fields: 'APN,ACRES,GEOMETRY,Owners(OWNER_NAME)',
    query: 'OWNER_NAME_2 is not null',
    maxRecords: 3,
    links: JSON.stringify({ Owners }),
  };
  for (const nested of [false, true]) {
    const [parcels] = JSON2RecordSet(await world.ask('GetQuery.aspx', { ...query, nested }), 'APN');
    expect(parcels.getCount()).toBe(3);
    for (const parcel of parcels.toArray()) {
      expect(parcel.val('ACRES')).toBeTypeOf('number');
      expect(parcel.val('GEOMETRY').getArea()).toBeGreaterThan(100);
      const owners = parcel.getProperty('link').Owners;
      // Two owners are expected for each parcel, both with its key. The flag stands on both sides
      // just to show in a failure which form broke.
      expect([nested, ...valuesOf(owners, 'APN')]).toEqual([nested, parcel.getKey(), parcel.getKey()]);
    }
  }
});
