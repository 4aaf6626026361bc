import { error } from '../../foundation/util/log.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import { readDateText } from './date-texts.ts';

export type ValueParser = (value: any) => any;

function numberOrNull(number: number): number | null {
  return Number.isNaN(number) ? null : number;
}

function parseDecimal(value: any): number | null {
  return typeof value === 'number' ? value : numberOrNull(Number.parseFloat(value));
}

function parseDate(value: any): Date | null {
  if (value instanceof Date) return value;
  return typeof value === 'number' ? new Date(value) : readDateText(String(value));
}

/** No answer is not a no: the next edit would send it as one. */
function parseFlag(value: any): boolean | null {
  if (typeof value === 'boolean') return value;
  return value === '' ? null : /^(1|true)$/i.test(String(value));
}

function parseJson(value: any): any {
  if (value === '') return value;
  try {
    if (typeof value === 'object') throw new Error('the value is an object already');
    return JSON.parse(value);
  } catch (failure) {
    error(`JSON2RecordSet: a value of type json can't be parsed: ${(failure as Error).message}`);
    return value;
  }
}

/** How values of a schema type are read. Types that aren't listed leave the value as it came. */
const parsers = new Map<string, ValueParser>([
  [
    'int',
    (value) => (typeof value === 'number' ? Math.trunc(value) : numberOrNull(Number.parseInt(value, 10))),
  ],
  ['double', parseDecimal],
  ['float', parseDecimal],
  ['bool', parseFlag],
  ['wkt', (value) => (typeof value === 'object' ? value : readWkt(value))],
  ['date', parseDate],
  ['datetime', parseDate],
  ['json', parseJson],
]);

/** The parser for values of that type, which are never null or absent; nothing when they stay as they are. */
export function parserOf(typeName: string): ValueParser | undefined {
  return parsers.get(typeName);
}
