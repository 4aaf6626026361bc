import type { FieldValues } from '../state/types.ts';

/** Only an answer of exactly true passes. The message is used on failure. */
export type ValidatorAnswer = (isValid?: unknown, detailMessage?: unknown) => void;

/** One configured test of a field. Answers exactly once, and within the call unless it has to fetch something. */
export interface Validator {
  validate(dictionary: Readonly<FieldValues>, fieldName: string, callback: ValidatorAnswer): void;
}

/** A validator as the form definition attaches it to a field. */
export interface ValidatorEntry {
  validator: Validator;
  message?: string;
  /** A failure is shown, but doesn't keep the form from going on. */
  isWarning: boolean;
  /** Sees the values of hidden fields too. */
  useHidden: boolean;
  /** Runs although its field is hidden. */
  runHiddenValidation?: boolean;
}

/** By position in the definition; one that couldn't be made leaves its position out. */
export type ValidatorMap = Record<string, ValidatorEntry>;

/** Message texts by field key, or by full name for the fields of sections. Empty while nothing has failed. */
export interface ValidationMessages {
  errors?: Record<string, string>;
  warnings?: Record<string, string>;
}
