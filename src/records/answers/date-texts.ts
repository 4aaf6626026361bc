const TIME = String.raw`(?:[T ]+(\d{1,2}):(\d{2})(?::(\d{2})(?:\.(\d{1,3})\d*)?)?)?`;
const LOCAL_DATE = new RegExp(String.raw`^\s*(\d{4})[-/](\d{1,2})[-/](\d{1,2})${TIME}\s*$`);
/** Day, time, and the hours and minutes of the zone: databases write a blank before the time, and often no minutes. */
const DATE_WITH_ZONE =
  /^\s*(\d{4}-\d{2}-\d{2})[T ](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?) ?(?:Z|([+-]\d{2}):?(\d{2})?)\s*$/i;
/** Month, day and year, or a text that begins with the name of a month or weekday. */
const OTHER_DATE =
  /^\s*(\d{1,2}\/\d{1,2}\/\d{4}|(mon|tue|wed|thu|fri|sat|sun|jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\.?,? .*\d{4})/i;

function validOrNull(date: Date): Date | null {
  return Number.isNaN(date.getTime()) ? null : date;
}

/**
 * Reads a date as the data service and the app write it. Without a zone it is local time, also a date without a time
 * of day, so that a date never moves to the day before. Gives null for text that is no date.
 */
export function readDateText(text: string): Date | null {
  const local = LOCAL_DATE.exec(text);
  if (!local) {
    const zoned = DATE_WITH_ZONE.exec(text);
    if (!zoned) return OTHER_DATE.test(text) ? validOrNull(new Date(text)) : null;
    const [, day, time, zoneHours = '+00', zoneMinutes = '00'] = zoned;
    return validOrNull(new Date(`${day}T${time}${zoneHours}:${zoneMinutes}`));
  }
  const [year, month, day, hours, minutes, seconds] = local.slice(1, 7).map((part) => Number(part ?? 0));
  const date = new Date(
    year,
    month - 1,
    day,
    hours,
    minutes,
    seconds,
    Number((local[7] ?? '0').padEnd(3, '0')),
  );
  if (year < 100) date.setFullYear(year);
  const isRealDay = date.getMonth() === month - 1 && date.getDate() === day;
  return isRealDay && hours < 24 && minutes < 60 && seconds < 60 ? date : null;
}

function twoDigits(part: number): string {
  return String(part).padStart(2, '0');
}

/** Local time as 2016-07-04T09:05:00, the form in which dates go to the data service. */
export function writeDateTime(date: Date): string {
  const year = String(date.getFullYear()).padStart(4, '0');
  const day = [year, twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-');
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':');
  return `${day}T${time}`;
}

/** Local date as 7/4/2016. */
export function writeShortDate(date: Date): string {
  return `${date.getMonth() + 1}/${date.getDate()}/${date.getFullYear()}`;
}
