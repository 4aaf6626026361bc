import type { Geometry } from '../../geometry/types.ts';
import type { Record } from '../../records/record.ts';
import { contextmenu, type MenuItem, type MenuItemElement, type MenuRoot } from './context-menu.ts';
import type { Handle } from './handles.ts';

/** A command on one handle of a shape, which is also its item in the menu. */
export class AppCommand implements MenuItem {
  readonly alias: string;
  /** It takes something away. */
  isDangerous = false;

  /** @param handleType the `TYPE` of the handles that have it */
  constructor(
    name: string,
    readonly text: string,
    readonly icon: string,
    readonly handleType: string,
    private readonly executeFunc: (record: Record) => void,
    private readonly canExecuteFunc?: (handle: Handle, geometry: Geometry) => boolean,
  ) {
    this.alias = name;
  }

  execute(record: Record): void {
    this.executeFunc(record);
  }

  canExecute(handle: Handle, geometry: Geometry): boolean {
    return typeof this.canExecuteFunc === 'function' ? this.canExecuteFunc(handle, geometry) : true;
  }

  getClone(): AppCommand {
    const { alias, text, icon, handleType, executeFunc, canExecuteFunc } = this;
    const copy = new AppCommand(alias, text, icon, handleType, executeFunc, canExecuteFunc);
    copy.isDangerous = this.isDangerous;
    return copy;
  }

  /** The menu calls it on the chosen item. */
  action(this: MenuItemElement): void {
    (this.data as AppCommand).execute((this.panel as MenuRoot).record);
  }
}

export class CommandList {
  readonly commands: AppCommand[];

  constructor(
    readonly name: string,
    commands?: AppCommand[],
  ) {
    this.commands = Array.isArray(commands) ? commands : [];
  }
}

interface HandleAccess {
  /** What shows the handle on the page, if anything does. */
  elementOf(record: Record): HTMLElement | null;
  canExecute(command: AppCommand, record: Record): boolean;
  /** The menu opens: the finger drags nothing any more. */
  letGo(record: Record): void;
}

/** Gives every handle the menu of its kind, where there are commands for it. */
export function showHandleMenus(
  list: CommandList | null,
  records: readonly Record[],
  { elementOf, canExecute, letGo }: HandleAccess,
): void {
  if (!list?.commands) return;
  const types = new Set(list.commands.map(({ handleType }) => handleType));
  for (const type of types) {
    const commands = list.commands.filter(({ handleType }) => handleType === type);
    const handles = new Map<HTMLElement, Record>();
    for (const record of records) {
      const element = record.val('TYPE') === type ? elementOf(record) : null;
      if (element) handles.set(element, record);
    }
    if (handles.size === 0) continue;
    const alias = `${type}Menu`;
    contextmenu([...handles.keys()], {
      alias,
      width: 'auto',
      items: commands.map((command) => command.getClone()),
      onContextMenu() {
        const record = handles.get(this)!;
        const root = document.getElementById(alias) as MenuRoot;
        root.record = record;
        const disabled = commands.filter((command) => !canExecute(command, record));
        const items = disabled.map((command) => command.alias);
        root.applyrule({ name: items.join(','), disable: true, items });
        if (disabled.length === commands.length) return false;
        letGo(record);
        return true;
      },
    });
  }
}

/** A touch of the map closes them. */
export function hideMenus(): void {
  document.dispatchEvent(new MouseEvent('mousedown'));
}
