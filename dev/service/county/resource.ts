import type { Shape } from '../shapes.ts';
import type { County } from './county.ts';

/** One field of a resource, as its description gives it. A field with a script is computed by the client. */
export interface Field {
  name: string;
  type: 'string' | 'int' | 'double' | 'bool' | 'date' | 'datetime' | 'wkt' | 'json';
  label?: string;
  length?: number;
  script?: string;
  sourceFields?: string;
}

/** What a resource is. Its rows are in the database, under its name. */
export interface Resource {
  /** Folder path, "/", layer name. */
  name: string;
  description: string;
  geometryType: 'NONE' | 'POINT' | 'LINE' | 'POLYGON' | 'ANY';
  keyFields: string;
  permissions: string;
  fields: Field[];
}

export type SeedRow = { shape?: Shape; [field: string]: any };

/** A resource of the sample county with its first rows. */
export interface SeededResource extends Resource {
  rows(county: County): Iterable<SeedRow>;
}

export const text = (name: string, label: string, length = 60): Field => ({
  name,
  label,
  length,
  type: 'string',
});
export const number = (name: string, label: string, type: 'int' | 'double' = 'int'): Field => ({
  name,
  label,
  type,
});
export const date = (name: string, label: string): Field => ({ name, label, type: 'date' });

/** Fields that every table carries, whatever it holds. */
export const STANDARD_FIELDS: Field[] = [
  text('_QEL_ID', 'Record id', 64),
  text('_CFTID', 'Bucket', 21),
  { name: 'GEOMETRY', label: 'Geometry', type: 'wkt' },
  number('_GEO_TYPE', 'Geometry type'),
  number('_X_COORD', 'Longitude', 'double'),
  number('_Y_COORD', 'Latitude', 'double'),
  number('_XMIN', 'West', 'double'),
  number('_YMIN', 'South', 'double'),
  number('_XMAX', 'East', 'double'),
  number('_YMAX', 'North', 'double'),
  text('_SYMBOLOGY', 'Symbology', 4000),
  number('DRAW_TYPE', 'Draw type'),
  text('FEATURE_STYLE', 'Style', 200),
  text('LABEL', 'Label', 200),
  text('_DESCRIPTOR', 'Descriptor', 200),
  text('_SESSIONID', 'Session', 40),
  text('_RECSEQ', 'Record sequence', 20),
  text('_CREATEDBY', 'Created by', 40),
  { name: '_CREATEDDATE', label: 'Created', type: 'datetime' },
  text('_RETIREDBY', 'Retired by', 40),
  { name: '_RETIREDDATE', label: 'Retired', type: 'datetime' },
  text('_STATUS', 'Status', 20),
];
