/** Values by name. It inherits nothing, so a name from outside reaches no more than what was stored. */
export interface ValueMap<Value = any> {
  [name: string]: Value;
}

/** Makes a `ValueMap`. Objects of one constructor are much faster to fill than `Object.create(null)`. */
export const ValueMap = function ValueMap() {} as unknown as new <Value = any>() => ValueMap<Value>;
ValueMap.prototype = Object.freeze(Object.create(null));

const RESERVED_NAMES = new Set([
  'constructor',
  'hasOwnProperty',
  'isPrototypeOf',
  'propertyIsEnumerable',
  'toLocaleString',
  'toString',
  'valueOf',
  '__proto__',
]);

/** Names that every object carries; they are refused for fields, properties and links. */
export function isReservedName(name: string): boolean {
  return RESERVED_NAMES.has(name);
}

/** Fails for what no field and no property may be called or hold. */
export function refuseInvalid(name: string, value: unknown): void {
  if (isReservedName(name)) throw new Error(`Invalid Property Name: "${name}"`);
  if (typeof value === 'function') throw new Error('Property Values cannot be functions!');
}

/** The names of a table with their positions and types. Tables of the same form share one until they differ. */
export interface TableForm {
  names: string[];
  indices: Map<string, number>;
  types: ValueMap<string>;
}

const EMPTY_FORM: TableForm = { names: [], indices: new Map(), types: new ValueMap() };

/** Named values in the order in which their names first arrived, with a data type per name. */
export class OrderedHashtable<Value = any> {
  _columnNames = EMPTY_FORM.names;
  _columnNameIndices = EMPTY_FORM.indices;
  _fieldArray: ValueMap<Value> = new ValueMap();
  _dataTypes = EMPTY_FORM.types;
  /** Whether names, indices and types belong to other tables too and have to be copied before a change. */
  private _sharesForm = true;

  /** Stores a value; the first type given for a name stays. */
  setByName(name: string, value: Value, dataType?: string | null): boolean {
    refuseInvalid(name, value);
    this._store(name, value, dataType);
    return true;
  }

  /** Inserts a new name at a position. Gives that position, the new count when it was appended, or -1. */
  insertAtIndex(index: number, name: string, value: Value, dataType?: string | null): number {
    if (index < 0) return -1;
    if (index >= this.getCount()) {
      this.setByName(name, value, dataType);
      return this.getCount();
    }
    if (this.contains(name)) return -1;
    refuseInvalid(name, value);
    this._ownForm();
    this._beforeChange();
    this._fieldArray[name] = value;
    this._recordType(name, dataType);
    this.insertInArray(this._columnNames, name, index);
    this._renumber(0);
    return index;
  }

  /** Inserts an item into a list, at the position or the nearest one that the list has. */
  insertInArray(list: any[], item: any, index: number): void {
    list.splice(Math.min(Math.max(index, 0), list.length), 0, item);
  }

  getByName(name: string): Value | undefined {
    return this._fieldArray[name];
  }

  /** The value of the first name that is the same but for letter case. */
  getByNameCaseInsensitive(name: string): Value | undefined {
    const wanted = name.toUpperCase();
    const match = this._columnNames.find((candidate) => candidate.toUpperCase() === wanted);
    return this.getByName(match ?? name);
  }

  getDataTypeByName(name: string): string | undefined {
    return this._dataTypes[name];
  }

  /** Forgets names and values. The recorded types stay. */
  clear(): void {
    this._ownForm();
    this._columnNames = [];
    this._columnNameIndices = new Map();
    this._fieldArray = new ValueMap();
  }

  getCount(): number {
    return this._columnNames.length;
  }

  contains(name: string): boolean {
    return this._columnNameIndices.has(name);
  }

  /** Gives the position that the name had, or -1. */
  remove(name: string): number {
    const index = this._columnNameIndices.get(name);
    if (index === undefined) return -1;
    this._ownForm();
    this._beforeChange();
    this._columnNames.splice(index, 1);
    this._columnNameIndices.delete(name);
    delete this._fieldArray[name];
    this._renumber(index);
    return index;
  }

  /** Removes the names that are present, and then fails if there were others. */
  removeAll(names: string[]): void {
    const missing = this._removePresent(names);
    if (missing.length) {
      throw new Error(
        `GridControl.removeAll: failed to remove ${missing.join(',')}\n\twhen removing: ${names.join(',')}`,
      );
    }
  }

  getByIndex(index: number): Value | undefined {
    const name = this._columnNames[index];
    return name === undefined ? undefined : this._fieldArray[name];
  }

  getNameByIndex(index: number): string | undefined {
    return this._columnNames[index];
  }

  getIndexByName(name: string): number | undefined {
    return this._columnNameIndices.get(name);
  }

  getNames(): string[] {
    return this._columnNames.slice();
  }

  /** Called before a value is stored in the live field map or taken out of it. */
  _beforeChange(): void {}

  /** Stores without asking whether the name is a reserved one. */
  _store(name: string, value: Value, dataType?: string | null): void {
    if (!this._columnNameIndices.has(name)) {
      this._ownForm();
      this._columnNameIndices.set(name, this._columnNames.length);
      this._columnNames.push(name);
    }
    this._beforeChange();
    this._fieldArray[name] = value;
    if (dataType) this._recordType(name, dataType);
  }

  /** Removes names with one renumbering, and gives those that were not there. */
  _removePresent(names: string[]): string[] {
    this._ownForm();
    this._beforeChange();
    const missing: string[] = [];
    for (const name of names) {
      if (this._columnNameIndices.delete(name)) delete this._fieldArray[name];
      else missing.push(name);
    }
    if (missing.length < names.length) {
      this._columnNames = this._columnNames.filter((name) => this._columnNameIndices.has(name));
      this._renumber(0);
    }
    return missing;
  }

  /** The form of this table, for others to share. */
  _shareForm(): TableForm {
    this._sharesForm = true;
    return { names: this._columnNames, indices: this._columnNameIndices, types: this._dataTypes };
  }

  /** Takes over a shared form with the values that belong to it. */
  _adopt(form: TableForm, values: ValueMap<Value>): void {
    this._columnNames = form.names;
    this._columnNameIndices = form.indices;
    this._dataTypes = form.types;
    this._fieldArray = values;
    this._sharesForm = true;
  }

  private _ownForm(): void {
    if (!this._sharesForm) return;
    this._columnNames = this._columnNames.slice();
    this._columnNameIndices = new Map(this._columnNameIndices);
    this._dataTypes = Object.assign(new ValueMap<string>(), this._dataTypes);
    this._sharesForm = false;
  }

  private _recordType(name: string, dataType: string | null | undefined): void {
    if (!dataType || this._dataTypes[name]) return;
    this._ownForm();
    this._dataTypes[name] = dataType === 'wkt' ? 'geometry' : dataType;
  }

  private _renumber(from: number): void {
    for (let i = from; i < this._columnNames.length; i++)
      this._columnNameIndices.set(this._columnNames[i], i);
  }
}
