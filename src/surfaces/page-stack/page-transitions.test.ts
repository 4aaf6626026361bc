/*
 * Drives PageTransitions on real elements and lets the style sheet's animations run. Wrappers have
 * a size and are attached to the document, because run treats a page without a running animation
 * as finished at once. Each test starts with a fresh wrapper of three pages whose first page is
 * shown. Moves end later, through a callback or a change in the document, whereas refusals can be
 * checked straight after the call.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { animationOf } from './animations.ts';
import { leavePage, PageTransitions } from './page-transitions.ts';

let wrapper: HTMLElement;

function makeWrapper(pages = 3): HTMLElement {
  const element = document.createElement('div');
  element.className = 'pt-wrapper';
  element.style.cssText = 'width: 200px; height: 100px';
  for (let number = 1; number <= pages; number++) {
    // The blanks around "+1" and the capitals of "TRUE" are deliberate input for followTrigger.
    // The class "own" stands for a page's own styling, which must survive each move.
    element.innerHTML += `<div class="pt-page own" id="page${number}">${number}
      <a class="pt-trigger" data-goto=" +1 " data-animation="1" data-remove="TRUE"></a></div>`;
  }
  document.body.append(element);
  // Binding comes after the loop, since each innerHTML += parses the markup anew and replaces the
  // elements of earlier rounds, along with any listeners and saved classes.
  PageTransitions.bindTriggers(element);
  return element;
}

/**
 * Lists every page marked as current, so a second one left marked would show up too. The default
 * is read at each call and thus follows the wrapper of the running test.
 */
const shown = (element = wrapper) =>
  PageTransitions.getChildPages(element)
    .filter((page) => page.classList.contains('pt-page-current'))
    .map(({ id }) => id);

beforeEach(() => {
  vi.restoreAllMocks();
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  // The ids repeat from wrapper to wrapper and getElementById gives the first match, so leftovers
  // would catch the lookups of the next test.
  document.body.replaceChildren();
  wrapper = makeWrapper();
});

test('each of the 69 animations moves both pages and comes to an end by itself', async () => {
  const numbers = Array.from({ length: 69 }, (_, index) => index + 1);
  const begin = performance.now();
  // All moves run side by side in wrappers of their own, so the test lasts about as long as the
  // longest one, not the sum of 69.
  const moves = numbers.map(async (number) => {
    const element = makeWrapper(2);
    const ended = new Promise<void>((resolve) => {
      PageTransitions.gotoPageNumber(2, number, element, resolve);
    });
    const pages = PageTransitions.getChildPages(element);
    const moving = pages.map((page) => page.getAnimations().length);
    await ended;
    return { number, moving, classes: pages.map(({ className }) => className) };
  });
  expect(await Promise.all(moves)).toEqual(
    numbers.map((number) => ({
      number,
      moving: [1, 1],
      classes: ['pt-page own', 'pt-page own pt-page-current'],
    })),
  );
  // The longest animation takes a second; an earlier end would mean that it was cut short.
  expect(performance.now() - begin).toBeGreaterThan(990);
  expect([animationOf(0), animationOf(70)]).toEqual([undefined, undefined]);
});

test('a wrapper that is moving drops whatever is asked of it, and already names the new page', async () => {
  const dropped = vi.fn();
  // From index 0, "+2" leads to index 2, which is page 3; "1-2-3" lets chance pick one of three
  // animations.
  const ended = new Promise<void>((resolve) => PageTransitions.movePages('+2', '1-2-3', wrapper, resolve));
  PageTransitions.gotoPageNumber(1, 1, wrapper, dropped);
  expect(PageTransitions.getCurrentPageNumber(wrapper)).toBe(3);
  expect(PageTransitions.addPage(1, wrapper)).toBeUndefined();
  expect(PageTransitions.removePage(2, wrapper)).toBeUndefined();
  await ended;
  expect(shown()).toEqual(['page3']);
  // Page 3 is already shown, so goTo calls back at once. A count of one therefore also proves that
  // the dropped move never called back.
  PageTransitions.gotoPageId('page3', 1, wrapper, dropped);
  expect(dropped).toHaveBeenCalledTimes(1);
});

test.each([
  ['page 0', () => PageTransitions.gotoPageNumber(0, 1, wrapper), 'Page 0 does not exist.'],
  ['an unknown id', () => PageTransitions.gotoPageId('nowhere', 1, wrapper), 'Page 0 does not exist.'],
  ['past the end', () => PageTransitions.movePages(5, 1, wrapper), 'Page 6 does not exist.'],
  ['no number', () => PageTransitions.gotoPageNumber('x', 1, wrapper), "'data-goto' attribute invalid"],
  [
    'no animation',
    () => PageTransitions.gotoPageNumber(2, '', wrapper),
    "'data-animation' attribute invalid",
  ],
  ['animation 70', () => PageTransitions.gotoPageNumber(2, 70, wrapper), 'should not be greater than 69'],
  ['no wrapper', () => PageTransitions.gotoPageNumber(2, 1, document.body), 'Page wrapper not found.'],
])('a move is refused: %s', (_what, move, message) => {
  move();
  expect(console.debug).toHaveBeenCalledWith(expect.stringContaining(message));
  expect(shown()).toEqual(['page1']);
});

test('pages come and go without changing the one that is shown', () => {
  const heard = vi.fn();
  const first = PageTransitions.addPage(1, wrapper, { id: 'new', class: 'own', listener: heard })!;
  // An endless position lies past the last index, so the page goes to the end.
  PageTransitions.addPage(Number.POSITIVE_INFINITY, wrapper, {
    fullHtml: '<section id="last"><img src="x" onerror="alert()"></section>',
  });
  const ids = () => PageTransitions.getChildPages(wrapper).map(({ id }) => id);
  expect(ids()).toEqual(['new', 'page1', 'page2', 'page3', 'last']);
  expect(wrapper.querySelector('[onerror]')).toBeNull();
  // The page put in front moved the shown one from index 0 to 1, hence number 2 with the same page
  // on view.
  expect([shown(), PageTransitions.getCurrentPageNumber(wrapper)]).toEqual([['page1'], 2]);
  expect(PageTransitions.removePage('page1', wrapper)).toBeUndefined();
  expect(PageTransitions.removePage(1, wrapper)).toBe(first);
  // Removing the same page again doesn't call the listener twice, as its entry was deleted the
  // first time.
  PageTransitions.removePage(first, wrapper);
  expect(heard).toHaveBeenCalledTimes(1);
  expect(PageTransitions.getCurrentPageNumber(wrapper)).toBe(1);
});

test('a trigger leads on and removes the page it stood on', async () => {
  const trigger = wrapper.querySelector<HTMLElement>('#page1 .pt-trigger')!;
  trigger.click();
  await vi.waitFor(() => expect(trigger.isConnected).toBe(false));
  // Page 2 was at index 1 and drops to 0 once page 1 is gone.
  expect([shown(), PageTransitions.getCurrentPageIndex(wrapper)]).toEqual([['page2'], 0]);
});

test('an animation that never ends, or never begins, does not block the wrapper', async () => {
  const done = vi.fn();
  const endless = document.createElement('style');
  // With 60 seconds no animationend comes in time, so the limit of 1500 milliseconds ends the
  // move.
  endless.textContent = '.pt-page { animation-duration: 60s !important }';
  document.body.append(endless);
  PageTransitions.gotoPageNumber(2, 1, wrapper, done);
  await vi.waitFor(() => expect(done).toHaveBeenCalledTimes(1));
  endless.textContent = '.pt-page { animation: none !important }';
  PageTransitions.gotoPageNumber(3, 1, wrapper, done);
  // Without animations, finish runs inside the call itself, so nothing has to be awaited.
  expect(done).toHaveBeenCalledTimes(2);
  expect(shown()).toEqual(['page3']);
});

test('the first page of an empty wrapper is shown, and can be left again', async () => {
  const empty = makeWrapper(0);
  const page = PageTransitions.addPage(1, empty, { id: 'only' })!;
  expect(shown(empty)).toEqual(['only']);
  const next = PageTransitions.addPage(2, empty, { id: 'next' })!;
  PageTransitions.gotoPageNumber(2, 68, empty);
  // The wrapper is still moving, so this waits in atRest; then "next" is the shown page and the
  // one before it comes back.
  leavePage(next, 69);
  await vi.waitFor(() => expect(next.isConnected).toBe(false));
  expect(shown(empty)).toEqual(['only']);
  // With no other page to go to, leavePage takes the current mark off first, since removePage
  // refuses a page that carries it.
  leavePage(page, 69);
  expect(empty.childElementCount).toBe(0);
});
