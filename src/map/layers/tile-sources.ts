import type { IConnection } from '../../foundation/connection/types.ts';
import { IndexedCallbacks } from '../../foundation/events/indexed-callbacks.ts';
import { remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { getZoomLevel, type MapViewBox } from '../../foundation/util/map-element.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { TileId, TileSource, TileSourceOptions } from '../../platform/map-control/types.ts';
import type { ReferenceEvents } from '../../resources/resource-reference.ts';
import { scaleToZoomLevel, zoomLevelToScale } from '../../resources/scale.ts';
import { ElementIndex, textElement, trueOrFalse } from '../../resources/settings.ts';
import { meetsView, visibilityStateOf, type ZoomRange } from '../../resources/visibility.ts';
import { isElement } from './server-layer.ts';

/** A tile source of the map control. A limit of 0 is none. */
export function controlTileSource(
  uriConstructor: (tile: TileId) => string,
  zoomRange?: Partial<ZoomRange> | null,
  bounds?: MapViewBox | null,
): TileSource {
  const { TileSource, LocationRect } = mapControl();
  const options: TileSourceOptions = { uriConstructor };
  if (zoomRange?.min) options.minZoom = zoomRange.min;
  if (zoomRange?.max) options.maxZoom = zoomRange.max;
  if (bounds) options.bounds = LocationRect.fromEdges(bounds.yMax, bounds.xMin, bounds.yMin, bounds.xMax);
  return new TileSource(options);
}

/** Tiles from an address pattern, within zoom levels and bounds of their own. */
export class AbstractTileSource {
  declare id: string;
  /** The address pattern. */
  declare _baseUri: string | null;
  /** What "{subdomain}" stands for, one of them for each tile. */
  declare _subdomains: string[];
  declare title: string | null;
  declare abstract: string | null;
  declare attribution: string | null;
  declare zoomRange: ZoomRange;
  declare zoomScaleRange: object;
  declare bounds: MapViewBox | null;
  /** The geometry of the bounds, as it is saved. */
  declare _bounds: any;
  declare visibilityPreference: boolean;
  declare _observers: IndexedCallbacks<ReferenceEvents>;
  /** Answers what lies at a point out of the image that was drawn last. */
  declare displayCache: { hotspotId?: string | null } | undefined;
  /** Where the tiles belong to a connection. */
  declare connectionId: string | undefined;
  declare connectionUrl: string | undefined;
  declare connectionObj: IConnection | null | undefined;

  constructor(uriOrXml?: string | Element | null, subdomains?: string[] | null) {
    this._setDefaults();
    if (isElement(uriOrXml)) {
      this._load(uriOrXml);
      return;
    }
    if (uriOrXml != null) this.setUri(uriOrXml);
    if (subdomains) this.setSubdomains(subdomains);
  }

  _setDefaults(): void {
    this._baseUri = null;
    this._subdomains = [];
    this.title = null;
    this.abstract = null;
    this.attribution = null;
    this.zoomRange = { min: 1, max: 21 };
    this.zoomScaleRange = {};
    this.bounds = null;
    this.visibilityPreference = true;
    this._observers = new IndexedCallbacks();
  }

  setUri(uri: string): void {
    this._baseUri = uri;
  }

  getUri(): string | null {
    return this._baseUri;
  }

  setSubdomains(subdomains: string[]): void {
    this._subdomains = subdomains;
  }

  addSubdomain(name: string): void {
    this._subdomains.push(name);
  }

  getSubdomains(): string[] {
    return this._subdomains;
  }

  /** Reads a property, or writes it: null is a value too. */
  attr(property: string, value?: any): any {
    if (value === undefined) return (this as { [name: string]: any })[property];
    if (property in Object.prototype || typeof value === 'function') return null;
    (this as { [name: string]: any })[property] = value;
    if (property === 'hotspotId' && this.displayCache) this.displayCache.hotspotId = value;
    this._observers.notify('onPropertyChange', { sender: this, property, val: value });
    return undefined;
  }

  addCallback<Name extends keyof ReferenceEvents>(
    eventName: Name,
    callback: ReferenceEvents[Name],
  ): number | null {
    return this._observers.addCallback(eventName, callback);
  }

  removeCallback(eventName: keyof ReferenceEvents, id?: number | string | null): void {
    this._observers.removeCallback(eventName, id);
  }

  /** Whether there are tiles in a box, or in the view of a map. */
  isInBounds(boxOrMap?: any): boolean {
    return meetsView(this.bounds, boxOrMap);
  }

  isVisible(map?: any): boolean {
    const zoomLevel = getZoomLevel(map);
    const { min, max } = this.zoomRange;
    return this.visibilityPreference !== false && zoomLevel >= min && zoomLevel <= max;
  }

  /** Bits of `VisibilityStates`; with the flag no more than the first reason for not being drawn. */
  getVisibilityState(map?: any, isVisible?: boolean): number {
    return visibilityStateOf(this, map, isVisible);
  }

  _replaceSubdomain(): string {
    return this._subdomains[Math.floor(Math.random() * this._subdomains.length)] ?? '';
  }

  /** The pattern with these values, each in place of the first mark of its name. */
  _fillPattern(values: { [mark: string]: unknown }): string {
    let address = this._baseUri ?? '';
    for (const [mark, value] of Object.entries({ subdomain: this._replaceSubdomain(), ...values })) {
      address = address.replace(`{${mark}}`, () => String(value));
    }
    return address;
  }

  /** Reads a `TileSource` element. */
  _load(root: Element): void {
    const elements = new ElementIndex(root);
    const take = (name: string, use: (text: string) => void) => {
      const text = elements.all(name)[0]?.textContent;
      if (text) use(text);
    };
    const takeLimit = (name: string, end: 'min' | 'max') =>
      take(name, (scale) => {
        this.zoomRange[end] = scaleToZoomLevel(scale) ?? this.zoomRange[end];
      });
    take('Tag', (text) => {
      this.id = text;
    });
    take('Title', (text) => {
      this.title = text;
    });
    take('Abstract', (text) => {
      this.abstract = text;
    });
    take('Attribution', (text) => {
      this.attribution = text;
    });
    takeLimit('ZoomInLimit', 'max');
    takeLimit('ZoomOutLimit', 'min');
    take('Bounds', (text) => {
      const geometry = readWkt(text);
      const box = geometry?.getBounds();
      if (box) Object.assign(this, { _bounds: geometry, bounds: box });
    });
    take('UriFormat', (text) => this.setUri(text));
    const holder = elements.all('Subdomains')[0];
    if (!holder) return;
    for (const { textContent } of new ElementIndex(holder).all('Subdomain'))
      this.addSubdomain(textContent ?? '');
  }

  toXml(): string {
    const optional = (name: string, value: unknown) => (value ? textElement(name, value) : '');
    const { min, max } = this.zoomRange;
    const hasLimits = Boolean(min && max);
    const subdomains = this._subdomains.map((name) => textElement('Subdomain', name)).join('');
    return [
      `<TileSource Class='${this.getClassName()}'>`,
      optional('Title', this.title),
      optional('Abstract', this.abstract),
      optional('Attribution', this.attribution),
      hasLimits ? textElement('ZoomOutLimit', zoomLevelToScale(min)) : '',
      hasLimits ? textElement('ZoomInLimit', zoomLevelToScale(max)) : '',
      textElement('UriFormat', this._baseUri ?? ''),
      optional('Bounds', this._bounds),
      textElement('VisibilityPreference', Boolean(this.visibilityPreference)),
      subdomains && `<Subdomains>${subdomains}</Subdomains>`,
      '</TileSource>',
    ].join('');
  }

  // What each kind of source has of its own.

  getType(): string {
    return '';
  }

  getClassName(): string {
    return 'Qel.Layer.AbstractTileSource';
  }

  _addressOf(_tile: TileId): string {
    return '';
  }

  /** The tile source of the map control. */
  draw(_layer?: unknown): TileSource {
    return controlTileSource((tile) => this._addressOf(tile), this.zoomRange, this.bounds);
  }
}

/** The connection to the data service, for an address on one of its hosts. No other host gets to know the session. */
export function connectionAt(address: string): any {
  const connection = remoteConnectionWithId('MX');
  return connection?.ownsAddress?.(address) ? connection : undefined;
}

export class QuadKeyTileSource extends AbstractTileSource {
  override getType(): string {
    return 'quadkey';
  }

  override getClassName(): string {
    return 'Qel.Layer.QuadKeyTileSource';
  }

  override _load(root: Element): void {
    const preference = new ElementIndex(root).all('VisibilityPreference')[0]?.textContent;
    if (trueOrFalse(preference ?? '') === false) this.visibilityPreference = false;
    super._load(root);
  }

  override _addressOf({ quadKey }: TileId): string {
    const address = this._fillPattern({ quadkey: quadKey });
    return connectionAt(address)?.finalizeUrl(address) ?? address;
  }
}

export class XyzTileSource extends AbstractTileSource {
  override getType(): string {
    return 'xyz';
  }

  override getClassName(): string {
    return 'Qel.Layer.XyzTileSource';
  }

  override _addressOf({ x, y, zoom }: TileId): string {
    return this._fillPattern({ x, y, z: zoom });
  }
}
