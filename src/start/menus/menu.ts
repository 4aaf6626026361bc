import { createCommand } from '../../commands/base/create-command.ts';
import { tellMissingCommand } from '../../commands/toolbar/missing-command.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  appRegistry,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { dispatch } from '../../foundation/store/store-manager.ts';
import { error } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { evaluate } from '../../platform/scripts/script-host.ts';
import { addMenuItems, createMenu, type MenuItem, removeMenuItems } from '../../state/branches/menu.ts';

/** A parameter of a configured command: a value as it stands, or an expression that gives it. */
interface CommandParameter {
  Name: string;
  Value?: unknown;
  Script?: string;
}

/** What runs the command of each item, by the item's id. */
type RunActions = Record<string, () => void>;

interface MenuParameters {
  mapName?: string;
  /** The menu's type. */
  surfaceId?: string;
  buttons?: MenuItem[];
  templateName?: string;
}

/** A configured menu: its items stand in the store, and what they run in the registry under "menuCommands". */
export class VantuMenu {
  private readonly menuType: string;
  private readonly buttons: MenuItem[];
  private readonly applicationObjects: ObjectRegistry = appRegistry()!;
  private readonly connection: IConnection | undefined =
    Connections[this.applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID)];

  constructor({ surfaceId = '', buttons = [] }: MenuParameters) {
    this.menuType = surfaceId;
    this.buttons = buttons;
    if (!Array.isArray(buttons) || buttons.length === 0) return;

    const actions: RunActions = Object.create(null);
    for (const item of buttons.flatMap((button) => button.children ?? button)) {
      const run = this.runActionOf(item);
      if (run) actions[item.Id ?? ''] = run;
    }
    const name = ApplicationObjectNames.MENU_COMMANDS;
    const commands: Record<string, RunActions> =
      this.applicationObjects.getObjectByName(name) ?? Object.create(null);
    commands[this.menuType] = actions;
    this.applicationObjects.addObject(name, commands);
  }

  /** One object serves every tap on the item. An item that names no class stands for the default command of its id. */
  private runActionOf(item: MenuItem): (() => void) | undefined {
    if (!item.Class) return item.callback;
    const command = createCommand(item.Class, this.readParameters(item), Qel.CommandContext, item.Label);
    if (!command) error(`There is no command ${item.Class}.`);
    return command ? () => command.exec() : () => tellMissingCommand(item.Label);
  }

  private readParameters({ Parameter }: MenuItem): Record<string, unknown> {
    const parameters: CommandParameter[] = [Parameter || []].flat();
    return Object.fromEntries(parameters.map((parameter) => [parameter.Name, this.valueOf(parameter)]));
  }

  private valueOf({ Value, Script }: CommandParameter): unknown {
    if (Script) {
      try {
        return evaluate(Script);
      } catch (failure) {
        error(`Error in transforming Menu Params: ${(failure as Error).message}`);
        return Value;
      }
    }
    return typeof Value === 'string'
      ? resolveFolderAliases(Value, this.connection, this.applicationObjects)
      : Value;
  }

  render(renderCallback?: (isDone: true) => void): void {
    dispatch(createMenu(this.buttons, this.menuType));
    renderCallback?.(true);
  }

  /** Adds an item by hand. */
  addCallback(id: string, callback: () => void, listId: string, type: string): void {
    dispatch(addMenuItems({ id, callback, List: listId }, type));
  }

  removeCallback(id: string, listId: string, type: string): void {
    dispatch(removeMenuItems({ id, List: listId }, type));
  }
}
