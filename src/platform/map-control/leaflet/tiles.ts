import * as L from 'leaflet';
import { silenceLimit } from '../../line/limits.ts';
import { mayGo, takeLine, whenLineChanges } from '../../line/line.ts';
import { Retry } from '../../line/retry.ts';
import { EMPTY_IMAGE } from '../empty-image.ts';
import type * as contract from '../types.ts';
import { quadKeyOf } from './mercator.ts';

/** What a grid of tiles draws: the addresses, and the levels at which there are tiles. */
interface TileSupply {
  addressOf: (tile: contract.TileId) => string;
  minZoom: number;
  maxZoom: number;
  bounds?: L.LatLngBoundsExpression;
  /** One level deeper, for screens with small pixels. */
  denser: boolean;
  /** Views deeper than `maxZoom` show its tiles enlarged; otherwise they show none. */
  enlarged: boolean;
  /** Whether tiles show what lies beneath them, such as older ones. */
  transparent: boolean;
  /** How many levels the tiles lie above the view's: few of them then reach far beyond it. */
  coarser?: number;
  downloadTimeout: number;
}

const DEEPEST = 30;

/** Members of the library's grid that its types leave out. */
interface GridLevel {
  el: HTMLElement;
  origin: L.Point;
  zoom: number;
}

interface GridParts {
  _container: HTMLElement;
  _levels: Record<number, GridLevel>;
  _tiles: Record<string, { active?: boolean; coords: L.Coords; el: HTMLElement }>;
  _removeTile(key: string): void;
  _pruneTiles(): void;
  _tileCoordsToKey(coords: L.Coords): string;
  _tileReady(coords: L.Coords, failure: Error | undefined, image: HTMLElement): void;
  _setZoomTransform(level: GridLevel, center: L.LatLng, zoom: number): void;
  _update(center?: L.LatLng): void;
  _updateLevels(): GridLevel | undefined;
  _getTiledPixelBounds(center: L.LatLng): L.Bounds;
  getEvents(): { [name: string]: L.LeafletEventHandlerFn };
}

const libraryGrid = L.GridLayer.prototype as unknown as GridParts;

/** Milliseconds of each frame for sending requests for tiles. A new level has a hundred of them, on all layers. */
const SENDING_TIME = 8;
const waiting: { rank: TileRank; address: string; send: () => void }[] = [];
let isSending = false;

const TILE_RANKS = ['ground', 'names', 'sharpGround'] as const;
type TileRank = (typeof TILE_RANKS)[number];

/** Runs a request when its turn has come, so that no gesture waits until all are sent. */
function sendInTurn(rank: TileRank, address: string, send: () => void): void {
  const order = TILE_RANKS.indexOf(rank);
  const place = waiting.findLastIndex((other) => TILE_RANKS.indexOf(other.rank) <= order);
  waiting.splice(place + 1, 0, { rank, address, send });
  goOnSending();
}

const maySendNext = () => waiting.length > 0 && mayGo(waiting[0].rank, waiting[0].address);

function goOnSending(): void {
  if (isSending || !maySendNext()) return;
  isSending = true;
  requestAnimationFrame(() => {
    const end = performance.now() + SENDING_TIME;
    while (maySendNext() && performance.now() < end) waiting.shift()!.send();
    isSending = false;
    goOnSending();
  });
}

whenLineChanges(goOnSending);

/** Counts a request until its image has come or failed, or another one was put in its place. */
function count(image: HTMLImageElement, rank: TileRank): void {
  const leaveLine = takeLine(rank, image.src);
  for (const name of ['load', 'error']) image.addEventListener(name, leaveLine, { once: true });
}

interface MissingTile {
  load: () => void;
  failures: number;
}

/** A tile that failed more often may not exist. It is no longer asked for whenever the view comes to rest. */
const HOPEFUL_FAILURES = 5;

/** How many levels above its own the library keeps older tiles. */
const RETAINED_LEVELS = 5;

/** Milliseconds for which transparent tiles of a new level are held back until all have come. */
const LONGEST_HOLD = 1500;

/**
 * Draws one pyramid of tiles. Those on show are scaled with the view until the new level has arrived, and stay where
 * its tiles can't be had.
 */
export class TileGrid extends L.GridLayer {
  private readonly supply: TileSupply;
  /** Tiles that could not be had. */
  private readonly missing = new Map<HTMLElement, MissingTile>();
  private readonly retry = new Retry(() => this.askAgain());
  /** Set while a new level is held back, since names and lines of two levels over each other can't be read. */
  private hold?: ReturnType<typeof setTimeout>;
  private isKeepingOld = false;

  constructor(supply: TileSupply, options: L.GridLayerOptions) {
    super({
      ...options,
      bounds: supply.bounds && L.latLngBounds(supply.bounds as L.LatLngBoundsLiteral),
      minZoom: supply.denser ? supply.minZoom - 1 : supply.minZoom,
      maxZoom: supply.enlarged ? DEEPEST : supply.maxZoom,
      updateWhenIdle: false,
      updateWhenZooming: supply.enlarged,
    });
    this.supply = supply;
    // The library's own way to place a tile makes a layer of graphics memory for each one.
    this.on('tileloadstart', ({ tile }) => {
      const { x, y } = L.DomUtil.getPosition(tile);
      tile.style.transform = `translate(${x}px, ${y}px)`;
    });
    this.on('tileunload', ({ tile }) => {
      this.missing.delete(tile);
      (tile as HTMLImageElement).src = EMPTY_IMAGE;
    });
    this.on('remove', () => this.retry.stop());
  }

  /** When the view comes to rest, it is also time for the tiles that it lacks. */
  override getEvents(): { [name: string]: L.LeafletEventHandlerFn } {
    const events = libraryGrid.getEvents.call(this);
    const atRest = (event: L.LeafletEvent) => {
      events.moveend.call(this, event);
      this.askAgain(HOPEFUL_FAILURES);
    };
    return { ...events, moveend: atRest };
  }

  /** Asks once more for the tiles that could not be had, or for those that failed less often. */
  askAgain(mostFailures = Number.POSITIVE_INFINITY): void {
    for (const { load, failures } of [...this.missing.values()]) if (failures < mostFailures) load();
  }

  /** The grid asks here for the level of its tiles: the one nearest to the view, and one more on dense screens. */
  _clampZoom(): number {
    const { denser, coarser = 0, minZoom, maxZoom } = this.supply;
    const level = Math.round(this._map.getZoom()) + (denser ? 1 : 0) - coarser;
    return Math.max(minZoom, Math.min(maxZoom, level));
  }

  /** While the user zooms, only the base map fills up; the other tiles come when the view is at rest at a level. */
  _update(center?: L.LatLng): void {
    if (this.supply.enlarged || Number.isInteger(this._map?.getZoom())) {
      libraryGrid._update.call(this, center);
    }
  }

  /** The part of the world that is filled with tiles: the view, or with coarse ones also its surroundings. */
  _getTiledPixelBounds(center: L.LatLng): L.Bounds {
    const view = libraryGrid._getTiledPixelBounds.call(this, center);
    return this.supply.coarser ? view.pad(1) : view;
  }

  /** The library would lay the page out for each new level, also when no transition is to be prepared. */
  _updateLevels(): GridLevel | undefined {
    const { _map: map, _tileZoom: zoom } = this;
    const { _levels: levels, _container: container } = this as unknown as GridParts;
    const isInTransition = (map as L.Map & { _animatingZoom?: boolean })._animatingZoom;
    if (zoom !== undefined && !levels[zoom] && !isInTransition) {
      const el = L.DomUtil.create('div', 'leaflet-tile-container leaflet-zoom-animated', container);
      const origin = map.project(map.unproject(map.getPixelOrigin()), zoom).round();
      levels[zoom] = { el, origin, zoom };
      libraryGrid._setZoomTransform.call(this, levels[zoom], map.getCenter(), map.getZoom());
      if (this.supply.transparent && Object.keys(levels).length > 1) {
        el.style.visibility = 'hidden';
        clearTimeout(this.hold);
        this.hold = setTimeout(() => this.reveal(), LONGEST_HOLD);
      }
    }
    return libraryGrid._updateLevels.call(this);
  }

  /** The grid calls this when it leaves a level: tiles that nobody has asked for yet would come too late. */
  _abortLoading(): void {
    const parts = this as unknown as GridParts;
    for (const [key, { coords, el }] of Object.entries(parts._tiles)) {
      if (coords.z !== this._tileZoom && !el.hasAttribute('src')) parts._removeTile(key);
    }
  }

  private reveal(): void {
    clearTimeout(this.hold);
    this.hold = undefined;
    for (const { el } of Object.values((this as unknown as GridParts)._levels)) el.style.visibility = '';
    this._pruneTiles();
  }

  _pruneTiles(): void {
    if (this.isKeepingOld || this.hold !== undefined) return;
    libraryGrid._pruneTiles.call(this);
    if (this.supply.transparent) this.showEachPlaceOnce();
  }

  /** An older tile stays until all that take its place have come. Those that are there wait for the others behind it. */
  private showEachPlaceOnce(): void {
    const parts = this as unknown as GridParts;
    const isBehindOlder = ({ x, y, z }: L.Coords): boolean => {
      for (let up = 1; up <= RETAINED_LEVELS; up++) {
        const above = Object.assign(L.point(x >> up, y >> up), { z: z - up });
        if (parts._tiles[parts._tileCoordsToKey(above)]?.active) return true;
      }
      return false;
    };
    for (const { coords, el } of Object.values(parts._tiles)) {
      el.style.visibility = coords.z === this._tileZoom && isBehindOlder(coords) ? 'hidden' : '';
    }
  }

  /** A tile that failed doesn't count as shown, so that the older ones in its place stay. */
  _tileReady(coords: L.Coords, failure: Error | undefined, image: HTMLElement): void {
    const parts = this as unknown as GridParts;
    this.isKeepingOld = failure !== undefined;
    libraryGrid._tileReady.call(this, coords, failure, image);
    this.isKeepingOld = false;
    const tile = parts._tiles[parts._tileCoordsToKey(coords)];
    if (failure && tile) tile.active = false;
    if (this.hold !== undefined && !this.isLoading()) this.reveal();
  }

  private get rank(): TileRank {
    if (this.supply.coarser) return 'ground';
    return this.supply.transparent ? 'names' : 'sharpGround';
  }

  override createTile({ x, y, z: zoom }: L.Coords, done: L.DoneCallback): HTMLElement {
    const image = document.createElement('img');
    image.alt = '';
    // Another session has other addresses.
    const findAddress = () => this.addressOf({ x, y, zoom, quadKey: quadKeyOf(x, y, zoom) });
    const address = findAddress();
    if (address) {
      sendInTurn(this.rank, address, () => {
        // It may have been taken off the map meanwhile.
        if (!image.hasAttribute('src')) this.load(image, address, findAddress, done);
      });
    } else setTimeout(done, 0, undefined, image);
    return image;
  }

  /** A tile is done when it can be painted at once. */
  private load(
    image: HTMLImageElement,
    address: string,
    findAddress: () => string,
    done: L.DoneCallback,
    failures = 0,
  ): void {
    const finish = (failure?: Error) => {
      clearTimeout(timer);
      // It was taken off the map, or given up before.
      if (image.getAttribute('src') !== address) return;
      if (failure) {
        const load = () => this.load(image, findAddress() || address, findAddress, done, failures + 1);
        this.missing.set(image, { load, failures: failures + 1 });
        this.retry.failed();
      } else if (failures > 0) this.retry.succeeded();
      done(failure, image);
    };
    const timer = setTimeout(() => {
      finish(new Error(`No answer from ${address}`));
      image.src = EMPTY_IMAGE;
    }, this.supply.downloadTimeout);
    this.missing.delete(image);
    // Their order among each other is that of sending. What the user asks for goes before them, once he can.
    const isAppReady = document.documentElement.dataset.ready !== undefined;
    image.fetchPriority = isAppReady || this.rank === 'sharpGround' ? 'low' : 'high';
    image.src = address;
    count(image, this.rank);
    image.decode().then(
      () => finish(),
      () => finish(new Error(`No tile at ${address}`)),
    );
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
        transparent: true,
        downloadTimeout: this.options.downloadTimeout ?? silenceLimit('names'),
      },
      { opacity: this.options.opacity ?? 1, zIndex: this.getZIndex() },
    );
    this.grid.addTo(map);
  }

  askAgain(): void {
    this.grid?.askAgain();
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
