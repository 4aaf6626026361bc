/*
 * Runs validateData with small made-up validators and compares what reaches its callbacks: the
 * verdict, the messages by field and the values without hidden fields. One test shows a form, so
 * that a field counts as hidden; another holds an answer back to see when the run ends.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { openFormWorld, showForm } from '../../../testing/form-world.ts';
import type { ValidatorEntry } from './types.ts';
import { validateData } from './validation-run.ts';

beforeEach(openFormWorld);

const entry = (
  answer: unknown,
  more: Partial<ValidatorEntry> & { detail?: string } = {},
): ValidatorEntry => ({
  validator: { validate: (_dictionary, _name, callback) => callback(answer, more.detail) },
  isWarning: false,
  useHidden: false,
  ...more,
});

test('failures are joined by field; only errors make the form invalid', () => {
  const callback = vi.fn();
  const rejected = vi.fn();
  const table = {
    A: { 0: entry(false, { message: 'one' }), 1: entry('true', { message: 'two', detail: 'more' }) },
    B: { 0: entry(false) },
    'G[].C': { 0: entry(0, { isWarning: true, message: 'odd' }) },
  };
  // The text "true" fails, as only true itself passes. B fails without a message and still gets
  // its key, with an empty text.
  validateData({ A: 1, B: 2, G: [{ C: 1 }, { C: 2 }] }, table, null, callback, undefined, rejected);
  const messages = {
    errors: { A: ' [ one ]  [ two ]  [ more ] ', B: '' },
    warnings: { 'G[0].C': ' [ odd ] ', 'G[1].C': ' [ odd ] ' },
  };
  expect(callback).toHaveBeenCalledWith(false, messages, { A: 1, B: 2, G: [{ C: 1 }, { C: 2 }] });
  expect(rejected).toHaveBeenCalledWith(messages);
  validateData({}, null, null, callback);
  expect(callback).toHaveBeenLastCalledWith(true, {}, {});
});

test('hidden fields are left out, unless a validator is made for them', () => {
  const { form } = showForm(
    '<Field Name="A" Type="TextBox" Hidden="true" Initial="x"/><Field Name="B" Type="TextBox"/>',
  );
  const place = { storePath: 'QEL.RF', formId: form.formId };
  const seen: unknown[] = [];
  const spy = (more: object) => ({
    ...entry(false, more),
    validator: { validate: (values: any, _name: string, answer: any) => answer(true, seen.push(values.A)) },
  });
  const callback = vi.fn();
  // A is hidden, so its first validator is skipped. The second gets the full values and sees "x",
  // while the one of B finds no A.
  const hidden = { 0: spy({}), 1: spy({ useHidden: true, runHiddenValidation: true }) };
  validateData({ A: 'x', B: 1 }, { A: hidden, B: { 0: spy({}) } }, place, callback);
  expect(seen).toEqual(['x', undefined]);
  expect(callback).toHaveBeenCalledWith(true, {}, { B: 1 });
});

test('a run ends once, with its last answer', () => {
  let late = (_isValid: boolean) => {};
  const slow = {
    ...entry(true),
    validator: {
      validate: (_values: unknown, _name: string, answer: any) => {
        late = answer;
      },
    },
  };
  const callback = vi.fn();
  validateData({ A: 1 }, { A: { 0: slow, 1: entry(false, { message: 'no' }) } }, null, callback);
  expect(callback).not.toHaveBeenCalled();
  // Only the slow validator is still open here. Its first answer ends the run; the second is
  // dropped, so that the callback isn't called again.
  late(true);
  late(true);
  expect(callback.mock.calls).toEqual([[false, { errors: { A: ' [ no ] ' }, warnings: {} }, { A: 1 }]]);
});
