import '../../platform/look/pulse.css';
import './classic-search.css';
import { Dialog, type DialogButton } from '../../platform/widgets/dialog.ts';

const OK: DialogButton = { label: 'Ok', isMain: true };

/** The dialog in which an element of the page lies. */
const dialogs = new WeakMap<Element, Dialog>();

function waitingSign(): HTMLElement {
  const sign = document.createElement('span');
  sign.className = 'pulse';
  sign.append(...Array.from({ length: 3 }, () => document.createElement('i')));
  return sign;
}

/** Tells how a search goes: under way, several results to choose from, or the reason why there is none. */
export class ResultDialog {
  readonly dialog: Dialog;
  private readonly content: HTMLElement;

  /** The element of the page becomes the dialog's content. */
  constructor(elementId: string) {
    this.content = document.getElementById(elementId) ?? document.createElement('div');
    this.content.id = elementId;
    this.content.hidden = false;
    this.content.classList.add('locate-results');
    this.content.style.removeProperty('display');
    this.dialog = new Dialog({
      content: this.content,
      buttons: [OK],
      // The text box stays in reach.
      isModal: false,
      isOpen: false,
      staysOnClose: true,
      onClose: (dialog) => dialog.setButtons([OK]),
    });
    dialogs.set(this.content, this.dialog);
  }

  show(title: string, content: string | Node[], otherButtons: DialogButton[] = []): void {
    this.dialog.setTitle(title);
    this.content.replaceChildren(...(typeof content === 'string' ? [content] : content));
    if (otherButtons.length) this.dialog.setButtons([OK, ...otherButtons]);
    this.dialog.open();
  }

  showWaiting(picture: string): void {
    const image = document.createElement('img');
    image.alt = '';
    image.src = picture;
    // Not every page around the search has the picture.
    image.addEventListener('error', () => image.replaceWith(waitingSign()));
    this.show('Locating', [image]);
  }

  close(): void {
    this.dialog.close();
  }
}

export function closeResultDialog(elementId: string): void {
  const content = document.getElementById(elementId);
  if (content) dialogs.get(content)?.close();
}
