import './balloon.css';
import { takeBackButton } from '../shell/back-button.ts';

export type Side = 'top' | 'right' | 'bottom' | 'left';

export interface BalloonOptions {
  /** A text is shown as it is; an element is moved into the balloon. */
  content: string | Node;
  /** Sides of the anchor on which it may open, the best first; without any, the one with the most room. */
  sides?: readonly Side[];
  /** Pixels; as wide as its content without it. */
  width?: number;
  className?: string;
  /** Pixels: how wide the pointer is where it leaves the balloon, and how long. */
  spikeGirth?: number;
  spikeLength?: number;
  /** Whether a touch elsewhere closes it; true unless told otherwise. */
  closesOutside?: boolean;
  /** Whether it closes when another one opens; false unless told otherwise. */
  closesForOthers?: boolean;
  zIndex?: number;
  /** Element that the open balloon is put into. */
  holder?: HTMLElement;
  onOpen?(box: HTMLElement): void;
  /** Once for each closing, by whatever means. */
  onClose?(balloon: Balloon): void;
}

/** Pixels that stay free at the edges of the page. */
const MARGIN = 8;

/** Pixels between a corner of the balloon and its pointer. */
const CORNER = 10;

const open = new Set<Balloon>();

const between = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/** A box that points at an element of the page. It is in the page only while it is open. */
export class Balloon {
  readonly element = document.createElement('div');
  readonly #body = document.createElement('div');
  readonly #spike = document.createElement('div');
  readonly #options: BalloonOptions;
  #anchor: Element | undefined;
  #listening: AbortController | undefined;
  #returnFocusTo: Element | null = null;

  constructor(options: BalloonOptions) {
    this.#options = options;
    const { element } = this;
    element.className = `balloon ${options.className ?? ''}`.trim();
    element.popover = 'manual';
    element.tabIndex = -1;
    if (options.width) element.style.width = `${options.width}px`;
    if (options.zIndex) element.style.zIndex = String(options.zIndex);
    this.#body.className = 'balloon-body';
    this.#spike.className = 'balloon-spike';
    element.append(this.#body, this.#spike);
    this.setContent(options.content);
  }

  get isOpen(): boolean {
    return this.#listening !== undefined;
  }

  setContent(content: string | Node): void {
    this.#body.replaceChildren(content);
  }

  /** An open balloon goes over to the new anchor. */
  open(anchor: Element): void {
    this.#anchor = anchor;
    if (this.isOpen) {
      this.#place();
      return;
    }
    for (const other of [...open]) if (other.#options.closesForOthers) other.close();
    open.add(this);
    const { element } = this;
    // What lies outside of an open modal dialog can't be touched.
    (anchor.closest('dialog[open]') ?? this.#options.holder ?? document.body).append(element);
    element.showPopover?.();
    this.#listen();
    this.#options.onOpen?.(element);
    this.#place();
    this.#returnFocusTo = document.activeElement;
    element.focus({ preventScroll: true });
  }

  close(): void {
    if (!this.isOpen) return;
    this.#listening!.abort();
    this.#listening = undefined;
    open.delete(this);
    const hadFocus = this.element.contains(document.activeElement);
    this.element.remove();
    if (hadFocus && this.#returnFocusTo instanceof HTMLElement) {
      this.#returnFocusTo.focus({ preventScroll: true });
    }
    this.#returnFocusTo = null;
    this.#options.onClose?.(this);
  }

  #listen(): void {
    this.#listening = new AbortController();
    const { signal } = this.#listening;
    const place = () => this.#place();
    addEventListener('resize', place, { signal });
    addEventListener('scroll', place, { signal, capture: true, passive: true });
    const watcher = new ResizeObserver(place);
    watcher.observe(this.#body);
    signal.addEventListener('abort', () => watcher.disconnect());
    signal.addEventListener(
      'abort',
      takeBackButton(this.element, () => this.close()),
    );
    addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape' || [...open].at(-1) !== this) return;
        event.preventDefault();
        this.close();
      },
      { signal, capture: true },
    );
    if (this.#options.closesOutside === false) return;
    addEventListener(
      'pointerdown',
      ({ target }) => {
        const isOwn = this.#anchor?.contains(target as Node) || (target as Element).closest?.('.balloon');
        if (!isOwn) this.close();
      },
      { signal, capture: true },
    );
  }

  #place(): void {
    if (!this.#anchor?.isConnected) {
      this.close();
      return;
    }
    const { element } = this;
    const { spikeGirth = 16, spikeLength = 10, sides } = this.#options;
    const anchor = this.#anchor.getBoundingClientRect();
    const room = {
      top: anchor.top,
      right: innerWidth - anchor.right,
      bottom: innerHeight - anchor.bottom,
      left: anchor.left,
    };
    this.#body.style.maxHeight = `${innerHeight - 2 * MARGIN}px`;
    const { offsetWidth: width, offsetHeight: height } = element;
    const isBeside = (side: Side) => side === 'left' || side === 'right';
    const has = (side: Side) => room[side] - spikeLength - MARGIN;
    const byRoom = (['top', 'bottom', 'right', 'left'] as Side[]).sort((one, other) => has(other) - has(one));
    const side =
      (sides?.length ? sides : byRoom).find((wish) => has(wish) >= (isBeside(wish) ? width : height)) ??
      byRoom.find((other) => !isBeside(other))!;

    if (!isBeside(side)) this.#body.style.maxHeight = `${Math.max(has(side), 4 * CORNER)}px`;
    const shownHeight = element.offsetHeight;
    const middle = { x: anchor.left + anchor.width / 2, y: anchor.top + anchor.height / 2 };
    let left = between(middle.x - width / 2, MARGIN, innerWidth - width - MARGIN);
    let top = between(middle.y - shownHeight / 2, MARGIN, innerHeight - shownHeight - MARGIN);
    if (side === 'top') top = anchor.top - spikeLength - shownHeight;
    if (side === 'bottom') top = anchor.bottom + spikeLength;
    if (side === 'left') left = anchor.left - spikeLength - width;
    if (side === 'right') left = anchor.right + spikeLength;
    element.dataset.side = side;
    Object.assign(element.style, { left: `${left}px`, top: `${top}px` });

    const [start, length] = isBeside(side) ? [middle.y - top, shownHeight] : [middle.x - left, width];
    const offset = `${between(start - spikeGirth / 2, CORNER, length - spikeGirth - CORNER)}px`;
    const across = isBeside(side)
      ? { top: offset, left: '', width: `${spikeLength}px`, height: `${spikeGirth}px` }
      : { left: offset, top: '', width: `${spikeGirth}px`, height: `${spikeLength}px` };
    Object.assign(this.#spike.style, across);
  }
}

/** Reads the sides out of a configured text or list, such as "top,left". Other words, such as "most", are none. */
export function readSides(wish: unknown): Side[] {
  const words = String(wish ?? '')
    .toLowerCase()
    .split(/[\s,]+/);
  return words.filter((word): word is Side => ['top', 'right', 'bottom', 'left'].includes(word));
}
