import { ValueMap } from '../../records/field-table.ts';

/** Values by the name of an SVG attribute, by the id of a shape inside an SVG symbol. */
export type ShapeOverrides<Value = string> = ValueMap<ValueMap<Value>>;

const PROPERTIES: ReadonlyMap<string, string> = new Map([
  ['BORDERCOLOR', 'STROKE_COLOR'],
  ['SYMBOL', 'IMAGE'],
  ['LABEL', 'LABEL_FIELD'],
]);

/** The rendering property behind a name in a style document. What a plain colour sets depends on the style. */
export function propertyNamed(name: string, colourProperty: string): string {
  const upperCase = name.toUpperCase();
  if (upperCase === 'COLOR') return colourProperty;
  return PROPERTIES.get(upperCase) ?? upperCase.replace('-', '_');
}

/**
 * Reads attributes such as `roof="fill:color;stroke:bordercolor"`: the rendering property from which each attribute of
 * a shape takes its value.
 */
export function readShapeOverrides(attributes: readonly [name: string, value: string][]): ShapeOverrides {
  const overrides: ShapeOverrides = new ValueMap();
  for (const [name, value] of attributes) {
    const shape: ValueMap<string> = new ValueMap();
    for (const pair of value.split(';')) {
      const [attribute, styleName] = pair.split(':');
      if (styleName !== undefined) shape[attribute.trim()] = propertyNamed(styleName.trim(), 'FILL_COLOR');
    }
    overrides[name.toLowerCase().replaceAll('-', '_')] = shape;
  }
  return overrides;
}

/** Gives the shapes the values of a record's properties, and puts the record's own overrides over them. */
export function applyShapeOverrides(
  overrides: ShapeOverrides,
  properties: { readonly [name: string]: any },
  own?: { readonly [shapeId: string]: { readonly [attribute: string]: any } } | null,
): ShapeOverrides<any> {
  const result: ShapeOverrides<any> = new ValueMap();
  for (const id in overrides) {
    for (const attribute in overrides[id]) {
      const value = properties[overrides[id][attribute]];
      if (value == null) continue;
      result[id] ??= new ValueMap();
      result[id][attribute] = value;
    }
  }
  for (const id in own) result[id] = Object.assign(result[id] ?? new ValueMap(), own[id]);
  return result;
}
