import '../icons.ts';
import '../../platform/look/buttons.css';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { toggleSlideMenu } from '../../state/branches/main-container.ts';

/** Opens the settings menu. */
export function MenuButton() {
  return (
    <button
      type="button"
      class="icon-button"
      aria-label="Menu"
      onClick={() => StoreManager.getStore().dispatch(toggleSlideMenu())}
    >
      <i class="fa fa-bars" aria-hidden="true" />
    </button>
  );
}
