/*
 * Turns taps and pointer moves into a record with a line, area, circle or box on the selection
 * set. `activate` opens the undo group and hooks up the pointer; from then on `tap` begins or
 * extends the shape, `move` changes it in place, and `finish` completes it and leads to
 * `deactivate`. Each new corner of a path goes into a clone of the record within its own undo
 * step, while moves are not recorded. `phase` decides whether pointer events still count, and
 * `_record` follows whatever undo and redo put on the selection set.
 */
import { type DrawingMemento, EditMemento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import type { Operation } from '../../foundation/undo/operations.ts';
import { clone } from '../../foundation/util/copies.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { UtmZone } from '../../geometry/earth/utm.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { enableZooming, getCenter } from '../../map/facade/view.ts';
import type { MapPointerEvent } from '../../platform/map-control/types.ts';
import type { Record } from '../../records/record.ts';
import { latLngToPixel, pixelToLatLng } from '../../resources/pixels.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import type { RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import type { CollectionChange } from '../editing/drawn-records.ts';
import type { SelectionSet } from '../editing/selection-set.ts';
import { getDrawingSurface } from '../surface/drawing-surface.ts';
import { BasicSymbolizer, geometryOf } from '../symbolizers/basic-symbolizer.ts';
import { type Answer, DrawCommand } from './draw-command.ts';
import type { MapLayer } from './map-waiting.ts';
import { FINGER_TOLERANCE, isTouchDevice, restZooming, showCursor, takePointer } from './pointer-input.ts';

export type GeometryKind = typeof Polygon | typeof LineString | typeof Circle | typeof Bounds;

const NAME = 'DrawGeometryCommand';
const SURFACE = { zIndex: 10_001, id: 'DRAWCOMMAND' };
const TOLERANCE = 5;
/** Milliseconds in which a second tap on a corner finishes the shape. */
const FINISHING_TAP = 500;
/** Milliseconds for which the step of a corner takes in what follows from it. */
const STEP = 200;
/** Pixels. */
const CIRCLE_RADIUS = 100;

const DEFAULTS: RenderingProperties = { FILL_COLOR: '#03FFFF00', STROKE_COLOR: '#FF00FFFF', SIZE: 2 };

const DRAW_TYPES = new Map<GeometryKind, number>([
  [Circle, DrawType.Circle],
  [Polygon, DrawType.Polygon],
  [LineString, DrawType.Line],
  [Bounds, DrawType.Bounds],
]);

/** Also tells what is drawn. */
export type KindMemento = DrawingMemento & { geoType: GeometryKind | null; decorators?: Symbolizer[] | null };

/** The edges of a box that follow the pointer. */
interface MovingEdges {
  x: 'xMin' | 'xMax';
  y: 'yMin' | 'yMax';
}

/** "closed": the shape is complete, and the tool ends as soon as the tap that finished it is over. */
type Phase = 'idle' | 'drawing' | 'closed';

/** Draws an area, a line, a circle or a box by taps. */
export class DrawGeometryCommand extends DrawCommand {
  private kind: GeometryKind | null = null;
  private mapLayer: MapLayer | null = null;
  /**
   * Symbolizers that come after the main one in the list. `endShape` stores only the first of that
   * list, so these are for the drawing itself.
   */
  private decorators: Symbolizer[] | null = null;
  private phase: Phase = 'idle';
  private edges: MovingEdges = { x: 'xMax', y: 'yMin' };
  /** Where the first tap was. */
  private start: Point | null = null;
  /**
   * The open undo operation of the latest corner, or null once it has been ended or handed to
   * `saveState`.
   */
  private step: Operation | null = null;
  private stepTimer?: ReturnType<typeof setTimeout>;
  /**
   * Doubles as a flag: as long as it is set, another tap on the last corner counts as the
   * finishing one.
   */
  private lastTap?: ReturnType<typeof setTimeout>;
  private ending?: ReturnType<typeof setTimeout>;
  private readonly tolerance: number;
  private readonly isInteractive: boolean;
  /**
   * Does nothing until `startInput` replaces it, so `deactivate` can call it on a tool that never
   * got that far.
   */
  private releaseInput = () => {};

  constructor(
    selectionSet: SelectionSet,
    renderingProperties?: unknown,
    saveState?: unknown,
    transactOnComplete?: unknown,
    pixelTolerance?: number | null,
    useInteractiveCircleDrawing?: boolean,
    name = NAME,
  ) {
    const isInteractive = useInteractiveCircleDrawing === true;
    super(
      name,
      selectionSet,
      renderingProperties,
      isInteractive ? DEFAULTS : { ...DEFAULTS, CIRCLE_RADIUS },
      { isUndoable: saveState !== false, transactOnComplete: transactOnComplete === true },
    );
    // Zero falls back to the default as well, not just null or a missing value.
    this.tolerance = pixelTolerance || TOLERANCE;
    this.isInteractive = isInteractive;
  }

  getGeometryType(): GeometryKind | null {
    return this.kind;
  }

  getMapLayer(): MapLayer | null {
    return this.mapLayer;
  }

  /** A circle of a given size, which follows the pointer until it is placed. */
  private get isFixedCircle(): boolean {
    return this.kind === Circle && !this.isInteractive;
  }

  private get isPath(): boolean {
    return this.kind === Polygon || this.kind === LineString;
  }

  override activate(params: unknown[] = []): void {
    // The third parameter is either the map layer or already the list of decorators; `setMemento`
    // uses the second form. With a map layer in third place, the decorators come fourth.
    const [layer, kind, third, fourth] = params;
    this.layer = (layer as ResourceReference) ?? null;
    this.kind = kind as GeometryKind;
    this.start = null;
    // Made before `activated` is raised, so that listeners already find `DEFAULT_RADIUS` in the
    // rendering properties when the size is given in pixels.
    const circle = this.isFixedCircle ? this.makeFixedCircle() : null;
    this.activated._notify(this);
    // `_active` is set only in `startInput`, so without a connection the tool stays inactive
    // although `activated` was raised.
    if (!this.canReachLayer()) return;
    this.mapLayer = Array.isArray(third) ? null : ((third as MapLayer) ?? null);
    this.decorators = (Array.isArray(third) ? third : (fourth as Symbolizer[])) ?? null;
    if (this.savesState) this.openGroup();
    if (circle) {
      // The operation stays open while the circle is added, so that the start of the tool and its
      // first record form one step.
      const operation = this.savesState ? this.saveState(null, false) : null;
      this.takeShape(circle);
      if (operation) OperationManager.endOperation(operation);
    } else if (this.savesState) {
      this.saveState();
    }
    this.startInput();
  }

  /**
   * Builds the circle from its centre and one point on its rim. `RADIUS` is measured in metres on
   * the UTM plane, to the east of the map's centre; without it, the rim point lies `CIRCLE_RADIUS`
   * pixels to the right on the screen, so the real size depends on the zoom.
   */
  private makeFixedCircle(): Circle {
    const { RADIUS, CIRCLE_RADIUS: pixels = CIRCLE_RADIUS } = this.renderingProperties;
    const centre = getCenter(this.map);
    if (RADIUS != null) {
      const zone = UtmZone.at(centre);
      const { x, y } = zone.project(centre);
      const { x: longitude, y: latitude } = zone.unproject({ x: x + Number(RADIUS), y });
      return new Circle([centre, new Point(longitude, latitude, true)]);
    }
    const { x, y } = latLngToPixel(this.map, centre);
    const circle = new Circle([centre, pixelToLatLng(this.map, { x: x + Number(pixels), y })]);
    // This writes to the map the caller gave, if there was one, so the caller can read the radius
    // there.
    this.renderingProperties.DEFAULT_RADIUS = circle.getRadius();
    return circle;
  }

  private makeSymbolizers(geometry: unknown): Symbolizer[] {
    // The size settings steer the tool and are kept from the symbolizer. `RADIUS` returns only for
    // a circle of fixed size, with the radius it really has.
    const { CIRCLE_RADIUS: _pixels, DEFAULT_RADIUS: _default, ...properties } = this.renderingProperties;
    delete properties.RADIUS;
    if (this.isFixedCircle) properties.RADIUS = (geometry as Circle).getRadius();
    if (this.kind === LineString) delete properties.FILL_COLOR;
    return [new BasicSymbolizer(clone(properties)), ...(this.decorators ?? [])];
  }

  /** Makes the record with its first shape. */
  private takeShape(geometry: Circle | Bounds | LineString): void {
    const record = this.makeRecord(this.kind!.TYPE ?? '');
    record.val('GEOMETRY', geometry);
    // Noted here and not left to `followRecord`: a fixed circle is added before `startInput` has
    // registered that callback.
    this._record = record;
    this.selectionSet.addRecord(record, this.makeSymbolizers(geometry), this.savesState);
  }

  // Input

  private startInput(): void {
    const { map, selectionSet } = this;
    const former = selectionSet.getShapeLayer();
    selectionSet.setShapeLayer(getDrawingSurface(map, SURFACE.zIndex, SURFACE.id));
    former.dispose();

    const cursor = this.isFixedCircle ? 'move' : 'crosshair';
    const restoreCursor = showCursor(map, cursor);
    const { style } = document.body;
    const touchAction = style.touchAction;
    // The page itself must not zoom on a double tap.
    style.touchAction = 'none';
    const follow = selectionSet.collectionChanged.addCallback((change: CollectionChange) =>
      this.followRecord(change),
    );
    // Between `finish` and the delayed `deactivate` the handlers are still hooked up. The check of
    // `phase` keeps a late click or move from changing the closed shape.
    const whileOpen = (run: (event: MapPointerEvent) => void) => (event: MapPointerEvent) => {
      if (this.phase === 'drawing') run(event);
    };
    const letGo = takePointer(map, {
      onmousepause: null,
      onmouseclick: whileOpen((event) => this.tap(pixelToLatLng(map, event))),
      ...(this.isPath && { onmousedoubleclick: whileOpen(() => this.finish()) }),
      onmousemove: whileOpen((event) => this.move(pixelToLatLng(map, event))),
    });
    this._active = true;
    this.phase = 'drawing';
    this.releaseInput = () => {
      // Replaced first, so that a second call does not restore the cursor and touch action over
      // what another tool has set since.
      this.releaseInput = () => {};
      selectionSet.collectionChanged.removeCallback(follow);
      letGo();
      restoreCursor();
      style.touchAction = touchAction;
      // A `forgetTap` still pending would call `enableZooming` after the tool has let go of the
      // map.
      clearTimeout(this.lastTap);
      this.lastTap = undefined;
      restZooming(map);
    };
  }

  /** Undo and redo bring other records in place of the tool's own. */
  private followRecord({ newItems, oldItems }: CollectionChange): void {
    // New items are looked at first, as a replacement may bring both lists. When the tool's own
    // record is only removed, `_record` becomes null and the next tap begins a new shape.
    if (newItems) [this._record] = newItems;
    else if (oldItems?.[0].getKey() === this._record?.getKey()) this._record = null;
  }

  /**
   * The first tap begins a shape, except for a fixed circle, which has its record since `activate`
   * and is placed by it. Later taps add corners to a path, or finish a circle or box.
   */
  private tap(place: Point): void {
    const record = this._record;
    if (!record) {
      this.begin(place);
    } else if (this.isPath) {
      this.addCorner(record, place);
    } else {
      // A double tap would leave a shape without size, which nobody sees or finds again.
      if (this.start && this.isNear(place, this.start)) return;
      // On a touch device no move need come before the tap, so the second corner or the rim is
      // brought to it first.
      if (isTouchDevice() && !this.isFixedCircle) this.move(place);
      this.finish();
    }
  }

  private begin(place: Point): void {
    this.start = place;
    this.edges = { x: 'xMax', y: 'yMin' };
    // The rim point must be a clone: `move` changes it in place and would otherwise drag the
    // centre along.
    if (this.kind === Circle) this.takeShape(new Circle([place, place.getClone()]));
    else if (this.kind === Bounds) this.takeShape(new Bounds([place]));
    // The last point follows the pointer.
    else this.takeShape(new LineString([place, place.getClone()]));
  }

  /** Goes on with a path that was begun before, from its last corner. Each can be taken back. */
  resume(corners: readonly Point[]): void {
    // For paths only, as `extend` expects a line. Corners A, B, C give the points A, B, C and a
    // copy of C that follows the pointer. Each `extend` ends the step before it, and the last one
    // is ended below.
    for (const corner of corners) {
      if (this._record) this.extend(this._record, corner);
      else this.begin(corner);
    }
    this.endStep();
  }

  private isNear(one: Point, other: Point): boolean {
    const tolerance = isTouchDevice() ? Math.max(this.tolerance, FINGER_TOLERANCE) : this.tolerance;
    // Compared in screen pixels, so the tolerance feels the same at every zoom level.
    const [from, to] = [one, other].map((point) => latLngToPixel(this.map, point));
    return Math.hypot(to.x - from.x, to.y - from.y) <= tolerance;
  }

  private addCorner(record: Record, place: Point): void {
    const { points } = geometryOf(record) as LineString;
    // The last point belongs to the pointer, so the last corner set is the one before it. With the
    // points A, B, P, that is B.
    const last = points.length > 1 ? points[points.length - 2] : null;
    const isOnLast = last !== null && this.isNear(place, last);
    if (this.lastTap !== undefined && isOnLast) {
      this.forgetTap();
      this.finish();
      return;
    }
    // Must come after the check above, which asks about the tap before this one. It also switches
    // zooming off until a second tap can no longer finish the shape.
    this.rememberTap();
    // Until there are three corners, `finish` refuses and the tap adds nothing, so the first
    // corner is not repeated.
    if (this.kind === Polygon && this.isNear(place, points[0])) {
      this.finish();
      return;
    }
    if (!isOnLast) this.extend(record, place);
  }

  private extend(record: Record, place: Point): void {
    // The new corner goes into a clone, so that undo has an earlier record to go back to. The
    // pointer's point becomes the corner, and a copy of it follows the pointer from now on.
    const changed = record.clone();
    const path = (geometryOf(changed) as LineString).points;
    path[path.length - 1] = place;
    path.push(place.getClone());
    this.endStep();
    if (this.savesState) this.step = OperationManager.beginOperation(this._name);
    const symbolizers = this.selectionSet.getSymbolizers(record.getKey());
    this.selectionSet.addRecord(changed, symbolizers, this.savesState);
    this._record = changed;
    // The step stays open for a moment: a `finish` in that time passes it on to `saveState`, so
    // that the corner and the completion are undone together.
    if (this.step) this.stepTimer = setTimeout(() => this.endStep(), STEP);
  }

  private rememberTap(): void {
    clearTimeout(this.lastTap);
    enableZooming(this.map, false);
    this.lastTap = setTimeout(() => this.forgetTap(), FINISHING_TAP);
  }

  private forgetTap(): void {
    clearTimeout(this.lastTap);
    this.lastTap = undefined;
    enableZooming(this.map, true);
  }

  private endStep(): void {
    clearTimeout(this.stepTimer);
    const { step } = this;
    this.step = null;
    // Ended only if it is still the current operation; another may have been opened or this one
    // closed in the meantime.
    if (step && OperationManager.getCurrentOperation() === step) OperationManager.endOperation(step);
  }

  override settle(): void {
    this.endStep();
    super.settle();
  }

  private move(place: Point): void {
    const record = this._record;
    // There is nothing to move before the first tap, or after undo has removed the record.
    if (!record) return;
    const geometry = geometryOf(record);
    if (geometry instanceof Bounds) {
      this.edges = {
        x: pullEdge(geometry, ['xMin', 'xMax'], this.edges.x, place.x),
        y: pullEdge(geometry, ['yMin', 'yMax'], this.edges.y, place.y),
      };
    } else if (geometry instanceof Circle) {
      if (this.isFixedCircle) shift(geometry.points, place);
      else Object.assign(geometry.points[1], { x: place.x, y: place.y });
      geometry.clearBoundPoly();
    } else if (geometry instanceof LineString) {
      Object.assign(geometry.points[geometry.points.length - 1], { x: place.x, y: place.y });
    }
    this.selectionSet.draw(String(record.getKey()));
  }

  /** Completes the shape if it has enough corners; else it goes on being drawn. */
  finish(): void {
    const record = this._record;
    const geometry = record && geometryOf(record);
    if (!record || !geometry || this.phase !== 'drawing') return;
    // Otherwise the timer could end the step before it is handed to `saveState` below.
    clearTimeout(this.stepTimer);
    // The point that follows the pointer counts too.
    const isComplete =
      !(geometry instanceof LineString) || geometry.points.length >= (this.kind === Polygon ? 4 : 3);
    if (!isComplete) {
      this.endStep();
      return;
    }
    if (this.savesState) {
      this.saveState(this.step, this.options.transactOnComplete);
      // Only forgotten and not ended here, since `saveState` has received it.
      this.step = null;
    }
    // `endShape` takes a number in this field as the sign of a complete drawing; without it the
    // shape would be discarded.
    record.val('DRAW_TYPE', DRAW_TYPES.get(this.kind!));
    this.phase = 'closed';
    if (!(geometry instanceof LineString)) {
      this.deactivate();
      return;
    }
    // The pointer's point is dropped. For a polygon, A, B, C, P becomes the closed ring A, B, C
    // and a copy of A.
    const points = geometry.points.slice(0, -1);
    record.val(
      'GEOMETRY',
      this.kind === Polygon ? new Polygon([...points, points[0].getClone()]) : new LineString(points),
    );
    const key = String(record.getKey());
    this.selectionSet.clearDraw(key);
    this.selectionSet.draw(key);
    // First the double tap that has finished it must be over.
    this.ending = setTimeout(() => this.deactivate());
  }

  override deactivate(callback?: Answer): void {
    clearTimeout(this.ending);
    clearTimeout(this.stepTimer);
    // Comes before `endShape`, which may cancel the group: records that vanish with it must no
    // longer reach `followRecord`.
    this.releaseInput();
    this.phase = 'idle';
    this.endShape(this.mapLayer, callback);
    this.step = null;
  }

  // Undo

  override getMemento(): KindMemento {
    const { kind: geoType, decorators, layer, _active: isActive, _record: record } = this;
    // A circle is remembered with its record and cloned symbolizers, for the others the kind and
    // decorators are enough to start again.
    if (this.kind !== Circle) return Object.assign(super.getMemento(), { geoType, decorators });
    const list = record && this.selectionSet.getSymbolizers(record.getKey());
    const symbolizers = list?.map((symbolizer) => symbolizer.getClone()) ?? null;
    const memento = new EditMemento(record, this.mapLayer, layer, symbolizers, null, isActive);
    return Object.assign(memento, { geoType });
  }

  protected override setMemento(memento: KindMemento): void {
    if (!memento.active) {
      if (!this._active) return;
      // Without a record, `endShape` finds no complete drawing, so `drawComplete` is not raised.
      this._record = null;
      this.deactivate();
      return;
    }
    if (this._active) return;
    this.kind = memento.geoType;
    if (!(memento instanceof EditMemento)) {
      this.activate([memento.layer, this.kind, memento.decorators]);
      return;
    }
    this.mapLayer = memento.mapLayer;
    this.layer = memento.layer;
    // A circle is resumed without `activate`, which would make a new one if its size is fixed. The
    // record on the selection set comes first, and the remembered one is used if there is none.
    this._record = this.selectionSet.getRecord(memento.record?.getKey()) ?? memento.record;
    this.activated._notify(this);
    this.startInput();
  }
}

/** Moves an edge of a box to the pointer. Beyond the opposite one, that edge becomes the moving one. */
function pullEdge<Edge extends 'xMin' | 'xMax' | 'yMin' | 'yMax'>(
  box: Bounds,
  [low, high]: [Edge, Edge],
  moving: Edge,
  place: number,
): Edge {
  // With xMin 10, xMax 20 and xMax moving, a pointer at 5 makes xMin the moving edge: xMax becomes
  // 10, then xMin 5. Written the other way round, both edges would end up at 5.
  const isHigh = moving === high ? place > box[low] : place >= box[high];
  const next = isHigh ? high : low;
  // The corner that was set first stays where it is.
  if (next !== moving) box[moving] = box[next];
  box[next] = place;
  return next;
}

/** Brings a circle to another place. */
function shift(points: readonly PlanePoint[], { x, y }: PlanePoint): void {
  // Worked out before the loop, which changes `points[0]` first. A centre at (10, 10) with its rim
  // at (12, 10), brought to (15, 11), puts the rim at (17, 11).
  const [across, up] = [x - points[0].x, y - points[0].y];
  for (const point of points) {
    point.x += across;
    point.y += up;
  }
}
