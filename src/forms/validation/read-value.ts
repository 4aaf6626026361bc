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

const DAY = /^(?:(\d{4})-(\d\d)-(\d\d)|(\d\d?)\/(\d\d?)\/(\d{4}))/;

/** Browsers take the 30th of February for the 2nd of March. */
function isRealDay(text: string): boolean {
  const [, year, month, day, otherMonth, otherDay, otherYear] = DAY.exec(text) ?? [];
  if (!year && !otherYear) return true;
  const end = new Date(0);
  end.setUTCFullYear(Number(year ?? otherYear), Number(month ?? otherMonth), 0);
  return Number(day ?? otherDay) <= end.getUTCDate();
}

/** Milliseconds since 1970. A date alone is midnight UTC, a time without an offset is local. */
export function instantOf(value: unknown): number {
  if (typeof value !== 'string') return numberOf(value);
  const text = value.trim();
  if (!isRealDay(text)) return Number.NaN;
  if (ISO_DATE.test(text)) return Date.parse(text);
  // As text fields of the service hold it: a form takes what it has saved itself.
  return readDateText(text)?.getTime() ?? Number.NaN;
}

export const textOf = (value: unknown) => String(value);
