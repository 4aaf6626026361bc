/** Commands that start the workflows of notes and contacts, and one that marks records as deleted. */
import { AbstractCommand, type CommandOutcome } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { changeAndClose } from '../../edits/operation-groups.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { canPickContact, type DeviceContact, pickContact } from '../../platform/shell/contacts.ts';
import { openOnce } from '../../platform/shell/open-once.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { prepareWorkflow } from '../../workflow/launcher/prepare.ts';
import { StartWrapper } from '../../workflow/launcher/start-wrapper.ts';

/** Starts the workflow that its parameters name, with something that the user has entered or chosen before. */
abstract class WorkflowCommand extends AbstractCommand {
  readonly commandExecuted = new QelEvent<CommandOutcome>();

  static prepare(_resource: Resource | null, params: CommandParameters): void {
    prepareWorkflow(params);
  }

  protected start(entered: CommandParameters, argument: unknown): void {
    const start = new StartWrapper(this.params, this.context, this.label);
    start.entered = entered;
    start.ended.addCallback(({ isFinished }) =>
      this.commandExecuted._notify({ self: this, executed: isFinished }),
    );
    start.exec(argument);
  }
}

/** Makes a note of the text that stands in a text box of the page. */
export class AddTextNoteCommand extends WorkflowCommand {
  protected override getDefaultParameters(): CommandParameters {
    return { TextboxId: '' };
  }

  override getName(): string {
    return 'Add Text Note Command';
  }

  override exec(recordSet?: unknown): void {
    const box = document.getElementById(this.params.TextboxId) as HTMLTextAreaElement | null;
    this.start({ TextNote: box?.value }, recordSet);
  }
}

/** Lets the user pick a contact of the device's address book, and tells which one it was. */
export class SearchContacts extends AbstractCommand {
  readonly commandExecuted = new QelEvent<DeviceContact>();

  override getName(): string {
    return 'Search Contact Command';
  }

  override async exec(): Promise<void> {
    if (!canPickContact()) {
      error('Missing Contact Plugin');
      showToast('The address book can’t be opened on this device.', { header: this.label });
      return;
    }
    try {
      const contact = await openOnce(this, pickContact);
      if (contact) this.commandExecuted._notify(contact);
    } catch (failure) {
      error(`Error: ${errorMessage(failure)}`);
    }
  }
}

/** Makes a contact of somebody in the device's address book. */
export class ImportSiteContactCommand extends WorkflowCommand {
  private readonly picker: SearchContacts;

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    this.picker = new SearchContacts(this.params, this.context, label);
  }

  protected override getDefaultParameters(): CommandParameters {
    return { ResourceName: '' };
  }

  override getName(): string {
    return 'Add Site Contact Command';
  }

  override exec(recordSet?: unknown): void {
    const { commandExecuted } = this.picker;
    // Whoever is picked belongs to the latest run.
    commandExecuted.clear();
    commandExecuted.addCallback((contactData) => this.start({ contactData }, recordSet));
    this.picker.exec();
  }
}

/** Marks records as deleted. They stay on the data service, which shows them to nobody any more. */
export class DeleteRecordCommand extends AbstractCommand {
  readonly commandExecuted = new QelEvent<CommandOutcome>();

  protected override getDefaultParameters(): CommandParameters {
    return { ConnectionId: 'MX' };
  }

  override getName(): string {
    return 'Delete Record Command';
  }

  override exec(recordSet?: unknown): void {
    const records = recordSet instanceof RecordSet ? recordSet.toArray() : [];
    const name = records[0]?.getResourceName() ?? '';
    const resource = name ? Resource.getResource(name, String(this.params.ConnectionId)) : null;
    if (!resource) {
      this.commandExecuted._notify({ self: this, executed: false });
      return;
    }
    const markAll = () => {
      for (const record of records) {
        const former = record.clone();
        // What undo brings back.
        former.val('_STATUS', former.val('_STATUS') || 'Active');
        // Whoever still shows the record may save it: the data service may refuse this.
        const deleted = record.clone();
        deleted.val('_STATUS', 'Deleted');
        resource.updateRecord(deleted, former);
      }
    };
    changeAndClose(records, markAll, (failure) => {
      if (failure === undefined) {
        debug('Success delete record');
        showToast('“Undo” in the menu brings it back.', { header: 'Deleted', isDone: true });
      } else {
        error(`Cannot transact deleted record: ${errorMessage(failure)}`);
        showToast(errorMessage(failure), { header: 'This is not deleted' });
      }
      this.commandExecuted._notify({ self: this, executed: failure === undefined });
    });
  }
}
