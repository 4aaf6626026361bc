/*
 * Keeps the values, touched marks and errors of open forms, one substore for each form id. The
 * creators describe a change; formsReducer finds the form and passes the action to reduceForm,
 * which leaves most of the work to helpers for entries, errors and sections. Where nothing
 * changes, the substore that came in is returned itself, and then the whole state stays the same
 * object too. A form must be opened before its other actions have an effect. Sections are
 * addressed by ids from one shared counter, but the errors of their fields are filed by index.
 */
import {
  DATE_KEYS,
  type ErrorEntry,
  type FieldAddress,
  type FieldEntry,
  type FieldValues,
  type FormBranch,
  fullName,
  isFieldEntry,
  isSectionList,
  KEYS_BY_NAME,
  SECTION_ID,
  type Section,
  type SectionList,
  type Substore,
  splitGroupKey,
} from './types.ts';

const OPEN_FORM = 'OPEN_FORM';
const CHANGE_FIELD = 'CHANGE_FIELD';
const LEAVE_FIELD = 'LEAVE_FIELD';
const TOUCH_FORM = 'TOUCH_FORM';
const SET_FORM_ERRORS = 'SET_FORM_ERRORS';
const ADD_FORM_SECTION = 'ADD_FORM_SECTION';
const REMOVE_FORM_SECTION = 'REMOVE_FORM_SECTION';
const NOTE_FORM_VALUES = 'NOTE_FORM_VALUES';
const CLOSE_FORM = 'CLOSE_FORM';

/** What a form begins with: its keys in the order of the definition, and initial values by key. */
interface FormSetup {
  readonly fieldKeys: readonly string[];
  /**
   * The sections of a group are looked up under the bare group key, "Owners", though its fields
   * are listed as "Owners[].Phone".
   */
  readonly initialValues: Readonly<FieldValues>;
  readonly keysByName?: ReadonlyMap<string, string>;
  readonly dateKeys?: ReadonlySet<string>;
}

/**
 * Opening an id that is already open replaces its substore, with everything typed so far.
 */
export const openForm = (form: string, setup: FormSetup) => ({ type: OPEN_FORM, form, setup }) as const;
export const changeField = (form: string, field: FieldAddress, value: unknown) =>
  ({ type: CHANGE_FIELD, form, field, value }) as const;
/** The field was left: it may show its errors from now on. */
export const leaveField = (form: string, field: FieldAddress) =>
  ({ type: LEAVE_FIELD, form, field }) as const;
/** All fields may show their errors from now on. */
export const touchForm = (form: string) => ({ type: TOUCH_FORM, form }) as const;
/** Replaces all errors of the form. Those of fields in sections are named by their full name. */
export const setFormErrors = (form: string, errors: Readonly<Record<string, string>>) =>
  ({ type: SET_FORM_ERRORS, form, errors }) as const;
export const addSection = (form: string, group: string, children: readonly string[], values: FieldValues) =>
  ({ type: ADD_FORM_SECTION, form, group, children, values }) as const;
/**
 * `section` is the id kept under SECTION_ID, not an index, so it still fits after sections before
 * it were removed.
 */
export const removeSection = (form: string, group: string, section: number) =>
  ({ type: REMOVE_FORM_SECTION, form, group, section }) as const;
/** Values were written in place, while the form was drawn: whoever keeps them hears of it. */
export const noteFormValues = (form: string) => ({ type: NOTE_FORM_VALUES, form }) as const;
export const closeForm = (form: string) => ({ type: CLOSE_FORM, form }) as const;

/**
 * The creators return `as const`, so each `type` stays a literal and the switch in reduceForm can
 * tell the members of its action.
 */
type FormAction = ReturnType<
  | typeof openForm
  | typeof changeField
  | typeof leaveField
  | typeof touchForm
  | typeof setFormErrors
  | typeof addSection
  | typeof removeSection
  | typeof noteFormValues
  | typeof closeForm
>;

/**
 * Shared by all forms and only counted up, so the id of a removed section isn't given out again.
 */
let lastSection = 0;

const entryWith = (initial: unknown): FieldEntry => ({
  isField: true,
  value: initial,
  initial,
  touched: false,
});

/** Also keeps members that the form has no field for, so that they are handed back with the others. */
function sectionWith(children: readonly string[], values: Readonly<FieldValues>): Section {
  const names = new Set([...children, ...Object.keys(values)]);
  const section = Object.fromEntries(Array.from(names, (name) => [name, entryWith(values[name])]));
  // The id has a symbol as its key: Object.entries and Object.values pass over it, while a spread
  // copies it.
  return Object.assign(section, { [SECTION_ID]: ++lastSection }) as unknown as Section;
}

/** Sections as the record keeps them: a list, or the JSON text of one. */
export function sectionsOf(initial: unknown): FieldValues[] {
  let sections = initial;
  if (typeof sections === 'string' && sections.trimStart().startsWith('[')) {
    try {
      sections = JSON.parse(sections);
    } catch {
      return [];
    }
  }
  // Null, other values and text that doesn't begin with a bracket all give an empty list; within a
  // list, whatever is no object is dropped.
  return Array.isArray(sections) ? sections.filter((each) => typeof each === 'object' && each !== null) : [];
}

function substoreOf({ fieldKeys, initialValues, keysByName, dateKeys }: FormSetup): Substore {
  const children = new Map<string, string[]>();
  const substore: Record<string, FieldEntry | SectionList> = {};
  // Without names the right side is undefined or 0, which Object.assign ignores, so the symbol is
  // then absent altogether.
  Object.assign(substore, keysByName?.size && { [KEYS_BY_NAME]: keysByName });
  Object.assign(substore, dateKeys?.size && { [DATE_KEYS]: dateKeys });
  for (const key of fieldKeys) {
    const place = splitGroupKey(key);
    if (!place) substore[key] = entryWith(initialValues[key]);
    else if (splitGroupKey(place.child))
      continue; // A group within a group isn't drawn.
    else if (children.has(place.group)) children.get(place.group)?.push(place.child);
    else {
      children.set(place.group, [place.child]);
      // The empty list holds the group's place in the order of the definition until its children
      // are all known; the loop below fills it.
      substore[place.group] = [];
    }
  }
  for (const [group, names] of children) {
    substore[group] = sectionsOf(initialValues[group]).map((values) => sectionWith(names, values));
  }
  return substore;
}

/** Another list for the group, which stays as hidden as it was. */
function withSections(substore: Substore, group: string, sections: Section[]): Substore {
  // Copying an array loses the flag set on it, so it is carried over here. It is written onto
  // `sections` itself, which must therefore be a fresh array and not one from the state.
  const { hidden } = substore[group] as SectionList;
  const list: SectionList = hidden === undefined ? sections : Object.assign(sections, { hidden });
  return { ...substore, [group]: list };
}

function changeEntry(
  substore: Substore,
  field: FieldAddress,
  change: (entry: FieldEntry) => FieldEntry,
): Substore {
  if ('key' in field) {
    const entry = substore[field.key];
    if (!isFieldEntry(entry)) return substore;
    const next = change(entry);
    return next === entry ? substore : { ...substore, [field.key]: next };
  }
  const list = substore[field.group];
  if (!isSectionList(list)) return substore;
  // For a section that is gone this is -1; `list[-1]` is undefined, and the substore comes back
  // unchanged.
  const index = list.findIndex((section) => section[SECTION_ID] === field.section);
  const entry = list[index]?.[field.child];
  if (!isFieldEntry(entry)) return substore;
  const next = change(entry);
  if (next === entry) return substore;
  return withSections(substore, field.group, list.with(index, { ...list[index], [field.child]: next }));
}

/**
 * Handing back the same entry is what tells changeEntry that there is nothing to do.
 */
const touched = (entry: FieldEntry): FieldEntry => (entry.touched ? entry : { ...entry, touched: true });

function withAllTouched(substore: Substore): Substore {
  let next = substore;
  for (const [key, entry] of Object.entries(substore)) {
    if (isFieldEntry(entry)) {
      if (!entry.touched) next = { ...next, [key]: touched(entry) };
    } else if (isSectionList(entry) && entry.some((section) => Object.values(section).some(isUntouched))) {
      next = withSections(next, key, entry.map(withTouchedFields));
    }
  }
  return next;
}

const isUntouched = (entry: FieldEntry) => !entry.touched;

function withTouchedFields(section: Section): Section {
  const next: Record<string, FieldEntry> = {};
  for (const [child, entry] of Object.entries(section)) next[child] = touched(entry);
  // Object.entries left the id out, so it is put back; without it the section could no longer be
  // found.
  return Object.assign(next, { [SECTION_ID]: section[SECTION_ID] }) as unknown as Section;
}

function withErrors(substore: Substore, errors: Readonly<Record<string, string>>): Substore {
  const next: { [key: string]: Substore[string] } = { ...substore };
  let isChanged = false;
  for (const [key, entry] of Object.entries(substore)) {
    const error = Object.hasOwn(errors, key) ? errors[key] : undefined;
    // Group lists are passed over, as are entries whose error stays the same.
    if (isSectionList(entry) || (entry.error === error && (error !== undefined || isFieldEntry(entry))))
      continue;
    isChanged = true;
    if (isFieldEntry(entry)) next[key] = { ...entry, error };
    else if (error === undefined) delete next[key];
    else next[key] = { error };
  }
  for (const [key, error] of Object.entries(errors)) {
    // The loop above has dealt with these keys. What remains are new errors without an entry, such
    // as "Owners[2].Phone".
    if (Object.hasOwn(substore, key)) continue;
    isChanged = true;
    next[key] = { error };
  }
  return isChanged ? next : substore;
}

/** Takes a section away. The errors of those behind it move up with them. */
function withoutSection(substore: Substore, group: string, section: number): Substore {
  const list = substore[group];
  if (!isSectionList(list)) return substore;
  const index = list.findIndex((each) => each[SECTION_ID] === section);
  if (index < 0) return substore;
  const errors: Record<string, ErrorEntry> = {};
  const next: Record<string, Substore[string]> = { ...substore };
  for (const [child] of Object.entries(list[index])) {
    for (let place = index; place < list.length; place++) {
      const entry = next[fullName(group, place, child)] as ErrorEntry | undefined;
      delete next[fullName(group, place, child)];
      // With index 1 removed from three sections, the error at "Owners[1].Phone" is dropped and
      // the one at "Owners[2].Phone" becomes "Owners[1].Phone".
      if (entry && place > index) errors[fullName(group, place - 1, child)] = entry;
    }
  }
  return withSections({ ...next, ...errors }, group, list.toSpliced(index, 1));
}

function reduceForm(substore: Substore, action: FormAction): Substore {
  switch (action.type) {
    case CHANGE_FIELD:
      return changeEntry(substore, action.field, (entry) =>
        Object.is(entry.value, action.value) ? entry : { ...entry, value: action.value },
      );
    case LEAVE_FIELD:
      return changeEntry(substore, action.field, touched);
    case TOUCH_FORM:
      return withAllTouched(substore);
    case SET_FORM_ERRORS:
      return withErrors(substore, action.errors);
    case ADD_FORM_SECTION: {
      const list = substore[action.group];
      if (!isSectionList(list)) return substore;
      return withSections(substore, action.group, [...list, sectionWith(action.children, action.values)]);
    }
    case REMOVE_FORM_SECTION:
      return withoutSection(substore, action.group, action.section);
    case NOTE_FORM_VALUES:
      // The entries stay the same objects, but the new substore has no readings cached for it yet.
      return { ...substore };
    default:
      return substore;
  }
}

/** The state of all open forms. What arrives for a form that is gone changes nothing. */
export function formsReducer(state: FormBranch = {}, action: FormAction): FormBranch {
  if (action.type === OPEN_FORM) return { ...state, [action.form]: substoreOf(action.setup) };
  // Also lets through actions that carry no form id, such as those the store sends itself.
  if (typeof action.form !== 'string' || !Object.hasOwn(state, action.form)) return state;
  if (action.type === CLOSE_FORM) {
    const { [action.form]: _closed, ...others } = state;
    return others;
  }
  const substore = reduceForm(state[action.form], action);
  return substore === state[action.form] ? state : { ...state, [action.form]: substore };
}
