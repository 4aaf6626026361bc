/*
 * Checks how bucket answers become rows and shapes, for the binary form and for buckets published
 * as files. The small builders at the top put binary answers together byte by byte: values go into
 * rows, rows are joined to an answer, and decode hands that to decodeBucket with an empty shell
 * for the reply. A row of columns has to come before the rows of values, which carry no names or
 * types themselves. The last test replaces fetch and goes through PublishMeridax instead.
 */
import { encode } from 'geobuf';
import Pbf from 'pbf';
import { afterEach, expect, test, vi } from 'vitest';
import { inTimeZone } from '../../../testing/time-zone.ts';
import { rowsOf } from '../bucket-row.ts';
import { wktOf } from '../flat-shapes.ts';
import { BdsFormatter } from './bds.ts';
import { decodeBucket } from './decode.ts';
import type { PublishedLayer } from './messages.ts';
import { PublishMeridax } from './published-buckets.ts';
import { wkbReader } from './wkb-reader.ts';

afterEach(() => vi.restoreAllMocks());

const bytes = (hex: string) => Uint8Array.from(hex.match(/\w\w/g) ?? [], (pair) => Number.parseInt(pair, 16));
/**
 * Writes one byte for a character, so it suits just codes up to 255; ñ becomes the single byte
 * 241.
 */
const text = (characters: string) => Uint8Array.from(characters, (character) => character.charCodeAt(0));

function numbers(kind: 'Uint32' | 'Int32' | 'Float64' | 'BigInt64', ...values: any[]): Uint8Array {
  const size = kind.endsWith('64') ? 8 : 4;
  const view = new DataView(new ArrayBuffer(size * values.length));
  // The last argument asks for the lowest byte first, whatever the device's own order is.
  for (const [i, value] of values.entries()) (view as any)[`set${kind}`](i * size, value, true);
  return new Uint8Array(view.buffer);
}

const joined = (...parts: Uint8Array[]) => Uint8Array.from(parts.flatMap((part) => [...part]));
const row = (type: number, ...parts: Uint8Array[]) => {
  const payload = joined(...parts);
  // The header holds the type in its upper two bits and the payload's length in the lower 30. Type
  // 1 with 12 bytes is 0x4000000C, written as 0C 00 00 40. Types 2 and 3 reach the sign bit, and
  // the shift by 0 makes the number positive again.
  return joined(numbers('Uint32', ((type << 30) | payload.length) >>> 0), payload);
};
/**
 * The length before a name also counts the type byte behind it. For abc and defgh the payload is 4
 * + 4 + 4 + 6 = 18 bytes, hence the 12 in hex that the first test expects.
 */
const columns = (...entries: [name: string, type: number][]) =>
  row(
    0,
    ...entries.map(([name, type]) =>
      joined(numbers('Uint32', name.length + 1), text(name), Uint8Array.of(type)),
    ),
  );
/**
 * An empty value still takes its four bytes of length, so the values behind it stay with their
 * columns.
 */
const values = (...entries: Uint8Array[]) =>
  row(1, ...entries.map((value) => joined(numbers('Uint32', value.length), value)));

const wkbPoint = (x: number, y: number) => joined(bytes('01 01000000'), numbers('Float64', x, y));
const nothing = new Uint8Array(0);

function decode(...rows: Uint8Array[]) {
  const shell = { Response: { Results: { Data: {}, totalRecords: 0, datasource: 'Parcels' } } };
  const answer = joined(...rows).buffer as ArrayBuffer;
  return decodeBucket([shell, answer, { cftid: '0231', query: 'q' }, null, 1]);
}

test('rows are written as the service documents them', () => {
  expect(columns(['abc', 0], ['defgh', 6]).slice(0, 4)).toEqual(bytes('12000000'));
  expect(row(1, new Uint8Array(12)).slice(0, 4)).toEqual(bytes('0C000040'));
});

/**
 * Dates count in steps of 100 nanoseconds, and this is the count at the start of 1970: 10_000 more
 * is one millisecond later.
 */
const EPOCH = 621355968000000000n;
/**
 * Added to a count, this bit marks universal time. Without it the count gives the clock time of
 * the device's own zone.
 */
const UTC = 2n ** 62n;
// The values lie where a wrong reading would show: 200 and 4_000_000_000 would turn negative if
// read as signed, and a bool of 2 is true as well. An empty value becomes an empty text even in a
// column of numbers.
test.each([
  ['int', 0, numbers('Int32', -5), -5],
  ['double', 1, numbers('Float64', 0.1), 0.1],
  ['text with an accent', 2, text('Peña'), 'Peña'],
  ['bool', 3, Uint8Array.of(2), true],
  ['byte', 4, Uint8Array.of(200), 200],
  ['uint', 5, numbers('Uint32', 4_000_000_000), 4_000_000_000],
  ['long', 9, numbers('BigInt64', -(2n ** 53n)), -(2 ** 53)],
  ['local time', 8, numbers('BigInt64', EPOCH + 10_000n), new Date(1970, 0, 1, 0, 0, 0, 1)],
  ['universal time', 11, numbers('BigInt64', UTC + EPOCH + 10_000n), new Date(1)],
  ['universal time before 1970', 8, numbers('BigInt64', UTC + EPOCH - 10_000_000n), new Date(-1000)],
  ['nothing', 0, nothing, ''],
])('%s is read', (_what, type, value, expected) => {
  expect(rowsOf(decode(columns(['A', type]), values(value)).json as any)).toEqual([{ A: expected }]);
});

test('a date without a zone is the same day wherever the device is', () =>
  inTimeZone('America/New_York', () => {
    // The steps added are 86,400,000 milliseconds, one day. Read as universal time, this would be
    // the evening of January 1 in New York.
    const day = numbers('BigInt64', EPOCH + 864_000_000_000n);
    expect(rowsOf(decode(columns(['A', 8]), values(day)).json as any)).toEqual([{ A: new Date(1970, 0, 2) }]);
  }));

// Heights and reference systems don't appear in the text, and very small or large numbers keep the
// exponent form that JavaScript gives them.
test.each([
  ['a point', wkbPoint(1, 2), 'POINT(1 2)'],
  [
    'a point with a height and a reference system',
    joined(bytes('01 010000A0 E6100000'), numbers('Float64', 1, 2, 3)),
    'POINT(1 2)',
  ],
  [
    'an area',
    joined(bytes('01 03000000 01000000 04000000'), numbers('Float64', 0, 0, 1, 0, 1, 1, 0, 0)),
    'POLYGON((0 0,1 0,1 1,0 0))',
  ],
  [
    'a collection',
    joined(
      bytes('01 07000000 02000000'),
      wkbPoint(1, 2),
      bytes('01 02000000 02000000'),
      numbers('Float64', 0, 0, 1e-7, 1e21),
    ),
    'GEOMETRYCOLLECTION(POINT(1 2),LINESTRING(0 0,1e-7 1e+21))',
  ],
  [
    'several points',
    joined(bytes('01 04000000 02000000'), wkbPoint(1, 2), wkbPoint(3, 4)),
    'MULTIPOINT((1 2),(3 4))',
  ],
])('%s becomes a text', (_what, wkb, expected) => {
  expect(wkbReader.toWKT(wkb)).toBe(expected);
});

test('unreadable rows are left out, and geometries stay with their rows', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The second geometry is cut to 12 of its 21 bytes, which costs the whole row. The third is
  // empty, which is no error: its row stays, with an empty text for the geometry.
  const { json, shapes, error } = decode(
    columns(['ID', 0], ['GEOMETRY', 6]),
    values(numbers('Int32', 1), wkbPoint(1, 1)),
    values(numbers('Int32', 2), wkbPoint(2, 2).slice(0, 12)),
    values(numbers('Int32', 3), nothing),
    values(numbers('Int32', 4), wkbPoint(4, 4)),
  );
  expect(error).toBeNull();
  // The count follows the rows that were kept, not the 0 of the shell.
  expect(json.Response.Results!.totalRecords).toBe(3);
  expect(rowsOf(json as any).map(({ ID }) => ID)).toEqual([1, 3, 4]);
  // Shapes are numbered like the kept rows, so index 2 belongs to ID 4. A gap left for the dropped
  // row would shift the geometries behind it.
  expect([0, 1, 2].map((index) => wktOf({ shapes: shapes!, index }))).toEqual([
    'POINT(1 1)',
    '',
    'POINT(4 4)',
  ]);
});

// Rows read before an error are kept and the error is told beside them. A single row stands in Row
// by itself, not in a list, and without rows Row is undefined. The half row announces 12 bytes and
// brings one.
test.each([
  ['only columns', [columns(['A', 0])], undefined, null],
  ['one row', [columns(['A', 0]), values(numbers('Int32', 1))], { A: 1 }, null],
  [
    'an error after a row',
    [columns(['A', 0]), values(numbers('Int32', 1)), row(3, text('Gone'))],
    { A: 1 },
    'Gone',
  ],
  ['an error without words', [row(2, text('?'))], undefined, 'row type 2 not supported!'],
  [
    'half a row at the end',
    [columns(['A', 0]), values(numbers('Int32', 1)), bytes('0C000040 00')],
    { A: 1 },
    expect.any(String),
  ],
  ['a web page', [text('<!doctype html><p>Please sign in')], undefined, expect.any(String)],
])('an answer of %s', (_what, rows, expected, error) => {
  const reply = decode(...rows);
  expect(reply.json.Response.Results!.Data!.Row).toEqual(expected);
  expect(reply.error).toEqual(error);
});

test('values need columns', () => {
  expect(() => new BdsFormatter().deserialize(values(nothing))).toThrow(
    'Columns must be deserialized first.',
  );
});

// Geometries and attributes are joined by _QEL_ID. The number 7 finds its APN, while the text 7 is
// expected without one. The attributes of 8 have no geometry and make no row.
test('a published bucket is put together from two files', async () => {
  const geometries = encode(
    {
      type: 'FeatureCollection',
      features: [
        { type: 'Feature', geometry: { type: 'Point', coordinates: [1, 2] }, properties: { _QEL_ID: 7 } },
        { type: 'Feature', geometry: { type: 'Point', coordinates: [3, 4] }, properties: { _QEL_ID: '7' } },
      ],
    },
    new Pbf(),
  );
  const attributes = `${JSON.stringify([
    {
      FIELDS: ['_QEL_ID', 'APN'],
      VALUES: [
        [7, '11-1'],
        [8, '11-2'],
      ],
    },
  ])}\r\n`;
  const asked: string[] = [];
  vi.spyOn(window, 'fetch').mockImplementation(async (address) => {
    asked.push(String(address));
    return new Response(String(address).includes('/pmx/') ? new Uint8Array(geometries) : attributes);
  });
  const layer: PublishedLayer = {
    MX_CANDY: 'a&b',
    pmx_jsonUrl: 'https://data.test/',
    attr_jsonUrl: 'https://data.test/',
    layer: 'Acct/Parcels',
    layerAttr: null,
    fields: '_QEL_ID,APN',
    sdmParams: { resourceName: 'Acct/Parcels' },
  };
  const answer = await new Promise<any>((resolve) =>
    new PublishMeridax(layer).getBucket('0231', layer.fields, resolve),
  );
  // The & in the value has to be escaped, or it would begin another parameter. With layerAttr
  // null, both addresses name the same layer.
  expect(asked).toEqual([
    'https://data.test/pmx/Acct/Parcels?storageId=0231&MX_CANDY=a%26b',
    'https://data.test/attrChaining/Acct/Parcels?storageId=0231&attr=_QEL_ID%2CAPN&MX_CANDY=a%26b',
  ]);
  // Here recordFrom is a text and recordTo the index of the last row, so two records end at 1.
  expect(answer.Response.Results).toMatchObject({
    Data: {
      Row: [
        { _QEL_ID: 7, APN: '11-1', GEOMETRY: 'POINT (1 2)' },
        { _QEL_ID: '7', GEOMETRY: 'POINT (3 4)' },
      ],
    },
    recordFrom: '0',
    recordTo: 1,
    totalRecords: 2,
  });
});
