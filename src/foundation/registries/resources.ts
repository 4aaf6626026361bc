import type { Resource } from '../../resources/resource.ts';

/** Every resource that has been opened, by `resourceKey`. The resource class adds and removes the entries. */
export const Resources: Record<string, Resource> = Object.create(null);

/** The key of a resource: `PARCELS/TRACTS_MX` for Parcels/Tracts on the connection MX. */
export function resourceKey(resourceName: string, connectionId: string): string {
  return `${resourceName}_${connectionId}`.toUpperCase();
}
