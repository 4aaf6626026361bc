/*
 * Runs dialogs, questions, notices and the focus handling in a real browser, since much of what is
 * checked is the browser's own work: the top layer, focus, `close` events and layout. The tests
 * share one page, so what they add or resize has to be undone before the next one looks for a
 * dialog or a notice. Where a result comes with a later event, they wait for it instead of reading
 * it at once.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { afterTap } from './after-tap.ts';
import { showConfirm } from './alert.ts';
import { openDialog } from './dialog.ts';
import { keepFocusInSight } from './focus-in-sight.ts';
import { showToast } from './toast.ts';

/**
 * Parsed as HTML this would make an `img` element, which is what the test looks for.
 */
const MARKUP = '<img src=x onerror="document.title=1"> & more';

test('texts from outside are shown as text', () => {
  showToast(MARKUP, { header: MARKUP });
  const dialog = openDialog({ title: MARKUP, content: MARKUP, buttons: [{ label: MARKUP }] });
  expect(document.querySelector('img')).toBeNull();
  expect(dialog.content.textContent).toBe(MARKUP);
  // The header and the text follow each other in the notice, so its whole text is the markup
  // twice.
  expect(document.querySelector('.toast')?.textContent).toBe(MARKUP + MARKUP);
  dialog.remove();
  document.querySelector<HTMLElement>('.toast')?.click();
  expect(document.querySelector('.toast')).toBeNull();
});

test.each([
  ['its close control', () => userEvent.click(document.querySelector('.dialog-close')!)],
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['the phone’s back button', async () => document.dispatchEvent(new Event('backbutton'))],
  ['a button', () => userEvent.click(document.querySelector('.dialog-buttons button')!)],
])('a dialog closed with %s reports it once and gives the focus back', async (_way, close) => {
  const opener = document.body.appendChild(document.createElement('button'));
  opener.focus();
  const closed = vi.fn();
  // The two kinds close on Escape by different ways: the browser does it for a modal dialog, the
  // `keydown` listener for the other.
  for (const isModal of [true, false]) {
    openDialog({
      title: 'Parcel',
      content: 'Text',
      buttons: [{ label: 'OK', isMain: true }],
      isModal,
      onClose: closed,
    });
    await close();
    // `close()` only queues the `close` event, and the dialog leaves the page in its listener.
    await vi.waitFor(() => expect(document.querySelector('dialog')).toBeNull());
  }
  expect(closed).toHaveBeenCalledTimes(2);
  // The second dialog remembers what has the focus when it opens, so this also fails if the first
  // one did not give it back.
  expect(document.activeElement).toBe(opener);
  opener.remove();
});

// Typing sets `isTyped`, which is asked in two places: the `cancel` listener for modal dialogs and
// the `keydown` listener for the others.
test.each([true, false])('Escape takes away nothing that was typed (modal: %s)', async (isModal) => {
  const field = document.createElement('input');
  const dialog = openDialog({ content: field, isModal });
  await userEvent.type(field, 'Old well');
  await userEvent.keyboard('{Escape}');
  expect(dialog.isOpen).toBe(true);
  // The cross calls `close()` directly, past both of these checks, and `isOpen` is false at once,
  // before the `close` event arrives.
  await userEvent.click(document.querySelector('.dialog-close')!);
  expect(dialog.isOpen).toBe(false);
});

test('the keyboard stays inside a modal dialog, and Enter presses the main button', async () => {
  const outside = document.body.appendChild(document.createElement('button'));
  const answer = showConfirm('Delete the note?', { buttons: ['Delete', 'Keep'] });
  // Four steps are more than the two buttons, so the focus has to go past the last one.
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
  // Opening again before this event has come would be another case: its listener would then find
  // the dialog open.
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce());
  dialog.setTitle('Results');
  dialog.open();
  expect(document.querySelector('#results h2')?.textContent).toBe('Results');
  // With `staysOnClose` the listener leaves the element in the page, so `remove()` has to take it
  // out itself.
  dialog.remove();
  expect(document.getElementById('results')).toBeNull();
});

/**
 * Brings what is moving to its end, so that places measured afterwards are final. `finish` throws
 * for an animation that repeats for ever.
 */
function finishAnimations(): void {
  for (const animation of document.getAnimations()) animation.finish();
}

test('a dialog opened again at once stays, above the others, and leaves the focus to its content', async () => {
  const input = document.createElement('input');
  // `open()` focuses the dialog itself only if nothing in it has `autofocus`. The OK button has
  // none, as it is not the main one.
  input.autofocus = true;
  const [first, second] = ['first', 'second'].map((id) =>
    openDialog({ id, isModal: false, content: id === 'first' ? input : '', buttons: [{ label: 'OK' }] }),
  );
  // The `close` event of the first call arrives after the second one. Its listener then sees an
  // open dialog and neither removes it nor gives the focus back. Opening also appends the element
  // anew, behind `second` in the page and so above it.
  first.close();
  first.open();
  // Long enough for the queued `close` event to arrive; without the wait the checks would run
  // before its listener.
  await new Promise((resolve) => setTimeout(resolve, 50));
  finishAnimations();
  expect(document.activeElement).toBe(input);
  const { left, bottom } = first.element.getBoundingClientRect();
  expect(first.element.contains(document.elementFromPoint(left + 30, bottom - 5))).toBe(true);
  first.remove();
  second.remove();
});

test('everything to press stays in reach on the smallest screen, whatever the texts and the place', async () => {
  await page.viewport(320, 568);
  const text = 'Right-of-way '.repeat(200);
  // Of 320 pixels, a left edge at 300 leaves 20. In the constructor the dialog has no size yet and
  // the place passes; `open()` measures again and drops it if the dialog sticks out.
  const position = { left: 300, top: 500 };
  const dialog = openDialog({ title: text, content: text, buttons: [{ label: 'OK' }], width: 700, position });
  finishAnimations();
  for (const button of dialog.element.querySelectorAll('button')) {
    const { x, y, width, height } = button.getBoundingClientRect();
    // `elementFromPoint` gives null outside the window and the upper element where something
    // covers the button, so this checks both.
    expect(document.elementFromPoint(x + width / 2, y + height / 2)).toBe(button);
  }
  dialog.remove();
  await page.viewport(390, 844);
});

test('who writes keeps the field in sight when the keyboard takes half of the page', async () => {
  keepFocusInSight();
  const form = document.createElement('form');
  form.style.cssText = 'position: fixed; inset: 0; overflow: auto';
  form.innerHTML = '<p style="height: 700px"></p><input><p style="height: 700px"></p>';
  document.body.append(form);
  const field = form.querySelector('input')!;
  field.focus();
  await page.viewport(390, 400);
  // The field lies below 700 pixels, in sight at a height of 844 but not at 400. Scrolling to the
  // nearest edge puts its bottom at about 400; the odd pixel allows for rounding.
  await vi.waitFor(() => expect(field.getBoundingClientRect().bottom).toBeLessThan(401));
  // When it goes, whoever has read on elsewhere stays there.
  form.scrollTo({ top: 0, behavior: 'instant' });
  // From 400 to 600 at the same width counts as the keyboard going, so `show` returns early. The
  // field is still focused and out of sight, so a scroll would show in `scrollTop`.
  await page.viewport(390, 600);
  await new Promise(requestAnimationFrame);
  expect(form.scrollTop).toBe(0);
  form.remove();
  await page.viewport(390, 844);
});

test('a notice over a dialog can be touched, and outlives it', async () => {
  // With `close` the notices are moved out by the listener of the `close` event, with `remove` by
  // the method itself. Either must happen before the element goes, or they would go with it.
  for (const close of ['close', 'remove'] as const) {
    const dialog = openDialog({ title: 'Notes', content: 'Text' });
    showToast('Sent');
    const toast = document.querySelector<HTMLElement>('.toast')!;
    finishAnimations();
    const { x, y } = toast.getBoundingClientRect();
    expect(document.elementFromPoint(x + 10, y + 10)).toBe(toast);
    dialog[close]();
    await vi.waitFor(() => expect(document.querySelector('dialog')).toBeNull());
    expect(toast.checkVisibility()).toBe(true);
    // Takes the notice away, so that the next round finds its own.
    toast.click();
  }
});

test('a question that nobody has called for lets the tap under way reach its button, and outlives a card that can not be drawn then', async () => {
  const takeFault = (event: Event) => event.stopImmediatePropagation();
  // The error thrown below is meant to happen. Caught here once, in the capture phase, it does not
  // reach listeners that would count it as a failure.
  addEventListener('error', takeFault, { capture: true, once: true });
  document.body.insertAdjacentHTML('beforeend', '<button id="save">Save</button>');
  const button = document.querySelector<HTMLElement>('#save')!;
  const press = (type: string) => button.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  press('pointerdown');
  afterTap(() => {
    throw new Error('Its template is broken');
  });
  showConfirm('Start a new session?');
  press('pointerup');
  // Between release and click the dialog must not be there yet, or it would lie over the button
  // being pressed.
  expect(document.querySelector('dialog')).toBeNull();
  press('click');
  await vi.waitFor(() => expect(document.querySelector('dialog')).not.toBeNull());
  document.querySelector('dialog')!.remove();
  button.remove();
});

test('a question is read out with the button that answers it', () => {
  for (const title of ['', 'Remove?']) {
    showConfirm('It is gone then.', { title });
    const dialog = document.querySelector('dialog')!;
    const words = ['aria-labelledby', 'aria-describedby'].map(
      (name) => document.getElementById(dialog.getAttribute(name) ?? '')?.textContent,
    );
    // Without a title the text becomes the label and there is no description: the missing
    // attribute finds no element and gives undefined.
    expect(words).toEqual(title ? [title, 'It is gone then.'] : ['It is gone then.', undefined]);
    dialog.remove();
  }
});

test('a toast goes by itself, and no more than three show at once', () => {
  // Has to come before the notices, whose timers would otherwise be real ones.
  vi.useFakeTimers();
  // The fourth call finds three removals waiting and runs the oldest, which takes away `one`.
  // Without a duration, `one` would stay for 2500 + 50 × 3 = 2650 ms.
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
