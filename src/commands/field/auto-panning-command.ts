/*
 * Switches the shared autoPanning on and does nothing else; the command keeps no state of its own
 * and never switches it off.
 */
import { SilentEvent } from '../../foundation/events/event.ts';
import { autoPanning } from '../../map/facade/device-position.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import { fixedControl } from '../base/fixed-control.ts';

const NAME = 'Auto Panning Command';

/** Lets the map follow the device again, until the user moves it. */
export class AutoPanningCommand extends AbstractCommand {
  readonly commandExecuted = new SilentEvent();

  protected override getDefaultParameters() {
    return { Label: '' };
  }

  override getName(): string {
    // The default label is empty and therefore falls through to the fixed name.
    return this.params.Label || NAME;
  }

  override getDTC() {
    return fixedControl(this, NAME);
  }

  override exec(): void {
    autoPanning.activate();
  }
}
