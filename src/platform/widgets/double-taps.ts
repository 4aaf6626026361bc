/** Milliseconds within which a second tap belongs to the first: nobody has seen by then what that one has done. */
export const DOUBLE_TAP = 400;
/** Milliseconds that it takes to see something new and to aim at it. */
const REACTION = 150;
/** Pixels between the two. */
const NEAR = 30;

interface Tap {
  time: number;
  x: number;
  y: number;
  /** When its answer was on the screen. */
  answered: number;
}

const tapOf = ({ timeStamp: time, clientX: x, clientY: y }: MouseEvent): Tap => ({
  time,
  x,
  y,
  answered: time,
});

const belongTogether = (first: Tap | undefined, { time, x, y }: Tap): boolean =>
  first !== undefined &&
  (time - first.time < DOUBLE_TAP || time - first.answered < REACTION) &&
  Math.hypot(x - first.x, y - first.y) < NEAR;

/** The last click that was no second half. */
let counted: Tap | undefined;

/**
 * Whether a click is the second half of a double tap, for buttons to which that would mean something else: it would take back what the
 * first half has done, or answer the next question unread. Ask once for each click.
 */
export function isSecondHalf(click: MouseEvent): boolean {
  // Neither keys nor programs tap.
  if (click.detail === 0) return false;
  // A mouse tells by itself which clicks belong together.
  if ((click as PointerEvent).pointerType === 'mouse') return click.detail > 1;
  const tap = tapOf(click);
  const isSecond = belongTogether(counted, tap);
  if (!isSecond) counted = tap;
  return isSecond;
}

/** What follows from a press. */
const FOLLOWING = ['touchstart', 'pointerup', 'touchend', 'mousedown', 'mouseup', 'click'];

/** The control below the finger, or the whole map, whose parts come and go. */
function touchedBy(element: Element): Element {
  return element.closest('.wrapper-map, .map-control') ?? element.closest('button, a, label, li') ?? element;
}

/**
 * Cold fingers tap twice, and on a slow phone people tap again before they see an answer. Where the first tap has put something else
 * below the finger, such as a dialog, the ground beside it, or the map in place of a closed card, the second one does nothing from now on.
 */
export function ignoreStrayTaps(): void {
  let first: (Tap & { touched: Element }) | undefined;
  let isSecond = false;
  let isMouse = false;
  const drop = (event: Event) => {
    // Where taps follow each other fast, what the first one brings comes below the finger as late as between press and click.
    if (!isSecond || first!.touched.contains(event.target as Element) || !event.isTrusted) return;
    const { detail: clicks } = event as UIEvent;
    // Neither programs nor keys press before they click. A mouse tells by itself which clicks belong together.
    if (isMouse ? clicks < 2 : event.type === 'click' && clicks === 0) return;
    event.stopImmediatePropagation();
    // Nor does it set the focus, or follow a link.
    if (event instanceof MouseEvent) event.preventDefault();
  };
  const press = (event: PointerEvent) => {
    // A second finger belongs to the first one.
    if (!event.isPrimary) return;
    const tap = tapOf(event);
    isSecond = belongTogether(first, tap);
    isMouse = event.pointerType === 'mouse';
    if (!isSecond) first = { ...tap, touched: touchedBy(event.target as Element) };
    drop(event);
  };
  const awaitAnswer = () => {
    if (!first) return;
    const tap = first;
    tap.answered = Number.POSITIVE_INFINITY;
    requestAnimationFrame(() => {
      tap.answered = performance.now();
    });
  };
  window.addEventListener('pointerdown', press, true);
  for (const name of FOLLOWING) window.addEventListener(name, drop, true);
  window.addEventListener('click', awaitAnswer, true);
}
