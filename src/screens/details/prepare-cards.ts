import { prepareSurface } from '../../cards/transformer/prepare-surface.ts';
import { whenLineHasRoom } from '../../foundation/connection/transport.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Resource } from '../../resources/resource.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';

/** The kind of card that the detail panel shows. */
const SURFACE = 'summary';

/**
 * Brings the cards of all records that can be tapped to the device, so that the first tap needn't wait for them. What is
 * still missing when a record is outlined, as for a layer that came later, is asked for then, and not when it is selected.
 */
export function prepareCards(applicationObjects: ObjectRegistry): void {
  const { MAP, SMARTSELECTOR, CONNECTION_ID } = ApplicationObjectNames;
  const references = (applicationObjects.getObjectByName(MAP)?.qelLayers ?? [])
    .flatMap((layer) => layer.getResourceReferences() as ResourceReference[])
    .filter((reference) => reference.identifiablePreference);
  for (const reference of references) {
    const resource = reference.getResource();
    resource?.loadResourceMetadata(() => {
      if (reference.isIdentifiable()) whenLineHasRoom(() => prepareSurface(resource, SURFACE));
    });
  }
  applicationObjects.getObjectByName(SMARTSELECTOR)?.addCallback('rlsOutlined', (recordSet) => {
    const name = recordSet.getByIndex(0)?.getResourceName() ?? '';
    prepareSurface(Resource.getResource(name, applicationObjects.getObjectByName(CONNECTION_ID)), SURFACE);
  });
}
