import { QelEvent } from '../../../foundation/events/event.ts';
import { dispatch } from '../../../foundation/store/store-manager.ts';
import { getGuid } from '../../../foundation/util/basics.ts';
import { debug } from '../../../foundation/util/log.ts';
import type { SurfaceContainer, SurfaceContainerParameters } from '../../../surfaces/container.ts';
import { freeId, isKept, park, withDefaults } from '../../parking.ts';
import { openDetailsPage, pushDetailsPage, removeAllDetailsPage, setDetailsPage } from './actions.ts';
import { DETAILS_BRANCH, type DetailsPage } from './reducer.ts';

const DEFAULTS = { id: 'detailsSurface', name: '', title: 'Details' };

/**
 * Shows an element as a page with details. Pages replace each other or, where the global `ISSMALL` is set, lie on each
 * other, and the user goes back from one to the next.
 */
export class DetailSurface implements SurfaceContainer {
  readonly params: typeof DEFAULTS & Record<string, any>;
  readonly onDisposeListener = new QelEvent<void>();
  private page: DetailsPage;
  private holder: Element | undefined;

  constructor(params?: SurfaceContainerParameters) {
    debug('Detail: constructor');
    debug('Summary: Constructing "details" surface container.');
    this.params = withDefaults(DEFAULTS, params);
    const { id, name, title } = this.params;
    this.page = { id, name, title, self: this };
  }

  render(contents: HTMLElement, callback?: () => void): void {
    debug('Detail: render');
    isKept(DETAILS_BRANCH);
    this.holder?.remove();
    this.holder = park(contents, freeId('detailsTempContainer'));
    this.page = { ...this.page, domId: this.holder.id, pageKey: getGuid() };
    if ((globalThis as { ISSMALL?: boolean }).ISSMALL) dispatch(pushDetailsPage(this.page));
    else {
      dispatch(removeAllDetailsPage());
      dispatch(setDetailsPage(this.page));
    }
    callback?.();
  }

  show(callback?: () => void): void {
    debug('Detail: show');
    dispatch(openDetailsPage(this.params.id));
    callback?.();
  }

  /** A page stays until the user goes back, or until the next one replaces it. */
  hide(callback?: () => void): void {
    debug('Detail: hide');
    callback?.();
  }

  /** The page's contents are no longer looked after; the page itself stays as `hide` leaves it. */
  remove(callback?: () => void): void {
    debug('Detail: remove');
    this.holder?.remove();
    this.onDisposeListener._notify();
    callback?.();
  }
}
