/*
 * Draws the offered fields as a list of toggle buttons and keeps track of which are chosen.
 * `onInit` builds the rows from a `FieldChoice` and marks the ones chosen earlier. After that a
 * tap runs through `toggle`, which changes `picked`, and `update` then brings buttons and label
 * inputs in line with it. `getFields` reads the result from `picked` and the inputs, so it can be
 * asked at any time.
 */
import './field-picker.css';
import { QelEvent } from '../../foundation/events/event.ts';
import type { FieldDescription } from '../../resources/resource.ts';
import type { FieldChoice } from './field-picker-component.ts';

interface FieldPickerHeaders {
  name?: boolean;
  /** The user may give each chosen field a label. */
  label?: boolean;
}

export interface PickedField {
  name: string;
  /**
   * The input's text as it stands, untrimmed; empty where the list has no label inputs.
   */
  unformattedLabel: string;
}

interface Row {
  field: FieldDescription;
  element: HTMLElement;
  button: HTMLButtonElement;
  label: HTMLInputElement | null;
}

/** A list of fields, each with a button that chooses it. The chosen ones keep the order in which they were chosen. */
export class FieldPickerUI {
  /** A field was chosen; carries its name. */
  readonly selectionChanged = new QelEvent<string>();
  private readonly headers: FieldPickerHeaders;
  private readonly rows: Row[] = [];
  /**
   * Holds the same objects as `rows`, but in the order of choosing. Membership is tested by
   * identity, so a copied row would not count as picked.
   */
  private picked: Row[] = [];
  private maxFields = Number.POSITIVE_INFINITY;

  constructor(
    private readonly place: string | HTMLElement,
    { headers = { name: true } }: { headers?: FieldPickerHeaders } = {},
  ) {
    this.headers = headers;
  }

  /** Draws what the component offers. */
  onInit({ fields, chosen, maxFields, isFailed }: FieldChoice): void {
    const host = typeof this.place === 'string' ? document.getElementById(this.place) : this.place;
    if (!host) return;
    this.maxFields = maxFields;
    const hint = document.createElement('p');
    hint.className = 'fieldData-instructions';
    if (isFailed) hint.textContent = 'The fields could not be loaded. Check the connection and try again.';
    else if (maxFields > 1 && Number.isFinite(maxFields))
      hint.textContent = `Choose up to ${maxFields} fields.`;
    const list = document.createElement('ul');
    list.className = 'field-picker';
    this.rows.splice(0, this.rows.length, ...fields.map((field) => this.makeRow(field)));
    for (const { name, label = '' } of chosen) {
      const row = this.rows.find(({ field }) => field.name === name);
      // Skips a name that has no row, and a repeated one: for A "x" followed by A "y", the label
      // "x" stays.
      if (!row || this.picked.includes(row)) continue;
      if (row.label) row.label.value = label;
      this.picked.push(row);
    }
    list.append(...this.rows.map(({ element }) => element));
    host.replaceChildren(hint, list);
    this.update();
  }

  getFields(): { fields: PickedField[] } {
    return {
      fields: this.picked.map(({ field, label }) => ({
        name: field.name,
        unformattedLabel: label?.value ?? '',
      })),
    };
  }

  private makeRow(field: FieldDescription): Row {
    const element = document.createElement('li');
    element.className = 'fieldGroup';
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'fieldPickerSelectButton';
    const text = document.createElement('span');
    text.textContent = field.label || field.name;
    button.append(text);
    element.append(button);
    let label: HTMLInputElement | null = null;
    if (this.headers.label) {
      label = document.createElement('input');
      label.type = 'text';
      label.placeholder = 'Label (optional)';
      label.setAttribute('aria-label', `Label of ${text.textContent}`);
      const column = document.createElement('div');
      column.className = 'columns';
      column.append(label);
      element.append(column);
    }
    const row = { field, element, button, label };
    button.addEventListener('click', () => this.toggle(row));
    return row;
  }

  private toggle(row: Row): void {
    const isPicked = this.picked.includes(row);
    // Taking B out of A, B, C leaves A, C; choosing it again puts it last: A, C, B.
    if (isPicked) this.picked = this.picked.filter((other) => other !== row);
    // The only one gives way to the next.
    else this.picked = this.maxFields === 1 ? [row] : [...this.picked, row];
    this.update();
    // Comes after `update`, so a listener that calls `getFields` already finds the new field.
    // Taking a field back notifies nobody.
    if (!isPicked) this.selectionChanged._notify(row.field.name);
  }

  private update(): void {
    // With a limit of 3 and three picked, the other buttons are disabled, while the picked ones
    // stay usable so that one can be taken back. A limit of 1 never counts as full, because there
    // `toggle` swaps the choice.
    const isFull = this.maxFields > 1 && this.picked.length >= this.maxFields;
    for (const row of this.rows) {
      const isPicked = this.picked.includes(row);
      row.element.classList.toggle('fieldGroup-active', isPicked);
      row.button.setAttribute('aria-pressed', String(isPicked));
      row.button.disabled = isFull && !isPicked;
      // The parent is the column from `makeRow`. Hiding it keeps the typed text, which is there
      // again when the field is picked once more.
      if (row.label) row.label.parentElement!.hidden = !isPicked;
    }
  }
}
