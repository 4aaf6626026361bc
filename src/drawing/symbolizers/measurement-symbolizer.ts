import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { BasicSymbolizer, toCssColour } from './basic-symbolizer.ts';

/** Style rules write every name in capitals and give labels a font size. These are the names read here. */
const OWN_NAMES = new Map([
  ...[
    'measurementStyle',
    'boundaryLabelPixelTolerance',
    'units',
    'lengthUnitSteps',
    'lengthUnitCutoffs',
    'lengthUnitLabels',
    'areaUnitSteps',
    'areaUnitCutoffs',
    'areaUnitLabels',
    'significantDigits',
    'lengthLabelOffset',
    'boundaryLabelOffset',
    'tick-color',
    'tick-height',
    'tick-width',
  ].map((name): [string, string] => [name.toUpperCase().replace('-', '_'), name]),
  ['FONT_SIZE', 'SIZE'],
]);

/** Labels the sides of a geometry with their lengths, and the whole with its length or area. */
export class MeasurementSymbolizer extends BasicSymbolizer {
  constructor(renderingProperty?: RenderingProperties | null) {
    super(renderingProperty);
    this.name = 'MeasurementSymbolizer';
  }

  override _convertStringToRenderingProperty([name, text]: [name: string, text: string]): void {
    const ownName = OWN_NAMES.get(name);
    if (ownName) delete this.renderingProperty[name];
    if (name === 'FILL_COLOR') this.renderingProperty[name] = toCssColour(text);
    else super._convertStringToRenderingProperty([ownName ?? name, text]);
  }
}
