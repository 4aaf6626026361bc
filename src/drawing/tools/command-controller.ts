import type { BaseCommand } from './base-command.ts';

/** A tool, or the class of one; a class has neither state nor `cancel`. */
type CommandEntry = BaseCommand | (new (...args: any[]) => BaseCommand);

/**
 * Keeps at most one tool of a group active: before one starts, every tool of its group is cancelled. A cancel may
 * answer later; the start waits for all of them, and a tool that stays active keeps the others from starting.
 */
export const CommandController = {
  /** Entries by group, in the order in which the groups were made. */
  commands: Object.create(null) as Record<string, CommandEntry[]>,

  addCommand(group: string, command: CommandEntry): boolean {
    if (group in Object.prototype) return false;
    this.commands[group] ??= [];
    this.commands[group].push(command);
    const template = typeof command === 'function' ? command.prototype : command;
    template.activating?.addCallback(startWhenFree);
    return true;
  },

  addCommands(group: string, commands: CommandEntry[]): boolean {
    if (group in Object.prototype) return false;
    this.commands[group] ??= [];
    for (const command of commands) this.addCommand(group, command);
    return true;
  },

  getActiveCommand(group: string): BaseCommand | null {
    const entries = this.commands[group] ?? [];
    return (entries.find((entry) => 'isActive' in entry && entry.isActive()) as BaseCommand) ?? null;
  },
};

/** The last start asked for in each group. When several wait for the same cancel, only this one takes place. */
const lastStarts = new WeakMap<CommandEntry[], symbol>();

function startWhenFree({ sender, params }: { sender: BaseCommand; params: unknown[] }): void {
  const group = Object.values(CommandController.commands).find(
    (entries) => entries.includes(sender) || entries.includes(sender.constructor as any),
  );
  if (!group) return;
  const start = Symbol();
  lastStarts.set(group, start);
  const entries = [...group];
  let answered = 0;
  const count = () => {
    answered += 1;
    if (answered === entries.length && lastStarts.get(group) === start) sender.activate(params);
  };
  for (const entry of entries) {
    if (!('cancel' in entry)) count();
    else {
      entry.cancel(() => {
        if (!entry.isActive()) count();
      });
    }
  }
}
