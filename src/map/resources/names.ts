/*
 * Publishes the classes and constants for layer resources under `Qel.Layer`, and the ground
 * distance function under `Qel.Util`, so that other code can look them up by name.
 */
import { publish, publishAll } from '../../foundation/names/names.ts';
import { distanceBetweenPoints } from './ground-distance.ts';
import { GeometryType, ResourceType } from './metadata.ts';
import { MXDataResourceReference, SpatialOperations } from './mxdata-resource-reference.ts';
import { Resource } from './resource.ts';
import { ResourceReference } from './resource-reference.ts';

publishAll('Qel.Layer', {
  GeometryType,
  MXDataResourceReference,
  Resource,
  ResourceReference,
  ResourceType,
  SpatialOperations,
});
publish('Qel.Util.distanceBetweenPoints', distanceBetweenPoints);
