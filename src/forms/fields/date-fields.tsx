import { useRef } from 'preact/hooks';
import { keepClockFace, onThisClock } from '../../foundation/util/clock-face.ts';
import { isWholeDay, readDateText, writeDateTime } from '../../records/answers/date-texts.ts';
import {
  type EnteredParts,
  enteredPartsOf,
  incompleteValue,
  isIncomplete,
} from '../validation/incomplete-value.ts';
import { controlAttributes, FieldFrame } from './frame.tsx';
import { timeIdOf } from './messages.tsx';
import { registerWidget } from './registry.ts';
import { isNotDrawn } from './text-fields.tsx';
import type { FieldProps } from './types.ts';

const NO_PARTS: EnteredParts = { date: '', time: '' };

function dateOf(value: unknown): Date | null {
  const date = typeof value === 'string' ? readDateText(value) : value;
  return date instanceof Date && !Number.isNaN(date.getTime()) ? date : null;
}

function partsOf(instant: Date): EnteredParts {
  const [day, time] = writeDateTime(instant).split('T');
  return { date: day, time: time.slice(0, 5) };
}

function startOfToday(): Date {
  const today = new Date();
  today.setHours(0, 0, 0, 0);
  return today;
}

/** Only what differs is replaced: a date keeps the time of day that it came with, and a time its day. */
function withParts(instant: Date, { date, time }: EnteredParts): Date {
  const shown = partsOf(instant);
  const next = new Date(onThisClock(instant));
  if (date && date !== shown.date) {
    const [year, month, day] = date.split('-').map(Number);
    next.setFullYear(year, month - 1, day);
    // Where the clock is put forward at midnight, a day begins at one o'clock; no other does.
    if (isWholeDay(instant)) next.setHours(0, 0, 0, 0);
  }
  if (time && time !== shown.time) {
    const [hours, minutes] = time.split(':').map(Number);
    next.setHours(hours, minutes, 0, 0);
  }
  return keepClockFace(next);
}

/** A date, a time of day, or both, in local time. */
function DateTime(field: FieldProps) {
  const { value, label, componentName } = field;
  const controls = useRef<{ date?: HTMLInputElement | null; time?: HTMLInputElement | null }>({}).current;
  /** The last whole date, and what the inputs hold while a part of it is missing. */
  const held = useRef({ instant: startOfToday(), parts: NO_PARTS }).current;
  const own = dateOf(value);
  if (own) Object.assign(held, { instant: own, parts: partsOf(own) });
  else held.parts = isIncomplete(value) ? (enteredPartsOf(value) ?? held.parts) : NO_PARTS;
  if (isNotDrawn(field)) return null;

  const read = (): unknown => {
    const inputs = [controls.date, controls.time].filter((input) => input != null);
    const filled = inputs.filter((input) => input.value !== '').length;
    held.parts = { date: controls.date?.value ?? '', time: controls.time?.value ?? '' };
    if (filled === inputs.length) return withParts(held.instant, held.parts);
    // A day without its year is an empty text too, but the browser tells.
    const isBegun = filled > 0 || inputs.some((input) => input.validity.badInput);
    return isBegun ? incompleteValue(held.parts) : null;
  };

  const leave = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget && (relatedTarget === controls.date || relatedTarget === controls.time)) return;
    const entered = read();
    field.onBlur(isIncomplete(entered) === isIncomplete(value) ? undefined : entered);
  };

  /** Where only one of the two is missing, it alone is wrong: a refused form leads there. */
  const told = (part: keyof EnteredParts, other: keyof EnteredParts): FieldProps =>
    isIncomplete(value) && held.parts[part] && !held.parts[other] ? { ...field, error: undefined } : field;

  const draw = (part: keyof EnteredParts, ownField: FieldProps, caption: string | null | undefined) => (
    <FieldFrame field={ownField} label={caption ?? label}>
      <input
        {...controlAttributes(ownField)}
        type={part}
        ref={(input) => {
          controls[part] = input;
        }}
        value={held.parts[part]}
        onInput={() => field.onChange(read())}
        onBlur={leave}
      />
    </FieldFrame>
  );

  if (componentName === 'date') return draw('date', field, field.datelabel);
  if (componentName === 'time') return draw('time', field, field.timelabel);
  return (
    <div>
      {draw('date', told('date', 'time'), field.datelabel)}
      {draw('time', { ...told('time', 'date'), id: timeIdOf(field.id) }, field.timelabel)}
    </div>
  );
}

registerWidget(['date', 'time', 'datetime'], DateTime);
