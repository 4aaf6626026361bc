import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { clone } from '../../foundation/util/copies.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import type { QelMap } from '../../map/object/types.ts';
import { ValueMap } from '../../records/field-table.ts';
import type { Record } from '../../records/record.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { parseStyleOverrides, serializeStyleOverrides } from '../../styles/symbology-texts.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import { type PixelSize, sizeOnMap } from '../shapes/box-on-map.ts';
import { CanvasShape } from '../shapes/canvas-shape.ts';
import { BasicSymbolizer, showShape } from './basic-symbolizer.ts';
import { SymbolInformation, type SymbolShapes } from './symbol-information.ts';

/** Attributes by the id of a shape inside an SVG symbol. */
export type ShapeOverrides = ValueMap<ValueMap>;

/** Splits "#AARRGGBB" or "#RRGGBB" into the two attributes of an SVG shape. */
function fillOf(colour: string): { fill: string; 'fill-opacity': string | number } {
  if (colour.length <= 7) return { fill: colour, 'fill-opacity': 1 };
  const alpha = Number.parseInt(colour.slice(1, 3), 16) / 255;
  return { fill: colour[0] + colour.slice(3), 'fill-opacity': alpha.toFixed(2) };
}

/** The colour that an SVG shape's attributes make; the reverse of `fillOf`. */
function colourOf(attributes: ValueMap): string {
  const alpha = Math.round(Number.parseFloat(attributes['fill-opacity']) * 255);
  return `${attributes.fill[0]}${alpha.toString(16).padStart(2, '0')}${attributes.fill.slice(1)}`;
}

/** What can be shown as it is: an address of its own, or a file beside the page. */
const OWN_ADDRESS = /^(\.|(https?|file|data|blob|[a-z]):)/i;
const TOP_LEFT = new Point(0, 1, true);

/** The draws that still wait for an answer about their symbol, by the id of the shape that they will make. */
const waitingDraws = new WeakMap<QelMap, Map<string, object>>();

function waitingOn(map: QelMap): Map<string, object> {
  let waiting = waitingDraws.get(map);
  if (!waiting) {
    waiting = new Map();
    waitingDraws.set(map, waiting);
  }
  return waiting;
}

/** Draws a point as an icon, and a box as an image stretched over it. */
export class ImageSymbolizer extends BasicSymbolizer {
  static readonly SVG_INFO_SERVICE = 'SVGInfo.aspx?';
  static readonly SVG_RASTERIZER_SERVICE = 'SVGRasterizer.aspx?';
  static readonly FILE_SERVICE = 'GetImage.aspx?format=jpeg&quality=10&';
  private static readonly information = new SymbolInformation(ImageSymbolizer.SVG_INFO_SERVICE);
  /** The shape that takes the fill colour: the last one met while an SVG symbol was coloured. */
  static _overrideID: string | undefined;

  declare overrides: ShapeOverrides;
  /** Through which the pages of the data service are reached. */
  declare connectionId: string | undefined;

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

  /** Draws at once, or when it is known which shapes of the symbol take the colour. */
  override draw(layer: DrawingLayer, record: Record): void {
    const geometry = this.beginDraw(layer, record);
    if (!geometry) return;
    const map = layer.parentMap;
    this.connectionId = registryOf(map)?.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
    const { IMAGE } = this.renderingProperty;
    if (typeof IMAGE !== 'string') {
      this.clearDraw(layer, record);
      return;
    }
    const id = this.getID(record)!;
    const size = geometry instanceof Bounds ? sizeOnMap(map, geometry) : undefined;
    const draw = {};
    const waiting = waitingOn(map);
    waiting.set(id, draw);
    this.withAddress(IMAGE, size, (address) => {
      // Meanwhile the record may have been removed, or drawn anew.
      if (waiting.get(id) !== draw) return;
      waiting.delete(id);
      showShape(CanvasShape, layer, id, geometry, this.drawnProperties(address, size));
    });
  }

  override clearDraw(mapOrLayer: QelMap | Pick<DrawingLayer, 'parentMap'>, record: Record): void {
    const map: QelMap = (mapOrLayer as DrawingLayer).parentMap ?? mapOrLayer;
    waitingDraws.get(map)?.delete(this.getID(record)!);
    super.clearDraw(mapOrLayer, record);
  }

  /** Calls back with the overrides once those are among them that carry the fill colour of the symbol. */
  getOverrides(connectionId: string, callback: (overrides: ShapeOverrides) => void): void {
    this.connectionId = connectionId;
    this.withAddress(this.renderingProperty.IMAGE, undefined, () => callback(this.overrides));
  }

  private drawnProperties(address: string, size?: PixelSize): RenderingProperties {
    const { URL_PARAMS } = this.renderingProperty;
    const parameters = Object.entries(URL_PARAMS ?? {}).map(([name, value]) => `&${name}=${value}`);
    const properties = { ...this.renderingProperty, IMAGE: this.complete(address + parameters.join('')) };
    if (!size) return properties;
    return { ...properties, WIDTH: size.width, HEIGHT: size.height, ANCHOR_POINT: TOP_LEFT };
  }

  private complete(address: string): string {
    const isOwn = address === '' || OWN_ADDRESS.test(address);
    const connection = isOwn ? undefined : Connections[this.connectionId!];
    return connection ? connection.finalizeUrl(connection.getBaseUrl() + address) : address;
  }

  private withAddress(
    image: string | undefined,
    size: PixelSize | undefined,
    callback: (address: string) => void,
  ): void {
    if (!image || !/\.svg$/i.test(image)) {
      const isOwn = !image || OWN_ADDRESS.test(image);
      callback(isOwn ? (image ?? '') : `${ImageSymbolizer.FILE_SERVICE}file=${encodeURIComponent(image)}`);
      return;
    }
    const symbol = image.toLowerCase();
    ImageSymbolizer.information.get(symbol, Connections[this.connectionId!], (shapes) => {
      if (shapes) this.colourShapes(shapes);
      callback(this.rasterizerAddress(symbol, size));
    });
  }

  /** Gives the fill colour to every shape of the symbol that takes one. */
  private colourShapes(shapes: SymbolShapes): void {
    const { FILL_COLOR } = this.renderingProperty;
    const fill: { [name: string]: unknown } = typeof FILL_COLOR === 'string' ? fillOf(FILL_COLOR) : {};
    for (const [id, names] of shapes) {
      this.overrides[id] ??= new ValueMap();
      ImageSymbolizer._overrideID = id;
      for (const name of names) {
        if (name !== 'fill' && name !== 'fill-opacity') continue;
        if (name in fill) this.overrides[id][name] = fill[name];
        else delete this.overrides[id][name];
      }
    }
  }

  private rasterizerAddress(symbol: string, size?: PixelSize): string {
    const { SIZE, WIDTH, HEIGHT } = this.renderingProperty;
    const { width, height } = size ?? (SIZE != null ? { height: SIZE } : { width: WIDTH, height: HEIGHT });
    const groups = Object.entries(this.overrides).map(([id, attributes]) => {
      const pairs = Object.entries(attributes).map(([name, value]) =>
        encodeURIComponent(`${name}:${value};`),
      );
      return `&${encodeURIComponent(id)}=${pairs.join('')}`;
    });
    return [
      ImageSymbolizer.SVG_RASTERIZER_SERVICE,
      width == null ? '' : `width=${width}&`,
      height == null ? '' : `height=${height}&`,
      `url=${encodeURIComponent(symbol)}&useRef=true`,
      ...groups,
    ].join('');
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
