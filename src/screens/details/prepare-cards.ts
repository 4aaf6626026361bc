import type { QelMap } from '../../map/object/types.ts';
import type { ResourceReference } from '../../map/resources/resource-reference.ts';
import { prepareSurface } from '../../surfaces/transformer/prepare-surface.ts';

/** Brings the cards of all records that can be tapped to the device, so that the first tap needn't wait for them. */
export function prepareCards(map: QelMap): void {
  const resources = map.qelLayers
    .flatMap((layer) => layer.getResourceReferences() as ResourceReference[])
    .filter((reference) => reference.identifiablePreference)
    .map((reference) => reference.getResource());
  for (const resource of new Set(resources)) prepareSurface(resource, 'summary');
}
