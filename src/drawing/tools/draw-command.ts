import { changeAndClose } from '../../edits/operation-groups.ts';
import { serviceErrorOf } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { DrawingMemento } from '../../foundation/undo/mementos.ts';
import { clone } from '../../foundation/util/copies.ts';
import type { QelMap } from '../../map/object/types.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { Record } from '../../records/record.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { KEY_FIELD } from '../editing/drawn-records.ts';
import type { SelectionSet } from '../editing/selection-set.ts';
import { awaitDisplay, type MapLayer } from './map-waiting.ts';
import { UndoableCommand } from './undoable-command.ts';

const CANNOT_UPDATE = '\n\n The geometry cannot be updated at this time. Please try again later.';

export type Answer = (wasActive: boolean) => void;

/** Tells the user why something could not be stored. What only waits for the network is kept. */
export function tellFailure(failure: unknown): void {
  showAlert(`${serviceErrorOf(failure)?.message ?? (failure as Error)?.message ?? ''}${CANNOT_UPDATE}`);
}

export function tellWaiting(): void {
  showToast('The shape is kept on this device. It is sent as soon as there is a connection.');
}

/** How a tool deals with undo and with what it has drawn. */
interface ToolOptions {
  /** Whether each step can be undone. */
  isUndoable: boolean;
  /** Whether the tool stores what it has drawn itself. Else that is up to who listens to `drawComplete`. */
  transactOnComplete: boolean;
}

/**
 * Base of the tools that make one new record on the selection set. Each step is an operation of the group that the tool opens,
 * so that undo takes back one after the other, and a cancelled drawing all of them.
 */
export abstract class DrawCommand extends UndoableCommand<DrawingMemento> {
  /** How the next drawing looks. A map given at construction is used itself, and not a copy. */
  readonly renderingProperties: RenderingProperties;
  /** The layer that gets the drawing. */
  layer: ResourceReference | null = null;
  _record: Record | null = null;
  /** Brings the finished record. */
  readonly drawComplete = new QelEvent<Record>();
  protected _drawingComplete = false;

  constructor(
    name: string,
    readonly selectionSet: SelectionSet,
    renderingProperties: unknown,
    defaults: RenderingProperties,
    protected readonly options: ToolOptions,
  ) {
    super(name);
    const isMap = typeof renderingProperties === 'object' && renderingProperties !== null;
    this.renderingProperties = isMap ? (renderingProperties as RenderingProperties) : clone(defaults);
  }

  protected get map(): QelMap {
    return this.selectionSet.parentMap;
  }

  protected get savesState(): boolean {
    return this.options.isUndoable && !this.isRestoring;
  }

  /** Whether there is a way to the data service for the layer's records. */
  protected canReachLayer(): boolean {
    return !this.layer || Connections[this.layer.connectionId] !== undefined;
  }

  /** An empty record of the layer, or one that lives on the selection set alone. */
  protected makeRecord(kind: string): Record {
    const record = this.layer?.getResource()?.getNewRecord();
    if (record) return record;
    const own = new Record([KEY_FIELD]);
    own.val(KEY_FIELD, `${this.selectionSet.TYPE}_${kind}_0`);
    return own;
  }

  override getMemento(): DrawingMemento {
    return new DrawingMemento(this.layer, null, this._active);
  }

  protected openGroup(): void {
    // An edit that has ended may still be waiting there for its layer.
    if (this.selectionSet.getEditRecord()) this.selectionSet.clear();
    this.needGroup();
  }

  // The end

  /** Whether the finished record is announced at the tool's end, and not when it has been stored. */
  protected get handsOn(): boolean {
    return !this.options.transactOnComplete;
  }

  /** Ends the tool. The callback hears whether it was active. */
  override deactivate(callback?: Answer): void {
    this.leave(callback);
  }

  /**
   * Ends the tool within its group. A complete drawing is stored where that is the tool's own part; of any other nothing is
   * left.
   */
  protected end(isInGroup: boolean, store: () => void, callback?: Answer): void {
    if (isInGroup && !this._drawingComplete) {
      const wasActive = this._active;
      this.leave();
      this.cancelGroup();
      callback?.(wasActive);
    } else {
      if (isInGroup && this.options.transactOnComplete) store();
      this.leave(callback);
    }
    this.layer = null;
  }

  /** Ends a tool that draws lines and areas. They are complete once they are told what they are. */
  protected endShape(mapLayer: MapLayer | null, callback?: Answer): void {
    const record = this._record;
    this._drawingComplete = typeof record?.val('DRAW_TYPE') === 'number';
    const store = () => {
      const main = this.selectionSet.getSymbolizers(record!.getKey())?.slice(0, 1) ?? [];
      this.store(record!, main, mapLayer, () => this.drawComplete._notify(record!));
    };
    this.end(this.savesState, store, callback);
  }

  private leave(callback?: Answer): void {
    const wasActive = this._active;
    const record = this._record;
    const isHandedOn = this._drawingComplete && this.handsOn;
    this._active = false;
    this._drawingComplete = false;
    this._record = null;
    if (isHandedOn && record) this.drawComplete._notify(record);
    callback?.(wasActive);
    this.deactivated._notify(this);
  }

  /** Takes a stored drawing off the selection set, unless that is at work for another tool by now. */
  private clearDrawn(record: Record): void {
    const { selectionSet } = this;
    if (selectionSet.getRecord(record.getKey()) === record && !this._active) selectionSet.clear();
  }

  /** Stores the record through its layer and closes the group. What was drawn stays until the layer shows it. */
  protected store(
    record: Record,
    symbolizers: Symbolizer[],
    mapLayer: MapLayer | null | undefined,
    onStored?: () => void,
  ): void {
    const { layer } = this;
    this.settle();
    this.needGroup();
    const display = awaitDisplay(mapLayer);
    const change = () => layer?.addRecord(record, symbolizers);
    changeAndClose([record], change, (failure, isWaiting) => {
      if (!layer) return;
      if (failure !== undefined) {
        tellFailure(failure);
        layer.getResource()?.clearEdit();
        this.clearDrawn(record);
        return;
      }
      if (isWaiting) tellWaiting();
      onStored?.();
      if (mapLayer) display(() => this.clearDrawn(record));
    });
  }
}
