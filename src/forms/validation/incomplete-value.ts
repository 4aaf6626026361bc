import type { FieldValues } from '../state/types.ts';

/**
 * What a field holds while only a part of it is filled in, such as a date without its time. It is an error by itself and
 * never leaves the form.
 */
export const INCOMPLETE_VALUE = Object.freeze({ ForceFailValidation: true });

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

/** The values of a form that is left before its end: a half-filled one says nothing yet. */
export function withoutIncomplete(values: Readonly<FieldValues>): FieldValues {
  const complete = Object.entries(values).filter(([, value]) => !isIncomplete(value));
  return Object.fromEntries(
    complete.map(([key, value]) => [
      key,
      Array.isArray(value) ? value.map((each) => (isSection(each) ? withoutIncomplete(each) : each)) : value,
    ]),
  );
}
