import { type Component, options, type VNode } from 'preact';
import 'preact/hooks';

/**
 * Drawing at once: when a state change returns, the page shows it. That holds also for a change made in a mount or
 * update hook, because hooks run only when the drawing that caused them is through; the view library by itself would
 * merely queue such a change. A change made while differences are still being worked out (in a render function) is
 * drawn as soon as the page is whole again.
 */

/** What the view library keeps on a drawn view, under the names of its pinned version. */
type DrawnView = Component & {
  /** Hooks and callbacks due after the drawing. */
  __h: (() => void)[];
  /** The element that holds the view; nothing once the view is gone. */
  __P?: Element | null;
  __v: VNode;
};

interface LibraryHooks {
  /** Called before the differences of one node are worked out. */
  __b?(node: VNode): void;
  /** Called when a drawing is in the page and the hooks of its views are due. */
  __c?(root: VNode, views: DrawnView[]): void;
  /** Hands an error to the nearest view that catches it. */
  __e(error: unknown, node: VNode): void;
}

const library = options as unknown as LibraryHooks;
const beforeNode = library.__b;
const runLayoutEffects = library.__c;

let isComparing = false;
let isDrawing = false;
const finished: [root: VNode, views: DrawnView[]][] = [];
let postponedDrawing: (() => void) | undefined;
let passiveEffects: (() => void) | undefined;

function runHooks(root: VNode, views: DrawnView[]): void {
  // A change within a hook draws the view anew, which must not run the same hooks again.
  const due = views
    .filter((view) => view.__P)
    .map((view) => {
      const own = Object.create(view, { __h: { value: view.__h, writable: true } }) as DrawnView;
      view.__h = [];
      return { view, own };
    });
  runLayoutEffects?.(
    root,
    due.map(({ own }) => own),
  );
  for (const { view, own } of due) {
    try {
      for (const callback of own.__h) callback.call(view);
    } catch (error) {
      library.__e(error, view.__v);
    }
  }
}

function runPassiveEffects(): void {
  const run = passiveEffects;
  passiveEffects = undefined;
  run?.();
}

function redraw(draw: () => void): void {
  isDrawing = true;
  try {
    draw();
  } finally {
    isDrawing = false;
    isComparing = false;
    for (let next = finished.shift(); next; next = finished.shift()) runHooks(...next);
    runPassiveEffects();
  }
}

function drawPostponed(): void {
  const draw = postponedDrawing;
  postponedDrawing = undefined;
  if (draw) redraw(draw);
}

library.__b = (node) => {
  isComparing = true;
  beforeNode?.(node);
};

library.__c = (root, views) => {
  isComparing = false;
  const due = views.splice(0);
  if (isDrawing) {
    finished.push([root, due]);
    return;
  }
  drawPostponed();
  runHooks(root, due);
  runPassiveEffects();
};

options.debounceRendering = (draw) => {
  if (!isComparing) {
    redraw(draw);
    return;
  }
  postponedDrawing = draw;
  queueMicrotask(drawPostponed);
};

options.requestAnimationFrame = (run) => {
  passiveEffects = run;
};
