import { error } from '../util/log.ts';
import type { EventName, EventTable, EventValues } from './event-table.ts';

/**
 * Callbacks per event name whose handle is their position in the list. A removed callback leaves an empty slot, so
 * the handles of the others stay valid. Map layers, resource references and panels keep their observers this way.
 */
export class IndexedCallbacks<Events extends EventTable<Events>> {
  private lists = new Map<string, (((...args: any[]) => void) | null)[]>();

  /** Gives the callback's index; null when the name is no text or the callback no function. */
  addCallback<Name extends EventName<Events>>(eventName: Name, callback: Events[Name]): number | null {
    if (typeof eventName !== 'string' || !eventName || eventName in Object.prototype) return null;
    if (typeof callback !== 'function') return null;
    const list = this.lists.get(eventName);
    if (list) return list.push(callback) - 1;
    this.lists.set(eventName, [callback]);
    return 0;
  }

  /** Empties one slot; without an index (a number or its text), all slots of the event. */
  removeCallback(eventName: EventName<Events>, index?: number | string | null): void {
    const list = this.lists.get(eventName);
    if (!list) return;
    const position = Number.parseInt(String(index), 10);
    if (Number.isNaN(position)) list.fill(null);
    else if (position >= 0 && position < list.length) list[position] = null;
  }

  /** Calls the callbacks of the event in order. One that fails is logged, and the next one is called. */
  notify<Name extends EventName<Events>>(eventName: Name, ...args: EventValues<Events, Name>): void {
    const list = this.lists.get(eventName);
    if (!list) return;
    for (let index = 0; index < list.length; index++) {
      try {
        list[index]?.(...args);
      } catch (failure) {
        error(failure);
      }
    }
  }
}
