/*
 * Takes a form with one required and one optional field through failed checks, an entry and a
 * passed check.
 */
import { expect, test } from 'vitest';
import { checkEntries } from './missing-entries.ts';

test('what is missing is told below its field until something is entered there', () => {
  const form = document.createElement('form');
  form.innerHTML = '<label>Title <input required></label><label>Body <textarea></textarea></label>';
  document.body.append(form);
  const input = form.querySelector('input')!;
  // The second check finds `aria-invalid` on the field and adds no second message.
  expect([checkEntries(form), checkEntries(form)]).toEqual([false, false]);
  expect(document.activeElement).toBe(input);
  expect([...form.children].map(({ textContent }) => textContent)).toEqual([
    'Title ',
    'This field is required.',
    'Body ',
  ]);
  // Setting the value fires no event, so the one that removes the message is sent by hand.
  input.value = 'Gate code';
  input.dispatchEvent(new Event('input'));
  expect(form.querySelector('small')).toBeNull();
  expect(checkEntries(form)).toBe(true);
  form.remove();
});
