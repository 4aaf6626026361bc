/*
 * Judges one row by many filters. True means that the filter certainly leaves the row out; false
 * covers both a row that matches and a filter that can't be decided on the device.
 */
import { expect, test } from 'vitest';
import { isLeftOut } from './filter-text.ts';

const row = {
  LAND_USE: 'Residential',
  ACRES: '0.25',
  YEAR: 1990,
  OWNER: "O'Neil, Ada",
  CITY: '',
  SOLD: new Date(0),
  // As an edit that waits has them.
  VISITED: '2020-05-04T00:00:00',
  ROOMS: '10',
};

// AND binds tighter than OR, so the third filter holds through 0.25 < 1 and 1990 >= 1990. `ROOMS >
// '9'` stays open: 10 is above 9 as a number, but '10' sorts before '9' as text.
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
  // Nobody here can tell, unless the rest decides.
  ["APN = '11'", false],
  ["APN = '11' AND LAND_USE = 'Park'", true],
  ["SOLD > '2020-01-01'", false],
  ["VISITED = '2020-05-04'", false],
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
