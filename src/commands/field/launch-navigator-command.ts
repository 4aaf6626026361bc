/*
 * Takes the first record of a set, turns its geometry field into latitude and longitude, and hands
 * that to the navigation app. A missing plugin, record or place is only logged, and then
 * `commandExecuted` stays silent.
 */
import { QelEvent } from '../../foundation/events/event.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { canNavigate, navigateTo } from '../../platform/shell/navigation.ts';
import { RecordSet } from '../../records/record-set.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import { fixedControl } from '../base/fixed-control.ts';
import { destinationOf } from './destination.ts';

const NAME = 'Launch Navigator Command';

/** Opens a navigation app with the way from here to the record. */
export class LaunchNavigatorCommand extends AbstractCommand {
  /** Notified as soon as the navigation app was asked for, whatever comes of it. */
  readonly commandExecuted = new QelEvent<void>();

  protected override getDefaultParameters() {
    return { Label: '', geometryField: 'GEOMETRY' };
  }

  override getName(): string {
    return this.params.Label || NAME;
  }

  override getDTC() {
    return fixedControl(this, NAME);
  }

  override exec(recordSet?: unknown): void {
    // An empty set, or anything that is no RecordSet, ends up as undefined here. `destinationOf`
    // accepts that and gives null, so the checks can wait until after it.
    const record = recordSet instanceof RecordSet ? recordSet.getByIndex(0) : undefined;
    const destination = destinationOf(record, this.params.geometryField);
    // Only the first reason that applies is logged: the device comes before the data.
    if (!canNavigate()) error('Missing Plugin: LaunchNavigator plugin.');
    else if (!record) error('Invalid RecordSet');
    else if (!destination) error('Invalid Location');
    else {
      navigateTo(destination).then(
        () => debug(`Launch Navigation App with destnation [${destination}]`),
        (failure) => error(`Cannot launch the Navigation App: ${failure.message}`),
      );
      this.commandExecuted._notify();
    }
  }
}
