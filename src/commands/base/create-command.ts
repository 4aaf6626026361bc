import { Qel } from '../../foundation/names/names.ts';
import { error } from '../../foundation/util/log.ts';
import { getClassFromString } from '../../toolkit/command-configuration.ts';
import type { CommandParameters } from './parameters.ts';

/** What every command offers to whoever runs it, also one without the usual base. */
export interface RunnableCommand {
  exec(...given: any[]): void;
  isEnabled?(): boolean;
  [member: string]: any;
}

/**
 * Makes the command that a configuration names by its class; null when no such class is published or making it fails. Only
 * what a `names.ts` publishes can be named.
 */
export function createCommand(
  className: string,
  params: CommandParameters,
  context: unknown = Qel.CommandContext,
  label?: string,
): RunnableCommand | null {
  const Command = getClassFromString(className);
  if (!Command) return null;
  try {
    const command = new Command(params, context, label);
    if (typeof command.exec === 'function') return command;
    error(`createCommand: ${className} is no command.`);
  } catch (failure) {
    error(failure);
  }
  return null;
}
