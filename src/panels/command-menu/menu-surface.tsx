import { render } from 'preact';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { createCommandMenu, type Menu } from './actions.ts';
import { CommandMenuContainer, MENU_BRANCH } from './container.tsx';

interface MenuSurfaceParameters {
  id?: string;
  atKeyField?: string;
  recordSet?: RecordSet;
  containerId?: string;
  /** The element that the menu is drawn in, or its id. */
  parentDiv?: Element | null;
  parentDivId?: string | null;
}

/** Draws a menu of what can be started into an element. It goes with its menu, when that is closed or replaced. */
export class CommandMenuSurface {
  readonly id: string;
  readonly atKeyField: string;
  readonly recordSet: RecordSet | undefined;
  readonly containerId: string | undefined;
  readonly parentDiv: Element | null;
  readonly parentDivId: string | null;
  private endWatching: (() => void) | null = null;

  constructor(params: MenuSurfaceParameters = {}) {
    this.id = params.id ?? 'Default_Command_Menu';
    this.atKeyField = params.atKeyField ?? 'AT_KEY';
    this.recordSet = params.recordSet;
    this.containerId = params.containerId;
    this.parentDiv = params.parentDiv ?? null;
    this.parentDivId = params.parentDivId ?? null;
  }

  /** Calls back later, when the menu has been drawn. */
  render(menu: Menu, callback?: () => void): void {
    const { id, atKeyField, recordSet, containerId } = this;
    const payload = { menu, id, recordSet, containerId, atKeyField };
    dispatch(createCommandMenu({ payload }));
    const place = this.parentDiv ?? document.getElementById(this.parentDivId ?? '');
    if (place && StoreManager.get(MENU_BRANCH)) {
      render(<CommandMenuContainer />, place);
      this.endWatching?.();
      this.endWatching = StoreManager.subscribe(`${MENU_BRANCH}.id`, (shown) => {
        if (shown === id) return;
        this.endWatching?.();
        render(null, place);
      });
    }
    if (callback) setTimeout(callback);
  }
}
