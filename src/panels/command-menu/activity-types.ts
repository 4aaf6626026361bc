import type { Record as DataRecord } from '../../records/record.ts';
import type { Menu } from './actions.ts';

/** Names by the place that was given to them; those without one come last. */
type Priorities = Map<string, number>;

/** Lists of lists while they are filled; a text is the key of an activity type. */
type Tree = Map<string, string | Tree>;

const textOf = (record: DataRecord, field: string): string => String(record.val(field) ?? '').trim();

const partsOf = (names: string): string[] => names.split('-').map((name) => name.trim());

/** The places of subjects and types, from the rows of the lookup. A name of several parts gives its place to each. */
export function readPriorities(rows: DataRecord[]): Priorities {
  const priorities: Priorities = new Map();
  for (const row of rows) {
    const names = textOf(row, 'VALUE');
    const priority = Number.parseInt(row.val('RELATIVE_PRIORITY'), 10) || 0;
    if (names.includes('-')) {
      for (const name of partsOf(names)) if (!priorities.get(name)) priorities.set(name, priority);
    }
    priorities.set(names, priority);
  }
  return priorities;
}

/** The list of that name. An activity type that bears the same name moves into it. */
function listIn(tree: Tree, name: string): Tree {
  const found = tree.get(name);
  if (found instanceof Map) return found;
  const list: Tree = new Map(found === undefined ? [] : [[name, found]]);
  tree.set(name, list);
  return list;
}

function setKey(tree: Tree, name: string, key: string): void {
  const found = tree.get(name);
  if (found instanceof Map) setKey(found, name, key);
  // Of a type that also stands in the activity plan, that form is the one to start.
  else if (found !== `${key}_AP`) tree.set(name, key);
}

/** Lays one tree over the other. */
function merge(under: Tree, over: Tree): void {
  for (const [name, value] of over) {
    if (value instanceof Map) merge(listIn(under, name), value);
    else if (under.get(name) instanceof Map) merge(listIn(under, name), new Map([[name, value]]));
    else under.set(name, value);
  }
}

function toMenu(tree: Tree, priorities: Priorities): Menu {
  const placeOf = (name: string) => priorities.get(name) || Number.POSITIVE_INFINITY;
  const names = [...tree.keys()].sort((one, other) => {
    const [place, otherPlace] = [placeOf(one), placeOf(other)];
    if (place !== otherPlace) return place - otherPlace;
    return one < other ? -1 : 1;
  });
  return Object.fromEntries(
    names.map((name) => {
      const value = tree.get(name)!;
      return [name, value instanceof Map ? toMenu(value, priorities) : value];
    }),
  );
}

/**
 * The menu of the activity types: subject, the parts of the type, action. What is there for every subject ("*") stands
 * under each; when there is no other subject, that level falls away.
 */
export function activityTypeMenu(rows: DataRecord[], priorities: Priorities): Menu {
  const subjects: Tree = new Map();
  const shared: Tree = new Map();
  for (const row of rows) {
    const [subject, action, key] = ['ACTION_SUBJECT', 'ACTION', 'AT_KEY'].map((field) => textOf(row, field));
    if (!action || !key) continue;
    const types = partsOf(textOf(row, 'ACTION_TYPE')).filter(Boolean);
    const top = !subject || subject === '*' ? shared : listIn(subjects, subject);
    setKey(types.reduce(listIn, top), action, key);
  }
  for (const subject of subjects.keys()) merge(listIn(subjects, subject), shared);
  return toMenu(subjects.size > 0 ? subjects : shared, priorities);
}
