/*
 * Turns one press, drag and release into a line or an area. `activate` prepares a surface and the
 * pointer input; from then on `phase` decides which events count. The stroke is collected and
 * painted in screen pixels, and only at the release is it simplified, converted to places on the
 * ground and added to the selection set as a record. A stroke that is too short is taken back and
 * the tool waits for the next one. Every way out leads through `deactivate`, which lets go of the
 * input and leaves the rest to `endShape`.
 */
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import type { Operation } from '../../foundation/undo/operations.ts';
import { clone } from '../../foundation/util/copies.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import { autoPanning } from '../../map/facade/device-position.ts';
import type { MapPointerEvent } from '../../platform/map-control/types.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../../resources/pixels.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import type { RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import type { SelectionSet } from '../editing/selection-set.ts';
import { wholeNumber } from '../shapes/canvas-shape.ts';
import { type DrawingSurface, getDrawingSurface } from '../surface/drawing-surface.ts';
import { BasicSymbolizer, toCssColour } from '../symbolizers/basic-symbolizer.ts';
import { type Answer, DrawCommand } from './draw-command.ts';
import type { KindMemento } from './draw-geometry-command.ts';
import type { MapLayer } from './map-waiting.ts';
import { isInterrupted, showCursor, takePresses } from './pointer-input.ts';

const NAME = 'FreehandDrawCommand';
const Z_INDEX = 10_001;
/**
 * Pixels by which the simplified path may differ from the drawn one, unless the constructor is
 * given another value.
 */
const TOLERANCE = 3;
/** Pixels; what is shorter was a tap. */
const SHORTEST = 12;
/** Pixels; as far as that, no finger comes before a second one joins it to move the map. */
const SHORTEST_KEPT = 64;

const DEFAULTS: RenderingProperties = { FILL_COLOR: '#03FFFF00', STROKE_COLOR: '#FF00FFFF', SIZE: 2 };

type Kind = typeof Polygon | typeof LineString;

/** "ready" waits for the finger, "ending" for its release to be over. */
type Phase = 'idle' | 'ready' | 'stroking' | 'ending';

/** Draws a line or an area with one stroke of the finger. */
export class FreehandDrawCommand extends DrawCommand {
  /**
   * The class itself, not an instance; it is compared by identity with `Polygon` and `LineString`.
   */
  private kind: Kind | null = null;
  private mapLayer: MapLayer | null = null;
  /**
   * Symbolizers that are added to the finished record after the basic one.
   */
  private decorators: Symbolizer[] | null = null;
  /**
   * Runs from idle to ready, stroking, ending and back to idle; a stroke that is too short goes
   * from stroking back to ready.
   */
  private phase: Phase = 'idle';
  /**
   * Set from `startInput` until `releaseInput`, so it is there whenever a stroke is under way.
   */
  private surface: DrawingSurface | null = null;
  /** Pixels from the map's top-left corner. */
  private path: PlanePoint[] = [];
  /**
   * A copy for the current stroke, made at the press.
   */
  private strokeProperties: RenderingProperties = {};
  private ending?: ReturnType<typeof setTimeout>;
  /**
   * The state saved by the latest press, kept so that a mere tap can cancel exactly this one.
   */
  private step: Operation | null = null;
  private readonly tolerance: number;
  /**
   * Does nothing until `startInput` replaces it, so `deactivate` may call it at any time.
   */
  private releaseInput = () => {};

  constructor(
    selectionSet: SelectionSet,
    renderingProperties?: unknown,
    saveState?: unknown,
    transactOnComplete?: unknown,
    pixelTolerance?: number | null,
  ) {
    // Undo is on unless `false` is passed, whereas `transactOnComplete` needs an explicit `true`.
    const options = { isUndoable: saveState !== false, transactOnComplete: transactOnComplete === true };
    super(NAME, selectionSet, renderingProperties, DEFAULTS, options);
    // Zero counts as not given, too, and leads to the default of 3.
    this.tolerance = pixelTolerance || TOLERANCE;
  }

  getGeometryType(): Kind | null {
    return this.kind;
  }

  /**
   * The third parameter is either the decorators or a map layer; in the latter case the decorators
   * come fourth. `setMemento` uses the short form.
   */
  override activate(params: unknown[] = []): void {
    const [layer, kind, third, fourth] = params;
    this.layer = (layer as ResourceReference) ?? null;
    this.kind = kind as Kind;
    this.activated._notify(this);
    // Without a reachable layer the tool stays idle: no undo group is opened and no input is
    // taken.
    if (!this.canReachLayer()) return;
    this.mapLayer = Array.isArray(third) ? null : ((third as MapLayer) ?? null);
    this.decorators = (Array.isArray(third) ? third : (fourth as Symbolizer[])) ?? null;
    if (this.savesState) {
      this.openGroup();
      this.saveState();
    }
    this.startInput();
  }

  private startInput(): void {
    const { map } = this;
    const surface = getDrawingSurface(map, Z_INDEX, NAME);
    this.surface = surface;
    this.path = [];
    this._active = true;
    this.phase = 'ready';
    const restoreCursor = showCursor(map, 'crosshair');
    const resized = addCallback(map, 'mapresize', () => {
      // A new size empties a canvas and resets its context, so the stroke so far has to be painted
      // again.
      surface.resize(map.getWidth(), map.getHeight());
      this.repaint();
    });
    const letGo = takePresses(map, {
      press: (event) => this.press(event),
      move: (event) => this.move(event),
      release: (event) => this.release(event),
    });
    this.releaseInput = () => {
      // Replaced first, so that a second call can't dispose of the surface or restore the cursor
      // twice.
      this.releaseInput = () => {};
      letGo();
      removeCallback(resized);
      restoreCursor();
      surface.dispose();
      this.surface = null;
    };
  }

  /**
   * Gives null for a place off the map; the edges themselves still belong to it.
   */
  private pixelOf(event: MapPointerEvent): PlanePoint | null {
    const { x, y } = latLngToPixel(this.map, event, PixelReference.Control);
    const isOnMap = x >= 0 && y >= 0 && x <= this.map.getWidth() && y <= this.map.getHeight();
    return isOnMap ? { x, y } : null;
  }

  private press(event: MapPointerEvent): void {
    // A second press during a stroke, or one while the tool is ending, changes nothing.
    if (this.phase !== 'ready') return;
    const start = this.pixelOf(event);
    // A press off the map begins no stroke and saves no state; the tool stays ready.
    if (!start) return;
    // The stroke is kept in pixels: a map that follows the device would move away below it.
    autoPanning.deactivate();
    if (this.savesState) this.step = this.saveState(null, this.options.transactOnComplete);
    // Copied because a line drops its fill colour below; the tool's own properties must keep it
    // for an area drawn later.
    this.strokeProperties = clone(this.renderingProperties);
    if (this.kind === LineString) delete this.strokeProperties.FILL_COLOR;
    this.path = [start];
    this.phase = 'stroking';
    this.styleSurface();
  }

  private styleSurface(): void {
    const { context } = this.surface!;
    const { STROKE_COLOR, FILL_COLOR, SIZE } = this.strokeProperties;
    context.strokeStyle = STROKE_COLOR ? toCssColour(STROKE_COLOR) : '#000000';
    // Falls back to one pixel where SIZE gives no whole number.
    context.lineWidth = wholeNumber(SIZE) ?? 1;
    context.lineJoin = context.lineCap = 'round';
    if (FILL_COLOR) context.fillStyle = toCssColour(FILL_COLOR);
  }

  /**
   * Places off the map are left out, so a stroke that leaves and returns is joined by a straight
   * piece. It paints just the newest piece, which must happen before the push, while the last
   * entry of the path is still the previous point.
   */
  private move(event: MapPointerEvent): void {
    const next = this.phase === 'stroking' ? this.pixelOf(event) : null;
    if (!next) return;
    this.paint([this.path[this.path.length - 1], next]);
    this.path.push(next);
  }

  private paint(points: readonly PlanePoint[]): void {
    const { context } = this.surface!;
    context.beginPath();
    // On an empty path the first `lineTo` acts as a `moveTo`, so the first point needs no case of
    // its own.
    for (const { x, y } of points) context.lineTo(x, y);
    context.stroke();
  }

  private repaint(): void {
    if (this.phase !== 'stroking') return;
    // The colours and the line width are lost with the resize and have to be set before painting.
    this.styleSurface();
    this.paint(this.path);
  }

  private release(event: MapPointerEvent): void {
    if (this.phase !== 'stroking') return;
    const isCutOff = isInterrupted(event);
    // A normal release adds its own place as the last point; the place of an interrupted one is
    // not used.
    if (!isCutOff) this.move(event);
    // A tap draws nothing, and what a second finger has ended at once was to move the map. The tool waits on. A longer stroke is
    // kept as far as it came: a drop of rain, the ball of the hand or a phone call has ended it.
    if (!isStroke(this.path, isCutOff ? SHORTEST_KEPT : SHORTEST)) {
      this.surface?.clear();
      // Otherwise each tap would leave an undo step that changes nothing.
      this.takeBackStep();
      this.phase = 'ready';
      return;
    }
    const geometry = this.geometryOfPath();
    // Where nothing usable is left of the stroke, no record is made, but the tool ends all the
    // same.
    if (geometry) {
      const record = this.makeRecord(this.kind!.TYPE ?? '');
      record.val('GEOMETRY', geometry);
      record.val('DRAW_TYPE', this.kind === Polygon ? DrawType.Polygon : DrawType.Line);
      this._record = record;
      const symbolizers = [new BasicSymbolizer(this.strokeProperties), ...(this.decorators ?? [])];
      this.selectionSet.addRecord(record, symbolizers, this.savesState);
    }
    // Keeps further presses, moves and releases out until the timer has run.
    this.phase = 'ending';
    // First the release must be over.
    this.ending = setTimeout(() => this.deactivate());
  }

  /** The press has saved a state to which nobody needs to go back. */
  private takeBackStep(): void {
    // Cancels only while the saved step is still the current operation; if another one has taken
    // its place, that one would be lost instead.
    if (this.step && OperationManager.getCurrentOperation() === this.step) OperationManager.cancelOperation();
    this.step = null;
  }

  /** What is left of the stroke without its trembling; nothing when that is too little. */
  private geometryOfPath(): LineString | Polygon | null {
    const isArea = this.kind === Polygon;
    const pixels = this.path.map(({ x, y }) => new Point(x, y, true));
    // Closes the ring with a copy, so that the first and the last point are not one shared object.
    if (isArea) pixels.push(pixels[0].getClone());
    // An area needs three corners and the closing point, a line its two ends.
    const least = isArea ? 4 : 2;
    if (pixels.length < least) return null;
    const path = isArea ? new Polygon(pixels, false) : new LineString(pixels);
    // Done in pixels, before the conversion, so the tolerance means the same on the screen at
    // every zoom.
    path.simplify(this.tolerance);
    // Checked again because simplifying removes points: an area drawn to and fro along one
    // straight line has too few left.
    if (path.points.length < least) return null;
    // Must use the same pixel reference as `pixelOf`, or the geometry would be shifted against the
    // stroke.
    const places = path.points.map((pixel) => pixelToLatLng(this.map, pixel, PixelReference.Control));
    return isArea ? new Polygon(places) : new LineString(places);
  }

  /**
   * Can be called in any phase. The timer is cleared first, so that ending the tool from elsewhere
   * just after a release doesn't end it a second time.
   */
  override deactivate(callback?: Answer): void {
    clearTimeout(this.ending);
    this.releaseInput();
    this.phase = 'idle';
    this.endShape(this.mapLayer, callback);
  }

  /**
   * Adds what `activate` needs to start again with the same kind and decorators.
   */
  override getMemento(): KindMemento {
    const { kind: geoType, decorators } = this;
    return Object.assign(super.getMemento(), { geoType, decorators });
  }

  protected override setMemento({ active, layer, geoType, decorators }: KindMemento): void {
    // Acts only where the saved state and the present one differ in being active; otherwise the
    // tool is left as it is.
    if (!active && this._active) {
      // Dropped before the tool ends, so that `endShape` finds no record of this tool to complete.
      this._record = null;
      this.deactivate();
    } else if (active && !this._active) {
      this.activate([layer, geoType, decorators]);
    }
  }
}

/** Whether the finger has come far enough for a stroke. */
function isStroke(path: readonly PlanePoint[], shortest: number): boolean {
  // Takes the distance from the start, not the length of the way: circling within a few pixels
  // stays a tap, while an area that returns to its start counts. For 50,50 then 70,70 then 80,50
  // the distances are 0, 28.3 and 30, enough for 12 but not for 64.
  return path.some(({ x, y }) => Math.hypot(x - path[0].x, y - path[0].y) >= shortest);
}
