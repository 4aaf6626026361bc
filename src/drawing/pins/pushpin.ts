import { QelEvent } from '../../foundation/events/event.ts';
import type { Location, PixelPoint } from '../../platform/map-control/types.ts';
import { sizeCanvas } from '../surface/density.ts';
import { showImage } from './image-loading.ts';

/** What stands in a pin. */
type PinContent = HTMLImageElement | HTMLCanvasElement;

export interface PinOptions {
  /** Address of the image. */
  IMAGE?: string;
  zIndex?: number | string;
  /** Width in pixels and colour, with a blank between them. */
  BORDER?: string;
  /** Pixels. Without a width the pin is as wide as it is high. */
  WIDTH?: number;
  HEIGHT?: number;
  /** The pixel, from the top-left corner, that sits on the location. */
  ANCHOR_POINT?: PixelPoint;
  /** From 0 to 1. */
  OPACITY?: number;
  CURSOR?: string;
  VISIBILITY?: boolean;
  /** Degrees, clockwise. */
  ANGLE?: number;
  /** Where the content turns, as fractions of its box; its middle when absent. */
  ORIGIN?: PixelPoint;
}

/** The number that an option tells, which may stand in a text; nothing when it tells none. */
function numberOf(option: unknown): number | undefined {
  const number = Number.parseFloat(String(option));
  return Number.isNaN(number) ? undefined : number;
}

/** An image or a small canvas at a place on the map. A `FeatureLayer` keeps it there. */
export class Pushpin {
  /** Number of the next pin that is made without an id. */
  static count = 0;

  readonly id: string;
  readonly element = document.createElement('div');
  content: PinContent | null = null;
  location: Location | undefined;
  anchor: PixelPoint = { x: 0, y: 0 };
  /** Tells that the pin has to move: its location or its anchor is another one. */
  readonly locationChanged = new QelEvent<{ self: Pushpin }>();
  private width = 0;
  private height = 0;

  constructor(location: Location, options?: { id?: string }) {
    this.location = location;
    this.id = options?.id || `Pushpin_${Pushpin.count++}`;
    this.element.id = this.id;
    this.element.style.cssText = 'position: absolute; left: 0; top: 0; overflow: visible';
  }

  setContent(content: PinContent): void {
    this.content?.remove();
    this.content = content;
    this.width = 0;
    this.height = 0;
    content.style.display = 'block';
    this.element.append(content);
  }

  /** What the options leave out keeps its state, but for outline, opacity, cursor and visibility, which are reset. */
  setOptions(options: PinOptions): void {
    if (!this.content) this.setContent(document.createElement('img'));
    const content = this.content!;
    const { style } = this.element;
    if (options.IMAGE && content instanceof HTMLImageElement) showImage(content, options.IMAGE);
    if (options.zIndex) style.zIndex = String(options.zIndex);

    const [borderWidth, ...colour] = options.BORDER ? options.BORDER.split(' ') : ['0'];
    if (colour.length > 0) content.style.outline = `solid ${colour.join(' ')}`;
    content.style.outlineWidth = `${Number.parseFloat(borderWidth) || 0}px`;

    const height = numberOf(options.HEIGHT);
    const width = numberOf(options.WIDTH) || height;
    if (width) this.resize(width, height || this.getHeight() || width);
    const anchor = options.ANCHOR_POINT;
    const isMoved = anchor !== undefined && (anchor.x !== this.anchor.x || anchor.y !== this.anchor.y);
    if (isMoved) this.anchor = { x: anchor.x, y: anchor.y };

    style.opacity = String(numberOf(options.OPACITY) ?? '');
    style.cursor = options.CURSOR || '';
    if (options.CURSOR && !style.zIndex) style.zIndex = '1';
    style.visibility = options.VISIBILITY === false ? 'hidden' : '';
    const angle = numberOf(options.ANGLE);
    if (angle !== undefined) {
      const { x, y } = options.ORIGIN ?? { x: 0.5, y: 0.5 };
      content.style.transform = angle === 0 ? '' : `rotate(${angle}deg)`;
      content.style.transformOrigin = `${x * 100}% ${y * 100}%`;
    }
    if (isMoved) this.locationChanged._notify({ self: this });
  }

  private resize(width: number, height: number): void {
    this.width = width;
    this.height = height;
    const content = this.content!;
    if (content instanceof HTMLCanvasElement) {
      sizeCanvas(content, width, height);
    } else {
      content.width = width;
      content.height = height;
      content.style.width = `${width}px`;
      content.style.height = `${height}px`;
    }
    this.element.style.width = `${width}px`;
    this.element.style.height = `${height}px`;
  }

  setLocation(location?: Location | null): void {
    if (!location) return;
    const before = this.location;
    this.location = location;
    const isSame = before?.latitude === location.latitude && before.longitude === location.longitude;
    if (!isSame) this.locationChanged._notify({ self: this });
  }

  getElement(): HTMLElement {
    return this.element;
  }

  getLocation(): Location | undefined {
    return this.location;
  }

  getAnchor(): PixelPoint {
    return this.anchor;
  }

  getWidth(): number {
    return this.width || this.content?.width || 0;
  }

  getHeight(): number {
    return this.height || this.content?.height || 0;
  }
}
