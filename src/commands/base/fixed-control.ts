import { tellUser } from '../../platform/shell/dialogs.ts';
import type { AbstractCommand } from './abstract-command.ts';

/** The design-time control of a command that no configuration tool can change. */
export function fixedControl(command: AbstractCommand<any>, header: string) {
  return {
    className: 'Custom',
    html: null,
    load: () => tellUser('Not support the modification', header),
    getUserInput: () => command.params,
  };
}
