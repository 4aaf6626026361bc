/*
 * Puts the tiles of a resource or of a tile service on the map through the map control, and reads
 * and writes such a layer as a `Layer` element. Children come in through `addChild`, from a caller
 * or from `_load`, and settle where `createLayer` gets its tiles. `_addEntity` waits for the
 * connection, joins the map and calls `draw`, which puts a fresh control layer in place of the
 * former one; `_removeEntity` ends the wait or takes the layer off. `_tiles` links these steps, as
 * it holds the control layer now on show.
 */
import { getGuid } from '../../foundation/util/basics.ts';
import { _populateFromJson } from '../../foundation/util/copies.ts';
import { silenceLimit } from '../../platform/line/limits.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type {
  TileLayer as ControlTileLayer,
  TileLayerOptions,
  TileSource,
} from '../../platform/map-control/types.ts';
import { type LayerState, LayerStates } from '../../resources/layer-states.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { ElementIndex } from '../../resources/settings.ts';
import type { QelMap } from '../object/types.ts';
import { ZIndexOffset } from '../object/z-order.ts';
import { DefaultTileSource } from './default-tile-source.ts';
import { getImageRequest, type ImageRequestCallback } from './image-request.ts';
import { readLayerElement, resourceElementsOf, writeLayerElement } from './layer-element.ts';
import { isElement, type LayerParameters, ServerLayer, whenReady } from './server-layer.ts';
import { type AbstractTileSource, QuadKeyTileSource, XyzTileSource } from './tile-sources.ts';

type TileSourceClass = new (element: Element) => AbstractTileSource;

/** A tile layer of the map control, above the control's own layers. */
export function controlTileLayer(
  mercator: TileSource,
  options: Omit<TileLayerOptions, 'mercator'>,
): ControlTileLayer {
  // Spread after `options` below, so that the raised value wins over the plain one. A zIndex of 0
  // gets no offset.
  const zIndex = options.zIndex ? { zIndex: options.zIndex + ZIndexOffset } : {};
  return new (mapControl().TileLayer)({
    downloadTimeout: silenceLimit('names'),
    ...options,
    ...zIndex,
    mercator,
  });
}

/**
 * Tiles of one resource of the data service, or of another tile service. All references are kept, but only the one
 * added last gives tiles, and a tile source goes before it.
 */
export class TileLayer extends ServerLayer {
  static _domToDict = readLayerElement;

  /**
   * `declare` emits no field, so nothing resets these to undefined once `super()` has returned.
   */
  declare _params: LayerParameters | undefined;
  declare antiAlias: boolean | undefined;
  declare showVisibleOnly: boolean | undefined;
  /** The reference that gives the tiles. */
  declare _reference: ResourceReference | null;
  declare _tileSource: AbstractTileSource | null;
  declare _defaultSource: DefaultTileSource | null;
  /**
   * Null while nothing is drawn. `_removeTiles` needs it to find the control layer on the map.
   */
  declare _tiles: ControlTileLayer | null;
  /**
   * Keeps its last value when neither the reference nor the tile source has a zoom range.
   */
  declare _areTilesVisible: boolean;

  constructor(
    tagOrXml?: string | Element | null,
    connectionId?: string | null,
    params?: LayerParameters | null,
    map?: QelMap | null,
  ) {
    super();
    // Only null and undefined count as no tag, so an empty string becomes the id as it is.
    const isTag = tagOrXml != null && !isElement(tagOrXml);
    // An element may bring its own.
    this.id = isTag ? String(tagOrXml) : `${this.getClassName()}_${getGuid()}`;
    this._construct(tagOrXml, connectionId, params, map);
  }

  override _setDefaults(): void {
    super._setDefaults();
    this._reference = null;
    this._tileSource = null;
    this._defaultSource = null;
    this._tiles = null;
    this._areTilesVisible = true;
  }

  override _construct(
    source: unknown,
    connectionId?: string | null,
    params?: LayerParameters | null,
    map?: QelMap | null,
  ): void {
    super._construct(source, connectionId, params, map);
    // Without parameters `antiAlias` stays undefined, not false.
    if (!params) return;
    this._params = params;
    this.antiAlias = params.antiAlias || false;
  }

  getClassName(): string {
    return 'TileLayer';
  }

  override _write(property: string, value: any): void {
    super._write(property, value);
    // A layer on show moves at once, without a redraw. `Number` matters for text: '5' would be
    // joined to the offset, not added.
    if (property === 'zIndex') this._tiles?.setZIndex(Number(value) + ZIndexOffset);
  }

  // References and tile sources.

  /**
   * Adds a resource reference or a tile source: the object itself, a `Resource` element, or a tag with the name of the
   * resource.
   */
  addChild(
    child: string | Element | ResourceReference | AbstractTileSource,
    resourceName?: string | null,
    style?: any,
    params?: object | null,
  ): void {
    const added = this._childOf(child, resourceName, style, params);
    // `getChildById` finds children by id, so each needs one before it is kept.
    if (!added.id) {
      const kind = isTileSource(added) ? 'TileSource' : 'ResourceReference';
      added.attr('id', `${kind}_${getGuid()}`);
    }
    if (isTileSource(added)) {
      this._tileSource = added;
      return;
    }
    this._resourceReferences.push(added);
    this._reference = added;
    added.isTiled = true;
    // From here on the connection is an object or null, never undefined, so `_childOf` no longer
    // takes over that of a later child.
    this.connectionObj = added.connectionObj ?? null;
    this._defaultSource = new DefaultTileSource(added);
  }

  /** The object to be added. */
  _childOf(
    child: string | Element | ResourceReference | AbstractTileSource,
    resourceName?: string | null,
    style?: any,
    params?: object | null,
  ): ResourceReference | AbstractTileSource {
    // An element is read as a reference, never as a tile source; `_load` therefore builds its tile
    // sources itself before adding them.
    if (isElement(child)) {
      return new ResourceReference(child, this.connectionId, { connectionUrl: this.connectionUrl });
    }
    if (!isReferenceOrSource(child)) return this._newReference(child, resourceName, style, params);
    // A layer made without a connection adopts that of a ready-made child. Null does not count as
    // missing here, only undefined does.
    if (this.connectionObj === undefined && child.connectionId) {
      const { connectionId, connectionUrl, connectionObj } = child;
      Object.assign(this, { connectionId, connectionUrl, connectionObj });
    }
    return child;
  }

  override removeChildById(id: string): ResourceReference | null {
    const removed = super.removeChildById(id);
    if (removed && removed === this._reference) this._reference = this._resourceReferences.at(-1) ?? null;
    return removed;
  }

  override getChildById(id: string): ResourceReference | AbstractTileSource | null {
    // References are searched first, so one of them wins over a tile source with the same id.
    return super.getChildById(id) ?? (this._tileSource?.id === id ? this._tileSource : null);
  }

  getResourceReference(): ResourceReference | null {
    return this._reference;
  }

  getTileSource(): AbstractTileSource | null {
    return this._tileSource;
  }

  override getTileSources(): AbstractTileSource[] {
    return this._tileSource ? [this._tileSource] : [];
  }

  override getLayerState(): LayerState {
    // Only a tooltip of exactly true makes the layer hot; without a reference it is cold.
    return this._reference?.attr('tooltip') === true ? LayerStates.HOT : LayerStates.COLD;
  }

  override hasCache(): boolean {
    return this._reference?.attr('toggleTooltip') === true;
  }

  // On the map.

  override _addEntity(map: QelMap, callback?: (event?: any) => void): void {
    this._map = map;
    const finishAdding = this._beginAdding(callback);
    whenReady(this.connectionObj, () =>
      finishAdding(() => {
        // Read again after the wait, so that the layer goes by the connection its reference has
        // now, not by the one it had in `addChild`.
        if (this._reference) this.connectionObj = this._reference.connectionObj ?? null;
        this._joinMap(map);
        this.draw();
      }),
    );
  }

  override _removeEntity(_map?: QelMap): boolean {
    // Both calls stand before the `||`, which would otherwise skip leaving the map whenever a wait
    // was cancelled.
    const wasWaiting = this._cancelAdding();
    const wasOnMap = this._leaveMap();
    this._removeTiles();
    return wasWaiting || wasOnMap;
  }

  _removeTiles(): void {
    if (this._tiles) this._map?.layers.remove(this._tiles);
    this._tiles = null;
  }

  /** Replaces the control's tile layer by one of the present settings. */
  override draw(): void {
    this._notify('onStartValidate');
    whenReady(this.connectionObj, () => {
      // Asked after the wait, because the layer may have left the map meanwhile. `_drawTiles`
      // relies on `_map` being there.
      if (this._isAdded) this._drawTiles();
    });
    this._clean();
  }

  /** The tiles on show stay, also when the line is gone again before others could come. */
  override askAgain(): void {
    // With nothing drawn, or with a control layer that has no `askAgain`, a full refresh is the
    // way left.
    if (this._tiles?.askAgain) this._tiles.askAgain();
    else this.refresh();
  }

  _drawTiles(): void {
    this._removeTiles();
    // For visibility the reference goes before the tile source, the reverse of the order in which
    // `createLayer` picks the tiles. The first one with a zoom range decides.
    const shown = [this._reference, this._tileSource].find((source) => source?.zoomRange);
    // Only an explicit false hides the tiles; undefined counts as visible.
    if (shown) this._areTilesVisible = shown.visibilityPreference !== false && this.visibility !== false;
    this._tiles = this.createLayer(this.zIndex, this._areTilesVisible);
    if (this._tiles) this._map!.layers.insert(this._tiles);
  }

  /** A tile layer of the map control; null when nothing gives tiles. */
  createLayer(zIndex?: number | null, visible?: boolean): ControlTileLayer | null {
    const source = this._tileSource ?? this._defaultSource;
    if (!source) return null;
    const options: Omit<TileLayerOptions, 'mercator'> = {};
    if (zIndex) options.zIndex = zIndex;
    if (visible !== undefined) options.visible = visible;
    if (this._reference?.opacity) options.opacity = this._reference.opacity;
    // A hidden reference overrules the argument: `createLayer(3, true)` still gives an invisible
    // layer, even where the tiles come from the tile source.
    if (this._reference?.visibilityPreference === false) options.visible = false;
    return controlTileLayer(source.draw(this), options);
  }

  /** One image of the references for the map's view. */
  getImageRequest(callback: ImageRequestCallback, overrideParams?: object | null): void {
    // The bare name is the imported function; the method itself is reached only through `this`.
    // Without references the callback is answered at once, with no image.
    if (this._resourceReferences.length > 0) getImageRequest(this, callback, overrideParams);
    else callback();
  }

  // The `Layer` element of the map composition.

  /** The tile sources that an element may name, by the last part of the class name in lower case. */
  _tileSourceClasses(): { [name: string]: TileSourceClass } {
    return { quadkeytilesource: QuadKeyTileSource, xyztilesource: XyzTileSource };
  }

  override _load(root: Element): void {
    _populateFromJson(this, readLayerElement(root));
    // Set after the element has been read, so that a value from there does not last.
    this.showVisibleOnly = false;
    const { resources } = resourceElementsOf(root);
    for (const element of resources) if (element.getAttribute('Name')) this.addChild(element);
    // Elements without a name count here too: one `Resource` of any kind is enough for the tile
    // sources to be passed over.
    if (resources.length > 0) return;
    const holder = new ElementIndex(root).all('TileSources')[0];
    if (!holder) return;
    // A `Map` knows its own entries only. In a plain object the class name "constructor" would
    // find the inherited function.
    const classes = new Map(Object.entries(this._tileSourceClasses()));
    // With several sources the last known one stays, as `addChild` replaces the one before.
    for (const element of new ElementIndex(holder).all('TileSource')) {
      // "Qel.Layer.XyzTileSource" becomes "xyztilesource". A missing class gives an empty name,
      // which finds nothing, and the element is skipped.
      const className = element.getAttribute('Class')?.split('.').at(-1)?.toLowerCase();
      const SourceClass = classes.get(className ?? '');
      if (SourceClass) this.addChild(new SourceClass(element));
    }
  }

  _className(): string {
    return `Qel.Core.Layers.MapLayers.${this.getClassName()}`;
  }

  override toXml(): string {
    const references = this._resourceReferences.map((reference) => reference.toXml(this._map)).join('');
    // Matches `_load`, which reads no tile sources where there are resources.
    const sources = this._resourceReferences.length > 0 ? '' : (this._tileSource?.toXml() ?? '');
    // Empty text stays empty, so no holder element is written without content.
    return writeLayerElement(
      this,
      this._className(),
      (references && `<LayerResources>${references}</LayerResources>`) +
        (sources && `<TileSources>${sources}</TileSources>`),
    );
  }
}

function isReferenceOrSource(child: any): child is ResourceReference | AbstractTileSource {
  // Told by their methods, not by class. Null and plain tags have neither, so `_childOf` makes a
  // new reference of them.
  return typeof child?.isVisible === 'function' || typeof child?.getType === 'function';
}

export function isTileSource(child: ResourceReference | AbstractTileSource): child is AbstractTileSource {
  // Tile sources have `isVisible` as well, so `getType` is what tells the two apart.
  return typeof (child as AbstractTileSource).getType === 'function';
}
