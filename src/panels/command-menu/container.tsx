/*
 * Connects the menu view with the store: its properties come from the menu's branch, and its
 * callbacks dispatch the menu's actions. Choosing and starting are separate steps. A chosen entry
 * is marked in the store, and the view then asks to run it, which happens only while the mark is
 * there. Several copies of the menu can ask for the same entry, so the check and the flag are
 * shared by all of them.
 */
import { createCommand } from '../../commands/base/create-command.ts';
import { connected } from '../../foundation/store/connected.tsx';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { GetProperty } from '../../foundation/util/aliases.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error } from '../../foundation/util/log.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import {
  closeCommandMenu,
  commandMenuBack,
  createCommandMenu,
  runCommandMenuItem,
  selectCommandMenuItem,
  setPath,
} from './actions.ts';
import { type ChosenItem, CommandMenu } from './menu-view.tsx';
import type { CommandMenuState } from './reducer.ts';

export const MENU_BRANCH = 'QEL.GC.CommandMenu';
const STARTER = 'Qel.Cookbook.Quarro.RunActivityType';

const readMenu: () => CommandMenuState | null = StoreManager.reader(MENU_BRANCH);
const readConnectionId = StoreManager.reader('QEL.GC.QuarroConfig.ConnectionId');

/** Whether the entry still waits to be started. Each copy of the menu in the page asks for it. */
function isWaiting(value: string): boolean {
  const { menu, path = [], selectionKey } = readMenu() ?? {};
  // With the path `['Owner']` and the chosen key `Call`, the value found might be `AT3`. Without a
  // menu or a choice the answer is false.
  return selectionKey !== undefined && GetProperty(menu, [...path, selectionKey]) === value;
}

/** Leads the user back to the place that he left last. Tells whether there was one. */
export function goBackInMenu(): boolean {
  const canGoBack = Boolean(readMenu()?.operationManager?.undo.length);
  if (canGoBack) dispatch(commandMenuBack());
  return canGoBack;
}

/**
 * One flag for all copies of the menu. Starting an entry can draw another copy at once, which asks
 * again while the entry is still chosen.
 */
let isStarting = false;

function start({ value, atKeyField, ConnectionId, recordSet }: ChosenItem): void {
  const command = createCommand(STARTER, { atKeyValue: value, atKeyField, ConnectionId });
  if (!command) {
    error(`CommandMenu: "${value}" can't be started, there is no ${STARTER}`);
    showToast('This can’t be started on this device.');
    return;
  }
  showToast('Loading workflow', { duration: 1000 });
  callSafely(() => command.exec(recordSet));
}

/** The menu of what can be started for a record, wherever it shows. */
export const CommandMenuContainer = connected(
  CommandMenu,
  () => {
    const ConnectionId = readConnectionId();
    return { ...readMenu(), ...(ConnectionId && { ConnectionId }) };
  },
  (dispatch) => ({
    createCommandMenu: (params: Parameters<typeof createCommandMenu>[0]) =>
      dispatch(createCommandMenu(params)),
    selectCommandMenuItem: (params: { selected: string }) => dispatch(selectCommandMenuItem(params)),
    closeCommandMenu: (params?: unknown) => dispatch(closeCommandMenu(params)),
    setPath: (path: string[]) => dispatch(setPath(path)),
    runCommandMenuItem(item: ChosenItem) {
      if (!item.value || isStarting || !isWaiting(item.value)) return;
      isStarting = true;
      start(item);
      isStarting = false;
      // Also reached when there is no starter, so that the entry does not go on waiting.
      dispatch(runCommandMenuItem(item));
    },
  }),
);
