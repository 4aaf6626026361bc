import type { Memento, ViewMemento } from '../../foundation/undo/mementos.ts';
import type { ControlMap, ControlMapEvents } from '../../platform/map-control/types.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { MissingLayer } from '../composition/composition-layers.ts';
import type { EventManager } from '../pointer/event-manager.ts';
import type { IMapLayer } from './map-layer.ts';

/** A layer's references to what it draws. */
export type LayerReference = ResourceReference;

/**
 * What can be put on a map: a map layer, or a drawn shape. It adds itself to the map's list and calls back when it is
 * done; a shape never calls back.
 */
export interface MapEntity {
  id?: string;
  /** It came with its own z-index, which then never moves. */
  _staticZIndex?: boolean;
  attr?(name: string, value?: any): any;
  _addEntity(map: QelMap, callback?: (event?: any) => void): void;
  _removeEntity(map: QelMap): any;
}

/** A layer's drawing, whose element stands in the one element that all image and canvas layers share. */
export interface LayerOverlay {
  onLoad(): void;
}

export interface KeyMatch {
  layer: IMapLayer;
  resourceReference: LayerReference;
}

/** What a map tells of itself. */
export interface QelMapEvents extends ControlMapEvents {
  layeradded(event: { layer: IMapLayer }): void;
  layerremoved(event: { layer: IMapLayer }): void;
  /** The map has had its size for a moment. */
  resizeend(event?: unknown): void;
}

/** The control's map with what the system adds. Members are called through the map, since callers replace them. */
export interface QelMap extends ControlMap {
  /** In order of addition. */
  qelLayers: IMapLayer[];
  qelShapes: MapEntity[];
  /** Events that are joined like the control's own. */
  layeradded?: object;
  layerremoved?: object;
  resizeend?: object;
  /** True while the control switches its map type. */
  _mapTypeChanging: boolean;

  /**
   * Appends an element to the one that all image and canvas layers share, or to the one above the base map's labels, for what the user
   * has placed on the map.
   */
  putInCollection(element: HTMLElement, isAboveLabels?: boolean): void;
  addEntity(entity: MapEntity | object, callback?: ((event?: any) => void) | null): void;
  insertEntity(entity: MapEntity, zIndex: number): void;
  removeEntity(entity: MapEntity | string | null | undefined): boolean;
  getQelLayerById(id: string): IMapLayer | null;
  getQelLayerFromResRefOrRes(referenceOrResource: unknown): IMapLayer | null;
  getQelShapeById(id: string): MapEntity | null;
  /** The first reference whose property has that value; all of them with the last flag; null without a match. */
  getByKey(
    property: string,
    value: unknown,
    excludedProperty?: string | null,
    excludedValue?: unknown,
    all?: false,
  ): KeyMatch | null;
  getByKey(
    property: string,
    value: unknown,
    excludedProperty: string | null | undefined,
    excludedValue: unknown,
    all: true,
  ): KeyMatch[] | null;
  /** Draws every layer anew. */
  refresh(): void;
  /** Has every layer ask once more for what it could not have, after network or session have come back. */
  askAgain(): void;

  restoreState(memento: ViewMemento): ViewMemento;
  persistStateChange(memento: Memento): void;
  getClassName(): string;

  /** The pointer events, once `initEventManager` has run. */
  EM?: EventManager;
  /** The last `onmousedown` event. */
  lastMouseDown?: any;

  /** Members of the map composition, once that is set up. */
  getAppSetting?(path: string): any;
  mapCompositionLoading?: boolean | null;
  appSettings?: Element | null;
  layersNotLoaded?: MissingLayer[];
}
