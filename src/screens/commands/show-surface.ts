/** Commands that show a message or a finished element in a panel of its own. */

import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { SilentEvent } from '../../foundation/events/event.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { mostOfScreen } from '../../platform/shell/screen.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { ShowInSurfaceCommand } from '../../surfaces/commands/show-in-surface.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';

interface InformationParameters extends CommandParameters {
  Message: string;
  /** Field of the message's record that the template reads. */
  MessageField: string;
  ResourceName: string;
}

/**
 * Turns a plain message into a set of one record, because the inner command is given records to
 * show. Both are made once in the constructor, so each exec hands over the same set.
 */
export class ShowInformationCommand extends AbstractCommand<InformationParameters> {
  readonly commandExecuted = new SilentEvent();
  private readonly inner: ShowInSurfaceCommand;
  private readonly message: RecordSet;

  constructor(params?: CommandParameters | null, context?: any, label?: string) {
    super(params, context, label);
    const { ResourceName, MessageField, Message } = this.params;
    // Gets this.params rather than the argument, which may be null or left out.
    this.inner = new ShowInSurfaceCommand(this.params, context, label);
    const record = new DataRecord('_QEL_ID', ResourceName);
    // The field's name is itself a parameter: with MessageField 'Message', the text lands in the
    // record's field Message, where the template reads it.
    record.val(MessageField, Message);
    this.message = new RecordSet(['_QEL_ID']);
    this.message.setRecord(record);
  }

  /**
   * The constructor reads this.params before it sets inner and message, so nothing here may depend
   * on those two fields. IsLoaded and UsePassedRecord are texts, and a bare truth test would take
   * 'false' for true.
   */
  protected override getDefaultParameters(): InformationParameters {
    return {
      ConnectionId: 'MX',
      ResourceName: 'VantuCommands',
      SurfaceName: 'info',
      SurfaceType: 'Modal',
      // No element has it, so that a panel is made.
      TargetElementId: `Info${getGuid()}`,
      IsLoaded: 'false',
      UsePassedRecord: 'true',
      Options: { ...mostOfScreen(), title: 'Information' },
      Message: '',
      MessageField: 'Message',
    };
  }

  override getName(): string {
    return 'Show Information Command';
  }

  override exec(): void {
    this.inner.exec(this.message);
  }
}

export class ShowSurfaceCommand extends AbstractCommand {
  readonly commandExecuted = new SilentEvent();

  protected override getDefaultParameters(): CommandParameters {
    return { surfaceContainerType: 'modal', ...mostOfScreen(), title: 'Information' };
  }

  override getName(): string {
    return 'Show Information Command';
  }

  /**
   * Anything but an HTMLElement, null included, is ignored without a message.
   */
  override exec(contentElement?: unknown): void {
    if (!(contentElement instanceof HTMLElement)) return;
    // The spread comes last, so an id among the parameters wins; otherwise each call makes a new
    // one.
    const parameters = { id: `Info${getGuid()}`, ...this.params };
    // Without a container nothing happens. Otherwise show waits for the callback of render, so
    // that the content comes first.
    new SurfaceContainerFactory().createSurfaceContainer(parameters, (container) =>
      container?.render(contentElement, () => container.show()),
    );
  }
}
