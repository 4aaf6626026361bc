import type { DrawingSurface } from '../../../drawing/surface/drawing-surface.ts';
import type { ServerJSON, ServerRow } from '../../../foundation/connection/types.ts';
import { resolveName } from '../../../foundation/names/names.ts';
import { error } from '../../../foundation/util/log.ts';
import { judgeRow } from '../../../offline/filter/judge.ts';
import type {
  TileLayer as ControlTileLayer,
  HandlerId,
  Location,
} from '../../../platform/map-control/types.ts';
import { buildJsonResponse, evaluateCalculatedFields } from '../../../records/answers/answer-rows.ts';
import { DEFAULT_KEYFIELD } from '../../../records/key-fields.ts';
import { LayerStates } from '../../../resources/layer-states.ts';
import type { ResourceReference } from '../../../resources/resource-reference.ts';
import { addCallback, removeCallback } from '../../facade/callbacks.ts';
import type { QelMap } from '../../object/types.ts';
import { type HitCallback, type HitQuestion, locationOf } from '../../selection/hits.ts';
import { controlTileLayer, isTileSource, TileLayer } from '../tile-layer.ts';
import type { AbstractTileSource } from '../tile-sources.ts';
import { cellsOfFeature, fillCells } from './grid-highlight.ts';
import {
  DefaultTileJsonSource,
  gridLevels,
  gridScale,
  TileJsonSource,
  tileOrigin,
} from './tile-json-source.ts';
import { firstCellAt, type GridCell, type GridTile } from './utf-grid.ts';

/**
 * Image tiles of a resource, and beside them grids that say what lies on them. With the grids on the device, hit tests
 * and identify are answered without a request, and the feature under the pointer can be shown.
 */
export class TileJsonLayer extends TileLayer {
  /** The record whose highlight is shown. */
  declare record: any;
  declare _gridSource: DefaultTileJsonSource | null;
  declare _gridTiles: ControlTileLayer | null;
  /** Where the highlighted feature was touched. */
  declare _highlighted: Location | null;
  declare _surface: DrawingSurface | null;
  declare _surfaceHandlers: HandlerId[];

  override _setDefaults(): void {
    super._setDefaults();
    this.record = false;
    this._gridSource = null;
    this._gridTiles = null;
    this._highlighted = null;
    this._surface = null;
    this._surfaceHandlers = [];
  }

  override getClassName(): string {
    return 'TileJsonLayer';
  }

  override hasCache(): boolean {
    return true;
  }

  getQelTileJsonSource(): DefaultTileJsonSource | null {
    return this._gridSource;
  }

  /** Whoever asks the reference what lies at a place gets the answer from the grids. */
  override _childOf(...args: Parameters<TileLayer['_childOf']>): ResourceReference | AbstractTileSource {
    const child = super._childOf(...args);
    child.addCallback('onPropertyChange', ({ property, val }) => {
      if (property.toLowerCase() === 'tooltip') this._tellState(child, Boolean(val));
    });
    if (isTileSource(child)) return child;
    const layer = this;
    child.search = function (this: unknown, question, callback) {
      layer._search(this, question, callback);
    };
    child.isLoadedAt = (question) => this.isLoadedAt(question);
    child.locate = (position, map, fields, callback) =>
      this.locate(position, map, fields, callback as (answer: any) => void);
    return child;
  }

  _tellState(child: ResourceReference | AbstractTileSource, isHot: boolean): void {
    const [val, oldVal] = isHot ? [LayerStates.HOT, LayerStates.COLD] : [LayerStates.COLD, LayerStates.HOT];
    const change = { property: 'layerState', oldVal, val, sender: this, resourceReference: child };
    this._observers.notify('onPropertyChange', change);
  }

  // On the map.

  override _addEntity(map: QelMap, callback?: (event?: any) => void): void {
    this._gridSource?.dispose();
    this._gridSource = this._reference && new DefaultTileJsonSource(this._reference, map);
    super._addEntity(map, callback);
  }

  override _removeTiles(): void {
    super._removeTiles();
    if (this._gridTiles) this._map?.layers.remove(this._gridTiles);
    this._gridTiles = null;
  }

  override _removeEntity(map?: QelMap): boolean {
    this._dropSurface();
    this._gridSource?.dispose();
    return super._removeEntity(map);
  }

  override askAgain(): void {
    super.askAgain();
    this._gridSource?.askAgain();
  }

  override _drawTiles(): void {
    super._drawTiles();
    if (!this._gridSource) return;
    const visible = this._areTilesVisible;
    this._gridSource.visibilityPreference = visible;
    this._gridTiles = controlTileLayer(this._gridSource.draw(), { visible });
    this._map!.layers.insert(this._gridTiles);
  }

  // What lies at a place.

  /** Hit test at the pointer. */
  search<Question extends HitQuestion>(question: Question, callback: HitCallback<Question>): void {
    this._search(this, question, callback);
  }

  _search<Question extends HitQuestion>(
    asked: unknown,
    question: Question,
    callback: HitCallback<Question>,
  ): void {
    const location = locationOf(question);
    const record = location && this._rowAt(question.map, location);
    if (!record) {
      callback(question, []);
      return;
    }
    record._qel_visible = true;
    callback(question, [{ record, sfi: asked, resourceReference: this._reference! }]);
  }

  /** Whether there is a grid for the place, and it says enough for the layer's filter. */
  isLoadedAt(question: HitQuestion): boolean {
    const location = locationOf(question);
    const cell = location && this._cellAt(question.map, location);
    return cell != null && this._isDrawn(cell) !== undefined;
  }

  /** The grids hold all records, and the tiles only those that the filter lets through. Undefined when the service must tell. */
  _isDrawn({ entry }: GridCell): boolean | undefined {
    return entry ? judgeRow(entry, this._reference?._drawnFilter()) : false;
  }

  /** What an identify request would answer, for the place in degrees. */
  locate(
    { lat, lon }: { lat: number; lon: number },
    map: QelMap,
    _fields: unknown,
    callback: (answer: ServerJSON, reference: ResourceReference | null) => void,
  ): void {
    const row = this._rowAt(map, { latitude: Number(lat), longitude: Number(lon) });
    const name = this._reference?.getDataResourceName() ?? '';
    callback(buildJsonResponse(name, row ? { ...row } : null), this._reference);
  }

  /** The row at a place, with its calculated tooltip fields, while the layer is shown. */
  _rowAt(map: QelMap, location: Location): ServerRow | undefined {
    const reference = this._reference;
    if (!reference?.isVisible(map)) return undefined;
    const cell = this._cellAt(map, location);
    if (!cell?.entry || !this._isDrawn(cell)) return undefined;
    const { entry } = cell;
    const calculated = reference.tooltipCalcFields ?? reference.defaultTooltipCalcFields;
    return calculated ? evaluateCalculatedFields(entry, calculated as any, this._keyFields()) : entry;
  }

  _cellAt(map: QelMap, location: Location): GridCell | undefined {
    return this._gridSource ? firstCellAt(this._gridSource.getCache(), location, gridLevels(map)) : undefined;
  }

  _keyFields(): string[] {
    return this._reference?.getResource()?.keyFields ?? [DEFAULT_KEYFIELD];
  }

  // Highlight.

  /** Shows the feature under the pointer, and gives its row. Nothing happens while another one is shown. */
  override highlight(params: HitQuestion & { record?: any }): ServerRow | undefined {
    if (this.record) return undefined;
    const { map, record } = params;
    const location = locationOf(params);
    const cell = location && this._cellAt(map, location);
    if (!cell?.entry) return undefined;
    if (!this._paint(map, cell)) return undefined;
    this._highlighted = location;
    this.record = record ?? cell.entry;
    return cell.entry;
  }

  override clearHighlight(): void {
    this._surface?.clear();
    this.record = false;
  }

  _paint(map: QelMap, cell: GridCell): boolean {
    this._surface ??= this._newSurface(map);
    if (!this._surface) return false;
    this._surface.resize(map.getWidth(), map.getHeight());
    const cells = cellsOfFeature(this._gridSource!.getCache(), cell, this._sameFeature(cell));
    fillCells(this._surface.context, cells, tileOrigin(map, cell), gridScale(map, cell));
    return true;
  }

  /** The surface doesn't follow the map, so the highlight is painted again where its feature has come to lie. */
  _newSurface(map: QelMap): DrawingSurface | null {
    const getDrawingSurface = resolveName('Qel.Map.getDrawingSurface');
    if (!getDrawingSurface) {
      error('TileJsonLayer.highlight: Qel.Map.getDrawingSurface is missing');
      return null;
    }
    const paintAgain = () => {
      const cell = this.record && this._highlighted ? this._cellAt(map, this._highlighted) : undefined;
      if (cell?.entry) this._paint(map, cell);
    };
    this._surfaceHandlers = [
      addCallback(map, 'viewchangestart', () => this._surface?.clear()),
      addCallback(map, 'viewchangeend', paintAgain),
    ];
    this._gridSource!.whenLoaded = paintAgain;
    return getDrawingSurface(map, 500);
  }

  _dropSurface(): void {
    for (const handler of this._surfaceHandlers.splice(0)) removeCallback(handler);
    this._surface?.dispose();
    this._surface = null;
    this.record = false;
  }

  /** Keys of rows that agree in all key fields. Rows that don't carry them are told apart by the key itself. */
  _sameFeature({ key: foundKey, entry }: GridCell): (tile: GridTile) => (key: string) => boolean {
    const keyFields = this._keyFields();
    const hasKeyFields = keyFields.every((field) => entry![field] !== undefined);
    return ({ data }) =>
      (key) =>
        hasKeyFields
          ? Object.hasOwn(data, key) && keyFields.every((field) => data[key][field] === entry![field])
          : key === foundKey;
  }

  // The `Layer` element of the map composition.

  override _tileSourceClasses() {
    return { ...super._tileSourceClasses(), tilejsonsource: TileJsonSource };
  }

  override _className(): string {
    return 'Qel.Layer.TileJsonLayer';
  }
}
