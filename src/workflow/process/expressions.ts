import { errorMessage } from '../../foundation/connection/types.ts';
import { error } from '../../foundation/util/log.ts';
import { evaluate } from '../../platform/scripts/script-host.ts';
import { RecordSet } from '../../records/record-set.ts';

export const firstOf = (records: unknown) =>
  records instanceof RecordSet ? records.getByIndex(0) : undefined;

/** The value of a configured expression; the empty text when it gives none, and when it fails, which is logged. */
export function valueOf(script: string, inputs: Record<string, unknown>, label?: string): any {
  try {
    return evaluate(script, inputs) ?? '';
  } catch (failure) {
    error(
      ` script improperly defined when creating the command: ${label ?? ''}. Error: ${errorMessage(failure)}`,
    );
    return '';
  }
}

/** The value of an expression over a record set and its first record. */
export const evalScript = (script: string, recSet?: unknown, label?: string): any =>
  valueOf(script, { recSet, record: firstOf(recSet) }, label);

/** What stands at a dotted path; nothing when a step is missing. */
export function valueAt(root: unknown, path: unknown): any {
  if (typeof path !== 'string') return undefined;
  let current: any = root;
  for (const name of path.split('.')) {
    if (typeof current !== 'object' || current === null || !Object.hasOwn(current, name)) return undefined;
    current = current[name];
  }
  return current;
}

/** Members of a workflow's data without which it can't go on. */
const HELD = new Set([
  'sequenceFlows',
  'tasks',
  'exclusiveGateways',
  'subprocesses',
  'startEventId',
  'endEventId',
  'wfsID',
  'currentCommand',
  'passedParams',
  '_QEL_RUN',
]);

/** Whether a process may store results under that name: not where the workflow itself stands. */
export function mayHold(name: string): boolean {
  if (!HELD.has(name)) return true;
  error(`Workflow Engine: nothing can be stored at "${name}", which the workflow itself needs.`);
  return false;
}

/** The data of a workflow with a result of a step at the path that the process names. */
export const withResult = <Data extends object>(data: Data, path: string, value: unknown): Data =>
  mayHold(path) ? withValueAt(data, path, value) : data;

/**
 * A copy of the object with the value at a dotted path. Only the objects along the path are copied, those that a class made
 * are changed in place, and missing ones are made.
 */
function withValueAt<Root extends object>(root: Root, path: string, value: unknown): Root {
  const [name, ...rest] = path.split('.');
  if (name === '__proto__') return root;
  const prototype = Object.getPrototypeOf(root);
  const isPlain = prototype === null || prototype === Object.prototype || Array.isArray(root);
  const copy: any = !isPlain
    ? root
    : Array.isArray(root)
      ? [...root]
      : Object.assign(Object.create(prototype), root);
  const inner = Object.hasOwn(copy, name) ? copy[name] : undefined;
  copy[name] = rest.length
    ? withValueAt(typeof inner === 'object' && inner !== null ? inner : {}, rest.join('.'), value)
    : value;
  return copy;
}
