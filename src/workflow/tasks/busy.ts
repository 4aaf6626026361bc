import type { QelEvent } from '../../foundation/events/event.ts';

/** Milliseconds within which a tap seems to be answered at once. */
const QUIET_TIME = 150;

/** Milliseconds after which the user is told why nothing happens. */
const BUSY_TOLD = 4000;

/** Says above the buttons of the panel what the whole step has to say. Gives the function that takes it away. */
function showStepNotice(button: Element, text: string): () => void {
  const notice = document.createElement('p');
  notice.className = 'step-notice';
  notice.setAttribute('role', 'status');
  const words = document.createElement('span');
  words.textContent = text;
  notice.append(words);
  button.closest('.panel-footer')?.prepend(notice);
  return () => notice.remove();
}

/**
 * While the answers are being checked, the button turns, and takes no second tap. Once they are in order, none of the step's
 * buttons does, until the next step takes its place.
 */
export function showBusy(button: HTMLElement, done: QelEvent<{ success: boolean }>): void {
  const icon = button.querySelector('.fa');
  const usual = icon?.className;
  let removeNotice = () => {};
  button.setAttribute('aria-disabled', 'true');
  const turning = setTimeout(() => {
    if (icon) icon.className = 'fa fa-spinner is-turning';
  }, QUIET_TIME);
  const telling = setTimeout(() => {
    if (button.isConnected) removeNotice = showStepNotice(button, 'Still checking. The connection is slow.');
  }, BUSY_TOLD);
  done.addCallback(({ success }) => {
    clearTimeout(telling);
    removeNotice();
    if (success) {
      for (const other of button.closest('.panel-footer')?.querySelectorAll('button') ?? []) {
        other.setAttribute('aria-disabled', 'true');
      }
      return;
    }
    clearTimeout(turning);
    button.removeAttribute('aria-disabled');
    if (icon && usual !== undefined) icon.className = usual;
  });
}
