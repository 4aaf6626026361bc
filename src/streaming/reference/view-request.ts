/*
 * Gathers from a resource reference the plain object that is handed on as a view request. Many
 * settings are copied under their own names, and objects among them stay shared with the
 * reference. The rest are renamed, read from the resource, or computed by methods of the
 * reference.
 */
import type { ViewRequest } from '../types.ts';
import type { SFLResourceReference } from './sfl-resource-reference.ts';

/** Settings that a view request takes over as they are. */
const REQUEST_SETTINGS = [
  'resourceName',
  'dataResourceName',
  'fields',
  'dynamicLinkedFields',
  'displayFilters',
  'displayPoint',
  'heatmap',
  'minthreshold',
  'maxthreshold',
  'timeSeries',
  'grandularity',
  'ordinalStart',
  'ordinalEnd',
  'sliderRange',
  'sliderPosition',
  'dynamicLink',
  'dynamicFields',
  'zoomRange',
  'minQueryLevel',
  'maxQueryLevel',
  'minBucketSize',
  'id',
  'disableServerCalls',
  'recordsInView',
  'nested',
  'output',
  'returnFullWkt',
  'queryLevel',
] as const;

/** What the data manager has to know of a reference for each view. */
export function viewRequestOf(reference: SFLResourceReference): ViewRequest {
  const display = reference.getResource(reference.resourceName);
  // Either the reference or its resource can ask for staging, which then wins over the reference's
  // own FOLDER_LOCATION below. With no resource, only the reference decides.
  const isStaging =
    (reference as { useStagingFolder?: boolean }).useStagingFolder || display?.useStagingFolder;
  const params: { [name: string]: any } = {};
  for (const name of REQUEST_SETTINGS) params[name] = reference[name];
  Object.assign(params, {
    inspectors: reference.recordProcessors,
    metadata: display?.getMetadata(),
    filter: reference.attr('query'),
    inclusionGeometrySource: reference.inclusionGeoSource,
    exclusionGeometrySource: reference.exclusionGeoSource,
    inclusionGeometries: reference._inclusionGeometries(),
    exclusionGeometries: reference._exclusionGeometries(),
    FOLDER_LOCATION: isStaging ? 'STAGING' : reference.FOLDER_LOCATION,
  });
  // An empty bbox leaves the key out altogether, whereas a setting missing above stays as a key
  // that holds undefined.
  const { bbox } = reference as { bbox?: string };
  if (bbox) params.bbox = bbox;
  return params as ViewRequest;
}
