/*
 * Runs the manager and its sources against a connection that only records what it is asked. Each
 * test then answers or fails the recorded requests by hand, in the order it needs, which makes
 * late, overtaken and failing answers easy to stage. The registries and the list of requests are
 * set up anew before each test; within one test the requests pile up, so their positions run on
 * from one question to the next. The three groups cover the merged list, the filling of query
 * templates and the contact queries.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { publish, publishGlobal } from '../../foundation/names/names.ts';
import { ApplicationObjects } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { ContactAutocomplete } from './contact-source.ts';
import { VantuAutocomplete } from './manager.ts';
import { ProximityAddressAutocomplete } from './proximity-source.ts';
import { AddressAutocomplete } from './template-source.ts';

/**
 * One recorded request; answer and fail are the very callbacks that the source passed to getJson.
 */
interface Asked {
  page: string;
  params: any;
  answer(value: unknown): void;
  fail(): void;
}
let asked: Asked[];

beforeEach(() => {
  asked = [];
  ApplicationObjects.addMap('m');
  ApplicationObjects.m.addObject('connectionID', 'MX');
  publishGlobal('connectionID', 'MX');
  publish('Qel.CommandContext', { mapName: 'm' });
  // Pixels count downward and latitude upward, hence the turned sign below: pixel (1, 2) becomes
  // longitude 1, latitude -2.
  const corner = (x: number, y: number) => ({ longitude: x, latitude: y });
  publishGlobal('map', {
    getWidth: () => 3,
    getHeight: () => 3,
    tryPixelToLocation: ({ x, y }: { x: number; y: number }) => corner(x, -y),
  });
  // Stored under the id that was registered as connectionID above, which is how the sources get to
  // it.
  Connections.MX = {
    _candy: 'token',
    accountSettings: [{ Name: 'FIPS', Property: '06,07' }],
    getJson: (page: string, params: any, answer: Asked['answer'], fail: Asked['fail']) =>
      asked.push({ page, params, answer, fail }),
  } as any;
});

/**
 * With y fixed at 0 only x decides the distance. The ids 2 and 1 make the table key "2_1".
 */
const address = (id: number, x: number, value = `${id} Oak`) => ({
  LOCATION_ID: id,
  ADDRESS_ID: 1,
  ADDR: value,
  _X_COORD: x,
  _Y_COORD: 0,
});
const setting = { displayField: '$(ADDR)', geocodeSourceName: 'parcels', keyName: 'ID', keyValue: '$(ADDR)' };

describe('the list of suggestions', () => {
  // One source with two resources, so every question that goes through makes two requests.
  const table = { _locate: { autocompletes: [{ ...setting, resourceList: ['Acct/A', 'Acct/B'] }] } } as any;
  let manager: VantuAutocomplete;
  const shown = vi.fn();
  // The table keys contain an underscore and so are no whole numbers; Object.values therefore
  // gives them in the order of insertion, which is the order shown.
  const texts = () => Object.values(shown.mock.lastCall![0]).map(({ value }: any) => value);

  beforeEach(() => {
    shown.mockClear();
    // No element has this id. The text in the box is then undefined both before and after, so the
    // manager's check for a changed text lets the lists pass.
    manager = new VantuAutocomplete({ locateBoxId: 'none' });
    manager.addCallback('autocompleteLoaded', shown);
    manager.handlelocatesloaded({ locates: table });
  });

  test('what was typed before the searches have come is asked for when they are there', () => {
    const box = document.body.appendChild(document.createElement('input'));
    box.id = 'early';
    box.value = '12 Oak';
    // Must come before the configuration: the manager asks at once only if the box has the focus
    // when the sources are made.
    box.focus();
    new VantuAutocomplete({ locateBoxId: 'early' }).handlelocatesloaded({ locates: table });
    expect(asked).not.toEqual([]);
    box.remove();
  });

  // The first text shrinks to "12 3", four characters where the manager wants five. The second
  // becomes "12 34" and just passes. The third has five with its blank and four once the source
  // has trimmed it, enough for both.
  test.each([
    ['  12  3', 0],
    ['12  34', 2],
    ['1234 ', 2],
  ])('for "%s" asks %i times', (text, times) => {
    manager.execute(text);
    expect(asked).toHaveLength(times);
  });

  test('grows with each answer, the nearest first, and drops what is overtaken', () => {
    manager.execute('12 oak');
    // Empties the record as well, so the requests of the second text start again at position 0.
    const overtaken = asked.splice(0);
    manager.execute('12 oaks');
    expect(overtaken[0].params.signal.aborted).toBe(true);
    overtaken[0].answer([[address(9, 0)]]);
    expect(shown).not.toHaveBeenCalled();
    asked[0].answer([[address(1, 0.5), address(2, 0.1)]]);
    expect(texts()).toEqual(['2 OAK', '1 OAK']);
    // Both new rows are nearer than the first two, yet 3 comes last: the manager appends what is
    // new and does not sort again, and the second "2 OAK" is dropped as known.
    asked[1].answer([[address(3, 0), address(2, 0)]]);
    expect(texts()).toEqual(['2 OAK', '1 OAK', '3 OAK']);
  });

  test('has each source once after another configuration has come', () => {
    manager.handlelocatesloaded({ locates: table });
    manager.execute('12 oak');
    // Sources kept from the first configuration would make this four.
    expect(asked).toHaveLength(2);

    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    // Placed ahead of the working entry to show that an unknown class is logged and the entries
    // after it still get their sources.
    const misspelt = { x: { autocompletes: [{ className: 'No.Such' }] } };
    manager.handlelocatesloaded({ locates: { ...misspelt, ...table } });
    expect(logged.mock.lastCall?.[0]).toContain("The autocomplete class 'No.Such' was not found.");
    logged.mockRestore();
    manager.execute('12 oak');
    // Two from before and two new ones, as the record was not emptied in between.
    expect(asked).toHaveLength(4);
  });

  test('hands over the record of the chosen address', () => {
    const select = vi.fn();
    const source = new ProximityAddressAutocomplete('m', null, table, select);
    // The table names no service for the resource, so key name and key value come from the
    // setting.
    source.handleSelect({}, { item: { row: address(1, 0), resource: 'Acct/A' } as any });
    expect(asked[0].params).toMatchObject({ keyName: 'ID', keyValue: '1 Oak' });
    asked[0].answer({ Response: { Results: { Data: { Row: { _QEL_ID: '5', GEOMETRY: 'POINT(1 2)' } } } } });
    const [result] = select.mock.lastCall![0].results;
    expect([result.resource, result.geometry, result.record.val('_QEL_ID')]).toEqual([
      'parcels',
      expect.stringMatching(/^POINT/),
      '5',
    ]);
  });
});

describe('query templates', () => {
  const query =
    "addr like '$(user_input)%' or (no = '$(number)' and st like '$(street)%') and f in ($(fips))";
  const autocompletes = [
    { ...setting, query, uniqueKey1: 'ADDR', uniqueKey2: 'ID', sortKey: 'ADDR' },
    { ...setting, query: "x = '$(user_input)'", uniqueKey1: 'ADDR', uniqueKey2: 'ID', sortKey: 'ADDR' },
  ];
  const source = () => new AddressAutocomplete('m', null, { _locate: { autocompletes } } as any, vi.fn());

  // "12" is too short. In "1 O'K x" only the first blank becomes [ ], and the quote is doubled.
  // "oak" has no number or street, so those placeholders stay, but the query is still asked. "1 "
  // leaves the street empty, which drops the first query because of its bare '%'.
  test.each([
    ['12', []],
    [
      "1 O'K x",
      [
        "ADDR LIKE '1[ ]O''K x%' OR (NO = '1' AND ST LIKE 'O''K x%') AND F IN ('06','07')",
        "X = '1[ ]O''K x'",
      ],
    ],
    [
      'oak',
      ["ADDR LIKE 'oak%' OR (NO = '$(NUMBER)' AND ST LIKE '$(STREET)%') AND F IN ('06','07')", "X = 'oak'"],
    ],
    ['1 ', ["X = '1[ ]'"]],
  ])('are filled with "%s"', (text, queries) => {
    source().getSource(text, vi.fn());
    expect(asked.map(({ params }) => params.query)).toEqual(queries);
  });

  test('answer together, each address once and in order', () => {
    const list = vi.fn();
    source().getSource('oak', list);
    const rows = (...Row: object[]) => ({ Response: { Results: { Data: { Row } } } });
    // The second query answers first and the list has to wait. ID 1 then comes from the first
    // setting, so "c" wins over "again", and sorting by ADDR gives A, B, C.
    asked[1].answer(rows({ ID: 1, ADDR: 'again' }, { ID: 3, ADDR: 'a' }));
    expect(list).not.toHaveBeenCalled();
    asked[0].answer(rows({ ID: 1, ADDR: 'c' }, { ID: 2, ADDR: 'B' }));
    expect(list.mock.lastCall![0].map(({ value }: any) => value)).toEqual(['A', 'B', 'C']);
  });
});

describe('contacts', () => {
  const settings: any = { datasource: 'acct/contacts', fields: 'SURNAME', displayField: '$(SURNAME)' };

  // "12" leads to no request, "12X" to one by name, and "12E45" to two, one by name and one by
  // number.
  test.each([
    ["o'b%", ["(GIVENNAME LIKE 'O''B%' OR SURNAME LIKE 'O''B%')"]],
    ['ada ell ', ["(GIVENNAME LIKE 'ADA%' AND (SURNAME LIKE 'ELL%'))"]],
    ['ada ', ["(GIVENNAME LIKE 'ADA%')"]],
    [
      '(55) 5-0',
      [
        "((WORKNUMBER LIKE '%555%' AND WORKNUMBER LIKE '%0%') OR (CELLNUMBER LIKE '%555%' AND CELLNUMBER LIKE '%0%'))",
      ],
    ],
    ['12', []],
    ['12E45', [expect.stringContaining("GIVENNAME LIKE '12E45%'"), expect.stringContaining("'%124%'")]],
    ['12X', [expect.stringContaining('GIVENNAME')]],
  ])('are asked for with "%s"', (text, queries) => {
    new ContactAutocomplete('m', settings).getSource(text, vi.fn());
    expect(asked.map(({ params }) => params.query)).toEqual(queries);
  });

  test('come in the order of the queries, and not at all when one fails', () => {
    const list = vi.fn();
    const rows = (SURNAME: string) => ({
      Response: { Results: { Data: { Row: { _QEL_ID: SURNAME, SURNAME } } } },
    });
    const source = new ContactAutocomplete('m', settings);
    source.getSource('12E45', list);
    asked[1].answer(rows('B'));
    // Answered last but listed first, and in a single call with both contacts.
    asked[0].answer(rows('A'));
    expect(list.mock.calls.map(([found]) => found.map(({ value }: any) => value))).toEqual([['A', 'B']]);
    source.getSource('12E45', list);
    // These are the requests of the second question. Its failure brings one null, and the answer
    // after it brings no further call.
    asked[2].fail();
    asked[3].answer(rows('B'));
    expect(list.mock.calls.slice(1)).toEqual([[null]]);
  });
});
