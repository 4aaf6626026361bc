/*
 * Tests the shake detection and the list of recent items. Motion is simulated by events on the
 * window, with fake timers where the pause matters. The list is checked for its order and limit,
 * and for coming back from its own XML.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { publish } from '../foundation/names/names.ts';
import { RecentList } from './recent-list.ts';
import { ShakeEvent } from './shake-event.ts';

afterEach(() => vi.useRealTimers());

function move(x: number, y = 0, z = 0): void {
  const event = new Event('devicemotion');
  window.dispatchEvent(Object.assign(event, { acceleration: { x, y, z } }));
}

// Anything but a number of at least 1 falls back to 50, also the text "20".
test.each([
  [undefined, 50, 50.5],
  [0, 50, 50.5],
  ['20', 50, 50.5],
  [20, 20, 20.5],
])('with a sensitivity of %s, a change of %s is no shake and one of %s is', (given, rest, shaken) => {
  const shake = new ShakeEvent({ ShakeSensitivity: given as number });
  const heard = vi.fn();
  shake.addCallback(heard);
  for (const change of [rest, shaken]) {
    // Starting and stopping each time sets the last reading back to zero, so both changes are
    // measured from rest.
    shake.startShake();
    // The axes add up to the change: for 50 they give 40 + 5 + 5, which doesn't exceed 50.
    move(change - 10, 5, -5);
    shake.stopShake();
  }
  move(1000);
  expect(heard).toHaveBeenCalledTimes(1);
});

test('one shake is told once, and the next one after a pause', () => {
  vi.useFakeTimers();
  const shake = new ShakeEvent();
  const heard = vi.fn();
  shake.addCallback(heard);
  shake.startShake();
  move(100);
  vi.advanceTimersByTime(100);
  move(-100);
  expect(heard).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(250);
  // 350 ms have passed, so the pause of 300 is over. The ignored reading wasn't kept, so the
  // change is from 100 to 0.
  move(0);
  expect(heard).toHaveBeenCalledTimes(2);
  shake.stopShake();
});

test('the last things used stand in front, and the oldest fall out', () => {
  const list = new RecentList(null, 3);
  // The second "a" comes without a value and keeps its old one; "d" then pushes out "b".
  for (const key of ['a', 'b', 'c', 'a', 'd'])
    list.used(key, key === 'a' && list.getSize() === 3 ? undefined : key);
  expect(list.getList()).toEqual([
    { key: 'd', value: 'd' },
    { key: 'a', value: 'a' },
    { key: 'c', value: 'c' },
  ]);
  // Already gone, so this changes nothing.
  list.remove('b');
  list.remove('a');
  expect(list.toXml()).toBe(
    '<MRUList><MRUItem><Key>d</Key><Value>d</Value></MRUItem><MRUItem><Key>c</Key><Value>c</Value></MRUItem></MRUList>',
  );
});

test('a stored list comes back as it was, with objects by the name of their class', () => {
  class Search {
    text = '';
    getClassName = () => 'Qel.Test.Search';
    serialize = () => this.text;
    deserialize(text: string) {
      this.text = text;
    }
  }
  // Reading finds the class by this name.
  publish('Qel.Test.Search', Search);
  const list = new RecentList();
  list.used('<b> & "c"', 'a < b');
  list.used('object', Object.assign(new Search(), { text: '<find what="x &amp; y"/>' }));
  list.used('bare');
  const xml = list.toXml();
  expect(xml).toContain("<Value Class='Qel.Test.Search' >");
  const read = new RecentList(xml).getList();
  expect(read.map(({ key }) => key)).toEqual(['bare', 'object', '<b> & "c"']);
  expect(read.map(({ value }) => (value as any)?.text ?? value)).toEqual([
    undefined,
    '<find what="x &amp; y"/>',
    'a < b',
  ]);
  expect(new RecentList(xml, 2).getSize()).toBe(2);
});
