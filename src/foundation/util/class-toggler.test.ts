/*
 * Checks that events toggle a class and that remembered toggles survive a new rendering. The
 * remembered states live in the module, by element id, and outlast each test, so tests that render
 * `notes` share its entry; clearing the page doesn't clear them.
 */
import { afterEach, expect, test } from 'vitest';
import { CssClassToggler } from './class-toggler.ts';

afterEach(() => {
  document.body.innerHTML = '';
});

/** Renders a section anew, as a template does, and sets its toggle up. */
function render(params?: { saveState: boolean | string }, classToMatch?: string) {
  // The first paragraph has the class `head` too, but `h2.head` doesn't find it, so it is no
  // button.
  document.body.innerHTML = `<div class="card"><section id="notes"><h2 class="head">Notes</h2><p class="head body">Text</p>
    <p class="body">More</p></section></div>`;
  const root = document.querySelector('.card')!;
  // The card is passed as the root because a selector in `saveState` is matched from there
  // upwards.
  CssClassToggler.setupToggle('h2.head', 'closed', classToMatch, 'section', null, root, params);
  return {
    tap: () => document.querySelector<HTMLElement>('h2')!.click(),
    closed: () => [...document.querySelectorAll('.closed')].map((element) => element.tagName),
  };
}

test('each tap toggles the nearest section, and a new rendering forgets it', () => {
  const section = render();
  section.tap();
  expect(section.closed()).toEqual(['SECTION']);
  section.tap();
  expect(section.closed()).toEqual([]);
  section.tap();
  // The section was left closed, but without `saveState` nothing was stored.
  expect(render().closed()).toEqual([]);
});

test('a remembered toggle comes back until the user takes it back', () => {
  render({ saveState: true }).tap();
  const again = render({ saveState: true });
  expect(again.closed()).toEqual(['SECTION']);
  again.tap();
  // The second tap brought the state back to its default, so there is nothing to restore.
  expect(render({ saveState: true }).closed()).toEqual([]);
});

test('two buttons of one section bring it back together', () => {
  const renderButtons = () => {
    document.body.innerHTML = '<section id="photos"><button></button><button></button></section>';
    CssClassToggler.setupToggle('button', 'closed', null, 'section', null, null, { saveState: true });
    return document.querySelector('section')!;
  };
  // On the second rendering the first button restores the class; the other then finds the section
  // as remembered and must not fire, or it would open it again.
  renderButtons().querySelector('button')!.click();
  expect(renderButtons().className).toBe('closed');
});

test('only matching descendants are toggled when asked', () => {
  const section = render(undefined, '.body');
  section.tap();
  // The section itself stays untouched, since matching descendants replace it as the target.
  expect(section.closed()).toEqual(['P', 'P']);
});

test('a selector limits where toggles are remembered', () => {
  render({ saveState: '.other' }).tap();
  expect(render({ saveState: '.other' }).closed()).toEqual([]);
  // `closest` begins with the root itself, so the card matches its own selector, while `.other`
  // above matched nothing.
  render({ saveState: '.card' }).tap();
  expect(render({ saveState: '.card' }).closed()).toEqual(['SECTION']);
});
