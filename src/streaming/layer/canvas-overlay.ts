import { sizeCanvas } from '../../drawing/surface/density.ts';
import { latLongToPix } from '../../geometry/earth/quadkeys.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import type { LayerOverlay, QelMap } from '../../map/object/types.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { HandlerId, Location } from '../../platform/map-control/types.ts';
import { PixelReference, pixelToLatLng } from '../../resources/pixels.ts';
import type { RecordCanvas } from '../renderer/canvas-renderer.ts';

/** Pixels that are drawn beyond each edge of the map, so that a short pan meets no empty ground. */
export const MARGIN = 128;

/** A part of the page, in pixels from the map's upper left corner. */
export interface Frame {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The map with its margin. */
export function frameOfMap(map: QelMap): Frame {
  const width = map.getWidth() + 2 * MARGIN;
  return { left: -MARGIN, top: -MARGIN, width, height: map.getHeight() + 2 * MARGIN };
}

/** The ground that a canvas shows. */
interface Ground {
  northwest: Location;
  southeast: Location;
  width: number;
  height: number;
}

export interface DrawingOrder {
  canvas: RecordCanvas;
  /** The world pixel of the canvas's upper left corner at the zoom level. */
  corner: PlanePoint;
  zoom: number;
}

/**
 * Floats a canvas over the map. While the view moves, the canvas stays on its ground and nothing is drawn on it. A new
 * view is drawn on a second canvas, which takes the first one's place when there is something to see.
 */
export class CanvasOverlay implements LayerOverlay {
  readonly element = document.createElement('div');
  private shown = makeCanvas();
  private shownGround: Ground | null = null;
  private next = makeCanvas();
  private nextGround: Ground | null = null;
  private handlers: HandlerId[] = [];
  private isRemoved = false;

  /** @param isDrawable whether the layer may be seen at the map's present scale and place */
  constructor(
    private readonly map: QelMap,
    id: string,
    zIndex: number | undefined,
    private readonly isDrawable: () => boolean,
  ) {
    this.element.id = `${id}_MAPLAYER`;
    this.element.style.cssText =
      'position: absolute; left: 0; top: 0; transform-origin: 0 0; will-change: transform; pointer-events: none';
    if (zIndex != null) this.element.style.zIndex = String(zIndex);
    for (const canvas of [this.shown, this.next]) {
      canvas.whenPainted = () => {
        if (canvas === this.shown) this.place();
      };
    }
    this.element.append(this.shown);
  }

  /** The canvas that is on show. */
  get canvas(): RecordCanvas {
    return this.shown;
  }

  onLoad(): void {
    if (this.isRemoved) return;
    const { map } = this;
    map.putInCollection(this.element);
    const place = () => this.place();
    this.handlers = (['viewchange', 'mapresize', 'viewchangeend'] as const).map((name) =>
      addCallback(map, name, place),
    );
    this.place();
  }

  onRemove(): void {
    this.isRemoved = true;
    for (const handler of this.handlers.splice(0)) removeCallback(handler);
    this.element.remove();
    // Some phones keep the memory of a canvas for long after it is gone.
    for (const canvas of [this.shown, this.next]) canvas.width = canvas.height = 0;
  }

  /** An empty canvas for what the map shows now within the frame. */
  begin({ left, top, width, height }: Frame): DrawingOrder {
    const { map, next } = this;
    if (next.cssWidth === width && next.cssHeight === height && next.ratio === window.devicePixelRatio) {
      next.context.clearRect(0, 0, next.width, next.height);
    } else {
      next.density = sizeCanvas(next, width, height);
      Object.assign(next, { cssWidth: width, cssHeight: height, ratio: window.devicePixelRatio });
    }
    next.context.resetTransform();
    next.context.beginPath();
    next.cachedRenderingProperty = null;
    next.isPainted = false;

    const zoom = map.getZoom();
    const placeOf = (x: number, y: number) => pixelToLatLng(map, { x, y }, PixelReference.Control);
    const northwest = placeOf(left, top);
    const southeast = placeOf(left + width, top + height);
    const { Location } = mapControl();
    this.nextGround = {
      northwest: new Location(northwest.y, northwest.x),
      southeast: new Location(southeast.y, southeast.x),
      width,
      height,
    };
    // Half a pixel is added there for rounding down.
    const pixel = latLongToPix(northwest.x, northwest.y, zoom);
    return { canvas: next, corner: { x: pixel.x - 0.5, y: pixel.y - 0.5 }, zoom };
  }

  /** Shows what was drawn since `begin`; what is drawn on that canvas later shows at once. */
  present(): void {
    if (!this.nextGround) return;
    const { shown, next } = this;
    this.shown = next;
    this.shownGround = this.nextGround;
    this.next = shown;
    this.nextGround = null;
    shown.replaceWith(next);
    this.place();
  }

  /** Nothing is on show until the next view is. */
  clear(): void {
    for (const { context, width, height } of [this.shown, this.next]) {
      context.resetTransform();
      context.clearRect(0, 0, width, height);
    }
    for (const canvas of [this.shown, this.next]) {
      canvas.cachedRenderingProperty = null;
      canvas.isPainted = false;
    }
  }

  /**
   * Runs with every step of a moving view, so the page is neither read nor laid out. An empty canvas isn't shown: where no
   * graphics chip helps, the browser copies each canvas on show for every frame.
   */
  private place(): void {
    const { shown, shownGround: ground, map, element } = this;
    const isShown = ground !== null && shown.isPainted === true && this.isDrawable();
    element.style.display = isShown ? '' : 'none';
    if (!isShown) return;
    const northwest = map.tryLocationToPixel(ground.northwest, PixelReference.Control);
    const southeast = map.tryLocationToPixel(ground.southeast, PixelReference.Control);
    if (!northwest || !southeast) return;
    // A canvas at rest lies exactly on the screen's pixels, else it would be blurred.
    const position = [northwest.x, northwest.y].map((pixels) => `${pixels.toFixed(2)}px`);
    const stretch = [
      (southeast.x - northwest.x) / ground.width,
      (southeast.y - northwest.y) / ground.height,
    ].map((part) => part.toFixed(6));
    element.style.transform = `translate(${position}) scale(${stretch})`;
  }
}

interface OverlayCanvas extends RecordCanvas {
  /** The size and density that it was made for. */
  cssWidth?: number;
  cssHeight?: number;
  ratio?: number;
}

function makeCanvas(): OverlayCanvas {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 0;
  canvas.style.display = 'block';
  return Object.assign(canvas, { context: canvas.getContext('2d')! });
}
