import { QelEvent } from './event.ts';

/** What kind of change a collection announces. There is no action 3. */
export const CollectionChangedAction = { Add: 0, Remove: 1, Replace: 2, Reset: 4 } as const;

export type CollectionChange<Item> = { sender: ObservableCollection<Item> } & (
  | { action: typeof CollectionChangedAction.Add; newItems: Item[]; newStartingIndex: number }
  | { action: typeof CollectionChangedAction.Remove; oldItems: Item[]; oldStartingIndex: number }
  | {
      action: typeof CollectionChangedAction.Replace;
      oldItems: Item[];
      oldStartingIndex: number;
      newItems: Item[];
      newStartingIndex: number;
    }
  | { action: typeof CollectionChangedAction.Reset }
);

/** A list that announces every change through `collectionChanged`, after the change and within the call. */
export class ObservableCollection<Item = any> {
  length = 0;
  collectionChanged = new QelEvent<CollectionChange<Item>>();
  private items: Item[] = [];

  constructor(items?: Item[] | null) {
    if (!Array.isArray(items)) return;
    this.items = items.slice();
    this.length = items.length;
  }

  /** Reads the item at a position, or replaces it; false when the new value is a function. */
  el(index: number | string): Item | undefined;
  el(index: number | string, value: Item): boolean | undefined;
  el(index: number | string, value?: Item): Item | boolean | undefined {
    const position = Number.parseInt(String(index), 10);
    if (!(position >= 0 && position < this.length)) return undefined;
    if (value === undefined) return this.items[position];
    if (typeof value === 'function') return false;
    const oldItems = [this.items[position]];
    this.items[position] = value;
    this.collectionChanged._notify({
      sender: this,
      action: CollectionChangedAction.Replace,
      oldItems,
      oldStartingIndex: index as number,
      newItems: [value],
      newStartingIndex: index as number,
    });
    return true;
  }

  add(value: Item): number {
    return this.announceAdded([value], this.items.push(value) - 1);
  }

  addRange(values: Item[]): number {
    if (!Array.isArray(values)) return this.length;
    const start = this.items.length;
    for (const value of values) this.items.push(value);
    return this.announceAdded(values, start);
  }

  /** Inserts before a position; a negative one counts from the end. */
  insert(index: number, value: Item): number {
    this.items.splice(index, 0, value);
    return this.announceAdded([value], index);
  }

  insertRange(index: number, values: Item[]): number {
    if (!Array.isArray(values)) return this.length;
    const behind = this.items.splice(index);
    this.items = this.items.concat(values, behind);
    return this.announceAdded(values, index);
  }

  /** Removes the first item that is this very value. */
  remove(value: Item): boolean {
    const index = this.items.indexOf(value);
    if (index < 0) return false;
    this.removeAt(index);
    return true;
  }

  /** Removes items from a position on; announced also when there was nothing to remove. */
  removeAt(index: number, howMany?: number): number {
    const oldItems = this.items.splice(index, typeof howMany === 'number' ? howMany : 1);
    this.length = this.items.length;
    this.collectionChanged._notify({
      sender: this,
      action: CollectionChangedAction.Remove,
      oldItems,
      oldStartingIndex: index,
    });
    return this.length;
  }

  reverse(): void {
    this.items.reverse();
    this.announceReset();
  }

  /** Sorts by the comparison function, or without one by the items' text forms. */
  sort(compare?: ((one: Item, other: Item) => number) | null): void {
    this.items.sort(typeof compare === 'function' ? compare : undefined);
    this.announceReset();
  }

  clear(): void {
    this.items = [];
    this.length = 0;
    this.announceReset();
  }

  join(separator?: string | null): string {
    return this.items.join(separator ?? ',');
  }

  /** The items as a list of its own. */
  toArray(): Item[] {
    return this.items.slice();
  }

  private announceAdded(newItems: Item[], newStartingIndex: number): number {
    this.length = this.items.length;
    this.collectionChanged._notify({
      sender: this,
      action: CollectionChangedAction.Add,
      newItems,
      newStartingIndex,
    });
    return this.length;
  }

  private announceReset(): void {
    this.collectionChanged._notify({ sender: this, action: CollectionChangedAction.Reset });
  }
}

/** An object whose named properties announce every write through `propertyChanged`. */
export class ObservableObject {
  propertyChanged = new QelEvent<{ sender: ObservableObject; property: string; val: any }>();
  [property: string]: any;

  /** Reads a property, or writes it; false when the new value is a function. */
  attr(property: string, value?: any): any {
    if (property in Object.prototype) return undefined;
    if (value === undefined) return this[property];
    if (typeof value === 'function') return false;
    this[property] = value;
    this.propertyChanged._notify({ sender: this, property, val: value });
    return true;
  }
}
