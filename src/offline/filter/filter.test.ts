/*
 * Tests the data service's filters in both ways that the device applies them: judged against a
 * single row in memory, and written as SQL that runs on a real table. The two treat doubt
 * differently. A row is left out only when the judge is certain, whereas the SQL writer throws on
 * what it doesn't understand. The pattern matcher behind the judge is also tested by itself.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { openDatabase } from '../../platform/database/database.ts';
import { isLeftOut } from './judge.ts';
import { isLike } from './like.ts';
import { columnsOf, sqlOfFilter } from './sql.ts';

/**
 * The forms matter: numbers stand as text in ACRES and ROOMS but as a number in YEAR, SOLD is a
 * whole day while MET has a time, and CITY is empty rather than null.
 */
const row = {
  LAND_USE: 'Residential',
  ACRES: '0.25',
  YEAR: 1990,
  OWNER: "O'Neil, Ada",
  CITY: '',
  SOLD: new Date(2019, 4, 4),
  MET: new Date(2019, 4, 4, 9),
  _CREATEDDATE: new Date(2019, 4, 4),
  // As an edit that waits has them.
  VISITED: '2020-05-04T00:00:00',
  ROOMS: '10',
};

// False covers both "let through" and "can't tell". For ROOMS, "10" > "9" is false as text but
// true as numbers, so the row stays; = '9' fails both ways, so it goes.
test.each([
  ["LAND_USE = 'residential'", false],
  ["land_use <> 'Residential'", true],
  ["LAND_USE = 'Park' OR ACRES < 1 AND YEAR >= 1990", false],
  ["(LAND_USE = 'Park' OR ACRES < 1) AND NOT YEAR = 1990", true],
  ["UPPER(OWNER) LIKE 'O''NEIL%'", false],
  ["OWNER NOT LIKE '%Ada'", true],
  ["LAND_USE IN ('Park','Civic')", true],
  ['YEAR NOT BETWEEN 1950 AND 1980', false],
  ['CITY IS NOT NULL', true],
  ["CITY = 'Hern'", true],
  ["CITY = ''", false],
  ["CITY <> ''", true],
  ["CITY < 'Hern'", false],
  ["NOT CITY <> 'Hern'", true],
  ["ROOMS = '9'", true],
  ["SOLD < '2019-05-04' OR SOLD >= '2019-05-05 00:00:00.0'", true],
  ["SOLD = '2019-05-04'", false],
  ["VISITED IN ('5/3/2020', '2020-05-05')", true],
  // Nobody here can tell, unless the rest decides.
  ["APN = '11'", false],
  ["APN = '11' AND LAND_USE = 'Park'", true],
  ["SOLD > '2019-05-04'", false],
  ["MET > '2020-01-01'", false],
  ["_CREATEDDATE > '2020-01-01'", false],
  ["VISITED = '2020-05-04'", false],
  ["VISITED LIKE '2020-05-04 %'", false],
  ["ROOMS > '9'", false],
  ["LAND_USE <> 'RESIDENTIAL'", false],
  ["OWNER LIKE '[P-Z]%'", false],
  ["CITY <> 'Hern'", false],
  ['ACRES * 2 > 1', false],
  ['length(OWNER) > 90', false],
  ["LAND_USE = 'Park' ; DROP", false],
  ['', false],
])('%s leaves the row out: %s', (filter, isOut) => {
  expect(isLeftOut(row, filter)).toBe(isOut);
});

// Pieces may not overlap: in "elm%m street" the beginning takes 3 letters, but the end would have
// to start at 2. The last case has many pieces and no match, which would take very long if each
// were tried again elsewhere.
test.each([
  ['Elm Street', 'elm%', true],
  ['Elm Street', '%s_r%t', true],
  ['Elm Street', 'elm%m street', false],
  ['a\nb', 'a_b', true],
  ['aba', 'ab%ba', false],
  ['', '%%', true],
  ['100', '_', false],
  ['a'.repeat(20_000), `${'%a'.repeat(50)}%b`, false],
])('%s is like %s: %s', (text, pattern, isSo) => {
  expect(isLike(text, pattern)).toBe(isSo);
});

describe('as SQL', () => {
  const types = {
    ...{ ID: 'int', NAME: 'string', ACRES: 'double', FLOORS: 'float', _CFTID: 'string' },
    VISITED: 'datetime',
  };
  const columns = columnsOf(Object.entries(types).map(([name, type]) => ({ name, Datatype: { type } })));
  const database = openDatabase('filters');

  beforeAll(() => {
    database.transaction((transaction) => {
      // FLOORS has no declared type, so SQLite keeps '10' as text, and a comparison with 9 needs
      // the cast that the writer adds.
      transaction.execute('CREATE TABLE t (ID INTEGER, NAME, ACRES REAL, FLOORS, _CFTID, VISITED)');
      // VISITED comes with a space, with a "T" and as a bare day, and the rows hold both empty
      // texts and nulls, since the conditions must treat these alike.
      transaction.executeMany('INSERT INTO t VALUES (?, ?, ?, ?, ?, ?)', [
        [1, "O'Neil", 0.5, '10', '0231', '2026-05-04 00:00:00.0'],
        [2, '12', 3, '2', '02302', '2026-05-04T09:30:00'],
        [3, '', null, '', '0232', '2026-05-05'],
        [4, null, 7, null, null, ''],
        [6000, 'Åsa Müller-Østby', null, null, null, null],
      ]);
    });
  });

  // The last two cases test size: 40,001 texts exceed the 900 places and are bound as one JSON
  // value, and 5,000 tests joined in halves nest only about 13 deep. Their ids run from 4 to 5003,
  // so row 6000 stays out.
  test.each([
    ["name = 'O''Neil' OR \"ID\" = 2", [1, 2]],
    ["NAME LIKE 'o''n' + '%'", [1]],
    ['NAME = 12', [2]],
    ['NAME IN (12, 13) AND ID + 1 = 3', [2]],
    ["FLOORS > 9 AND FLOORS LIKE '10'", [1]],
    ['FLOORS IS NULL AND NAME IS NULL', [3, 4]],
    ['ACRES > 1 AND NOT ID = 4', [2]],
    ["name = 'ÅSA MÜLLER-ØSTBY' and name <> 'åsa müller'", [6000]],
    ["NAME <> 'åsa müller-østby' AND ID > 1", [2, 3]],
    ["NAME LIKE 'åsa%' AND NAME LIKE '%MÜLL%' AND NOT NAME LIKE 'ö%'", [6000]],
    ["NAME IN ('x', 'åsa müller-østby')", [6000]],
    ['ID / 2.0 BETWEEN 0.4 AND 1.2 and -ID < 0', [1, 2]],
    ["_CFTID LIKE '023%' AND _CFTID NOT LIKE '0231%'", [2, 3]],
    // Dates that the service has written, and the device.
    ["VISITED = '2026-05-04'", [1]],
    ["VISITED >= '2026-05-04' AND VISITED < '2026-05-05 00:00:00'", [1, 2]],
    ["VISITED BETWEEN '2026-05-04T09:30:00' AND '5/5/2026'", [2, 3]],
    ["VISITED IN ('2026-05-05T00:00:00', '2026-05-04 09:30:00.0')", [2, 3]],
    ["VISITED LIKE '2026-05-04 09%' AND VISITED LIKE '2026-05-04T09%'", [2]],
    ["VISITED <> '2026-05-04'", [2, 3]],
    ['VISITED IS NULL', [4, 6000]],
    ["date(VISITED) = date('2026-05-06', '-2 days')", [1, 2]],
    ["len(_CFTID) = 5 OR replace(upper(NAME), 'O', '') = '''NEIL'", [1, 2]],
    ['(1=0)', []],
    [`NAME IN ('O''NEIL'${`,'x'`.repeat(40_000)}) AND ID < 2`, [1]],
    [Array.from({ length: 5000 }, (_, i) => `ID = ${i + 4}`).join(' OR '), [4]],
  ])('%.60s finds %j', async (text, ids) => {
    const { sql, values } = sqlOfFilter(text, columns);
    const rows = await database.read(`SELECT ID FROM t WHERE ${sql} ORDER BY ID`, values);
    expect(rows.map((row) => row.ID)).toEqual(ids);
  });

  // Names are looked up in maps, so "constructor" isn't found as a built-in property would be on a
  // plain object.
  test.each([
    "NAME = 'a'; DROP TABLE t",
    'ID = 1 -- and more',
    'ID = 1 /* and more */',
    'ID = (SELECT 1)',
    'PASSWORD = 1',
    'ID" = 1 OR "1',
    "load_extension('x') = 1",
    "constructor('x') = 1",
    'ID = ',
    'NAME LIKE',
  ])('%s is refused', (text) => {
    expect(() => sqlOfFilter(text, columns)).toThrow(/not understood|no field|no function/);
  });
});
