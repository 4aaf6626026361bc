import { errorIdOf, timeIdOf } from './fields/messages.tsx';
import { HIDE_CLASS, IS_COLLAPSED_CLASS } from './fields/types.ts';

const ENTRIES = 'input:not([type="submit"], [type="hidden"]), select, textarea';
/** What folds a description away, or takes a choice back, is no answer. */
const CONTROLS = `${ENTRIES}, button:not(.choice), [tabindex]:not([role="button"])`;

const ERRORS = 'small.error, .columns > .large-2.error';

/** The field that shows the error: its own column, or the row that it fills. */
function placeOf(message: Element): HTMLElement {
  const around = message.parentElement;
  return (around?.closest('.columns') ?? around?.closest('.row') ?? message) as HTMLElement;
}

/** Whether an element stands in the form without being seen. */
function isCovered(element: Element, form: Element): boolean {
  const cover = element.closest(`.${HIDE_CLASS}, .${IS_COLLAPSED_CLASS}`);
  return cover !== null && form.contains(cover);
}

/** Whether the error of the field with that id can be read beside the field. */
export function showsMessageOf(form: Element, id: string): boolean {
  const places = [id, timeIdOf(id)].map((each) => `#${CSS.escape(errorIdOf(each))}`);
  const message = form.querySelector(places.join());
  return message !== null && !isCovered(message, form);
}

/** The fields that say what is wrong, in the order in which they stand. */
export function wrongFields(form: Element): HTMLElement[] {
  const messages = [...form.querySelectorAll(ERRORS)].filter(
    (message) => !isCovered(message, form) && message.checkVisibility(),
  );
  return [...new Set(messages.map(placeOf))];
}

/** Brings a field below the title and leads into it. */
export function goToField(field: HTMLElement | undefined): void {
  if (!field) return;
  const control =
    field.querySelector<HTMLElement>(ENTRIES) ?? field.querySelector<HTMLElement>(CONTROLS) ?? field;
  control.focus({ preventScroll: true });
  field.scrollIntoView({ block: 'start' });
}

/**
 * The next wrong field after the one in use, or after the one that the last call led to; the first again after the last.
 * Gives where it leads.
 */
export function goToNextWrongField(form: Element, last?: HTMLElement): HTMLElement | undefined {
  const wrong = wrongFields(form);
  const inUse = wrong.find((field) => field.contains(document.activeElement)) ?? last;
  const next = wrong[(wrong.indexOf(inUse as HTMLElement) + 1) % wrong.length];
  goToField(next);
  return next;
}

/** Enter leads on, as the phone's keyboard promises; from the last field it closes the keyboard. */
export function goToNextControl(form: Element, from: HTMLInputElement): void {
  const controls = [...form.querySelectorAll<HTMLInputElement>(CONTROLS)];
  const next = controls.slice(controls.indexOf(from) + 1).find((control) => {
    const isSameQuestion = control.type === 'radio' && control.name === from.name;
    const isReached = control.tabIndex >= 0 && !control.disabled && control.checkVisibility();
    return isReached && !isSameQuestion && control.closest('.row');
  });
  if (next) next.focus();
  else from.blur();
}

/**
 * A form beneath this one may have a field of the same name, and a touch on a label would reach the first that the page
 * holds.
 */
export function leadToOwnControl(form: Element, event: Event): void {
  const touched = event.target as Element;
  const label = touched.closest('label');
  if (!label?.control || form.contains(label.control) || label.contains(touched.closest(CONTROLS))) return;
  event.preventDefault();
  const own = form.querySelector<HTMLInputElement>(`#${CSS.escape(label.htmlFor)}`);
  own?.focus();
  if (own?.type === 'checkbox' || own?.type === 'radio') own.click();
}
