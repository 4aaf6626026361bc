/*
 * Turns the current element of a workflow into the object that runs it. makeTask picks a class by
 * the kind of element and creates it through make; what it can't create becomes a StepFailure with
 * words for the user, while details go to the author or the log. makeErrorTask builds the step
 * that shows such a message, with a record from errorRecord.
 */
import { errorMessage, listOf } from '../../foundation/connection/types.ts';
import { getClassFromString, Qel } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { ResolveAliases } from '../../foundation/util/aliases.ts';
import { error } from '../../foundation/util/log.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { Resource } from '../../resources/resource.ts';
import { evalScript } from '../process/expressions.ts';
import { tellStepSlip } from './current-state.ts';
import { testStore } from './test-store.ts';
import type { RunningTask, WorkflowData } from './types.ts';

const STATOR = 'Qel.Cookbook.Stator';
/** Its card shows what went wrong. */
export const ERROR_RESOURCE = '$(PRODUCTION).Error/Error';

/** Why a workflow can't go on, in words for the user. */
export class StepFailure extends Error {}

function make(className: string, params: object): RunningTask {
  // The assertion hides a missing class, which would fail at new. Names from a process file are
  // therefore checked in makeTask first.
  const Task = getClassFromString(className)!;
  return new Task(params, Qel.CommandContext);
}

function classNameOf(named: any): string {
  if (typeof named !== 'object' || named === null) return String(named ?? '');
  // An empty value still counts as given, so { value: '', Script: 'x' } yields '' and the script
  // is not run. A script runs here without records.
  return String(named.value ?? named.Value ?? (named.Script ? evalScript(named.Script) : ''));
}

/**
 * Returned rather than thrown, so that the throw stands at the caller and ends the branch there
 * for the type checker too.
 */
function notShown(data: WorkflowData, slip: string): StepFailure {
  tellStepSlip(data, data.wfsID, slip);
  return new StepFailure('This step can’t be shown on this device.');
}

/** Makes what runs the current element; null for one that runs nothing, such as an end event. */
export function makeTask(data: WorkflowData): RunningTask | null {
  const { wfsID, tasks, subprocesses, passedParams, endEventId } = data;
  const subprocess = subprocesses[wfsID];
  // A subprocess gets its own parameters only, without the passed ones.
  if (subprocess) return make(`${STATOR}.StartWrapper`, subprocess.params);
  const task = tasks[wfsID];
  if (!task) {
    if (listOf(endEventId).some(({ id }) => id === wfsID)) return null;
    throw notShown(data, 'There is no such element, or it is of a kind that the app doesn’t know.');
  }
  // The step's own parameters win: passed { a: 1, b: 2 } and own { b: 3 } give { a: 1, b: 3 }.
  const params = { ...passedParams, ...task.params };
  // Here a task's ClassName is never looked at, and script comes last to replace one of the task's
  // own.
  if (testStore()?.isBackend) {
    return make(`${STATOR}.ExternalScriptWrapper`, { ...params, script: 'callback(record);' });
  }
  try {
    // Those that are passed on may name the class that started the workflow.
    const className = classNameOf(task.params.ClassName);
    if (!getClassFromString(className)) throw notShown(data, `There is no class "${className}".`);
    return make(className, params);
  } catch (failure) {
    // The failure thrown above for an unknown class lands here too; it goes on unchanged, or its
    // message would be wrapped a second time.
    if (failure instanceof StepFailure) throw failure;
    error(failure);
    throw new StepFailure(`This step can’t be shown: ${errorMessage(failure)}`);
  }
}

function errorRecord(
  message: string,
  hasAnswers: boolean,
  resourceName: string,
  connectionId: string,
): DataRecord {
  let record: DataRecord | undefined;
  // A failure here must not keep the user from the message, so it is logged and a bare record
  // takes over, as it does when the resource is not found.
  try {
    record = Resource.getResource(resourceName, connectionId)?.getNewRecord();
  } catch (failure) {
    error(failure);
  }
  record ??= new DataRecord(null, resourceName);
  record.val('ERROR_MESSAGE', message);
  record.val('HAS_ANSWERS', hasAnswers);
  return record;
}

/** Makes the step that tells the user what went wrong. */
export function makeErrorTask(message: string, hasAnswers: boolean): RunningTask | null {
  const registry = Qel.CommandContext?.applicationObjects;
  const ResourceName = ResolveAliases(ERROR_RESOURCE, registry);
  const local = registry?.getObjectByName(ApplicationObjectNames.LOCAL_CONNECTION_ID) ?? 'LOCAL';
  // The id is used only if such a connection is registered.
  const ConnectionId = Connections[local] ? local : 'MX';
  const ClassName = `${STATOR}.ShowInSurfaceCommand`;
  return make(ClassName, {
    ClassName,
    ConnectionId,
    ResourceName,
    UsePassedRecord: 'true',
    SurfaceName: 'Summary',
    StoreRecord: { Value: errorRecord(message, hasAnswers, ResourceName, ConnectionId) },
  });
}
