import { errorMessage, isUnanswered } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { getClassFromString } from '../../foundation/names/names.ts';
import { Connections, fileConnection } from '../../foundation/registries/connections.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { ResolveAliases } from '../../foundation/util/aliases.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { isSameObject } from '../../records/compare.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { withResult } from '../process/expressions.ts';
import { type ProcessElement, ProcessFault, readProcess, type Table } from '../process/process-file.ts';
import { getCurrentState, getParents, WORKFLOW_PATH } from '../state/current-state.ts';
import type { WorkflowRun } from '../state/run.ts';
import { isTest, testStore } from '../state/test-store.ts';
import { isRecording, recordRun, setRecording } from '../state/trace.ts';
import type { WorkflowData, WorkflowState } from '../state/types.ts';
import { finishWorkflow, OnFinish } from '../steps/ends.ts';
import { Base } from '../tasks/task.ts';
import { showOpening } from './opening-panel.ts';
import { prepareWorkflow, readProcessFile } from './prepare.ts';
import { endRunning, mayReplaceRunning } from './replace-running.ts';
import { endRunNotice, RunEnd } from './run-end.ts';

/** Milliseconds for which a start waits for the description of its layer, once all else is there. */
const DESCRIPTION_WAIT = 4000;
const INTERVAL = 20;

/** They are for the start alone, or come from the button that it was started with. */
const NOT_PASSED = new Set([
  'default',
  'ResourceName',
  'fileName',
  'subprocessBinding',
  'record',
  'recordSet',
  'resource',
  'resourceConnectionId',
  'validatorPaths',
]);

const isTrue = (flag: unknown) => String(flag).toLowerCase() === 'true';

/** A new record gets its calculated fields from the description; its permissions, which come later, don't matter. */
async function whenDescribed(resource: Resource): Promise<void> {
  const isOpen = () => !resource.isReady() && !resource.isUnknown;
  for (const end = performance.now() + DESCRIPTION_WAIT; isOpen() && performance.now() < end; ) {
    await new Promise((resolve) => setTimeout(resolve, INTERVAL));
  }
}

/** A record that begins in a layer which isn't there can't be stored. What the device doesn't know the data service may. */
function tellOfUnknownLayer(file: string, name: string): void {
  const resource = Resource.getResource(name, 'MX');
  resource?.loadResourceMetadata(() => {
    if (resource.isUnknown)
      tellSlip(
        file,
        `It is started for "${name}", and there is no such layer.`,
        'Its record can not be stored.',
      );
  });
}

/** The start that the user waits for, and what it is for. */
let pending: { subject: unknown[]; giveUp(): void } | null = null;

/** What the start of a run has worked out. */
interface Beginning {
  params: Table;
  connectionId: string;
  resource: Resource | null;
  recordSet: RecordSet;
}

/**
 * Starts a workflow: reads its process and hands it to the store, where it runs. The element of a nested process is run by the same
 * class.
 */
export class StartWrapper extends Base {
  /** The workflow has ended, or could not be started. */
  readonly ended = new QelEvent<{ isFinished: boolean; error?: string }>();
  /** Parameters that the user has typed or chosen before. They would be lost with the workflow. */
  entered: Table = {};
  private readonly commands: any[];
  /** What it was made with. */
  private readonly own = this.configured;
  private given: RecordSet | undefined;
  private endRecording: (() => void) | undefined;

  /** Called when a button that starts the workflow is on show: what it needs is on the device before the tap. */
  static prepare(_resource: Resource | null, params: Table): void {
    prepareWorkflow(params);
  }

  constructor(params?: Table | null, context?: CommandContext | null, label?: string) {
    const bag = { ...params, StoreRecord: params?.StoreRecord ?? {} };
    super(bag, context, label);
    const { onFinish } = bag as Table;
    this.commands =
      typeof onFinish === 'string' && onFinish
        ? onFinish.split(',').map((name) => getClassFromString(name.trim()))
        : [];
  }

  isEnabled(): boolean {
    return Boolean(this._params.ResourceName);
  }

  /** Whoever starts a workflow calls `exec`. */
  _execute(): void {}

  /** Takes the records to work on, or further parameters, which give way to those of the constructor. */
  override exec(argument?: unknown): void {
    const isRecords = argument instanceof RecordSet;
    // A menu has one start for all of its runs.
    for (const name of Object.keys(this._params)) delete this._params[name];
    this.configured = { ...(!isRecords && typeof argument === 'object' && argument), ...this.own };
    const given = isRecords ? argument.clone() : new RecordSet(['_QEL_ID']);
    const beginning = this.prepareRun(given);
    const { subprocessBinding, isSubprocess, fileName } = beginning.params;
    if (isSubprocess === 'true' && subprocessBinding) {
      beginning.resource?.loadResourceMetadata();
      this.run(beginning, subprocessBinding);
      return;
    }
    const file = String(fileName ?? '');
    // Whoever is impatient taps again. Another button or another record takes the place of the first one.
    const subject = [file, this.label, beginning.recordSet, this.entered];
    if (isSameObject(pending?.subject, subject)) {
      this.ended._notify({ isFinished: false });
      return;
    }
    this.load(beginning, file, subject);
  }

  /** Expressions of a workflow that begins by itself read the records that it is started with. */
  protected override findRecords(data: WorkflowData | null): RecordSet | undefined {
    const isNested = isTrue(this.configured.isNested);
    return isNested ? super.findRecords(data) : this.given;
  }

  /** Works the parameters out, while the data of a workflow that runs can still be read. */
  private prepareRun(given: RecordSet): Beginning {
    const { recordSet: shown } = this.configured;
    this.given = given.getCount() > 0 ? given : shown instanceof RecordSet ? shown : undefined;
    const params = Object.assign(this.setupParameters(false, given), this.entered);
    const registry = this.context?.applicationObjects;
    for (const [name, value] of Object.entries(params)) {
      // What a user has typed may look like an alias that has no end.
      if (typeof value === 'string' && value.includes('$(')) {
        params[name] = ResolveAliases(value, registry) ?? value;
      }
    }
    const { ConnectionId, ResourceName, StoreRecord } = params;
    const local = Connections.LOCAL ? 'LOCAL' : 'MX';
    const connectionId = typeof ConnectionId === 'string' && ConnectionId ? ConnectionId : local;
    let recordSet = given;
    if (this.recordsPath !== 'recordSet') {
      // They lie beside the record that the workflow begins with.
    } else if (StoreRecord instanceof RecordSet) recordSet = StoreRecord.clone();
    else if (StoreRecord instanceof DataRecord) {
      recordSet = new RecordSet(StoreRecord.getCompositeKeyField());
      recordSet.setRecord(StoreRecord.clone(), true);
    }
    const resource = ResourceName ? Resource.getResource(ResourceName, connectionId) : null;
    return { params: { ...params }, connectionId, resource, recordSet };
  }

  private async load(beginning: Beginning, file: string, subject: unknown[]): Promise<void> {
    pending?.giveUp();
    const start: NonNullable<typeof pending> = {
      subject,
      giveUp: () => {
        if (pending !== start) return;
        pending = null;
        endNotice();
        this.ended._notify({ isFinished: false });
      },
    };
    pending = start;
    // The step from which the user starts another workflow stays on show until that is there.
    const endNotice = getCurrentState()
      ? tellWhenSlow('It will open in a moment.', this.label)
      : showOpening(this.label, start.giveUp);
    try {
      const { connectionId, resource, recordSet } = beginning;
      resource?.loadResourceMetadata();
      const process = await readProcessFile(fileConnection(connectionId)!, file);
      if (resource && recordSet.getCount() === 0) {
        await whenDescribed(resource);
        if (resource.isUnknown) tellOfUnknownLayer(file, resource.getResourceName());
      }
      if (pending === start && !isTrue(beginning.params.isNested) && getCurrentState()) {
        endNotice();
        // Not before: until now, the one that runs could be filled in.
        if (!(await mayReplaceRunning())) start.giveUp();
      }
      // The user may have started another one meanwhile.
      if (pending === start) {
        // The first step may start another one, in which this one goes on.
        start.giveUp = () => {};
        this.run(beginning, process);
      }
    } catch (failure) {
      error(`Unable to obtain config file in workflow sequence start: ${file}`);
      if (failure instanceof ProcessFault) tellSlip(file, failure.message, 'The workflow isn’t started.');
      else error(errorMessage(failure));
      if (pending === start) this.tellFailure(failure);
    } finally {
      endNotice();
      if (pending === start) pending = null;
    }
  }

  private tellFailure(failure: unknown): void {
    const isFault = failure instanceof ProcessFault || !isUnanswered(failure);
    const text = isFault
      ? 'This workflow can’t be started: its file is missing or broken.'
      : 'This workflow could not be loaded. Check the connection and try again.';
    showToast(text, { header: this.label });
    this.ended._notify({ isFinished: false, error: text });
  }

  /** From here on the new workflow is the one that runs. */
  private run(beginning: Beginning, element: ProcessElement): void {
    const { params, connectionId, resource, recordSet } = beginning;
    const { process, run } = this.makeRun(params, element);
    if (recordSet.getCount() === 0 && resource) {
      const record = resource.getNewRecord();
      record.val('GEOMETRY', null);
      recordSet.setRecord(record, true);
    }
    this.makeRoom(params);
    run.answers.behind = getParents().at(-1)?.data?._QEL_RUN.answers;
    this.record(params, run, recordSet);
    if (!isTrue(params.isNested)) endRunNotice();
    OnFinish.push(run.finish);
    dispatch(this.startAction(process, { params, connectionId, resource, recordSet }, run));
    // Where nothing is to be done, nobody else would end it. One whose nested workflow has ended already goes on by itself.
    const data = getCurrentState();
    if (data?._QEL_RUN === run && !data.currentCommand && !data.subprocesses[data.wfsID]) finishWorkflow();
  }

  /** A run of the process with parameters that have been worked out, at its start or in the middle of it. */
  makeRun(
    params: Table,
    element: ProcessElement,
  ): { process: ReturnType<typeof readProcess>; run: WorkflowRun } {
    const registry = this.context?.applicationObjects;
    const process = readProcess(
      element,
      (text) => ResolveAliases(text, registry) ?? text,
      isTest() && testStore()?.isBackend,
    );
    const end = new RunEnd(params, this.context, this.commands, this.label);
    const run: WorkflowRun = {
      finish: () => end.finish(run),
      records: [],
      answers: { hasAny: Object.keys(this.entered).length > 0 },
      drafts: new Map(),
      origin: { params, label: this.label, process: element },
      stepsAlone: 0,
      ended: (isFinished) => {
        if (!isFinished) run.draft?.discard();
        this.endRecording?.();
        this.ended._notify({ isFinished });
      },
    };
    return { process, run };
  }

  /** What is nested says by itself whether it is written down; afterwards its parent is, or isn't, as before. */
  private record({ RecordMode, isNested, fileName }: Table, run: WorkflowRun, recordSet: RecordSet): void {
    const wasOn = isRecording();
    setRecording(isTrue(RecordMode));
    const stop = isRecording() ? recordRun(run, recordSet, fileName) : undefined;
    this.endRecording = () => {
      stop?.();
      if (isTrue(isNested)) setRecording(wasOn);
    };
  }

  /** Parks the workflow that runs when the new one is nested in it, and ends it otherwise. */
  private makeRoom({ isNested, isSubprocess }: Table): void {
    const running: WorkflowState = StoreManager.get(WORKFLOW_PATH) ?? {};
    if (!isTrue(isNested) || !running.data) {
      endRunning();
      return;
    }
    // A step from which a command has started the new one is shown again afterwards.
    if (isSubprocess === 'true') running.surfaceContainer?.remove();
    else running.surfaceContainer?.hide();
    dispatch({ type: 'pushNewProcess' });
  }

  private startAction(
    { _exportVariables, _formFields, _backendParams, ...process }: ReturnType<typeof readProcess>,
    { params, connectionId, recordSet }: Beginning,
    run: WorkflowRun,
  ): { type: string } {
    const passed = Object.entries(params).filter(([name]) => !NOT_PASSED.has(name));
    const { sequenceFlows, tasks, exclusiveGateways, wfsID, startEventId, endEventId, subprocesses } =
      process;
    let action = {
      sequenceFlows,
      tasks,
      exclusiveGateways,
      wfsID,
      recordSet,
      type: 'start',
      startEventId,
      endEventId,
      surfaceId: `wfs-dialog-id-${getGuid()}`,
      // The records begin in the workflow's data, where each step finds what the one before has made of them.
      passedParams: { ...Object.fromEntries(passed), StoreRecord: {} },
      ConnectionId: connectionId,
      subprocesses,
      subprocessId: params.subprocessId,
      ...(_exportVariables && { _exportVariables }),
      ...(_formFields && { _formFields, _backendParams }),
      _QEL_RUN: run,
    };
    for (const [name, path] of Object.entries(this.StoreDestination)) {
      if (path !== 'recordSet' || name.toLowerCase() !== 'storerecord') {
        action = withResult(action, path, params[name]);
      }
    }
    return action;
  }
}
