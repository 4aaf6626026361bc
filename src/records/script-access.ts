/*
 * Names the methods that configuration scripts may reach on records, record sets and geometries.
 * The two exported lists are plain data that work only where another module registers them, while
 * the geometry list is registered here as soon as the module loads.
 */
import { Bounds } from '../geometry/bounds.ts';
import { Circle } from '../geometry/circle.ts';
import { Point } from '../geometry/point.ts';
import { Polyline } from '../geometry/polyline.ts';
import { allowLive } from '../platform/scripts/script-host.ts';

/** What scripts from configuration may call on a record that they are given. */
export const RECORD_METHODS = [
  'val',
  'contains',
  'getByIndex',
  'getByName',
  'getByNameCaseInsensitive',
  'getCompositeKey',
  'getCompositeKeyField',
  'getCount',
  'getDataTypeByName',
  'getKey',
  'getKeyField',
  'getLinks',
  'getNameByIndex',
  'getNames',
  'getProperty',
  'getResourceName',
  'getRowNumber',
  'hasProperty',
  'toJSON',
];

/**
 * Names are case-sensitive, so "IsDate" and "IsEmpty" keep their capitals.
 */
export const RECORD_SET_METHODS = [
  'getByIndex',
  'getColumnNames',
  'getCount',
  'getKeyFields',
  'getKeys',
  'getRecord',
  'IsDate',
  'IsEmpty',
  'toArray',
  'toRecordArray',
];

const GEOMETRY_METHODS = [
  'getArea',
  'getBounds',
  'getCenter',
  'getCentroid',
  'getLat',
  'getLength',
  'getLng',
  'getPoints',
  'getServerGeoType',
  'getVertex',
  'getVertexCount',
  'getX',
  'getY',
];

// All four classes get the same list, so a name added for lines is also registered for points.
for (const type of [Point, Bounds, Circle, Polyline]) allowLive(type, GEOMETRY_METHODS);
