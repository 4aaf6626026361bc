import { listOf } from '../../foundation/connection/types.ts';
import type { ProcessElement, Table } from './process-file.ts';

type ParameterKind = 'connectorInput' | 'connectorOutput' | 'input' | 'output';

/** What a process says for the data service alone; a tool that plays it back there reads it. */
export interface BackendParts {
  /** The fields of the form with which the service starts the process. */
  _formFields: Table[];
  /** By the ids of the tasks that send or receive: their parameters, and what each is for. */
  _backendParams: Table<(Table & { _property: ParameterKind })[]>;
}

function tagged(holder: ProcessElement | undefined, names: [input: ParameterKind, output: ParameterKind]) {
  const { inputParameter, outputParameter } = holder?.inputOutput ?? {};
  return [inputParameter, outputParameter].flatMap((parameters, index) =>
    listOf<Table>(parameters).map((parameter) => ({ ...parameter, _property: names[index] })),
  );
}

/** The tasks that only the data service runs, and what it reads of the process. */
export function readBackendParts(process: ProcessElement): { tasks: ProcessElement[]; parts: BackendParts } {
  const senders = listOf<ProcessElement>(process.sendTask);
  const receivers = listOf<ProcessElement>(process.receiveTask);
  const own = ({ extensionElements }: ProcessElement) => tagged(extensionElements, ['input', 'output']);
  const entries = [
    ...senders.map((task) => [
      task.id,
      [...tagged(task.extensionElements?.connector, ['connectorInput', 'connectorOutput']), ...own(task)],
    ]),
    ...receivers.map((task) => [task.id, own(task)]),
  ];
  const start = listOf<ProcessElement>(process.startEvent)[0];
  return {
    tasks: [...senders, ...receivers],
    parts: {
      _formFields: listOf<Table>(start?.extensionElements?.formData?.formField),
      _backendParams: Object.fromEntries(entries),
    },
  };
}
