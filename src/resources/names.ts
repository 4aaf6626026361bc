/*
 * Publishes this folder's layer classes, constants and conversion functions under `Qel.Layer`,
 * `Qel.Map` and `Qel.Util`, the dotted names by which texts such as the `Class` of a `Resource`
 * element refer to them.
 */
import { publishAll } from '../foundation/names/names.ts';
import { distanceBetweenPoints } from './ground-distance.ts';
import { LayerStates, VisibilityStates } from './layer-states.ts';
import { GeometryType, ResourceType } from './metadata.ts';
import { MXDataResourceReference, SpatialOperations } from './mxdata-resource-reference.ts';
import { latLngToPixel, mouseEventToPosition, PixelReference, pixelToLatLng } from './pixels.ts';
import { Resource } from './resource.ts';
import { ResourceReference } from './resource-reference.ts';
import { scaleToZoomLevel, zoomLevelToScale } from './scale.ts';

publishAll('Qel.Layer', {
  LayerStates,
  VisibilityStates,
  GeometryType,
  MXDataResourceReference,
  Resource,
  ResourceReference,
  ResourceType,
  SpatialOperations,
});
// `readPixelReferences` later fills this same `PixelReference` object in place, so it must not be
// replaced by a new one.
publishAll('Qel.Map', { PixelReference, latLngToPixel, mouseEventToPosition, pixelToLatLng });
publishAll('Qel.Util', { distanceBetweenPoints, scaleToZoomLevel, zoomLevelToScale });
