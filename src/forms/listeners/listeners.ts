import { inLiteral } from '../../foundation/util/query-text.ts';
import type { FieldProps } from '../fields/types.ts';
import { resolveAliases } from '../state/aliases.ts';
import { namedValuesOf, substoreAt } from '../state/field-values.ts';
import { KEYS_BY_NAME } from '../state/types.ts';

/**
 * Decides how a field is drawn, from others that it listens to: they have values, and `isValid` tells whether the values
 * pass the listener's validators. Gives the properties to draw with, and changes none of those it was given. `index` is the
 * place of the field's section.
 */
export type Listener = (props: FieldProps, isValid: boolean, index?: number) => FieldProps;

export const Hide: Listener = (props, isValid) => ({ ...props, hidden: isValid });

export const Show: Listener = (props, isValid) => ({ ...props, hidden: !isValid });

/** What a chosen record has under the field's `valuefieldname`; nothing for null, false and zero. */
export function offeredValue({ autoFillValues, valuefieldname }: FieldProps): unknown {
  const has = valuefieldname && autoFillValues && Object.hasOwn(autoFillValues, valuefieldname);
  const value = has ? autoFillValues[valuefieldname] : undefined;
  return value || value === '' ? value : undefined;
}

/** Offers the value that the chosen record has under `valuefieldname`. */
export const SetValue: Listener = (props, isValid) => {
  const value = isValid ? offeredValue(props) : undefined;
  return value === undefined ? { ...props } : { ...props, value };
};

const SECTION_NAME = /^(\w+)\[\d+\]\./;

const CONTENTS = new Set(['value', 'initial', 'initialValue']);

/** Whether the definition has written a text, and not a user, whose "$(" is only a part of what was entered. */
function isConfigured({ record, fieldKey, initial }: FieldProps, name: string, text: string): boolean {
  return !CONTENTS.has(name) || (text === initial && record?.val(fieldKey) == null);
}

/** Fills the aliases in all texts of the field's definition with what the form holds now. */
export const Refresh: Listener = (props, _isValid, index) => {
  const refreshed = { ...props };
  const substore = substoreAt(props);
  if (!substore) return refreshed;
  const values = { ...namedValuesOf(substore) };
  const group = typeof index === 'number' ? SECTION_NAME.exec(props.name)?.[1] : undefined;
  if (group && Array.isArray(values[group])) {
    const section = values[group][index as number];
    values[group] = section;
    for (const [name, key] of substore[KEYS_BY_NAME] ?? []) if (key === group) values[name] = section;
  }
  for (const [name, text] of Object.entries(props)) {
    if (typeof text !== 'string' || !text.includes('$(') || name === 'storePath' || name === 'formId')
      continue;
    if (!isConfigured(props, name, text)) continue;
    refreshed[name] = resolveAliases({
      str: text,
      dataObj: values,
      write: name === 'query' ? inLiteral : undefined,
    });
  }
  return refreshed;
};
