import { SilentEvent } from '../../foundation/events/event.ts';
import { getClassFromString } from '../../foundation/names/names.ts';
import { error } from '../../foundation/util/log.ts';
import { tellMissingCommand } from '../toolbar/missing-command.ts';
import { AbstractCommand } from './abstract-command.ts';
import { createCommand, findCommandSlip } from './create-command.ts';

interface WrapperParameters {
  /** The class of the command to run. */
  ClassName?: string;
  [name: string]: any;
}

/**
 * Runs the command that the parameter `ClassName` names, with the wrapper's own parameters. Work that the command goes on with is
 * not waited for.
 */
export abstract class CommandWrapper extends AbstractCommand<WrapperParameters> {
  static prepare(resource: unknown, params: WrapperParameters): void {
    getClassFromString(String(params.ClassName ?? ''))?.prepare?.(resource, params);
  }

  static findSlip(params: WrapperParameters): string | undefined {
    return typeof params.ClassName === 'string' ? findCommandSlip(params.ClassName, params) : undefined;
  }

  /** Never notified: the inner command tells by itself how it ended. */
  readonly commandExecuted = new SilentEvent();

  /** What is to happen on the screen once the command has begun. */
  protected finish(): void {}

  override exec(recordSet?: unknown): void {
    const { ClassName } = this.params;
    if (typeof ClassName !== 'string') {
      error('Missing Command Class Name.');
      return;
    }
    const command = createCommand(ClassName, this.params, this.context, this.label);
    if (!command) {
      error('Missing Command Class.');
      tellMissingCommand(this.label);
      return;
    }
    command.exec(recordSet);
    this.finish();
  }
}
