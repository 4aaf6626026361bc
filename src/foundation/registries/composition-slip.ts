import { tellSlip } from '../util/author-slip.ts';
import { appRegistry } from './application-objects.ts';

/** Tells an author's slip in the map composition, or in what it names. */
export function tellCompositionSlip(wrong: string, result: string): void {
  tellSlip(appRegistry()?.getObjectByName('mapCompositionFile') ?? 'The map composition', wrong, result);
}
