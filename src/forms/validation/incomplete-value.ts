import type { FieldValues } from '../state/types.ts';

/**
 * What a field holds while only a part of it is filled in, such as a date without its time. It is an error by itself and
 * never leaves the form.
 */
export const INCOMPLETE_VALUE = Object.freeze({ ForceFailValidation: true });

/** What was entered of a half-filled field: year-month-day and hours:minutes, or empty texts. */
export interface EnteredParts {
  date: string;
  time: string;
}

/** By what stands for them in the form, which says no more than that something is missing. */
const entered = new WeakMap<object, EnteredParts>();

export function incompleteValue(parts: EnteredParts): object {
  const value = { ...INCOMPLETE_VALUE };
  entered.set(value, parts);
  return value;
}

export function enteredPartsOf(value: unknown): EnteredParts | undefined {
  return entered.get(value as object) ?? (value as { parts?: EnteredParts }).parts;
}

export const INCOMPLETE_MESSAGE = 'Value is not a date';

export function isIncomplete(value: unknown): boolean {
  return (value as { ForceFailValidation?: unknown } | null | undefined)?.ForceFailValidation === true;
}

const isSection = (value: unknown): value is FieldValues =>
  typeof value === 'object' && value !== null && !(value instanceof Date);

/** Calls back with the message key of each half-filled field, also within sections. */
export function findIncomplete(
  values: Readonly<FieldValues>,
  found: (key: string) => void,
  nameOf = (key: string) => key,
): void {
  for (const [key, value] of Object.entries(values)) {
    if (isIncomplete(value)) found(nameOf(key));
    else if (Array.isArray(value)) {
      value.forEach((section, index) => {
        if (isSection(section)) {
          findIncomplete(section, found, (child) => `${nameOf(key)}[${index}].${child}`);
        }
      });
    }
  }
}

/** The values of a form that is left before its end. Whoever comes back to it finds half-filled fields as they were. */
export function withEnteredParts(values: Readonly<FieldValues>): FieldValues {
  const keep = (value: unknown): unknown => {
    if (isIncomplete(value)) return { ...INCOMPLETE_VALUE, parts: enteredPartsOf(value) };
    if (Array.isArray(value)) return value.map((each) => (isSection(each) ? withEnteredParts(each) : each));
    return value;
  };
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, keep(value)]));
}
