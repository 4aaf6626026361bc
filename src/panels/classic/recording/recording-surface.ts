/*
 * Shows an element in a recording panel by way of the store. Rendering parks the element, creates
 * the panel with the id of the parked holder and then adds the buttons; showing, hiding and
 * removing dispatch by the id of the panel. When the panel leaves the store, by `remove` or by
 * another action, `dispose` takes the holder out of the page and notifies the listeners.
 */
import { QelEvent } from '../../../foundation/events/event.ts';
import { dispatch } from '../../../foundation/store/store-manager.ts';
import { getGuid } from '../../../foundation/util/basics.ts';
import { debug } from '../../../foundation/util/log.ts';
import type {
  SurfaceButton,
  SurfaceContainer,
  SurfaceContainerParameters,
} from '../../../surfaces/container.ts';
import { park, whenGone, withDefaults } from '../../parking.ts';
import {
  addAALPanelCommand,
  closeAALPanel,
  createAALPanel,
  openAALPanel,
  removeAALPanel,
} from './actions.ts';
import { RECORDING_BRANCH } from './recording-view.tsx';
import { type RecordingPanel, STOPPED } from './reducer.ts';

const DEFAULTS = { id: '', name: '', title: '', removeOnClose: true };

/** What a recording along a route is doing. */
export const AALProcessMode = { STOP: 'STOP', RUNNING: 'RUNNING', PAUSE: 'PAUSE' } as const;

/** Shows an element in a panel that follows the recording along a route. */
export class RecordingSurface implements SurfaceContainer {
  params: RecordingPanel;
  readonly onDisposeListener = new QelEvent<void>();
  private holder: Element | undefined;
  private endWatching: (() => void) | undefined;

  constructor(params?: SurfaceContainerParameters) {
    const given: Record<string, any> = withDefaults(DEFAULTS, params);
    // Later spreads win: a given `{ percentage: '40' }` replaces only the '0' of `STOPPED`, and
    // the time stays at '00'.
    const detail = { ...STOPPED, aalState: AALProcessMode.STOP, ...given.detail };
    // Two panels without an id would open, close and go together.
    this.params = { ...given, id: given.id || getGuid(), detail };
  }

  render(contents: HTMLElement, callback?: () => void): void {
    debug('AALPanel: render');
    const { id } = this.params;
    this.holder = park(contents, `TempContainer_${id}`);
    // `domId` has to be in the params before the panel is created, because the store gets the
    // panel from them.
    this.params = { ...this.params, domId: this.holder.id };
    dispatch(createAALPanel(this.params));
    this.disposeWithPanel();
    // The panel must be in the store by now, since the reducer adds a command only to a panel it
    // finds.
    for (const { location, Name, icon, footerTwo, id: buttonId } of this.buttons) {
      const command = { location, name: Name, id: buttonId, icon };
      dispatch(addAALPanelCommand(id, footerTwo ? 'footerTwo' : 'footerOne', command));
    }
    callback?.();
  }

  private get buttons(): SurfaceButton[] {
    return (this.params.buttons as SurfaceButton[] | undefined) ?? [];
  }

  show(callback?: () => void): void {
    debug('AALPanel: show');
    dispatch(openAALPanel(this.params.id));
    callback?.();
  }

  hide(callback?: () => void): void {
    debug('AALPanel: hide');
    dispatch(closeAALPanel(this.params.id));
    callback?.();
  }

  remove(callback?: () => void): void {
    debug('AALPanel: remove');
    dispatch(removeAALPanel(this.params.id));
    this.dispose();
    callback?.();
  }

  /** Whoever takes the panel out of the store: what was shown in it hears of it, and nothing stays in the page. */
  private disposeWithPanel(): void {
    // Rendering again ends the former watch first, so the surface does not gather several of them.
    this.endWatching?.();
    const isThis = ({ id }: RecordingPanel) => id === this.params.id;
    this.endWatching = whenGone(`${RECORDING_BRANCH}.aalPanels`, isThis, () => this.dispose());
  }

  private dispose(): void {
    // Removing can lead here twice, through the watch and directly. The emptied `holder` makes the
    // second call do nothing, so the listeners are not told twice; a surface that was never
    // rendered tells nobody.
    if (!this.holder) return;
    this.holder.remove();
    this.holder = undefined;
    this.onDisposeListener._notify();
  }
}
