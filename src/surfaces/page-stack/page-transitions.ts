import { isTrue } from '../../foundation/util/texts.ts';
import './page-transitions.css';
import { toElements } from '../../cards/templates/markup.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { debug } from '../../foundation/util/log.ts';
import { type Animation, animationOf } from './animations.ts';

/** An element, a list of which the first counts, or an element's id. */
type Place = Element | ArrayLike<Element> | string | null | undefined;

/** The number of an animation, or several numbers joined by "-", of which each move picks one. */
type AnimationChoice = number | string;

interface PageOptions {
  /** Kind of element; "div" without it. */
  tag?: string;
  id?: string;
  class?: string;
  /** Markup of the whole page, in place of the three others. */
  fullHtml?: string;
  /** Called when the page is removed. */
  listener?: () => void;
}

interface Stack {
  /** Position of the page that is shown or arriving. */
  current: number;
  isAnimating: boolean;
  /** Called at the end of the transition that is running. */
  atRest: (() => void)[];
}

const CURRENT = 'pt-page-current';

/** Milliseconds after which a transition is over in any case. The longest animation takes a second. */
const LONGEST = 1500;

const stacks = new WeakMap<Element, Stack>();
/** The classes of each page as they were when it was bound; every transition restores them. */
const savedClasses = new WeakMap<Element, string>();
const removalListeners = new Map<string, () => void>();

function find(place: Place): Element | undefined {
  if (typeof place === 'string') return document.getElementById(place) ?? undefined;
  return place instanceof Element ? place : (place?.[0] ?? undefined);
}

function stackOf(wrapper: Element): Stack {
  let stack = stacks.get(wrapper);
  if (!stack) {
    stack = { current: 0, isAnimating: false, atRest: [] };
    stacks.set(wrapper, stack);
  }
  return stack;
}

function pagesOf(element: Element | undefined): Element[] {
  return Array.from(element?.children ?? []).filter((child) => child.classList.contains('pt-page'));
}

function refuse(reason: string): void {
  debug(`Transition: ${reason}`);
}

const refuseAttribute = (name: string, value: unknown) =>
  refuse(`Invalid attribute configuration. \n\n '${name}' attribute invalid - ${value}`);

function chooseAnimation(choice: AnimationChoice): Animation | undefined {
  const numbers = String(choice).split('-');
  return animationOf(Number.parseInt(numbers[Math.floor(Math.random() * numbers.length)], 10));
}

function goTo(target: number, choice: AnimationChoice, wrapper: Element | undefined, callback?: () => void) {
  if (!choice) return refuseAttribute('data-animation', choice);
  if (Number.isNaN(target)) return refuseAttribute('data-goto', target);
  if (!wrapper?.classList.contains('pt-wrapper')) {
    return refuse('Invalid configuration. \n\n Page wrapper not found.');
  }
  const animation = chooseAnimation(choice);
  if (!animation) {
    return refuse(
      "Invalid 'data-animation' attribute configuration. Animation number should not be greater than 69",
    );
  }
  const pages = pagesOf(wrapper);
  if (!pages[target]) return refuse(`Page ${target + 1} does not exist.`);
  const stack = stackOf(wrapper);
  if (stack.isAnimating) return;
  const leaving = pages[stack.current];
  stack.current = target;
  // Somebody may have taken the page out that was shown.
  if (!leaving || leaving === pages[target]) {
    pages[target].classList.add(CURRENT);
    callSafely(callback);
  } else run(stack, animation, leaving, pages[target], callback);
}

function run(
  stack: Stack,
  animation: Animation,
  leaving: Element,
  arriving: Element,
  callback?: () => void,
): void {
  stack.isAnimating = true;
  arriving.classList.add(CURRENT, ...animation.arriving);
  leaving.classList.add(...animation.leaving);

  const moving = new Set([leaving, arriving]);
  const finish = () => {
    clearTimeout(limit);
    for (const page of [leaving, arriving]) page.removeEventListener('animationend', end);
    leaving.className = savedClasses.get(leaving) ?? '';
    arriving.className = `${savedClasses.get(arriving) ?? ''} ${CURRENT}`.trim();
    stack.isAnimating = false;
    callSafely(callback);
    for (const waiting of stack.atRest.splice(0)) callSafely(waiting);
  };
  const end = ({ currentTarget }: Event) => {
    moving.delete(currentTarget as Element);
    if (moving.size === 0) finish();
  };
  const limit = setTimeout(finish, LONGEST);
  for (const page of [leaving, arriving]) {
    // Nothing moves where the web view can't, where the user wants no motion, and where the page isn't drawn.
    if (page.getAnimations?.().length === 0) moving.delete(page);
    else page.addEventListener('animationend', end);
  }
  if (moving.size === 0) finish();
}

function followTrigger(trigger: Element): void {
  const wrapper = PageTransitions.getParentWrapper(trigger);
  const former = wrapper && stackOf(wrapper).current + 1;
  const animation = trigger.getAttribute('data-animation') ?? '';
  const target = trigger.getAttribute('data-goto')?.trim();
  const isRemoving = isTrue(trigger.getAttribute('data-remove'));
  const callback = isRemoving ? () => PageTransitions.removePage(former!, wrapper) : undefined;
  if (!target) goTo(Number.NaN, animation, wrapper, callback);
  else if (/^[+-]/.test(target)) PageTransitions.movePages(target, animation, wrapper, callback);
  else if (Number.parseInt(target, 10)) PageTransitions.gotoPageNumber(target, animation, wrapper, callback);
  else PageTransitions.gotoPageId(target, animation, wrapper, callback);
}

/**
 * Pages that lie over each other in a wrapper, of which one is shown. A wrapper is an element of the class "pt-wrapper",
 * its pages are its children of the class "pt-page", and elements of the class "pt-trigger" lead from one to another.
 * Page numbers count from 1. While a wrapper is moving, whatever else is asked of it is dropped.
 */
export const PageTransitions = {
  /** To be called once for each element: it makes what lies in it ready for use. */
  bindTriggers(element: Place): void {
    const root = find(element);
    if (!root) return;
    const all = [root, ...root.querySelectorAll('.pt-page, .pt-wrapper, .pt-trigger')];
    const having = (name: string) => all.filter(({ classList }) => classList.contains(name));
    for (const page of having('pt-page')) savedClasses.set(page, page.className);
    for (const wrapper of having('pt-wrapper')) {
      stacks.set(wrapper, { current: 0, isAnimating: false, atRest: [] });
      pagesOf(wrapper)[0]?.classList.add(CURRENT);
    }
    for (const trigger of having('pt-trigger')) {
      trigger.addEventListener('click', () => followTrigger(trigger));
    }
  },

  gotoPageNumber(
    pageNumber: number | string,
    animation: AnimationChoice,
    pageWrapper: Place,
    callback?: () => void,
  ) {
    goTo(Number.parseInt(String(pageNumber), 10) - 1, animation, find(pageWrapper), callback);
  },

  gotoPageId(pageId: string, animation: AnimationChoice, pageWrapper: Place, callback?: () => void): void {
    goTo(PageTransitions.getPageIndex(pageId, pageWrapper), animation, find(pageWrapper), callback);
  },

  movePages(
    numberOfPages: number | string,
    animation: AnimationChoice,
    pageWrapper: Place,
    callback?: () => void,
  ) {
    const wrapper = find(pageWrapper);
    const current = wrapper ? stackOf(wrapper).current : 0;
    goTo(current + Number.parseInt(String(numberOfPages), 10), animation, wrapper, callback);
  },

  /** Gives the new page, or nothing while the wrapper is moving. */
  addPage(position: number, pageWrapper: Place, options: PageOptions = {}): Element | undefined {
    const wrapper = find(pageWrapper);
    if (!wrapper) return undefined;
    const stack = stackOf(wrapper);
    if (stack.isAnimating) return undefined;

    const page = makePage(options);
    page.classList.add('pt-page');
    if (typeof options.listener === 'function') {
      const id = getGuid();
      page.setAttribute('data-listener', id);
      removalListeners.set(id, options.listener);
    }
    const pages = pagesOf(wrapper);
    const index = position - 1;
    if (pages.length === 0) wrapper.append(page);
    else if (index <= 0) pages[0].before(page);
    else if (index < pages.length) pages[index].before(page);
    else pages[pages.length - 1].after(page);
    if (pages.length > 0 && index <= stack.current) stack.current += 1;
    PageTransitions.bindTriggers(page);
    if (pages.length === 0) {
      stack.current = 0;
      page.classList.add(CURRENT);
    }
    return page;
  },

  /** Gives the removed page; nothing, and nothing happens, for the one that is shown and while the wrapper is moving. */
  removePage(page: number | Place, pageWrapper: Place): Element | undefined {
    const wrapper = find(pageWrapper);
    if (!wrapper) return undefined;
    const pages = pagesOf(wrapper);
    let found: Element | null | undefined;
    if (typeof page === 'number') found = pages[page - 1];
    else if (typeof page === 'string') found = wrapper.querySelector(`#${CSS.escape(page)}`);
    else found = find(page);
    const stack = stackOf(wrapper);
    if (!found || found.classList.contains(CURRENT) || stack.isAnimating) return undefined;

    const index = pages.indexOf(found);
    if (index >= 0 && index < stack.current) stack.current -= 1;
    const id = found.getAttribute('data-listener') ?? '';
    const listener = removalListeners.get(id);
    removalListeners.delete(id);
    callSafely(listener);
    found.remove();
    return found;
  },

  getParentWrapper(element: Place): Element | undefined {
    return find(element)?.closest('.pt-wrapper') ?? undefined;
  },

  getChildPages(element: Place): Element[] {
    return pagesOf(find(element));
  },

  getPageIndex(page: Place, pageWrapper?: Place): number {
    const found = find(page);
    if (!found) return -1;
    const wrapper = pageWrapper ? find(pageWrapper) : PageTransitions.getParentWrapper(found.parentElement);
    return pagesOf(wrapper).indexOf(found);
  },

  getPageNumber(page: Place, pageWrapper?: Place): number {
    const index = PageTransitions.getPageIndex(page, pageWrapper);
    return index < 0 ? -1 : index + 1;
  },

  getCurrentPageNumber(pageWrapper: Place): number {
    return PageTransitions.getCurrentPageIndex(pageWrapper) + 1;
  },

  getCurrentPageIndex(pageWrapper: Place): number {
    const wrapper = find(pageWrapper);
    return wrapper ? stackOf(wrapper).current : 0;
  },
};

function makePage({ tag = 'div', id, class: className, fullHtml }: PageOptions): Element {
  const given = fullHtml ? toElements(fullHtml).firstElementChild : null;
  if (given) return given;
  const page = document.createElement(tag);
  if (id) page.id = id;
  if (className) page.className = className;
  return page;
}

/** Runs the work as soon as the wrapper rests; each piece of work finds it at rest again. */
export function whenAtRest(wrapper: Element, work: () => void): void {
  const stack = stackOf(wrapper);
  if (stack.isAnimating) stack.atRest.push(() => whenAtRest(wrapper, work));
  else work();
}

/**
 * Takes a page away for good as soon as its wrapper rests. When it is the one that is shown, the page before it comes
 * back.
 */
export function leavePage(page: Element, animation: AnimationChoice): void {
  const wrapper = PageTransitions.getParentWrapper(page.parentElement);
  if (!wrapper) return;
  whenAtRest(wrapper, () => {
    const remove = () => PageTransitions.removePage(page, wrapper);
    const pages = pagesOf(wrapper);
    const index = pages.indexOf(page);
    if (index < 0) return;
    if (index !== stackOf(wrapper).current) remove();
    else if (pages.length > 1) goTo(index > 0 ? index - 1 : 1, animation, wrapper, remove);
    else {
      page.classList.remove(CURRENT);
      remove();
    }
  });
}

const bindDocument = () => PageTransitions.bindTriggers(document.documentElement);
if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', bindDocument);
else bindDocument();
