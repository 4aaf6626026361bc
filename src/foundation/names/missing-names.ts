import { debug } from '../util/log.ts';

const missing = new Set<string>();

/** Notes a published name that the app would use if a room had published it, and does without. */
export function noteMissing(dottedName: string): void {
  missing.add(dottedName);
}

/** Tells in one line what the app does without, once the start has looked everything up. */
export function reportMissing(): void {
  if (missing.size) debug(`The app runs without what isn't built yet: ${[...missing].join(', ')}`);
  missing.clear();
}
