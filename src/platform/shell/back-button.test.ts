/*
 * Checks which of several open elements gets the back button. Each test opens boxes that register
 * through `takeBackButton` and log their name, fires one `backbutton` event and expects exactly
 * one name. The page needs real layout, since positions and stacking decide.
 */
import { afterEach, expect, test } from 'vitest';
import { takeBackButton } from './back-button.ts';

const ends: (() => void)[] = [];

afterEach(() => {
  // `splice(0)` empties the list as it hands it over, so no registration is ended again after a
  // later test.
  for (const end of ends.splice(0)) end();
  document.body.replaceChildren();
});

/** Opens 100 pixels of width there, and notes when the back button is theirs. */
function open(name: string, left: number, height: number, log: string[]): HTMLElement {
  const element = document.createElement('div');
  element.style.cssText = `position: fixed; left: ${left}px; top: 0; width: 100px; height: 50px; z-index: ${height}`;
  document.body.append(element);
  ends.push(takeBackButton(element, () => log.push(name)));
  return element;
}

test.each([
  [
    'the menu beside a step',
    [
      ['step', 200, 50],
      ['menu', 0, 30],
    ],
    'menu',
  ],
  [
    'a list that covers a card which came later',
    [
      ['list', 0, 20],
      ['card', 50, 12],
    ],
    'list',
  ],
  [
    'the newest of two on one level',
    [
      ['first', 0, 12],
      ['second', 0, 12],
    ],
    'second',
  ],
] as const)('the back button belongs to %s', (_what, opened, owner) => {
  const log: string[] = [];
  for (const [name, left, height] of opened) open(name, left, height, log);
  document.dispatchEvent(new Event('backbutton'));
  expect(log).toEqual([owner]);
});

test('the back button belongs to a modal, also when a card comes beside it later', () => {
  const log: string[] = [];
  // The mark is set after registering and still counts, because heights are read when the button
  // is pressed. It makes the modal cover the card, which it doesn't touch.
  open('modal', 0, 60, log).ariaModal = 'true';
  open('late card', 200, 12, log);
  document.dispatchEvent(new Event('backbutton'));
  expect(log).toEqual(['modal']);
});
