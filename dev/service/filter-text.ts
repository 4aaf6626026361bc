/*
 * Turns the text of a filter into an SQL condition and the list of values to bind to it. The text
 * is cut into tokens first, and a recursive reader then takes them from left to right, with one
 * method for each level of binding, from OR down to a single operand. The methods return pieces of
 * SQL, while literals go onto a list that they share. Placeholders and values match by order
 * alone, so a piece must be read at the moment it is placed.
 */
import { Failure } from './failure.ts';

/**
 * The filter expressions of query pages, rewritten for the database: every value becomes a bound one, every name
 * must be a field of the table, and whatever else a text may hold is refused.
 */
export interface Condition {
  sql: string;
  values: (string | number)[];
}

/**
 * The names on the right go into the SQL as they stand, so this list bounds which functions a
 * filter can call.
 */
const FUNCTIONS: Record<string, string> = {
  len: 'length',
  length: 'length',
  upper: 'upper',
  lower: 'lower',
  trim: 'trim',
  ltrim: 'ltrim',
  rtrim: 'rtrim',
  substring: 'substr',
  substr: 'substr',
  replace: 'replace',
  abs: 'abs',
  round: 'round',
  coalesce: 'coalesce',
};

/**
 * The sticky flag makes a match start exactly where the last one ended, so an unknown character
 * stops the reading instead of being skipped.
 */
const TOKENS =
  /\s*(?:('(?:[^']|'')*')|"([^"]*)"|(\d+(?:\.\d+)?|\.\d+)|([a-z_][a-z0-9_]*)|(<>|!=|<=|>=|==|\|\||[-+*/%=<>(),]))/iy;

type Token = { kind: 'text' | 'name' | 'number' | 'word' | 'sign'; text: string };

function tokensOf(source: string): Token[] {
  const tokens: Token[] = [];
  // The pattern wants a token after any white space, so blanks at the end must not count as text
  // still to be read.
  const end = source.trimEnd().length;
  TOKENS.lastIndex = 0;
  while (TOKENS.lastIndex < end) {
    const start = TOKENS.lastIndex;
    const match = TOKENS.exec(source);
    if (!match)
      throw new Failure(`Query text is not understood at "${source.slice(start, start + 20).trim()}"`);
    const [, text, name, number, word, sign] = match;
    // The outer quotes go and doubled ones become single: 'O''Hara' is kept as O'Hara.
    if (text !== undefined) tokens.push({ kind: 'text', text: text.slice(1, -1).replaceAll("''", "'") });
    else if (name !== undefined) tokens.push({ kind: 'name', text: name });
    else if (number !== undefined) tokens.push({ kind: 'number', text: number });
    else if (word !== undefined) tokens.push({ kind: 'word', text: word });
    else tokens.push({ kind: 'sign', text: sign });
  }
  return tokens;
}

/**
 * Doubling the inner quotes keeps a name from ending its own quotation: a"b becomes "a""b".
 */
export const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

const DATE = /^\d{4}-\d\d-\d\d([T ][\d:.]+)?$/;

class FilterReader {
  private readonly tokens: Token[];
  private position = 0;

  constructor(
    source: string,
    private readonly columns: ReadonlyMap<string, string>,
  ) {
    this.tokens = tokensOf(source);
  }

  /** Values are collected as they are met, so the pieces must be put together in reading order. */
  private readonly values: (string | number)[] = [];

  /**
   * Tokens left over after a full expression are refused, as the B in "A = 1 B" would be.
   */
  read(): Condition {
    const sql = this.either();
    if (this.position < this.tokens.length) this.refuse();
    return { sql, values: this.values };
  }

  private refuse(): never {
    const rest = this.tokens
      .slice(this.position, this.position + 3)
      .map((token) => token.text)
      .join(' ');
    throw new Failure(`Query text is not understood at "${rest || 'its end'}"`);
  }

  /**
   * Moves on only when the token matches, so callers can try one possibility after another. Both
   * the comparison and the result are in lower case, which lets keywords be written either way.
   */
  private take(kind: Token['kind'], ...texts: string[]): string | null {
    const token = this.tokens[this.position];
    if (token?.kind !== kind || !texts.includes(token.text.toLowerCase())) return null;
    this.position++;
    return token.text.toLowerCase();
  }

  private need(sign: string): void {
    if (!this.take('sign', sign)) this.refuse();
  }

  private either(): string {
    let sql = this.both();
    // Each side is read by the tighter level, so "a OR b AND c" becomes (a OR (b AND c)).
    while (this.take('word', 'or')) sql = `(${sql} OR ${this.both()})`;
    return sql;
  }

  private both(): string {
    let sql = this.negated();
    while (this.take('word', 'and')) sql = `(${sql} AND ${this.negated()})`;
    return sql;
  }

  private negated(): string {
    return this.take('word', 'not') ? `(NOT ${this.negated()})` : this.comparison();
  }

  /**
   * An operand beside others. The database passes over the case of the letters from "a" to "z" alone; where a text on the right
   * has others, all are compared in small letters. Where one is a date, all are compared as dates.
   */
  private beside(left: string, sign: string, readRight: () => string[]): string {
    // The right side comes as a function so that it is read after this count. Only the values it
    // adds decide the form; those of the left are already on the list.
    const before = this.values.length;
    const right = readRight();
    const has = (pattern: RegExp) => this.values.slice(before).some((value) => pattern.test(String(value)));
    // Text beyond ASCII goes before dates: if a list holds both, all its entries and the left side
    // are compared in small letters.
    const form = has(/[^\0-\x7f]/) ? 'small' : has(DATE) ? 'moment' : '';
    const written = (sql: string) => (form ? `${form}(${sql})` : sql);
    const list = right.map(written).join(sign.endsWith('BETWEEN') ? ' AND ' : ', ');
    return `(${written(left)} ${sign} ${sign.endsWith('IN') ? `(${list})` : list})`;
  }

  private comparison(): string {
    const left = this.sum();
    const sign = this.take('sign', '=', '==', '<>', '!=', '<', '<=', '>', '>=');
    if (sign) return this.beside(left, sign, () => [this.sum()]);
    if (this.take('word', 'is')) {
      const not = this.take('word', 'not') ? 'NOT ' : '';
      if (!this.take('word', 'null')) this.refuse();
      // An empty text is no value either: answers write both the same way.
      return not ? `(ifnull(${left}, '') <> '')` : `(ifnull(${left}, '') = '')`;
    }
    const not = this.take('word', 'not') ? 'NOT ' : '';
    if (this.take('word', 'like')) return this.beside(left, `${not}LIKE`, () => [this.sum()]);
    if (this.take('word', 'between')) {
      return this.beside(left, `${not}BETWEEN`, () => {
        const low = this.sum();
        // This AND belongs to BETWEEN. Both bounds are read as sums, which stop before a word such
        // as AND, so in "A BETWEEN 1 AND 5 AND B = 2" the second AND is left to the level above.
        if (!this.take('word', 'and')) this.refuse();
        return [low, this.sum()];
      });
    }
    if (this.take('word', 'in')) {
      this.need('(');
      return this.beside(left, `${not}IN`, () => this.list());
    }
    // A NOT behind an operand needs LIKE, BETWEEN or IN after it. Without any sign the operand
    // alone is the result, which is how plain function arguments and bracketed sums get through.
    if (not) this.refuse();
    return left;
  }

  private list(): string[] {
    const entries: string[] = [];
    if (this.take('sign', ')')) return entries;
    do entries.push(this.either());
    while (this.take('sign', ','));
    this.need(')');
    return entries;
  }

  private sum(): string {
    let sql = this.product();
    for (;;) {
      const sign = this.take('sign', '+', '-', '||');
      if (!sign) return sql;
      // "+" adds numbers and joins texts.
      sql = sign === '+' ? `plus(${sql}, ${this.product()})` : `(${sql} ${sign} ${this.product()})`;
    }
  }

  private product(): string {
    let sql = this.operand();
    for (;;) {
      const sign = this.take('sign', '*', '/', '%');
      if (!sign) return sql;
      sql = `(${sql} ${sign} ${this.operand()})`;
    }
  }

  private operand(): string {
    // Numbers are cut without a sign, so -5 becomes (- ?) with 5 as its value.
    if (this.take('sign', '-')) return `(- ${this.operand()})`;
    if (this.take('sign', '(')) {
      const inner = this.either();
      this.need(')');
      return `(${inner})`;
    }
    const token = this.tokens[this.position++];
    switch (token?.kind) {
      case 'text':
        this.values.push(token.text);
        return '?';
      case 'number':
        this.values.push(Number(token.text));
        return '?';
      case 'name':
        return this.column(token.text);
      case 'word': {
        if (token.text.toLowerCase() === 'null') return 'NULL';
        // Only a bracket right behind a word makes it a function; otherwise it must be a field.
        // NULL is tested before, so a field of that name can be reached only in double quotes.
        if (!this.take('sign', '(')) return this.column(token.text);
        const name =
          Object.hasOwn(FUNCTIONS, token.text.toLowerCase()) && FUNCTIONS[token.text.toLowerCase()];
        if (!name) throw new Failure(`Query text: there is no function "${token.text}"`);
        return `${name}(${this.list().join(', ')})`;
      }
      default:
        // Steps back so that the message begins with the token that did not fit. At the end of the
        // text there is none, and the message names the end.
        this.position--;
        return this.refuse();
    }
  }

  private column(name: string): string {
    // The SQL gets the table's own spelling of the name, not the one in the filter.
    const column = this.columns.get(name.toUpperCase());
    if (!column) throw new Failure(`Query text: there is no field "${name}"`);
    return quoted(column);
  }
}

/** @param columns the table's column names by their upper-case form */
export function readFilter(source: string, columns: ReadonlyMap<string, string>): Condition {
  return new FilterReader(source, columns).read();
}
