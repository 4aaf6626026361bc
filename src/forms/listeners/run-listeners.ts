import { getClassFromString } from '../../foundation/names/names.ts';
import { error } from '../../foundation/util/log.ts';
import type { ListenedField, ListenerEntry, WidgetProps } from '../definition/types.ts';
import type { FieldProps } from '../fields/types.ts';
import { isHidden, valuesOf, visibleValuesOf } from '../state/field-values.ts';
import type { RecordChoice, RecordChoices } from '../state/record-choices.ts';
import {
  type FieldAddress,
  type FieldValues,
  isSectionList,
  KEYS_BY_NAME,
  SECTION_ID,
  type SectionList,
  type Substore,
} from '../state/types.ts';
import { Script } from '../validation/script-validator.ts';
import { runValidators } from '../validation/validation-run.ts';
import { Hide, type Listener, offeredValue, SetValue, Show } from './listeners.ts';

/** Where a listened field has its value. */
interface Found {
  address: FieldAddress;
  key: string;
  values: Readonly<FieldValues>;
  visible: Readonly<FieldValues>;
  isHidden: (key: string) => boolean;
}

const keyOf = (data: Substore, name: string) => data[KEYS_BY_NAME]?.get(name) ?? name;

const never = () => false;

/** A field by its name; "Owners.Phone" is the one in the same section as the field that listens. */
function findListened(data: Substore, name: string, index: number | undefined): Found | undefined {
  const key = keyOf(data, name);
  const values = valuesOf(data);
  if (Object.hasOwn(values, key)) {
    if (values[key] === undefined) return undefined;
    const visible = visibleValuesOf(data);
    return { address: { key }, key, values, visible, isHidden: (each) => isHidden(data, each) };
  }
  const point = name.lastIndexOf('.');
  if (index === undefined || point < 0) return undefined;
  const group = keyOf(data, name.slice(0, point));
  const child = name.slice(point + 1);
  const sections = data[group];
  const section = isSectionList(sections) ? values[group][index] : undefined;
  if (!section || !Object.hasOwn(section, child) || section[child] === undefined) return undefined;
  const address = { group, section: (sections as SectionList)[index][SECTION_ID], child };
  return { address, key: child, values: section, visible: section, isHidden: never };
}

/** Only what is answered at once counts. */
function isValidFor({ validators }: ListenedField, { key, ...place }: Found): boolean {
  if (!validators) return true;
  for (const entry of Object.values(validators)) if (entry.useHidden) entry.runHiddenValidation = true;
  let isValid = true;
  runValidators({ ...place, validators: { [key]: validators } }, (allValid) => {
    isValid = allValid;
  });
  return isValid;
}

/** Found once for each field: many of them listen, at every letter that is typed. */
const functions = new WeakMap<ListenerEntry, Listener | null>();

function listenerOf(entry: ListenerEntry): Listener | null {
  let listener = functions.get(entry);
  if (listener === undefined) {
    listener = getClassFromString(entry.class) as Listener | null;
    functions.set(entry, listener);
  }
  return listener;
}

/** Listeners that look at nothing but their arguments: the same ones have the same result. */
const PLAIN: ReadonlySet<Listener> = new Set([Hide, Show, SetValue]);

/** Whether a field's look follows from its own section alone, each time in the same way. */
function followsItsSection({ listeners = [] }: WidgetProps, group: string): boolean {
  return listeners.every(
    (entry) =>
      [Hide, Show].includes(listenerOf(entry) as Listener) &&
      entry.fields.every(
        ({ name, validators }) =>
          name.startsWith(`${group}.`) &&
          Object.values(validators ?? {}).every(({ validator }) => !(validator instanceof Script)),
      ),
  );
}

/** By the fields of the group. */
const closedGroups = new WeakMap<readonly WidgetProps[], boolean>();

/** Whether no field of the group looks at others outside of its section. */
export function listensOnlyWithin({ name, childfield }: WidgetProps): boolean {
  if (!childfield) return true;
  let isClosed = closedGroups.get(childfield);
  if (isClosed === undefined) {
    isClosed = childfield.every((child) => followsItsSection(child, name));
    closedGroups.set(childfield, isClosed);
  }
  return isClosed;
}

interface Result {
  listener: Listener;
  isValid: boolean;
  choice: RecordChoice | undefined;
  props: FieldProps;
}

const results = new WeakMap<FieldProps, Result>();

/** What a chosen record has for a field; undefined where it has nothing. */
export interface Offer extends Pick<RecordChoice, 'isLate'> {
  value: unknown;
  /** The record doesn't even have such a field. */
  isForeign: boolean;
}

const offers = new WeakMap<FieldProps, Offer>();

/** What a field is offered by the listener that made these properties, if that looks at a chosen record. */
export const offerIn = (props: FieldProps): Offer | undefined => offers.get(props);

function setValue(props: FieldProps, isValid: boolean, choice: RecordChoice | undefined): FieldProps {
  const result = SetValue({ ...props, autoFillValues: choice?.values ?? {} }, isValid);
  if (choice && isValid) {
    const { values, isLate, isOfAll } = choice;
    const isForeign = !isOfAll && !Object.hasOwn(values, String(props.valuefieldname));
    offers.set(result, { value: offeredValue(result), isLate, isForeign });
  }
  return result;
}

function decide(
  listener: Listener,
  props: FieldProps,
  isValid: boolean,
  choice: RecordChoice | undefined,
  index?: number,
): FieldProps {
  if (!PLAIN.has(listener)) return listener(props, isValid, index) ?? props;
  const last = results.get(props);
  if (last?.listener === listener && last.isValid === isValid && last.choice === choice) return last.props;
  const decided = listener === SetValue ? setValue(props, isValid, choice) : listener(props, isValid);
  results.set(props, { listener, isValid, choice, props: decided });
  return decided;
}

/**
 * Calls the first listener whose fields all have a value, and gives the properties that it makes; without one they stay
 * as they are. `index` is the place of the field's section.
 */
export function runListeners(
  props: FieldProps,
  data: Substore,
  choices: RecordChoices,
  index?: number,
): FieldProps {
  for (const entry of props.listeners as ListenerEntry[]) {
    const { fields } = entry;
    const found = fields.map((field) => findListened(data, field.name, index));
    if (found.includes(undefined)) continue;
    const listener = listenerOf(entry);
    if (!listener) continue;
    const isValid = fields.every((field, position) => isValidFor(field, found[position] as Found));
    try {
      const choice =
        listener === SetValue ? choices.for((found as Found[]).map(({ address }) => address)) : undefined;
      return decide(listener, props, isValid, choice, index);
    } catch (failure) {
      error(failure);
      return props;
    }
  }
  return props;
}
