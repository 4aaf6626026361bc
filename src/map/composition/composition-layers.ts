import { QelEvent } from '../../foundation/events/event.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { getNodeXml } from '../../foundation/util/xml.ts';
import { IMapLayer } from '../object/map-layer.ts';
import type { QelMap } from '../object/types.ts';
import { subclassNamed } from './configured-class.ts';

/** A layer whose connection isn't there yet. It has read little or nothing, so its element stands for it. */
export interface WaitingLayer {
  layer: IMapLayer;
  layerNode: Element;
  /** The layer right under it, by which it keeps its place when it is saved. */
  below: IMapLayer | null;
}

/**
 * Puts the composition's layers on the map, and calls back when all that can be there are. The others go into the
 * list, until their connections are announced.
 */
export function loadLayers(
  map: QelMap,
  composition: XMLDocument,
  waiting: WaitingLayer[],
  done: () => void,
): void {
  let outstanding = 1;
  const settle = () => {
    outstanding--;
    if (outstanding === 0) done();
  };
  let below: IMapLayer | null = null;
  for (const layerNode of [...composition.getElementsByTagName('Layer')]) {
    const layer = layerFrom(layerNode);
    if (!layer) continue;
    if (lacksConnection(layer)) {
      waiting.push({ layer, layerNode, below });
      continue;
    }
    outstanding++;
    map.addEntity(layer, settle);
    if (!layer._staticZIndex) below = layer;
  }
  if (waiting.length > 0) awaitConnections(map, waiting);
  settle();
}

/** The layer that an element describes; null when its class isn't known or it would have nothing to show. */
function layerFrom(element: Element): IMapLayer | null {
  const className = element.getAttribute('Class');
  const LayerClass = subclassNamed(className, IMapLayer);
  if (!LayerClass) return null;
  try {
    const layer = new LayerClass(element);
    layer.id ||= element.getAttribute('Tag') || `Layer_${className!.split('.').pop()}${getGuid()}`;
    return firstReference(layer) || firstTileSource(layer) ? layer : null;
  } catch (failure) {
    error(failure);
    return null;
  }
}

function firstReference(layer: IMapLayer): any {
  return layer.getResourceReferences()[0];
}

function firstTileSource(layer: IMapLayer): any {
  return layer.getTileSources?.()[0];
}

/** Tiles from outside need no connection, unless the layer names one. */
function lacksConnection(layer: IMapLayer): boolean {
  const reference = firstReference(layer);
  if (!reference) return Boolean(layer.connectionId) && !layer.connectionObj;
  return !layer.connectionObj || !reference.getResource()?.connectionObj;
}

function waitsFor(layer: IMapLayer, connectionId: string): boolean {
  const reference = firstReference(layer);
  return [layer.connectionId, reference?.connectionId, reference?.dataConnectionId].includes(connectionId);
}

/** Adds each waiting layer when the last of its connections has been announced. */
function awaitConnections(map: QelMap, waiting: WaitingLayer[]): void {
  Connections.connectionAdded ??= new QelEvent<string>();
  const { connectionAdded } = Connections;
  const listener = connectionAdded.addCallback((connectionId: string) => {
    for (const entry of waiting.filter(({ layer }) => waitsFor(layer, connectionId))) {
      const layer = layerFrom(entry.layerNode);
      if (!layer) continue;
      openResources(layer, connectionId);
      entry.layer = layer;
      if (lacksConnection(layer)) continue;
      waiting.splice(waiting.indexOf(entry), 1);
      map.addEntity(layer);
    }
    if (waiting.length === 0) connectionAdded.removeCallback(listener);
  });
}

function openResources(layer: IMapLayer, connectionId: string): void {
  for (const reference of layer.getResourceReferences()) {
    const name = reference.resourceName;
    if (!reference.getResource(name, connectionId)) reference._setResource(name, connectionId);
  }
}

/** A layer to be written, with its place in the drawing order. */
interface PlacedLayer {
  xml: () => string;
  zIndex: number | undefined;
  isFixed: boolean | undefined;
}

function placedLayers(map: QelMap, waiting: WaitingLayer[]): PlacedLayer[] {
  const shown = map.qelLayers
    .filter(({ isSerialized }) => isSerialized)
    .map((layer) => ({
      xml: () => layer.toXml(),
      zIndex: layer.zIndex,
      isFixed: layer._staticZIndex,
    }));
  const others = waiting
    .filter(({ layer }) => layer.isSerialized)
    .map(({ layer, layerNode, below }) => ({
      xml: () => getNodeXml(layerNode),
      zIndex: below?.zIndex ?? 0,
      isFixed: layer.zIndex != null,
    }));
  return [...shown, ...others];
}

/** The elements of all layers that belong to the composition, the lowest first and those with a fixed place last. */
export function layersXml(map: QelMap, waiting: WaitingLayer[]): string {
  const ordered: PlacedLayer[] = [];
  for (const layer of placedLayers(map, waiting)) {
    const next = layer.isFixed ? -1 : ordered.findIndex(({ zIndex }) => zIndex! > layer.zIndex!);
    ordered.splice(next < 0 ? ordered.length : next, 0, layer);
  }
  return ordered.map(({ xml }) => xml()).join('');
}
