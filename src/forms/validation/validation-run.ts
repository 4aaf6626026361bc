import { clone } from '../../foundation/util/copies.ts';
import { error } from '../../foundation/util/log.ts';
import { isHidden, substoreAt, withoutHidden } from '../state/field-values.ts';
import { type FieldValues, fullName, type Substore } from '../state/types.ts';
import type { ValidationMessages, ValidatorEntry, ValidatorMap } from './types.ts';

export type ValidatorTable = Readonly<Record<string, ValidatorMap | null | undefined>>;

export type RunEnd = (allValid: boolean, messages: ValidationMessages) => void;

/** What a run looks at. None of it is changed. */
interface RunInput {
  values: Readonly<FieldValues>;
  /** The values without the hidden fields. */
  visible: Readonly<FieldValues>;
  validators: ValidatorTable;
  /** Whether the field of that key, or full name, is hidden, so that only validators made for that are run. */
  isHidden: (key: string) => boolean;
}

/** The tables in which a validator of a repeated field finds its values: one for each section. */
function sectionsAt(dictionary: Readonly<FieldValues>, path: string[]): FieldValues[] {
  let current: any = dictionary;
  for (const step of path) {
    if (Array.isArray(current) || current == null || !Object.hasOwn(current, step)) return [];
    current = current[step];
  }
  return Array.isArray(current) ? current : [];
}

/** Each message in brackets, so that several can stand in one text. */
export function messageText(message: string | undefined, detail: unknown): string {
  const parts = [message, detail].filter((part) => part != null && part !== '');
  return parts.map((part) => ` [ ${part} ] `).join('');
}

/**
 * Tests the values and calls back once. Unless a validator has to fetch something first, that has happened when this
 * returns. Gives what is known by then.
 */
export function runValidators(
  { values, visible, validators, isHidden }: RunInput,
  end: RunEnd,
): ValidationMessages {
  const errors: Record<string, string> = {};
  const warnings: Record<string, string> = {};
  let hasFailed = false;
  let allValid = true;
  /** The loop over all validators counts as one, so that the run can't end within it. */
  let pending = 1;
  const finish = () => {
    pending--;
    if (pending === 0) end(allValid, hasFailed ? { errors, warnings } : {});
  };

  const validate = (entry: ValidatorEntry, dictionary: Readonly<FieldValues>, name: string, key: string) => {
    pending++;
    let hasAnswered = false;
    const take = (isValid?: unknown, detail?: unknown) => {
      if (hasAnswered) return;
      hasAnswered = true;
      if (isValid !== true) {
        hasFailed = true;
        if (!entry.isWarning) allValid = false;
        const table = entry.isWarning ? warnings : errors;
        table[key] = (table[key] ?? '') + messageText(entry.message, detail);
      }
      finish();
    };
    try {
      entry.validator.validate(dictionary, name, take);
    } catch (failure) {
      error(failure);
      take(false);
    }
  };

  for (const key of Object.keys(validators)) {
    const isRepeated = key.includes('[]');
    const path = isRepeated ? key.replace(/[[\]']/g, '').split('.') : [key];
    const name = path.pop() as string;
    const isFieldHidden = !isRepeated && isHidden(key);
    for (const entry of Object.values(validators[key] ?? {})) {
      if (isFieldHidden && entry.runHiddenValidation !== true) continue;
      const dictionary = entry.useHidden ? values : visible;
      if (!isRepeated) {
        validate(entry, dictionary, key, key);
        continue;
      }
      sectionsAt(dictionary, path).forEach((section, index) => {
        const key = fullName(path.join('.'), index, name);
        if (entry.useHidden || !isHidden(key)) validate(entry, section, name, key);
      });
    }
  }
  finish();
  return { errors: { ...errors }, warnings: { ...warnings } };
}

interface RunParameters {
  storePath?: string;
  formId?: string;
}

function substoreOf(params: RunParameters | null | undefined): Substore | undefined {
  const { storePath, formId } = params ?? {};
  return storePath && formId ? substoreAt({ storePath, formId }) : undefined;
}

/**
 * Tests the values of a form against its validators. Errors and warnings come back by field; only errors make it
 * invalid. The values without the hidden fields go to `callback`, as a copy of its own.
 */
export function validateData(
  formValues: Readonly<FieldValues>,
  formValidators: ValidatorTable | null | undefined,
  params?: RunParameters | null,
  callback?: (allValid: boolean, messages: ValidationMessages, visibleValues: FieldValues) => void,
  resolveCB?: (messages: ValidationMessages) => void,
  rejectCB?: (messages: ValidationMessages) => void,
): void {
  const substore = substoreOf(params);
  const visible = clone(withoutHidden(formValues, substore));
  const input: RunInput = {
    values: formValues,
    visible,
    validators: formValidators ?? {},
    isHidden: (key) => (Object.hasOwn(formValues, key) || key.includes('].')) && isHidden(substore, key),
  };
  runValidators(input, (allValid, messages) => {
    if (rejectCB && messages.errors) rejectCB(messages);
    else resolveCB?.(messages);
    callback?.(allValid, messages, visible);
  });
}
