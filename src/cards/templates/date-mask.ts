import { onThisClock } from '../../foundation/util/clock-face.ts';

const MONTHS = 'January February March April May June July August September October November December'.split(
  ' ',
);
const DAYS = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ');

/** Masks that have a name. */
const NAMED_MASKS = new Map([
  ['default', 'DDD MMM DD YYYY hh:mm:ss'],
  ['isoUtcDateTime', "UTC:YYYY-MM-DD'T'hh:mm:ss'Z'"],
]);

/** Parts of a mask, the longest spelling of each first; quoted texts are copied. */
const PARTS = /"[^"]*"|'[^']*'|Y{4}|YY|M{1,4}|D{1,4}|HH?|hh?|mm?|ss?|SS?|[uUaAZw]/g;

const two = (value: number) => String(value).padStart(2, '0');

/** The parts of a date as they count in one time zone. */
function partsOf(date: Date, isUtc: boolean) {
  const shifted = isUtc ? date : new Date(date.getTime() - date.getTimezoneOffset() * 60_000);
  return {
    year: shifted.getUTCFullYear(),
    month: shifted.getUTCMonth(),
    day: shifted.getUTCDate(),
    weekday: shifted.getUTCDay(),
    hours: shifted.getUTCHours(),
    minutes: shifted.getUTCMinutes(),
    seconds: shifted.getUTCSeconds(),
    milliseconds: shifted.getUTCMilliseconds(),
    offset: isUtc ? 0 : -date.getTimezoneOffset() / 60,
  };
}

/** 1 plus the whole weeks since 4 January of the date's year. */
function weekOf(year: number, month: number, day: number): number {
  return 1 + Math.trunc((Date.UTC(year, month, day) - Date.UTC(year, 0, 4)) / (7 * 86_400_000));
}

/**
 * A date as its mask asks for, in local time, or in UTC when the mask begins with "UTC:". In this language "H" counts
 * hours to 12 and "h" to 24.
 */
export function formatDateByMask(given: Date, mask: string): string {
  const date = onThisClock(given);
  if (Number.isNaN(date.getTime())) return '';
  let wanted = NAMED_MASKS.get(mask || 'default') ?? mask;
  const isNamedUtc = mask === 'isoUtcDateTime';
  const isUtc = wanted.startsWith('UTC:');
  if (isUtc) wanted = wanted.slice(4);
  const { year, month, day, weekday, hours, minutes, seconds, milliseconds, offset } = partsOf(date, isUtc);
  const hours12 = hours % 12 || 12;
  return wanted.replace(PARTS, (part) => {
    if (part.startsWith('"')) return part.slice(1, -1);
    if (part.startsWith("'")) return isNamedUtc ? part.slice(1, -1) : part;
    switch (part) {
      case 'YYYY':
        return String(year);
      case 'YY':
        return String(year).slice(-2);
      case 'M':
        return String(month + 1);
      case 'MM':
        return two(month + 1);
      case 'MMM':
        return MONTHS[month].slice(0, 3);
      case 'MMMM':
        return MONTHS[month];
      case 'D':
        return String(day);
      case 'DD':
        return two(day);
      case 'DDD':
        return DAYS[weekday].slice(0, 3);
      case 'DDDD':
        return DAYS[weekday];
      case 'H':
        return String(hours12);
      case 'HH':
        return two(hours12);
      case 'h':
        return String(hours);
      case 'hh':
        return two(hours);
      case 'm':
        return String(minutes);
      case 'mm':
        return two(minutes);
      case 's':
        return String(seconds);
      case 'ss':
        return two(seconds);
      case 'S':
        return String(milliseconds);
      case 'SS':
        return String(milliseconds).padStart(3, '0');
      case 'u':
        return String(Math.floor(date.getTime() / 1000));
      case 'U':
        return String(date.getTime());
      case 'a':
        return hours < 12 ? 'am' : 'pm';
      case 'A':
        return hours < 12 ? 'AM' : 'PM';
      case 'Z':
        return `GMT ${offset}`;
      default:
        return String(weekOf(year, month, day));
    }
  });
}
