import '../icons.ts';
import '../../platform/look/buttons.css';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { toggleSlideMenu } from '../../state/branches/main-container.ts';

/** At a double tap the menu is on its way in already. */
function openMenu(): void {
  if (!StoreManager.get('QEL.OVV.MainContainer.menuIsShown')) dispatch(toggleSlideMenu());
}

/** Opens the settings menu. */
export function MenuButton() {
  return (
    <button type="button" class="icon-button" aria-label="Menu" onClick={openMenu}>
      <i class="fa fa-bars" aria-hidden="true" />
    </button>
  );
}
