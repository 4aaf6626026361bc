/*
 * Fetches a style document through a named connection, has it compiled, and can write the
 * resulting style into rows as text. `compile` reports through its callback, with null for each
 * failure it handles, so callers need no error path of their own. `assignStyle` works on a style
 * that is already compiled and changes the given row in place.
 */
import { errorMessage } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error } from '../../foundation/util/log.ts';
import { DrawType } from '../symbolizers/draw-type.ts';
import { Constants, encodeRenderingProperty, serializeStyleOverrides } from '../symbology-texts.ts';
import { type CompiledStyle, compileStyleFile, type StyleType } from './compiled-style.ts';

/** How records of a style are written down; every other type is an area. */
const SYMBOLOGY: { [Type in StyleType]?: { drawType: number; symbolizer: string } } = {
  ANNOTATION: { drawType: DrawType.Label, symbolizer: 'LabelSymbolizer' },
  POINT: { drawType: DrawType.Image, symbolizer: 'ImageSymbolizer' },
  LINE: { drawType: DrawType.Line, symbolizer: 'BasicSymbolizer' },
  HEATPOINT: { drawType: DrawType.Image, symbolizer: 'BasicSymbolizer' },
};
const AREA = { drawType: DrawType.Polygon, symbolizer: 'BasicSymbolizer' };

/** Makes style rules on the device of the style documents that a connection keeps. */
export class SLDCompiler {
  declare connectionId: string;

  /**
   * An empty id also means "LOCAL". Other parameters are ignored, so `SLDProcessor` can hand over
   * all of its own.
   */
  constructor(params?: { connectionId?: string; [other: string]: any } | null) {
    this.connectionId = params?.connectionId || 'LOCAL';
  }

  /** Calls back with the compiled style, or with null when there is none. */
  compile(sldPath: string, callback: (style: CompiledStyle | null) => void): void {
    const fail = (failure: unknown) => {
      error(`FeatureStyle - get SLD - error: ${errorMessage(failure)}`);
      callback(null);
    };
    const connection = Connections.getConnectionObject(this.connectionId);
    // Here the callback runs before `compile` returns, unlike with a connection that answers
    // later.
    if (!connection) {
      fail(new Error(`there is no connection "${this.connectionId}"`));
      return;
    }
    const succeed = (sld: string | Document | null | undefined) => {
      let style: CompiledStyle | null = null;
      try {
        if (sld) style = compileStyleFile(sldPath, sld);
      } catch {
        // Its author has been told.
      }
      // Stays outside the `try`, so that an error thrown by the callback itself is not swallowed.
      callback(style);
    };
    connection.getJson('GetFile.aspx', { File: sldPath, outputFormat: 'xml' }, succeed, fail);
  }

  /** Writes the record's style into the row as a symbology text. */
  assignStyle<Row extends { [field: string]: any }>(
    style: CompiledStyle | null | undefined,
    record: Row,
    overrides?: any,
  ): Row {
    if (!style?.allocateSymbolizer) return record;
    const row: { [field: string]: any } = record;
    if (style.Type === 'CAD') {
      // The first field holds finished symbology; readers of the row expect it under the fixed
      // name.
      if (style.Fields[0] !== Constants.SYMBOLOGY_FIELD) row._SYMBOLOGY = row[style.Fields[0]];
      return record;
    }
    const { drawType, symbolizer } = SYMBOLOGY[style.Type] ?? AREA;
    // The shape overrides are a nested map and can't be written as a name and value pair, so they
    // are taken out here.
    const { SVG_OVERRIDES, ...properties } = style.allocateSymbolizer(record, overrides);
    const pairs = Object.entries(properties)
      .filter(([, value]) => value != null && value !== '')
      .map(([name, value]) => `${name}:${encodeRenderingProperty(String(value))}`);
    // Without shapes this is empty, and the "&" is then left out too.
    const groups = symbolizer === 'ImageSymbolizer' ? serializeStyleOverrides(SVG_OVERRIDES) : '';
    row.DRAW_TYPE = drawType;
    row._SYMBOLOGY = `${symbolizer}=${pairs.join(';')}${groups && `&${groups}`}`;
    return record;
  }
}
