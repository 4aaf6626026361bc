import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { BasicSymbolizer, toCssColour } from './basic-symbolizer.ts';

/** Draws the value of a record's field as a text, with a fixed font size or, when scalable, a height on the ground. */
export class LabelSymbolizer extends BasicSymbolizer {
  constructor(renderingProperty?: RenderingProperties | null) {
    super(renderingProperty);
    this.name = 'LabelSymbolizer';
    if (typeof this.renderingProperty.LABEL_FIELD !== 'string') this.renderingProperty.LABEL_FIELD = 'LABEL';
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
      properties[name] = others.length < 2 ? text : [toCssColour(colour), ...others].join(' ');
    } else {
      if (name === 'LABEL_HEIGHT') properties.IS_SCALABLE = true;
      super._convertStringToRenderingProperty([name, text]);
    }
  }
}
