import { prepareSurface } from '../../cards/transformer/prepare-surface.ts';
import { SurfaceTransformerV2 } from '../../cards/transformer/record-transformer.ts';
import { preparationsOf, type WidgetBinding } from '../../cards/widgets/binding.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { workAhead } from '../../platform/line/spare-work.ts';
import { Resource } from '../../resources/resource.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';

/** The kind of card that the detail panel shows. */
const SURFACE = 'summary';

/** Brings the card of a resource to the device and then, one after the other, what its buttons open. */
function prepareCard(resource: Resource): void {
  const prepareButtons = (binding: WidgetBinding | null) => {
    for (const prepare of binding ? preparationsOf(binding, resource) : []) workAhead(prepare);
  };
  prepareSurface(resource, SURFACE, prepareButtons, SurfaceTransformerV2.context?.minVersion);
}

/**
 * Brings the cards of all records that can be tapped to the device, so that the first tap needn't wait for them. What is
 * still missing when a record is outlined, as for a layer that came later, is asked for then, and not when it is selected.
 */
export function prepareCards(applicationObjects: ObjectRegistry): void {
  const { MAP, SMARTSELECTOR, CONNECTION_ID } = ApplicationObjectNames;
  const references = (applicationObjects.getObjectByName(MAP)?.qelLayers ?? [])
    // The app's own layers, such as the imagery, have no records.
    .filter(({ isSerialized }) => isSerialized !== false)
    .flatMap((layer) => layer.getResourceReferences() as ResourceReference[])
    .filter((reference) => reference.identifiablePreference);
  // The first one is what most people tap as soon as they see the map.
  let prepare = (work: () => void) => {
    prepare = workAhead;
    work();
  };
  for (const reference of references) {
    const resource = reference.getResource();
    resource?.loadResourceMetadata(() => {
      if (resource && reference.isIdentifiable()) prepare(() => prepareCard(resource));
    });
  }
  applicationObjects.getObjectByName(SMARTSELECTOR)?.addCallback('rlsOutlined', (recordSet) => {
    const name = recordSet.getByIndex(0)?.getResourceName() ?? '';
    const resource = Resource.getResource(name, applicationObjects.getObjectByName(CONNECTION_ID));
    if (resource) prepareCard(resource);
  });
}
