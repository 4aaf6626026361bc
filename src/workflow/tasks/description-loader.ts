/*
 * Looks up the table of descriptions by its global name when an object is made, and equips that
 * object with functions that read the table.
 */
import { resolveName } from '../../foundation/names/names.ts';
import { error } from '../../foundation/util/log.ts';
import type { TaskDescription } from './descriptions.ts';

/** Gives a design tool the descriptions of the tasks. */
export class loadDTCs {
  /**
   * These stay undefined when the table is not found, so a caller has to check before calling
   * them.
   */
  declare getAllComponentNames?: () => string[];
  declare getDTC?: (componentName: string) => TaskDescription | object | undefined;
  /** By class name. */
  declare getAllDTCs?: () => Record<string, TaskDescription>;

  constructor() {
    const table: Record<string, TaskDescription> | undefined = resolveName(
      'Qel.Cookbook.Stator.DTC' as string,
    );
    if (!table) {
      error('loadDTCs Error: Qel.Cookbook.Stator.DTC is undefined');
      return;
    }
    this.getAllComponentNames = () => Object.keys(table);
    this.getDTC = (componentName) => {
      if (typeof componentName === 'string') {
        // Inherited names such as `toString` count as unknown and give undefined.
        return Object.hasOwn(table, componentName) ? table[componentName] : undefined;
      }
      error('loadDTCs Error: parameter must be a string');
      return {};
    };
    // The outer object is new on each call, but its entries are those of the table itself.
    this.getAllDTCs = () => Object.fromEntries(Object.values(table).map((entry) => [entry.className, entry]));
  }
}
