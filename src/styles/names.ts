/** Publishes the whole room of styles. */
import { publish, publishAll } from '../foundation/names/names.ts';
import { hexToRgba, rgbaToHex } from './colours.ts';
import { CompiledStyle } from './compiler/compiled-style.ts';
import { SLDCompiler } from './compiler/sld-compiler.ts';
import { SLDProcessor } from './compiler/sld-processor.ts';
import { Legend } from './layers/legend.ts';
import { AssignOrCreateStyle } from './layers/style-assignment.ts';
import { findStyle } from './layers/style-search.ts';
import { IStyle, SldBodyStyle, SldStyle } from './style.ts';
import { getLdr } from './style-rules.ts';
import { DrawType } from './symbolizers/draw-type.ts';
import { Symbolizer } from './symbolizers/symbolizer.ts';
import {
  Constants,
  decodeRenderingProperty,
  encodeRenderingProperty,
  parseStyleOverrides,
  serializeStyleOverrides,
} from './symbology-texts.ts';

// The shorthand keys carry the class names, so renaming an import here changes the key that is
// handed over. SldBodyStyle and SldStyle go out a second time below; both times it is the same
// class object, so an `instanceof` check holds for styles made through either name.
publishAll('Qel.Drawing', { IStyle, SldBodyStyle, SldStyle });
publish('Qel.Layer.Legend', Legend);
// Saved styles name these in their `Class` attribute, and a record's symbology names the symbolizers of drawing/.
publishAll('Qel.Core.Drawing', {
  Constants,
  DrawType,
  SldBodyStyle,
  SldStyle,
  Symbolizer,
  hexToRgba,
  rgbaToHex,
});
publish('Qel.Core.Kelvra.RecordProcessors.SLDProcessor', SLDProcessor);
// Here too the keys follow the imported identifiers, whereas the single names above are fixed by
// their strings and survive a rename.
publishAll('Qel.Util', {
  AssignOrCreateStyle,
  CompiledStyle,
  SLDCompiler,
  decodeRenderingProperty,
  encodeRenderingProperty,
  findStyle,
  getLdr,
  parseStyleOverrides,
  serializeStyleOverrides,
});
