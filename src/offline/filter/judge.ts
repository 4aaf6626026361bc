import type { ServerRow } from '../../foundation/connection/types.ts';
import { isWholeDay, readDateText, writeDateTime } from '../../records/answers/date-texts.ts';
import { isLike } from './like.ts';
import { type Filter, readFilter } from './tree.ts';

/** Undefined: only the data service can tell. */
type Verdict = boolean | undefined;

const not = (verdict: Verdict): Verdict => (verdict === undefined ? undefined : !verdict);

/** Whether any of the tests says so. One that can't tell leaves it open. */
function anyOf(verdicts: Verdict[]): Verdict {
  if (verdicts.includes(true)) return true;
  return verdicts.includes(undefined) ? undefined : false;
}

const isEmpty = (value: unknown) => value === null || value === '';
const numberOf = (value: unknown) => (String(value).trim() ? Number(value) : Number.NaN);

/** A day is the same one everywhere. What time it is at the service, nobody here knows. */
const dayAsText = (value: unknown) =>
  value instanceof Date && isWholeDay(value) ? writeDateTime(value) : value;

/**
 * How two values may differ, each below 0, 0 or above 0: the service may heed letter case or not, and texts that are numbers or
 * dates may stand in a field of either kind. None for what can't be compared here.
 */
function differencesOf(given: unknown, otherGiven: unknown): number[] {
  const [one, other] = [given, otherGiven].map(dayAsText);
  const types = [typeof one, typeof other];
  if (types.includes('object') || types.includes('boolean')) return [];
  const difference = numberOf(one) - numberOf(other);
  const asNumbers = Number.isNaN(difference) ? [] : [difference];
  if (types.includes('number')) return asNumbers;
  const [date, otherDate] = [readDateText(String(one)), readDateText(String(other))];
  const asDates = date && otherDate ? [date.getTime() - otherDate.getTime()] : [];
  const order = (text: string, otherText: string) => (text === otherText ? 0 : text < otherText ? -1 : 1);
  const [text, otherText] = [String(one), String(other)];
  return [
    order(text, otherText),
    order(text.toLowerCase(), otherText.toLowerCase()),
    ...asNumbers,
    ...asDates,
  ];
}

const SIGNS: { [sign: string]: (difference: number) => boolean } = {
  '=': (difference) => difference === 0,
  '==': (difference) => difference === 0,
  '<>': (difference) => difference !== 0,
  '!=': (difference) => difference !== 0,
  '<': (difference) => difference < 0,
  '<=': (difference) => difference <= 0,
  '>': (difference) => difference > 0,
  '>=': (difference) => difference >= 0,
};

function holds(sign: string, one: unknown, other: unknown): Verdict {
  if (one === undefined || other === undefined) return undefined;
  if ((isEmpty(one) && typeof other === 'number') || (isEmpty(other) && typeof one === 'number')) {
    return sign === '<>' || sign === '!=' ? undefined : false;
  }
  // The service may keep an emptied field as nothing, which is neither equal nor unequal: an empty text decides.
  const verdicts = differencesOf(one ?? '', other ?? '').map(SIGNS[sign]);
  return verdicts.every((verdict) => verdict === verdicts[0]) ? verdicts[0] : undefined;
}

function resembles(value: unknown, pattern: unknown): Verdict {
  if (value === undefined || value instanceof Date || typeof pattern !== 'string') return undefined;
  // The service may write a date in another form.
  if (readDateText(String(value))) return undefined;
  // A list of letters is another matter.
  return pattern.includes('[') ? undefined : isLike(String(value ?? ''), pattern);
}

/** The value of the row or of the text; undefined when the row doesn't have the field, or the filter calculates. */
function valueOf(operand: Filter, row: ServerRow): unknown {
  switch (operand.is) {
    case 'text':
      return operand.text;
    case 'number':
      return Number(operand.digits);
    case 'nothing':
      return null;
    case 'minus': {
      const value = valueOf(operand.operand, row);
      return typeof value === 'number' ? -value : undefined;
    }
    case 'column': {
      const name = operand.name.toUpperCase();
      const value = row[name] ?? Object.entries(row).find(([other]) => other.toUpperCase() === name)?.[1];
      // The system's own dates are universal time.
      return name.startsWith('_') && (value as unknown) instanceof Date ? undefined : value;
    }
    case 'call': {
      // Letter case makes no difference anyway.
      const isCaseOnly = ['upper', 'lower'].includes(operand.name) && operand.operands.length === 1;
      return isCaseOnly ? valueOf(operand.operands[0], row) : undefined;
    }
    default:
      return undefined;
  }
}

function judge(filter: Filter, row: ServerRow): Verdict {
  switch (filter.is) {
    case 'any':
      return anyOf(filter.tests.map((test) => judge(test, row)));
    case 'all':
      return not(anyOf(filter.tests.map((test) => not(judge(test, row)))));
    case 'not':
      return not(judge(filter.test, row));
    case 'comparison': {
      const [one, other] = filter.sides;
      return holds(filter.sign, valueOf(one, row), valueOf(other, row));
    }
    case 'empty': {
      const value = valueOf(filter.operand, row);
      return value === undefined ? undefined : isEmpty(value);
    }
    case 'like':
      return resembles(valueOf(filter.operand, row), valueOf(filter.pattern, row));
    case 'between': {
      const value = valueOf(filter.operand, row);
      const isAbove = holds('>=', value, valueOf(filter.low, row));
      return not(anyOf([not(isAbove), not(holds('<=', value, valueOf(filter.high, row)))]));
    }
    case 'in': {
      const value = valueOf(filter.operand, row);
      return anyOf(filter.entries.map((entry) => holds('=', value, valueOf(entry, row))));
    }
    default:
      return undefined;
  }
}

/** What a filter of the data service says of a row; undefined when only the service can tell. */
export function judgeRow(row: ServerRow, filter: string | null | undefined): Verdict {
  if (!filter?.trim()) return true;
  try {
    return judge(readFilter(filter), row);
  } catch {
    return undefined;
  }
}

/**
 * Whether a filter certainly leaves a row out. What can't be judged on the device counts as let through: the row lacks a
 * field, or the filter calculates.
 */
export const isLeftOut = (row: ServerRow, filter: string | null | undefined): boolean =>
  judgeRow(row, filter) === false;
