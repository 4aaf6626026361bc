import * as L from 'leaflet';
import type * as contract from '../types.ts';
import { quadKeyOf } from './mercator.ts';

/** What a grid of tiles draws: the addresses, and the levels at which there are tiles. */
export interface TileSupply {
  addressOf: (tile: contract.TileId) => string;
  minZoom: number;
  maxZoom: number;
  bounds?: L.LatLngBoundsExpression;
  /** One level deeper, for screens with small pixels. */
  denser: boolean;
  /** Views deeper than `maxZoom` show its tiles enlarged; otherwise they show none. */
  enlarged: boolean;
  downloadTimeout: number;
}

const NOTHING = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';
const DEEPEST = 30;

/** Draws one pyramid of tiles. Its element is scaled with the view until tiles of the new level have arrived. */
export class TileGrid extends L.GridLayer {
  private readonly supply: TileSupply;

  constructor(supply: TileSupply, options: L.GridLayerOptions) {
    super({
      ...options,
      bounds: supply.bounds && L.latLngBounds(supply.bounds as L.LatLngBoundsLiteral),
      minZoom: supply.denser ? supply.minZoom - 1 : supply.minZoom,
      maxZoom: supply.enlarged ? DEEPEST : supply.maxZoom,
      updateWhenIdle: false,
    });
    this.supply = supply;
    this.on('tileunload', ({ tile }) => {
      (tile as HTMLImageElement).src = NOTHING;
    });
  }

  /**
   * The grid asks here for the level of its tiles: the view's zoom rounded up, and one more on dense screens. While
   * the user zooms, the level on show stays as long as it is one of these two. The base map takes the nearest level.
   */
  _clampZoom(): number {
    const { denser, enlarged, minZoom, maxZoom } = this.supply;
    const zoom = this._map.getZoom();
    const whole = enlarged ? Math.round(zoom) : Math.ceil(zoom);
    const onShow = this._tileZoom;
    let level = whole;
    if (zoom === whole) level = denser ? whole + 1 : whole;
    else if (!enlarged && onShow === whole + 1) level = onShow;
    return Math.max(minZoom, Math.min(maxZoom, level));
  }

  override createTile({ x, y, z: zoom }: L.Coords, done: L.DoneCallback): HTMLElement {
    const image = document.createElement('img');
    image.alt = '';
    image.decoding = 'async';
    const address = this.addressOf({ x, y, zoom, quadKey: quadKeyOf(x, y, zoom) });
    if (!address) {
      setTimeout(done, 0, undefined, image);
      return image;
    }
    const timer = setTimeout(() => {
      image.src = NOTHING;
      finish(new Error(`No answer from ${address}`));
    }, this.supply.downloadTimeout);
    const finish = (failure?: Error) => {
      clearTimeout(timer);
      image.onload = null;
      image.onerror = null;
      done(failure, image);
    };
    image.onload = () => finish();
    image.onerror = () => finish(new Error(`No tile at ${address}`));
    image.src = address;
    return image;
  }

  private addressOf(tile: contract.TileId): string {
    try {
      return this.supply.addressOf(tile);
    } catch (failure) {
      console.error(failure);
      return '';
    }
  }
}

export class TileSource {
  constructor(readonly options: contract.TileSourceOptions) {}
}

const LONGEST_DOWNLOAD = 90_000;

export class TileLayer implements contract.TileLayer {
  private grid?: TileGrid;
  private map?: L.Map;
  private readonly options: contract.TileLayerOptions;

  constructor(options: contract.TileLayerOptions) {
    this.options = { ...options };
  }

  /** Puts the tiles on a map, or takes them off. An invisible layer asks for none. */
  showOn(map: L.Map | undefined): void {
    this.map = map;
    this.grid?.remove();
    this.grid = undefined;
    if (!map || !this.getVisible()) return;
    const { uriConstructor, minZoom, maxZoom, bounds } = (this.options.mercator as TileSource).options;
    this.grid = new TileGrid(
      {
        addressOf: uriConstructor,
        minZoom: minZoom ?? 0,
        maxZoom: maxZoom ?? DEEPEST,
        bounds: bounds && [
          [bounds.getSouth(), bounds.getWest()],
          [bounds.getNorth(), bounds.getEast()],
        ],
        denser: window.devicePixelRatio > 1,
        enlarged: false,
        downloadTimeout: this.options.downloadTimeout ?? LONGEST_DOWNLOAD,
      },
      { opacity: this.getOpacity(), zIndex: this.getZIndex() },
    );
    this.grid.addTo(map);
  }

  getOpacity(): number {
    return this.options.opacity ?? 1;
  }

  setOpacity(opacity: number): void {
    this.options.opacity = opacity;
    this.grid?.setOpacity(opacity);
  }

  getVisible(): boolean {
    return this.options.visible ?? true;
  }

  setVisible(visible: boolean): void {
    if (visible === this.getVisible()) return;
    this.options.visible = visible;
    this.showOn(this.map);
  }

  getZIndex(): number {
    return this.options.zIndex ?? 0;
  }

  setZIndex(zIndex: number): void {
    this.options.zIndex = zIndex;
    this.grid?.setZIndex(zIndex);
  }
}
