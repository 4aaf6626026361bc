import './top-toolbar.css';
import { useEffect } from 'preact/hooks';
import { connected } from '../../foundation/store/connected.tsx';
import { error } from '../../foundation/util/log.ts';
import type { MenuItem } from '../../state/branches/menu.ts';
import { Icon, idOf, type MenuProps, runItem, sectionsOf } from './menu-item.tsx';

interface TopToolbarProps {
  /** "TopToolbar_" and the id of the panel. */
  menuType: string;
  /** Closes the panel. It is called only where the menu brings no buttons: then the bar has a cross of its own. */
  onClose?(): void;
}

const BLOCKS = [
  ['BlockLeft', 'block-left'],
  ['BlockRight', 'block-right'],
] as const;

function ToolbarButton({ menuType, item }: { menuType: string; item: MenuItem }) {
  const { Label, Help, Icon: icon } = item;
  const id = idOf(item);
  useEffect(() => item.prepare?.(), [item]);
  return (
    <button
      type="button"
      id={id}
      class={Label ? 'button' : 'icon-button'}
      aria-label={Label ? undefined : Help || id}
      onClick={(event) => runItem(menuType, item, event)}
    >
      <Icon name={icon} />
      {Label}
    </button>
  );
}

/** The buttons at the top of a side panel or the legend. */
function Toolbar({ menuType, onClose, ...menus }: TopToolbarProps & MenuProps) {
  if (!menus[menuType]) error(`Cannot find menuType: ${menuType}`);
  const sections = Object.fromEntries(sectionsOf(menus, menuType));
  const hasButtons = BLOCKS.some(([name]) => sections[name]?.length > 0);
  if (!hasButtons && !onClose) return null;
  return (
    <div class="card top-toolbar">
      <div class="row">
        {BLOCKS.map(([name, className]) => (
          <div key={name} id={name} class={className}>
            {sections[name]?.map((item) => (
              <ToolbarButton key={idOf(item)} menuType={menuType} item={item} />
            ))}
            {name === 'BlockRight' && !hasButtons && (
              <button type="button" class="icon-button" aria-label="Close" onClick={onClose}>
                <Icon name="fa-times" />
              </button>
            )}
          </div>
        ))}
      </div>
    </div>
  );
}

export const TopToolbar = connected<TopToolbarProps>(Toolbar, 'QEL.OVV.VantuMenu');
