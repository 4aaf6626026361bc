/*
 * Publishes style classes and helpers under dotted names when the module loads; it exports
 * nothing, so it is imported for that effect alone.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { hexToRgba, rgbaToHex } from './colours.ts';
import { IStyle, SldBodyStyle, SldStyle } from './style.ts';
import { getLdr } from './style-rules.ts';
import {
  Constants,
  decodeRenderingProperty,
  encodeRenderingProperty,
  parseStyleOverrides,
  serializeStyleOverrides,
} from './symbology-texts.ts';

publishAll('Qel.Drawing', { IStyle, SldBodyStyle, SldStyle });
// The names that stand in the `Class` attribute of saved styles.
publishAll('Qel.Core.Drawing', { Constants, SldBodyStyle, SldStyle, hexToRgba, rgbaToHex });
// The shorthand keys are the functions' own identifiers, so renaming an import changes its key.
publishAll('Qel.Util', {
  decodeRenderingProperty,
  encodeRenderingProperty,
  getLdr,
  parseStyleOverrides,
  serializeStyleOverrides,
});
