/*
 * Draws one field of a record as text through the shared steps of BasicSymbolizer, and turns the
 * label's looks into style text and back. A label has either a fixed font size or a height on the
 * ground; only the one in use is written, and reading a LABEL_HEIGHT is what makes a label
 * scalable. Serializing with a record may first measure that height on the drawn label, so the
 * label has to be on the map by then.
 */
import { UtmZone } from '../../geometry/earth/utm.ts';
import { Point } from '../../geometry/point.ts';
import type { Record } from '../../records/record.ts';
import { latLngToPixel, pixelToLatLng } from '../../resources/pixels.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import { Label } from '../shapes/label.ts';
import { BasicSymbolizer, geometryOf, showShape, toCssColour } from './basic-symbolizer.ts';

/** Draws the value of a record's field as a text, with a fixed font size or, when scalable, a height on the ground. */
export class LabelSymbolizer extends BasicSymbolizer {
  constructor(renderingProperty?: RenderingProperties | null) {
    super(renderingProperty);
    this.name = 'LabelSymbolizer';
    if (typeof this.renderingProperty.LABEL_FIELD !== 'string') this.renderingProperty.LABEL_FIELD = 'LABEL';
  }

  override draw(layer: DrawingLayer, record: Record): void {
    const geometry = this.beginDraw(layer, record);
    if (!geometry) return;
    const { LABEL_FIELD } = this.renderingProperty;
    if (typeof LABEL_FIELD !== 'string') {
      this.clearDraw(layer, record);
      return;
    }
    // The text goes into a copy, so one record's value doesn't stay in the symbolizer's own
    // properties. A missing value becomes an empty text, not "null".
    const properties = { ...this.renderingProperty, _LABEL_TEXT: String(record.val(LABEL_FIELD) ?? '') };
    const { shape, isNew } = showShape(Label, layer, this.getID(record)!, geometry, properties);
    // A label with a height on the ground keeps the font size of its first zoom, unless it was too small to be seen.
    const { FONT_SIZE } = shape.renderingProperties;
    if (isNew && FONT_SIZE) this.renderingProperty.FONT_SIZE = FONT_SIZE;
  }

  override serialize(record?: Record | null): string {
    const { IS_SCALABLE, LABEL_HEIGHT } = this.renderingProperty;
    // A height that is already set is kept, so a later zoom doesn't change it.
    if (record && IS_SCALABLE && LABEL_HEIGHT == null) this.measureHeight(record);
    return super.serialize(record);
  }

  /** Keeps the height on the ground that the drawn label has now. */
  private measureHeight(record: Record): void {
    const map = this._map;
    const label = map?.getQelShapeById(this.getID(record)!);
    const geometry = geometryOf(record);
    // Without a map, a drawn label or a point, LABEL_HEIGHT stays unset and the text is written
    // without it.
    if (!map || !(label instanceof Label) || !(geometry instanceof Point)) return;
    const { x, y } = latLngToPixel(map, geometry);
    // Half a line goes up and half down from the point: a line of 20 pixels at y 100 is measured
    // from 90 to 110.
    const half = label.getLineHeight() / 2;
    const upper = pixelToLatLng(map, new Point(x, y - half, true));
    const lower = pixelToLatLng(map, new Point(x, y + half, true));
    // Both ends are projected in the zone of the upper one, so that their y values can be
    // subtracted. The added 1 keeps the height above zero.
    const zone = UtmZone.at(upper);
    this.renderingProperty.LABEL_HEIGHT = Math.abs(zone.project(upper).y - zone.project(lower).y) + 1;
  }

  override _convertRenderingPropertyToString(name: string, value: unknown): string | undefined {
    const unused = this.renderingProperty.IS_SCALABLE ? 'FONT_SIZE' : 'LABEL_HEIGHT';
    if (name === 'IS_SCALABLE' || name === unused) return undefined;
    return super._convertRenderingPropertyToString(name, value);
  }

  override _convertStringToRenderingProperty([name, text]: [name: string, text: string]): void {
    const properties = this.renderingProperty;
    if (name === 'BACKGROUND' || name === 'FILL_COLOR') {
      properties[name] = toCssColour(text);
    } else if (name === 'EFFECT') {
      const [colour, ...others] = text.split(' ');
      // With three parts or more the first is converted as a colour, as in `#FFFFFFFF 315 2`. A
      // shorter text such as `315 2` is kept as it is.
      properties[name] = others.length < 2 ? text : [toCssColour(colour), ...others].join(' ');
    } else {
      if (name === 'LABEL_HEIGHT') properties.IS_SCALABLE = true;
      super._convertStringToRenderingProperty([name, text]);
    }
  }
}
