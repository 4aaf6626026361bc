import type { Resource } from '../../resources/resource.ts';
import { SurfaceTransformerV2 } from './record-transformer.ts';

/**
 * Has the files of a surface brought to the device before somebody asks for it: on a slow line they come one after the
 * other, and each takes seconds. The callback hears whether all have come.
 */
export function prepareSurface(
  resource: Resource | null | undefined,
  surfaceName: string,
  callback?: (isReady: boolean) => void,
): void {
  const { context } = SurfaceTransformerV2;
  if (!resource || !context) return;
  const { minVersion } = context;
  SurfaceTransformerV2.getTemplates(null, resource, surfaceName, { minVersion }, (template) =>
    callback?.(template !== null),
  );
}

/** The surfaces that the buttons of cards open. Many cards have the same buttons. */
const prepared = new WeakMap<Resource, Set<string>>();

/** The same once for each surface; again only when it has failed. */
export function prepareSurfaceOnce(resource: Resource, surfaceName: string): void {
  const names = prepared.get(resource) ?? new Set();
  prepared.set(resource, names);
  if (names.has(surfaceName)) return;
  names.add(surfaceName);
  prepareSurface(resource, surfaceName, (isReady) => {
    if (!isReady) names.delete(surfaceName);
  });
}
