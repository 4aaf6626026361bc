/*
 * Gives the symbology text and the draw type for a geometry, both from one table keyed by geometry
 * type. The two exports look a type up in the same way, so one that the table lacks gives null
 * from either. The text follows the tool's current rendering properties, read anew at each call,
 * with a fixed text to fall back on.
 */
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { GeometryType } from '../../resources/metadata.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import { Constants, encodeRenderingProperty } from '../../styles/symbology-texts.ts';

/** How a geometry is drawn that brings no symbology of its own: as the drawing tools would draw it now. */
const LOOKS = {
  [GeometryType.POINT]: {
    drawType: DrawType.Image,
    tool: 'placeIconCommand',
    symbolizer: 'ImageSymbolizer',
    leftOut: '',
    standard: 'ImageSymbolizer=IMAGE:PUBLIC_FOLDER/Symbols/Shapes_Solid/circle1.svg;HEIGHT:32',
  },
  [GeometryType.LINESTRING]: {
    drawType: DrawType.Line,
    tool: 'drawCommand',
    symbolizer: 'BasicSymbolizer',
    leftOut: 'FILL_COLOR',
    standard: 'BasicSymbolizer=STROKE_COLOR:#FF00FFFF;SIZE:2',
  },
  [GeometryType.POLYGON]: {
    drawType: DrawType.Polygon,
    tool: 'drawCommand',
    symbolizer: 'BasicSymbolizer',
    leftOut: '',
    standard: 'BasicSymbolizer=FILL_COLOR:#7FFFFF00;STROKE_COLOR:#FF00FFFF;SIZE:2',
  },
} as const;

const lookOf = (geometryType: number) => LOOKS[geometryType as keyof typeof LOOKS] ?? null;

/** The symbology text for a geometry of that type; null for types that have none. */
export function symbologyFor(geometryType: number, registry: ObjectRegistry): string | null {
  const look = lookOf(geometryType);
  if (!look) return null;
  const properties = registry.getObjectByName(look.tool)?.renderingProperties ?? {};
  // For a line, { FILL_COLOR: '#1', STROKE_COLOR: 'a:b', SIZE: 5 } becomes
  // STROKE_COLOR:a%3Ab;SIZE:5. Null and undefined values are dropped too.
  const pairs = Object.entries(properties)
    .filter(([name, value]) => name !== look.leftOut && value != null)
    .map(
      ([name, value]) => name + Constants.ATTRIBUTE_VALUE_DELIMETER + encodeRenderingProperty(String(value)),
    );
  // Reached when the tool is not registered, has no properties, or has none left after the filter.
  if (pairs.length === 0) return look.standard;
  return `${look.symbolizer}=${pairs.join(Constants.ATTRIBUTE_VALUE_PAIR_DELIMETER)}`;
}

export function drawTypeFor(geometryType: number): number | null {
  return lookOf(geometryType)?.drawType ?? null;
}
