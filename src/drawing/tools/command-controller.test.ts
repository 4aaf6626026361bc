/*
 * Checks how tools start, stop and give way to one another, alone and as a group in
 * `CommandController`. The `Tool` class writes its starts and stops to the shared `log`, and a
 * slow one stops only when the test calls `letGo`, which makes late answers to a cancel
 * repeatable.
 */
import { beforeEach, expect, test } from 'vitest';
import { BaseCommand } from './base-command.ts';
import { CommandController } from './command-controller.ts';

/** A tool that notes what happens to it, and stops when it is let go. */
class Tool extends BaseCommand {
  letGo: (() => void) | null = null;
  isSlow = false;

  override activate(params?: unknown[]): void {
    this._active = true;
    log.push(`${this.getName()} on ${params}`);
    super.activate(params);
  }

  override deactivate(callback?: (wasActive: boolean) => void): void {
    const stop = () => {
      this._active = false;
      log.push(`${this.getName()} off`);
      super.deactivate(callback);
    };
    if (this.isSlow) this.letGo = stop;
    else stop();
  }
}

let log: string[];
let line: Tool;
let area: Tool;
let label: Tool;

beforeEach(() => {
  log = [];
  CommandController.commands = Object.create(null);
  [line, area, label] = ['line', 'area', 'label'].map((name) => new Tool(name));
});

test('a tool starts, stops when it is executed again, and does nothing while disabled', () => {
  // The tool is in no group here, so nothing listens to `activating` and `execute` starts it
  // directly.
  line.execute('a', 'b');
  line.execute();
  line.disable();
  line.execute();
  line.cancel((wasActive) => log.push(String(wasActive)));
  expect(log).toEqual(['line on a,b', 'line off', 'false']);
});

test('a tool of a group starts once every other one has stopped', () => {
  expect(CommandController.addCommands('drawing', [line, area, label])).toBe(true);
  expect(CommandController.addCommand('toString', line)).toBe(false);
  expect(CommandController.getActiveCommand('drawing')).toBeNull();
  line.isSlow = true;
  line.execute(1);
  // `area` and `label` answer at once, `line` does not: two answers of three, so `area` waits.
  area.execute(2);
  expect(log).toEqual(['line on 1']);
  expect(CommandController.getActiveCommand('drawing')).toBe(line);
  line.letGo!();
  expect(log).toEqual(['line on 1', 'line off', 'area on 2']);
});

test('of several tools that wait for the same one to stop, the last starts', () => {
  CommandController.addCommands('drawing', [line, area, label]);
  line.isSlow = true;
  line.execute();
  area.execute();
  // Executing `label` cancels `line` again and overwrites `letGo`, so the stop that answers `area`
  // is kept first.
  const letGoFirst = line.letGo!;
  label.execute();
  letGoFirst();
  line.letGo!();
  expect([line, area, label].map((tool) => tool.isActive())).toEqual([false, false, true]);
});
