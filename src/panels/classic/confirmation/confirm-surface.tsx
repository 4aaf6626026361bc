import { render } from 'preact';
import { dispatch, StoreManager } from '../../../foundation/store/store-manager.ts';
import { getGuid } from '../../../foundation/util/basics.ts';
import { callSafely } from '../../../foundation/util/call-safely.ts';
import { debug } from '../../../foundation/util/log.ts';
import { Dialog } from '../../../platform/widgets/dialog.ts';
import type { SurfaceContainer, SurfaceContainerParameters } from '../../../surfaces/container.ts';
import { isKept, withDefaults } from '../../parking.ts';
import type { OnClose } from '../../state/types.ts';
import { confirmAddButton, confirmClear, confirmClose, confirmOpen, confirmSetup } from './actions.ts';
import { CONFIRM_BRANCH, ConfirmContainer } from './confirm-view.tsx';

/** An answer: what its button says and does. Whether the question then goes is up to `onClick`. */
interface ConfirmButton {
  id: string;
  label?: string;
  onClick?: () => void;
}

type ConfirmParameters = Omit<SurfaceContainerParameters, 'buttons' | 'options'> & {
  text?: string;
  buttons?: ConfirmButton[];
  options?: Partial<ConfirmParameters>;
};

const DEFAULTS = {
  id: '',
  title: '',
  text: '',
  onCloseCallback: null as OnClose,
  buttons: [] as ConfirmButton[],
};

/** Whose question the store holds. */
let asking: ConfirmSurface | undefined;

/** Asks the user to choose between a few answers, over everything else. There is one such question at a time. */
export class ConfirmSurface implements SurfaceContainer {
  readonly params: typeof DEFAULTS & Record<string, any>;
  private takeAway: (() => void) | undefined;

  constructor(params?: ConfirmParameters) {
    debug('Confirm: constructor');
    debug('Summary: Constructing "Confirm" surface container.');
    this.params = withDefaults(DEFAULTS, params as SurfaceContainerParameters);
    this.ask();
  }

  /** Puts the question into the store, in place of the last one. The answers to that go with it. */
  private ask(): void {
    if (asking === this) return;
    asking?.hide();
    asking?.takeAway?.();
    asking = this;
    const { id, title, text, onCloseCallback } = this.params;
    dispatch(confirmSetup({ id, title, text, onCloseCallback }));
  }

  /** A question has no contents but its text. */
  render(_contents?: unknown, callback?: () => void): void {
    debug('Confirm: render');
    this.ask();
    this.takeAway?.();
    this.params.buttons.forEach(({ id, label, onClick }, index) => {
      dispatch(confirmAddButton(id, label || `button${index}`, onClick));
    });
    this.open();
    callback?.();
  }

  /** Draws the question into a window, which is there for the eye while the store says so. */
  private open(): void {
    if (!isKept(CONFIRM_BRANCH)) return;
    const dialog = new Dialog({
      id: `tempContainer_confirm_${getGuid()}`,
      role: 'alertdialog',
      isOpen: false,
      staysOnClose: true,
      onClose: ({ isOpen }) => isOpen || this.leave(),
    });
    dialog.element.ariaLabel = this.params.title || this.params.text;
    render(<ConfirmContainer />, dialog.content);
    const endWatching = StoreManager.subscribe(CONFIRM_BRANCH, (state) => {
      if (state && !state.isHidden) dialog.open();
      else dialog.close();
    });
    this.takeAway = () => {
      this.takeAway = undefined;
      endWatching?.();
      render(null, dialog.content);
      dialog.remove();
    };
  }

  /** The user has gone back without an answer, by a key of the device. */
  private leave(): void {
    const state = StoreManager.get(CONFIRM_BRANCH);
    if (!this.takeAway || !state || state.isHidden) return;
    dispatch(confirmClose());
    callSafely(this.params.onCloseCallback);
  }

  show(callback?: () => void): void {
    debug('Confirm: show');
    if (asking === this) dispatch(confirmOpen());
    callback?.();
  }

  hide(callback?: () => void): void {
    debug('Confirm: hide');
    if (asking === this) dispatch(confirmClose());
    callback?.();
  }

  remove(callback?: () => void): void {
    debug('Confirm: remove');
    if (asking === this) {
      dispatch(confirmClose());
      dispatch(confirmClear());
      asking = undefined;
    }
    this.takeAway?.();
    callback?.();
  }
}
