/**
 * A memento holds the state of one member of one object before a change. Only the object that made it knows
 * what it holds; the undo manager and the persistence of edits read no more than the members of this file.
 */

/** An object whose changes can be undone, and sent to the data service. */
export interface IStateful {
  /** Names the kind of object. It must not change between saving and restoring. */
  getClassName(): string;
  /** Goes back to the remembered state and gives the memento of the state it replaced. */
  restoreState(memento: any): any;
  /** Adds the change to the open transaction of the connection that the memento's `source` names. */
  persistStateChange?(memento: any): void;
  /** Hears of each change that has been written, or is kept on the device until it can be. */
  keepStateChange?(memento: any): void;
  /** Hears of each change that could be neither written nor kept. */
  dropStateChange?(memento: any): void;
  /** Keeps the callback and calls it once the change is confirmed or refused. */
  setCheckPoint?(callback: (event: CheckPointEvent) => void): void;
  /** True when the object's changes have to be shown in the context in which they were made. */
  hasContext?(): boolean;
}

export interface CheckPointEvent {
  getStatus(): string;
  getData(): unknown;
}

/** Brings the view back to a context before changes that were made in it are restored. */
export interface ContextController {
  render(context: Memento): void;
}

export class Memento {
  type?: string;
  /** Id of the connection whose transaction client persists the change; without it nothing is persisted. */
  source?: string;
  /** Class name of the object that made the memento. */
  _iStatefulName?: string;

  constructor(type?: string) {
    if (type !== undefined) this.type = type;
  }

  /** Whether the other memento is another state of the same member of the same object. */
  isSameMember(_other: any): boolean {
    return true;
  }
}

function copyOf(value: any): any {
  for (const copy of ['getClone', 'clone']) {
    if (typeof value?.[copy] !== 'function') continue;
    try {
      return value[copy]();
    } catch {
      // An object that can't copy itself this way may do so the other way, or is kept itself.
    }
  }
  return value;
}

export class FieldMemento extends Memento {
  n: string;
  v: any;

  constructor(name: unknown, value: unknown) {
    super();
    this.n = String(name);
    this.v = copyOf(value);
  }

  override isSameMember(other: any): boolean {
    return other?.n === this.n;
  }

  override toString(): string {
    return `FieldMemento n:${this.n}`;
  }
}

export class NameValueMemento extends FieldMemento {}

export class DataSetMemento extends Memento {
  id: unknown;
  exists: boolean;
  recclone: any;

  constructor(id: unknown, exists: boolean, record?: any) {
    super();
    this.id = id;
    this.exists = exists;
    this.recclone = record ? record.clone() : null;
  }

  getClassName(): string {
    return 'DataSetMemento';
  }

  override isSameMember(other: any): boolean {
    return other?.id === this.id;
  }

  override toString(): string {
    const points = this.recclone?.val('GEOMETRY')?.getPoints?.();
    return `DataSetMemento id:${this.id} exists=${this.exists} NumPts:${points?.length ?? 0}`;
  }
}

export class ViewMemento extends Memento {
  x: number;
  y: number;
  scale: number;

  constructor(x: number, y: number, scale: number) {
    super();
    this.x = x;
    this.y = y;
    this.scale = scale;
  }

  equals(other: unknown): boolean {
    return (
      other instanceof ViewMemento && other.x === this.x && other.y === this.y && other.scale === this.scale
    );
  }

  override toString(): string {
    return `ViewMemento (${this.x}, ${this.y}, ${this.scale})`;
  }
}

export class ValueMemento extends Memento {
  value: unknown;

  constructor(value: unknown) {
    super();
    this.value = value;
  }
}

export class DrawingMemento extends Memento {
  static TYPE = 'DrawingMemento';

  layer: any;
  symbolizers: any;
  active: boolean;

  constructor(layer: unknown, symbolizers: unknown, isActive: boolean) {
    super();
    this.type = (this.constructor as typeof DrawingMemento).TYPE;
    this.layer = layer;
    this.symbolizers = symbolizers;
    this.active = isActive;
  }
}

export class EditMemento extends DrawingMemento {
  static override TYPE = 'EditMemento';

  record: any;
  mapLayer: any;
  decorators: any;

  constructor(
    record: unknown,
    mapLayer: unknown,
    layer: unknown,
    symbolizers: unknown,
    decorators: unknown,
    isActive: boolean,
  ) {
    super(layer, symbolizers, isActive);
    this.record = record;
    this.mapLayer = mapLayer;
    this.decorators = decorators;
  }
}

/** Every record change of a group is persisted, so record mementos are never states of the same member. */
export class RecordMemento extends Memento {
  record: any;
  action: 'Insert' | 'Delete' | 'Update';

  constructor(record: unknown, source: string, action: 'Insert' | 'Delete' | 'Update') {
    super();
    this.record = record;
    this.source = source;
    this.action = action;
  }

  override isSameMember(_other: any): boolean {
    return false;
  }
}

export class RecordSetModifiedMemento extends Memento {
  record: any;
  oldRecord: any;
  /** The fields that the change is about: undo leaves all others alone. Without them it is about the whole record. */
  fields: readonly string[] | undefined;
  action = 'Update' as const;

  constructor(newRecord: unknown, oldRecord: unknown, source: string, fields?: readonly string[]) {
    super();
    this.record = newRecord;
    this.oldRecord = oldRecord;
    this.fields = fields;
    this.source = source;
  }

  override isSameMember(_other: any): boolean {
    return false;
  }
}
