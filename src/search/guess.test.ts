/*
 * Checks isGuess against one found record, with typed texts that its values bear out and others
 * that they don't.
 */
import { expect, test } from 'vitest';
import { isGuess } from './guess.ts';

const oakRow = {
  ADDRESS: '137 Oak Row',
  CITY: 'Wrenford',
  APN: '11-100-01',
  GEOMETRY: 'POLYGON((1 2, 3 4))',
};

// "13" doesn't count as found inside "137", and "polygon" occurs only in GEOMETRY, which is left
// out.
test.each([
  ['137 oak', false],
  ['OAK ROW', false],
  ['137 Oak Rw.', false],
  ['11-100-01', false],
  ['óak', false],
  ['', false],
  ['fenn', true],
  ['139 oak row', true],
  ['13 oak', true],
  ['polygon', true],
])('"%s" has led to 137 Oak Row only by a guess: %s', (typed, expected) => {
  expect(isGuess(typed, oakRow)).toBe(expected);
});
