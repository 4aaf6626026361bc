import { error } from '../../foundation/util/log.ts';
import { emptyTable, type Table, withEntry } from './tables.ts';

const CREATE_MENU = 'CREATE_MENU';
const ADD_MENU_ITEM = 'ADD_MENU_ITEM';
const REMOVE_MENU_ITEM = 'REMOVE_MENU_ITEM';

/** What a section declares about itself. */
interface SectionHeader {
  Id?: string;
  Label?: string;
  Icon?: string;
  Description?: string;
  isSection?: boolean;
}

/** An item of a menu file: a command, or a section with its commands. */
export interface MenuItem extends SectionHeader {
  id?: string;
  /** Name of the section that a command outside any declared section belongs to. */
  List?: string;
  children?: MenuItem[];
  [attribute: string]: any;
}

/** The items of one section, with what its header declared beside them. */
export type MenuSection = MenuItem[] & SectionHeader;

export interface MenuEntry {
  /** By section name, in the order in which the sections came. */
  menus: Table<MenuSection>;
  params?: Record<string, any>;
}

/** By menu type, as "Settings" or "MapController". */
type MenuState = Table<MenuEntry>;

const listOf = (items: MenuItem | MenuItem[]): MenuItem[] => (Array.isArray(items) ? items : [items]);

export const createMenu = (
  menuItems: MenuItem | MenuItem[],
  menuType: string,
  params?: Record<string, any>,
) => ({ type: CREATE_MENU, menuItems: listOf(menuItems), menuType, params }) as const;
export const addMenuItems = (menuItems: MenuItem | MenuItem[], menuType: string) =>
  ({ type: ADD_MENU_ITEM, menuItems: listOf(menuItems), menuType }) as const;
export const removeMenuItems = (menuItem: MenuItem, menuType: string) =>
  ({ type: REMOVE_MENU_ITEM, menuItem, menuType }) as const;

const UNNAMED_SECTION = '';

function headerOf({ Label, Icon, Id, Description, isSection }: SectionHeader): SectionHeader {
  return { Label, Icon, Id, Description, isSection };
}

/** The same section with other items; a section without a header of its own gets none. */
function withItems(section: MenuSection | undefined, items: MenuItem[]): MenuSection {
  return section?.isSection ? Object.assign(items, headerOf(section)) : items;
}

function addToSections(menus: Table<MenuSection>, items: MenuItem[]): Table<MenuSection> {
  let sections = menus;
  for (const item of items) {
    if (!item.isSection) {
      const name = item.List ?? UNNAMED_SECTION;
      const section = sections[name];
      sections = withEntry(sections, name, withItems(section, [...(section ?? []), item]));
    } else if (item.Id) {
      sections = withEntry(sections, item.Id, Object.assign([...(item.children ?? [])], headerOf(item)));
    } else {
      error('Missing Section Key');
    }
  }
  return sections;
}

export function menuReducer(
  state: MenuState = emptyTable(),
  action: ReturnType<typeof createMenu | typeof addMenuItems | typeof removeMenuItems>,
): MenuState {
  switch (action.type) {
    case CREATE_MENU: {
      const { menuItems, menuType, params } = action;
      return withEntry<MenuEntry>(state, menuType, { menus: addToSections(emptyTable(), menuItems), params });
    }
    case ADD_MENU_ITEM: {
      const { menuItems, menuType } = action;
      const entry = state[menuType];
      return withEntry(state, menuType, {
        ...entry,
        menus: addToSections(entry?.menus ?? emptyTable(), menuItems),
      });
    }
    case REMOVE_MENU_ITEM: {
      const { menuItem, menuType } = action;
      const entry = state[menuType];
      const name = menuItem.List ?? UNNAMED_SECTION;
      const section = entry?.menus[name];
      if (!section) return state;
      const items = section.filter(({ id }) => id !== menuItem.id);
      if (items.length === section.length) return state;
      return withEntry(state, menuType, {
        ...entry,
        menus: withEntry(entry.menus, name, withItems(section, items)),
      });
    }
    default:
      return state;
  }
}
