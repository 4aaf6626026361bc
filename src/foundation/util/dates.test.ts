/*
 * Checks the day at local midnight and the replacement date constructor; expected local times are
 * built from numeric parts, so no time zone is assumed.
 */
import { afterEach, expect, test } from 'vitest';
import { getDatePortion, setupDateWrapper } from './dates.ts';

const PlatformDate = Date;
// Without this, the replaced constructor would outlive its test, and installing it again would
// wrap the wrapper.
afterEach(() => {
  globalThis.Date = PlatformDate;
});

test('the day of a date begins at local midnight', () => {
  const afternoon = new Date(2024, 4, 1, 15, 30);
  expect(getDatePortion(afternoon)).toEqual(new Date(2024, 4, 1));
  expect(afternoon.getHours()).toBe(15);
});

test('with the wrapper, texts without a zone are local time', () => {
  const earlier = new Date(0);
  setupDateWrapper();
  expect(new Date('2024-05-01').getTime()).toBe(new Date(2024, 4, 1).getTime());
  expect(new Date('2024-05-01 10:30').getTime()).toBe(new Date(2024, 4, 1, 10, 30).getTime());
  // 15.5 seconds become 15 seconds and 500 milliseconds.
  expect(new Date('2024-05-01T10:30:15.5').getTime()).toBe(new Date(2024, 4, 1, 10, 30, 15, 500).getTime());
  expect(new Date('2024-05-01T10:30:00Z').getTime()).toBe(Date.UTC(2024, 4, 1, 10, 30));
  expect(new Date('no date').getTime()).toBeNaN();
  expect(earlier).toBeInstanceOf(Date);
});
