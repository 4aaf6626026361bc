import { isOwnRefusal, refusalText } from '../connection/types.ts';
import { tellSlip } from '../util/author-slip.ts';
import { appRegistry } from './application-objects.ts';

/** Tells an author's slip in the map composition, or in what it names. */
export function tellCompositionSlip(wrong: string, result: string): void {
  tellSlip(appRegistry()?.getObjectByName('mapCompositionFile') ?? 'The map composition', wrong, result);
}

/** Tells why the records of a layer don't come, where the data service has refused them: for a wrong filter, say. */
export function tellRefusedRecords(layer: string, failure: unknown): void {
  if (!isOwnRefusal(failure)) return;
  tellCompositionSlip(
    `The data service refuses the records of "${layer}": ${refusalText(failure)}.`,
    'They are missing.',
  );
}
