import { QelEvent } from '../../foundation/events/event.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { editablePaths, joinPaths } from '../../geometry/multi-part.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { Polyline } from '../../geometry/polyline.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { HandlerId, MapPointerEvent } from '../../platform/map-control/types.ts';
import { Record } from '../../records/record.ts';
import { latLngToPixel, mouseEventToPosition, pixelToLatLng } from '../../resources/pixels.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { getLdr, type StyleRules } from '../../styles/style-rules.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { BasicSymbolizer, geometryOf } from '../symbolizers/basic-symbolizer.ts';
import { ImageSymbolizer } from '../symbolizers/image-symbolizer.ts';
import { LabelSymbolizer } from '../symbolizers/label-symbolizer.ts';
import { isTouchDevice } from '../tools/pointer-input.ts';
import { DrawnRecords, KEY_FIELD } from './drawn-records.ts';
import { handlesInView } from './handle-choice.ts';
import { HANDLE_SIZE, highlightedLooks, ownHandleStyle } from './handle-looks.ts';
import { type CommandList, hideMenus, showHandleMenus } from './handle-menus.ts';
import {
  AnchorHandle,
  DisplayHandle,
  GeometryHandle,
  type Handle,
  InsertVertexHandle,
  pathOfHandle,
  RotationHandle,
  VertexHandle,
} from './handles.ts';
import { getRotatedHandles, rotateGeom } from './turned-geometry.ts';

const HIGHLIGHT_COLOUR = '#ffff00';
const OWN_BORDER = '2 #FFFF00';
/** Pixels. */
const LEVER = 64;
/** With more handles than these, only those are drawn that a finger can tell apart: each is an element of the page. */
const CROWD = 200;

/** What is kept beside the properties of a symbolizer, and so never gets into its text. */
type KeptAside = Symbolizer & {
  /** The line or area as it was before the user turned it. */
  handleGeo?: Geometry;
  /** The looks to put back when a record is no longer highlighted. */
  IMAGE?: string;
  STROKE_COLOR?: string;
  size?: { WIDTH: unknown; HEIGHT: unknown };
};

interface Edit {
  record: Record;
  layer: ResourceReference | null;
  symbolizers: KeptAside[];
  decorators: Symbolizer[] | null;
  /** Images and texts show by an outline where they end. */
  hasOutline: boolean;
  handles: Handle[];
  /** The places of the handles that are drawn, where there are too many; null when all are. */
  shown: Set<number> | null;
  listeners: HandlerId[];
}

const isPicture = (symbolizer: Symbolizer) =>
  symbolizer instanceof ImageSymbolizer || symbolizer instanceof LabelSymbolizer;

function setOrDelete(properties: { [name: string]: any }, name: string, value: unknown): void {
  if (value == null) delete properties[name];
  else properties[name] = value;
}

/**
 * The drawing layer of a map on which its tools work. It holds the record that is being drawn, or the one whose shape is
 * being changed, with a handle for each point that can be dragged.
 *
 * While a shape is changed, the record at place 0 is the shape itself and holds the geometry that the handles change. Those
 * behind it are the handles, the last one first.
 */
export class SelectionSet extends DrawnRecords {
  editRecord: Record | null = null;
  /** Commands on single handles. */
  commandList: CommandList | null = null;

  readonly recordAdded = new QelEvent<Record>();
  readonly recordUpdated = new QelEvent<Record>();
  readonly recordsCleared = new QelEvent<SelectionSet>();
  /** Brings the living geometry. */
  readonly geometryChanged = new QelEvent<Geometry>();

  private style: StyleRules = ownHandleStyle;
  private edit: Edit | null = null;
  /** Place of the dragged handle in the list; -1 when none is dragged. */
  private dragged = -1;
  private dragAnchor: Point | null = null;
  private dragStart: Point | null = null;
  /** Pixels from the pointer to the handle that it holds: nothing jumps, and a finger may hold it at its edge. */
  private grip: PlanePoint = { x: 0, y: 0 };
  private highlighted: Record | null = null;

  /** @param style how handles look: the path of a style file, or its rules */
  constructor(map: QelMap, style?: string | StyleRules) {
    super(map);
    if (style && typeof style !== 'string') {
      this.style = style;
      return;
    }
    const path = style || `$(FULL_PATH)Styles/${this.TYPE}/Default.sld.xml`;
    getLdr('MX', null, path, (rules) => {
      this.style = rules;
    });
  }

  getEditRecord(): Record | null {
    return this.editRecord;
  }

  getEditLayer(): ResourceReference | null {
    return this.edit?.layer ?? null;
  }

  getEditSymbolizers(): Symbolizer[] | null {
    return this.edit?.symbolizers ?? null;
  }

  getEditDecorators(): Symbolizer[] | null {
    return this.edit?.decorators ?? null;
  }

  setEditDecorators(decorators: Symbolizer[] | null): void {
    if (this.edit) this.edit.decorators = decorators;
  }

  /** Whether lines and areas are edited, which turn in another way than pictures. */
  isPolyLine(): boolean | undefined {
    if (!this.editRecord) return undefined;
    const drawType = Number(this.editRecord.val('DRAW_TYPE'));
    return drawType === DrawType.Polygon || drawType === DrawType.Line;
  }

  /** The geometry that the handles change. */
  private get geometry(): Geometry | null {
    const first = this.edit && this.getRecord(0);
    return first ? geometryOf(first) : null;
  }

  /** Begins to change the shape of a record. */
  addFeature(
    record: Record,
    symbolizers: Symbolizer[],
    decorators?: Symbolizer[] | null,
    layer?: ResourceReference | null,
  ): void {
    this.clear();
    this.editRecord = record;
    const edit: Edit = {
      record,
      layer: layer ?? null,
      symbolizers,
      decorators: decorators ?? null,
      hasOutline: symbolizers.some(isPicture),
      handles: [],
      shown: null,
      listeners: [],
    };
    this.edit = edit;
    const geometry = geometryOf(record);
    const first = edit.symbolizers[0];
    if (this.isPolyLine() && first && geometry) {
      const { renderingProperty } = first;
      renderingProperty.EDIT_ORIGIN ??= geometry.getCenter();
      this.rememberUpright(geometry);
    }
    if (geometry) this._addFeature(geometry);
    const { parentMap: map } = this;
    edit.listeners = [
      addCallback(map, 'mousemove', (event: MapPointerEvent) => this.followPointer(event)),
      addCallback(map, 'click', hideMenus),
    ];
    this.recordAdded._notify(record);
  }

  /** Keeps the line or area as it is without its turn, from which the next turn starts. */
  private rememberUpright(geometry: Geometry): void {
    const first = this.edit?.symbolizers[0];
    const { EDIT_ANGLE, EDIT_ORIGIN } = first?.renderingProperty ?? {};
    if (!first || EDIT_ANGLE == null || !EDIT_ORIGIN) return;
    first.handleGeo = rotateGeom(this.parentMap, geometry, -EDIT_ANGLE, EDIT_ORIGIN).getClone() as Geometry;
  }

  /** Makes the records of the shape and its handles. */
  private _addFeature(geometry: Geometry, hiliteIndex = -1): void {
    const edit = this.edit!;
    const whole = this.wholeRecord(geometry);
    const copies = this.wholeSymbolizers(geometry);
    const { origin, angle } = this.turnOf(copies);
    edit.handles =
      geometry instanceof Point
        ? (geometry.getHandles() as Handle[])
        : getRotatedHandles(this.parentMap, geometry, origin, angle, edit.hasOutline);
    const last = edit.handles.length - 1;
    whole.setByName('INDEX', Math.max(0, last));
    this.addRecord(whole, copies);

    const count = edit.handles.length;
    edit.shown = count > CROWD ? handlesInView(this.parentMap, edit.handles, hiliteIndex) : null;
    const hasRoom = count <= this.records.getMaxRecords();
    for (let index = last - 1; index >= 0; index--) {
      if (hasRoom || edit.shown?.has(index)) this.addHandle(edit.handles[index], index === hiliteIndex);
    }
    this.showRotation();
    const records = this.records.toArray().slice(1);
    showHandleMenus(this.commandList, records, {
      elementOf: (record) => {
        const symbolizer = this.getSymbolizers(record.getKey())?.[0];
        const element = symbolizer instanceof BasicSymbolizer ? symbolizer.getElement(record) : null;
        return element instanceof HTMLElement ? element : null;
      },
      canExecute: (command, record) => command.canExecute(edit.handles[record.val('INDEX')], geometry),
      letGo: (record) => {
        this.putBack();
        this.setDynamicHandle(-1);
        // It shows which corner the menu is for.
        this.hiliteHandle(record);
      },
    });
  }

  private wholeRecord(geometry: Geometry): Record {
    const { record, layer } = this.edit!;
    const whole = new Record([KEY_FIELD], layer?.getResourceName() || this.TYPE);
    whole.setByName(KEY_FIELD, record.getKey());
    whole.setByName('TYPE', GeometryHandle.TYPE);
    whole.setByName('LOCATEABLE', true);
    whole.setByName('GEOMETRY', geometry.getClone());
    const label = geometry instanceof Point ? record.val('LABEL') : undefined;
    if (label != null) whole.setByName('LABEL', label);
    return whole;
  }

  private wholeSymbolizers(geometry: Geometry): Symbolizer[] {
    const { symbolizers, decorators, hasOutline } = this.edit!;
    const copies: Symbolizer[] = symbolizers.map((symbolizer) => symbolizer.getClone());
    if (!(geometry instanceof Point)) {
      for (const { renderingProperty } of copies) renderingProperty.CURSOR = 'move';
      return [...copies, ...(decorators ?? [])];
    }
    for (const { renderingProperty } of copies) {
      if (hasOutline) renderingProperty.BORDER = OWN_BORDER;
      delete renderingProperty.ZINDEX;
    }
    return copies;
  }

  /** About what the shape turns, and how far it is turned. */
  private turnOf(wholeSymbolizers: readonly Symbolizer[]): { origin?: Point; angle?: number } {
    const { symbolizers } = this.edit!;
    if (this.isPolyLine()) {
      const { EDIT_ORIGIN, EDIT_ANGLE } = symbolizers[0]?.renderingProperty ?? {};
      return { origin: EDIT_ORIGIN, angle: EDIT_ANGLE };
    }
    const last = wholeSymbolizers[symbolizers.length - 1]?.renderingProperty;
    return { origin: last?.ORIGIN, angle: last?.ANGLE };
  }

  private addHandle(handle: Handle, isHighlighted: boolean): void {
    const record = this.getNewRecord();
    const type = handle.getType();
    record.setByName(KEY_FIELD, `${type}${handle.index}`);
    record.setByName('TYPE', type);
    record.setByName('INDEX', handle.index);
    record.setByName('LOCATEABLE', handle.canModify());
    record.setByName('GEOMETRY', handle.getGeometry());
    this.addRecord(record, null, false, isHighlighted);
  }

  /** Only what keeps its own symbols can be turned. That may not be known yet. */
  private showRotation(): void {
    const edit = this.edit!;
    const handle = edit.handles.find((candidate) => candidate instanceof RotationHandle);
    if (!handle) return;
    const key = `${RotationHandle.TYPE}${handle.index}`;
    const take = (rules?: { Type: string }) => {
      const record = this.edit === edit && this.getRecord(key);
      if (!record) return;
      if (rules?.Type !== 'CAD') {
        record.setByName('LOCATEABLE', false);
        return;
      }
      for (const { renderingProperty } of this.getSymbolizers(key) ?? []) renderingProperty.VISIBILITY = true;
      this.draw(key);
    };
    if (edit.layer) edit.layer.getLdr(take);
    else take({ Type: 'CAD' });
  }

  protected override allocateSymbolizers(record: Record, hilite?: boolean): Symbolizer[] {
    const type = record.val('TYPE');
    const SymbolizerClass = type && type !== DisplayHandle.TYPE ? ImageSymbolizer : BasicSymbolizer;
    const properties = this.rulesFor(record);
    properties.CURSOR = 'pointer';
    const symbolizer: KeptAside = new SymbolizerClass(properties);
    for (const [name, value] of Object.entries(properties)) {
      if (typeof value === 'string') symbolizer._convertStringToRenderingProperty([name, value]);
    }
    const edited = this.edit?.symbolizers;
    if (!edited) return [symbolizer];
    const [first, last] = [edited[0], edited[edited.length - 1]];
    if (type === RotationHandle.TYPE) {
      const { ANCHOR_POINT: anchor } = properties;
      if (anchor) properties.ORIGIN = new Point(anchor.x, 1 - anchor.y, true);
      const angle = this.isPolyLine() ? first?.renderingProperty.EDIT_ANGLE : last?.renderingProperty.ANGLE;
      setOrDelete(properties, 'ANGLE', angle);
      properties.VISIBILITY = false;
    } else if (type === VertexHandle.TYPE) {
      setOrDelete(properties, 'ANGLE', last?.renderingProperty.ANGLE);
      if (hilite) {
        this.highlightPicture(symbolizer);
        this.highlighted = record;
      }
    } else if (type === AnchorHandle.TYPE && this.isPolyLine()) {
      // It stands where the shape is turned, and can't be taken away.
      properties.VISIBILITY = false;
    }
    return [symbolizer];
  }

  private rulesFor(record: Record): { [name: string]: any } {
    const row = Object.fromEntries(record.getNames().map((name) => [name, record.getByName(name)]));
    const ofSymbol = this.geometry instanceof Point;
    const configured = this.style === ownHandleStyle ? null : this.style.allocateSymbolizer(row);
    return { ...(configured ?? ownHandleStyle.allocateSymbolizer(row, ofSymbol)) };
  }

  /**
   * What can be grabbed at a place. Handles come before the shape itself, corners before all other handles, and of several the
   * nearest.
   */
  locate(geo: Point, mapXY?: PlanePoint): Record | null {
    const at = mapXY ?? latLngToPixel(this.parentMap, geo);
    let best: Record | null = null;
    let bestRank = Infinity;
    const records = this.records.toArray();
    for (let index = records.length - 1; index >= 0; index--) {
      const record = records[index];
      if (record.getByName('LOCATEABLE') !== true || !this.isShown(record)) continue;
      if (!this.isHit(record, geo, mapXY)) continue;
      const rank = rankOf(this.parentMap, record, at);
      if (rank >= bestRank) continue;
      best = record;
      bestRank = rank;
    }
    return best;
  }

  private isShown(record: Record): boolean {
    const shown = this.edit?.shown;
    return !shown || shown.has(record.getByName('INDEX'));
  }

  protected override drawRecord(record: Record): void {
    if (this.isShown(record)) super.drawRecord(record);
  }

  private isHit(record: Record, geo: Point, mapXY?: PlanePoint): boolean {
    const symbolizers = this.getSymbolizers(record.getKey()) ?? [];
    return symbolizers.some(
      (symbolizer) =>
        symbolizer.renderingProperty.VISIBILITY !== false && symbolizer.locate(record, geo, mapXY),
    );
  }

  /** The pointer holds a handle, or is on one. Whoever listens to the map behind this doesn't hear of it. */
  private followPointer(event: MapPointerEvent): void {
    const { geo, mapXY } = mouseEventToPosition(this.parentMap, event);
    if (this.dragged < 0) this.hiliteHandle(this.locate(geo, mapXY));
    else {
      const { x, y } = this.grip;
      this.modifyByHandle(x || y ? pixelToLatLng(this.parentMap, { x: mapXY.x + x, y: mapXY.y + y }) : geo);
    }
    event.handled = true;
  }

  private hiliteHandle(record: Record | null): void {
    const former = this.highlighted;
    if (record === former) return;
    this.highlighted = record;
    if (former && this.getRecord(former.getKey()) === former) this.setHighlight(former, false);
    if (record) this.setHighlight(record, true);
  }

  private setHighlight(record: Record, isOn: boolean): void {
    const isWhole = record === this.getRecord(0);
    for (const symbolizer of (this.getSymbolizers(record.getKey()) ?? []) as KeptAside[]) {
      const properties = symbolizer.renderingProperty;
      if (!isOn) {
        if (symbolizer.IMAGE !== undefined)
          Object.assign(properties, { IMAGE: symbolizer.IMAGE }, symbolizer.size);
        if (symbolizer.STROKE_COLOR !== undefined) properties.STROKE_COLOR = symbolizer.STROKE_COLOR;
        symbolizer.IMAGE = symbolizer.STROKE_COLOR = undefined;
      } else if (properties.IMAGE && !isWhole) {
        this.highlightPicture(symbolizer);
      } else if (properties.STROKE_COLOR) {
        symbolizer.STROKE_COLOR = properties.STROKE_COLOR;
        properties.STROKE_COLOR = HIGHLIGHT_COLOUR;
      }
    }
    this.drawRecord(record);
  }

  private highlightPicture(symbolizer: KeptAside): void {
    const properties = symbolizer.renderingProperty;
    const { IMAGE, WIDTH, HEIGHT } = properties;
    symbolizer.IMAGE = IMAGE;
    symbolizer.size = { WIDTH, HEIGHT };
    Object.assign(properties, highlightedLooks(properties, this.dragged >= 0 && isTouchDevice()));
  }

  /** Begins to drag the handle at that place of the list, or ends with -1. */
  setDynamicHandle(index: number, anchorPoint?: Point | null): void {
    const { edit, geometry } = this;
    if (edit?.shown && geometry && this.dragged >= 0) this.redrawAround(geometry, true);
    const handle = edit?.handles[index];
    const place = handle?.getGeometry() ?? null;
    this.dragged = handle ? index : -1;
    // A corner moves from where it stands, and not from where the finger is beside it.
    this.dragAnchor = (place instanceof Point ? place.getClone() : anchorPoint) ?? place?.getCenter() ?? null;
    this.dragStart = this.dragAnchor;
    this.grip = { x: 0, y: 0 };
    if (handle && place instanceof Point && anchorPoint) {
      const [to, from] = [place, anchorPoint].map((point) => latLngToPixel(this.parentMap, point));
      this.grip = { x: to.x - from.x, y: to.y - from.y };
      if (handle instanceof RotationHandle) this.holdLever();
    }
    // What the pointer was on looks different once it is held.
    this.hiliteHandle(null);
    if (handle && !(handle instanceof GeometryHandle)) this.hiliteHandle(this.recordOf(index));
  }

  /** The touch was no drag: what has trembled with the finger stands where it stood. */
  putBack(): void {
    const handle = this.edit?.handles[this.dragged];
    const isMoved = this.dragAnchor !== this.dragStart;
    if (isMoved && this.dragStart && !(handle instanceof RotationHandle)) this.modifyByHandle(this.dragStart);
  }

  /**
   * The direction from the middle to the pointer tells how far something is turned. A finger right in the middle holds the end
   * of a lever, which points to where the shape is turned already.
   */
  private holdLever(): void {
    const { x, y } = this.grip;
    if (Math.hypot(x, y) > HANDLE_SIZE / 2) {
      this.grip = { x: 0, y: 0 };
      return;
    }
    const symbolizers = this.edit!.symbolizers;
    const { EDIT_ANGLE, ANGLE } = symbolizers[0]?.renderingProperty ?? {};
    const angle = ((Number(this.isPolyLine() ? EDIT_ANGLE : ANGLE) || 0) * Math.PI) / 180;
    this.grip = { x: x + LEVER * Math.cos(angle), y: y + LEVER * Math.sin(angle) };
  }

  private recordOf(index: number): Record | null {
    const handle = this.edit?.handles[index];
    return handle ? this.getRecord(`${handle.getType()}${index}`) : null;
  }

  /** One step of a drag. */
  modifyByHandle(point: Point): void {
    const { edit, geometry, parentMap: map } = this;
    const handle = edit?.handles[this.dragged];
    if (!edit || !handle || !geometry) return;
    const isPolyLine = this.isPolyLine() === true;
    const first = edit.symbolizers[0];
    if (isPolyLine && first) first.renderingProperty.EDIT_ORIGIN ??= geometry.getCenter();
    const isChanged = handle.modify(geometry, point, this.dragAnchor, map, edit.symbolizers, isPolyLine);
    this.dragAnchor = point;
    if (handle.index !== this.dragged) {
      // A new point has been put in, and the drag goes on with its handle.
      const isHighlighted = this.highlighted !== null;
      this.rebuild(geometry, isHighlighted ? handle.index : -1);
      this.dragged = handle.index;
      this.geometryChanged._notify(geometry);
      return;
    }
    if (!isChanged) return;
    const changed = isPolyLine ? this.turnOrRemember(geometry, handle) : geometry;
    this.redrawAround(changed);
    this.geometryChanged._notify(changed);
  }

  /** A line or area turns as a whole, and hands each step to the record at once. */
  private turnOrRemember(given: Geometry, handle: Handle): Geometry {
    const first = this.edit!.symbolizers[0];
    let geometry = given;
    if (handle instanceof RotationHandle && first) {
      const { EDIT_ANGLE, EDIT_ORIGIN } = first.renderingProperty;
      first.handleGeo ??= geometry.getClone() as Geometry;
      geometry = rotateGeom(this.parentMap, first.handleGeo, EDIT_ANGLE, EDIT_ORIGIN);
      if (geometry === first.handleGeo) geometry = geometry.getClone() as Geometry;
    } else {
      this.rememberUpright(geometry);
    }
    this.getRecord(0)!.setByName('GEOMETRY', geometry);
    this.updateRecord();
    return geometry;
  }

  /**
   * Gives the records the places and angles of the moment. What has neither moved nor turned needn't be drawn again, and
   * handles that aren't drawn can wait until the drag has ended.
   */
  private redrawAround(geometry: Geometry, isLast = false): void {
    const edit = this.edit!;
    const [whole, ...others] = this.records.toArray();
    const symbolizers = this.getSymbolizers(whole.getKey()) ?? [];
    const turn = this.isPolyLine() ? this.turnOf(symbolizers) : this.turnPictures(symbolizers, geometry);

    if (!(geometry instanceof Polyline)) {
      const origin = geometry instanceof Point ? undefined : turn.origin;
      edit.handles = getRotatedHandles(this.parentMap, geometry, origin, turn.angle, edit.hasOutline);
    }
    this.drawRecord(whole);
    for (const record of others) {
      if (!isLast && !this.isShown(record)) continue;
      const handle = edit.handles[record.getByName('INDEX')];
      if (!handle) continue;
      const before = geometryOf(record);
      // Of a long line, few points move at a time: only handles that are seen are looked at, and none is made anew.
      const place =
        geometry instanceof Polyline ? placeOnPath(handle, geometry, turn.origin) : handle.getGeometry();
      if (!place) continue;
      const isMoved = !isSamePlace(before, place);
      if (isMoved) {
        record.setByName('GEOMETRY', place);
        if (place instanceof Point) handle.moveTo(place);
      }
      const isTurned = this.turnHandle(record, handle, turn.angle);
      if (isMoved || isTurned) this.drawRecord(record);
    }
  }

  /** Turns the drawings of the shape as far as the user has. */
  private turnPictures(drawn: readonly Symbolizer[], geometry: Geometry): { origin?: Point; angle?: number } {
    const angle = this.edit!.symbolizers[0]?.renderingProperty.ANGLE;
    let origin: Point | undefined;
    for (const symbolizer of drawn) {
      const { renderingProperty } = symbolizer;
      if (isPicture(symbolizer)) {
        origin = renderingProperty.ORIGIN;
        setOrDelete(renderingProperty, 'ANGLE', angle);
      } else if (geometry instanceof Bounds) {
        setOrDelete(renderingProperty, 'ORIGIN', origin);
        setOrDelete(renderingProperty, 'ANGLE', angle);
      }
    }
    return { origin, angle };
  }

  private turnHandle(record: Record, handle: Handle, angle: number | undefined): boolean {
    if (!(handle instanceof RotationHandle) && !(handle instanceof VertexHandle)) return false;
    let isTurned = false;
    for (const symbolizer of this.getSymbolizers(record.getKey()) ?? []) {
      if (!(symbolizer instanceof ImageSymbolizer)) continue;
      isTurned ||= symbolizer.renderingProperty.ANGLE !== angle;
      setOrDelete(symbolizer.renderingProperty, 'ANGLE', angle);
    }
    return isTurned;
  }

  private rebuild(geometry: Geometry, hiliteIndex = -1): void {
    this.highlighted = null;
    this.clearRecords();
    this._addFeature(geometry, hiliteIndex);
  }

  /** Takes a point out of the shape, or the anchor away. Gives the place of the point, or -1. */
  deleteHandle(index: number): number {
    const { edit, geometry } = this;
    const handle = index < 0 ? undefined : edit?.handles[index];
    if (!edit || !handle || !geometry || !handle.canRemove(geometry)) return -1;
    handle.remove(geometry, edit.symbolizers);
    if (this.isPolyLine() && handle instanceof VertexHandle) this.rememberUpright(geometry);
    this.changeStructure(geometry);
    return handle.getPointIndex();
  }

  /** Puts a new point into the shape. */
  insertHandle(index: number, point: Point): void {
    const { geometry } = this;
    if (!(geometry instanceof Polyline)) return;
    const [path] = editablePaths(geometry);
    const count = path.getVertexCount();
    if (!(index >= 0 && index <= count) || count === 0) return;
    // A ring stays closed: before its first point and behind its last one is the same place.
    const isEnd = path instanceof Polygon && (index === 0 || index === count);
    if (!path.insertVertex(point.getClone(), isEnd ? count - 1 : index)) return;
    joinPaths(geometry);
    this.changeStructure(geometry);
  }

  private changeStructure(geometry: Geometry): void {
    this.rebuild(geometry);
    this.geometryChanged._notify(geometry);
    this.updateRecord();
  }

  /** Hands the changed geometry to the record. */
  updateRecord(): void {
    const { geometry, editRecord } = this;
    if (!geometry || !editRecord) return;
    editRecord.val('GEOMETRY', geometry.getClone());
    this.recordUpdated._notify(editRecord);
  }

  /** Also chooses anew which of very many handles are shown. */
  override draw(key?: unknown): void {
    if (typeof key !== 'string' && this.edit?.shown && this.dragged < 0 && this.geometry) {
      this.rebuild(this.geometry);
      return;
    }
    super.draw(key);
  }

  /** Who edits has the shape step back while the view moves. */
  protected override followView(): void {
    if (!this.edit) super.followView();
  }

  /** The shape stays as it is, and can't be changed any more. */
  hideHandles(): void {
    this.hiliteHandle(null);
    for (const record of this.records.toArray().slice(1)) this.removeRecord(record.getKey());
    if (this.edit) this.edit.shown = null;
  }

  /** Ends the editing, and takes every record away. */
  clear(saveState?: boolean): void {
    const { edit } = this;
    this.edit = null;
    this.editRecord = null;
    this.dragged = -1;
    this.dragAnchor = null;
    this.highlighted = null;
    this.clearRecords(saveState);
    for (const listener of edit?.listeners ?? []) removeCallback(listener);
    if (edit?.layer) this.recordsCleared._notify(this);
  }
}

/** Where a handle of a line or area stands by now. */
function placeOnPath(handle: Handle, geometry: Polyline, origin: Point | undefined): Point | null {
  const { points } = pathOfHandle(geometry, handle);
  const index = handle.getPointIndex();
  const [from, to] = [points[index], points[index + 1]];
  if (handle instanceof VertexHandle) return from ? new Point(from.x, from.y) : null;
  if (handle instanceof InsertVertexHandle) {
    return from && to ? new Point((from.x + to.x) / 2, (from.y + to.y) / 2, true) : null;
  }
  return origin ? origin.getClone() : null;
}

/** The lower, the sooner a record is meant by a touch that hits several. */
function rankOf(map: QelMap, record: Record, at: PlanePoint): number {
  const type = record.getByName('TYPE');
  const place = geometryOf(record);
  if (type === GeometryHandle.TYPE || !(place instanceof Point)) return Number.MAX_VALUE;
  const { x, y } = latLngToPixel(map, place);
  const distance = Math.hypot(x - at.x, y - at.y);
  return type === VertexHandle.TYPE ? distance : 1e6 + distance;
}

function isSamePlace(one: Geometry | null, other: Geometry): boolean {
  return one instanceof Point && other instanceof Point && one.x === other.x && one.y === other.y;
}
