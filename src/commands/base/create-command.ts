import type { QelEvent } from '../../foundation/events/event.ts';
import { getClassFromString, Qel } from '../../foundation/names/names.ts';
import { error } from '../../foundation/util/log.ts';
import { type CommandParameters, isPlainObject } from './parameters.ts';

/** What every command offers to whoever runs it, also one without the usual base. */
export interface RunnableCommand {
  exec(...given: any[]): void;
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
function commandClassOf(className: string | null | undefined): any {
  return getClassFromString(
    String(className ?? '')
      .split(',', 1)[0]
      .trim(),
  );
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
