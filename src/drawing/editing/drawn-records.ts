import { QelEvent } from '../../foundation/events/event.ts';
import { CollectionChangedAction } from '../../foundation/events/observable-collection.ts';
import type { IStateful } from '../../foundation/undo/mementos.ts';
import { NameValueMemento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { Point } from '../../geometry/point.ts';
import { addCallback } from '../../map/facade/callbacks.ts';
import type { QelMap } from '../../map/object/types.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { DrawingLayer } from '../layers/drawing-layer.ts';
import { geometryOf } from '../symbolizers/basic-symbolizer.ts';

export const KEY_FIELD = 'ID';
const ID = 'SelectionSet';

/** What `collectionChanged` brings. */
export interface CollectionChange {
  sender: DrawnRecords;
  /** A value of `CollectionChangedAction`. */
  action: number;
  newItems?: Record[];
  newStartingIndex?: number;
  oldItems?: Record[];
  oldStartingIndex?: number;
}

/** Records that are drawn on a map of their own accord, each by its own symbolizers. Their coming and going can be undone. */
export class DrawnRecords extends DrawingLayer implements IStateful {
  static readonly TYPE = ID;

  readonly TYPE = ID;
  readonly collectionChanged = new QelEvent<CollectionChange>();
  protected readonly records = new RecordSet([KEY_FIELD]);
  /** By record key. Every record here has its list. */
  private readonly symbolizers = new Map<string, Symbolizer[]>();

  constructor(map: QelMap) {
    super(map, ID);
    this.records.addCallback('recordAdded', ({ data, index }) => {
      this.draw(String(data.getKey()));
      this.announce({ action: CollectionChangedAction.Add, newItems: [data], newStartingIndex: index });
    });
    this.records.addCallback('recordUpdated', ({ oldRecord, newRecord, index }) => {
      this.draw(String(newRecord.getKey()));
      const places = { newStartingIndex: index, oldStartingIndex: index };
      const items = { newItems: [newRecord], oldItems: [oldRecord] };
      this.announce({ action: CollectionChangedAction.Replace, ...items, ...places });
    });
    this.records.addCallback('recordRemoved', ({ data, index }) => {
      this.clearDrawing(data);
      this.announce({ action: CollectionChangedAction.Remove, oldItems: [data], oldStartingIndex: index });
    });
    // Pins follow the view by themselves, and what is painted doesn't.
    addCallback(map, 'viewchange', () => this.followView());
    addCallback(map, 'viewchangeend', () => this.followView());
    addCallback(map, 'mapresize', () => {
      this.getShapeLayer().resize(map.getWidth(), map.getHeight());
      this.draw();
    });
  }

  /** The view has moved: what lies on the surface, or is stretched over the ground, is drawn anew. */
  protected followView(): void {
    for (const record of this.records.toArray()) {
      if (!(geometryOf(record) instanceof Point)) this.drawRecord(record);
    }
  }

  private announce(change: Omit<CollectionChange, 'sender'>): void {
    this.collectionChanged._notify({ sender: this, ...change });
  }

  getRecordCount(): number {
    return this.records.getCount();
  }

  getNewRecord(): Record {
    return new Record([KEY_FIELD], ID);
  }

  /** The record at a place when a number is given, else the one with that key. */
  getRecord(key: unknown): Record | null {
    if (typeof key === 'number') return this.records.getByIndex(key) ?? null;
    return this.records.getRecord(key);
  }

  /** The list itself, not a copy. */
  getSymbolizers(key: unknown): Symbolizer[] | undefined {
    return this.symbolizers.get(String(key));
  }

  /** What draws a record that comes without symbolizers. */
  protected allocateSymbolizers(_record: Record, _hilite?: boolean): Symbolizer[] {
    return [];
  }

  addRecord(record: Record, symbolizers?: Symbolizer[] | null, saveState?: boolean, hilite?: boolean): void {
    const key = String(record.getKey());
    this.inOperation(saveState, key, () => {
      this.symbolizers.set(key, symbolizers ?? this.allocateSymbolizers(record, hilite));
      this.records.setRecord(record, false, saveState === true);
    });
  }

  removeRecord(key: unknown, saveState?: boolean): void {
    const text = String(key);
    this.clearDraw(text);
    this.inOperation(saveState, text, () => this.records.removeRecord(text, false, saveState === true));
    this.symbolizers.delete(text);
  }

  clearRecords(saveState?: boolean): void {
    for (let first = this.getRecord(0); first; first = this.getRecord(0)) {
      this.removeRecord(first.getKey(), saveState);
    }
  }

  /** Runs the change, with the state before it among those that can be undone when it is to be saved. */
  private inOperation(saveState: boolean | undefined, key: string, change: () => void): void {
    if (!saveState) {
      change();
      return;
    }
    const operation = OperationManager.beginOperation(ID);
    OperationManager.saveState(new NameValueMemento(key, this.symbolizers.get(key) ?? null), this);
    change();
    OperationManager.endOperation(operation);
  }

  /** Draws the record with that key, or all when no text is given. */
  draw(key?: unknown): void {
    if (typeof key !== 'string') {
      for (const record of this.records.toArray()) this.drawRecord(record);
      return;
    }
    const record = this.getRecord(key);
    if (record) this.drawRecord(record);
  }

  protected drawRecord(record: Record): void {
    for (const symbolizer of this.getSymbolizers(record.getKey()) ?? []) symbolizer.draw(this, record);
  }

  clearDraw(key?: unknown): void {
    if (typeof key !== 'string') {
      for (const record of this.records.toArray()) this.clearDrawing(record);
      return;
    }
    const record = this.getRecord(key);
    if (record) this.clearDrawing(record);
  }

  private clearDrawing(record: Record): void {
    for (const symbolizer of this.getSymbolizers(record.getKey()) ?? []) symbolizer.clearDraw(this, record);
  }

  getClassName(): string {
    return ID;
  }

  persistStateChange(): void {}

  setCheckPoint(): void {}

  /** Puts a list of symbolizers back, or takes it away. The record itself is restored by the record set. */
  restoreState({ n: key, v: list }: NameValueMemento): NameValueMemento {
    const inverse = new NameValueMemento(key, this.symbolizers.get(key) ?? null);
    if (!list) this.clearDraw(key);
    if (list) this.symbolizers.set(key, list);
    else this.symbolizers.delete(key);
    if (list) this.draw(key);
    return inverse;
  }
}
