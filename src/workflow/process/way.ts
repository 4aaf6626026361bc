import { errorMessage, listOf } from '../../foundation/connection/types.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { error } from '../../foundation/util/log.ts';
import { evaluate } from '../../platform/scripts/script-host.ts';
import { testStore } from '../state/test-store.ts';
import type { RunningTask } from '../state/types.ts';
import { evalScript, firstOf, valueAt } from './expressions.ts';
import type { Gateway, Process, ProcessTask, SequenceFlow } from './process-file.ts';

/** What the choice at a gateway reads of a running workflow. */
export type Way = Pick<Process, 'sequenceFlows' | 'exclusiveGateways' | 'tasks' | 'endEventId'> & {
  recordSet?: unknown;
  currentCommand?: Pick<RunningTask, 'mayBeLast'> | null;
};

function holds(condition: string | undefined, flowId: string, record: unknown): boolean {
  if (testStore()?.isBackend) return true;
  if (!condition) {
    const wrong = 'Its condition is empty, or has no type ("xsi:type").';
    tellSlip(`Workflow, sequence flow "${flowId}"`, wrong, 'It never holds.');
    return false;
  }
  try {
    return evaluate(condition, { record }) === true;
  } catch (failure) {
    error(`Error in script. Sequence Flow ID: ${flowId}.  Error message: ${errorMessage(failure)}`);
    return false;
  }
}

/**
 * The flow that a gateway takes among those given: the first whose condition is true for the first record, else the last
 * one without a condition.
 */
export function getNextXOR(
  way: Pick<Way, 'sequenceFlows' | 'recordSet'>,
  flowIds: readonly string[],
  recordSet?: unknown,
): string | undefined {
  const record = firstOf(recordSet) ?? firstOf(way.recordSet);
  let fallback: string | undefined;
  for (const id of flowIds) {
    const flow = way.sequenceFlows[id];
    if (!flow) continue;
    if (!flow.conditionExpression) fallback = id;
    else if (holds(flow.conditionExpression.text, id, record)) return id;
  }
  return fallback;
}

/** The flow that a gateway takes, for the records that it names or else those of the workflow. */
export function chooseFlow(way: Way, { outgoing, params }: Gateway): string | undefined {
  const { StoreSource, StoreSourceScript } = params?.StoreRecord ?? {};
  const path = StoreSource ?? (StoreSourceScript && evalScript(StoreSourceScript));
  if (!path) return getNextXOR(way, outgoing);
  const records = valueAt(way, path);
  if (records === undefined) error('Invalid store path.');
  return getNextXOR(way, outgoing, records);
}

/** The flows that leave an element, by their ids, in the order of the file. */
export const flowsFrom = ({ sequenceFlows }: Pick<Way, 'sequenceFlows'>, elementId: string) =>
  Object.entries(sequenceFlows).filter(([, { sourceRef }]) => sourceRef === elementId);

/** Whether the element is an end event, or is meant to be one, though the file doesn't say that the flow comes in there. */
const isEnd = (way: Way, flowId: string): boolean =>
  listOf(way.endEventId).some(
    (event) =>
      listOf(event.incoming).includes(flowId) || event.id === (way.sequenceFlows[flowId]?.targetRef ?? ''),
  );

/** Whether the flow comes to an end event, with nothing but gateways in between. */
function leadsToEnd(way: Way, flowId: string | undefined): boolean {
  const passed = new Set<string>();
  let id = flowId;
  while (id && !passed.has(id)) {
    passed.add(id);
    const gateway = way.exclusiveGateways[way.sequenceFlows[id]?.targetRef];
    if (!gateway) return isEnd(way, id);
    id = chooseFlow(way, gateway);
  }
  return false;
}

/** Whether the workflow ends behind the current element, which that flow leaves; none leaves one that the author has left open. */
export const endsBehind = (way: Way, flowId: string | undefined): boolean =>
  flowId ? leadsToEnd(way, flowId) : way.currentCommand?.mayBeLast === true;

/** Whether nobody is asked anything any more behind this flow. */
export function needsNobody(way: Way, flowId: string): boolean {
  const passed = new Set<string>();
  let id: string | undefined = flowId;
  while (id && !passed.has(id)) {
    if (leadsToEnd(way, id)) return true;
    passed.add(id);
    const flow: SequenceFlow | undefined = way.sequenceFlows[id];
    const task: ProcessTask | undefined = way.tasks[flow?.targetRef ?? ''];
    if (!task?.isConsecutive) return false;
    id = task.outgoing;
  }
  return false;
}
