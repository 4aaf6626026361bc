/*
 * Lets the user put a symbol or a text on the map with one tap. Activation builds a record and its
 * symbolizer, adds both to the selection set and takes over the pointer; moves shift the record's
 * point, and a tap saves the state and deactivates the tool. The base class runs this sequence,
 * while the two subclasses supply the record's values, the symbolizer and the rule for ending the
 * last undo step. Undo and redo come in through the memento methods, which start or release the
 * same pointer input.
 */
import { type DrawingMemento, EditMemento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { clone } from '../../foundation/util/copies.ts';
import { Point } from '../../geometry/point.ts';
import { getCenter } from '../../map/facade/view.ts';
import type { MapPointerEvent } from '../../platform/map-control/types.ts';
import { DEFAULT_KEYFIELD } from '../../records/key-fields.ts';
import { Record } from '../../records/record.ts';
import { pixelToLatLng } from '../../resources/pixels.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import type { RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import type { SelectionSet } from '../editing/selection-set.ts';
import { wholeNumber } from '../shapes/canvas-shape.ts';
import { geometryOf } from '../symbolizers/basic-symbolizer.ts';
import { ImageSymbolizer } from '../symbolizers/image-symbolizer.ts';
import { LabelSymbolizer } from '../symbolizers/label-symbolizer.ts';
import { type Answer, DrawCommand } from './draw-command.ts';
import type { MapLayer } from './map-waiting.ts';
import { restZooming, takePointer } from './pointer-input.ts';

/** Key of a record that belongs to no layer. */
const OWN_KEY = '1_1';

/** Shows a new point at the middle of the map, has it follow the pointer, and leaves it where the next tap is. */
abstract class PlaceCommand extends DrawCommand {
  private mapLayer: MapLayer | null = null;
  private symbolizers: Symbolizer[] | null = null;
  /**
   * Does nothing until input has been taken, so deactivating a tool that never started is
   * harmless.
   */
  private releaseInput = () => {};
  /** Whether the step of the last tap ends with it. */
  protected abstract readonly endsStep: boolean;

  protected abstract describe(record: Record, params: unknown[]): void;
  protected abstract makeSymbolizer(properties: RenderingProperties): Symbolizer;

  override activate(params: unknown[] = []): void {
    const [mapLayer, layer] = params;
    this.mapLayer = (mapLayer as MapLayer) ?? null;
    this.layer = (layer as ResourceReference) ?? null;
    const record = this.layer?.getResource()?.getNewRecord() ?? new Record([DEFAULT_KEYFIELD]);
    // Later lookups in the selection set go by key, so a record without one gets the fixed key.
    if (!record.getKey()) record.val(DEFAULT_KEYFIELD, OWN_KEY);
    record.val('GEOMETRY', getCenter(this.map));
    // Must come before the symbolizer is made: the label tool settles its label field and angle
    // here, and the clone on the next line has to include that field.
    this.describe(record, params);
    const symbolizers = [this.makeSymbolizer(clone(this.renderingProperties))];

    // The state is saved before the new record and symbolizers are assigned, so undo returns to
    // the tool as it was without them. The operation stays open until the record has been added,
    // which puts both into one step.
    const operation = this.savesState ? this.beginStep() : null;
    this._record = record;
    this.symbolizers = symbolizers;
    this.selectionSet.addRecord(record, symbolizers, this.savesState);
    if (operation) OperationManager.endOperation(operation);
    this.startInput();
  }

  private beginStep() {
    this.openGroup();
    // Passing false leaves the operation open; activate ends it.
    return this.saveState(null, false);
  }

  private startInput(): void {
    this.activated._notify(this);
    // A pause has no handler, but listing it still keeps that event from callbacks behind this
    // tool.
    this.releaseInput = takePointer(this.map, {
      onmousemove: (event) => this.follow(event),
      onmousepause: null,
      onmouseclick: (event) => this.place(event),
    });
    this._active = true;
  }

  private follow(event: MapPointerEvent): void {
    // The selection set is asked again by key, and its record replaces the one held here, so the
    // point being moved is the one that gets drawn.
    const record = this._record && this.selectionSet.getRecord(this._record.getKey());
    const point = record && geometryOf(record);
    if (!(point instanceof Point)) return;
    this._record = record;
    const { x, y } = pixelToLatLng(this.map, event);
    // Changes the existing point in place, so the geometry object of the record stays the same.
    Object.assign(point, { x, y });
    this.selectionSet.draw(String(record!.getKey()));
    event.handled = true;
  }

  private place(event: MapPointerEvent): void {
    // A finger sends no moves before it touches, so the point must first jump from its last place
    // to the tap.
    this.follow(event);
    // Saved while the tool is still active, so restoring this state resumes placing. When endsStep
    // is false, the operation remains open and whatever is saved next can join it.
    if (this.savesState) this.saveState(null, this.endsStep);
    this.deactivate();
    restZooming(this.map);
    event.handled = true;
  }

  override deactivate(callback?: Answer): void {
    this.releaseInput();
    // A second call then has nothing left to release.
    this.releaseInput = () => {};
    const { _record: record, symbolizers, mapLayer } = this;
    // Placing counts as complete only with a record and symbolizers, without a callback, and
    // outside undo or redo. An undo that switches the tool off therefore doesn't count as a
    // finished placement.
    this._drawingComplete = record !== null && symbolizers !== null && !callback && !this.isRestoring;
    const isInGroup = this.savesState || (!this.isRestoring && OperationManager.isGroupOpen());
    // The closure uses the values read above, so it doesn't depend on the fields, one of which is
    // cleared right after.
    this.end(isInGroup, () => this.store(record!, symbolizers!, mapLayer), callback);
    this.symbolizers = null;
  }

  override getMemento(): EditMemento {
    const { _record: record, mapLayer, layer, symbolizers, _active: isActive } = this;
    // Symbolizers are cloned so that later changes to them don't reach the memento; the record is
    // handed over as it is.
    const copies = symbolizers?.map((symbolizer) => symbolizer.getClone()) ?? null;
    return new EditMemento(record, mapLayer, layer, copies, null, isActive);
  }

  protected override setMemento(memento: DrawingMemento): void {
    const { record, mapLayer, layer, symbolizers, active } = memento as EditMemento;
    Object.assign(this, { mapLayer, layer, symbolizers, _record: record });
    // Input changes only when the saved and current activity differ. If both are active, the
    // handlers stay wired and work on the restored record.
    if (!active && this._active) this.deactivate();
    else if (active && !this._active) this.startInput();
  }
}

/** Places a symbol. */
export class PlaceIconCommand extends PlaceCommand {
  static readonly DEFAULTS: RenderingProperties = {
    IMAGE: 'PUBLIC_FOLDER/Symbols/Shapes_Solid/circle1.svg',
    HEIGHT: 32,
  };
  protected readonly endsStep: boolean;

  /** Only an explicit `false` for `transactOnComplete` leaves the last step open for who stores the symbol. */
  constructor(
    selectionSet: SelectionSet,
    renderingProperties?: unknown,
    transactOnComplete?: unknown,
    saveState?: unknown,
  ) {
    // An omitted transactOnComplete becomes false here, yet endsStep below becomes true: only the
    // latter treats undefined and false differently.
    super('PlaceIconCommand', selectionSet, renderingProperties, PlaceIconCommand.DEFAULTS, {
      isUndoable: saveState !== false,
      transactOnComplete: Boolean(transactOnComplete),
    });
    this.endsStep = transactOnComplete !== false;
  }

  protected override describe(record: Record): void {
    record.val('DRAW_TYPE', DrawType.Image);
  }

  protected override makeSymbolizer(properties: RenderingProperties): Symbolizer {
    return new ImageSymbolizer(properties);
  }
}

/** Places a text. */
export class PlaceLabelCommand extends PlaceCommand {
  protected readonly endsStep: boolean;
  /** Degrees. */
  private angle: number | undefined;

  constructor(
    selectionSet: SelectionSet,
    renderingProperties?: unknown,
    transactOnComplete?: unknown,
    saveState?: unknown,
  ) {
    super(
      'PlaceLabelCommand',
      selectionSet,
      renderingProperties,
      {
        FILL_COLOR: 'rgba(255,0,0,1)',
        EFFECT: 'rgba(255,255,255,1) 315 2',
        FONT_FAMILY: 'Arial',
        FONT_SIZE: 14,
        LABEL_FIELD: 'LABEL',
      },
      { isUndoable: saveState !== false, transactOnComplete: transactOnComplete === true },
    );
    // Unlike for symbols, an omitted value leaves the last step open; only true ends it.
    this.endsStep = transactOnComplete === true;
  }

  /**
   * The first two parameters are the map layer and the layer, which activate has already read.
   */
  protected override describe(record: Record, [, , text, angle]: unknown[]): void {
    record.val('DRAW_TYPE', DrawType.Label);
    const { renderingProperties } = this;
    if (typeof renderingProperties.LABEL_FIELD !== 'string') renderingProperties.LABEL_FIELD = 'LABEL';
    record.val(renderingProperties.LABEL_FIELD, text);
    this.angle = wholeNumber(angle);
  }

  protected override makeSymbolizer(properties: RenderingProperties): Symbolizer {
    // Writes to the clone made by activate, so the angle of one text doesn't carry over to the
    // next through the tool's own properties.
    if (this.angle !== undefined) properties.ANGLE = this.angle;
    return new LabelSymbolizer(properties);
  }
}
