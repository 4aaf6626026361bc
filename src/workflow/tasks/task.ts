import { isPlainObject } from '../../commands/base/parameters.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { getClassFromString, Qel } from '../../foundation/names/names.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { warn } from '../../foundation/util/log.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { SurfaceContainer } from '../../surfaces/container.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';
import { valueAt } from '../process/expressions.ts';
import type { Table } from '../process/process-file.ts';
import { endsBehind, flowsFrom } from '../process/way.ts';
import { getCurrentState, tellStepSlip, WORKFLOW_PATH } from '../state/current-state.ts';
import { isTest, takeTestRecords, testStore } from '../state/test-store.ts';
import {
  isErrorStep,
  type RunningTask,
  stepIdOf,
  type TaskMemento,
  type WorkflowData,
  type WorkflowState,
} from '../state/types.ts';
import { leaveWorkflow } from '../steps/ends.ts';
import { Consecutive, Finish } from '../steps/step-actions.ts';
import { backButton, buttonsOf, handleButton, type StepButton } from './buttons.ts';
import { DTC, type TaskDescription } from './descriptions.ts';
import { resolveParameter, tableOf } from './parameters.ts';
import './step.css';

const USUAL_CONTAINER = 'workflowpanel';

/** Milliseconds for which the step before stays on show while one works that shows nothing. */
const QUIET_TIME = 300;

/** Milliseconds after which the user is told that nothing is lost. */
const REASSURING_TIME = 10_000;

/** Steps that work by themselves, one after the other, before the page may draw and take a tap. */
const STEPS_AT_ONCE = 50;

/** More of them than any process needs: it goes round in a circle. */
const MOST_STEPS_ALONE = 2000;

/** For each container that isn't shown yet, the one before it. */
const behind = new WeakMap<SurfaceContainer, SurfaceContainer>();

/** Takes away what was on show before. A step in between may have failed before it was shown. */
function removeBehind(shown: SurfaceContainer): void {
  const former = behind.get(shown);
  behind.delete(shown);
  if (!former) return;
  former.remove();
  removeBehind(former);
}

const isStoreRecord = (name: string) => name.toLowerCase() === 'storerecord';

/**
 * Base of all that runs an element of a process. The workflow makes an object of the class that the element names, and calls
 * `exec` each time it comes to the element, also when the user comes back.
 *
 * A subclass shows its step in `_execute`: `createSurface`, then `render` in its callback. `end` hands over what was entered with
 * `handOver`, and `dispose` lets go of the step on the way back.
 */
export abstract class Base implements RunningTask {
  /** Worked out anew at each run. */
  readonly _params: Table;
  /** Paths in the workflow's data to which parameters go at the end of the step, by their names. */
  readonly StoreDestination: Table<string> = Object.create(null);
  /** For those who run the task themselves; the workflow doesn't listen. */
  readonly commandExecuted = new QelEvent<any>();
  readonly executed = this.commandExecuted;
  /** Of the step that was shown last. */
  baseButtons: StepButton[] | null = null;
  readonly workflowSubstorePath: string;
  protected readonly context: CommandContext;
  /** The parameters as they are configured. Each run works them out anew. */
  protected configured: Table;
  private records: RecordSet | undefined;
  /** For a step that works by itself: going back while it works does no harm. */
  protected readonly canBeLeft: boolean = false;
  /** What the user was told last about a step that waits. */
  private waitingText = '';
  private container: SurfaceContainer | null = null;

  constructor(
    params?: Table | null,
    context?: CommandContext | null,
    protected readonly label?: string,
  ) {
    this._params = params ?? {};
    this.configured = { ...this._params };
    this.context = context ?? Qel.CommandContext;
    this.workflowSubstorePath = this._params.workflowSubstorePath || WORKFLOW_PATH;
  }

  /** Shows the step, or does its work, with a copy of its records. */
  abstract _execute(recordSet?: RecordSet): void;

  /** Adds what the step needs when the user comes back to it. */
  _saveState?(memento: TaskMemento): TaskMemento;
  _restoreState?(memento: TaskMemento): void;

  exec(): void {
    const kept = getCurrentState()?.memento?.recordSet;
    if (kept instanceof RecordSet) this.records = kept;
    this.setupParameters(kept instanceof RecordSet);
    this._execute(this.records?.clone());
  }

  /** Whether the workflow is still at this step: what comes later must not change the ones behind it. */
  protected get isCurrent(): boolean {
    return getCurrentState()?.currentCommand === this;
  }

  /** What was entered in steps that the user has left without ending them, by their ids. */
  protected get drafts() {
    return getCurrentState()?._QEL_RUN.drafts;
  }

  protected get stepId(): string {
    return stepIdOf(this.workflow);
  }

  // Parameters.

  /** Works the parameters out. The records come first, since the others' expressions read them. */
  setupParameters(hasMementoRecSet?: boolean, defRS?: unknown): Table {
    const { _params: params, configured } = this;
    const data = getCurrentState();
    if (!params.ConnectionId && data?.ConnectionId) params.ConnectionId = data.ConnectionId;
    const names = Object.keys(configured);
    const records = names.filter(isStoreRecord);
    for (const name of records) this.resolve(name, defRS);
    if (!params.StoreRecord && data?.recordSet instanceof RecordSet) params.StoreRecord = data.recordSet;
    if (!hasMementoRecSet) this.records = this.findRecords(data);
    for (const name of names) if (!isStoreRecord(name)) this.resolve(name, defRS);
    return params;
  }

  private resolve(name: string, fallback: unknown): void {
    const { records: working, label } = this;
    const result = resolveParameter(this.configured[name], { working, fallback, label });
    if (result?.StoreDestination) this.StoreDestination[name] = result.StoreDestination;
    else if (isStoreRecord(name)) this.StoreDestination[name] = 'recordSet';
    const hasValue = result !== this.configured[name] && result.Value !== undefined;
    if (hasValue && (result.Value === '' || result.Value === null)) {
      warn(`Warning: workflow parameter '${name}' evaluated to null or empty string`);
    }
    this._params[name] = hasValue ? result.Value : result;
  }

  /** Where in the workflow's data the records of the step go. */
  protected get recordsPath(): string {
    const name = Object.keys(this.StoreDestination).find(isStoreRecord);
    return name ? this.StoreDestination[name] : 'recordSet';
  }

  protected findRecords(data: WorkflowData | null): RecordSet | undefined {
    const { StoreRecord } = this._params;
    if (StoreRecord instanceof DataRecord) {
      const records = new RecordSet(StoreRecord.getCompositeKeyField());
      records.setRecord(StoreRecord.clone(), true);
      return records;
    }
    if (StoreRecord instanceof RecordSet) return StoreRecord.clone();
    if (data?.recordSet instanceof RecordSet) return data.recordSet.clone();
    return isTest() && testStore()?.isBackend ? new RecordSet(['_QEL_ID']) : undefined;
  }

  protected mapParameter(name: string): Table {
    return tableOf(this.configured[name], this._params[name]);
  }

  /** Nothing where a parameter names a place in the workflow's data that holds nothing. */
  protected textParameter(name: string): string | undefined {
    const value = this._params[name];
    return value == null || typeof value === 'object' ? undefined : String(value);
  }

  /** For a parameter that holds as it stands in the process, unless that only says how it gets its value. */
  protected asConfigured(name: string): any {
    const configured = this.configured[name];
    return typeof configured === 'object' ? this.textParameter(name) : configured;
  }

  _getDataFromStore(storeBase: unknown, path: unknown): any {
    return valueAt(storeBase, path);
  }

  /** What a design tool learns of the task, where there is anything. */
  getDTC(): TaskDescription | undefined {
    return Object.values(DTC).find(({ className }) => getClassFromString(className) === this.constructor);
  }

  // The step on the screen.

  private get workflow(): WorkflowState {
    return StoreManager.get(this.workflowSubstorePath) ?? {};
  }

  /** Whether the user was asked something before. */
  private get canGoBack(): boolean {
    return (this.workflow.operationManager?.undo.length ?? 0) > 0;
  }

  protected get worksAlone(): boolean {
    const data = getCurrentState();
    return data?.tasks[data.wfsID]?.isConsecutive === true;
  }

  /**
   * Makes the container of the step, with its buttons, and calls back with it. A step that works by itself gets one only when it
   * shows something. Nothing is called back when the workflow has left the step.
   */
  createSurface(
    parameters: Table,
    _recordSet?: unknown,
    _guid?: unknown,
    _context?: unknown,
    _label?: unknown,
    callback?: (container?: SurfaceContainer) => void,
  ): void {
    const data = getCurrentState();
    if (!data || !this.isCurrent) return;
    this.baseButtons = this.worksAlone ? [] : buttonsOf(data, this.canGoBack, parameters);
    this.waitingText = '';
    this.container = null;
    if (isTest()) {
      this.passStep(data.wfsID);
      return;
    }
    if (!this.worksAlone) {
      data._QEL_RUN.stepsAlone = 0;
      this.makeContainer(parameters);
    }
    callback?.(this.container ?? undefined);
  }

  /** A tool that plays a workflow back sees no steps: each ends at once. */
  private passStep(wfsID: string): void {
    const forward = this.baseButtons?.find(({ className }) => !className.endsWith('.Back'));
    const Action = forward && getClassFromString(forward.className);
    if (Action) new Action({ wfsID }, this.context).exec();
  }

  private makeContainer(parameters: Table): void {
    const data = getCurrentState()!;
    const { _QEL_RUN: run, wfsID } = data;
    const { SurfaceContainerType, ShowFinishButton, preventOutsideClose } = parameters;
    // It may name a place in the workflow's data that holds nothing.
    const title = isPlainObject(parameters.ContainerTitle) ? '' : parameters.ContainerTitle;
    const surfaceContainerType = this.containerType(SurfaceContainerType);
    run.answers.title = title || run.answers.title;
    const options = {
      // A message about a failed step has none of its own, nor has one that only keeps the user waiting.
      title: title || ((isErrorStep(data) || this.worksAlone) && run.answers.title) || '',
      buttons: this.baseButtons ?? [],
      showFinishButton: ShowFinishButton || 'false',
      onCloseCallback: () => leaveWorkflow(run),
      answers: run.answers,
      ...(surfaceContainerType === 'modal' && { preventOutsideClose: preventOutsideClose ?? true }),
    };
    new SurfaceContainerFactory().createSurfaceContainer(
      { id: `${wfsID}_${getGuid()}`, surfaceContainerType, options },
      (container) => {
        if (!container) return;
        this.container = container;
        const { surfaceContainer } = this.workflow;
        if (surfaceContainer) behind.set(container, surfaceContainer);
        dispatch({ type: 'createNewSurfaceContainer', surfaceContainer: container });
      },
    );
  }

  private containerType(configured: unknown): string {
    const type = String(configured || USUAL_CONTAINER).toLowerCase();
    const { surfaceContainers } = SurfaceContainerFactory;
    if (surfaceContainers[type] || surfaceContainers._default) return type;
    const data = getCurrentState()!;
    tellStepSlip(data, data.wfsID, `There is no container "${type}".`, 'It is shown in the usual panel.');
    return USUAL_CONTAINER;
  }

  /** Shows the element in the step's container; only then the one before goes. */
  render(htmlDom: HTMLElement, callback?: () => void): void {
    if (!this.isCurrent) return;
    if (!this.container) this.makeContainer(this._params);
    const { container } = this;
    container?.render(htmlDom, () =>
      container.show(() => {
        if (this.worksAlone) this.goOnAlone();
        removeBehind(container);
        handleButton(this.baseButtons, this.context);
        callback?.();
      }),
    );
  }

  /**
   * For a step that shows nothing. One that works by itself goes on as soon as its work is done; until then the step before stays
   * on show, unless it takes long.
   */
  createConsecutiveTaskDiv(surfaceName: string): void {
    const element = document.createElement('div');
    element.id = `${surfaceName}_${getGuid()}`;
    if (!this.worksAlone) {
      element.className = 'card-section';
      element.textContent = 'There is nothing to enter here.';
      this.render(element);
      return;
    }
    const { _QEL_RUN: run } = getCurrentState() ?? {};
    setTimeout(() => {
      const data = getCurrentState();
      if (!this.isCurrent || data?._QEL_RUN !== run || this.container) return;
      this.showWaiting(element);
    }, QUIET_TIME);
    this.goOnAlone();
  }

  /** Says that something is on its way. */
  private showWaiting(element: HTMLElement, text?: string): void {
    const data = getCurrentState();
    if (this.canBeLeft && data && this.canGoBack) this.baseButtons = [backButton('', 'Back')];
    this.makeContainer(this._params);
    const { container } = this;
    container?.render(element, () => container.show());
    if (container) removeBehind(container);
    handleButton(this.baseButtons, this.context);
    const loading = element.closest('.panel, .reveal-modal')?.querySelector('.panel-loading');
    const say = (words: string) => {
      const line = document.createElement('p');
      line.textContent = words;
      loading?.append(line);
    };
    if (text) say(text);
    else setTimeout(() => say('Still working. Your answers are kept.'), REASSURING_TIME);
  }

  /** For a step that works by itself: tells the user what it waits for. */
  protected tellWaiting(text: string): void {
    if (!this.isCurrent || this.waitingText === text) return;
    this.waitingText = text;
    this.showWaiting(document.createElement('div'), text);
  }

  /** The user didn't want what the step is for: back to the last one that asked something. */
  protected giveUp(): void {
    if (!this.isCurrent) return;
    if (this.canGoBack) dispatch({ type: 'back' });
    else this.fail('This was not done.');
  }

  /** The work of the buttons, for a step without any. */
  private goOnAlone(): void {
    const data = getCurrentState();
    if (!data) return;
    const run = data._QEL_RUN;
    run.stepsAlone += 1;
    if (run.stepsAlone > MOST_STEPS_ALONE) {
      run.stepsAlone = 0;
      this.fail('This workflow goes round in a circle.');
      return;
    }
    const { isNested, nestedStoreDestination, nestedStoreSource } = data.passedParams;
    const [flow] = flowsFrom(data, data.wfsID);
    const Action = endsBehind(data, flow?.[0]) ? Finish : Consecutive;
    const params = { wfsID: data.wfsID, nestedStoreDestination, nestedStoreSource, isNested };
    const action = new Action(params, this.context);
    if (run.stepsAlone % STEPS_AT_ONCE > 0) action.exec();
    else setTimeout(() => this.isCurrent && action.exec());
  }

  // What the step hands over.

  saveState(): TaskMemento {
    const memento: TaskMemento = { params: this._params };
    return this._saveState?.(memento) ?? memento;
  }

  restoreState(memento: TaskMemento): void {
    this._restoreState?.(memento);
  }

  createUpdateAction(pRs: unknown): { type: 'update'; data: { value: unknown; destinationPath: string }[] } {
    const data = getCurrentState();
    const records = isTest() && data ? takeTestRecords(data.wfsID, pRs) : pRs;
    return {
      type: 'update',
      data: Object.entries(this.StoreDestination).map(([name, destinationPath]) => ({
        value: isStoreRecord(name) ? records : this._params[name],
        destinationPath,
      })),
    };
  }

  createErrorAction(errorMessage: unknown): { type: 'error'; error: { message: unknown } } {
    return { type: 'error', error: { message: errorMessage } };
  }

  /** Writes the results of the step into the workflow's data, unless the workflow has left the step. */
  protected handOver(records: unknown): boolean {
    if (!this.isCurrent) return false;
    dispatch({ ...this.createUpdateAction(records), memento: this.saveState() });
    return true;
  }

  /** Has the workflow tell the user what went wrong, in place of this step. */
  protected fail(message: unknown): void {
    if (this.isCurrent) dispatch({ ...this.createErrorAction(message), memento: this.saveState() });
  }
}
