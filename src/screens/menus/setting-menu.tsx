import '../../platform/look/cards.css';
import './setting-menu.css';
import { useEffect, useState } from 'preact/hooks';
import { Connections } from '../../foundation/registries/connections.ts';
import { connected } from '../../foundation/store/connected.tsx';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { REMOTE_CONNECTION_ID } from '../../state/application-context.ts';
import type { MenuSection } from '../../state/branches/menu.ts';
import { ToggleMenuCommand } from '../commands/panel-commands.ts';
import { DataStatus } from '../unsaved-edits/data-status.tsx';
import { Icon, idOf, type MenuProps, runItem, sectionsOf } from './menu-item.tsx';

function Section({ menuType, name, section }: { menuType: string; name: string; section: MenuSection }) {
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
            <button type="button" id={idOf(item)} class="menu-item" onClick={() => runItem(menuType, item)}>
              {item.Label}
              <Icon name={`fa-${item.Icon || 'chevron-right'}`} />
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** The menu that slides in from the left. */
function Settings({ menuType = 'Settings', ...menus }: MenuProps) {
  const [toggle] = useState(() => new ToggleMenuCommand());
  const sections = sectionsOf(menus, menuType);
  // What its items need is asked for while the user still reads them.
  useEffect(() => {
    const prepare = (isShown: boolean | null) => {
      if (isShown) for (const item of sections.flatMap(([, section]) => section)) item.prepare?.();
    };
    return StoreManager.subscribe('QEL.OVV.MainContainer.menuIsShown', prepare) ?? undefined;
  }, [menus[menuType]]);
  if (sections.length === 0) return null;
  const user = resolveFolderAliases('$(ACCOUNT_NAME)/$(LOGIN_NAME)', Connections[REMOTE_CONNECTION_ID]);
  return (
    <div class="setting-menu">
      <header class="title-block">
        <h2 class="block-left">Menu</h2>
        <div class="block-right">
          <button type="button" class="icon-button" aria-label="Close" onClick={() => toggle.exec()}>
            <Icon name="fa-times" />
          </button>
        </div>
      </header>
      <DataStatus />
      {sections.map(([name, section]) => (
        <Section key={name} menuType={menuType} name={name} section={section} />
      ))}
      <section class="menu-section">
        <h3>Configuration</h3>
        <p>{`Logged in as  ${user}`}</p>
      </section>
    </div>
  );
}

export const SettingMenu = connected<{ menuType?: string }>(Settings, 'QEL.OVV.VantuMenu');
