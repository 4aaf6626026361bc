import { QelEvent } from '../../foundation/events/event.ts';
import { tellCompositionSlip } from '../../foundation/registries/composition-slip.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error } from '../../foundation/util/log.ts';
import { getChildNodeByName, getNodeValue, getNodeXml } from '../../foundation/util/xml.ts';
import { Resource } from '../../resources/resource.ts';
import { IMapLayer } from '../object/map-layer.ts';
import type { QelMap } from '../object/types.ts';
import { subclassNamed } from './configured-class.ts';

/** A layer of the composition that isn't on the map. Its element stands for it, and is saved as it was. */
export interface MissingLayer {
  /** Waits for its connection, and has read little or nothing. Null when no layer can be made of the element. */
  layer: IMapLayer | null;
  layerNode: Element;
  /** The layers under it from the lowest up, by which it keeps its place when it is saved. */
  below: IMapLayer[];
}

/**
 * Puts the composition's layers on the map, and calls back when all that can be there are. The others go into the
 * list; those that lack no more than their connection leave it when that is announced.
 */
export function loadLayers(
  map: QelMap,
  composition: XMLDocument,
  missing: MissingLayer[],
  done: () => void,
): void {
  const layerNodes = [...composition.getElementsByTagName('Layer')];
  const settle = countDown(layerNodes.length + 1, done);
  const below = inDrawingOrder(map.qelLayers);
  for (const layerNode of layerNodes) {
    const layer = layerFrom(layerNode);
    if (!layer || lacksConnection(layer)) {
      if (layer || isOnItsOwn(layerNode)) {
        missing.push({ layer, layerNode, below: below.slice() });
        tellWhyMissing(layer, layerNode);
      }
      settle();
      continue;
    }
    map.addEntity(layer, settle);
    if (!layer._staticZIndex) below.push(layer);
  }
  if (missing.some(isWaiting)) awaitConnections(map, missing);
  settle();
}

/** Asks what the layers in view are like, so that it is known when they come onto the map. */
export function describeLayersAhead(composition: XMLDocument): void {
  for (const element of composition.getElementsByTagName('Resource')) {
    const [preference] = element.getElementsByTagName('VisibilityPreference');
    if (preference?.textContent === 'false') continue;
    const name = element.getAttribute('Name');
    const connectionId = element.closest('Layer')?.getAttribute('Source');
    if (name && connectionId) Resource.getResource(name, connectionId)?.loadResourceMetadata();
  }
}

/** The layers that can change places, from the lowest up. */
function inDrawingOrder(layers: IMapLayer[]): IMapLayer[] {
  return layers
    .filter(({ _staticZIndex }) => !_staticZIndex)
    .sort((one, other) => (one.zIndex ?? 0) - (other.zIndex ?? 0));
}

const isWaiting = ({ layer }: MissingLayer) => layer !== null;

/** What stands inside the settings or another layer is saved with them. */
function isOnItsOwn(layerNode: Element): boolean {
  return !layerNode.parentElement?.closest('AppSettings, Layer');
}

/** Somebody will miss it on the map. */
function tellWhyMissing(layer: IMapLayer | null, layerNode: Element): void {
  const className = layerNode.getAttribute('Class');
  const connectionId = layerNode.getAttribute('Source') ?? '';
  const name = layer?.id ?? getNodeValue(getChildNodeByName(layerNode, 'Tag'));
  const tell = (wrong: string) => tellCompositionSlip(wrong, `The layer "${name}" is not on the map.`);
  if (!subclassNamed(className, IMapLayer)) tell(`There is no layer class "${className}".`);
  else if (!layer) tell(`A layer needs a resource, or a source of tiles.`);
  else if (!Connections[connectionId]) tell(`There is no connection "${connectionId}".`);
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

/**
 * Whether the connection isn't there, or has no session yet; some never get one. Tiles from outside need no connection,
 * unless the layer names one.
 */
function lacksConnection(layer: IMapLayer): boolean {
  const reference = firstReference(layer);
  if (!layer.connectionObj) return Boolean(reference || layer.connectionId);
  if (layer.connectionObj.isReady?.() === false) return true;
  return Boolean(reference) && !reference.getResource()?.connectionObj;
}

function waitsFor(layer: IMapLayer, connectionId: string): boolean {
  const reference = firstReference(layer);
  return [layer.connectionId, reference?.connectionId, reference?.dataConnectionId].includes(connectionId);
}

/** Adds each waiting layer when the last of its connections has been announced. */
function awaitConnections(map: QelMap, missing: MissingLayer[]): void {
  Connections.connectionAdded ??= new QelEvent<string>();
  const { connectionAdded } = Connections;
  const listener = connectionAdded.addCallback((connectionId: string) => {
    for (const entry of missing.filter(({ layer }) => layer && waitsFor(layer, connectionId))) {
      const layer = layerFrom(entry.layerNode);
      if (!layer) continue;
      entry.layer = layer;
      if (lacksConnection(layer)) continue;
      leaveMissing(missing, entry, layer);
      map.addEntity(layer, () => putInPlace(map, layer, entry.below));
    }
    if (!missing.some(isWaiting)) connectionAdded.removeCallback(listener);
  });
}

/** From now on, the layer lies below those that follow it in the composition and are missing still. */
function leaveMissing(missing: MissingLayer[], entry: MissingLayer, layer: IMapLayer): void {
  const index = missing.indexOf(entry);
  missing.splice(index, 1);
  if (layer.zIndex != null) return;
  for (const { below } of missing.slice(index)) below.splice(entry.below.length, 0, layer);
}

function highestOnMap(map: QelMap, layers: IMapLayer[]): number {
  return layers.findLast((layer) => map.qelLayers.includes(layer))?.zIndex ?? 0;
}

/** Moves a layer that has come late from the top to where the composition has it. */
function putInPlace(map: QelMap, layer: IMapLayer, below: IMapLayer[]): void {
  if (layer._staticZIndex) return;
  const place = highestOnMap(map, below) + 1;
  for (const other of map.qelLayers) {
    const { zIndex, _staticZIndex: isFixed } = other;
    if (other !== layer && !isFixed && zIndex! >= place) other.attr('zIndex', zIndex! + 1);
  }
  layer.attr('zIndex', place);
}

/** A layer to be written, with its place in the drawing order. */
interface PlacedLayer {
  xml: () => string;
  zIndex: number | undefined;
  isFixed: boolean | undefined;
}

function placedLayers(map: QelMap, missing: MissingLayer[]): PlacedLayer[] {
  const shown = map.qelLayers
    .filter(({ isSerialized }) => isSerialized)
    .map((layer) => ({
      xml: () => layer.toXml(),
      zIndex: layer.zIndex,
      isFixed: layer._staticZIndex,
    }));
  const others = missing
    .filter(({ layer }) => !layer || layer.isSerialized)
    .map(({ layerNode, below }) => ({
      xml: () => getNodeXml(layerNode),
      zIndex: highestOnMap(map, below),
      isFixed: false,
    }));
  return [...shown, ...others];
}

/** The elements of all layers that belong to the composition, the lowest first and those with a fixed place last. */
export function layersXml(map: QelMap, missing: MissingLayer[]): string {
  const ordered: PlacedLayer[] = [];
  for (const layer of placedLayers(map, missing)) {
    const next = layer.isFixed ? -1 : ordered.findIndex(({ zIndex }) => zIndex! > layer.zIndex!);
    ordered.splice(next < 0 ? ordered.length : next, 0, layer);
  }
  return ordered.map(({ xml }) => xml()).join('');
}
