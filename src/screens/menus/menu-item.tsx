import '../icons.ts';
import { ApplicationObjectNames, appRegistry } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { isSecondHalf } from '../../platform/widgets/double-taps.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { MenuEntry, MenuItem, MenuSection } from '../../state/branches/menu.ts';

/** What a menu view gets from the store: every loaded menu by its type. */
export interface MenuProps {
  menuType?: string;
  [menuType: string]: unknown;
}

/** The sections of a menu with their names, in the order in which they are shown; none while it isn't loaded. */
export function sectionsOf(props: MenuProps, menuType: string): [name: string, section: MenuSection][] {
  const entry = Object.hasOwn(props, menuType) ? (props[menuType] as MenuEntry | undefined) : undefined;
  return Object.entries(entry?.menus ?? {});
}

/** An item is known by its `Id`, or by its `id` when code has added it. */
export const idOf = (item: MenuItem): string => item.Id ?? item.id ?? '';

/** Runs the command that was made for the item when its menu was loaded; once at a double tap, or it would close what it has opened. */
export function runItem(menuType: string, item: MenuItem, click: MouseEvent): void {
  if (isSecondHalf(click)) return;
  const commands = appRegistry()?.getObjectByName(ApplicationObjectNames.MENU_COMMANDS);
  const run = commands?.[menuType]?.[idOf(item)] ?? item.callback;
  if (typeof run !== 'function') return;
  try {
    run();
  } catch (failure) {
    error(failure);
    showToast('This did not work. Please try again.', { header: item.Label || item.Help });
  }
}

/** An icon of the icon font by its class; none without a name. */
export function Icon({ name }: { name: string | null | undefined }) {
  return name ? <i class={`fa ${name}`} aria-hidden="true" /> : null;
}
