/** Milliseconds after a finger was lifted in which its tap still reaches the page. */
const LATEST_CLICK = 350;

let isTapping = false;
let timer: ReturnType<typeof setTimeout> | undefined;
let waiting: (() => void)[] = [];

function end(): void {
  clearTimeout(timer);
  isTapping = false;
  const runs = waiting;
  waiting = [];
  for (const run of runs) run();
}

function endIn(milliseconds: number): void {
  clearTimeout(timer);
  timer = setTimeout(end, milliseconds);
}

if (typeof document !== 'undefined') {
  const listen = (type: string, listener: () => void) => document.addEventListener(type, listener, true);
  listen('pointerdown', () => {
    isTapping = true;
    clearTimeout(timer);
  });
  listen('pointerup', () => endIn(LATEST_CLICK));
  // Whoever is tapped hears of it first.
  listen('click', () => endIn(0));
  listen('pointercancel', end);
}

/**
 * Runs at once, or when the tap under way has reached its target. A tap also takes the focus from a field: if the field
 * then showed an error, all below it would move away under the finger, and the tap would miss.
 */
export function afterTap(run: () => void): void {
  if (isTapping) waiting.push(run);
  else run();
}
