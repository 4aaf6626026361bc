import { QelEvent } from '../../foundation/events/event.ts';
import { error } from '../../foundation/util/log.ts';
import { tellUser } from '../../platform/shell/dialogs.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import { createCommand } from '../base/create-command.ts';

interface WrapperParameters {
  /** The class of the command to run. */
  ClassName: string;
  Label: string;
  [name: string]: any;
}

/** Runs the command that its parameter `ClassName` names, with its own parameters. */
export class VantuSurfaceCommand extends AbstractCommand<WrapperParameters> {
  /** Never notified: the inner command tells by itself how it ended. */
  readonly commandExecuted = new QelEvent();

  protected override getDefaultParameters(): WrapperParameters {
    return { ClassName: '', Label: '' };
  }

  override getName(): string {
    return this.params.Label || 'Vantu Surface Command';
  }

  override exec(recordSet?: unknown): void {
    const { ClassName } = this.params;
    if (typeof ClassName !== 'string') {
      error('Missing Command Class Name.');
      return;
    }
    const command = createCommand(ClassName, this.params, this.context, this.label);
    if (command) command.exec(recordSet);
    else error('Missing Command Class.');
  }

  override getDTC() {
    return {
      load: () => tellUser('Not support the modification', 'Command'),
      getUserInput: () => this.params,
    };
  }
}
