import type { Configured, PublishedNames } from '../../foundation/names/known-names.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { warn } from '../../foundation/util/log.ts';

/** What the start-up uses by its published name; undefined, with a word in the log, while no room publishes it. */
export function findOptional<Name extends keyof PublishedNames>(dottedName: Name): PublishedNames[Name];
export function findOptional<Name extends string>(dottedName: Name & Configured<Name>): any;
export function findOptional(dottedName: string): any {
  const found = resolveName(dottedName);
  if (!found) warn(`${dottedName} is not there, and the start-up goes on without it.`);
  return found;
}
