/*
 * Starts a workflow as a command and reports its outcome. The constructor keeps its own copy of
 * the parameters, and _execute stores the records and then raises rtcLoaded itself or loads the
 * run-time control. Both ways meet in rtcCallback, which builds a StartWrapper, passes it the
 * stored records and turns its end into commandExecuted.
 */
import { AbstractCommand, type CommandOutcome } from '../../commands/base/abstract-command.ts';
import { type CommandParameters, isPlainObject } from '../../commands/base/parameters.ts';
import {
  enteredMembers,
  keyMembers,
  QuestionControl,
  type StoredConfiguration,
} from '../../commands/base/question-control.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { clone } from '../../foundation/util/copies.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { prepareWorkflow } from './prepare.ts';
import { StartWrapper } from './start-wrapper.ts';

/** The parameters as they are configured: expressions among them are worked out by the start. */
const copyOf = (params: CommandParameters | null | undefined): CommandParameters =>
  Object.fromEntries(
    Object.entries(params ?? {}).map(([name, value]) => [name, isPlainObject(value) ? clone(value) : value]),
  );

/** Starts a workflow from wherever a command can be configured, on request with a record of the data service. */
export class WorkflowLauncher extends AbstractCommand {
  readonly commandExecuted = new QelEvent<CommandOutcome>();
  private readonly configured: CommandParameters;
  private records: RecordSet | undefined;

  static prepare(_resource: Resource | null, params: CommandParameters): void {
    prepareWorkflow(params);
  }

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    // Copied before the base class sees the parameters. Only plain objects are cloned; arrays and
    // class instances stay shared with the caller.
    const configured = copyOf(params);
    super(params, context, label);
    this.configured = configured;
    this.rtcLoaded.addCallback((entered) => this.rtcCallback(entered));
  }

  override getRequiredFields(): string[] {
    return ['*'];
  }

  override getDTC(): QuestionControl {
    return new QuestionControl(this, {
      file: 'INPUTVALIDATOR_QEL_TOOLKIT_STATOR_STARTWRAPPER_MERIDAXDASHBOARD_DTC',
      title: 'Workflow Engine starter',
      configure: configurationOf,
    });
  }

  override _execute(_rows?: unknown, recordSets?: RecordSet | RecordSet[]): void {
    // Must be set before rtcLoaded is raised, because the callback gets only what was entered. An
    // empty list leaves no records.
    this.records = Array.isArray(recordSets) ? recordSets[0] : recordSets;
    if (this.configured.fileName) this.rtcLoaded._notify();
    else this.getRTC()?.load();
  }

  /** The parameters are there; what the user has entered completes them. */
  rtcCallback(entered?: unknown): void {
    // Entered values win: configured { a: 1, b: 2 } and entered { b: 3 } start with { a: 1, b: 3
    // }. With a configured fileName, whatever is entered is ignored.
    const params = this.configured.fileName
      ? this.configured
      : { ...this.configured, ...copyOf(entered as object) };
    const start = new StartWrapper(params, this.context, this.label);
    // Subscribed before exec, so that an end reported during that call is not missed.
    start.ended.addCallback(({ isFinished }) =>
      this.commandExecuted._notify({ self: this, executed: isFinished }),
    );
    start.exec(this.records);
  }
}

function configurationOf(entered: CommandParameters): StoredConfiguration {
  // Empty text also takes the default. The spreads come last, so their members replace defaults of
  // the same name.
  return {
    Label: entered.Label || 'Start Workflow',
    Description: entered.Description || '',
    ResourceName: entered.ResourceName || { eval: 'record.getResourceName()' },
    ...keyMembers(entered),
    ...enteredMembers(entered, ['fileName']),
  };
}
