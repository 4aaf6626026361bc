import type { ServerElementType } from '../foundation/connection/types.ts';
import type { Geometry, PlanePoint } from '../geometry/types.ts';
import type { Bucket } from './bucket-row.ts';

/** The bucket of the records that were added on the device. It stands where quadkeys stand, and is none. */
export const CATCH_ALL = 'catchAll';

/** What a layer's view request says beside the view. The owner of the manager fills it from its settings. */
export interface ViewRequest {
  /** The layer, by which its callback is kept. */
  id: string;
  resourceName: string;
  /** The name under which rows come back, where it is another one. */
  dataResourceName?: string | null;
  /** Field names joined by ","; without them the usual ones are asked for. */
  fields?: string | null;
  /** Record processors; when the first one is itself a list, that list counts. */
  inspectors?: any[] | null;
  displayFilters?: any[] | null;
  /** The description of the resource. Its numbers are texts. */
  metadata?: BucketMetadata | null;
  queryLevel?: number | string | null;
  minBucketSize?: number | string | null;
  minQueryLevel?: number | string | null;
  maxQueryLevel?: number | string | null;
  minthreshold?: number | string | null;
  maxthreshold?: number | string | null;
  zoomRange?: { min?: number | string | null; max?: number | string | null } | null;
  /** A query text that the records must fulfil. */
  filter?: string | null;
  inclusionGeometrySource?: string | null;
  exclusionGeometrySource?: string | null;
  inclusionGeometries?: Geometry[] | null;
  exclusionGeometries?: Geometry[] | null;
  bbox?: string | null;
  FOLDER_LOCATION?: string | null;
  nested?: boolean | null;
  returnFullWkt?: boolean | null;
  dynamicLink?: string | null;
  displayPoint?: boolean | null;
  /** Form of the bucket answers, "bds" when missing; "json" from the device itself. */
  output?: string | null;
  /** Positions of records, for the connection on the device. */
  recordsInView?: (number | string)[] | null;
  /** Only what is cached is shown. */
  disableServerCalls?: boolean | null;
  [setting: string]: any;
}

export interface BucketMetadata {
  DataBoundsMinZoom?: number | string;
  QueryLevel?: number | string;
  MinBucketSize?: number | string;
  /** The buckets of this layer are published as files. */
  Pmx?: unknown;
  Schema?: { ElementType?: ServerElementType };
  [member: string]: any;
}

/** A box in degrees. */
export interface ViewBox {
  xMin: number;
  yMin: number;
  xMax: number;
  yMax: number;
}

/**
 * Hears of every bucket of a view, and of every stop.
 *
 * - `recordSet`, `cftId`: the bucket and its quadkey or "catchAll"; null when there is only something to tell
 * - `override`: the layer clears its drawing and draws nothing
 * - `endSignal`: nothing more comes for this view
 * - `newBucket`: the bucket has just arrived from the service
 */
export type BucketCallback = (
  recordSet: Bucket | null,
  cftId: string | null,
  bounds: ViewBox,
  override: boolean,
  center: PlanePoint,
  zoom: number,
  endSignal: boolean,
  newBucket?: boolean | null,
  error?: string | null,
) => void;

/** The buckets of a view by their status: not loaded, loading, loaded, and failed. */
export interface BucketsByStatus {
  arrayNL: { cftid: string; query: string | null }[];
  arrayLG: string[];
  arrayLD: string[];
  arraySP: { cftid: string; query: string | null }[];
}
