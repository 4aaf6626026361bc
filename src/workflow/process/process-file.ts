import { listOf } from '../../foundation/connection/types.ts';
import { faultOf, getXmlDom, xmlToObject } from '../../foundation/util/xml.ts';
import { type BackendParts, readBackendParts } from './backend-parts.ts';

/** Texts and nested objects by name, keyed by outside text. */
export type Table<Value = any> = Record<string, Value>;

/** An element of the process file as an object: attributes and child elements by their names. */
export type ProcessElement = Table;

export interface SequenceFlow {
  sourceRef: string;
  targetRef: string;
  /** The condition under which a gateway takes this flow stands in its `text`. */
  conditionExpression?: { text?: string };
}

export interface ProcessTask {
  id: string;
  incoming?: string | string[];
  outgoing?: string;
  params: Table;
  /** Works by itself, without a button that leads on. */
  isConsecutive?: true;
  [member: string]: any;
}

export interface Gateway {
  default?: string;
  incoming?: string | string[];
  outgoing: string[];
  params?: Table;
}

interface EndEvent {
  id: string;
  incoming?: string | string[];
}

/** What a process file says: its elements by their ids, and the way between them. */
export interface Process {
  sequenceFlows: Table<SequenceFlow>;
  tasks: Table<ProcessTask>;
  exclusiveGateways: Table<Gateway>;
  subprocesses: Table<ProcessTask>;
  /** The first element. */
  wfsID: string;
  /** The flow that leads to the first element. */
  startEventId: string;
  endEventId: EndEvent | EndEvent[];
  /** Members of the workflow's data that whoever started it gets at its end. */
  _exportVariables?: string[];
}

/** Tables of this file are keyed by what its author has written. */
const newTable = <Value>(): Table<Value> => Object.create(null);

/** A file that no workflow can run from. */
export class ProcessFault extends Error {}

/** Editors put the notation's own prefix in front of each name, and some another one. */
const localName = ({ localName: name }: Element) => name.replaceAll('-', '_');

/** The process of a file, given as text or as a document. Fails when there is none in it, and when only a part can be read. */
export function findProcess(file: unknown): ProcessElement {
  const page = typeof file === 'string' ? getXmlDom(file) : (file as Document | null);
  const fault = page && faultOf(page);
  if (fault) throw new ProcessFault(`It is no valid XML: ${fault}.`);
  const root = page?.documentElement && xmlToObject(page.documentElement, localName);
  const process = typeof root === 'object' ? root?.process : undefined;
  if (typeof process !== 'object' || Array.isArray(process))
    throw new ProcessFault('The file holds no process.');
  return process;
}

/** Resolves the names of folders in a parameter. */
type Resolve = (text: string) => unknown;

/** The parameters of an element. One without a value is none; an entry without a text is a member without a value. */
export function parametersOf(element: ProcessElement, resolve: Resolve): Table {
  const params = newTable();
  for (const parameter of listOf<any>(element.extensionElements?.inputOutput?.inputParameter)) {
    const { name, text, map } = parameter;
    if (!name || name === '__proto__') continue;
    if (map) {
      const members = newTable();
      for (const entry of listOf<any>(map.entry)) {
        if (entry.key) members[entry.key] = entry.text === undefined ? undefined : resolve(entry.text);
      }
      params[name] = members;
    } else if (text) params[name] = resolve(text);
  }
  return params;
}

function byId<Entry>(
  elements: ProcessElement | ProcessElement[] | undefined,
  read: (element: ProcessElement) => Entry,
): Table<Entry> {
  const table = newTable<Entry>();
  for (const element of listOf(elements)) if (element?.id) table[element.id] = read(element);
  return table;
}

/** Makes the tables of a running workflow from a process. Fails when it has no beginning. */
export function readProcess(
  process: ProcessElement,
  resolve: Resolve,
  isBackend = false,
): Process & Partial<BackendParts> {
  const readTask = (element: ProcessElement): ProcessTask => ({
    ...(element as ProcessTask),
    outgoing: listOf(element.outgoing)[0],
    params: parametersOf(element, resolve),
  });
  const sequenceFlows = byId<SequenceFlow>(
    process.sequenceFlow,
    ({ sourceRef, targetRef, conditionExpression }) => ({ sourceRef, targetRef, conditionExpression }),
  );
  const startEventId = listOf<string>(listOf<any>(process.startEvent)[0]?.outgoing)[0];
  const wfsID = sequenceFlows[startEventId]?.targetRef;
  if (!wfsID) throw new ProcessFault('The process has no first step.');
  const backend = isBackend ? readBackendParts(process) : undefined;
  const endEvents = listOf<any>(process.endEvent);
  const exported = endEvents.length === 1 ? Object.keys(parametersOf(endEvents[0], String)) : [];
  return {
    sequenceFlows,
    tasks: Object.assign(
      byId(process.task, readTask),
      byId(
        [...listOf(process.serviceTask), ...(backend?.tasks ?? [])],
        (element): ProcessTask => ({ ...readTask(element), isConsecutive: true }),
      ),
    ),
    exclusiveGateways: byId(process.exclusiveGateway, (element): Gateway => {
      const params = parametersOf(element, resolve);
      return {
        default: element.default,
        incoming: element.incoming,
        outgoing: listOf(element.outgoing),
        ...(Object.keys(params).length > 0 && { params }),
      };
    }),
    subprocesses: byId(process.transaction, (element) => {
      const task = readTask(element);
      Object.assign(task.params, {
        isNested: 'true',
        isSubprocess: 'true',
        subprocessBinding: element,
        subprocessId: element.id,
      });
      return task;
    }),
    wfsID,
    startEventId,
    endEventId: process.endEvent,
    ...(exported.length > 0 && { _exportVariables: exported }),
    ...backend?.parts,
  };
}
