import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { showConfirm } from './alert.ts';
import { openDialog } from './dialog.ts';
import { showToast } from './toast.ts';

const MARKUP = '<img src=x onerror="document.title=1"> & more';

test('texts from outside are shown as text', () => {
  showToast(MARKUP, { header: MARKUP });
  const dialog = openDialog({ title: MARKUP, content: MARKUP, buttons: [{ label: MARKUP }] });
  expect(document.querySelector('img')).toBeNull();
  expect(dialog.content.textContent).toBe(MARKUP);
  expect(document.querySelector('.toast')?.textContent).toBe(MARKUP + MARKUP);
  dialog.remove();
  document.querySelector<HTMLElement>('.toast')?.click();
  expect(document.querySelector('.toast')).toBeNull();
});

test.each([
  ['its close control', () => userEvent.click(document.querySelector('.dialog-close')!)],
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['a button', () => userEvent.click(document.querySelector('.dialog-buttons button')!)],
])('a dialog closed with %s reports it once and gives the focus back', async (_way, close) => {
  const opener = document.body.appendChild(document.createElement('button'));
  opener.focus();
  const closed = vi.fn();
  for (const isModal of [true, false]) {
    openDialog({
      title: 'Parcel',
      content: 'Text',
      buttons: [{ label: 'OK', isMain: true }],
      isModal,
      onClose: closed,
    });
    await close();
    await vi.waitFor(() => expect(document.querySelector('dialog')).toBeNull());
  }
  expect(closed).toHaveBeenCalledTimes(2);
  expect(document.activeElement).toBe(opener);
  opener.remove();
});

test('the keyboard stays inside a modal dialog, and Enter presses the main button', async () => {
  const outside = document.body.appendChild(document.createElement('button'));
  const answer = showConfirm('Delete the note?', { buttons: ['Delete', 'Keep'] });
  for (let step = 0; step < 4; step++) {
    await userEvent.tab();
    expect(document.activeElement).not.toBe(outside);
  }
  document.querySelector<HTMLElement>('.dialog-buttons .is-main')!.focus();
  await userEvent.keyboard('{Enter}');
  expect(await answer).toBe(1);
  outside.remove();
});

test('a dialog that stays in the page can be changed and opened again', async () => {
  const closed = vi.fn();
  const dialog = openDialog({
    id: 'results',
    title: 'Locating',
    isOpen: false,
    staysOnClose: true,
    onClose: closed,
  });
  expect(dialog.isOpen).toBe(false);
  dialog.open();
  dialog.close();
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce());
  dialog.setTitle('Results');
  dialog.open();
  expect(document.querySelector('#results h2')?.textContent).toBe('Results');
  dialog.remove();
  expect(document.getElementById('results')).toBeNull();
});

test('a toast goes by itself, and no more than three show at once', () => {
  vi.useFakeTimers();
  for (const text of ['one', 'two', 'three', 'four']) showToast(text, { duration: 1000 });
  expect([...document.querySelectorAll('.toast')].map((toast) => toast.textContent)).toEqual([
    'two',
    'three',
    'four',
  ]);
  vi.advanceTimersByTime(1000);
  expect(document.querySelector('.toast')).toBeNull();
  vi.useRealTimers();
});
