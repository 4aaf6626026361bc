/*
 * Draws the modals of a store branch, each in a frame of its own, with a single cover for all of
 * them. A frame puts a `Room`, which handles visibility and focus, around the host's child;
 * `CardFrame` adds a `ModalCard` with title, commands and a watch over what is entered. A cross
 * closes its own modal through `onClose`, while a tap on the cover closes all.
 */
import './modal.css';
import { type ComponentChildren, cloneElement, type VNode } from 'preact';
import { memo } from '../../foundation/store/memo.tsx';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { modalActions } from '../state/actions.ts';
import { MODAL, MODAL_V2 } from '../state/kinds.ts';
import type { OnClose, SurfacePanel } from '../state/types.ts';
import { CommandBar, join, pagesWith } from './command-bar.tsx';
import { askBeforeClosingNewest, useEntries } from './entries.ts';
import { ExternalWrapper } from './external-wrapper.tsx';
import { useFocus } from './focus.ts';
import { closeOnEscape, LoadingWheel, pressCross, TitleBar } from './panel-parts.tsx';
import { keyOf, Panels, type PanelsProps } from './panels.tsx';

/** The command bars of all pages; only those of the current page show. */
export function ModalFooter({ modal }: { modal: SurfacePanel }) {
  // Every page's bars are drawn, so a change of page only switches a class and the buttons keep
  // their elements. A page with both bars gives two sections, which is why the key joins the look
  // and the page's id.
  const bars = [
    ...pagesWith(modal, 'footerOne').map((page) => ({ ...page, look: '' })),
    ...pagesWith(modal, 'footerTwo').map((page) => ({ ...page, look: 'bg-anchor' })),
  ];
  if (bars.length === 0) return null;
  return (
    <footer class="panel-footer">
      {bars.map(({ wfsId, commands, look }) => (
        <section
          key={`${look} ${wfsId}`}
          class={join('card-section', look, wfsId, wfsId !== modal.currentPage && 'hide')}
        >
          <CommandBar commands={commands} />
        </section>
      ))}
    </footer>
  );
}

interface ModalCardProps {
  modal: SurfacePanel;
  children?: ComponentChildren;
  onClose(modal: SurfacePanel): void;
}

/** What shows of a modal: title, way out, contents and commands. */
function ModalCard({ modal, children, onClose }: ModalCardProps) {
  const { id, title, removeOnClose, containerClass } = modal;
  const entries = useEntries(modal);
  // Asks only where closing drops the modal and its entries with it; one that merely hides keeps
  // them.
  const close = () => (removeOnClose ? entries.askFirst(() => onClose(modal)) : onClose(modal));
  // Events of the contents bubble up to the card. Both types are heard, so that a field which
  // fires just one of them still counts as an entry.
  return (
    <div class="card" onInput={entries.note} onChange={entries.note}>
      <TitleBar panelId={id} title={title} onClose={close} />
      <LoadingWheel />
      <div class={join('panel-body', containerClass)}>{children}</div>
      <ModalFooter modal={modal} />
    </div>
  );
}

function closeForGood({ id, removeOnClose }: SurfacePanel): void {
  // Read before the dispatch: the branch has one callback for all its modals, and a modal created
  // in response would overwrite it. It runs last, when the modal has been closed or removed in the
  // store.
  const callback: OnClose = StoreManager.get(`${MODAL.branch}.onCloseCallback`);
  dispatch(removeOnClose ? modalActions.remove(id) : modalActions.close(id));
  if (typeof callback === 'function') callback();
}

/**
 * For a host that draws its modals clear: the whole card with what waits for it. The modal view gives it the fields of
 * the modal's record.
 */
export function ModalContents(modal: Partial<SurfacePanel>) {
  // `ClearFrame` hands its child no `onClose`, so the card closes through the store itself.
  return (
    <ModalCard modal={modal as SurfacePanel} onClose={closeForGood}>
      <ExternalWrapper domId={modal.domId} />
    </ModalCard>
  );
}

interface RoomProps {
  modal: SurfacePanel;
  isSmall?: boolean;
  className?: string;
  children?: ComponentChildren;
}

/** The room that a modal may take: the whole phone, or the middle of a tablet. */
function Room({ modal: { id, title, isHidden }, isSmall, className, children }: RoomProps) {
  // A hidden modal stays in the page with `display: none`, because its contents were moved in once
  // and can't be drawn again. The `tabIndex` of -1 lets `useFocus` put the focus on the room
  // itself when no field inside has it.
  return (
    <div
      ref={useFocus<HTMLDivElement>(isHidden, pressCross, true)}
      id={id}
      tabIndex={-1}
      class={join('reveal-modal small', !isHidden && 'open', className)}
      role="dialog"
      aria-modal="true"
      aria-label={title || undefined}
      aria-hidden={isHidden ? 'true' : 'false'}
      onKeyDown={closeOnEscape}
      style={{
        display: isHidden ? 'none' : 'flex',
        opacity: isHidden ? 0 : 1,
        visibility: isHidden ? 'hidden' : 'visible',
        top: isSmall ? '0px' : '75px',
        bottom: isSmall ? '0vh' : '20vh',
      }}
    >
      {children}
    </div>
  );
}

interface FrameProps {
  modal: SurfacePanel;
  contents?: VNode<any>;
  isSmall?: boolean;
  className?: string;
  onClose(modal: SurfacePanel): void;
  closeModal(id: string): void;
}

/**
 * The child draws everything within the room, so without one there is nothing to show. It gets the
 * fields of the record as props, which override its own of the same name.
 */
const ClearFrame = memo(function ClearFrame(props: FrameProps) {
  const { modal, contents, isSmall, className, closeModal } = props;
  if (!contents) return null;
  return (
    <Room modal={modal} isSmall={isSmall} className={className}>
      {cloneElement(contents, { ...modal, closeModal })}
    </Room>
  );
});

const CardFrame = memo(function CardFrame({ modal, contents, isSmall, onClose, closeModal }: FrameProps) {
  return (
    <Room modal={modal} isSmall={isSmall}>
      <ModalCard modal={modal} onClose={onClose}>
        {contents && cloneElement(contents, { ...modal, closeModal })}
      </ModalCard>
    </Room>
  );
});

/** Only the contents and a cross. */
const BareFrame = memo(function BareFrame({ modal, contents, isSmall, onClose }: FrameProps) {
  // The child is given `domId` alone, enough to fetch the waiting contents; it gets neither the
  // other fields nor `closeModal`.
  return (
    <Room modal={modal} isSmall={isSmall}>
      <div class="card">
        <div class="panel-body">{contents && cloneElement(contents, { domId: modal.domId })}</div>
        <button
          type="button"
          id={`close_button_${modal.id}`}
          class="icon-button close-reveal-modal"
          aria-label="Close"
          onClick={() => onClose(modal)}
        >
          <i class="fa fa-times" aria-hidden="true" />
        </button>
      </div>
    </Room>
  );
});

interface ModalsProps extends PanelsProps {
  /** Whether the host's child draws the whole modal. */
  clear?: boolean;
  /** Classes of each modal that is drawn clear. */
  additionalClassNames?: string;
  /**
   * One value for all modals of the host, as they share the cover.
   */
  preventOutsideClose?: boolean;
}

abstract class Modals extends Panels<ModalsProps> {
  /**
   * All frames take the same props, so `render` can swap one for another.
   */
  protected abstract readonly Frame: typeof CardFrame;

  /**
   * An arrow function, so that `this` holds when it is passed on as a click handler. The callback
   * is the one in the props at the tap, even if they change before the closing goes on.
   */
  private readonly closeAll = (): void => {
    const { preventOutsideClose, onCloseCallback } = this.props;
    if (preventOutsideClose) return;
    askBeforeClosingNewest(() => {
      // The name is put together from the kind, such as `closeAllModalV2`, so the props must
      // contain a function of exactly that name.
      this.props[`closeAll${this.kind.name}`]();
      if (typeof onCloseCallback === 'function') onCloseCallback();
    });
  };

  render() {
    const { children, isOpen, isSmall, clear, additionalClassNames } = this.props;
    // `clear` takes precedence over the frame of the class, for both kinds.
    const Frame = clear ? ClearFrame : this.Frame;
    // The branch may count as open without a modal. A cover alone would only lock the page.
    const isCovered = isOpen === true && this.panels.some((modal) => !modal.isHidden);
    // Hidden modals are drawn too, which keeps their contents alive. `className` is passed to each
    // frame, but only `ClearFrame` uses it.
    return [
      this.panels.map((modal, index) => (
        <Frame
          key={keyOf(modal, index)}
          modal={modal}
          contents={children}
          isSmall={isSmall}
          className={additionalClassNames}
          onClose={this.close}
          closeModal={this.props[`close${this.kind.name}`]}
        />
      )),
      <button
        key="cover"
        type="button"
        class={join('modal-cover', !isCovered && 'hide')}
        tabIndex={-1}
        aria-label="Close"
        // The focus stays in the modal, from where it finds its way back.
        onMouseDown={(event) => event.preventDefault()}
        onClick={this.closeAll}
      />,
    ];
  }
}

export class Modal extends Modals {
  protected readonly kind = MODAL;
  protected readonly Frame = CardFrame;
}

/**
 * Differs from `Modal` in the bare frame and in the kind, from which the names of its closing
 * props follow.
 */
export class ModalV2 extends Modals {
  protected readonly kind = MODAL_V2;
  protected readonly Frame = BareFrame;
}
