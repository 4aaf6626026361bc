/*
 * Sends queries to the engine against a small table and checks which rows come back, in what form,
 * or with what error. The table is filled once and shared by the tests. One helper turns the
 * engine's callback into a promise, so that a failure can be awaited like an answer.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { openDatabase } from '../../platform/database/database.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { HandleRequest, type LocalAnswer, type LocalQuery } from './engine.ts';

const field = (name: string, type = 'string', more = {}) => ({ name, Datatype: { type }, ...more });

const metadata = {
  Schema: {
    ElementType: {
      KeyFields: 'ID',
      AttributeType: [
        field('ID', 'int'),
        field('BLOCK'),
        field('NAME'),
        field('GREETING', 'string', { script: "'Hi ' + record.val('NAME')", sourceFields: 'NAME,NICKNAME' }),
        field('GEOMETRY', 'wkt'),
        ...['_XMIN', '_YMIN', '_XMAX', '_YMAX'].map((name) => field(name, 'double')),
        field('_STATUS'),
      ],
    },
  },
};

/** Squares of one degree, in a row from west to east; the triangle's box is no smaller. */
const square = (x: number) => `POLYGON((${x} 0,${x} 1,${x + 1} 1,${x + 1} 0,${x} 0))`;
/**
 * Its slanted side runs where x - 20 + y = 1. The point 20.9 0.9 gives 1.8, so it is in the box
 * but outside the shape; 20.1 0.1 gives 0.2 and is inside.
 */
const triangle = 'POLYGON((20 0,20 1,21 0,20 0))';

beforeAll(async () => {
  await loadScriptHost();
  openDatabase('engine').transaction((transaction) => {
    const columns =
      'ID INTEGER, BLOCK, NAME, GREETING, GEOMETRY, _XMIN REAL, _YMIN REAL, _XMAX REAL, _YMAX REAL';
    transaction.execute(
      `CREATE TABLE "lots 1" (${columns}, _STATUS, _SEQ_ID INTEGER PRIMARY KEY AUTOINCREMENT)`,
    );
    // Values stand in the order of the columns. GREETING is stored as null, so a greeting in an
    // answer must have been calculated; the null for _SEQ_ID has SQLite number the row.
    const row = (id: number, block: string, name: string, x: number, shape = square(x), state = 'Active') => [
      ...[id, block, name, null, shape, x, 0, x + 1, 1, state, null],
    ];
    // The deleted row shares the square of row 1, so searches there would show it if its state
    // were ignored.
    transaction.executeMany(`INSERT INTO "lots 1" VALUES (${Array(11).fill('?').join()})`, [
      row(1, 'A', 'Ada', 0),
      row(2, 'A', 'ben', 10),
      row(3, 'B', 'Cleo', 20, triangle),
      row(4, 'B', '', 30),
      row(5, 'B', 'Gone', 0, square(0), 'Deleted'),
    ]);
  });
});

const ask = (query: LocalQuery) =>
  new Promise<LocalAnswer>((resolve, reject) => {
    // The query comes last so that a case can replace a default, such as the table name.
    const params = { dbName: 'engine', tableName: 'lots 1', datasource: 'a/lots', metadata, ...query };
    HandleRequest(params, (failure, output) => (failure ? reject(failure) : resolve(output!)));
  });

/**
 * Row is a list for several rows, the bare row for one and null for none.
 */
const rowsOf = (answer: any): any[] => [answer.Response.Results.Data.Row ?? []].flat();

// Keys replace the query, and a key with too few parts is skipped: of A:2,B,B:1,B:4 only the first
// and last find rows. The sort direction holds for the first field alone, so BLOCK descends while
// ID still ascends. In the last case the limit of 2 counts after the exclusion, or row 2 would use
// up a place and leave only row 1.
test.each<[LocalQuery, number[]]>([
  [{}, [1, 2, 3, 4]],
  [{ query: "NAME > 'B'", subquery: "BLOCK = 'B'" }, [3]],
  [{ query: 'ID = 1', keyName: 'ID', keyValue: '2,3' }, [2, 3]],
  [{ keyName: 'NAME', keyValue: '' }, [4]],
  [{ keyName: 'ID', keyValue: '' }, []],
  [{ keyName: 'BLOCK,ID', keyValue: 'A:2,B,B:1,B:4' }, [2, 4]],
  [{ orderBy: 'BLOCK,ID', sortDir: 'desc' }, [3, 4, 1, 2]],
  // Texts are compared and sorted without regard to letter case.
  [{ query: "NAME = 'ADA' OR NAME IN ('Ben')", orderBy: 'NAME', sortDir: 'desc' }, [2, 1]],
  [{ orderBy: 'NAME' }, [4, 1, 2, 3]],
  [{ keyName: 'NAME,ID', keyValue: 'BEN:2,Cleo:1' }, [2]],
  [{ keyName: 'NAME', keyValue: ['CLEO', ...Array(40_000).fill('none')] }, [3]],
  [{ maxRecords: '2' }, [1, 2]],
  [{ maxRecords: -1 }, [1, 2, 3, 4]],
  [{ inGeo: 'POINT(20.9 0.9)', intersectionType: 0 }, [3]],
  [{ inGeo: 'POINT(20.9 0.9)' }, []],
  [{ inGeo: 'POINT(20.1 0.1)' }, [3]],
  [{ inGeo: 'POINT(1.001 0.5)', bufferDist: 1, bufferUnit: 2 }, [1]],
  [{ inGeo: 'POINT(0.5 0.5)|POINT(30.5 0.5)' }, [1, 4]],
  [{ inGeo: 'GEOMETRYCOLLECTION(POINT(0.5 0.5), POINT(30.5 0.5)), POINT(10.5 0.5)' }, [1, 2, 4]],
  [{ inGeo: 'POLYGON((0 0,0 1,40 1,40 0,0 0))', exGeo: square(10), maxRecords: 2 }, [1, 3]],
])('%j finds %j', async (query, ids) => {
  expect(rowsOf(await ask(query)).map((row) => row.ID)).toEqual(ids);
});

test('a row has the fields that were asked for, calculated ones too, and what they need', async () => {
  // Names are matched without regard to spaces and letter case. PASSWORD is no declared field and
  // is left out, while the key field ID comes along unasked.
  const [row] = rowsOf(await ask({ fields: 'GREETING, BLOCK,name,PASSWORD', maxRecords: 1 }));
  expect(row).toEqual({ ID: 1, BLOCK: 'A', NAME: 'Ada', GREETING: 'Hi Ada' });
  expect(Object.keys(rowsOf(await ask({ fields: 'none', maxRecords: 1 }))[0])).toEqual(['ID']);
});

test('other outputs are written on request', async () => {
  const answer = await ask({ output: 'GeoJson', fields: 'ID,GEOMETRY', keyName: 'ID', keyValue: '3' });
  expect(answer).toMatchObject({ features: [{ geometry: { type: 'Polygon' }, properties: { ID: 3 } }] });
  expect(await ask({ output: 'csv', fields: 'ID,NAME', maxRecords: 1 })).toBe('ID,NAME\n"1","Ada"\n');
});

// A lone incomplete key is an error, since no usable key remains. The name "constructor" is one
// that plain objects inherit, so it must not pass for a known processor.
test.each<[LocalQuery, RegExp]>([
  [{ query: 'ID = 1; DROP TABLE x' }, /not understood/],
  [{ keyName: 'ID" = 1 --', keyValue: '1' }, /no field/],
  [{ keyName: 'BLOCK,ID', keyValue: 'A' }, /None of the keys/],
  [{ orderBy: '(SELECT 1)' }, /no field/],
  [{ inGeo: 'POLYGON((' }, /./],
  [{ exGeo: 'nowhere' }, /./],
  [{ tableName: 'none' }, /no such table/],
  [{ output: 'IndexedDb' }, /indexedDB/],
  [{ recordProcessors: '{' }, /JSON/],
  [{ recordProcessors: '{"type": "constructor"}' }, /"constructor" is not present/],
  [{ recordProcessors: '[{"type": "AttributeLinker"}]' }, /not available/],
])('%j ends with an error', async (query, reason) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await expect(ask(query)).rejects.toThrow(reason);
});
