/** A filter of the data service, taken apart. Negated forms stand inside of a "not". */
export type Filter =
  | { is: 'column'; name: string }
  | { is: 'text'; text: string }
  | { is: 'number'; digits: string }
  | { is: 'nothing' }
  /** The name is in lower case. */
  | { is: 'call'; name: string; operands: Filter[] }
  | { is: 'minus'; operand: Filter }
  | { is: 'calculation'; sign: string; sides: [Filter, Filter] }
  | { is: 'comparison'; sign: string; sides: [Filter, Filter] }
  | { is: 'empty'; operand: Filter }
  | { is: 'like'; operand: Filter; pattern: Filter }
  | { is: 'between'; operand: Filter; low: Filter; high: Filter }
  | { is: 'in'; operand: Filter; entries: Filter[] }
  | { is: 'not'; test: Filter }
  | { is: 'all' | 'any'; tests: Filter[] };

/** Two minus signs begin a comment elsewhere, so they are none here either. */
const TOKENS =
  /\s*(?:('(?:[^']|'')*')|"([^"]*)"|(\d+(?:\.\d+)?|\.\d+)|([a-z_]\w*)|(<>|!=|<=|>=|==|\|\||-(?!-)|[+*/%=<>(),]))/iy;

/** Words that are no columns unless they stand in double quotes. */
const KEYWORDS = new Set(['AND', 'OR', 'NOT', 'LIKE', 'IN', 'BETWEEN', 'IS', 'NULL']);

const COMPARISONS = ['=', '==', '<>', '!=', '<', '<=', '>', '>='];

/** The calculating signs, from the strongest. */
const CALCULATIONS = [['||'], ['*', '/', '%'], ['+', '-']];

interface Token {
  kind: 'text' | 'quoted name' | 'number' | 'word' | 'sign';
  text: string;
}

/**
 * The return type `never` tells the compiler that nothing runs on after this call, so callers may
 * write `return refuse(...)` in any branch. The message carries the whole text, not the place
 * where reading stopped.
 */
function refuse(source: string): never {
  throw new SyntaxError(`The filter is not understood: ${source}`);
}

/**
 * Each match must begin exactly where the one before ended, because the pattern is sticky. A
 * failed match would set `lastIndex` back to 0 and start the loop over, so it has to end the
 * reading at once.
 */
function tokensOf(source: string): Token[] {
  const tokens: Token[] = [];
  // The pattern takes blanks before a token but not behind the last one, so trailing blanks would
  // otherwise count as an unknown token.
  const end = source.trimEnd().length;
  // The pattern is shared by all calls and still holds the place where the last successful reading
  // ended.
  TOKENS.lastIndex = 0;
  while (TOKENS.lastIndex < end) {
    const match = TOKENS.exec(source);
    if (!match) return refuse(source);
    const [, text, name, number, word, sign] = match;
    // Groups are compared with `undefined` because `""` gives an empty name, which is still a
    // token. Doubled quotes become one: `'it''s'` is kept as `it's`.
    if (text !== undefined) tokens.push({ kind: 'text', text: text.slice(1, -1).replaceAll("''", "'") });
    else if (name !== undefined) tokens.push({ kind: 'quoted name', text: name });
    else if (number !== undefined) tokens.push({ kind: 'number', text: number });
    else if (word !== undefined) tokens.push({ kind: 'word', text: word });
    else tokens.push({ kind: 'sign', text: sign });
  }
  return tokens;
}

/**
 * Descends from the weakest binding to the strongest: OR, AND, NOT, a test, calculations, a single
 * operand, and from parentheses back to OR. Each method starts at `position` and leaves it behind
 * what it has read. It never goes back, so an instance reads its text once.
 */
class FilterReader {
  private position = 0;
  private readonly tokens: Token[];

  constructor(private readonly source: string) {
    this.tokens = tokensOf(source);
  }

  read(): Filter {
    const filter = this.any();
    // `A = 1 B` is a full comparison with a word left over, which would be dropped silently
    // without this check.
    if (this.position < this.tokens.length) refuse(this.source);
    return filter;
  }

  /**
   * Moves on only if the token fits. The texts must be given in upper case, while the answer keeps
   * the spelling of the source. A quoted name has a kind of its own, so `"OR"` never passes for
   * the word.
   */
  private take(kind: 'word' | 'sign', ...texts: string[]): string | null {
    const token = this.tokens[this.position];
    if (token?.kind !== kind || !texts.includes(token.text.toUpperCase())) return null;
    this.position++;
    return token.text;
  }

  private need(kind: 'word' | 'sign', text: string): void {
    if (!this.take(kind, text)) refuse(this.source);
  }

  private any(): Filter {
    const tests = [this.all()];
    while (this.take('word', 'OR')) tests.push(this.all());
    // A single test is handed up bare, so "any" and "all" hold at least two: `A OR B AND C`
    // becomes any of A and all of B, C.
    return tests.length > 1 ? { is: 'any', tests } : tests[0];
  }

  private all(): Filter {
    const tests = [this.negated()];
    while (this.take('word', 'AND')) tests.push(this.negated());
    return tests.length > 1 ? { is: 'all', tests } : tests[0];
  }

  /**
   * NOT covers a whole comparison but ends before AND: `NOT A = 1 AND B = 2` negates only the
   * first.
   */
  private negated(): Filter {
    return this.take('word', 'NOT') ? { is: 'not', test: this.negated() } : this.test();
  }

  private test(): Filter {
    const operand = this.calculation();
    const sign = this.take('sign', ...COMPARISONS);
    if (sign) return { is: 'comparison', sign, sides: [operand, this.calculation()] };
    const takesNull = this.take('word', 'IS') !== null;
    // One check serves both `A IS NOT NULL` and `A NOT LIKE 'x'`, as NOT follows IS but precedes
    // the other words.
    const isNegated = this.take('word', 'NOT') !== null;
    if (takesNull) this.need('word', 'NULL');
    const test: Filter | null = takesNull ? { is: 'empty', operand } : this.form(operand);
    if (!isNegated) return test ?? operand;
    // After a NOT in this place a form must follow; `A NOT` alone is refused.
    return test ? { is: 'not', test } : refuse(this.source);
  }

  private form(operand: Filter): Filter | null {
    if (this.take('word', 'LIKE')) return { is: 'like', operand, pattern: this.calculation() };
    if (this.take('word', 'BETWEEN')) {
      const low = this.calculation();
      // Bounds are calculations, which stop at AND, so this AND is used up here before `all` can
      // take it for its own. In `A BETWEEN 1 AND 5 AND B = 2` only the second one joins tests.
      this.need('word', 'AND');
      return { is: 'between', operand, low, high: this.calculation() };
    }
    if (!this.take('word', 'IN')) return null;
    this.need('sign', '(');
    return { is: 'in', operand, entries: this.list() };
  }

  /** What stands between parentheses, of which the first has been read. */
  private list(): Filter[] {
    const entries: Filter[] = [];
    if (this.take('sign', ')')) return entries;
    do entries.push(this.any());
    while (this.take('sign', ','));
    this.need('sign', ')');
    return entries;
  }

  /**
   * `strength` is an index into CALCULATIONS; sides come from the level below, so stronger signs
   * end up deeper in the tree. The loop puts what it has so far on the left: `8 - 3 - 2` becomes
   * (8 - 3) - 2.
   */
  private calculation(strength = CALCULATIONS.length - 1): Filter {
    if (strength < 0) return this.operand();
    let result = this.calculation(strength - 1);
    for (;;) {
      const sign = this.take('sign', ...CALCULATIONS[strength]);
      if (!sign) return result;
      result = { is: 'calculation', sign, sides: [result, this.calculation(strength - 1)] };
    }
  }

  private operand(): Filter {
    if (this.take('sign', '-')) return { is: 'minus', operand: this.operand() };
    if (this.take('sign', '(')) {
      const inner = this.any();
      this.need('sign', ')');
      return inner;
    }
    if (this.take('word', 'NULL')) return { is: 'nothing' };
    // Behind the last token this is `undefined`, which the default case refuses; an empty filter
    // ends there too.
    const token = this.tokens[this.position++];
    switch (token?.kind) {
      case 'text':
        return { is: 'text', text: token.text };
      case 'number':
        return { is: 'number', digits: token.text };
      case 'quoted name':
        return { is: 'column', name: token.text };
      case 'word':
        if (KEYWORDS.has(token.text.toUpperCase())) return refuse(this.source);
        if (!this.take('sign', '(')) return { is: 'column', name: token.text };
        return { is: 'call', name: token.text.toLowerCase(), operands: this.list() };
      default:
        return refuse(this.source);
    }
  }
}

/** Reads a filter as the data service's query pages take it. Fails when the text is anything else. */
export function readFilter(source: string): Filter {
  return new FilterReader(source).read();
}
