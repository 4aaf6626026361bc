/*
 * Runs the address and keyword searches against a fake connection, and checks on its own the rule
 * that chooses between two questions asked side by side. The fake notes each address and replies
 * at once with whatever `answer` holds, so a test sets the answer, runs a command and reads the
 * last call of one shared spy without waiting. The commands are shared too, which is why the spy
 * is hooked on before each test and taken off afterwards.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { publishGlobal } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { type AddressRequest, addressLocate } from './address-locate.ts';
import { decide } from './context-query.ts';
import { fieldValueLocate, type KeywordRequest, keywordQuery } from './keyword-query.ts';

const asked: URL[] = [];
let answer: unknown;
const outcome = vi.fn();

beforeEach(() => {
  // The same name under which the fake connection is registered below; the commands find it
  // through this global.
  publishGlobal('connectionID', 'MX');
  publishGlobal('MAPKEY', 'key');
  // Four different numbers, so that the expected `mapView` of "1,2,3,4" proves the order south,
  // west, north, east.
  const view = { getSouth: () => 1, getWest: () => 2, getNorth: () => 3, getEast: () => 4 };
  publishGlobal('map', { getBounds: () => view });
  Connections.MX = {
    _candy: 'token',
    getBaseUrl: () => 'https://service.test/',
    getJson(address: string, success: (answer: unknown) => void, fail: (failure: unknown) => void) {
      asked.push(new URL(address));
      // An `Error` as the answer plays a failed request; everything else is a success.
      if (answer instanceof Error) fail(answer);
      else success(answer);
    },
  } as any;
  for (const locate of [addressLocate, keywordQuery]) locate.addCallback('locateCompleted', outcome);
});
afterEach(() => {
  // Without this the spy would stay on the shared commands beyond its test.
  for (const locate of [addressLocate, keywordQuery]) locate.removeCallback(outcome);
  outcome.mockClear();
  // Emptied in place, because the fake connection pushes to this very array.
  asked.length = 0;
});

/**
 * The envelope of a service answer. A bare object stands for a single row, an array for several or
 * none.
 */
const rows = (Row: unknown) => ({ Response: { Results: { Data: { Row } } } });

describe('an address', () => {
  const service: any = {
    parcels: { name: 'getbykey', datasource: 'Acct/Parcels', keyname: 'APN', keyvalue: '$(APN),$(UNIT)' },
  };
  const locate = (found: unknown, params: Partial<AddressRequest> = {}) => {
    answer = found;
    addressLocate.exec({ userInput: 'Smith & Sons Rd', service, ...params });
    return outcome.mock.lastCall![0].results;
  };
  const place = { ADDRESS: '1 Main St', CITY: 'Town', STATE: 'CA', GEOMETRY: 'POINT(1 2)' };

  test('is asked for within the view', () => {
    locate(rows([]), { constraintGeo: 'POINT(1 1)' });
    // The ampersand of the typed text is expected to be sent as "and".
    expect(Object.fromEntries(asked[0].searchParams)).toEqual({
      query: 'Smith and Sons Rd',
      MX_CANDY: 'token',
      resources: 'CUSTOM,PARCELS,STREET_CENTERLINE,ZIP9,ZIP7,ZIP5',
      host: 'https://service.test/',
      mapView: '1,2,3,4',
      bingCredentials: 'key',
      constraintGeo: 'POINT(1 1)',
    });
    expect(outcome.mock.lastCall).toEqual([{}]);
  });

  test('that is the only one is known by the key of its source', () => {
    const [parcel] = locate(rows({ ...place, DATASOURCE: 'PARCELS', APN: '123', UNIT: '', xMin: '1' }));
    // `keyvalue` names two fields, which are joined by ": "; the empty UNIT leaves the separator
    // at the end.
    expect(parcel).toMatchObject({ resource: 'PARCELS', keyValue: '123: ', connectionId: 'MX' });
    expect([parcel.record.getResourceName(), parcel.record.val('APN')]).toEqual(['Acct/Parcels', '123: ']);
    // No service is configured for this source, so there is no key field: the record is named
    // after its `EntityType` and the address serves as the key.
    const [town] = locate(rows({ ...place, DATASOURCE: 'BING', EntityType: 'Address' }));
    expect([town.record.getResourceName(), town.record.getKeyField(), town.keyValue]).toEqual([
      'Address',
      '',
      '1 Main St, Town, CA',
    ]);
  });

  test('that is one of several is known by its label, unless it is a parcel', () => {
    const found = locate(
      rows([
        { ...place, DATASOURCE: 'Parcels', APN: '9' },
        { ...place, DATASOURCE: 'STREET' },
      ]),
      { service: { parcels: { ...service.parcels, keyvalue: '$(APN)' } } },
    );
    // In a list the source comes in lower case and the parts of the address are joined by spaces,
    // where a single result has commas.
    expect(found.map(({ keyValue, resource, label }: any) => [keyValue, resource, label])).toEqual([
      ['9', 'parcels', '1 Main St Town CA'],
      ['1 Main St Town CA', 'street', '1 Main St Town CA'],
    ]);
  });

  test('that could not be asked for ends like one that is not there', () => {
    locate(new Error('offline'));
    // A failed address request gives the same empty outcome as an answer without rows; the keyword
    // query reports `error` instead.
    expect(outcome.mock.calls).toEqual([[{}]]);
  });
});

describe('a keyword query', () => {
  const query = (found: unknown, userInput = "O'Brien") => {
    answer = found;
    const service = {
      name: 'getquery',
      datasource: 'Acct/P',
      query: "N = '$(USER_INPUT)'",
      tag: '$(USER_INPUT)',
    };
    keywordQuery.exec({ userInput, service, keyField: 'apn', mapName: 'm' } as KeywordRequest);
    return outcome.mock.lastCall![0];
  };

  test('keeps the text inside of its quotes', () => {
    // The quote has to be doubled inside the literal, and `$&` would turn into the placeholder if
    // it were taken as a replacement pattern.
    query(rows([]), "O'B$&");
    expect(asked[0].href).toMatch(/getquery\.aspx\?datasource=.*&query=.*&tag=/);
    expect(asked[0].searchParams.get('query')).toBe("N = 'O''B$&'");
    expect(asked[0].searchParams.get('tag')).toBe("O'B$&");
  });

  test('gives the whole record of one row, and the keys of several', () => {
    const [one] = query(rows({ APN: '7', NAME: 'x', GEOMETRY: 'POINT(1 2)' })).results;
    expect([one.keyValue, one.record.val('NAME'), one.record.getKeyField(), one.mapName]).toEqual([
      '7',
      'x',
      'apn',
      'm',
    ]);
    const several = query(rows([{ APN: '7', NAME: 'x' }, { APN: '8' }])).results;
    // NAME is in the first row, yet its record does not know it: records made from a list hold the
    // key field alone.
    expect(several.map(({ label, record }: any) => [label, record.val('apn'), record.val('NAME')])).toEqual([
      ['7', '7', undefined],
      ['8', '8', undefined],
    ]);
    expect(query(new Error('Timeout'))).toEqual({ error: true });
  });

  test('is made from "datasource:field:value", when the field is one', () => {
    answer = rows([]);
    // The blanks around the field go, the second colon stays in the value and the quote is
    // doubled.
    fieldValueLocate.exec({ userInput: "MX.P/Parcels: APN :12:3'4" });
    // Here the field is more than one word, so nothing is asked and the list below holds a single
    // address.
    fieldValueLocate.exec({ userInput: "MX.P/Parcels:APN='1' OR A:12" });
    expect(asked.map((address) => address.searchParams.get('query'))).toEqual(["APN LIKE '12:3''4._-'"]);
  });
});

// The rows pin both borders: 500 records in the area are enough to prefer it and 499 are not,
// while a whole answer that reaches 5000 is not used even if the area failed. Being late ends the
// waiting, except where the whole answer is at the limit and the area is still open.
test.each([
  // [whole resource, area, time is up, answer]
  ['answered 900', 'answered 500', false, 'area'],
  ['answered 900', 'answered 499', false, 'whole'],
  ['answered 5000', 'answered 3', false, 'area'],
  ['answered 5000', 'failed', false, 'nothing'],
  ['failed', 'answered 0', false, 'nothing'],
  ['failed', 'answered 1', false, 'area'],
  ['failed', 'failed', false, 'failure'],
  ['answered 10', 'asked', false, 'wait'],
  ['answered 10', 'asked', true, 'whole'],
  ['answered 5000', 'asked', true, 'wait'],
  ['failed', 'asked', true, 'failure'],
  ['asked', 'answered 0', true, 'area'],
  ['asked', 'asked', true, 'nothing'],
])('whole resource %s, area %s, late %s: %s', (whole, area, isLate, expected) => {
  // "answered 900" becomes a state with the count 900, "asked" one with a phase only. The name
  // serves as answer or failure, so the verdict shows which question was chosen.
  const stateOf = (text: string, name: string): any => {
    const [phase, count] = text.split(' ');
    if (phase === 'failed') return { phase, failure: name };
    return count === undefined ? { phase } : { phase, count: Number(count), answer: name };
  };
  const decision: any = decide(stateOf(whole, 'whole'), stateOf(area, 'area'), isLate, {
    enough: 500,
    limit: 5000,
  });
  // No decision at all reads as "wait", a decision without an answer as "nothing".
  const told = decision && ('failure' in decision ? 'failure' : (decision.answer ?? 'nothing'));
  expect(told ?? 'wait').toBe(expected);
});
