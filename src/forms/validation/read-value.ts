import { readConfiguredDate } from '../../records/answers/date-texts.ts';
import { plainNumber } from '../../records/answers/number-texts.ts';

/** How validators read what a form holds: texts, numbers, flags, dates and structures alike. */

/** Names are lower-case by then, so that "min" and "Min" are one parameter. */
export function lowerCaseNames(params: Record<string, unknown> | null | undefined): Record<string, any> {
  const lower: Record<string, any> = Object.create(null);
  for (const [name, value] of Object.entries(params ?? {})) lower[name.toLowerCase()] = value;
  return lower;
}

export const isEmpty = (value: unknown) => value == null || value === '';

/** Not a number where the value as a whole is none. A blank text reads as 0. */
export function numberOf(value: unknown): number {
  if (value instanceof Date) return value.getTime();
  if (typeof value === 'boolean' || typeof value === 'number') return Number(value);
  if (typeof value !== 'string') return Number.NaN;
  return Number(plainNumber(value));
}

/** Milliseconds since 1970. What has no offset is local time, so that a limit is the day that the user picks. */
export function instantOf(value: unknown): number {
  if (typeof value !== 'string') return numberOf(value);
  return readConfiguredDate(value)?.getTime() ?? Number.NaN;
}

export const textOf = (value: unknown) => String(value);
