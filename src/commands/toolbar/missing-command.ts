import { error } from '../../foundation/util/log.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { CommandClass } from './buttons.ts';

/** For a tap on what can't be made into a command. */
export function tellMissingCommand(label?: string | null): void {
  showToast(`${label || 'This'} is not available in this version of the app.`);
}

/** Stands in for a class that a menu file names and the app doesn't have. */
export function missingCommand(className: string): CommandClass {
  return class MissingCommand {
    constructor(
      _parameters: object,
      _context: unknown,
      private readonly label?: string,
    ) {}

    exec(): void {
      error(`There is no command ${className}.`);
      tellMissingCommand(this.label);
    }
  };
}
