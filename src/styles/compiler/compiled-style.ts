import { errorMessage } from '../../foundation/connection/types.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { error } from '../../foundation/util/log.ts';
import type { StyleRules } from '../style-rules.ts';
import { Ramp } from './ramp.ts';
import {
  applyShapeOverrides,
  propertyNamed,
  readShapeOverrides,
  type ShapeOverrides,
} from './shape-overrides.ts';
import {
  attributeOf,
  attributesOf,
  childrenOf,
  findElement,
  readStyleDocument,
  requiredChild,
  textOf,
} from './style-document.ts';

export type StyleType = 'CAD' | 'LINE' | 'POLYGON' | 'POINT' | 'ANNOTATION' | 'HEATPOINT';

/** Values by the name of a rendering property. */
interface StyleProperties {
  [property: string]: any;
}

type PlainRow = { readonly [field: string]: any };

/**
 * The rules of a style document, compiled once to serve every record of a layer. When the document can't be compiled,
 * none of the members is there.
 */
export class CompiledStyle implements StyleRules {
  declare Type: StyleType;
  declare Fields: string[];
  /** Of a plain row: its symbology text (type "CAD"), or a new map of rendering properties. */
  declare allocateSymbolizer: (record: PlainRow, svgOverrides?: any) => any;
  declare styleProps: StyleProperties;
  declare overrideProps: ShapeOverrides;
  declare ramps: Ramp[];

  constructor(sld: string | Document) {
    try {
      Object.assign(this, compile(readStyleDocument(sld)));
    } catch (failure) {
      error(failure);
    }
  }
}

function compile(document: Document): Partial<CompiledStyle> {
  const layer = findElement(document, 'NamedLayer');
  if (!layer) throw new Error('The style has no "NamedLayer"');
  const [namedStyle] = childrenOf(layer, 'NamedStyle');
  if (!namedStyle) return new RuleReader().read(document);
  const field = textOf(requiredChild(namedStyle, 'Name'));
  return {
    Type: 'CAD',
    Fields: [field, 'DRAW_TYPE'],
    allocateSymbolizer: (record) => record[field],
    ramps: [],
  };
}

/** Reads default properties and ramps in their order, since each may change what the earlier ones mean. */
class RuleReader {
  private type: StyleType = 'LINE';
  private readonly fields = new Set<string>();
  private readonly properties: StyleProperties = {};
  private overrides: ShapeOverrides = readShapeOverrides([]);
  private readonly ramps: Ramp[] = [];
  /** Whether a plain colour fills; else it is that of the line. */
  private colorIsFill = false;

  read(document: Document): Partial<CompiledStyle> {
    const style = findElement(document, 'FeatureTypeStyle');
    if (!style) throw new Error('The style has no "FeatureTypeStyle"');
    const defaults = requiredChild(style, 'DefaultSymbology');
    requiredChild(defaults, 'CssParameter');
    for (const parameter of childrenOf(defaults, 'CssParameter')) this.readDefault(parameter);
    this.properties.STROKE_DASHARRAY &&= this.properties.STROKE_DASHARRAY.replaceAll(' ', ',');

    const withRamps = [style, ...style.getElementsByTagName('*')].find(
      (element) => childrenOf(element, 'Ramp').length > 0,
    );
    for (const ramp of withRamps ? childrenOf(withRamps, 'Ramp') : []) this.readRamp(ramp);

    const { properties, overrides, ramps } = this;
    return {
      // Colours by density, in a parameter "Heatmap", make a surface of whatever else the style says.
      Type: properties.HEATMAP ? 'HEATPOINT' : this.type,
      Fields: [...this.fields],
      allocateSymbolizer: (record, svgOverrides) =>
        styleRecord(properties, overrides, ramps, record, svgOverrides),
      styleProps: properties,
      overrideProps: overrides,
      ramps,
    };
  }

  private get colourProperty(): string {
    return this.colorIsFill ? 'FILL_COLOR' : 'STROKE_COLOR';
  }

  private move(from: string, to: string): void {
    if (this.properties[from] === undefined) return;
    this.properties[to] = this.properties[from];
    delete this.properties[from];
  }

  private readDefault(parameter: Element): void {
    const name = attributeOf(parameter, 'name') ?? '';
    const value = textOf(parameter);
    const { properties } = this;
    switch (name.toUpperCase()) {
      case 'BORDERCOLOR':
        this.colorIsFill = true;
        if (properties.STROKE_COLOR !== undefined) properties.FILL_COLOR = properties.STROKE_COLOR;
        properties.STROKE_COLOR = value;
        if (this.type !== 'ANNOTATION') this.type = 'POLYGON';
        return;
      case 'SYMBOL':
        this.colorIsFill = true;
        this.move('STROKE_COLOR', 'FILL_COLOR');
        properties.IMAGE = value;
        this.overrides = readShapeOverrides(
          attributesOf(parameter).filter(([attribute]) => attribute !== 'name'),
        );
        this.type = 'POINT';
        return;
      case 'SIZE':
        properties[this.sizeProperty] = value;
        return;
      case 'LABEL':
        this.move('SIZE', 'FONT_SIZE');
        properties.LABEL_FIELD = value;
        if (value) this.fields.add(value);
        this.type = 'ANNOTATION';
        return;
      default:
        properties[propertyNamed(name, this.colourProperty)] = value;
    }
  }

  private get sizeProperty(): string {
    return this.type === 'ANNOTATION' ? 'FONT_SIZE' : 'SIZE';
  }

  private readRamp(element: Element): void {
    const name = (attributeOf(element, 'styleItem') ?? '').toUpperCase();
    const property = name === 'SIZE' ? this.sizeProperty : propertyNamed(name, this.colourProperty);
    const ramp = new Ramp(element, property);
    if (ramp.dataItem) this.fields.add(ramp.dataItem);
    if (name === 'BORDERCOLOR' && this.type === 'LINE') this.fillWithColours('POLYGON');
    else if (property === 'IMAGE' && this.type !== 'POINT') this.fillWithColours('POINT');
    this.ramps.push(ramp);
  }

  /** What was read so far as the colour of lines turns out to be that of the fill. */
  private fillWithColours(type: StyleType): void {
    this.colorIsFill = true;
    this.type = type;
    this.move('STROKE_COLOR', 'FILL_COLOR');
    for (const ramp of this.ramps) if (ramp.styleItem === 'STROKE_COLOR') ramp.styleItem = 'FILL_COLOR';
  }
}

/** Hot: every record that is drawn. */
function styleRecord(
  defaults: StyleProperties,
  defaultOverrides: ShapeOverrides,
  ramps: readonly Ramp[],
  record: PlainRow,
  svgOverrides?: any,
): StyleProperties {
  const properties = { ...defaults };
  let overrides = defaultOverrides;
  for (const ramp of ramps) {
    const choice = ramp.choose(record[ramp.dataItem]);
    if (!choice) continue;
    properties[ramp.styleItem] = choice.styleValue;
    if (choice.overrides) overrides = choice.overrides;
  }
  if (properties.OPACITY && Number(properties.OPACITY) > 1) {
    properties.OPACITY = Number(properties.OPACITY) / 100;
  }
  properties.SVG_OVERRIDES = applyShapeOverrides(overrides, properties, svgOverrides);
  return properties;
}

/** Compiles the text of a style document, and fails when it holds no style. */
export function compileStyle(sld: string | Document): CompiledStyle {
  return Object.assign(Object.create(CompiledStyle.prototype), compile(readStyleDocument(sld)));
}

/** The same for a file, whose author hears what is wrong in it. */
export function compileStyleFile(path: string, sld: string | Document): CompiledStyle {
  try {
    return compileStyle(sld);
  } catch (failure) {
    tellSlip(path, `${errorMessage(failure)}.`, 'The records that it is for are not drawn.');
    throw failure;
  }
}
