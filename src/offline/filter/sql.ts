import type { ServerAttribute } from '../../foundation/connection/types.ts';
import type { SqlValue } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { readDateText, writeDateTime } from '../../records/answers/date-texts.ts';
import { declaredTypeOf } from '../tables/columns.ts';
import { spellingsOf } from './letter-case.ts';
import { type Filter, readFilter } from './tree.ts';

/** A piece of a statement, with a value for each of its question marks. */
export interface SqlPart {
  sql: string;
  values: SqlValue[];
}

export interface Column {
  name: string;
  /** Columns for some types of numbers are made for texts. */
  holds: 'text' | 'numbers' | 'texts of numbers' | 'dates';
}

/** Columns of a table by their names in upper case. */
export type Columns = ReadonlyMap<string, Column>;

/** Types of numbers whose columns are made for texts. */
const TEXT_NUMBERS = ['float', 'uint', 'byte', 'decimal'];

/** The number that every table of the device gives its rows. */
const ROW_NUMBER: Column = { name: '_SEQ_ID', holds: 'numbers' };

function contentOf(name: string, type: string): Column['holds'] {
  if (declaredTypeOf(type)) return 'numbers';
  if (TEXT_NUMBERS.includes(type)) return 'texts of numbers';
  return (type === 'date' || type === 'datetime') && !name.startsWith('_') ? 'dates' : 'text';
}

/** The columns of a resource's table on the device. Calculated fields have none. */
export function columnsOf(attributes: readonly ServerAttribute[]): Columns {
  const columns = new Map([[ROW_NUMBER.name, ROW_NUMBER]]);
  for (const { name, Datatype } of attributes) {
    const holds = contentOf(name, Datatype?.type.toLowerCase() ?? '');
    if (!columns.has(name.toUpperCase())) columns.set(name.toUpperCase(), { name, holds });
  }
  return columns;
}

export function columnNamed(name: string, columns: Columns): Column {
  const column = columns.get(name.trim().toUpperCase());
  if (!column) throw new Error(`There is no field "${name}" in this table.`);
  return column;
}

/**
 * A column as it is compared, sorted and looked up by: texts without regard to letter case, as the data service does it, and dates
 * in one form, since the service writes them in another one than the device. Columns of the system hold ids and the like, which
 * are written in one way only.
 */
export function comparedColumn({ name, holds }: Column): string {
  if (holds === 'dates')
    return `substr(replace(nullif(${quoted(name)}, ''), 'T', ' ') || ' 00:00:00', 1, 19)`;
  return holds === 'text' && !name.startsWith('_') ? `${quoted(name)} COLLATE NOCASE` : quoted(name);
}

/** A text as it stands beside a compared column. */
export function comparedText(text: string, { holds }: Column): string {
  const date = holds === 'dates' ? readDateText(text) : null;
  return date ? writeDateTime(date).replace('T', ' ') : text;
}

/** What a filter may call, and what that is called in the device's database. None of these reads more than it is given. */
const FUNCTIONS = new Map([
  ['len', 'length'],
  ['substring', 'substr'],
  ...['abs', 'coalesce', 'ifnull', 'instr', 'length', 'lower', 'ltrim', 'max', 'min', 'nullif'].map(same),
  ...['replace', 'round', 'rtrim', 'substr', 'trim', 'upper'].map(same),
  ...['date', 'datetime', 'julianday', 'strftime', 'time'].map(same),
]);

function same(name: string): [string, string] {
  return [name, name];
}

const NUMERIC_FUNCTIONS = ['abs', 'instr', 'julianday', 'len', 'length', 'round'];
/** These give one of their operands. */
const CHOOSING_FUNCTIONS = ['coalesce', 'ifnull', 'max', 'min', 'nullif'];

function isText(filter: Filter, columns: Columns): boolean {
  switch (filter.is) {
    case 'text':
      return true;
    case 'column':
      return ['text', 'dates'].includes(columnNamed(filter.name, columns).holds);
    case 'call':
      if (CHOOSING_FUNCTIONS.includes(filter.name)) return filter.operands.some((o) => isText(o, columns));
      return !NUMERIC_FUNCTIONS.includes(filter.name);
    case 'calculation':
      return filter.sign === '||' || (filter.sign === '+' && filter.sides.some((s) => isText(s, columns)));
    default:
      return false;
  }
}

/** Signs of comparisons that only ask whether two values are the same. */
const SAMENESS = ['=', '==', '<>', '!='];

/** A statement takes no more values than some thousands, on old phones than 999. A longer list comes as one value. */
const MOST_PLACES = 900;

/** What stands behind IN for a list of texts, whatever their letter case. */
export function listOfTexts(given: readonly string[]): SqlPart {
  const texts = given.flatMap(spellingsOf);
  if (texts.length <= MOST_PLACES) return { sql: `(${texts.map(() => '?').join()})`, values: [...texts] };
  return { sql: '(SELECT value FROM json_each(?))', values: [JSON.stringify(texts)] };
}

/** In halves, since the database refuses what is nested too deep. */
function joined(parts: string[], word: string): string {
  if (parts.length < 2) return parts[0];
  const middle = Math.ceil(parts.length / 2);
  return `(${joined(parts.slice(0, middle), word)} ${word} ${joined(parts.slice(middle), word)})`;
}

/** Writes a filter for the device's database. Values are collected as they are met, so the pieces stay in reading order. */
class SqlWriter {
  readonly values: SqlValue[] = [];

  constructor(private readonly columns: Columns) {}

  private bind(value: SqlValue): string {
    this.values.push(value);
    return '?';
  }

  write(filter: Filter): string {
    const write = (part: Filter) => this.write(part);
    switch (filter.is) {
      case 'text':
        return this.bind(filter.text);
      case 'number':
        // A whole number would make a whole quotient.
        return filter.digits.includes('.')
          ? `CAST(${this.bind(filter.digits)} AS REAL)`
          : this.bind(Number(filter.digits));
      case 'nothing':
        return 'NULL';
      case 'column': {
        const column = columnNamed(filter.name, this.columns);
        if (column.holds !== 'texts of numbers') return comparedColumn(column);
        return `CAST(NULLIF(${quoted(column.name)}, '') AS REAL)`;
      }
      case 'call': {
        const name = FUNCTIONS.get(filter.name);
        if (!name) throw new Error(`There is no function "${filter.name}" for filters.`);
        return `${name}(${filter.operands.map(write).join(', ')})`;
      }
      case 'minus':
        return `(- ${this.write(filter.operand)})`;
      case 'calculation': {
        const sign = isText(filter, this.columns) ? '||' : filter.sign;
        return `(${filter.sides.map(write).join(` ${sign} `)})`;
      }
      case 'comparison': {
        const [one, other] = filter.sides;
        const [text, operand] = one.is === 'text' ? [one, other] : [other, one];
        if (SAMENESS.includes(filter.sign) && text.is === 'text' && spellingsOf(text.text).length > 1) {
          const test: Filter = { is: 'in', operand, entries: [text] };
          return this.write(filter.sign === '<>' || filter.sign === '!=' ? { is: 'not', test } : test);
        }
        return `(${this.beside(one, other)} ${filter.sign} ${this.beside(other, one)})`;
      }
      case 'empty': {
        const operand = this.write(filter.operand);
        // Answers of the service tell nothing as an empty text.
        if (!isText(filter.operand, this.columns)) return `(${operand} IS NULL)`;
        return `(ifnull(${operand}, '') = '')`;
      }
      case 'like':
        return this.bucketRange(filter) ?? this.likeness(filter);
      case 'between': {
        const { operand, low, high } = filter;
        return `(${write(operand)} BETWEEN ${this.beside(low, operand)} AND ${this.beside(high, operand)})`;
      }
      case 'in': {
        const { operand, entries } = filter;
        const texts = entries.flatMap((entry) => (entry.is === 'text' ? entry.text : []));
        if (texts.length === entries.length) {
          const tested = write(operand);
          const { sql, values } = listOfTexts(texts.map((text) => this.comparable(text, operand)));
          this.values.push(...values);
          return `(${tested} IN ${sql})`;
        }
        return `(${write(operand)} IN (${entries.map((entry) => this.beside(entry, operand)).join(', ')}))`;
      }
      case 'not':
        return `(NOT ${this.write(filter.test)})`;
      case 'all':
        return joined(filter.tests.map(write), 'AND');
      case 'any':
        return joined(filter.tests.map(write), 'OR');
    }
  }

  private likeness({ operand, pattern }: Extract<Filter, { is: 'like' }>): string {
    const isDate = operand.is === 'column' && columnNamed(operand.name, this.columns).holds === 'dates';
    const written = (text: string) => (isDate ? text.replace('T', ' ') : text);
    const patterns: Filter[] =
      pattern.is === 'text'
        ? spellingsOf(written(pattern.text)).map((text) => ({ is: 'text', text }))
        : [pattern];
    const tests = patterns.map((each) => `(${this.asText(operand)} LIKE ${this.asText(each)})`);
    return joined(tests, 'OR');
  }

  /** A number as it is written, not as the database would write it. */
  private asText(filter: Filter): string {
    return filter.is === 'column'
      ? comparedColumn(columnNamed(filter.name, this.columns))
      : this.write(filter);
  }

  private comparable(text: string, other: Filter): string {
    return other.is === 'column' ? comparedText(text, columnNamed(other.name, this.columns)) : text;
  }

  /** To the database a number never equals a text, whatever it says. */
  private beside(filter: Filter, other: Filter): string {
    if (filter.is === 'text') return this.bind(this.comparable(filter.text, other));
    const isOdd = filter.is === 'number' && isText(other, this.columns);
    return isOdd ? this.bind(filter.digits) : this.write(filter);
  }

  /** What begins with these digits. Unlike a pattern, a range finds its rows through an index. */
  private bucketRange({ operand, pattern }: Extract<Filter, { is: 'like' }>): string | null {
    if (operand.is !== 'column' || operand.name.toUpperCase() !== '_CFTID' || pattern.is !== 'text')
      return null;
    const [, start, last] = /^(\d*)(\d)%$/.exec(pattern.text) ?? [];
    if (last === undefined) return null;
    const column = quoted(columnNamed(operand.name, this.columns).name);
    const end = start + String.fromCharCode(last.charCodeAt(0) + 1);
    return `(${column} >= ${this.bind(start + last)} AND ${column} < ${this.bind(end)})`;
  }
}

/**
 * The condition that a filter of the data service makes in the device's database: its values are bound, and its names are
 * columns of the table. Fails when the text is no filter, or names a column or function that there isn't.
 */
export function sqlOfFilter(text: string, columns: Columns): SqlPart {
  const writer = new SqlWriter(columns);
  return { sql: writer.write(readFilter(text)), values: writer.values };
}
