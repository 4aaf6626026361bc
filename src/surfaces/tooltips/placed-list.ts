import { IndexedCallbacks } from '../../foundation/events/indexed-callbacks.ts';

interface ListEvents {
  onDisplayComplete(event: { eventType: string; layer: object; success: boolean }): void;
}

/** What the lists at a place of the map share: their observers, and whether they place themselves. */
export abstract class PlacedList {
  readonly state = { visible: false, clickable: true };
  protected isPositioned = true;
  protected readonly observers = new IndexedCallbacks<ListEvents>();

  /** From now on, whoever shows the list places it. */
  disablePosition(): void {
    this.isPositioned = false;
  }

  enablePosition(): void {
    this.isPositioned = true;
  }

  addCallback<Name extends keyof ListEvents>(
    eventName: Name,
    callback: ListEvents[Name],
  ): number | undefined {
    return this.observers.addCallback(eventName, callback) ?? undefined;
  }

  removeCallback(eventName: keyof ListEvents, id?: number): void {
    this.observers.removeCallback(eventName, id);
  }
}
