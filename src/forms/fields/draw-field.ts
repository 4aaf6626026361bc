import type { VNode } from 'preact';
import { isShallowEqual } from '../../foundation/store/connected.tsx';
import type { WidgetProps } from '../definition/types.ts';
import { offerIn, runListeners } from '../listeners/run-listeners.ts';
import type { AutoFillValues } from '../state/record-choices.ts';
import type { FieldAddress, FieldEntry, Substore } from '../state/types.ts';
import { finish, prepare, tickOf } from './compile.ts';
import type { FieldProps, FormShell } from './types.ts';

/** What a field was last drawn from, and as what. A value that the drawing itself has written makes it out of date. */
interface Drawing {
  entry: FieldEntry;
  value: unknown;
  error: string | undefined;
  warning: string | undefined;
  autoFillValues: AutoFillValues;
  /** Before the listeners, and after them. */
  prepared: FieldProps;
  decided?: FieldProps;
  widget?: VNode<FieldProps>;
}

const drawings = new WeakMap<WidgetProps, Drawing>();

/** Where the form keeps a field. `index` is the place of its section. */
interface FieldPlace {
  address: FieldAddress;
  entry: FieldEntry;
  error: string | undefined;
  index?: number;
}

function drawingOf(field: WidgetProps, { address, entry, error }: FieldPlace, shell: FormShell): Drawing {
  const { autoFillValues } = shell.state;
  const warning = shell.form.warnings[field.key];
  const last = drawings.get(field);
  if (
    last?.entry === entry &&
    Object.is(last.value, entry.value) &&
    last.error === error &&
    last.warning === warning &&
    last.autoFillValues === autoFillValues
  ) {
    return last;
  }
  const props = {
    ...field,
    value: entry.value,
    initialValue: entry.initial,
    checked: tickOf(entry.value),
    touched: entry.touched,
    error,
    warning,
    ...shell.form.operationsOf(address),
  } as FieldProps;
  const drawing = {
    entry,
    value: entry.value,
    error,
    warning,
    autoFillValues,
    prepared: prepare(props, shell),
  };
  drawings.set(field, drawing);
  return drawing;
}

/**
 * Compiles a field, with its own listeners. While all that it depends on is the same, it gives the very widget of the last
 * drawing, which the view library then leaves alone: a letter typed into one field costs little in the others.
 */
export function drawField(
  field: WidgetProps,
  place: FieldPlace,
  shell: FormShell,
  data: Substore,
): VNode<FieldProps> | undefined {
  const drawing = drawingOf(field, place, shell);
  const { prepared, decided } = drawing;
  const next = prepared.listeners ? runListeners(prepared, data, shell.form.choices, place.index) : prepared;
  if (decided && (next === decided || isShallowEqual(next, decided))) return drawing.widget;
  drawing.decided = next;
  drawing.widget = finish({ ...next }, shell, data, offerIn(next));
  return drawing.widget;
}
