/** The helpers that every template may use. They never fail a template: what can't be read counts as nothing. */
import { debug, textOf } from '../../foundation/util/log.ts';
import { compileScript } from '../../platform/scripts/script-host.ts';
import { formatDateByMask } from './date-mask.ts';
import { type Helper, type HelperCall, type Item, isTruthy, registerHelper } from './engine.ts';

const lowered = (value: unknown) => (typeof value === 'string' ? value.toLowerCase() : value);

/** The value at a dotted path, or the first on the way that is no object; the empty text when it is missing. */
function valueAt(record: any, path: string): unknown {
  let value = record;
  for (const step of path.split('.')) {
    if (typeof value !== 'object' || value === null) break;
    value = Object.hasOwn(value, step) ? value[step] : undefined;
  }
  return value ?? '';
}

/** Whether every named argument equals the record's value at the path that it names, letter case aside. */
function matchesRecord({ context, named }: HelperCall, values: unknown[]): boolean {
  const record = values.length ? values[0] : context;
  for (const [path, wanted] of named) if (lowered(valueAt(record, path)) !== lowered(wanted)) return false;
  return true;
}

/** Notes values for the author of a template, and writes nothing. */
registerHelper('log', (_call, ...values) => {
  debug(values.map(textOf).join(' '));
  return '';
});

/** A record may tell any number, and no card needs more. */
const MOST_TIMES = 1000;

const choose = (call: HelperCall, holds: boolean) => (holds ? call.block() : call.inverse());

/** A block for a test of the positional arguments. */
const test =
  (holds: (...values: any[]) => boolean): Helper =>
  (call, ...values) =>
    choose(call, holds(...values));

/** Two texts are compared character by character, all else as numbers. */
const compare = (holds: (a: any, b: any) => boolean): Helper =>
  test((a, b) =>
    typeof a === 'string' && typeof b === 'string' ? holds(a, b) : holds(Number(a), Number(b)),
  );

/** The number that a text begins with. */
const real = (value: unknown) => Number.parseFloat(textOf(value));

function calculate(a: number, operator: unknown, b: number): number | undefined {
  switch (operator) {
    case '+':
      return a + b;
    case '-':
      return a - b;
    case '*':
      return a * b;
    case '/':
      return a / b;
    case '%':
      return a % b;
    default:
      return undefined;
  }
}

/** "@key" is no name of the expression language; between quotes it is text and stays. */
function withKeyName(condition: string): string {
  return condition.replace(/"[^"]*"|'[^']*'|@key\b/g, (piece) => (piece === '@key' ? '_key' : piece));
}

function firstThatMeet({ repeat }: HelperCall, condition: unknown, most: unknown, collection: any): string {
  if (typeof collection !== 'object' || collection === null) return '';
  const isList = Array.isArray(collection);
  let meets: (item: unknown, key: string) => unknown;
  try {
    const script = compileScript(withKeyName(String(condition)), ['this', '_key'], { form: 'expression' });
    meets = (item, key) => script.run(item, isList ? undefined : key);
  } catch (failure) {
    debug(failure);
    return '';
  }
  function* found(): Generator<Item> {
    let count = 0;
    for (const key of Object.keys(collection)) {
      if (count >= Number(most)) break;
      try {
        if (!isTruthy(meets(collection[key], key))) continue;
      } catch {
        continue;
      }
      yield [collection[key], isList ? { index: Number(key) } : { key }];
      count++;
    }
  }
  return repeat(found());
}

const HELPERS: Record<string, Helper> = {
  if(call, ...values) {
    if (call.named.size) return choose(call, matchesRecord(call, values));
    return choose(call, isTruthy(values[0]) && lowered(values[0]) !== 'false');
  },
  unless(call, ...values) {
    return choose(call, !(call.named.size ? matchesRecord(call, values) : isTruthy(values[0])));
  },
  if_odd: test((value) => Number(value) % 2 === 1),
  if_eq: test((a, b) => a === b),
  if_not_eq: test((a, b) => a !== b),
  if_gt: compare((a, b) => a > b),
  if_lt: compare((a, b) => a < b),
  if_gteq: compare((a, b) => a >= b),
  if_lteq: compare((a, b) => a <= b),
  formatDate(_call, first, second) {
    if (typeof first === 'string') return formatDateByMask(new Date(), first);
    return formatDateByMask(
      first instanceof Date ? first : new Date(),
      typeof second === 'string' ? second : '',
    );
  },
  math: (_call, a, operator, b) => calculate(real(a), operator, real(b)),
  times: ({ repeat }, count) =>
    repeat(
      Array.from({ length: Math.min(MOST_TIMES, Math.max(0, Math.ceil(Number(count)) || 0)) }, (_, index) => [
        index,
      ]),
    ),
  FirstNMeetCondition: firstThatMeet,
  StartsWith: test((text, start) => String(text ?? '').startsWith(String(start ?? ''))),
  Contains: test(
    (text, part) =>
      textOf(text ?? '')
        .toLowerCase()
        .indexOf(textOf(part ?? '').toLowerCase()) > 0,
  ),
  toString: (_call: HelperCall, value: unknown) => textOf(value),
  floor: (_call, value) => Math.floor(real(value)),
  formatCurrency: (_call, value) =>
    real(value).toLocaleString(undefined, { style: 'currency', currency: 'USD' }),
  formatNumber: (_call, value) =>
    real(value).toLocaleString(undefined, { minimumFractionDigits: 2, maximumFractionDigits: 2 }),
};

for (const [name, helper] of Object.entries(HELPERS)) registerHelper(name, helper);
