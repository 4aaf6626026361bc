import { isPlainObject } from '../../commands/base/parameters.ts';
import { onThisClock } from '../../foundation/util/clock-face.ts';
import { isWholeDay, writeDateTime } from '../../records/answers/date-texts.ts';

/** Nobody needs to read the midnight of a whole day. */
function dateText(date: Date): string {
  if (Number.isNaN(date.getTime())) return '';
  return onThisClock(date).toLocaleString(undefined, {
    dateStyle: 'long',
    ...(!isWholeDay(date) && { timeStyle: 'short' }),
  });
}

/** A value as a form shows it in words. Nothing, and what is no number, is the empty text. */
export function valueText(value: unknown): string {
  if (value == null || Number.isNaN(value)) return '';
  if (typeof value !== 'object') return String(value);
  if (value instanceof Date) return dateText(value);
  const hasOwnText = Array.isArray(value)
    ? !value.some(isPlainObject)
    : value.toString !== Object.prototype.toString;
  return hasOwnText ? String(value) : JSON.stringify(value);
}

/** A value in a text box. A date stands there as it is read back, whatever the language of the phone. */
export function editableText(value: unknown): string {
  if (!(value instanceof Date) || Number.isNaN(value.getTime())) return valueText(value);
  const [day, time] = writeDateTime(value).split('T');
  return time === '00:00:00' ? day : `${day} ${time.replace(/:00$/, '')}`;
}
