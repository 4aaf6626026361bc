import '../../platform/look/cards.css';
import './panel.css';

interface TitleBarProps {
  panelId: string;
  title?: string;
  className?: string;
  onClose(): void;
}

/** What the panel is at the left, the way out at the right. */
export function TitleBar({ panelId, title, className = '', onClose }: TitleBarProps) {
  return (
    <header class={`title-block ${className}`.trim()}>
      {title ? <h2 class="block-left">{title}</h2> : null}
      <div class="block-right">
        <button
          type="button"
          id={`close_button_${panelId}`}
          class="icon-button"
          aria-label="Close"
          onClick={onClose}
        >
          <i class="fa fa-times" aria-hidden="true" />
        </button>
      </div>
    </header>
  );
}

/** Presses the cross of a panel, where that can be seen. */
export function pressCross({ id }: HTMLElement): void {
  const cross = document.getElementById(`close_button_${id}`);
  if (cross?.checkVisibility()) cross.click();
}

export function closeOnEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.defaultPrevented) return;
  // The browser would use the same press to close the question that the cross may ask.
  event.preventDefault();
  pressCross(event.currentTarget as HTMLElement);
}

/** Shows that something is on its way. The sheet takes it away as soon as there is something to see. */
export function LoadingWheel() {
  return (
    <section class="panel-loading">
      <i class="fa fa-map fa-5x" aria-hidden="true" />
      <h3>Loading...</h3>
      <div class="spinner" />
    </section>
  );
}
