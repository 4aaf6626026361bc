import {
  errorMessage,
  type IConnection,
  type RequestError,
  type RequestParameters,
  serviceErrorOf,
} from '../../foundation/connection/types.ts';
import { endsWith } from '../../foundation/util/texts.ts';
import type { KeyMatch, QelMap } from '../object/types.ts';

/** Whether two names mean the same layer: in any case, and with "." or "/" between folders. */
export function layerNameEquals(one: string | null | undefined, other: string | null | undefined): boolean {
  if (!one || !other) return false;
  const standard = (name: string) => name.replaceAll('.', '/').toUpperCase();
  return standard(one) === standard(other);
}

/**
 * The first layer of the map composition that shows records of the resource, with the reference that does. Layers that
 * only label or count the records of others are no such layers.
 */
export function getLayerByName(map: QelMap, resourceName: string): KeyMatch | null {
  const wanted = String(resourceName).toUpperCase();
  for (const layer of map.qelLayers) {
    if (!layer.isSerialized || endsWith(layer.id, '_label') || endsWith(layer.id, '_heatmap')) continue;
    const resourceReference = layer
      .getResourceReferences()
      .find((reference) => String(reference.getDataResourceName()).toUpperCase() === wanted);
    if (resourceReference) return { layer, resourceReference };
  }
  return null;
}

/**
 * Has the data service make a layer. One that exists already is a success too, told by the first argument. The error
 * callback gets the service's message, or null and the failure itself.
 */
export function CreateLayer(
  connection: IConnection,
  params: RequestParameters,
  success?: (existed: boolean, answer: unknown) => void,
  error?: (message: string | null, failure?: RequestError) => void,
): void {
  connection.getJson(
    'LayerCreate.aspx',
    params,
    (answer) => success?.(false, answer),
    (failure) => {
      if (!serviceErrorOf(failure)) error?.(null, failure);
      else if (errorMessage(failure).toLowerCase().includes('the layer already exists')) {
        success?.(true, failure);
      } else error?.(errorMessage(failure));
    },
  );
}
