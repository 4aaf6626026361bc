import { appRegistry } from '../foundation/registries/application-objects.ts';
import { tellSlip } from '../foundation/util/author-slip.ts';

/** Tells an author's slip in the app configuration. */
export function tellConfigSlip(wrong: string, result: string, tell?: typeof console.warn): void {
  tellSlip(appRegistry()?.getObjectByName('appConfigFile') ?? 'The app configuration', wrong, result, tell);
}
