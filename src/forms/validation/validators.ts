import { errorMessage } from '../../foundation/connection/types.ts';
import { error } from '../../foundation/util/log.ts';
import { evaluate } from '../../platform/scripts/script-host.ts';
import { resolveAliases } from '../state/aliases.ts';
import type { FieldValues } from '../state/types.ts';
import { instantOf, isEmpty, lowerCaseNames, numberOf, textOf } from './read-value.ts';
import type { Validator, ValidatorAnswer } from './types.ts';

type Parameters = Record<string, unknown> | null | undefined;

/** An answer without further words, or the message that goes with a failure. */
type Outcome = boolean | { message: unknown };

/** The tests that need nothing but the value. They answer within the call. */
abstract class ValueValidator implements Validator {
  /** As the log names it. */
  protected abstract readonly title: string;
  /** The answer when there is nothing to look at, because the caller gave too little. */
  protected readonly passesWithoutField: boolean = false;

  validate(dictionary: Readonly<FieldValues>, fieldName: string, callback: ValidatorAnswer): void {
    if (typeof callback !== 'function') {
      this.report('callback is not a function');
      return;
    }
    if (!dictionary || !fieldName) {
      this.report('there is no field to validate');
      callback(this.passesWithoutField);
      return;
    }
    const value = Object.hasOwn(dictionary, fieldName) ? dictionary[fieldName] : undefined;
    const outcome = this.skips(value) || this.test(value, dictionary);
    if (typeof outcome === 'object') callback(false, outcome.message);
    else callback(outcome);
  }

  /** Whether the value passes untested. */
  protected skips(value: unknown): boolean {
    return isEmpty(value);
  }

  protected abstract test(value: unknown, dictionary: Readonly<FieldValues>): Outcome;

  protected report(what: string): void {
    error(`'${this.title}' Validator Error: ${what}`);
  }
}

/** Two bounds, each with a message of its own. Both belong to what they allow. */
abstract class BoundedValidator extends ValueValidator {
  protected min: number | undefined;
  protected max: number | undefined;
  protected readonly minMessage: unknown;
  protected readonly maxMessage: unknown;

  constructor(params?: Parameters) {
    super();
    const { min, max, minmessage, maxmessage } = lowerCaseNames(params);
    this.min = this.boundOf('min', min);
    this.max = this.boundOf('max', max);
    this.minMessage = minmessage;
    this.maxMessage = maxmessage;
  }

  protected abstract boundOf(name: string, value: unknown): number | undefined;

  protected within(value: number): Outcome {
    if (this.min !== undefined && value < this.min) return { message: this.minMessage };
    if (this.max !== undefined && value > this.max) return { message: this.maxMessage };
    return true;
  }
}

export class Range extends BoundedValidator {
  protected get title() {
    return 'Range';
  }
  protected override readonly passesWithoutField = true;

  protected boundOf(name: string, value: unknown): number | undefined {
    if (!value) return undefined;
    const bound = numberOf(value);
    if (!Number.isNaN(bound)) return bound;
    this.report(`parameter '${name}' is not a number. Setting ${name} to undefined`);
    return undefined;
  }

  /** Looks at the bounds first, whatever the value. */
  protected override skips(value: unknown): boolean {
    if (this.min !== undefined && this.max !== undefined && this.min > this.max) {
      this.report('min is greater than max. Setting both to undefined');
      this.min = this.max = undefined;
    }
    return isEmpty(value);
  }

  protected test(value: unknown): Outcome {
    if (typeof value === 'string' && !value.trim()) return false;
    const number = numberOf(value);
    if (!Number.isNaN(number)) return this.within(number);
    this.report('value on the form is not a number');
    return false;
  }
}

/** Counts the characters of a text or a stored number, those beyond the basic plane twice. */
export class Length extends BoundedValidator {
  protected get title() {
    return 'Length';
  }

  protected boundOf(name: string, value: unknown): number | undefined {
    if (value == null) return undefined;
    const bound = numberOf(value);
    if (!Number.isNaN(bound)) return bound;
    this.report(`parameter '${name}' is not a number`);
    return undefined;
  }

  protected test(value: unknown): Outcome {
    if (typeof value === 'string' || typeof value === 'number') return this.within(textOf(value).length);
    this.report('form value is not a string');
    return false;
  }
}

class DateValidator extends BoundedValidator {
  protected get title() {
    return 'Date';
  }

  protected boundOf(name: string, value: unknown): number | undefined {
    if (value == null) return undefined;
    const bound = instantOf(value);
    if (Number.isNaN(bound)) {
      this.report(`parameter '${name}' is not a valid date object`);
      return undefined;
    }
    // The last day is allowed as a whole: a date that began as a moment keeps its time of day.
    const isDay = typeof value === 'string' && !value.includes(':');
    return isDay && name === 'max' ? new Date(bound).setHours(23, 59, 59, 999) : bound;
  }

  protected test(value: unknown): Outcome {
    const instant = instantOf(value);
    return Number.isNaN(instant) ? { message: 'Value is not a date' } : this.within(instant);
  }
}

export { DateValidator as Date };

export class Digits extends ValueValidator {
  protected readonly title = 'Digits/Numeric';

  protected test(value: unknown): Outcome {
    if (typeof value === 'string' && !value.trim()) return false;
    return (typeof value === 'string' || typeof value === 'number') && !Number.isNaN(numberOf(value));
  }
}

/** This test and the next two take time in proportion to the text, however it is made up. */
export class Email extends ValueValidator {
  protected readonly title = 'Email';

  protected test(value: unknown): Outcome {
    return /^[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}$/.test(textOf(value));
  }
}

export class Url extends ValueValidator {
  protected readonly title = 'Url';

  protected override skips(value: unknown): boolean {
    return value == null;
  }

  protected test(value: unknown): Outcome {
    const address = textOf(value).replace(/^https?:\/\//, '');
    return /^[A-Za-z0-9_ ./-]*$/.test(address) && /^[a-z0-9.-]+\.[a-z.]{2}/.test(address);
  }
}

export class UsPhone extends ValueValidator {
  protected readonly title = 'UsPhone';
  protected override readonly passesWithoutField = true;

  protected override skips(value: unknown): boolean {
    return value == null || textOf(value).trim() === '';
  }

  protected test(value: unknown): Outcome {
    return /^\(?\d{3}\)?-?\d{3}-?\d{4}$/.test(textOf(value).replace(/\s+/g, ''));
  }
}

/** Patterns that ran out of time, and from how many letters on their texts pass untested: each further one would stop the page again. */
const untestedFrom = new Map<string, number>();

export class Regex extends ValueValidator {
  protected readonly title = 'Regex';
  protected override readonly passesWithoutField = true;
  private readonly pattern: string | undefined;

  /** Fails when the pattern can't be read. */
  constructor(params?: Parameters) {
    super();
    const { regex } = lowerCaseNames(params);
    if (regex == null) this.report('no regex provided. Setting regular expression to pass any value');
    else this.pattern = new RegExp(regex).source;
  }

  protected override skips(value: unknown): boolean {
    return value == null;
  }

  /** Some patterns take years for a text of forty letters, and few of them look like it. So all run where the time is limited. */
  protected test(value: unknown): Outcome {
    if (this.pattern === undefined) return true;
    const text = textOf(value);
    const limit = untestedFrom.get(this.pattern) ?? Number.POSITIVE_INFINITY;
    if (text.length >= limit) return true;
    // A script that ran out of time is switched off: with another limit it is another one.
    const script = `/* below ${limit} */ new RegExp(${JSON.stringify(this.pattern)}).test(text)`;
    try {
      return evaluate(script, { text }, { form: 'expression' });
    } catch (failure) {
      // Shorter texts are still tested; by halves, since somebody may delete a long one letter by letter.
      untestedFrom.set(this.pattern, Math.ceil(text.length / 2));
      this.report(`the regular expression can't be used. ${errorMessage(failure)}`);
      return true;
    }
  }
}

const isPlain = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value);

/** Compares with a text, which may name other fields, without regard to case. */
export class Equality extends ValueValidator {
  protected readonly title = 'Equality';
  private readonly wanted: unknown;
  private readonly isEqual: boolean;

  constructor(params?: Parameters) {
    super();
    const { value, isequal } = lowerCaseNames(params);
    this.wanted = isEmpty(value) ? '' : value;
    this.isEqual = String(isequal).toLowerCase() !== 'false';
  }

  protected override skips(value: unknown): boolean {
    return value == null;
  }

  protected test(value: unknown, dictionary: Readonly<FieldValues>): Outcome {
    if (!isPlain(value) || !isPlain(this.wanted)) return true;
    const wanted =
      typeof this.wanted === 'string'
        ? resolveAliases({ str: this.wanted, dataObj: dictionary })
        : textOf(this.wanted);
    return (textOf(value).toLowerCase() === wanted.toLowerCase()) === this.isEqual;
  }
}

/** Its class also marks the field's label as required. */
export class Required extends ValueValidator {
  protected readonly title = 'Required';

  protected override skips(): boolean {
    return false;
  }

  protected test(value: unknown): Outcome {
    if (value == null) return false;
    if (typeof value !== 'object') return textOf(value).trim() !== '';
    return value instanceof Date || Object.keys(value).length > 0;
  }
}
