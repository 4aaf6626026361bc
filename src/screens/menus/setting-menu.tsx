/*
 * Draws the settings menu: the state of the data, the loaded sections and the account that is
 * logged in. A click goes from `Section` through `run` to `runItem`. Around it, `isAnswerDue`
 * decides whether a notice closes the menu: `run` sets it, the next notice uses it up, and opening
 * the menu clears it.
 */
import '../../platform/look/cards.css';
import './setting-menu.css';
import { useEffect, useRef } from 'preact/hooks';
import { Connections, REMOTE_CONNECTION_ID } from '../../foundation/registries/connections.ts';
import { connected } from '../../foundation/store/connected.tsx';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { followToasts } from '../../platform/widgets/toast.ts';
import { toggleSlideMenu } from '../../state/branches/main-container.ts';
import type { MenuItem, MenuSection } from '../../state/branches/menu.ts';
import { DataStatus } from '../unsaved-edits/data-status.tsx';
import { Icon, idOf, type MenuProps, runItem, sectionsOf } from './menu-item.tsx';

interface SectionProps {
  name: string;
  section: MenuSection;
  run(item: MenuItem, event: MouseEvent): void;
}

function Section({ name, section, run }: SectionProps) {
  // A section is a list of items that carries its own heading as properties. Icons are named
  // without their prefix here: "map" becomes "fa-map".
  const { Label, Icon: icon, Description } = section;
  return (
    <section class="menu-section">
      <h3>
        {Label || name}
        <Icon name={icon && `fa-${icon}`} />
      </h3>
      {Description && <p>{Description}</p>}
      <ul>
        {section.map((item) => (
          <li key={idOf(item)}>
            <button type="button" id={idOf(item)} class="menu-item" onClick={(event) => run(item, event)}>
              {item.Label}
              <Icon name={`fa-${item.Icon || 'chevron-right'}`} />
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

const toggle = () => dispatch(toggleSlideMenu());

/** The menu that slides in from the left. */
function Settings({ menuType = 'Settings', ...menus }: MenuProps) {
  const sections = sectionsOf(menus, menuType);
  // The answer to what was chosen may be no more than a notice, which the menu would cover.
  const isAnswerDue = useRef(false);
  // What its items need is asked for while the user still reads them.
  useEffect(() => {
    // Holds on to the sections of the drawing in which it was made. The effect therefore depends
    // on the loaded menu and subscribes anew when that is replaced; `sections` itself is another
    // array at each drawing.
    const prepare = (isShown: boolean | null) => {
      if (!isShown) return;
      // What was chosen last time may have been answered without one.
      isAnswerDue.current = false;
      for (const item of sections.flatMap(([, section]) => section)) item.prepare?.();
    };
    return StoreManager.subscribe('QEL.OVV.MainContainer.menuIsShown', prepare) ?? undefined;
  }, [menus[menuType]]);
  // Once is enough, as the handler reads only the ref and the store, never a value of one drawing.
  useEffect(
    () =>
      followToasts(() => {
        // `toggle` works both ways, so without the look at the store a notice would open a menu
        // that is closed already.
        if (isAnswerDue.current && StoreManager.get('QEL.OVV.MainContainer.menuIsShown')) toggle();
        isAnswerDue.current = false;
      }),
    [],
  );
  const run = (item: MenuItem, event: MouseEvent) => {
    // Set before the command runs, since a command may show its notice before it returns.
    isAnswerDue.current = true;
    runItem(menuType, item, event);
  };
  // Stands below the hooks, which have to be called in the same order at each drawing, with or
  // without a loaded menu.
  if (sections.length === 0) return null;
  // With the account "Wrenford" and the login "ida" this gives "Wrenford/ida".
  const user = resolveFolderAliases('$(ACCOUNT_NAME)/$(LOGIN_NAME)', Connections[REMOTE_CONNECTION_ID]);
  return (
    <div class="setting-menu">
      <header class="title-block">
        <h2 class="block-left">Menu</h2>
        <div class="block-right">
          <button type="button" class="icon-button" aria-label="Close" onClick={() => toggle()}>
            <Icon name="fa-times" />
          </button>
        </div>
      </header>
      <DataStatus />
      {sections.map(([name, section]) => (
        <Section key={name} name={name} section={section} run={run} />
      ))}
      <section class="menu-section">
        <h3>Configuration</h3>
        <p>{`Logged in as  ${user}`}</p>
      </section>
    </div>
  );
}

export const SettingMenu = connected<{ menuType?: string }>(Settings, 'QEL.OVV.VantuMenu');
