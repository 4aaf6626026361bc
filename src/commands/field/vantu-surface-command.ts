import { tellUser } from '../../platform/shell/dialogs.ts';
import { CommandWrapper } from '../base/command-wrapper.ts';

/** Runs the command that its parameter `ClassName` names. */
export class VantuSurfaceCommand extends CommandWrapper {
  protected override getDefaultParameters() {
    return { ClassName: '', Label: '' };
  }

  override getName(): string {
    return this.params.Label || 'Vantu Surface Command';
  }

  override getDTC() {
    return {
      load: () => tellUser('Not support the modification', 'Command'),
      getUserInput: () => this.params,
    };
  }
}
