import { warn } from '../../foundation/util/log.ts';
import { Point } from '../../geometry/point.ts';
import type { Record } from '../../records/record.ts';
import { hexToRgba, rgbaToHex } from '../../styles/colours.ts';
import {
  type DrawingLayer,
  type RenderingProperties,
  Symbolizer,
} from '../../styles/symbolizers/symbolizer.ts';

const POINTS = new Set(['ANCHOR_POINT', 'OFFSET_POINT', 'ORIGIN', 'EDIT_ORIGIN']);

/** A colour with an alpha byte in the form that styles of page elements take; one without stays as it is. */
export function toCssColour(colour: string): string {
  return colour.length > 7 ? hexToRgba(colour) : colour;
}

/** Says how lines and areas are drawn, and is the base of the other symbolizers. */
export class BasicSymbolizer extends Symbolizer {
  constructor(renderingProperty?: RenderingProperties | null) {
    super(renderingProperty);
    this.name = 'BasicSymbolizer';
  }

  /** Not built yet: there are no shapes for records on the map. */
  override draw(_layer: DrawingLayer, _record: Record): void {
    warn(`${this.name}.draw: records can not be drawn on the map yet`);
  }

  /** What isn't drawn is never hit. */
  override locate(_record: Record, _geometry: unknown, _pixel?: unknown): boolean {
    return false;
  }

  /** Tells equal sets of properties apart from others. */
  override toString(): string {
    const pairs = Object.entries(this.renderingProperty).map(([name, value]) => `${name}:${value}`);
    return `-${pairs.join('')}`;
  }

  override _convertRenderingPropertyToString(name: string, value: unknown): string | undefined {
    if (value instanceof Point) return `${value.x},${value.y}`;
    const colour = typeof value === 'string' ? /rgba?\([^)]*\)/.exec(value) : null;
    if (!colour) return super._convertRenderingPropertyToString(name, value);
    return (value as string).replace(colour[0], rgbaToHex(colour[0]));
  }

  override _convertStringToRenderingProperty([name, text]: [name: string, text: string]): void {
    const properties = this.renderingProperty;
    if (POINTS.has(name)) {
      const [x, y] = text.split(text.includes(',') ? ',' : ' ').map(Number.parseFloat);
      properties[name] = new Point(x, y, true);
    } else if (name === 'BORDER') {
      const parts = text.split(' ');
      properties[name] = [...parts.slice(0, -1), toCssColour(parts[parts.length - 1])].join(' ');
    } else if (name === 'STROKE_DASHARRAY') {
      properties[name] = text.split(',');
    } else {
      super._convertStringToRenderingProperty([name === 'LINE_WIDTH' ? 'SIZE' : name, text]);
    }
  }
}
