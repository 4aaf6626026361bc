/*
 * Gives a wrapped command empty default parameters, a display name that falls back to a fixed text
 * when `Label` is falsy, and a fixed control.
 */
import { CommandWrapper } from '../base/command-wrapper.ts';
import { fixedControl } from '../base/fixed-control.ts';

/** Runs the command that its parameter `ClassName` names. */
export class VantuSurfaceCommand extends CommandWrapper {
  protected override getDefaultParameters() {
    return { ClassName: '', Label: '' };
  }

  override getName(): string {
    return this.params.Label || 'Vantu Surface Command';
  }

  override getDTC() {
    return fixedControl(this, 'Command');
  }
}
