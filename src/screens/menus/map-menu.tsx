/*
 * Draws the menu of one type, `MapController` unless another is passed in, as groups of buttons; a
 * click goes through `runItem` to the command of its item.
 */
import './map-menu.css';
import { connected } from '../../foundation/store/connected.tsx';
import { Icon, idOf, type MenuProps, runItem, sectionsOf } from './menu-item.tsx';

/** The buttons over the map, under the thumb: a group for each section of the menu. */
function MapMenu({ menuType = 'MapController', ...menus }: MenuProps) {
  const sections = sectionsOf(menus, menuType);
  // Without sections not even the `nav` is drawn, or it would stand there as an empty landmark
  // named "Map".
  if (sections.length === 0) return null;
  return (
    <nav class="map-buttons" aria-label="Map">
      {sections.map(([name, section]) => (
        <div key={name} id={name} class="map-buttons-group">
          {section.map((item) => (
            <button
              key={idOf(item)}
              type="button"
              id={idOf(item)}
              class="map-button"
              onClick={(event) => runItem(menuType, item, event)}
            >
              <Icon name={item.Icon} />
              {item.Label}
            </button>
          ))}
        </div>
      ))}
    </nav>
  );
}

export const MapController = connected<{ menuType?: string }>(MapMenu, 'QEL.OVV.VantuMenu');
