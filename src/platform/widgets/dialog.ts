import '../look/buttons.css';
import './dialog.css';
import { takeBackButton } from '../shell/back-button.ts';
import { rememberOpener } from './focus-return.ts';
import { raiseToasts } from './toast.ts';

export interface DialogButton {
  label: string;
  /** Element id of the button. */
  id?: string;
  /** The one most people will press. */
  isMain?: boolean;
  /** It destroys something. */
  isDanger?: boolean;
  /** Gets the focus; the main one unless told otherwise. */
  hasFocus?: boolean;
  /** Without it the button closes the dialog. */
  onPress?(dialog: Dialog): void;
}

/** Lengths are numbers of pixels or CSS lengths. */
type Length = number | string;

interface DialogOptions {
  title?: string;
  /** A text is shown as it is; an element is moved into the dialog. */
  content?: string | Node;
  buttons?: DialogButton[];
  /** Whether the rest of the page is out of reach while the dialog is open; true unless told otherwise. */
  isModal?: boolean;
  /** Whether it shows at once; true unless told otherwise. */
  isOpen?: boolean;
  /** Whether the closed dialog stays in the page, to be opened again; false unless told otherwise. */
  staysOnClose?: boolean;
  /** Element id of the dialog. */
  id?: string;
  className?: string;
  role?: 'dialog' | 'alertdialog';
  width?: Length;
  height?: Length;
  minWidth?: Length;
  minHeight?: Length;
  maxWidth?: Length;
  maxHeight?: Length;
  /** Distances from the edges of the page, in place of the usual place. */
  position?: { top?: Length; right?: Length; bottom?: Length; left?: Length };
  onOpen?(dialog: Dialog): void;
  /** Once for each closing, by whatever means. */
  onClose?(dialog: Dialog): void;
}

const SIZES = ['width', 'height', 'minWidth', 'minHeight', 'maxWidth', 'maxHeight'] as const;

const css = (length: Length | undefined): string =>
  typeof length === 'number' ? `${length}px` : (length ?? '');

function make<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  className: string,
): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  element.className = className;
  return element;
}

let dialogs = 0;

/** A window over the page with a title, content and buttons. On a phone it lies at the bottom, under the thumb. */
export class Dialog {
  readonly element = make('dialog', 'dialog');
  readonly #head = make('header', 'dialog-head');
  readonly #title = make('h2', 'dialog-title');
  readonly #body = make('div', 'dialog-body');
  readonly #buttons = make('footer', 'dialog-buttons');
  readonly #options: DialogOptions;
  #leaveBackButton: (() => void) | undefined;
  #returnFocus: (() => void) | undefined;

  constructor(options: DialogOptions = {}) {
    this.#options = options;
    const { element } = this;
    if (options.id) element.id = options.id;
    if (options.className) element.classList.add(...options.className.split(/\s+/).filter(Boolean));
    element.setAttribute('role', options.role ?? 'dialog');
    // Takes the focus itself when no button is the main one.
    element.tabIndex = -1;
    this.#title.id = `dialog-title-${++dialogs}`;
    this.#body.id = `dialog-text-${dialogs}`;

    const close = make('button', 'dialog-close');
    close.type = 'button';
    close.ariaLabel = 'Close';
    close.hidden = options.role === 'alertdialog';
    close.addEventListener('click', () => this.close());
    this.#head.append(this.#title, close);
    element.append(this.#head, this.#body, this.#buttons);

    this.setTitle(options.title ?? '');
    this.setContent(options.content ?? '');
    this.setButtons(options.buttons ?? []);
    this.resize(options);
    if (options.position) this.moveTo(options.position);

    // Escape and a phone's back gesture are too easily made to throw away what has been typed: that takes the cross or a button.
    let isTyped = false;
    element.addEventListener('input', () => {
      isTyped = true;
    });
    element.addEventListener('cancel', (event) => {
      if (isTyped) event.preventDefault();
    });
    element.addEventListener('close', () => {
      isTyped = false;
      // It may have been opened again meanwhile.
      if (!element.open) {
        this.#leaveBackButton?.();
        // The browser only knows the way back to what can still be seen.
        const { activeElement } = document;
        if (activeElement === document.body || element.contains(activeElement)) this.#returnFocus?.();
      }
      raiseToasts(element);
      if (!options.staysOnClose && !element.open) element.remove();
      options.onClose?.(this);
    });
    element.addEventListener('keydown', (event) => {
      // The browser itself closes only modal dialogs on Escape.
      if (event.key === 'Escape' && options.isModal === false && !isTyped) this.close();
    });
    document.body.append(element);
    if (options.isOpen !== false) this.open();
  }

  get isOpen(): boolean {
    return this.element.open;
  }

  /** The element that holds the content. */
  get content(): HTMLElement {
    return this.#body;
  }

  open(): void {
    if (this.isOpen) return;
    const { element } = this;
    this.#returnFocus = rememberOpener(element);
    // As the last one, it lies above others that are open.
    (element.parentElement ?? document.body).append(element);
    if (this.#options.isModal === false) element.show();
    else element.showModal();
    if (!element.querySelector('[autofocus]')) element.focus();
    this.#keepInPage();
    this.#leaveBackButton?.();
    this.#leaveBackButton = takeBackButton(element, () => {
      if (element.dispatchEvent(new Event('cancel', { cancelable: true }))) this.close();
    });
    this.#options.onOpen?.(this);
  }

  close(): void {
    if (this.isOpen) this.element.close();
  }

  /** Closes it and takes it out of the page, also when it usually stays there. */
  remove(): void {
    this.close();
    raiseToasts(this.element);
    this.element.remove();
  }

  setTitle(title: string): void {
    this.#title.textContent = title;
    const isQuestion = this.#options.role === 'alertdialog';
    this.#head.hidden = title === '' && isQuestion;
    // The focus goes to a button: what that is for is read out before it.
    this.element.setAttribute('aria-labelledby', (title ? this.#title : this.#body).id);
    if (title && isQuestion) this.element.setAttribute('aria-describedby', this.#body.id);
  }

  setContent(content: string | Node): void {
    this.#body.replaceChildren(content);
    this.#body.classList.toggle('is-text', typeof content === 'string');
  }

  setButtons(buttons: DialogButton[]): void {
    this.#buttons.replaceChildren(
      ...buttons.map(({ label, id, isMain, isDanger, hasFocus = isMain, onPress }) => {
        const kind = isDanger ? ' is-danger' : isMain ? ' is-main' : '';
        const button = make('button', `button${kind}`);
        button.type = 'button';
        button.textContent = label;
        button.autofocus = hasFocus === true;
        if (id) button.id = id;
        button.addEventListener('click', () => (onPress ? onPress(this) : this.close()));
        return button;
      }),
    );
  }

  resize(sizes: Pick<DialogOptions, (typeof SIZES)[number]>): void {
    for (const name of SIZES) if (name in sizes) this.element.style[name] = css(sizes[name]);
  }

  moveTo({ top, right, bottom, left }: NonNullable<DialogOptions['position']>): void {
    const place = [top, right, bottom, left].map((length) => css(length) || 'auto');
    this.element.style.inset = place.join(' ');
    this.element.classList.add('is-placed');
    this.#keepInPage();
  }

  /** A place that suits a large screen may lie outside of a small one: there it takes the usual one. */
  #keepInPage(): void {
    const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = this.element;
    if (left >= 0 && top >= 0 && left + width <= innerWidth && top + height <= innerHeight) return;
    this.element.style.inset = '';
    this.element.classList.remove('is-placed');
  }
}

export function openDialog(options: DialogOptions): Dialog {
  return new Dialog(options);
}
