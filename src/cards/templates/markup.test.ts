/*
 * Puts what toElements makes of a card's markup into the live document and looks at the effect on
 * the page around it: computed styles, an opened popover, members of the document and the markup
 * that is left. The tests share document.body, which is emptied after each one.
 */
import { afterEach, expect, test } from 'vitest';
import { toElements } from './markup.ts';

afterEach(() => {
  document.body.replaceChildren();
});

test("the rules of a card's style sheet hold within the card only", () => {
  const card = document.createElement('div');
  card.append(
    toElements(`<p>own</p><style>
      @import "https://evil.test/a.css";
      p { color: rgb(1, 2, 3) } } p { color: rgb(4, 5, 6) } body { display: none }
      @media (min-width: 1px) { p { font-weight: 900 } }
    </style><svg><style>p { font-style: italic }</style></svg>`),
  );
  document.body.innerHTML = '<p>other</p>';
  document.body.append(card);
  // Relies on document order: the page's own paragraph was put in before the card.
  const [other, own] = Array.from(document.querySelectorAll('p'), (paragraph) => getComputedStyle(paragraph));
  expect([own.color, own.fontWeight]).toEqual(['rgb(1, 2, 3)', '900']);
  expect([other.color, other.fontWeight, other.fontStyle, getComputedStyle(document.body).display]).toEqual([
    'rgb(0, 0, 0)',
    '400',
    'normal',
    'block',
  ]);
  expect(card.querySelector('style')!.textContent).not.toContain('evil');
});

// Names of keyframes count for the whole document, and a later definition wins over an earlier
// one. Both ends of each animation are equal, so the opacity doesn't depend on when it is read.
test("a card's animations and popovers don't reach the app's own", () => {
  document.body.innerHTML = `<style>@keyframes waits { from, to { opacity: 0.5 } }</style>
    <p style="animation: waits 1s infinite">own</p><i style="animation: card-only 1s infinite"></i>`;
  document.body.append(
    toElements(`<style>@keyframes waits { from, to { opacity: 0 } } @keyframes card-only { from, to { opacity: 0 } }</style>
      <button popovertarget="login">Notes</button><div id="login" popover>Log in again</div>`),
  );
  const opacityOf = (selector: string) => getComputedStyle(document.querySelector(selector)!).opacity;
  expect([opacityOf('p'), opacityOf('i')]).toEqual(['0.5', '0']);
  document.querySelector('button')!.click();
  expect(document.querySelector(':popover-open')).toBeNull();
});

// Browsers expose images and forms by name as members of the document, ahead of built-in ones such
// as `cookie`. Inputs are not exposed like that, so theirs may stay.
test('no element takes the place of a member of the document, and no form is sent', () => {
  document.body.append(
    toElements(
      '<img name="cookie"><form name="head" action="https://evil.test"><input name="title"><button formaction="/x">Go</button></form>',
    ),
  );
  expect([typeof document.cookie, document.head.nodeName]).toEqual(['string', 'HEAD']);
  expect(document.body.innerHTML).toBe('<img><form><input name="title"><button>Go</button></form>');
});
