import type { Resource } from '../../map/resources/resource.ts';
import { SurfaceTransformerV2 } from './record-transformer.ts';

/**
 * Has the files of a surface brought to the device before somebody asks for it: on a slow line they come one after the
 * other, and each takes seconds.
 */
export function prepareSurface(resource: Resource | null | undefined, surfaceName: string): void {
  const { context } = SurfaceTransformerV2;
  if (!resource || !context) return;
  const { minVersion } = context;
  SurfaceTransformerV2.getTemplates(null, resource, surfaceName, { minVersion }, () => {});
}
