import { MeasureTexts } from '../../drawing/measurement/units.ts';
import { MeasurementSymbolizer } from '../../drawing/symbolizers/measurement-symbolizer.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry } from '../../geometry/types.ts';
import { getLdr } from '../../styles/style-rules.ts';
import { MEASUREMENT_STYLE } from '../../toolkit/map-highlight.ts';

/** Serves until the configured units have come, and where there are none. */
let texts = new MeasureTexts({
  units: 'meters',
  areaUnitSteps: '1,10000',
  areaUnitCutoffs: '100000',
  areaUnitLabels: 'm²,ha',
});

/** Takes the units in which the map labels its measurements, so that a drawing can be compared with them. */
export function useConfiguredUnits(onChange?: () => void): void {
  getLdr('MX', null, MEASUREMENT_STYLE, (rules) => {
    const symbolizer = new MeasurementSymbolizer({ ...rules.allocateSymbolizer({}) });
    for (const [name, value] of Object.entries(symbolizer.renderingProperty))
      if (typeof value === 'string') symbolizer._convertStringToRenderingProperty([name, value]);
    if (!symbolizer.renderingProperty.units) return;
    texts = new MeasureTexts(symbolizer.renderingProperty);
    onChange?.();
  });
}

const withSeparators = (text: string) => text.replace(/\B(?=(\d{3})+(?!\d))(?<!\.\d*)/g, ',');

export const lengthText = (metres: number): string =>
  withSeparators(texts.length(metres, texts.lengthUnit(metres)));

const areaText = (squareMetres: number): string => withSeparators(texts.area(squareMetres));

/** How long or large something is; empty for what has no size. */
export function measureOf(geometry: Geometry | null | undefined): string {
  if (geometry instanceof Bounds) {
    return geometry.isEmpty() ? '' : areaText(new Polygon(geometry.getPoints()).getArea());
  }
  if (geometry instanceof Circle) return geometry.getRadius() > 0 ? lengthText(geometry.getRadius()) : '';
  if (geometry instanceof Polygon) return areaText(geometry.getArea());
  return geometry instanceof LineString ? lengthText(geometry.getLength()) : '';
}
