import type { ServerRow } from '../../foundation/connection/types.ts';
import { readDateText } from '../../records/answers/date-texts.ts';

/** Undefined: only the data service can tell. */
type Verdict = boolean | undefined;
type Test = (row: ServerRow) => Verdict;
/** A value of the row or of the text; undefined when the row doesn't have the field. */
type Operand = (row: ServerRow) => unknown;

const TOKENS =
  /\s*(?:('(?:[^']|'')*')|"([^"]*)"|(\d+(?:\.\d+)?|\.\d+)|([a-z_]\w*)|(<>|!=|<=|>=|==|[-=<>(),]))/iy;

interface Token {
  kind: 'text' | 'field' | 'number' | 'word' | 'sign';
  text: string;
}

function tokensOf(source: string): Token[] {
  const tokens: Token[] = [];
  const end = source.trimEnd().length;
  TOKENS.lastIndex = 0;
  while (TOKENS.lastIndex < end) {
    const match = TOKENS.exec(source);
    if (!match) throw new SyntaxError(`The filter is not understood: ${source}`);
    const [, text, field, number, word, sign] = match;
    if (text !== undefined) tokens.push({ kind: 'text', text: text.slice(1, -1).replaceAll("''", "'") });
    else if (field !== undefined) tokens.push({ kind: 'field', text: field });
    else if (number !== undefined) tokens.push({ kind: 'number', text: number });
    else if (word !== undefined) tokens.push({ kind: 'word', text: word.toUpperCase() });
    else tokens.push({ kind: 'sign', text: sign });
  }
  return tokens;
}

const not = (verdict: Verdict): Verdict => (verdict === undefined ? undefined : !verdict);

/** Whether any of the tests says so. One that can't tell leaves it open. */
function anyOf(verdicts: Verdict[]): Verdict {
  if (verdicts.includes(true)) return true;
  return verdicts.includes(undefined) ? undefined : false;
}

const isEmpty = (value: unknown) => value === null || value === '';
const numberOf = (value: unknown) => (String(value).trim() ? Number(value) : Number.NaN);

/**
 * How two values may differ, each below 0, 0 or above 0: the service may heed letter case or not, and texts that are numbers
 * may stand in a field of either kind. None for what can't be compared here, such as dates.
 */
function differencesOf(one: unknown, other: unknown): number[] {
  const types = [typeof one, typeof other];
  if (types.includes('object') || types.includes('boolean')) return [];
  const difference = numberOf(one) - numberOf(other);
  const asNumbers = Number.isNaN(difference) ? [] : [difference];
  if (types.includes('number')) return asNumbers;
  if (readDateText(String(one)) && readDateText(String(other))) return [];
  const order = (text: string, otherText: string) => (text === otherText ? 0 : text < otherText ? -1 : 1);
  const [text, otherText] = [String(one), String(other)];
  return [order(text, otherText), order(text.toLowerCase(), otherText.toLowerCase()), ...asNumbers];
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

function isLike(value: unknown, pattern: unknown): Verdict {
  if (value === undefined || value instanceof Date || typeof pattern !== 'string') return undefined;
  // A list of letters is another matter.
  if (pattern.includes('[')) return undefined;
  const source = pattern
    .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replaceAll('%', '.*')
    .replaceAll('_', '.');
  return new RegExp(`^${source}$`, 'is').test(String(value ?? ''));
}

/** Reads the part of the service's filter language that compares fields with values. */
class FilterReader {
  private position = 0;
  private readonly tokens: Token[];

  constructor(private readonly source: string) {
    this.tokens = tokensOf(source);
  }

  read(): Test {
    const test = this.either();
    if (this.position < this.tokens.length) this.refuse();
    return test;
  }

  private refuse(): never {
    throw new SyntaxError(`The filter is not understood: ${this.source}`);
  }

  private take(kind: Token['kind'], ...texts: string[]): string | null {
    const token = this.tokens[this.position];
    if (token?.kind !== kind || !texts.includes(token.text)) return null;
    this.position++;
    return token.text;
  }

  private need(kind: Token['kind'], text: string): void {
    if (!this.take(kind, text)) this.refuse();
  }

  private either(): Test {
    const tests = [this.both()];
    while (this.take('word', 'OR')) tests.push(this.both());
    return (row) => anyOf(tests.map((test) => test(row)));
  }

  private both(): Test {
    const tests = [this.negated()];
    while (this.take('word', 'AND')) tests.push(this.negated());
    return (row) => not(anyOf(tests.map((test) => not(test(row)))));
  }

  private negated(): Test {
    if (this.take('word', 'NOT')) {
      const test = this.negated();
      return (row) => not(test(row));
    }
    if (!this.take('sign', '(')) return this.comparison();
    const test = this.either();
    this.need('sign', ')');
    return test;
  }

  private comparison(): Test {
    const operand = this.operand();
    const sign = this.take('sign', ...Object.keys(SIGNS));
    if (sign) {
      const other = this.operand();
      return (row) => holds(sign, operand(row), other(row));
    }
    if (this.take('word', 'IS')) {
      const isNegated = this.take('word', 'NOT');
      this.need('word', 'NULL');
      return (row) => {
        const value = operand(row);
        return value === undefined ? undefined : isEmpty(value) !== Boolean(isNegated);
      };
    }
    const isNegated = this.take('word', 'NOT');
    const test = this.form(operand);
    return isNegated ? (row) => not(test(row)) : test;
  }

  private form(operand: Operand): Test {
    if (this.take('word', 'LIKE')) {
      const pattern = this.operand();
      return (row) => isLike(operand(row), pattern(row));
    }
    if (this.take('word', 'BETWEEN')) {
      const low = this.operand();
      this.need('word', 'AND');
      const high = this.operand();
      return (row) => {
        const value = operand(row);
        return not(anyOf([not(holds('>=', value, low(row))), not(holds('<=', value, high(row)))]));
      };
    }
    this.need('word', 'IN');
    this.need('sign', '(');
    const entries = [this.operand()];
    while (this.take('sign', ',')) entries.push(this.operand());
    this.need('sign', ')');
    return (row) => anyOf(entries.map((entry) => holds('=', operand(row), entry(row))));
  }

  private operand(): Operand {
    const isNegative = this.take('sign', '-') !== null;
    const token = this.tokens[this.position++];
    if (token?.kind === 'number') {
      const number = Number(token.text) * (isNegative ? -1 : 1);
      return () => number;
    }
    if (!token || isNegative || token.kind === 'sign') return this.refuse();
    if (token.kind === 'text') return () => token.text;
    if (token.kind === 'word' && token.text === 'NULL') return () => null;
    if (token.kind === 'word' && this.take('sign', '(')) {
      // Letter case makes no difference anyway.
      if (token.text !== 'UPPER' && token.text !== 'LOWER') return this.refuse();
      const inner = this.operand();
      this.need('sign', ')');
      return inner;
    }
    const name = token.text.toUpperCase();
    return (row) => row[name] ?? Object.entries(row).find(([other]) => other.toUpperCase() === name)?.[1];
  }
}

/**
 * Whether a filter of the data service certainly leaves a row out. What can't be judged on the device counts as let
 * through: the row lacks a field, or the filter calculates.
 */
export function isLeftOut(row: ServerRow, filter: string | null | undefined): boolean {
  if (!filter?.trim()) return false;
  try {
    return new FilterReader(filter).read()(row) === false;
  } catch {
    return false;
  }
}
