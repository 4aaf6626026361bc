import { QelEvent } from '../../../foundation/events/event.ts';
import { EventPriority } from '../../../foundation/events/event-manager.ts';
import { getGuid } from '../../../foundation/util/basics.ts';
import { getMapView, getZoomLevel } from '../../../foundation/util/map-element.ts';
import { latLongToPix, pixToLatLong, TILE_SIZE } from '../../../geometry/earth/quadkeys.ts';
import { Retry } from '../../../platform/line/retry.ts';
import { mapControl } from '../../../platform/map-control/map-control.ts';
import type {
  HandlerId,
  PixelPoint,
  Pushpin,
  TileId,
  TileSource,
} from '../../../platform/map-control/types.ts';
import { PixelReference } from '../../../resources/pixels.ts';
import type { ResourceReference } from '../../../resources/resource-reference.ts';
import { addCallback, removeCallback } from '../../facade/callbacks.ts';
import { IMapLayer } from '../../object/map-layer.ts';
import type { QelMap } from '../../object/types.ts';
import type { PointerEventRecord } from '../../pointer/event-manager.ts';
import { requestText } from '../request-text.ts';
import { AbstractTileSource, connectionAt, controlTileSource } from '../tile-sources.ts';
import { cellsOfFeature, fillCells } from './grid-highlight.ts';
import { firstCellAt, GridCache, type GridCell, type GridTile, gridKey } from './utf-grid.ts';

/** The levels at which a map's tiles may be there: its own, and the next one on screens with small pixels. */
export function gridLevels(map: QelMap): number[] {
  const level = Math.ceil(getZoomLevel(map));
  return [level, level + 1];
}

/** How large a cell's 4 pixels are on the screen. */
export function gridScale(map: QelMap, { zoom }: GridCell): number {
  return 2 ** (getZoomLevel(map) - zoom);
}

/** Where the corner of a cell's tile lies on the screen. */
export function tileOrigin(map: QelMap, { x, y, zoom }: GridCell): PixelPoint {
  const { latitude, longitude } = pixToLatLong(x * TILE_SIZE, y * TILE_SIZE, zoom);
  const corner = new (mapControl().Location)(latitude, longitude);
  return map.tryLocationToPixel(corner, PixelReference.Control) ?? { x: 0, y: 0 };
}

/** Loads the grids of a resource for every tile that the map shows. On the map it is invisible. */
export class DefaultTileJsonSource {
  visibilityPreference = true;
  /** Called when a grid has come. */
  whenLoaded?: () => void;
  private cache = new GridCache();
  /** Tiles whose grids could not be had. */
  private readonly missing = new Map<string, TileId>();
  private readonly retry = new Retry(() => this.askAgain());
  private readonly atRest: HandlerId;

  constructor(
    private readonly reference: ResourceReference,
    private readonly map: QelMap,
  ) {
    this.atRest = addCallback(map, 'viewchangeend', () => this.askAgain());
  }

  dispose(): void {
    removeCallback(this.atRest);
    this.retry.stop();
    this.missing.clear();
    // Nor is asked for again what fails only now.
    this.visibilityPreference = false;
  }

  getCache(): GridCache {
    return this.cache;
  }

  clearCache(): void {
    this.cache = new GridCache();
  }

  constructRequest({ zoom, x, y }: TileId): string {
    const pairs = { datasource: this.reference.resourceName, z: zoom, x, y };
    return `GetUTFGrid.aspx?${requestText(Object.entries(pairs))}`;
  }

  draw(): TileSource {
    const { maxZoomRange, zoomRange, bounds } = this.reference;
    const fetchGrid = (tile: TileId) => {
      this.fetch(this.atMapLevel(tile));
      return IMapLayer.defaultImage;
    };
    return controlTileSource(fetchGrid, maxZoomRange ?? zoomRange, bounds);
  }

  /** On screens with small pixels the control asks for tiles one level deeper, four in place of one. */
  private atMapLevel(tile: TileId): TileId {
    if (tile.zoom !== Math.ceil(getZoomLevel(this.map)) + 1) return tile;
    return { x: tile.x >> 1, y: tile.y >> 1, zoom: tile.zoom - 1, quadKey: tile.quadKey.slice(0, -1) };
  }

  private isWanted({ zoom }: TileId): boolean {
    const mapZoom = getZoomLevel(this.map);
    if (!this.visibilityPreference || zoom !== Math.ceil(mapZoom)) return false;
    const { min, max } = this.reference.zoomRange;
    const isOutside = Math.floor(mapZoom) < min || Math.floor(mapZoom) > max;
    return !(isOutside && zoom <= min);
  }

  private fetch(tile: TileId): void {
    if (!this.isWanted(tile)) return;
    const { cache } = this;
    const key = gridKey(tile.zoom, tile.x, tile.y);
    const known = cache.get(key);
    // Asked for again, it counts as new again.
    cache.set(key, known ?? null);
    if (known !== undefined) return;
    this.missing.delete(key);
    const fail = () => {
      if (cache.get(key) === null) cache.delete(key);
      this.missing.set(key, tile);
      this.retry.failed();
    };
    const keep = (answer?: GridTile) => {
      if (!Array.isArray(answer?.grid)) {
        fail();
        return;
      }
      cache.set(key, answer);
      this.retry.succeeded();
      this.whenLoaded?.();
    };
    const { connectionObj } = this.reference;
    if (connectionObj)
      connectionObj.getJson(this.constructRequest(tile), { lineRank: 'records' }, keep, fail);
    else fail();
  }

  /** Asks once more for the grids that could not be had, as far as they are in view. */
  askAgain(): void {
    if (this.missing.size === 0) return;
    const level = Math.ceil(getZoomLevel(this.map));
    const { xMin, xMax, yMin, yMax } = getMapView(this.map);
    const northwest = latLongToPix(xMin, yMax, level);
    const southeast = latLongToPix(xMax, yMin, level);
    const isBetween = (tile: number, from: number, to: number) =>
      tile >= Math.floor(from / TILE_SIZE) && tile <= Math.floor(to / TILE_SIZE);
    for (const [key, tile] of [...this.missing]) {
      // The control asks anew for the tiles of a level when it comes back to it.
      if (tile.zoom !== level) this.missing.delete(key);
      else if (isBetween(tile.x, northwest.x, southeast.x) && isBetween(tile.y, northwest.y, southeast.y)) {
        this.fetch(tile);
      }
    }
  }
}

function fetchJson(address: string, success: (answer: any) => void): void {
  const connection = connectionAt(address);
  if (connection) {
    connection.getJson(address, success, () => {});
    return;
  }
  fetch(address)
    .then((answer) => (answer.ok ? answer.json().then(success) : undefined))
    .catch(() => {});
}

const PUSHPIN_CLASS = 'utfgrid_1234';

/** Grids from an address pattern of their own. It tells what is under the pointer, and can outline the parcel there. */
export class TileJsonSource extends AbstractTileSource {
  declare onHover: QelEvent<{ record: any; evt: PointerEventRecord }>;
  declare _cache: GridCache;
  declare _map: QelMap | null;
  declare _pushpin: Pushpin | null;
  declare _canvas: HTMLCanvasElement | null;
  /** The parcel number of the outlined entry. */
  declare _parcelNumber: unknown;
  /** The key under the pointer. */
  declare _currentKey: string | null;
  /** Takes down what `init` has set up. */
  declare _stop: (() => void) | null;

  constructor(uriOrXml?: string | Element | null, subdomains?: string[] | null, map?: QelMap | null) {
    super(uriOrXml, subdomains);
    this._map = map ?? null;
  }

  override _setDefaults(): void {
    super._setDefaults();
    this.onHover = new QelEvent();
    this._cache = new GridCache();
    this._pushpin = null;
    this._canvas = null;
    this._parcelNumber = null;
    this._currentKey = null;
    this._stop = null;
  }

  override getType(): string {
    return 'tilejson';
  }

  override getClassName(): string {
    return 'Qel.Layer.TileJsonSource';
  }

  getCache(): GridCache {
    return this._cache;
  }

  override _addressOf({ x, y, zoom }: TileId): string {
    const key = gridKey(zoom, x, y);
    if (this.visibilityPreference && !this._cache.has(key)) {
      fetchJson(this._fillPattern({ x, y, z: zoom }), (answer) => this._cache.set(key, answer));
    }
    return IMapLayer.defaultImage;
  }

  /** Starts to tell what is under the pointer; with "parcel" its outline is shown too. */
  init(highlight?: string): void {
    const map = this._map;
    if (this._stop || !map?.EM) return;
    const isOutlined = highlight === 'parcel';
    const pointer = map.EM;
    const move = (event: PointerEventRecord) => this._hover(map, event, isOutlined);
    pointer.addCallback('onmousemove', move, EventPriority.HIGH);
    let viewChange: HandlerId | undefined;
    if (isOutlined) viewChange = addCallback(map, 'viewchangestart', () => this._forget());
    this._stop = () => {
      pointer.removeCallback('onmousemove', move);
      if (viewChange !== undefined) removeCallback(viewChange);
    };
  }

  removeEvents(): void {
    this._stop?.();
    this._stop = null;
  }

  getCanvas(): HTMLCanvasElement | null {
    return this._canvas;
  }

  clearCanvas(): void {
    const canvas = this._canvas;
    canvas?.getContext('2d')?.clearRect(0, 0, canvas.width, canvas.height);
  }

  removePushpin(): void {
    if (this._pushpin) this._map?.entities.remove(this._pushpin);
    this._pushpin = null;
    this._canvas = null;
  }

  _forget(): void {
    this._parcelNumber = null;
    this.clearCanvas();
  }

  _hover(map: QelMap, event: PointerEventRecord, isOutlined: boolean): void {
    const location = map.tryPixelToLocation(event.xy, PixelReference.Control);
    const cell = location && firstCellAt(this._cache, location, gridLevels(map));
    if (!cell) return;
    const { entry, key } = cell;
    if (entry) this._currentKey = key!;
    else if (this._currentKey !== null) {
      this._currentKey = null;
      this._forget();
    }
    const parcelNumber = entry?.APN;
    if (entry && parcelNumber != null && parcelNumber === this._parcelNumber) return;
    if (isOutlined && parcelNumber) {
      if (!this._outline(map, cell)) return;
      this._parcelNumber = parcelNumber;
    }
    this.onHover._notify({ record: entry, evt: event });
  }

  /** Answers false while the map has no place to draw on. */
  _outline(map: QelMap, cell: GridCell): boolean {
    const context = this._prepareCanvas(map)?.getContext('2d');
    if (!context) return false;
    const parcelNumber = cell.entry!.APN;
    const cells = cellsOfFeature(this._cache, cell, ({ keys, data }, isFirst) => {
      const wanted = isFirst ? cell.key : keys.find((key) => data[key]?.APN === parcelNumber);
      return (key) => key === wanted;
    });
    fillCells(context, cells, tileOrigin(map, cell), gridScale(map, cell));
    return true;
  }

  /** A canvas within a pin that covers the map; sizing it empties it. */
  _prepareCanvas(map: QelMap): HTMLCanvasElement | null {
    const { Point, Pushpin } = mapControl();
    const [width, height] = [map.getWidth(), map.getHeight()];
    const size = { width, height, anchor: new Point(width / 2, height / 2) };
    if (this._pushpin) {
      this._pushpin.setOptions(size);
      this._pushpin.setLocation(map.getCenter());
    } else {
      const options = { icon: '', typeName: PUSHPIN_CLASS, zIndex: 500, ...size };
      this._pushpin = new Pushpin(map.getCenter(), options);
      map.entities.add(this._pushpin);
    }
    const holder = map.getRootElement().querySelector(`.${PUSHPIN_CLASS}`);
    if (!holder) return null;
    if (!this._canvas) {
      this._canvas = document.createElement('canvas');
      this._canvas.id = getGuid();
      this._canvas.style.cssText = 'position: absolute; left: 0; top: 0; z-index: 40000';
    }
    if (this._canvas.parentNode !== holder) holder.append(this._canvas);
    Object.assign(this._canvas, { width, height });
    return this._canvas;
  }
}
