import { AppObjectNames, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { compositionPattern, compositionSearch } from '../map/composition/composition-requests.ts';
import type { StartReads } from './start-reads.ts';

/** Sends the searches for the default map composition before their turn: all folders at once. */
export function searchCompositionEarly(applicationObjects: ObjectRegistry, reads: StartReads): void {
  const folders = applicationObjects.getObjectByName(AppObjectNames.KNOW_MAPCOMPOSITION_LOCATIONS);
  const pattern = compositionPattern(applicationObjects.getObjectByName(AppObjectNames.MAPCOMP_NAME));
  for (const folder of [folders.USER, folders.PRODUCTION]) {
    reads.getJson('BrowsePath.aspx', compositionSearch(folder, pattern));
  }
}
