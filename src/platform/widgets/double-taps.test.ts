/*
 * Presses one button that uncovers a second over the whole page, and counts the clicks that the
 * second one gets while `ignoreStrayTaps` listens. Touches go through the browser's debugging
 * protocol and clicks through `userEvent`, because `drop` passes over events made by a script.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { ignoreStrayTaps } from './double-taps.ts';

// Once for all cases: the listeners on the window are not taken off again.
beforeAll(ignoreStrayTaps);

/** `time` in milliseconds, as the finger has it: on a busy machine its taps arrive late. */
async function tap(element: HTMLElement, time: number): Promise<void> {
  const session = cdp() as { send(method: string, params: object): Promise<unknown> };
  // The protocol counts from the corner of the outer page, `getBoundingClientRect` from that of
  // the frame. With a frame drawn 195 pixels wide for an `innerWidth` of 390, the scale is 0.5,
  // and a centre at 100 lies 50 from the frame's edge.
  const frame = window.frameElement!.getBoundingClientRect();
  const scale = frame.width / innerWidth;
  const { left, top, width, height } = element.getBoundingClientRect();
  const point = {
    x: frame.left + (left + width / 2) * scale,
    y: frame.top + (top + height / 2) * scale,
  };
  // The protocol takes seconds, hence the division.
  const touch = (type: string, touchPoints: object[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: time / 1000 });
  await touch('touchStart', [point]);
  await touch('touchEnd', []);
}

const tapTwice = async (element: HTMLElement) => {
  // Both times come from one reading, so the taps are 200 ms apart, within `DOUBLE_TAP`, however
  // late they arrive.
  const time = Date.now();
  await tap(element, time);
  await tap(element, time + 200);
};

const clickTwice = async (element: HTMLElement) => {
  await userEvent.click(element);
  await userEvent.click(document.querySelector('#cover')!);
};

test.each([
  ['double tap', 'does not reach', tapTwice, 0],
  ['double click', 'does not reach', (element: HTMLElement) => userEvent.dblClick(element), 0],
  ['pair of quick clicks', 'reaches', clickTwice, 1],
])(
  'the second half of a %s %s what the first has put below the finger',
  async (_what, _how, press, times) => {
    document.body.innerHTML = '<button id="open">Open</button><button id="cover" hidden>Close</button>';
    const [open, cover] = document.querySelectorAll('button');
    cover.style.cssText = 'position: fixed; inset: 0; width: 100%';
    const close = vi.fn();
    open.addEventListener('click', () => {
      cover.hidden = false;
    });
    cover.addEventListener('click', close);
    await press(open);
    expect([cover.hidden, close.mock.calls.length]).toEqual([false, times]);
    // A script's click is not trusted and passes at once, and the mouse click after the wait
    // counts too: 0 becomes 2, 1 becomes 3.
    cover.click();
    await new Promise((resolve) => setTimeout(resolve, 400));
    await userEvent.click(cover);
    expect(close).toHaveBeenCalledTimes(times + 2);
  },
);
