import { combineReducers } from 'redux';
import { vi } from 'vitest';
import { type FormParameters, InputValidator } from '../src/forms/form.tsx';
import { asynchronousActions } from '../src/foundation/store/store.ts';
import { StoreManager } from '../src/foundation/store/store-manager.ts';
import '../src/forms/names.ts';
import { formsReducer } from '../src/forms/state/reducer.ts';
import { Record as DataRecord } from '../src/records/record.ts';

/** For tests: an empty store for forms, and a place in the page for one. */
export function openFormWorld() {
  document.body.innerHTML = '';
  StoreManager.init({ QEL: combineReducers({ RF: formsReducer } as any) }, asynchronousActions);
}

export const formsState = () => StoreManager.getStore().getState().QEL.RF;

export function recordOf(
  values: Record<string, unknown>,
  resourceName = 'Wrenford.Public.Property/Inspections',
) {
  const record = new DataRecord(['_QEL_ID'], resourceName);
  for (const [name, value] of Object.entries({ _QEL_ID: '1', ...values })) record.val(name, value);
  return record;
}

/** Draws a form from the content of its `Data` element. */
export function showForm(content: string, params: Partial<FormParameters> = {}) {
  const surface = document.body.appendChild(document.createElement('div'));
  const form = new InputValidator({
    surface,
    storePath: 'QEL.RF',
    transformerPath: `<Data>${content}</Data>`,
    ...params,
  });
  form.render();
  return {
    form,
    surface,
    find: <Found extends Element = HTMLInputElement>(selector: string) =>
      surface.querySelector<Found>(selector) as Found,
    /** What the form hands out, or why it doesn't. */
    submit() {
      let outcome: any;
      form.validate(
        (values, messages) => {
          outcome = { values, messages };
        },
        (_values, messages) => {
          outcome = { errors: messages.errors, warnings: messages.warnings };
        },
      );
      return outcome;
    },
  };
}

/** Enters a text as a user does, and leaves the field. */
export function enter(control: HTMLInputElement | HTMLTextAreaElement, text: string, leave = true): void {
  control.focus();
  control.value = text;
  control.dispatchEvent(new InputEvent('input', { bubbles: true }));
  if (leave) control.blur();
}

/** Answers the question that the page asks. */
export async function pressAnswer(label: string): Promise<void> {
  const answer = () =>
    [...document.querySelectorAll<HTMLElement>('dialog button')].find((each) => each.textContent === label);
  await vi.waitUntil(answer);
  answer()?.click();
}
