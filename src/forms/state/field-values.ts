import { StoreManager } from '../../foundation/store/store-manager.ts';
import { error } from '../../foundation/util/log.ts';
import { readDateText } from '../../records/answers/date-texts.ts';
import {
  DATE_KEYS,
  type FieldEntry,
  type FieldValues,
  fullName,
  isFieldEntry,
  isSectionList,
  KEYS_BY_NAME,
  type Section,
  type SectionList,
  type Substore,
  splitFullName,
} from './types.ts';

/** The value at a dotted path below a state object. A path that breaks off is logged and gives null. */
export function getSubstore(state: unknown, path: string): any {
  if (typeof path !== 'string') return undefined;
  const steps = path.split('.');
  const last = steps.pop() as string;
  let current: any = state;
  for (const step of steps) {
    current = current && Object.hasOwn(current, step) ? current[step] : null;
    if (!current) break;
  }
  if (!current) {
    error('InputValidator Error: Invalid store path.');
    return null;
  }
  return Object.hasOwn(current, last) ? current[last] : undefined;
}

/** Where a form stands in the store. */
export interface FormPlace {
  storePath: string;
  formId: string;
}

export function substoreAt({ storePath, formId }: FormPlace): Substore | undefined {
  const branch = getSubstore(StoreManager.getStore().getState(), storePath);
  return branch && Object.hasOwn(branch, formId) ? branch[formId] : undefined;
}

/** What the store holds under a key, or under the full name of a field in a section. */
export function entryOf(data: Substore, key: string): FieldEntry | SectionList | undefined {
  const own = key.endsWith('[]') ? key.slice(0, -2) : key;
  const entry = Object.hasOwn(data, own) ? data[own] : undefined;
  if (isFieldEntry(entry) || Array.isArray(entry)) return entry;
  const place = splitFullName(key);
  return place && (data[place.group] as SectionList)?.[place.index]?.[place.child];
}

/** A field for dates may begin with a text, of the record or of the definition. Whoever asks gets the date. */
function valueOf(substore: Substore, key: string, { value }: FieldEntry): unknown {
  if (typeof value !== 'string' || !substore[DATE_KEYS]?.has(key)) return value;
  return readDateText(value) ?? value;
}

function sectionValues(substore: Substore, group: string, section: Section): FieldValues {
  const values: FieldValues = {};
  for (const child of Object.keys(section))
    values[child] = valueOf(substore, `${group}[].${child}`, section[child]);
  return values;
}

/**
 * The values of one state of a form, each table built once however many fields and listeners ask for it. Nobody may change
 * them.
 */
interface FormReading {
  /** By key, hidden fields included. */
  readonly values: Readonly<FieldValues>;
  /** By key, without the hidden fields and groups. */
  readonly visible: Readonly<FieldValues>;
  /** Also by the names of the fields, where those differ from their keys. */
  readonly named: Readonly<FieldValues>;
}

const readings = new WeakMap<Substore, Partial<FormReading>>();

function part<Name extends keyof FormReading>(
  substore: Substore,
  name: Name,
  build: () => FormReading[Name],
): FormReading[Name] {
  const reading = readings.get(substore) ?? {};
  readings.set(substore, reading);
  const known = reading[name] ?? build();
  reading[name] = known;
  return known as FormReading[Name];
}

/** The values by key: a group as a list with one table for each section. */
export function valuesOf(substore: Substore): Readonly<FieldValues> {
  return part(substore, 'values', () => {
    const values: FieldValues = {};
    for (const key of Object.keys(substore)) {
      const entry = substore[key];
      if (isFieldEntry(entry)) values[key] = valueOf(substore, key, entry);
      else if (isSectionList(entry))
        values[key] = entry.map((section) => sectionValues(substore, key, section));
    }
    return values;
  });
}

export function visibleValuesOf(substore: Substore): Readonly<FieldValues> {
  return part(substore, 'visible', () => withoutHidden(valuesOf(substore), substore));
}

/** As they are addressed by listeners and captions, which name a field and don't know its key. */
export function namedValuesOf(substore: Substore): Readonly<FieldValues> {
  const keys = substore[KEYS_BY_NAME];
  if (!keys) return valuesOf(substore);
  return part(substore, 'named', () => {
    const values = valuesOf(substore);
    const named = { ...values };
    for (const [name, key] of keys) if (Object.hasOwn(values, key)) named[name] = values[key];
    return named;
  });
}

/** Must follow every value or hidden flag that is written into the state in place. */
export function forgetReadings(substore: Substore): void {
  readings.delete(substore);
}

/** Also for a field in a section, by its full name. */
export function isHidden(substore: Substore | null | undefined, key: string): boolean {
  if (!substore) return false;
  const place = key.includes('].') ? splitFullName(key) : undefined;
  const sections = place && substore[place.group];
  if (isSectionList(sections)) return sections[place!.index]?.[place!.child]?.hidden === true;
  return Object.hasOwn(substore, key) && (substore[key] as { hidden?: boolean }).hidden === true;
}

/** What was typed into a field that a listener has hidden since gives way to the value that the field came with. */
function withoutHiddenEntries(values: FieldValues, section: Section | undefined): FieldValues {
  const dropped = Object.entries(section ?? {}).filter(([, { hidden, hidesTyped }]) => hidden && hidesTyped);
  if (dropped.length === 0) return values;
  return { ...values, ...Object.fromEntries(dropped.map(([name, { initial }]) => [name, initial])) };
}

export function withoutHidden(
  values: Readonly<FieldValues>,
  substore: Substore | null | undefined,
): FieldValues {
  const visible: FieldValues = {};
  for (const key of Object.keys(values)) {
    if (isHidden(substore, key)) continue;
    const sections = substore?.[key];
    visible[key] =
      isSectionList(sections) && Array.isArray(values[key])
        ? values[key].map((section, index) => withoutHiddenEntries(section, sections[index]))
        : values[key];
  }
  return visible;
}

/** What listeners have offered to the fields, by keys and full names. */
export function offersIn(substore: Substore): FieldValues {
  const offers: FieldValues = {};
  const note = (name: string, { autoFillValue }: FieldEntry) => {
    if (autoFillValue !== undefined) offers[name] = autoFillValue;
  };
  for (const [key, entry] of Object.entries(substore)) {
    if (isFieldEntry(entry)) note(key, entry);
    else if (isSectionList(entry)) {
      entry.forEach((section, index) => {
        for (const child of Object.keys(section)) note(fullName(key, index, child), section[child]);
      });
    }
  }
  return offers;
}

/** A table of its own with the form's current values; an empty one when the form isn't open. */
export function getFieldValues(place: FormPlace): FieldValues {
  const substore = substoreAt(place);
  if (!substore) return {};
  const values = { ...valuesOf(substore) };
  for (const key of Object.keys(values)) {
    if (isSectionList(substore[key]))
      values[key] = values[key].map((section: FieldValues) => ({ ...section }));
  }
  return values;
}

/** The values with another one for a field, which may stand in a section: "Owners[2].Phone". */
export function withValue(values: Readonly<FieldValues>, name: string, value: unknown): FieldValues {
  const place = splitFullName(name);
  if (!place) return { ...values, [name]: value };
  const { group, index, child } = place;
  const sections: FieldValues[] = Array.isArray(values[group]) ? [...values[group]] : [];
  sections[index] = { ...sections[index], [child]: value };
  return { ...values, [group]: Array.from(sections, (section) => section ?? {}) };
}
