/*
 * Turns the parsed elements of a definition into the props of the form's fields. `readContent`
 * first applies the lists of shown and hidden names, then lets one `ContentReader` go through what
 * is left. The reader returns the props and on the way collects keys, initial values and
 * validators, which are handed out together at the end. An element with a bad name is logged and
 * skipped, whereas anything thrown gives up the whole result.
 */
import { listOf } from '../../foundation/connection/types.ts';
import { error } from '../../foundation/util/log.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { FieldValues } from '../state/types.ts';
import { readListeners, readValidators } from './attachments.ts';
import { tellOfDeafListeners } from './author-slips.ts';
import { type ElementMembers, isRefusedName } from './element-members.ts';
import type { LinkMap } from './link-records.ts';
import type { DefinitionParameters, FormDefinitionResult, LoadSections, WidgetProps } from './types.ts';

/** What every section carries beside its own fields: where its link record stands in the data. */
const SYSTEM_FIELDS = ['_QEL_ID', '_RECSEQ', '_SESSIONID', '_CREATEDBY'].map((Name) => ({
  Name,
  Type: 'TextBox',
  IsHidden: 'true',
}));

function listed(names: string): Set<string> {
  return new Set(names.toLowerCase().split(','));
}

/** Applies the lists of names. They know only what stands at the top: a row stays or goes as a whole. */
function keptElements(
  content: readonly ElementMembers[],
  { showFields, hideFields }: DefinitionParameters,
): readonly ElementMembers[] {
  const nameOf = ({ Name }: ElementMembers) => String(Name ?? '').toLowerCase();
  // When there is a list of shown names, the hidden ones are not looked at. An element without a
  // name, such as a row of fields, goes with the first list and stays with the second.
  if (showFields) {
    const shown = listed(showFields);
    return content.filter((element) => element.Name !== undefined && shown.has(nameOf(element)));
  }
  if (hideFields) {
    const hidden = listed(hideFields);
    return content.filter((element) => element.Name === undefined || !hidden.has(nameOf(element)));
  }
  return content;
}

/**
 * Its three collections grow with each element that is read, so a reader serves one form only.
 */
class ContentReader {
  readonly fieldKeys: string[] = [];
  readonly initialValues: Record<string, any> = {};
  readonly validators: NonNullable<FormDefinitionResult['validators']> = {};

  constructor(
    private readonly params: DefinitionParameters,
    private readonly links: LinkMap,
  ) {}

  /**
   * A row gives an array, even an empty one when none of its fields is usable; a single item gives
   * its props, or undefined when it is skipped.
   */
  readElement(element: ElementMembers): WidgetProps | WidgetProps[] | undefined {
    if (typeof element === 'string') throw new Error(`"${element}" is no field`);
    if (!element.Field) return this.readItem(element);
    return listOf<ElementMembers>(element.Field).flatMap((field) => this.readItem(field) ?? []);
  }

  /** A field or a group, with all that it adds to the form. */
  private readItem(element: ElementMembers): WidgetProps | undefined {
    if (!isUsable(element)) return undefined;
    const props = isGroup(element) ? this.readGroup(element) : this.readField(element);
    if (props.initial !== undefined) {
      const { initial } = props;
      // A group's value is stored without the brackets of its key: `G[]` goes under `G`. A boolean
      // becomes the text `true` or `false`.
      this.initialValues[props.key.replace(/\[\]$/, '')] =
        typeof initial === 'boolean' ? String(initial) : initial;
    }
    // Children keep their full key here, such as `G[].B`, unlike the group itself.
    for (const child of props.childfield ?? []) {
      if (child.initial !== undefined) this.initialValues[child.key] = child.initial;
      if (child.validators) this.validators[child.key] = child.validators;
    }
    if (props.validators) this.validators[props.key] = props.validators;
    return props;
  }

  /**
   * `Key` goes before `Name`, unless a group passes the key in. Children's keys therefore land in
   * `fieldKeys` too, but a group's own key does not.
   */
  private readField(element: ElementMembers, key: string = element.Key || element.Name): WidgetProps {
    this.fieldKeys.push(key);
    const props = copyMembers(element);
    props.id ??= element.Name;
    // What the record holds wins over the definition's initial value, even if it is 0, false or an
    // empty text.
    props.initial = this.recordValue(key) ?? element.Initial;
    props.size ||= 12;
    // Parameters may replace the members set so far, such as the size or initial value. Key, name,
    // validators and listeners are set after them, so a parameter called `name` can't break the
    // field.
    takeParameters(props, element);
    // Only a group has any.
    props.childfield = undefined;
    props.key = key;
    props.name = element.Name;
    props.validators = readValidators(element.Validators, this.params);
    props.listeners = readListeners(element.Listeners, this.params);
    return withoutMissing(props);
  }

  private readGroup(element: ElementMembers, name: string = element.Key || element.Name): WidgetProps {
    const key = `${name}[]`;
    const props = copyMembers(element);
    props.id = `${element.Name}[]`;
    // The system fields are added only if the group has fields of its own.
    const childfield = element.ChildField
      ? [...listOf<ElementMembers>(element.ChildField), ...SYSTEM_FIELDS].filter(isUsable).map((child) => {
          // Child `B` of group `G` gets `G[].B`. If it is a group itself, the call below makes
          // that `G[].B[]`.
          const childKey = `${key}.${child.Name}`;
          return isGroup(child) ? this.readGroup(child, childKey) : this.readField(child, childKey);
        })
      : undefined;
    const { records, askAgain } = this.links.get(props.linkname) ?? {};
    const ownSections = this.recordValue(name) ?? element.Initial;
    // Sections come from the record first, then from the definition, and from linked records only
    // when both are missing.
    props.initial = ownSections ?? (records && sectionsOf(records, childfield));
    takeParameters(props, element);
    Object.assign(props, { key, name: element.Name, childfield });
    // Asking again is offered only where linked records may fill the group, so they can't replace
    // sections of its own.
    if (ownSections === undefined && askAgain) {
      props.loadSections = ((callback) =>
        askAgain((found) => callback(found && sectionsOf(found, childfield)))) satisfies LoadSections;
    }
    // `copyMembers` has brought these over as raw elements. Setting them to undefined lets
    // `withoutMissing` remove them.
    props.validators = undefined;
    props.listeners = undefined;
    return withoutMissing(props);
  }

  private recordValue(name: string): any {
    // Null becomes undefined, so that `withoutMissing` drops the member if nothing else gives a
    // value.
    return this.params.record?.val(name) ?? undefined;
  }
}

/** One section for each record that is linked to the form's own. */
function sectionsOf(records: RecordSet, childfield: WidgetProps[] = []): FieldValues[] {
  // A child with the id `B` takes its value from `RL.B` of the linked record.
  return records
    .toArray()
    .map((record: any) => Object.fromEntries(childfield.map(({ id }) => [id, record.val(`RL.${id}`)])));
}

/**
 * A bad name costs only this element, but a plain text in place of one throws and so costs the
 * whole form. `Key` may be missing, yet if present it must be a text: two `Key` elements are
 * refused.
 */
function isUsable(element: ElementMembers): boolean {
  if (typeof element === 'string') throw new Error(`"${element}" is no field`);
  const { Name, Key } = element;
  const isNamed = typeof Name === 'string' && Name !== '' && typeof (Key ?? '') === 'string';
  if (isNamed && !isRefusedName(Name) && !isRefusedName(String(Key))) return true;
  error(`InputValidator Error: A field can't be named "${Key ?? Name ?? ''}"`);
  return false;
}

function isGroup({ Type }: ElementMembers): boolean {
  return Type !== undefined && Type.toLowerCase() === 'group';
}

/**
 * Member names become lower case, `HelpText` turning into `helptext`, and are checked in that
 * form, so that no spelling gets round the refused names.
 */
function copyMembers(element: ElementMembers): WidgetProps {
  const props: ElementMembers = {};
  for (const [name, value] of Object.entries(element)) {
    const lower = name.toLowerCase();
    if (!isRefusedName(lower)) props[lower] = value;
  }
  return props as WidgetProps;
}

/**
 * Unlike members, parameters keep the case of their names.
 */
function takeParameters(props: WidgetProps, { Parameter }: ElementMembers): void {
  for (const { Name, Value } of listOf<ElementMembers>(Parameter)) {
    if (Name && !isRefusedName(Name)) props[Name] = Value;
  }
}

/**
 * Changes the given object itself. Null stays, as it has a meaning for validators.
 */
function withoutMissing(props: WidgetProps): WidgetProps {
  for (const [name, value] of Object.entries(props)) if (value === undefined) delete props[name];
  return props;
}

/** Makes the fields of the form. A failure is logged and leaves a result without any. */
export function readContent(
  content: readonly ElementMembers[],
  params: DefinitionParameters,
  links: LinkMap = new Map(),
): Omit<FormDefinitionResult, 'templatePath'> {
  try {
    const reader = new ContentReader(params, links);
    const fieldPropertyArray = keptElements(content, params).flatMap((element) => {
      const read = reader.readElement(element);
      // `flatMap` takes away one level of arrays, so the wrapping keeps a row together as an array
      // within the result.
      return read === undefined ? [] : [read];
    });
    // Gets the unfiltered content, so that a listener may name a field that was merely hidden.
    tellOfDeafListeners(content, fieldPropertyArray.flat(), params);
    const { fieldKeys, initialValues, validators } = reader;
    return { fieldPropertyArray, fieldKeys, initialValues, validators };
  } catch (failure) {
    error(`InputValidator Error: Cannot get form props - ${failure}`);
    // Fields read before the failure are dropped too.
    return {};
  }
}
