/*
 * Drives the menu in a real page layout: a button is the surface, real clicks and pointer events
 * open, use and close the menu, and two spies record what the selection callback and the command
 * event receive. Each test builds its own menu through openMenu, after beforeEach has put a fresh
 * page and a fresh registry in place. Most checks read the visible page, the rest ask the menu for
 * its state or look at the order of the calls.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { QelEvent } from '../../foundation/events/event.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { MenuBalloon, type MenuSettings } from './menu-balloon.ts';

const find = (selector: string) => document.querySelector<HTMLElement>(selector);
/**
 * Hidden items drop out through checkVisibility, and lines do too, because an hr doesn't carry the
 * item class.
 */
const shown = () =>
  [...document.querySelectorAll<HTMLElement>('.balloon .balloon-menu-item')]
    .filter((item) => item.checkVisibility())
    .map(({ textContent }) => textContent);
const touch = (text: string) =>
  [...document.querySelectorAll<HTMLElement>('.balloon-menu-item')]
    .find((item) => item.textContent === text)!
    .click();

const announced = vi.fn();
const chosen = vi.fn();

/**
 * Items go in before init, since init marks the initially selected position and needs an item to
 * be there. The click then opens the menu through the listener that init has bound.
 */
function openMenu(settings: Partial<MenuSettings> = {}, items = ['a', 'b', 'c']): MenuBalloon {
  const menu = new MenuBalloon({ surfaceId: 'button', selectCallback: chosen, ...settings });
  for (const text of items) menu.addItem({ text, id: text, data: `data of ${text}` });
  menu.init();
  find('#button')!.click();
  return menu;
}

// The event must be registered before a menu is built, because the constructor looks it up once.
// The margins leave room above and to the left of the button for the balloon.
beforeEach(() => {
  vi.clearAllMocks();
  document.body.innerHTML = '<button id="button" style="margin: 200px 0 0 300px">Menu</button><p>Page</p>';
  const registry = publishApplication(buildApplicationContext({ id: 'MX' } as any), '');
  const event = new QelEvent();
  event.addCallback(announced);
  registry.addObject('CommandExecuteEvent', event);
});

test('an item that is touched is announced, handed on, and closes the menu unless it is told not to', () => {
  const own = vi.fn();
  const menu = openMenu();
  menu.insertItem({ text: 'stays', hideMenuOnClick: false, onClick: own }, 1);
  menu.addCommand({ text: 'More', id: 'more', data: 'all' });
  expect(shown()).toEqual(['a', 'stays', 'b', 'c', 'More']);
  touch('stays');
  expect(own).toHaveBeenCalledWith([]);
  expect(menu.isOpen()).toBe(true);
  touch('More');
  expect(menu.isOpen()).toBe(false);
  find('#button')!.click();
  touch('b');
  expect(chosen.mock.calls).toEqual([[[]], ['all'], ['data of b']]);
  // The first announcement is dropped from the comparison: the item "stays" has no id of its own,
  // so it was announced with a generated one.
  expect(announced.mock.calls.map(([event]) => [event.command.id, event.source]).slice(1)).toEqual([
    ['more', 'button'],
    ['b', 'button'],
  ]);
  expect(document.querySelectorAll('.balloon, [id^=balloonmenu]')).toHaveLength(0);
});

test('items are found by place, text and id, also after others have come and gone', () => {
  const menu = openMenu({ selectable: true, selected: 1 });
  menu.insertItem({ text: '', isBreak: true }, 0);
  menu.insertItem({ text: 'first', id: 'f' }, -5);
  // The mark began at 1 on "b". The line put in at 0 moves it to 2, and the position -5, taken as
  // 0, moves it to 3.
  expect(menu.attr('selected')).toBe(3);
  menu.hideItem(2);
  menu.removeItem('c');
  menu.disableItemById('f');
  touch('first');
  expect(chosen).not.toHaveBeenCalled();
  menu.enableItem('first');
  expect(menu.changeItemById('f', { text: 'renamed' })).toBe(true);
  expect(menu.changeItem('first', { text: 'x' })).toBe(false);
  expect(shown()).toEqual(['renamed', 'b']);
  menu.selectItem(0, false);
  expect([chosen.mock.calls.length, menu.attr('selected')]).toEqual([0, 0]);
  // Four entries are left, at 0 to 3, counting the line and the hidden "a". Position 4 is
  // therefore empty and takes the mark away.
  menu.selectItem(4);
  expect(menu.attr('selected')).toBeNull();
  menu.attr('selectable', false);
  expect(menu.attr('selectable')).toBe(false);
  menu.clear();
  expect(menu.getItems()).toEqual([]);
});

test('a table has a row for each item below its headers', () => {
  const menu = openMenu({ isTable: true, headers: ['Title', 'Description'], width: 300 }, []);
  menu.addItem({ text: ['Owner', '<b>Names</b>'], id: 'o' });
  menu.addItem({ text: ['Parcel', 'Numbers'] });
  // Position 0 means "Owner", as the header row isn't among the items.
  menu.removeItemByIndex(0);
  const rows = [...document.querySelectorAll('tr')].map((row) =>
    [...row.children].map(({ textContent }) => textContent),
  );
  expect(rows).toEqual([
    ['Title', 'Description'],
    ['Parcel', 'Numbers'],
  ]);
});

test.each([
  ['a'.repeat(30), 'a'.repeat(30), ''],
  ['a'.repeat(31), `${'a'.repeat(27)}...`, 'a'.repeat(31)],
])('a header of many letters is cut: %s', (header, text, title) => {
  openMenu({ header });
  expect(find('.balloon-menu-header')).toMatchObject({ textContent: text, title, hidden: false });
});

test('a touch elsewhere closes the menu, and it always lies within the page', () => {
  const menu = openMenu({ positions: 'left' }, ['a long text', 'b']);
  const box = find('.balloon')!.getBoundingClientRect();
  expect(box.right).toBeLessThanOrEqual(find('#button')!.getBoundingClientRect().left);
  find('.balloon')!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  expect(menu.isOpen()).toBe(true);
  find('p')!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  expect(menu.isOpen()).toBe(false);
});
