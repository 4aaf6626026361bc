import '../look/buttons.css';
import './toast.css';

interface ToastOptions {
  header?: string;
  /** Milliseconds; without it long enough to read the text. */
  duration?: number;
  /** Something has ended well: the header gets a tick. */
  isDone?: boolean;
  /** Called when the notice is touched. Its text says what happens then. */
  onTouch?: () => void;
}

const MOST_AT_ONCE = 3;

/** Called with each notice that is shown. */
const listeners = new Set<() => void>();

/** Has the page make room for notices. Gives the way back. */
export function followToasts(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

let list: HTMLElement | undefined;
/** What takes away each notice that is shown, the oldest first. */
let removals: (() => void)[] = [];

function findList(): HTMLElement {
  if (!list) {
    list = document.createElement('div');
    list.className = 'toasts';
    list.popover = 'manual';
    list.setAttribute('role', 'status');
  }
  return list;
}

/**
 * Has the notices lie above everything. An open dialog takes all that is outside of it away from fingers and screen readers, so they
 * lie in the newest. With a dialog that goes, only those in it.
 */
export function raiseToasts(dialog?: Element): void {
  if (!list?.hasChildNodes() || dialog?.contains(list) === false) return;
  const home = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body;
  // The list closes when it moves.
  if (list.parentElement !== home) home.append(list);
  if (!list.matches(':popover-open')) list.showPopover?.();
}

/**
 * Shows a short notice that goes away by itself, or when it is touched. Gives the function that takes it away earlier.
 */
export function showToast(
  text: string,
  { header, duration, isDone, onTouch }: ToastOptions = {},
): () => void {
  const toasts = findList();
  const toast = document.createElement('div');
  toast.className = isDone ? 'toast is-done' : 'toast';
  if (header) {
    const title = document.createElement('strong');
    title.className = 'toast-header';
    title.textContent = header;
    toast.append(title);
  }
  toast.append(text);

  const remove = () => {
    clearTimeout(timer);
    removals = removals.filter((other) => other !== remove);
    toast.remove();
    if (toasts.isConnected && toasts.childElementCount === 0) toasts.hidePopover?.();
  };
  const timer = setTimeout(remove, duration ?? Math.min(10_000, 2500 + 50 * text.length));
  toast.addEventListener('click', () => {
    remove();
    onTouch?.();
  });

  if (removals.length >= MOST_AT_ONCE) removals[0]();
  removals.push(remove);
  toasts.append(toast);
  raiseToasts();
  for (const listener of listeners) listener();
  return remove;
}
