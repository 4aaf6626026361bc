/** What the store holds of an open form: `QEL.RF` maps the id of each form to its substore. */

/** Under this name a section of a repeatable group keeps its identity, which outlives the removal of others. */
export const SECTION_ID = Symbol('section');

/** Under this name a form keeps the keys of the fields whose name is another. */
export const KEYS_BY_NAME = Symbol('keys by name');

/** Under this name a form keeps the keys of its fields for dates and times, those in sections as "Owners[].Born". */
export const DATE_KEYS = Symbol('date keys');

export interface FieldEntry {
  /** Marks what holds a value, beside entries that only tell of an error. */
  readonly isField: true;
  value?: any;
  readonly initial?: any;
  readonly touched: boolean;
  /** The text of the last validation; none while the value is right. */
  readonly error?: string;
  /** Written in place at each drawing: a hidden field is neither validated nor handed out. */
  hidden?: boolean;
  /** Written in place: it is a listener that hides the field, so what was typed before doesn't count. */
  hidesTyped?: boolean;
  /** Written in place: the last value that the field was offered by a listener. */
  autoFillValue?: any;
}

/** The error of a field in a section, which stands under the field's full name. */
export interface ErrorEntry {
  readonly error: string;
}

export interface Section {
  readonly [SECTION_ID]: number;
  readonly [child: string]: FieldEntry;
}

/** The sections of a group. Whether the group is hidden stands on the list itself. */
export type SectionList = readonly Section[] & { hidden?: boolean };

export interface Substore {
  readonly [KEYS_BY_NAME]?: ReadonlyMap<string, string>;
  readonly [DATE_KEYS]?: ReadonlySet<string>;
  readonly [key: string]: FieldEntry | ErrorEntry | SectionList;
}

export type FormBranch = Readonly<Record<string, Substore>>;

/** Values by key; a group is a list with one such table for each section. */
export type FieldValues = Record<string, any>;

/** Which field is meant: one of the form by its key, or one of a section, wherever that section now stands. */
export type FieldAddress =
  { readonly key: string } | { readonly group: string; readonly section: number; readonly child: string };

export function isFieldEntry(entry: unknown): entry is FieldEntry {
  return (entry as FieldEntry | undefined)?.isField === true;
}

/** A group's list may be empty, so it is told by its kind. */
export function isSectionList(entry: unknown): entry is SectionList {
  return Array.isArray(entry);
}

/** Splits the key of a field in a group, "Owners[].Phone", into group and child; nothing for any other key. */
export function splitGroupKey(key: string): { group: string; child: string } | undefined {
  const end = key.indexOf('[].');
  return end < 0 ? undefined : { group: key.slice(0, end), child: key.slice(end + 3) };
}

/** The name of a field in a section, by which errors are filed: "Owners[2].Phone". */
export function fullName(group: string, index: number, child: string): string {
  return `${group}[${index}].${child}`;
}

const SECTION_CHILD = /^(.*)\[(\d+)\]\.([^.]*)$/;

/** Splits such a full name; nothing for any other. */
export function splitFullName(name: string): { group: string; index: number; child: string } | undefined {
  const [, group, index, child] = SECTION_CHILD.exec(name) ?? [];
  return group === undefined ? undefined : { group, index: Number(index), child };
}
