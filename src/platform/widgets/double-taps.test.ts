import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { ignoreStrayTaps } from './double-taps.ts';

test('the second half of a double tap does not reach what the first has put below the finger', async () => {
  ignoreStrayTaps();
  document.body.innerHTML = '<button id="open">Open</button><button id="cover" hidden>Close</button>';
  const [open, cover] = document.querySelectorAll('button');
  cover.style.cssText = 'position: fixed; inset: 0; width: 100%';
  const close = vi.fn();
  open.addEventListener('click', () => {
    cover.hidden = false;
  });
  for (const name of ['pointerdown', 'mousedown', 'click']) cover.addEventListener(name, close);
  await userEvent.dblClick(open);
  expect([cover.hidden, close.mock.calls.length]).toEqual([false, 0]);
  cover.click();
  expect(close).toHaveBeenCalledOnce();
  await new Promise((resolve) => setTimeout(resolve, 400));
  await userEvent.click(cover);
  expect(close).toHaveBeenCalledTimes(4);
});
