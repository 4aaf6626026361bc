import type { LayerMetadata } from '../../resources/metadata.ts';

/**
 * A table that is kept on the device, as the app's configuration names it. The engine keeps its own state in the same object,
 * which the status log hands out.
 */
export interface ReplicatedTable extends RunState {
  /** Name of the table on the device. */
  tableName: string;
  /** Folder path, "/", layer name. */
  resource: string;
  /** Key field of the resource; its first one, unless the configuration names another. */
  id?: string;
  /** A filter that every pull adds to its own. */
  query?: string;
  /** The data service may not have it. */
  optional?: boolean;
  /** "push": only what is written here is sent. "pull": it never is. */
  oneWaySync?: string;
  /** Further tries of a page that failed. */
  numRetries?: number;
  /** What each further try makes of the size of a page. */
  errorReductionRate?: number;
  /** The smallest page that this may lead to. */
  minRecords?: number;
  /** Rows of a page. */
  maxRecords?: number;
  ignoreSyncErrors?: boolean;
  statusLogLength?: number;
  /** Goes to the data service with each request. */
  [parameter: string]: unknown;
}

/** What the device keeps of a layer's description. */
export interface TableMetadata extends LayerMetadata {
  /** Fields that have changed since the table was made, and whose values are still to be fetched. */
  openFields?: string[];
  /** The last record, in the order of their ids, for which that is done. */
  openFrom?: string;
  /** The table's `query` when its records were fetched. */
  part?: string;
}

interface RunState {
  /**
   * The highest row number that the data service has. All rows above it were written here and are still to be sent: they are
   * the outbox.
   */
  lastRowId?: number;
  /** Rows above it that the data service has all the same: a refused one before them finds no other place on a full device. */
  arrived?: number[];
  /** The number of the first record version that the next pull asks for. */
  nextSyncId?: number;
  metadata?: TableMetadata | null;
  /** Declarations of the columns. */
  columns?: string[];
  /** The first load has made the table, and some of its indexes are still missing. */
  tableCreated?: boolean;
  /** Failures have made the pages smaller: what they were before, and how many have come since at the first try. */
  smallPages?: { fullSize: number; inARow: number };
  /** How many rows a page of the first load should have, by the speed of the line. */
  fittingRows?: number;
}

const RUN_STATE: Record<keyof RunState, true> = {
  lastRowId: true,
  arrived: true,
  nextSyncId: true,
  metadata: true,
  columns: true,
  tableCreated: true,
  smallPages: true,
  fittingRows: true,
};

/** Whether the engine keeps its own state under that name. */
export const isRunState = (member: string): boolean => Object.hasOwn(RUN_STATE, member);

/** Brings the engine's own state of a table back to its beginning. */
export function forgetState(table: ReplicatedTable): void {
  for (const member of Object.keys(table)) if (isRunState(member)) delete table[member];
}

export type Direction = 'push' | 'pull' | 'both';

export function directionOf({ oneWaySync }: ReplicatedTable): Direction {
  return oneWaySync === 'push' || oneWaySync === 'pull' ? oneWaySync : 'both';
}

/** The beginning of each filter for a table that holds a part of its layer; empty for a whole one. */
export function partOf({ query }: ReplicatedTable): string {
  if (!query) return '';
  return /\bor\b/i.test(query) ? `(${query}) AND ` : `${query} AND `;
}
