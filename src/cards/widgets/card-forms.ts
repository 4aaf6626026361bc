import { keepFormer } from '../../edits/former-records.ts';
import { isTrue } from '../../foundation/util/texts.ts';
import type { Record as DataRecord } from '../../records/record.ts';

type Entry = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const isEntry = (field: unknown): field is Entry =>
  (field instanceof HTMLInputElement ||
    field instanceof HTMLTextAreaElement ||
    field instanceof HTMLSelectElement) &&
  field.name !== '';

const isTick = (field: Entry) => field.type === 'checkbox';

function fill(field: Entry, value: unknown): void {
  const text = String(value ?? '');
  if (isTick(field)) (field as HTMLInputElement).checked = isTrue(text);
  else if (field.type === 'radio') (field as HTMLInputElement).checked = field.value === text;
  else field.value = text;
}

const read = (field: Entry) => (isTick(field) ? String((field as HTMLInputElement).checked) : field.value);

/** The forms of a card: their fields edit those of the record that have their names. */
export class CardForms {
  /** What the user has entered and not sent off yet, by the names of the fields. */
  private readonly entered = new Map<string, string>();
  private record: DataRecord | undefined;

  /** A record that has been changed elsewhere comes as a new one. It takes over what the user has entered meanwhile. */
  follow(record: DataRecord | undefined): void {
    if (record === this.record) return;
    this.record = record;
    for (const [name, value] of this.entered) this.write(name, value);
  }

  private write(name: string, value: string): void {
    if (!this.record) return;
    keepFormer(this.record);
    this.record.val(name, value);
  }

  bind(parts: Node[]): void {
    const elements = parts.filter((part) => part instanceof Element);
    for (const form of elements.flatMap((part) => [part, ...part.querySelectorAll('form')])) {
      if (!(form instanceof HTMLFormElement)) continue;
      for (const field of form.elements) if (isEntry(field)) fill(field, this.record?.val(field.name));
      form.addEventListener('input', ({ target }) => {
        if (!isEntry(target)) return;
        this.entered.set(target.name, read(target));
        this.write(target.name, read(target));
      });
      // Its commands have run: what is stored by now may be changed by others again.
      form.addEventListener('submit', (event) => {
        event.preventDefault();
        this.entered.clear();
      });
    }
  }
}

/** Draws anew within the element. The field in which the user types keeps the cursor, and the phone its keyboard. */
export function keepCursor(element: HTMLElement, draw: () => void): void {
  const former = document.activeElement;
  const isTyping = isEntry(former) && element.contains(former);
  draw();
  if (!isTyping || former.isConnected) return;
  const next = element.querySelector(`[name="${CSS.escape(former.name)}"]`);
  if (!isEntry(next)) return;
  next.focus({ preventScroll: true });
  if (former instanceof HTMLSelectElement || next instanceof HTMLSelectElement) return;
  // Fields for numbers and addresses have no selection.
  if (former.selectionStart !== null) next.setSelectionRange(former.selectionStart, former.selectionEnd);
}
