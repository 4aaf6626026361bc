import type { Configured, PublishedNames } from '../../foundation/names/known-names.ts';
import { noteMissing } from '../../foundation/names/missing-names.ts';
import { resolveName } from '../../foundation/names/names.ts';

/** What the start-up uses by its published name; undefined, and noted as missing, while no room publishes it. */
export function findOptional<Name extends keyof PublishedNames>(dottedName: Name): PublishedNames[Name];
export function findOptional<Name extends string>(dottedName: Name & Configured<Name>): any;
export function findOptional(dottedName: string): any {
  const found = resolveName(dottedName);
  if (!found) noteMissing(dottedName);
  return found;
}
