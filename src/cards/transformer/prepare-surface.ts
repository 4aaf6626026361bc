import type { Resource } from '../../resources/resource.ts';
import type { WidgetBinding } from '../widgets/binding.ts';
import { SurfaceTransformerV2 } from './record-transformer.ts';

/**
 * Has the files of a surface brought to the device before somebody asks for it: on a slow line they come one after the
 * other, and each takes seconds. The callback gets the binding, or null when not all have come. Who asks for a least version
 * later has to ask for it here, or the files looked for are others.
 */
export function prepareSurface(
  resource: Resource | null | undefined,
  surfaceName: string,
  callback?: (binding: WidgetBinding | null) => void,
  minVersion?: string,
): void {
  if (!resource || !SurfaceTransformerV2.context) return;
  SurfaceTransformerV2.getTemplates(null, resource, surfaceName, { minVersion }, (template) =>
    callback?.(template?.widgetBindingJson ?? null),
  );
}

/** The surfaces that buttons and menus open. Many cards have the same buttons. */
const prepared = new WeakMap<Resource, Set<string>>();

/** The same once for each surface; again only when it has failed. */
export function prepareSurfaceOnce(resource: Resource, surfaceName: string): void {
  const names = prepared.get(resource) ?? new Set();
  prepared.set(resource, names);
  if (names.has(surfaceName)) return;
  names.add(surfaceName);
  prepareSurface(resource, surfaceName, (binding) => {
    if (!binding) names.delete(surfaceName);
  });
}
