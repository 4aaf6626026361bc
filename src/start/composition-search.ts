/*
 * Works out the requests that look for the default map composition, and can send them ahead of
 * time through the reads of the start.
 */
import type { RequestParameters } from '../foundation/connection/types.ts';
import { AppObjectNames, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { compositionPattern, compositionSearch } from '../map/composition/composition-requests.ts';
import type { StartReads } from './start-reads.ts';

/** The searches for the default map composition, in their order. */
export function compositionSearches(applicationObjects: ObjectRegistry): RequestParameters[] {
  // The user's folder stands before the production folder, and both are searched with the same
  // pattern.
  const folders = applicationObjects.getObjectByName(AppObjectNames.KNOW_MAPCOMPOSITION_LOCATIONS);
  const pattern = compositionPattern(applicationObjects.getObjectByName(AppObjectNames.MAPCOMP_NAME));
  return [folders.USER, folders.PRODUCTION].map((folder) => compositionSearch(folder, pattern));
}

/** Sends them before their turn: all folders at once. */
export function searchCompositionEarly(applicationObjects: ObjectRegistry, reads: StartReads): void {
  // The loop waits for no answer; getJson is called on the reads that the caller passed in.
  for (const search of compositionSearches(applicationObjects)) reads.getJson('BrowsePath.aspx', search);
}
