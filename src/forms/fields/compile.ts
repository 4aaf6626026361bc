import { h, type VNode } from 'preact';
import { error } from '../../foundation/util/log.ts';
import { forgetReadings } from '../state/field-values.ts';
import { type FieldEntry, isFieldEntry, type SectionList, type Substore } from '../state/types.ts';
import { Required } from '../validation/validators.ts';
import { widgets } from './registry.ts';
import { type FieldProps, type FormShell, HIDE_CLASS, IS_REQUIRED, type ListenerHandler } from './types.ts';

const SECTION_CHILD = /^(.*)\[(\d+)\]\.([^.]*)$/;

/** What the store holds under a key, or under the full name of a field in a section. */
export function entryOf(data: Substore, key: string): FieldEntry | SectionList | undefined {
  const own = key.endsWith('[]') ? key.slice(0, -2) : key;
  const entry = Object.hasOwn(data, own) ? data[own] : undefined;
  if (isFieldEntry(entry) || Array.isArray(entry)) return entry;
  const [, group, index, child] = SECTION_CHILD.exec(key) ?? [];
  return group === undefined ? undefined : (data[group] as SectionList)?.[Number(index)]?.[child];
}

export const isRequired = ({ validators }: Pick<FieldProps, 'validators'>): boolean =>
  Object.values(validators ?? {}).some(({ validator }) => validator instanceof Required);

export const tickOf = (value: unknown): boolean | undefined =>
  ({ true: true, false: false })[String(value).toLowerCase()];

const isSame = (one: unknown, other: unknown) =>
  Object.is(one, other) || (one instanceof Date && other instanceof Date && +one === +other);

/**
 * A value that a listener offers enters the form once, each time it is another one. What the user makes of it afterwards
 * stays. It is written in place, since the drawing has begun.
 */
function takeOffer(props: FieldProps, entry: FieldEntry, data: Substore): void {
  if (!isSame(entry.autoFillValue, props.value)) {
    entry.autoFillValue = props.value;
    if (!isSame(entry.value, props.value)) {
      entry.value = props.value;
      forgetReadings(data);
    }
  }
  props.value = entry.value;
  props.checked = tickOf(entry.value);
}

const unknownTypes = new Set<string>();

/**
 * Makes the widget of a field, or nothing where its type names none. The given properties become the widget's. Whether
 * the field is hidden is written into the store in place: validation reads it there.
 */
export function compile(
  field: FieldProps,
  shell: FormShell,
  data: Substore,
  listenerHandler: ListenerHandler,
): VNode<FieldProps> | undefined {
  const { record, formId, storePath } = shell.props;
  let props = field;
  props.componentName = String(props.type ?? '').toLowerCase();
  props.mediumcolumns = props.size ?? 12;
  delete props.type;
  delete props.size;
  Object.assign(props, { record, formId, storePath, autoFillValues: shell.state.autoFillValues });
  if (isRequired(props)) props.isrequired = IS_REQUIRED;

  const entry = entryOf(data, props.key);
  if (props.listeners) {
    props = listenerHandler(props);
    if (isFieldEntry(entry)) takeOffer(props, entry, data);
  }
  if (entry) {
    const isHidden = String(props.hidden).toLowerCase() === 'true';
    props.hidden = isHidden ? HIDE_CLASS : '';
    if (entry.hidden !== isHidden) {
      entry.hidden = isHidden;
      forgetReadings(data);
    }
  }
  props.blockGrid = props.block ? `small-block-grid-${props.block}` : '';
  if (props.componentName === 'linkrecord') {
    props.handleChange = offerValuesTo(shell);
  }

  const Widget = widgets[props.componentName];
  if (Widget) return h(Widget, props);
  if (!unknownTypes.has(props.componentName)) {
    unknownTypes.add(props.componentName);
    error(`InputValidator Error: There is no field of the type "${props.componentName}"`);
  }
  return undefined;
}

const offers = new WeakMap<FormShell, (values: object) => void>();

/** Lays the values of a chosen record over the earlier ones. The other fields get them at the next drawing. */
function offerValuesTo(shell: FormShell): (values: object) => void {
  let offer = offers.get(shell);
  if (!offer) {
    offer = (values) => {
      const known = shell.state.autoFillValues;
      if (Object.entries(values).every(([name, value]) => isSame(known[name], value))) return;
      shell.state = { ...shell.state, autoFillValues: { ...known, ...values } };
    };
    offers.set(shell, offer);
  }
  return offer;
}
