import { errorMessage } from '../../foundation/connection/types.ts';
import { publish, resolveName } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { Table } from '../process/process-file.ts';
import { Executed } from '../steps/executed.ts';
import { getCurrentState } from './current-state.ts';
import type { WorkflowRun } from './run.ts';

/** What a test tool needn't compare. */
const FilteredFields = [
  '_CREATEDBY',
  '_QEL_ID',
  '_RECSEQ',
  '_SESSIONID',
  '_RESOURCENAME',
  'resource',
  'KEYVALUE',
];

/** What no step enters, or nobody could write down. */
const LEFT_OUT = [
  'actions',
  'commands',
  'surfaceId',
  'endEventId',
  'exclusiveGateways',
  'sequenceFlows',
  'startEventId',
  'passedParams',
  'currentCommand',
  'tasks',
  'type',
  'memento',
  '_exportVariables',
  'subprocesses',
  'ConnectionId',
  '_QEL_RUN',
];

interface Trace {
  data: {
    isDebug: true;
    testState: Table[];
    mockData: Table[];
    filteredFields: string[];
    baseRecord?: Table;
    bpmnFile?: string;
  };
}

const newTrace = (): Trace => ({
  data: { isDebug: true, testState: [], mockData: [], filteredFields: FilteredFields },
});

const fieldsOf = (record: DataRecord | undefined): Table => ({ ...record?.toJSON().record });

function asText(value: unknown): unknown {
  if (value instanceof RecordSet) return fieldsOf(value.getByIndex(0));
  return value instanceof DataRecord ? fieldsOf(value) : value;
}

/** Whether what the user enters is written down, for a tool that plays it back. Each start says so anew. */
export const isRecording = (): boolean => resolveName('Qel.Cookbook.Stator.RecordMode' as string) === true;

export const setRecording = (isOn: boolean): void => publish('Qel.Cookbook.Stator.RecordMode', isOn);

/** The record of a workflow that is to be played back: its state at each step, and what was entered there. */
export const Debug = {
  FilteredFields,
  _statorStateToJSON: newTrace(),

  /** The data of the running workflow, as far as a test tool compares them. */
  StatorStateToJSON(inclusionArray: readonly string[] = []): Table {
    return Object.fromEntries(
      Object.entries(getCurrentState() ?? {})
        .filter(([name]) => !LEFT_OUT.includes(name) || inclusionArray.includes(name))
        .map(([name, value]) => [name, asText(value)]),
    );
  },

  StatorInputToJSON(input: unknown): void {
    const { mockData } = Debug._statorStateToJSON.data;
    mockData.push({ ...(asText(input) as object), wfsID: getCurrentState()?.wfsID });
  },

  StatorBaseRecordToJSON(baseRS: RecordSet): void {
    const record = baseRS.getByIndex(0);
    const resource = record?.getResourceName();
    Debug._statorStateToJSON.data.baseRecord = { ...fieldsOf(record), ...(resource && { resource }) };
  },

  ExportStatorStateJSON(_fileName?: string): void {
    const folders = resolveName('knownFolderLocations' as string);
    const parent = folders?.PRODUCTION || folders?.USER;
    const trace = Debug._statorStateToJSON;
    trace.data.bpmnFile = _fileName;
    const name = _fileName ? `JSONTest_${_fileName.split('/').at(-1)}` : `JsonState_${getGuid()}`;
    const file = `${parent ? `${parent}.bpmnJSON` : ''}/${name}.json`;
    Connections.MX?.getJson(
      'putfile.aspx',
      { file, data: JSON.stringify(trace, (_name, value) => asText(value)) },
      () => {
        Debug._statorStateToJSON = newTrace();
      },
      (failure) => error(errorMessage(failure)),
    );
  },
};

/** Writes a whole run down, and stores that at its end. Gives the function that ends this before. */
export function recordRun(run: WorkflowRun, recordSet: RecordSet, file?: string): () => void {
  Debug.StatorBaseRecordToJSON(recordSet);
  const stop = () => Executed.removeCallback(listener);
  const listener = Executed.addCallback(({ action }) => {
    Debug._statorStateToJSON.data.testState.push(Debug.StatorStateToJSON());
    if (action !== 'finish' || getCurrentState()?._QEL_RUN !== run) return;
    Debug.ExportStatorStateJSON(file);
    stop();
  });
  return stop;
}
