import { clone } from '../../foundation/util/basics.ts';
import { ValueMap } from '../../records/field-table.ts';
import type { Record } from '../../records/record.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { parseStyleOverrides, serializeStyleOverrides } from '../../styles/symbology-texts.ts';
import { BasicSymbolizer } from './basic-symbolizer.ts';

/** Attributes by the id of a shape inside an SVG symbol. */
export type ShapeOverrides = ValueMap<ValueMap>;

/** Splits "#AARRGGBB" or "#RRGGBB" into the two attributes of an SVG shape. */
export function fillOf(colour: string): { fill: string; 'fill-opacity': string | number } {
  if (colour.length <= 7) return { fill: colour, 'fill-opacity': 1 };
  const alpha = Number.parseInt(colour.slice(1, 3), 16) / 255;
  return { fill: colour[0] + colour.slice(3), 'fill-opacity': alpha.toFixed(2) };
}

/** The colour that an SVG shape's attributes make; the reverse of `fillOf`. */
function colourOf(attributes: ValueMap): string {
  const alpha = Math.round(Number.parseFloat(attributes['fill-opacity']) * 255);
  return `${attributes.fill[0]}${alpha.toString(16).padStart(2, '0')}${attributes.fill.slice(1)}`;
}

/** Draws a point as an icon, and a box as an image stretched over it. */
export class ImageSymbolizer extends BasicSymbolizer {
  /** The shape that takes the fill colour: the last one met while an SVG symbol was coloured. */
  static _overrideID: string | undefined;

  declare overrides: ShapeOverrides;

  constructor(renderingProperty?: RenderingProperties | null) {
    super(renderingProperty);
    this.name = 'ImageSymbolizer';
    this.overrides = new ValueMap();
  }

  override getClone(): this {
    const copy = super.getClone();
    for (const id in this.overrides) copy.overrides[id] = clone(this.overrides[id]);
    return copy;
  }

  /** The fill colour stands in the groups for the symbol's shapes, which can be left out. */
  override serialize(record?: Record | null, includeOverrides = true): string {
    const properties = super.serialize(record);
    if (!includeOverrides) return properties;
    const { FILL_COLOR } = this.renderingProperty;
    const overrideId = String(ImageSymbolizer._overrideID ?? null);
    const groups = Object.entries(this.overrides)
      .filter(([id]) => id !== ImageSymbolizer._overrideID)
      .map(([id, attributes]) => `&${serializeStyleOverrides({ [id]: attributes })}`);
    if (typeof FILL_COLOR === 'string') {
      groups.push(`&${serializeStyleOverrides({ [overrideId]: fillOf(FILL_COLOR) })}`);
    }
    return properties + groups.join('');
  }

  override deserialize(text: string): void {
    super.deserialize(text);
    const end = text.indexOf('&');
    this.overrides = end < 0 ? new ValueMap() : parseStyleOverrides(text.slice(end + 1));
    for (const attributes of Object.values(this.overrides)) {
      if (!attributes.fill || !attributes['fill-opacity']) continue;
      this.renderingProperty.FILL_COLOR = colourOf(attributes);
    }
  }

  override _convertRenderingPropertyToString(name: string, value: unknown): string | undefined {
    if (name === 'FILL_COLOR' || name === 'URL_PARAMS') return undefined;
    return super._convertRenderingPropertyToString(name, value);
  }
}
