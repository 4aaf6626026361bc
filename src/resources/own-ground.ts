import { outerParts } from '../foundation/util/texts.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import type { Geometry } from '../geometry/types.ts';

/** Geometries that a layer's records must meet or miss, with the text that they were read from. */
export interface OwnGround {
  text: unknown;
  /** Null when there is none. */
  geometries: Geometry[] | null;
}

/** Reads the geometries of a setting. The same text gives the same list as before. */
export function readGround(text: unknown, former?: OwnGround): OwnGround {
  if (former && former.text === text) return former;
  const given = Array.isArray(text)
    ? text
    : outerParts(text ?? '', ',;|').flatMap((part) => readWkt(part) ?? []);
  return { text, geometries: given.length ? given : null };
}
