import { densityOf } from '../../drawing/surface/density.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { latLongToPix } from '../../geometry/earth/quadkeys.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import { repaintWhenLost } from '../../map/facade/lost-canvases.ts';
import type { LayerOverlay, QelMap } from '../../map/object/types.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { HandlerId, Location } from '../../platform/map-control/types.ts';
import { PixelReference } from '../../resources/pixels.ts';
import type { Area } from '../renderer/canvas-place.ts';
import { EVERYWHERE, type RecordCanvas } from '../renderer/canvas-renderer.ts';
import {
  type DrawingCanvas,
  endCanvas,
  giveBack,
  makeCanvas,
  NOWHERE,
  openCanvas,
  UNTOUCHED,
} from './drawing-canvas.ts';
import { paintedAreas } from './painted-areas.ts';

/** Pixels that are drawn beyond each edge of the map, so that a short pan meets no empty ground. */
export const MARGIN = 128;

/** Milliseconds until a picture that could not be made is tried again. */
const PICTURE_PAUSE = 1000;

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

/** The ground that a picture shows. */
interface Ground {
  northwest: Location;
  southeast: Location;
  width: number;
  height: number;
}

export interface DrawingOrder {
  /** Has no size until it is opened. */
  canvas: RecordCanvas;
  /** All of it. */
  whole: Area;
  /** Makes the canvas ready for whoever is about to paint on it. */
  open: () => void;
  /** The world pixel of the canvas's upper left corner at the zoom level. */
  corner: PlanePoint;
  zoom: number;
  /** What the canvas shows already, of the view before; null on an empty one. */
  kept: Area | null;
  /** The part that the map shows, where there is a margin around it. */
  view: Area | null;
}

/** A part of a canvas that is drawn to its end. */
interface Finished {
  kept: Area;
  corner: PlanePoint;
  zoom: number;
}

/**
 * Floats what a layer has drawn over the map. A view is drawn on a canvas beside the page, which then gets a picture of it.
 * Until there is a new one, the picture stays on its ground while the view moves: the browser has nothing to do but to shift
 * it, where a canvas that can still be drawn on may be copied for every frame. Phones have little memory for canvases, so the
 * one beside the page is given back as soon as the picture is whole.
 */
export class CanvasOverlay implements LayerOverlay {
  readonly element = document.createElement('div');
  /** What is on show: one picture of all, or small ones of the symbols that lie scattered over the map. */
  private readonly pictures = [makePicture()];
  private shownGround: Ground | null = null;
  private drawing = makeCanvas();
  /** Takes turns with it: a view that ended early is still needed when the next one begins. */
  private former = makeCanvas();
  private drawnGround: Ground | null = null;
  /** Where the pictures lie on the canvas that they were taken of. */
  private shownAreas: Area[] = [];
  private finished: Finished | null = null;
  /** The picture that is being made; a later one takes its place. */
  private awaited: object | null = null;
  private handlers: HandlerId[] = [];
  private isRemoved = false;

  /** @param isDrawable whether the layer may be seen at the map's present scale and place */
  constructor(
    private readonly map: QelMap,
    id: string,
    zIndex: number | undefined,
    private readonly isDrawable: () => boolean,
    private readonly isAboveLabels = false,
  ) {
    this.element.id = `${id}_MAPLAYER`;
    this.element.style.cssText =
      'position: absolute; left: 0; top: 0; transform-origin: 0 0; will-change: transform; pointer-events: none';
    if (zIndex != null) this.element.style.zIndex = String(zIndex);
    this.element.append(this.canvas);
    for (const canvas of [this.drawing, this.former]) repaintWhenLost(map, canvas, () => this.reopen());
  }

  get canvas(): HTMLCanvasElement {
    return this.pictures[0].canvas;
  }

  onLoad(): void {
    if (this.isRemoved) return;
    const { map } = this;
    map.putInCollection(this.element, this.isAboveLabels);
    const place = () => this.place();
    this.handlers = (['viewchange', 'mapresize', 'viewchangeend'] as const).map((name) =>
      addCallback(map, name, place),
    );
    this.place();
  }

  onRemove(): void {
    this.isRemoved = true;
    this.awaited = null;
    for (const handler of this.handlers.splice(0)) removeCallback(handler);
    this.element.remove();
    this.put([]);
    for (const canvas of [this.drawing, this.former]) endCanvas(canvas);
  }

  /**
   * A canvas for what the map shows now within the frame.
   *
   * @param keeps whether what was drawn for the view before still holds. It is shifted to its new place; on an empty canvas
   *   all is drawn anew
   */
  begin({ left, top, width, height }: Frame, keeps = false): DrawingOrder {
    const { map } = this;
    const zoom = map.getZoom();
    const { Point } = mapControl();
    // Also beyond the date line, where no record has its place: else all records would stand elsewhere.
    const placeOf = (x: number, y: number) =>
      map.tryPixelToLocation(new Point(x, y), PixelReference.Control) ?? map.getCenter();
    const northwest = placeOf(left, top);
    this.drawnGround = { northwest, southeast: placeOf(left + width, top + height), width, height };
    // Half a pixel is added there for rounding down.
    const pixel = latLongToPix(northwest.longitude, northwest.latitude, zoom);
    const corner = { x: pixel.x - 0.5, y: pixel.y - 0.5 };

    [this.drawing, this.former] = [this.former, this.drawing];
    const { drawing, former } = this;
    const density = densityOf(width, height);
    const size = { width: Math.round(width * density), height: Math.round(height * density) };
    const whole = { left: 0, top: 0, ...size };
    Object.assign(drawing, { whole, density, ...UNTOUCHED });
    this.finished = keeps ? this.moved(corner, zoom) : null;
    giveBack(former);
    const view = left === -MARGIN && top === -MARGIN ? innerArea(whole, density) : null;
    const open = () => this.open(drawing);
    return { canvas: drawing, whole, open, corner, zoom, kept: null, view, ...this.finished };
  }

  private open(drawing: DrawingCanvas): void {
    if (drawing.isOpen) return;
    openCanvas(drawing);
    if (drawing.painted.length) this.copyShown(drawing);
  }

  /** Draws what is on the page, moved by so many pixels. */
  private copyShown({ context }: DrawingCanvas, across = 0, down = 0): void {
    for (const [i, { left, top }] of this.shownAreas.entries()) {
      context.drawImage(this.pictures[i].canvas, left - across, top - down);
    }
  }

  /**
   * Takes over what is finished, to where it lies on a canvas with another corner. Symbols and labels that the edge of the
   * canvas has cut off could not be completed.
   */
  private moved(corner: PlanePoint, zoom: number): Finished | null {
    const { drawing, former, finished } = this;
    const { density, whole } = drawing;
    const { width, height } = whole;
    const isAlike =
      former.whole.width === width && former.whole.height === height && former.density === density;
    if (finished?.zoom !== zoom || former.hasSymbols || !isAlike) return null;
    const { kept: area, corner: from } = finished;
    // By whole pixels, or it would be blurred.
    const across = Math.round((corner.x - from.x) * density);
    const down = Math.round((corner.y - from.y) * density);
    const left = Math.max(area.left - across, 0);
    const top = Math.max(area.top - down, 0);
    const kept = {
      left,
      top,
      width: Math.min(area.left + area.width - across, width) - left,
      height: Math.min(area.top + area.height - down, height) - top,
    };
    if (kept.width <= 0 || kept.height <= 0) return null;
    if (former.painted.length) {
      this.open(drawing);
      const size = [kept.width, kept.height] as const;
      if (former.isOpen)
        drawing.context.drawImage(former, left + across, top + down, ...size, left, top, ...size);
      // What was given back was finished everywhere, and is still on the page.
      else this.copyShown(drawing, across, down);
      drawing.painted = EVERYWHERE;
    }
    return { kept, corner: { x: from.x + across / density, y: from.y + down / density }, zoom };
  }

  /** A part of the canvas is drawn to its end. */
  finish({ corner, zoom }: DrawingOrder, kept: Area): void {
    this.finished = { kept, corner, zoom };
    this.rest();
  }

  /** Once all is drawn and on show, the picture on the page is enough. */
  private rest(): void {
    const { drawing, finished, awaited } = this;
    if (finished?.kept === drawing.whole && drawing.isShown && !awaited) giveBack(drawing);
  }

  /** From now on something is drawn where all was finished before. */
  reopen(): void {
    this.finished = null;
  }

  /** Shows what is drawn by now. */
  async show(): Promise<void> {
    const { drawing, drawnGround: ground } = this;
    if (!ground || drawing.isShown) return;
    drawing.isShown = true;
    const awaited = {};
    this.awaited = awaited;
    const areas = paintedAreas(drawing.painted, drawing.whole, drawing.density);
    const pictures = areas.length ? await picturesOf(drawing, areas).catch(logError) : [];
    if (this.awaited !== awaited) {
      for (const picture of pictures ?? []) picture.close();
      return;
    }
    if (!pictures) {
      // A phone may lack the memory for a moment. What is on show stays until then.
      drawing.isShown = false;
      setTimeout(() => {
        if (this.awaited === awaited && this.drawing === drawing) this.show();
      }, PICTURE_PAUSE);
      return;
    }
    this.awaited = null;
    this.put(pictures, areas, drawing.density);
    this.shownGround = pictures.length ? ground : null;
    this.place();
    this.rest();
  }

  private put(bitmaps: ImageBitmap[], areas: Area[] = [], density = 1): void {
    const { pictures, element } = this;
    while (pictures.length < areas.length) {
      pictures.push(makePicture());
      element.append(pictures.at(-1)!.canvas);
    }
    for (const [i, { canvas, context }] of pictures.entries()) {
      // Also an empty one would take the memory of its size.
      const { left, top, width, height } = areas[i] ?? NOWHERE;
      if (canvas.width !== width) canvas.width = width;
      if (canvas.height !== height) canvas.height = height;
      context.transferFromImageBitmap(bitmaps[i] ?? null);
      const sides = Object.entries({ left, top, width, height });
      for (const [side, pixels] of sides) canvas.style.setProperty(side, `${pixels / density}px`);
    }
    this.shownAreas = areas;
  }

  /** Nothing is on show until something is drawn again. */
  clear(): void {
    const { drawing } = this;
    giveBack(drawing);
    Object.assign(drawing, UNTOUCHED);
    this.finished = null;
    this.awaited = null;
    this.shownGround = null;
    this.put([]);
    this.place();
  }

  /** Runs with every step of a moving view, so the page is neither read nor laid out. */
  private place(): void {
    const { shownGround: ground, map, element } = this;
    const isShown = ground !== null && this.isDrawable();
    element.style.display = isShown ? '' : 'none';
    if (!isShown) return;
    const northwest = map.tryLocationToPixel(ground.northwest, PixelReference.Control);
    const southeast = map.tryLocationToPixel(ground.southeast, PixelReference.Control);
    if (!northwest || !southeast) return;
    // A picture at rest lies exactly on the screen's pixels, else it would be blurred.
    const position = [northwest.x, northwest.y].map((pixels) => `${pixels.toFixed(2)}px`);
    const stretch = [
      (southeast.x - northwest.x) / ground.width,
      (southeast.y - northwest.y) / ground.height,
    ].map((part) => part.toFixed(6));
    element.style.transform = `translate(${position}) scale(${stretch})`;
  }
}

/** A canvas without the margin around the map. */
function innerArea({ width, height }: Area, density: number): Area {
  const margin = Math.floor(MARGIN * density);
  return { left: margin, top: margin, width: width - 2 * margin, height: height - 2 * margin };
}

function makePicture(): { canvas: HTMLCanvasElement; context: ImageBitmapRenderingContext } {
  const canvas = document.createElement('canvas');
  canvas.style.position = 'absolute';
  return { canvas, context: canvas.getContext('bitmaprenderer')! };
}

const picturesOf = (canvas: HTMLCanvasElement, areas: Area[]): Promise<ImageBitmap[]> =>
  Promise.all(
    areas.map(({ left, top, width, height }) => createImageBitmap(canvas, left, top, width, height)),
  );
