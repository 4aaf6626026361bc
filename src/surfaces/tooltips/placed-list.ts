import { IndexedCallbacks } from '../../foundation/events/indexed-callbacks.ts';

/** What the lists at a place of the map share: their observers, and whether they place themselves. */
export abstract class PlacedList {
  readonly state = { visible: false, clickable: true };
  protected isPositioned = true;
  protected readonly observers = new IndexedCallbacks();

  /** From now on, whoever shows the list places it. */
  disablePosition(): void {
    this.isPositioned = false;
  }

  enablePosition(): void {
    this.isPositioned = true;
  }

  addCallback(eventName: string, callback: (event: unknown) => void): number | undefined {
    return this.observers.addCallback(eventName, callback) ?? undefined;
  }

  removeCallback(eventName: string, id?: number): void {
    this.observers.removeCallback(eventName, id);
  }
}
