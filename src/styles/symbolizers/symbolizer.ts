import type { DrawingLayer } from '../../drawing/layers/drawing-layer.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { clone } from '../../foundation/util/copies.ts';
import { warn } from '../../foundation/util/log.ts';
import type { QelMap } from '../../map/object/types.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { ValueMap } from '../../records/field-table.ts';
import type { Record } from '../../records/record.ts';
import { Constants, decodeRenderingProperty, encodeRenderingProperty } from '../symbology-texts.ts';

/** How something is drawn, by property name. The order of the properties is their order in the text form. */
export interface RenderingProperties {
  [name: string]: any;
}

const CLASSES = 'Qel.Core.Drawing';

/** A symbolizer's class by its name. drawing/ publishes the app's own, and configured scripts may add to them. */
export function symbolizerClass(
  name: string,
): (new (properties?: RenderingProperties) => Symbolizer) | undefined {
  const found = resolveName(name.startsWith(CLASSES) ? name : `${CLASSES}.${name}`);
  return found?.prototype instanceof Symbolizer ? found : undefined;
}

/** Texts that name no symbolizer class; each is reported once, however many records carry it. */
const reportedTexts = new Set<string>();

function parse(text: string): Symbolizer | undefined {
  const known = Symbolizer.SYMBOLIZERS.get(text);
  if (known) return known;
  const [className] = text.split(Constants.OVERRIDE_ID_DELIMETER, 1);
  const SymbolizerClass = className === text ? undefined : symbolizerClass(className);
  if (!SymbolizerClass) {
    if (!reportedTexts.has(text)) warn(`Symbology "${text}" is skipped: it names no symbolizer class`);
    reportedTexts.add(text);
    return undefined;
  }
  const symbolizer = new SymbolizerClass();
  symbolizer.deserialize(text.slice(className.length + 1));
  Symbolizer.SYMBOLIZERS.set(text, symbolizer);
  return symbolizer;
}

/**
 * Says how one record is drawn: a class and its rendering properties, which are its whole state. So it can be written
 * into a field of the record and read back anywhere.
 */
export class Symbolizer {
  /** What each text was read as. Layers ask for the same few texts for thousands of records. */
  static readonly SYMBOLIZERS = new Map<string, Symbolizer>();

  /** Stands at the head of the text form. */
  declare name: string;
  declare renderingProperty: RenderingProperties;

  /** The properties are taken as they are, not copied. */
  constructor(renderingProperty?: RenderingProperties | null) {
    this.name = 'ABSTRACT_SYMBOLIZER';
    this.renderingProperty = renderingProperty ?? new ValueMap();
  }

  /** One new symbolizer for each in a record's symbology text; null when there is no text. */
  static getSymbolizers(text: unknown): Symbolizer[] | null {
    if (typeof text !== 'string' || text === '') return null;
    const symbolizers: Symbolizer[] = [];
    for (const part of text.split(Constants.SYMBOLIZER_DELIMETER)) {
      const symbolizer = parse(part);
      if (symbolizer) symbolizers.push(symbolizer.getClone());
    }
    return symbolizers;
  }

  /** The symbology text of a record that all these symbolizers draw. */
  static serialize(symbolizers: readonly Symbolizer[], record?: Record | null): string {
    return symbolizers.map((symbolizer) => symbolizer.serialize(record)).join(Constants.SYMBOLIZER_DELIMETER);
  }

  draw(_layer: DrawingLayer, _record: Record): void {
    showAlert('Error: AbstractSybmolizer.draw is an abstract method');
  }

  /** Whether the drawn record is hit. */
  locate(_record: Record, _geometry: unknown, _pixel?: unknown): boolean {
    showAlert('Error: AbstractSybmolizer.locate is an abstract method');
    return false;
  }

  /** Takes the record's drawing off the map. */
  clearDraw(mapOrLayer: QelMap | Pick<DrawingLayer, 'parentMap'>, record: Record): void {
    const map: QelMap = (mapOrLayer as DrawingLayer).parentMap ?? mapOrLayer;
    const shape = map.getQelShapeById(this.getID(record)!);
    if (shape) map.removeEntity(shape);
  }

  /** The id of the shape that draws the record. */
  getID(record?: Record | null): string | null {
    return record ? `${this.name}${record.getResourceName()}_${record.getKey()}` : null;
  }

  getClone(): this {
    const properties: RenderingProperties = new ValueMap();
    for (const name in this.renderingProperty) {
      const value = this.renderingProperty[name];
      properties[name] = typeof value === 'object' ? clone(value) : value;
    }
    return new (this.constructor as new (properties: RenderingProperties) => this)(properties);
  }

  getRenderingProperty(name: string): any {
    return this.renderingProperty[name];
  }

  getRenderingProperties(): RenderingProperties {
    return this.renderingProperty;
  }

  getSymbolizerName(): string {
    return this.name;
  }

  setProperty(name: string, value: any): void {
    this.renderingProperty[name] = value;
  }

  /** The text form. Classes that measure what they have drawn need the record. */
  serialize(_record?: Record | null): string {
    const pairs: string[] = [];
    for (const name in this.renderingProperty) {
      const text = this._convertRenderingPropertyToString(name, this.renderingProperty[name]);
      if (text) pairs.push(`${name}${Constants.ATTRIBUTE_VALUE_DELIMETER}${text}`);
    }
    return `${this.name}=${pairs.join(Constants.ATTRIBUTE_VALUE_PAIR_DELIMETER)}`;
  }

  /** Reads what follows the class name. What isn't a name with one value is skipped. */
  deserialize(text: string): void {
    const [properties] = text.split(Constants.OVERRIDE_DELIMETER, 1);
    for (const pair of properties.split(Constants.ATTRIBUTE_VALUE_PAIR_DELIMETER)) {
      const parts = pair.split(Constants.ATTRIBUTE_VALUE_DELIMETER);
      if (parts.length === 2 && parts[1]) this._convertStringToRenderingProperty(parts as [string, string]);
    }
  }

  /** The text of a value; nothing when the property isn't written. Groups of values have no text form. */
  _convertRenderingPropertyToString(_name: string, value: unknown): string | undefined {
    if (value == null) return undefined;
    if (Array.isArray(value)) return value.join(Constants.COLLECTION_DELIMETER);
    return typeof value === 'object' ? undefined : encodeRenderingProperty(String(value));
  }

  /** Reads the text of a value into the properties. */
  _convertStringToRenderingProperty([name, text]: [name: string, text: string]): void {
    if (name !== 'ZINDEX') {
      this.renderingProperty[name] = decodeRenderingProperty(text);
      return;
    }
    const level = Number.parseInt(text, 10);
    if (!Number.isNaN(level)) this.renderingProperty.ZINDEX = level;
  }

  // An older exchange format, which only configured code may still use.

  getSymbolizerNameFromImportData(element: Element): string | null {
    return element.getAttribute('SymbolizerName');
  }

  importData(json: string): void {
    this.renderingProperty = JSON.parse(json);
  }

  exportData(): string {
    const members = Object.entries(this.renderingProperty).map(([name, value]) => {
      if (typeof value === 'string') return `'${name}':'${value}'`;
      const isGroup = typeof value === 'object' && value !== null;
      return `'${name}':${isGroup ? `[${Object.values(value).slice(0, 4).join(',')}]` : value}`;
    });
    return `{${[`'SYMB_NAME':'${this.name}'`, ...members].join(',')}}`;
  }

  /** "#AARRGGBB" of red, green and blue up to 255 and an alpha up to 1. */
  _colorArr2CssColor([red, green, blue, alpha = 1]: readonly number[]): string {
    const bytes = [alpha * 255, red, green, blue];
    return `#${bytes.map((byte) => Math.round(byte).toString(16).padStart(2, '0').toUpperCase()).join('')}`;
  }
}
