/*
 * Checks the context menu through real DOM events: a long press, a tap on an item, a press
 * elsewhere, a resize and a right click. Each test hangs its menus on the same fresh element,
 * drives the hold with fake timers, and reads the outcome from the panel's hidden flag, class
 * names and measured place. The measured places need an environment that does layout.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { contextmenu, type MenuItem, type MenuRoot } from './context-menu.ts';

let element: HTMLElement;
/**
 * Counts on over all tests, so that no menu gets a used name: a second menu under a present name
 * would bring no items.
 */
let menus = 0;

beforeEach(() => {
  vi.useFakeTimers();
  element = document.createElement('div');
  document.body.append(element);
});

// Panels are not removed with the element, so they are taken away by their class.
afterEach(() => {
  vi.useRealTimers();
  element.remove();
  for (const panel of document.querySelectorAll('.b-m-mpanel')) panel.remove();
});

/**
 * Without places the touch list is empty, as when the last finger is lifted.
 */
function touch(type: string, ...places: [number, number][]): void {
  const touches = places.map(
    ([x, y], identifier) =>
      new Touch({ identifier, target: element, clientX: x, clientY: y, pageX: x, pageY: y }),
  );
  element.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, touches }));
}

function makeMenu(items: MenuItem[], options = {}): MenuRoot {
  const alias = `menu${++menus}`;
  contextmenu([element], { alias, width: 100, items, ...options });
  return document.getElementById(alias) as MenuRoot;
}

const itemOf = (root: MenuRoot, text: string) =>
  [...root.querySelectorAll<HTMLElement>('[role=menuitem]')].find(({ textContent }) => textContent === text)!;

test.each([
  ['rests', () => {}, true],
  ['trembles', () => touch('touchmove', [107, 205]), true],
  ['moves', () => touch('touchmove', [115, 200]), false],
  ['leaves', () => touch('touchend'), false],
  ['gets a second one', () => touch('touchstart', [100, 200], [200, 200]), false],
])('a finger that %s opens the menu: %s', (_what, act, isOpen) => {
  const root = makeMenu([{ alias: 'a', text: 'Delete' }]);
  // The act comes 500 ms into the hold, and the check at 1100 ms. A shift of 7 and 5 pixels still
  // counts as resting, one of 15 does not.
  touch('touchstart', [100, 200]);
  vi.advanceTimersByTime(500);
  act();
  vi.advanceTimersByTime(600);
  expect(root.hidden).toBe(!isOpen);
  if (!isOpen) return;
  // Above the finger, which hides what lies below it.
  const { left, bottom } = root.getBoundingClientRect();
  // From the touch at 100, 200 the menu keeps 12 pixels to the right and 12 up.
  expect([left, bottom]).toEqual([112, 188]);
  document.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  expect(root.hidden).toBe(true);
  root.showMenu({ pageX: 100, pageY: 200 }, element);
  dispatchEvent(new Event('resize'));
  expect(root.hidden).toBe(true);
});

test('a touch runs an item at once, what is disabled rests, and a second menu of that name brings no items', () => {
  const run = vi.fn();
  const root = makeMenu([
    { alias: 'a', text: 'Zoom', action: () => run('a') },
    { alias: 'b', text: 'Delete', action: () => run('b') },
  ]);
  contextmenu([element], { alias: root.id, items: [{ alias: 'c', text: 'More' }] });
  expect(root.childElementCount).toBe(2);
  const touchItem = (text: string) =>
    itemOf(root, text).dispatchEvent(new TouchEvent('touchstart', { bubbles: true, cancelable: true }));
  root.applyrule({ name: 'b', disable: true, items: ['b'] });
  root.showMenu({ pageX: 10, pageY: 10 }, element);
  touchItem('Delete');
  expect([run.mock.calls, root.hidden]).toEqual([[], false]);
  touchItem('Zoom');
  expect([run.mock.calls, root.hidden]).toEqual([[['a']], true]);
  // The same rule once more changes nothing, one without a name does.
  root.applyrule({ name: 'b', disable: true, items: ['a'] });
  expect(itemOf(root, 'Zoom').className).toBe('b-m-item');
  // This rule takes the place of the former one, and its empty list leaves Delete enabled again.
  root.applyrule({ name: '', disable: true, items: [] });
  expect(itemOf(root, 'Delete').className).toBe('b-m-item');
});

test('a menu keeps inside of the page, and stays closed when its owner says so', () => {
  const root = makeMenu([{ alias: 'a', text: 'Delete' }]);
  // At a width of 100, a menu starting 20 pixels before the edge would stick out by 80.
  root.showMenu({ pageX: document.body.clientWidth - 20, pageY: innerHeight - 5 }, element);
  const { right, bottom } = root.getBoundingClientRect();
  expect(right).toBeLessThanOrEqual(innerWidth);
  expect(bottom).toBeLessThanOrEqual(innerHeight);

  const refused = makeMenu([{ alias: 'a', text: 'Delete' }], { onContextMenu: () => false });
  // False means that a listener cancelled the event, so the browser's own menu stays away too. An
  // event that isn't cancelable would give true regardless.
  expect(element.dispatchEvent(new MouseEvent('contextmenu', { cancelable: true }))).toBe(false);
  expect(refused.hidden).toBe(true);
});
