import { isSecondTap, isTap } from '../taps.ts';
import type { PixelPoint } from '../types.ts';

/** What the user's hands can do to a map. Pixels are relative to the map's top-left corner. */
export interface Touchable {
  canPan(): boolean;
  canZoom(): boolean;
  getZoom(): number;
  limitZoom(zoom: number): number;
  positionOf(event: MouseEvent): PixelPoint;
  /** Brings what is at `from` to `to`, at another zoom when one is given. The view stays in motion. */
  drag(from: PixelPoint, to: PixelPoint, zoom?: number): void;
  /** Shifts the picture by some pixels, and back with none. The view stays as it is, and nobody hears of it. */
  lean(across: number, down: number): void;
  /** The motion is over, if there was one. */
  rest(): void;
  /** Tells the map's listeners, and answers whether one of them took the event for itself, now or later. */
  announce(eventName: string, event: MouseEvent, at: PixelPoint, isSecondary?: boolean): () => boolean;
  /** Whether the event fell on the element of a custom overlay, which sees to its own input. */
  isOnOverlay(event: Event): boolean;
}

/** A press: one finger or the mouse, from down to up. */
interface Press {
  pointerId: number;
  time: number;
  start: PixelPoint;
  isTouch: boolean;
  isSecondary: boolean;
  onOverlay: boolean;
  isTaken: () => boolean;
  phase: 'still' | 'long' | 'pan';
  longPress?: ReturnType<typeof setTimeout>;
}

const LONG_PRESS = 500;
/** Wheel pixels for one zoom level, and the pause after which the view comes to rest at a whole level. */
const WHEEL = { level: 100, pause: 120 };
const LINE_HEIGHT = 33;
/** Time in which a zoom glides two thirds of the way that is left. */
const GLIDE = 55;

function distance(one: PixelPoint, other: PixelPoint): number {
  return Math.hypot(one.x - other.x, one.y - other.y);
}

function middle(one: PixelPoint, other: PixelPoint): PixelPoint {
  return { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 };
}

/** Turns the page's pointer and wheel events into movements of the map, and into the map's own pointer events. */
export class Gestures {
  private readonly fingers = new Map<number, PixelPoint>();
  private press?: Press;
  private lastTap?: { time: number; at: PixelPoint };
  private lastPointerType = '';
  /** Zoom at which the last pinch began. */
  private pinchedFrom?: number;
  private glide?: { anchor: PixelPoint; goal: number; frame: number; time: number };
  private wheelPause?: ReturnType<typeof setTimeout>;
  private readonly listening = new AbortController();

  constructor(
    private readonly map: Touchable,
    surface: HTMLElement,
  ) {
    const { signal } = this.listening;
    surface.addEventListener('pointerdown', (event) => this.down(event), { signal });
    surface.addEventListener('pointermove', (event) => this.hover(event), { signal });
    surface.addEventListener('pointerenter', (event) => this.cross('mouseover', event), { signal });
    surface.addEventListener('pointerleave', (event) => this.cross('mouseout', event), { signal });
    surface.addEventListener('contextmenu', (event) => this.contextMenu(event), { signal });
    surface.addEventListener('wheel', (event) => this.wheel(event), { signal, passive: false });
    // A press goes on when it leaves the map, and its end must be heard wherever it comes: also above an element that
    // keeps the event for itself.
    const everywhere = { signal, capture: true };
    window.addEventListener('pointermove', (event) => this.move(event), everywhere);
    window.addEventListener('pointerup', (event) => this.up(event), everywhere);
    window.addEventListener('pointercancel', (event) => this.up(event), everywhere);
  }

  dispose(): void {
    this.listening.abort();
    this.stop();
    clearTimeout(this.press?.longPress);
  }

  /** Ends a gliding zoom where it is; the program sets the view now. */
  stop(): void {
    clearTimeout(this.wheelPause);
    if (this.glide) cancelAnimationFrame(this.glide.frame);
    this.glide = undefined;
  }

  private down(event: PointerEvent): void {
    const at = this.map.positionOf(event);
    this.lastPointerType = event.pointerType;
    this.finishGlide();
    this.fingers.set(event.pointerId, at);
    if (this.fingers.size > 1) {
      this.abandonPress(event);
      this.pinchedFrom ??= this.map.getZoom();
      return;
    }
    const onOverlay = this.map.isOnOverlay(event);
    const isSecondary = event.button === 2;
    const press: Press = {
      pointerId: event.pointerId,
      time: event.timeStamp,
      start: at,
      isTouch: event.pointerType !== 'mouse',
      isSecondary,
      onOverlay,
      isTaken: onOverlay ? () => true : this.map.announce('mousedown', event, at, isSecondary),
      phase: 'still',
    };
    this.press = press;
    if (press.isTouch && !onOverlay) {
      press.longPress = setTimeout(() => {
        press.phase = 'long';
        this.map.lean(0, 0);
        this.map.announce('rightclick', event, at, true);
      }, LONG_PRESS);
    }
  }

  private move(event: PointerEvent): void {
    const before = this.fingers.get(event.pointerId);
    if (!before) return;
    if (event.pointerType === 'mouse' && event.buttons === 0) {
      // The button was released where the page didn't hear of it.
      this.abandonPress(event);
      this.fingers.delete(event.pointerId);
      this.map.rest();
      return;
    }
    const at = this.map.positionOf(event);
    this.fingers.set(event.pointerId, at);
    if (this.fingers.size > 1) {
      this.pinch(event.pointerId, before, at);
      return;
    }
    const { press } = this;
    if (!press) {
      // One finger is left of a pinch: it goes on moving the map.
      if (this.map.canPan()) this.map.drag(before, at);
      return;
    }
    if (!this.isOverlays(press, event)) this.map.announce('mousemove', event, at, press.isSecondary);
    if (press.phase === 'pan') {
      if (!press.isTaken()) {
        this.map.drag(before, at);
        return;
      }
      press.phase = 'long';
      this.map.rest();
    }
    if (press.phase === 'still') this.wander(press, at);
  }

  /**
   * Whether a press tells itself to the overlay that it began on. A mouse that leaves the overlay does so no more: whatever
   * is dragged there would stand still, and never hear of its release.
   */
  private isOverlays({ onOverlay, isTouch }: Press, event: PointerEvent): boolean {
    return onOverlay && (isTouch || this.map.isOnOverlay(event));
  }

  /** The map stays under the finger from the first pixel on, though a short way may still end as a tap. */
  private wander(press: Press, at: PixelPoint): void {
    const [across, down] = [at.x - press.start.x, at.y - press.start.y];
    const isPan = !press.isSecondary && !press.isTaken() && this.map.canPan();
    if (isTap(press.start, at, press.isTouch ? 'touch' : 'mouse')) {
      if (isPan) this.map.lean(across, down);
      return;
    }
    clearTimeout(press.longPress);
    this.map.lean(0, 0);
    press.phase = isPan ? 'pan' : 'long';
    if (isPan) this.map.drag(press.start, at);
  }

  private up(event: PointerEvent): void {
    const at = this.fingers.get(event.pointerId);
    if (!at) return;
    this.fingers.delete(event.pointerId);
    if (this.fingers.size > 0) return;
    const { press } = this;
    this.press = undefined;
    if (!press) {
      this.endPinch(at);
      return;
    }
    clearTimeout(press.longPress);
    if (press.phase === 'pan') this.map.rest();
    if (this.isOverlays(press, event)) return;
    const isStill = press.phase === 'still';
    if (isStill) this.map.lean(0, 0);
    // A tap means what the finger came down on, which has wandered along with it.
    this.map.announce('mouseup', event, isStill ? press.start : at, press.isSecondary);
    const isTap = isStill && !press.onOverlay && !press.isSecondary && event.type === 'pointerup';
    if (isTap) this.tap(event, press);
  }

  private tap(event: PointerEvent, { start: at, time }: Press): void {
    this.map.announce('click', event, at);
    const { lastTap } = this;
    const isSecond = lastTap !== undefined && isSecondTap(at, lastTap.at, time - lastTap.time);
    this.lastTap = isSecond ? undefined : { time: event.timeStamp, at };
    if (!isSecond) return;
    const isTaken = this.map.announce('dblclick', event, at);
    // Listeners may take the event as late as in a timer of their own, which then runs before this one.
    setTimeout(() => {
      if (!isTaken() && this.map.canZoom()) this.zoomTo(at, Math.round(this.map.getZoom()) + 1);
    });
  }

  /** Another event ends the press, such as a second finger. Listeners hear of a release, which is marked as no tap. */
  private abandonPress(event: PointerEvent): void {
    const { press } = this;
    if (!press) return;
    this.press = undefined;
    clearTimeout(press.longPress);
    this.map.lean(0, 0);
    if (press.onOverlay && press.isTouch) return;
    const at = this.fingers.get(press.pointerId)!;
    const here = this.map.positionOf(event);
    const end = new PointerEvent('pointercancel', {
      pointerId: press.pointerId,
      pointerType: event.pointerType,
      clientX: event.clientX + at.x - here.x,
      clientY: event.clientY + at.y - here.y,
    });
    this.map.announce('mouseup', end, at);
  }

  private pinch(movedId: number, before: PixelPoint, at: PixelPoint): void {
    const others = [...this.fingers].filter(([id]) => id !== movedId);
    const other = others[0][1];
    const from = middle(before, other);
    const to = this.map.canPan() ? middle(at, other) : from;
    const stretch = distance(at, other) / Math.max(distance(before, other), 1);
    const zoom = this.map.canZoom() ? this.map.getZoom() + Math.log2(Math.max(stretch, 0.01)) : undefined;
    this.map.drag(from, to, zoom);
  }

  /** The view comes to rest at a whole zoom level, the next one already after a third of the way. */
  private endPinch(at: PixelPoint): void {
    const zoom = this.map.getZoom();
    const start = this.pinchedFrom ?? zoom;
    this.pinchedFrom = undefined;
    this.zoomTo(at, zoom > start ? Math.floor(zoom + 0.67) : Math.ceil(zoom - 0.67));
  }

  private hover(event: PointerEvent): void {
    if (this.fingers.size > 0 || event.pointerType === 'touch' || this.map.isOnOverlay(event)) return;
    this.map.announce('mousemove', event, this.map.positionOf(event));
  }

  private cross(eventName: 'mouseover' | 'mouseout', event: PointerEvent): void {
    if (event.pointerType !== 'touch') this.map.announce(eventName, event, this.map.positionOf(event));
  }

  /** A finger's long press is told by its own timer, since not every phone sends this event for it. */
  private contextMenu(event: MouseEvent): void {
    if (this.map.isOnOverlay(event)) return;
    event.preventDefault();
    if (this.lastPointerType === 'touch') return;
    this.map.announce('rightclick', event, this.map.positionOf(event), true);
  }

  private wheel(event: WheelEvent): void {
    if (!this.map.canZoom()) return;
    event.preventDefault();
    const pixels = event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? event.deltaY : event.deltaY * LINE_HEIGHT;
    // A pinch on a touch pad arrives as a wheel with the control key, in much smaller steps.
    const levels = -pixels / (event.ctrlKey ? WHEEL.level / 4 : WHEEL.level);
    const start = this.glide?.goal ?? this.map.getZoom();
    const at = this.map.positionOf(event);
    this.zoomTo(at, start + levels);
    clearTimeout(this.wheelPause);
    this.wheelPause = setTimeout(() => {
      const goal = this.glide?.goal ?? this.map.getZoom();
      this.zoomTo(at, levels > 0 ? Math.ceil(goal - 0.2) : Math.floor(goal + 0.2));
    }, WHEEL.pause);
  }

  /** Glides to a zoom; what is at the anchor stays there. A view that stops between two levels isn't at rest yet. */
  private zoomTo(anchor: PixelPoint, zoom: number): void {
    const goal = this.map.limitZoom(zoom);
    if (this.glide) {
      this.glide.anchor = anchor;
      this.glide.goal = goal;
      return;
    }
    if (goal === this.map.getZoom()) {
      this.map.rest();
      return;
    }
    this.glide = {
      anchor,
      goal,
      time: performance.now(),
      frame: requestAnimationFrame((time) => this.step(time)),
    };
  }

  private step(time: number): void {
    const { glide } = this;
    if (!glide) return;
    const zoom = this.map.getZoom();
    const part = 1 - Math.exp(-Math.max(time - glide.time, 1) / GLIDE);
    glide.time = time;
    const next = zoom + (glide.goal - zoom) * part;
    if (Math.abs(glide.goal - next) < 0.01) {
      this.finishGlide();
      return;
    }
    this.map.drag(glide.anchor, glide.anchor, next);
    glide.frame = requestAnimationFrame((now) => this.step(now));
  }

  private finishGlide(): void {
    const { glide } = this;
    if (!glide) return;
    cancelAnimationFrame(glide.frame);
    this.glide = undefined;
    this.map.drag(glide.anchor, glide.anchor, glide.goal);
    if (Number.isInteger(glide.goal)) this.map.rest();
  }
}
