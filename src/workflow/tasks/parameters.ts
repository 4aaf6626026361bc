import { isPlainObject } from '../../commands/base/parameters.ts';
import { error } from '../../foundation/util/log.ts';
import { isGiven } from '../../foundation/util/texts.ts';
import { evalScript, firstOf, valueAt, valueOf } from '../process/expressions.ts';
import { getCurrentState } from '../state/current-state.ts';

const KEYS = [
  'Value',
  'Script',
  'StoreSource',
  'StoreSourceScript',
  'StoreDestination',
  'StoreDestinationScript',
] as const;

/** How a parameter gets its value, and where in the workflow's data it goes when the step has ended. */
type ParameterObject = { [key in (typeof KEYS)[number]]?: any } & { [member: string]: any };

/** Whether a table says how a parameter gets its value, and nothing else. */
const isParameterObject = (table: object): boolean =>
  Object.keys(table).every((name) => KEYS.some((key) => key.toLowerCase() === name.toLowerCase()));

/**
 * A parameter that is a table: as it is configured, or what its expression gives, or the JSON text of one. A name in it may look like
 * one that says how a parameter gets its value.
 */
export function tableOf(configured: unknown, value: unknown): Record<string, any> {
  const table = isPlainObject(configured) ? configured : undefined;
  if (table && !isParameterObject(table)) return table;
  let found = value;
  try {
    if (typeof value === 'string' && value) found = JSON.parse(value);
  } catch (failure) {
    if (!table) error(failure);
  }
  return (isPlainObject(found) ? found : table) ?? {};
}

/** A copy that has its known members under their usual names, however they were written. */
export function withUsualNames(configured: object): ParameterObject {
  const result: ParameterObject = { ...configured };
  for (const key of KEYS) {
    if (isGiven(result[key])) continue;
    const name = Object.keys(configured).find((other) => other.toLowerCase() === key.toLowerCase());
    if (name) result[key] = result[name];
  }
  return result;
}

/**
 * The expression behind the value of a configured parameter, which is empty for one that comes from the workflow's data; nothing
 * for a value that stands in the process itself.
 */
export function expressionOf(configured: unknown): string | undefined {
  if (!isPlainObject(configured)) return undefined;
  const { StoreSourceScript, Value, Script, StoreSource } = withUsualNames(configured);
  if (isGiven(StoreSourceScript)) return '';
  if (isGiven(Value)) return undefined;
  if (isGiven(Script)) return String(Script);
  return isGiven(StoreSource) ? '' : undefined;
}

/** What an expression of a parameter reads: the step's own records or, without any, the default ones. */
interface ScriptRecords {
  working: unknown;
  fallback: unknown;
  label?: string;
}

function scriptValue(script: unknown, { working, fallback, label }: ScriptRecords): any {
  if (typeof script !== 'string') return '';
  const record = firstOf(working);
  if (record) return valueOf(script, { _recordSet: working, record }, label);
  return evalScript(script, fallback ?? getCurrentState()?.recordSet, label);
}

/** Works a configured value out. What is no parameter object is its own value. */
export function resolveParameter(configured: unknown, records: ScriptRecords): any {
  const prototype =
    typeof configured === 'object' && configured ? Object.getPrototypeOf(configured) : undefined;
  if (prototype !== null && prototype !== Object.prototype) return configured;
  const result = withUsualNames(configured as object);
  const { fallback, label } = records;
  if (isGiven(result.StoreDestinationScript)) {
    result.StoreDestination = evalScript(result.StoreDestinationScript, fallback, label);
  }
  const readStore = () => {
    const value = valueAt(getCurrentState(), result.StoreSource);
    if (value !== undefined) result.Value = value;
  };
  if (isGiven(result.StoreSourceScript)) {
    result.StoreSource = evalScript(result.StoreSourceScript, fallback, label);
    readStore();
  } else if (isGiven(result.Value)) {
    // It stands as it is.
  } else if (isGiven(result.Script)) result.Value = scriptValue(result.Script, records);
  else if (isGiven(result.StoreSource)) readStore();
  return result;
}
