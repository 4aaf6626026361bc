import { keepClockFace, onThisClock } from '../../foundation/util/clock-face.ts';

const TIME = String.raw`(?:[T ]+(\d{1,2}):(\d{2})(?::(\d{2})(?:\.(\d{1,3})\d*)?)?)?`;
const LOCAL_DATE = new RegExp(String.raw`^\s*(\d{4})[-/](\d{1,2})[-/](\d{1,2})${TIME}\s*$`);
/** Day, time, and the hours and minutes of the zone: databases write a blank before the time, and often no minutes. */
const DATE_WITH_ZONE =
  /^\s*(\d{4}-\d{2}-\d{2})[T ](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?) ?(?:Z|([+-]\d{2}):?(\d{2})?)\s*$/i;
/** Month, day and year. What follows, such as "9:05 PM", is left to the browser. */
const MONTH_FIRST = /^\s*(\d{1,2})\/(\d{1,2})\/(\d{4})/;
/** A text that begins with the name of a month or weekday. */
const NAMED_DATE =
  /^\s*(mon|tue|wed|thu|fri|sat|sun|jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\.?,? .*\d{4}/i;

function validOrNull(date: Date): Date | null {
  return Number.isNaN(date.getTime()) ? null : date;
}

/** Browsers take the 30th of February for the 2nd of March. */
function isRealDay(year: number, month: number, day: number): boolean {
  const end = new Date(0);
  end.setUTCFullYear(year, month, 0);
  return month >= 1 && month <= 12 && day >= 1 && day <= end.getUTCDate();
}

/** The moment at which the device's clock shows that day and time. */
export function localTime(year: number, month: number, day: number, ...time: number[]): Date {
  const [hours = 0, minutes = 0, seconds = 0, milliseconds = 0] = time;
  const date = new Date(year, month - 1, day, hours, minutes, seconds, milliseconds);
  if (year < 100) date.setFullYear(year);
  return date;
}

/**
 * Reads a date as the data service and the app write it. Without a zone it is local time, also a date without a time
 * of day, so that a date never moves to the day before. Gives null for text that is no date.
 */
export function readDateText(text: string): Date | null {
  const local = LOCAL_DATE.exec(text);
  if (!local) {
    const zoned = DATE_WITH_ZONE.exec(text);
    if (!zoned) return readOtherDate(text);
    const [, day, time, zoneHours = '+00', zoneMinutes = '00'] = zoned;
    const [year, month, dayOfMonth] = day.split('-').map(Number);
    if (!isRealDay(year, month, dayOfMonth)) return null;
    return validOrNull(new Date(`${day}T${time}${zoneHours}:${zoneMinutes}`));
  }
  const [year, month, day, hours, minutes, seconds] = local.slice(1, 7).map((part) => Number(part ?? 0));
  if (!isRealDay(year, month, day) || hours > 23 || minutes > 59 || seconds > 59) return null;
  const milliseconds = Number((local[7] ?? '0').padEnd(3, '0'));
  return keepClockFace(localTime(year, month, day, hours, minutes, seconds, milliseconds));
}

function readOtherDate(text: string): Date | null {
  const [, month, day, year] = MONTH_FIRST.exec(text) ?? [];
  const isDate = year ? isRealDay(Number(year), Number(month), Number(day)) : NAMED_DATE.test(text);
  return isDate ? validOrNull(new Date(text)) : null;
}

/** Reads a date as configuration files write it: a year or a month by itself is its first day. */
export function readConfiguredDate(text: string): Date | null {
  const [, year, month = '01'] = /^\s*(\d{4})(?:-(\d\d))?\s*$/.exec(text) ?? [];
  return readDateText(year ? `${year}-${month}-01` : text);
}

/** Whether a date is one by itself, which stands for its beginning: at one o'clock where the clock is put forward at midnight. */
export function isWholeDay(given: Date): boolean {
  const date = onThisClock(given);
  const beginning = localTime(date.getFullYear(), date.getMonth() + 1, date.getDate());
  return date.getTime() - beginning.getTime() < 1000;
}

function twoDigits(part: number): string {
  return String(part).padStart(2, '0');
}

/** Local time as 2016-07-04T09:05:00, the form in which dates go to the data service. */
export function writeDateTime(given: Date): string {
  const date = onThisClock(given);
  const year = String(date.getFullYear()).padStart(4, '0');
  const day = [year, twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-');
  const time = isWholeDay(date) ? [0, 0, 0] : [date.getHours(), date.getMinutes(), date.getSeconds()];
  return `${day}T${time.map(twoDigits).join(':')}`;
}

/** Local date as 7/4/2016. */
export function writeShortDate(given: Date): string {
  const date = onThisClock(given);
  return `${date.getMonth() + 1}/${date.getDate()}/${date.getFullYear()}`;
}
