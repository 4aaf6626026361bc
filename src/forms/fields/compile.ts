import { h, type VNode } from 'preact';
import { commandClassOf } from '../../commands/base/create-command.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { warn } from '../../foundation/util/log.ts';
import { textIn } from '../definition/element-members.ts';
import type { Offer } from '../listeners/run-listeners.ts';
import { entryOf, forgetReadings } from '../state/field-values.ts';
import { type AutoFillValues, idOfField } from '../state/record-choices.ts';
import {
  type FieldAddress,
  type FieldEntry,
  type FieldValues,
  isFieldEntry,
  isSectionList,
  SECTION_ID,
  type SectionList,
  type Substore,
  splitFullName,
} from '../state/types.ts';
import { Required } from '../validation/validators.ts';
import { GuardedWidget } from './guarded-widget.tsx';
import { widgets } from './registry.ts';
import { type FieldProps, type FormShell, HIDE_CLASS, IS_REQUIRED, type ListenerHandler } from './types.ts';

export const isRequired = ({ validators }: Pick<FieldProps, 'validators'>): boolean =>
  Object.values(validators ?? {}).some(({ validator }) => validator instanceof Required);

/** What a value says to a tick box; nothing where it says neither. */
export function tickOf(value: unknown): boolean | undefined {
  const text = String(value).toLowerCase();
  return text === 'true' ? true : text === 'false' ? false : undefined;
}

const isSame = (one: unknown, other: unknown) =>
  Object.is(one, other) || (one instanceof Date && other instanceof Date && +one === +other);

const isEmpty = (value: unknown) => value == null || value === '';

/**
 * A value that a listener offers enters the form once, each time it is another one. What the user makes of it afterwards
 * stays; where there is none any more, only what was offered before goes. It is written in place, since the drawing has begun.
 */
function takeOffer(props: FieldProps, entry: FieldEntry, data: Substore, offer: Offer | undefined): void {
  const offered =
    offer ??
    (isSame(props.value, entry.value) ? undefined : { value: props.value, isLate: false, isForeign: false });
  if (offered && !isSame(entry.autoFillValue, offered.value)) {
    const isOwn = isEmpty(entry.value) || isSame(entry.value, entry.autoFillValue);
    const isTaken = isOwn || !(offered.isLate || offered.value === undefined);
    const value = offered.value ?? '';
    entry.autoFillValue = offered.value;
    if (isTaken && !isSame(entry.value, value)) {
      entry.value = value;
      forgetReadings(data);
    }
  }
  props.value = entry.value;
  props.checked = tickOf(entry.value);
}

/** Members that are read as a text. */
const CAPTION = /(label|text|description|placeholder|query|layer)$/;

/** Adds what every widget and listener needs to the properties, in place. */
export function prepare(props: FieldProps, shell: FormShell): FieldProps {
  const { record, formId, storePath, applicationObjects } = shell.props;
  props.fieldKey = props.key;
  props.componentName = String(props.type ?? '').toLowerCase();
  props.mediumcolumns = props.size ?? 12;
  props.type = props.size = undefined;
  props.record = record;
  props.formId = formId;
  props.storePath = storePath;
  props.applicationObjects = applicationObjects;
  props.autoFillValues = shell.state.autoFillValues;
  if (isRequired(props)) props.isrequired = IS_REQUIRED;
  for (const name in props) {
    if (typeof props[name] === 'object' && CAPTION.test(name)) props[name] = textIn(props[name]);
  }
  return props;
}

/**
 * Makes the widget from what the listeners have left, in place. Whether the field is hidden is written into the store at
 * once: validation reads it there.
 */
export function finish(
  props: FieldProps,
  shell: FormShell,
  data: Substore,
  offer?: Offer,
): VNode<FieldProps> | undefined {
  const entry = entryOf(data, props.fieldKey);
  if (offer?.isForeign) {
    const wrong = `The record that was chosen has no field "${props.valuefieldname}".`;
    tellSlip(shell.form.name, wrong, `The field "${props.name}" is not filled in.`, warn);
  }
  if (props.listeners && isFieldEntry(entry)) takeOffer(props, entry, data, offer);
  if (entry) {
    const isHidden = String(props.hidden).toLowerCase() === 'true';
    // Definitions say it in words.
    const hidesTyped = props.hidden === true;
    props.hidden = isHidden ? HIDE_CLASS : '';
    if (entry.hidden !== isHidden || (isFieldEntry(entry) && Boolean(entry.hidesTyped) !== hidesTyped)) {
      entry.hidden = isHidden;
      if (isFieldEntry(entry)) entry.hidesTyped = hidesTyped;
      forgetReadings(data);
    }
  }
  props.blockGrid = props.block ? `small-block-grid-${props.block}` : '';
  if (props.componentName === 'linkrecord')
    props.handleChange = offerValuesTo(shell, addressOf(data, props.fieldKey));
  if (props.componentName === 'group') Object.assign(props, groupOperations(props, shell, entry));

  const commandClass = props.command?.Class;
  if (commandClass && !commandClassOf(commandClass)) {
    const wrong = `There is no command class "${commandClass}".`;
    tellSlip(shell.form.name, wrong, `The button of the field "${props.name}" does nothing.`);
  }

  // The view library would take it for the element's identity, but the fields of a section change theirs.
  (props as { key?: string }).key = undefined;
  if (widgets[props.componentName]) return h(GuardedWidget, props);
  const wrong = `There is no field of the type "${props.componentName}".`;
  tellSlip(shell.form.name, wrong, `The field "${props.name}" is missing.`);
  return undefined;
}

/** Makes the widget of a field, or nothing where its type names none. The given properties become the widget's. */
export function compile(
  field: FieldProps,
  shell: FormShell,
  data: Substore,
  listenerHandler: ListenerHandler,
): VNode<FieldProps> | undefined {
  const props = prepare(field, shell);
  return finish(props.listeners ? listenerHandler(props) : props, shell, data);
}

/** What a group needs to draw its sections, and to make and remove some. */
export interface GroupOperations {
  form: FormShell;
  count: number;
  /** Appends a section whose fields begin with these values. */
  addSection(values: FieldValues): void;
  removeSection(index: number): void;
}

function groupOperations(
  { fieldKey, childfield = [] }: FieldProps,
  shell: FormShell,
  entry: unknown,
): GroupOperations {
  const group = fieldKey.slice(0, -2);
  const sections = isSectionList(entry) ? entry : [];
  const names = childfield.flatMap((child) => (child.key.endsWith('[]') ? [] : [child.name]));
  return {
    form: shell,
    count: sections.length,
    addSection: (values) => shell.form.addSection(group, names, values),
    removeSection: (index) => shell.form.removeSection(group, sections[index][SECTION_ID]),
  };
}

type OfferValues = (values: AutoFillValues, isLate?: boolean) => void;

const offers = new WeakMap<FormShell, Map<string, OfferValues>>();

/** The place of a field that is drawn under this key, or full name. */
function addressOf(data: Substore, key: string): FieldAddress {
  const place = splitFullName(key);
  if (!place) return { key };
  const { group, index, child } = place;
  return { group, section: (data[group] as SectionList)[index][SECTION_ID], child };
}

/**
 * Takes the record that was chosen in a search field. The other fields get its values at the next drawing, which follows soon:
 * before that the form would hand out what belongs to the last record.
 */
function offerValuesTo(shell: FormShell, address: FieldAddress): OfferValues {
  const known = offers.get(shell) ?? new Map<string, OfferValues>();
  offers.set(shell, known);
  const id = idOfField(address);
  let offer = known.get(id);
  if (!offer) {
    offer = (values, isLate = false) => {
      const { choices } = shell.form;
      if (!choices.take(id, { values, isLate })) return;
      shell.state.autoFillValues = choices.commonValues;
      queueMicrotask(() => shell.form.fillIn());
    };
    known.set(id, offer);
  }
  return offer;
}
