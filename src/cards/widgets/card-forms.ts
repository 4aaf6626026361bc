import { isTrue } from '../../foundation/util/texts.ts';
import { isWholeDay, readDateText, writeDateTime } from '../../records/answers/date-texts.ts';
import { changedFields } from '../../records/as-read.ts';
import type { Record as DataRecord } from '../../records/record.ts';

type Entry = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const isEntry = (field: unknown): field is Entry =>
  (field instanceof HTMLInputElement ||
    field instanceof HTMLTextAreaElement ||
    field instanceof HTMLSelectElement) &&
  field.name !== '' &&
  field.type !== 'hidden';

/** Nobody types into it: its text says what its field of the record becomes, with others as `$(SURNAME)`. */
const isDerived = (field: unknown): field is HTMLInputElement =>
  field instanceof HTMLInputElement && field.type === 'hidden' && field.name !== '' && field.value !== '';

const isTick = (field: Entry) => field.type === 'checkbox';

/** Fields for dates take local time. */
function textFor(field: Entry, value: unknown): string {
  const takesDay = field.type === 'date';
  const takesDate = takesDay || field.type === 'datetime-local';
  const date = takesDate && typeof value === 'string' ? readDateText(value) : value;
  if (!(date instanceof Date)) return String(value ?? '');
  if (Number.isNaN(date.getTime())) return '';
  const text = writeDateTime(date);
  return takesDay || (!takesDate && isWholeDay(date)) ? text.slice(0, 10) : text.slice(0, 16);
}

function fill(field: Entry, value: unknown): void {
  const text = textFor(field, value);
  if (isTick(field)) (field as HTMLInputElement).checked = isTrue(text);
  else if (field.type === 'radio') (field as HTMLInputElement).checked = field.value === text;
  else field.value = text;
}

const read = (field: Entry) => (isTick(field) ? String((field as HTMLInputElement).checked) : field.value);

/** Of a record that is still to come only some of the fields may be known. */
function isSameRecord(one: DataRecord, other: DataRecord): boolean {
  const [id, otherId] = [one.val('_QEL_ID'), other.val('_QEL_ID')];
  return !id || !otherId || id === otherId;
}

/** The forms of a card: their fields edit those of the record that have their names. */
export class CardForms {
  /** What the record held in each field when that was last filled or typed into. */
  private readonly shown = new Map<string, unknown>();
  /** The fields that the user, or a command such as a scan, has changed since the card was opened. */
  private readonly entered = new Set<string>();
  private record: DataRecord | undefined;
  /** The record whose values the fields show. */
  private filledWith: DataRecord | undefined;

  /** A record that has been changed elsewhere comes as a new one. It takes over what has been entered and not stored yet. */
  follow(record: DataRecord | undefined): void {
    const former = this.record;
    if (former === this.filledWith) for (const name of this.otherValues()) this.entered.add(name);
    if (record === former) return;
    this.record = record;
    // Among several records another one may have come first.
    if (former && record && !isSameRecord(former, record)) this.entered.clear();
    const changed = former && changedFields(former);
    for (const name of this.entered) {
      if (changed && !changed.includes(name)) this.entered.delete(name);
      else this.write(name, former ? former.val(name) : this.shown.get(name));
    }
  }

  /** The names of the fields that show something else than the record holds. */
  private otherValues(): string[] {
    const { record } = this;
    if (!record) return [];
    return [...this.shown.keys()].filter((name) => record.val(name) !== this.shown.get(name));
  }

  private take(name: string, value: unknown): void {
    this.entered.add(name);
    this.shown.set(name, value);
    this.write(name, value);
  }

  /** What a list calls the record changes along with the fields that it is made of. */
  private derive(form: HTMLFormElement): void {
    for (const field of form.elements) {
      if (!isDerived(field)) continue;
      const text = field.value.replace(/\$\((\w+)\)/g, (_alias, name) =>
        String(this.record?.val(name) ?? ''),
      );
      this.take(field.name, text.trim());
    }
  }

  private write(name: string, value: unknown): void {
    if (!this.record) return;
    this.record.val(name, value);
  }

  /** The markup stays, and the record may hold something else by now. */
  refresh(parts: Node[]): void {
    const names = this.otherValues();
    for (const form of formsIn(parts)) this.fill(form, (name) => names.includes(name));
  }

  bind(parts: Node[]): void {
    for (const form of formsIn(parts)) {
      this.fill(form);
      form.addEventListener('input', ({ target }) => {
        if (!isEntry(target)) return;
        this.take(target.name, read(target));
        this.derive(form);
      });
      // Its commands have run.
      form.addEventListener('submit', (event) => event.preventDefault());
    }
  }

  private fill(form: HTMLFormElement, isWanted = (_name: string) => true): void {
    this.filledWith = this.record;
    for (const field of form.elements) {
      if (!isEntry(field) || !isWanted(field.name)) continue;
      const { name } = field;
      const value = this.record?.val(name);
      const isWritten = this.entered.has(name) && this.shown.get(name) !== value;
      this.shown.set(name, value);
      fill(field, value);
      // Whoever keeps what is entered hears of it as of what is typed.
      if (isWritten) field.dispatchEvent(new Event('change', { bubbles: true }));
    }
    if (this.entered.size > 0) this.derive(form);
  }
}

function formsIn(parts: Node[]): HTMLFormElement[] {
  const elements = parts.filter((part) => part instanceof Element);
  return elements
    .flatMap((part) => [part, ...part.querySelectorAll('form')])
    .filter((part) => part instanceof HTMLFormElement);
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
