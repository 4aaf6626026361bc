import { readDateText } from '../../records/answers/date-texts.ts';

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
  return Number(value);
}

const ISO_DATE =
  /^(?:\d{4}|[+-]\d{6})(?:-\d\d(?:-\d\d)?)?(?:T\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?)?$/;

/** Milliseconds since 1970. A date alone is midnight UTC, a time without an offset is local. */
export function instantOf(value: unknown): number {
  if (typeof value !== 'string') return numberOf(value);
  const text = value.trim();
  if (ISO_DATE.test(text)) return Date.parse(text);
  // As text fields of the service hold it: a form takes what it has saved itself.
  return readDateText(text)?.getTime() ?? Number.NaN;
}

export const textOf = (value: unknown) => String(value);
