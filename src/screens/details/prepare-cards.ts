import type { QelMap } from '../../map/object/types.ts';
import type { ResourceReference } from '../../map/resources/resource-reference.ts';
import { prepareSurface } from '../../surfaces/transformer/prepare-surface.ts';

/** Brings the cards of all records that can be tapped to the device, so that the first tap needn't wait for them. */
export function prepareCards(map: QelMap): void {
  const references = map.qelLayers
    .flatMap((layer) => layer.getResourceReferences() as ResourceReference[])
    .filter((reference) => reference.identifiablePreference);
  for (const reference of references) {
    const resource = reference.getResource();
    resource?.loadResourceMetadata(() => {
      if (reference.isIdentifiable()) prepareSurface(resource, 'summary');
    });
  }
}
