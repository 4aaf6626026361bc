import type { QelEvent } from '../../foundation/events/event.ts';
import { getClassFromString, Qel } from '../../foundation/names/names.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { error } from '../../foundation/util/log.ts';
import { type CommandParameters, isPlainObject } from './parameters.ts';

/** What every command offers to whoever runs it, also one without the usual base. */
export interface RunnableCommand {
  exec(...given: any[]): void;
  /**
   * In place of `exec`, for who shows the records and may go on showing them: stores them, and calls back as soon as they are on the
   * device or can't be stored.
   */
  keep?(recordSet: unknown, callback: (failure?: unknown) => void): void;
  isEnabled?(): boolean;
  /** Tells how it ended, where the command has such an event. */
  commandExecuted?: QelEvent;
  /** Tells that nothing will come of the run, where the command has such an event. */
  cancelled?: QelEvent;
}

/**
 * A stored configuration marks an expression with `eval`, by which the design dialogs know it. A command runs those marked
 * with `script`. The stored one stays as it is.
 */
function withRunnableExpressions(params: CommandParameters): CommandParameters {
  const stored = Object.entries(params ?? {}).filter(
    ([, value]) => isPlainObject(value) && typeof value.eval === 'string',
  );
  if (stored.length === 0) return params;
  return { ...params, ...Object.fromEntries(stored.map(([name, value]) => [name, { script: value.eval }])) };
}

/** The class that a configuration names, behind which a comma and a version may stand. */
export function commandClassOf(className: string | null | undefined): any {
  return getClassFromString(
    String(className ?? '')
      .split(',', 1)[0]
      .trim(),
  );
}

/** What is wrong with a configured command: its class, or what the class says of its parameters. */
export function findCommandSlip(
  className: string | null | undefined,
  params: CommandParameters,
): string | undefined {
  const Command = commandClassOf(className);
  return Command ? Command.findSlip?.(params) : `There is no command class "${className}".`;
}

/** Tells the author of the file in which a command stands. */
export function tellCommandSlip(
  file: string,
  className: string | null | undefined,
  params: CommandParameters = {},
  label?: string | null,
): void {
  const slip = findCommandSlip(className, params);
  if (slip) tellSlip(file, slip, `"${label ?? className}" does nothing.`);
}

/**
 * Makes the command that a configuration names by its class; who has found the class already gives that. Gives null when no
 * such class is published, and when making it fails, which is logged. Only what a `names.ts` publishes can be named.
 */
export function createCommand(
  named: string | (new (...given: any[]) => object) | null | undefined,
  params: CommandParameters,
  context: unknown = Qel.CommandContext,
  label?: string,
): RunnableCommand | null {
  const Command = typeof named === 'function' ? named : commandClassOf(named);
  if (!Command) return null;
  try {
    const command = new Command(withRunnableExpressions(params), context, label);
    if (typeof command.exec === 'function') return command;
    error(`createCommand: ${Command.name} is no command.`);
  } catch (failure) {
    error(failure);
  }
  return null;
}
