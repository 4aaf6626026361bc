import { error } from '../../foundation/util/log.ts';
import { evaluate } from '../../platform/scripts/script-host.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { Resource } from '../../resources/resource.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';

/** A layer that must be there before a command runs; it is made from its template when it isn't. */
export interface OnDemandLayerEntry {
  /** Folder and layer name, with folder aliases such as "$(USER)". */
  resourceName: string;
  templateName: string;
  description?: string;
  /** Makes the layer anew even when it exists. */
  overwrite?: boolean;
  /** With it the layer gets an entry in the legend. */
  groupId?: string;
  groupName?: string;
  makeVisible?: boolean;
  makeIdentifiable?: boolean;
}

/**
 * What a command is made with: values by name, as configuration or the caller gives them. Configured values are texts.
 * A member of the form `{ script: "record.val('APN')" }` is an expression over the record that the command is made for;
 * the command replaces it by its value.
 */
export interface CommandParameters {
  /** The records that expressions see; it wins over `record`. */
  recordSet?: RecordSet | null;
  record?: DataRecord | null;
  resource?: ResourceReference | Resource | null;
  /** With `KeyFields` and `KeyValues`: the record to fetch before the command does its work. */
  ResourceName?: string;
  /** Field names joined by ",". */
  KeyFields?: string;
  KeyValues?: string;
  ConnectionId?: string;
  TimeFrame?: string;
  Links?: string;
  /** Handed on with the event `executed`. */
  CloseWindow?: unknown;
  OnDemandLayers?: OnDemandLayerEntry[] | string;
  /** Where `ResourceName` lives. Written by the command. */
  resourceConnectionId?: string;
  /** Where the command looks for its parameter file. Written by the command. */
  validatorPaths?: string[];
  [name: string]: any;
}

/** A map of values by name, and not an object of a class. */
export function isPlainObject(value: unknown): value is Record<string, any> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

export function isExpression(value: unknown): value is { script: string } {
  return isPlainObject(value) && Object.hasOwn(value, 'script') && typeof value.script === 'string';
}

/** Under it a bag keeps the expressions behind its values. Copies of the bag take it along. */
const COMPUTED = Symbol('computed');

/** The parameters whose values were worked out, with their expressions: what comes of a record may be anybody's text. */
export function expressionsBehind(params: object | null | undefined): ReadonlyMap<string, string> {
  return (params as { [COMPUTED]?: ReadonlyMap<string, string> } | null | undefined)?.[COMPUTED] ?? new Map();
}

/** Notes that values of the bag were worked out. The expression is empty where something else gave the value. */
export function noteExpressions(params: object, expressions: Iterable<readonly [string, string]>): void {
  const all = new Map([...expressionsBehind(params), ...expressions]);
  if (all.size > 0) Object.assign(params, { [COMPUTED]: all });
}

function recordsFor({ recordSet, record }: CommandParameters): DataRecord[] {
  if (recordSet instanceof RecordSet) return recordSet.toArray();
  return record instanceof DataRecord ? [record] : [];
}

/** Replaces each expression among the parameters by its value or, when there is no record, by its text. */
export function evaluateParameters(params: CommandParameters, commandLabel: string | undefined): void {
  const records = recordsFor(params);
  for (const [name, value] of Object.entries(params)) {
    if (name === 'record' || !isExpression(value)) continue;
    noteExpressions(params, [[name, value.script]]);
    params[name] = records.length > 0 ? valueOf(value.script, name, records, commandLabel) : value.script;
  }
}

function valueOf(
  script: string,
  name: string,
  records: DataRecord[],
  commandLabel: string | undefined,
): unknown {
  try {
    return evaluate(script, { record: records[0], recordArray: records }, { form: 'expression' }) ?? '';
  } catch (failure) {
    error(
      `${name} script improperly defined when creating the command: ${commandLabel ?? ''}. Error: ${(failure as Error).message}`,
    );
    return '';
  }
}

/** The connection of the resource that the command works on, when that is the one named; else the configured one. */
export function connectionIdFor({
  ConnectionId,
  ResourceName,
  resource,
}: CommandParameters): string | undefined {
  if (!resource?.connectionId || !ResourceName) return ConnectionId;
  if (String(resource.getDataResourceName()).toUpperCase() !== String(ResourceName).toUpperCase()) {
    return ConnectionId;
  }
  const behind: Resource | null | undefined = 'getResource' in resource ? resource.getResource() : resource;
  return behind?.getConnectionId() ?? resource.connectionId;
}
