/** Milliseconds after a finger was lifted in which its tap still reaches the page. */
const LATEST_CLICK = 350;

/** What the finger came down on. */
let pressed: Node | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let waiting: (() => void)[] = [];

function end(): void {
  clearTimeout(timer);
  pressed = undefined;
  const runs = waiting;
  waiting = [];
  // One that fails keeps no other one from its turn.
  for (const run of runs) queueMicrotask(run);
}

function endIn(milliseconds: number): void {
  if (!pressed) return;
  clearTimeout(timer);
  timer = setTimeout(end, milliseconds);
}

if (typeof window !== 'undefined') {
  // Ahead of whoever stops a stray tap on its way.
  const listen = (type: string, listener: (event: Event) => void) =>
    window.addEventListener(type, listener, true);
  listen('pointerdown', ({ target }) => {
    pressed = target as Node;
    clearTimeout(timer);
  });
  listen('pointerup', () => endIn(LATEST_CLICK));
  // Whoever is tapped hears of it first.
  listen('click', () => endIn(0));
  listen('pointercancel', end);
}

/**
 * Runs at once, or when the tap under way has reached its target; with a place, only a tap in there counts. A tap also takes the
 * focus from a field: if the field then showed an error, all below it would move away under the finger, and the tap would miss. It also
 * misses a button that is drawn anew while the finger lies on it.
 */
export function afterTap(run: () => void, place?: Node): void {
  if (pressed && (!place || place.contains(pressed))) waiting.push(run);
  else run();
}
