/*
 * Checks the signed shift that brings a span into a room.
 */
import { expect, test } from 'vitest';
import { shiftInto } from './in-sight.ts';

test.each([
  ['that lies in the room stays', [20, 40], [0, 100], 0],
  ['below the room moves up to its edge', [90, 130], [0, 100], -30],
  ['above the room moves down to its edge', [-15, 5], [0, 100], 15],
  ['that is longer than the room fills it', [60, 300], [0, 100], -60],
  ['that fills the room already stays', [-50, 300], [0, 100], 0],
] as const)('a record %s', (_where, span, room, shift) => {
  // For [60, 300] the ways are -60 and -200; the shorter already fills the room.
  expect(shiftInto(span, room)).toBe(shift);
});
