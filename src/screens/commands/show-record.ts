/** Commands that put a record into the detail panel, and on the map with it. */
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import { SilentEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { dispatch } from '../../foundation/store/store-manager.ts';
import { error } from '../../foundation/util/log.ts';
import { hiliteFeature } from '../../map/selection/highlight.ts';
import { RecordSet } from '../../records/record-set.ts';
import * as detailPanel from '../../state/branches/detail-panel.ts';
import * as sidePanel from '../../state/branches/side-panel.ts';

/**
 * Narrows to a set with at least one record, so that both commands may pass it on and read index 0
 * without a null check. Null, undefined and any other kind of value fail the instanceof test.
 */
const holdsRecord = (given: unknown): given is RecordSet =>
  given instanceof RecordSet && given.getCount() > 0;

export class PropertyDetailCommand extends AbstractCommand<{ Title?: string; ConnectionId?: string }> {
  readonly commandExecuted = new SilentEvent();

  protected override getDefaultParameters() {
    return {};
  }

  override getName(): string {
    return 'Property Detail Command';
  }

  /**
   * A missing or empty set ends the command silently, before anything is dispatched, so a panel
   * that is open stays as it is.
   */
  override exec(recordSet?: unknown): void {
    if (!holdsRecord(recordSet)) return;
    const { Title, ConnectionId } = this.params;
    // A Title that is empty or not a string gives way to the fixed one.
    const title = (typeof Title === 'string' && Title) || 'Property Details';
    // The close comes first: in the reverse order it would undo the show.
    dispatch(detailPanel.close());
    dispatch(detailPanel.show(recordSet, ConnectionId, { title }));
    hiliteFeature(recordSet, true);
  }
}

export class ShowOnMapCommand extends AbstractCommand<{ ConnectionId?: string }> {
  readonly commandExecuted = new SilentEvent();

  protected override getDefaultParameters() {
    return {};
  }

  override getName(): string {
    return 'ShowOnMap Command';
  }

  /**
   * Unlike the command above, this one logs an error for an unusable set, and it closes the side
   * panels too.
   */
  override exec(recordSet?: unknown): void {
    if (!holdsRecord(recordSet)) {
      error('Invalid Site Record');
      return;
    }
    dispatch(detailPanel.close());
    dispatch(sidePanel.closeAll());
    hiliteFeature(recordSet, true);
    // A search hit is all that there is of it.
    const { GENERIC_LOCATE_RESOURCE_NAME = '' } = ApplicationObjectNames;
    // The first record alone decides for the whole set; holdsRecord has made sure that it exists.
    const isLoaded = recordSet.getByIndex(0)!.getResourceName() === GENERIC_LOCATE_RESOURCE_NAME;
    dispatch(detailPanel.show(recordSet, this.params.ConnectionId, { isLoaded }));
  }
}
