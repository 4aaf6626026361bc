import type { IConnection, IRemoteConnection } from '../../foundation/connection/types.ts';
import type { Named } from '../../foundation/names/known-names.ts';
import type { CustomOverlay } from '../../platform/map-control/types.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { type LayerState, LayerStates, VisibilityStates } from '../../resources/layer-states.ts';
import type { TileJsonLayer } from '../layers/utf-grid/tile-json-layer.ts';
import type { WmsLayer } from '../layers/wms-layer.ts';
import type { HitQuestion } from '../selection/hits.ts';
import { onSetHtmlElement } from './overlay-element.ts';
import type { LayerOverlay, LayerReference, QelMap } from './types.ts';

/** The name of a setting that some class of layers has. The zoom range is that of the layer's references. */
export type LayerSetting<Name extends string> = Name &
  Named<Record<keyof WmsLayer | keyof TileJsonLayer | 'zoomRange', unknown>, Name>;

/**
 * Base of every map layer. Configuration constructs layers by name, and their constructors read it through members that
 * subclasses override: fields are declared without values, and `_setDefaults`, which the base calls first, sets them.
 */
export class IMapLayer {
  /** The class of the overlays that hold the elements of all image and canvas layers; made on first use. */
  static CustomOverlay: (new (elementId?: string) => CustomOverlay) | undefined;

  /** A fully transparent image of one pixel, in place of a tile that isn't wanted. */
  static readonly defaultImage =
    'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR42mNgAAIAAAUAAen63NgAAAAASUVORK5CYII=';

  declare id: string;
  /** Higher is drawn above. The map gives one to a layer that has none. */
  declare zIndex: number | undefined;
  /** The layer came with its own z-index, which then never moves. */
  declare _staticZIndex: boolean | undefined;
  declare visibility: boolean;
  declare showInLegend: boolean;
  declare resourceName: string | undefined;
  /** Written into saved map compositions. */
  declare isSerialized: boolean | undefined;
  /** Stays on the map when another composition is loaded. */
  declare isPersistent: boolean | undefined;
  /** The entry of the legend under which the layer stands. */
  declare groupName: string | undefined;
  declare connectionId: string | undefined;
  /** Undefined until the constructor has read everything; null without a connection. */
  declare connectionObj: IConnection | null | undefined;
  /** One living list, changed in place: others hold it too. */
  declare _resourceReferences: LayerReference[];
  /** None until the layer is added to a map. */
  declare _map: QelMap | null;
  /** False while a layer that the device draws isn't done with a view; others don't have it. */
  declare displayCompleted: boolean | undefined;

  constructor(..._args: any[]) {
    this._setDefaults();
  }

  /** Subclasses add their own defaults after calling the base's. */
  _setDefaults(): void {
    this._resourceReferences = [];
    this._map = null;
    this.visibility = true;
    this.showInLegend = true;
  }

  draw(): void {}

  refresh(_isInternal?: boolean): void {
    this.draw();
  }

  /** Reads a property; a value other than null writes it. */
  attr<Name extends string>(property: LayerSetting<Name>, value?: any): any;
  attr(property: string, value?: any): any {
    if (value == null) return this._read(property);
    this._write(property, value);
    return null;
  }

  _read(property: string): any {
    return (this as { [name: string]: any })[property];
  }

  /** What `attr` does with a new value; subclasses carry it over to what is drawn. */
  _write(property: string, value: any): void {
    (this as { [name: string]: any })[property] = value;
  }

  /** The layer's element of a map composition; empty for one that has none. */
  toXml(): string {
    return '';
  }

  /** Tiles from elsewhere than the layer's connection. */
  getTileSources?(): any[];

  /** Marks a record that lies under a finger, until the mark is cleared. */
  highlight?(params: HitQuestion & { record?: any }): unknown;
  clearHighlight?(): void;

  /** Asks once more for what could not be had. What is on show stays until something takes its place. */
  askAgain(): void {
    this.draw();
  }

  hasCache(): boolean {
    return false;
  }

  /** With the flag only those that could be visible at the map's scale and place, switched on or not. */
  getResourceReferences(visibleOnly?: boolean): LayerReference[] {
    if (!visibleOnly) return this._resourceReferences;
    return this._resourceReferences.filter(
      (reference) => reference.getVisibilityState(this._map) <= VisibilityStates.PREFERRED_INVISIBLE,
    );
  }

  getResourceName(): string | undefined {
    return this.resourceName;
  }

  getLayerState(): LayerState {
    return LayerStates.COLD;
  }

  _isDirty(): boolean {
    return this._resourceReferences.some((reference) => reference._isDirty === true);
  }

  _clean(): void {
    for (const reference of this._resourceReferences) reference._isDirty = false;
  }

  /** Whether street names don't cover it: all that it shows lies in the user's own folder, so he has placed it himself. */
  isAboveLabels(): boolean {
    const { account, login } = (this.connectionObj ?? {}) as Partial<IRemoteConnection>;
    const starts = ['/', '.'].map((mark) => `${account}.${login}${mark}`.toLowerCase());
    const isOwn = (name: unknown) => starts.some((start) => String(name).toLowerCase().startsWith(start));
    const references = this._resourceReferences;
    return references.length > 0 && references.every((reference) => isOwn(reference.getResourceName()));
  }

  /** Has the overlay's load step run as soon as the shared element stands in the page. */
  onSetHtmlElement(map: QelMap, overlay: LayerOverlay): void {
    onSetHtmlElement(map, overlay);
  }

  /**
   * A layer class keeps the map, finishes what it must have first, appends itself to the map's `qelLayers`, draws and
   * calls back. When it is removed while it still waits, it must not appear later.
   */
  _addEntity(_map: QelMap, _callback?: (event?: any) => void): void {
    showAlert('Qel.Layer.IMapLayer._addEntity must be overridden by a derived class!');
  }

  /** A layer class takes itself off the map and out of `qelLayers`, and answers true when it was there. */
  _removeEntity(_map: QelMap): boolean | undefined {
    showAlert('Qel.Layer.IMapLayer._removeEntity must be overridden by a derived class!');
    return undefined;
  }
}
