/*
 * Lets the user enter one new record of a configured resource in a modal card and tells how that
 * ended. The constructor finds the resource once and gives its name to an inner
 * ShowInSurfaceCommand, which does the showing. On execution the metadata is loaded first, then a
 * record set with one fresh record goes to that inner command. Two callbacks live from just before
 * the card is shown until its surface closes: one remembers the inserted record, the other picks
 * the closing message.
 */
import { prepareSurfaceOnce } from '../../cards/transformer/prepare-surface.ts';
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { countEditsOfPage } from '../../edits/queue/waiting-edits.ts';
import { findNewRecord } from '../../edits/records/new-records.ts';
import { SilentEvent } from '../../foundation/events/event.ts';
import { Qel } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { ShowInSurfaceCommand } from './show-in-surface.ts';

const MOST_OF_SCREEN = 0.8;
/**
 * Rounds down to whole pixels: a length of 1366 gives 1092.8, hence "1092px".
 */
const most = (length: number) => `${Math.floor(length * MOST_OF_SCREEN)}px`;

const SURFACE = 'NewContact';

function findContacts(
  { ConnectionId, ResourceName }: CommandParameters,
  { applicationObjects }: CommandContext,
): Resource | null {
  // A missing or empty ConnectionId falls back to the connection id registered among the
  // application objects.
  const id = ConnectionId || applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
  // An empty ResourceName skips the alias lookup and stays empty, so the result is null rather
  // than a resource without a name.
  const name = ResourceName && resolveFolderAliases(ResourceName, Connections[id], applicationObjects);
  return name ? Resource.getResource(name, id) : null;
}

/** Opens the card on which a new contact is entered. */
export class AddContactCommand extends AbstractCommand {
  /** Never notified: what the card does tells how it ended. */
  readonly commandExecuted = new SilentEvent();
  /**
   * Null when no resource name is configured; exec then refuses before anything is shown.
   */
  private readonly resource: Resource | null;
  private readonly surface: ShowInSurfaceCommand;

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    // Must come first, since the lookup below reads this.params and this.context.
    super(params, context, label);
    this.resource = findContacts(this.params, this.context);
    const ResourceName = this.resource?.resourceName ?? '';
    this.surface = new ShowInSurfaceCommand({ ...this.params, ResourceName }, this.context, label);
  }

  /** The card is on the device before somebody out of reach of a network wants to fill it in. */
  static prepare(_resource: null, params: CommandParameters): void {
    // There is no instance here, so the context comes from the global Qel object instead of
    // this.context.
    const contacts = findContacts(params, Qel.CommandContext);
    // Falls back to the same surface name as the default parameters, so that the card prepared is
    // the one exec shows.
    if (contacts) prepareSurfaceOnce(contacts, params.SurfaceName || SURFACE);
  }

  protected override getDefaultParameters(): CommandParameters {
    return {
      modal: true,
      ConnectionId: 'LOCAL',
      ResourceName: '',
      SurfaceName: SURFACE,
      SurfaceType: 'Modal',
      TargetElementId: `NewContact${getGuid()}`,
      IsLoaded: 'false',
      UsePassedRecord: 'true',
      Options: { width: most(screen.width), height: most(screen.height), title: 'Add New Contact' },
      Label: '',
    };
  }

  override getName(): string {
    return this.params.Label || 'Add New Contact Command';
  }

  override getDTC() {
    return this.surface.getDTC();
  }

  override exec(): void {
    const { resource } = this;
    // The log gets the precise reason, the user only a general message.
    const refuse = (reason: string) => {
      error(`AddContactCommand: ${reason}`);
      showToast('A new contact can’t be entered now.', { header: this.label });
    };
    if (!resource) {
      refuse(`there are no contacts "${this.params.ResourceName}"`);
      return;
    }
    resource.loadResourceMetadata((metadata) => {
      if (!metadata) {
        refuse(`nothing is known of ${resource.getResourceName()}`);
        return;
      }
      // Has to happen before the surface is shown, or an early insert or closing would go
      // unnoticed.
      this.watch(resource);
      const record = resource.getNewRecord();
      const recordSet = new RecordSet(resource.keyFields ?? undefined);
      recordSet.setRecord(record, true);
      this.surface.exec(recordSet);
    });
  }

  /**
   * The card closes with the button that stores the contact, and leaves it to others to say so. Whether the data service
   * takes it turns out later.
   */
  private watch(resource: Resource): void {
    // Edits still waiting in this page mean the contact is not sent yet, so success is claimed
    // only when the count is zero.
    const say = () => {
      if (countEditsOfPage() > 0) {
        showToast('Keep this window open until the contact is sent.', { header: this.label });
      } else {
        showToast('', { header: 'The contact is saved', isDone: true });
      }
    };
    let made: DataRecord | undefined;
    const note = ({ action, records }: { action: string; records: DataRecord[] }) => {
      // Keeps the first record of the latest insert; other actions leave the remembered record
      // alone.
      if (action === 'Insert') [made] = records;
    };
    // Removes both callbacks, itself included, so that the next card doesn't report this one's
    // contact again.
    const end = () => {
      resource.recordChanged.removeCallback(note);
      this.surface.surfaceClosed.removeCallback(end);
      // It may be that the contact could not be stored, and the user has given up.
      if (made && findNewRecord(resource.resourceName, String(made.getKey()), made)) say();
    };
    resource.recordChanged.addCallback(note);
    this.surface.surfaceClosed.addCallback(end);
  }
}
