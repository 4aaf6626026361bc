/*
 * Checks that dotted names under `Qel.` resolve to something once `names.ts` has been loaded for
 * its effect alone.
 */
import { expect, test } from 'vitest';
import { resolveName } from '../foundation/names/names.ts';
import './names.ts';

test('configuration finds everything of this room by name', () => {
  const names = `
    Core.Collections: FieldType FieldTypes JSON2RecordSet OrderedHashtable Record RecordSet RecordUtils
    Util: buildJsonResponse evaluateCalculatedFields getJSONRow isSameObject serverXml2Json decodeRenderingProperty
      encodeRenderingProperty getLdr parseStyleOverrides serializeStyleOverrides
    Drawing: IStyle SldBodyStyle SldStyle
    Core.Drawing: Constants SldBodyStyle SldStyle hexToRgba rgbaToHex
  `;
  // `[^:]+` runs over line breaks and then falls back to the last one before the next colon, so
  // the two lines under `Util` give one list.
  const missing = [...names.matchAll(/([\w.]+):([^:]+)(?=\n|$)/g)].flatMap(([, place, members]) =>
    members
      .trim()
      .split(/\s+/)
      .filter((member) => resolveName(`Qel.${place}.${member}`) === undefined),
  );
  expect(missing).toEqual([]);
});
