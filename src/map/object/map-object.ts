/*
 * Extends the control's map in place: init hangs the system's lists, events and functions on it.
 * An entity adds and removes itself through its own two methods; runAdd follows an add until the
 * entity calls back, and the functions around it keep the z-order and announce the events. The
 * z-index counter and the table of pending adds are shared by all maps on the page, so pending
 * layers are picked out by map. The control must be loaded before init runs, or the map stays as
 * it came.
 */
import { ViewMemento } from '../../foundation/undo/mementos.ts';
import { isMapControlLoaded, mapControl } from '../../platform/map-control/map-control.ts';
import type { ControlLayer, ControlMap, Entity } from '../../platform/map-control/types.ts';
import { shapeById } from './listed-shapes.ts';
import { IMapLayer } from './map-layer.ts';
import { putInCollection } from './overlay-element.ts';
import type { KeyMatch, LayerReference, MapEntity, QelMap, QelMapEvents } from './types.ts';
import { zOrder } from './z-order.ts';

const READY_CHECK = 100;
const RESIZE_SETTLED = 300;

/** Turns the control's map into the system's: with layers in z-order, drawn shapes, and a view that can be undone. */
export function init(controlMap: ControlMap): void {
  if (!isMapControlLoaded()) return;
  const map = controlMap as QelMap;
  map.qelLayers = [];
  map.qelShapes = [];
  map._mapTypeChanging = false;
  addEvents(map);
  guardInsertion(map);
  map.putInCollection = putInCollection;
  map.addEntity = (entity, callback) => addEntity(map, entity, callback);
  map.insertEntity = (entity, zIndex) => insertEntity(map, entity, zIndex);
  map.removeEntity = (entity) => removeEntity(map, entity);
  map.getQelLayerById = (id) => map.qelLayers.find((layer) => layer.id === id) ?? null;
  map.getQelShapeById = (id) => shapeById(map, id);
  map.getQelLayerFromResRefOrRes = (wanted) => {
    // Without this, asking with an empty value could match a reference whose getResource() is
    // empty as well.
    if (!wanted) return null;
    const isWanted = (reference: LayerReference) =>
      reference === wanted || reference.getResource() === wanted;
    return map.qelLayers.find((layer) => layer.getResourceReferences().some(isWanted)) ?? null;
  };
  map.getByKey = ((...args: Parameters<typeof getByKey> extends [any, ...infer Rest] ? Rest : never) =>
    getByKey(map, ...args)) as QelMap['getByKey'];
  map.refresh = () => {
    for (const layer of [...map.qelLayers]) layer.refresh();
  };
  map.askAgain = () => {
    for (const layer of [...map.qelLayers]) {
      layer.askAgain();
      for (const reference of layer.getResourceReferences()) reference.getResource()?.loadResourceMetadata();
    }
  };
  map.getClassName = () => 'map';
  map.persistStateChange = () => {};
  map.restoreState = (memento) => restoreView(map, memento);
}

function announce(map: QelMap, eventName: keyof QelMapEvents, event: object): void {
  mapControl().Events.invoke(map, eventName, event);
}

/** The control's events are members of its map; further ones are made of the same kind. */
function addEvents(map: QelMap): void {
  const { Events } = mapControl();
  // The control's event class is reached through an event that the map already has; on a map
  // without viewchange the three members stay unset.
  const ControlEvent = map.viewchange?.constructor as (new () => object) | undefined;
  if (ControlEvent) {
    map.layeradded = new ControlEvent();
    map.layerremoved = new ControlEvent();
    map.resizeend = new ControlEvent();
  }
  const listen = (name: keyof QelMapEvents, handler: () => void) => Events.addHandler(map, name, handler);
  listen('maptypechanged', () => {
    map._mapTypeChanging = false;
  });
  // Holds first the short and then the long timer, so a further resize cancels whichever is
  // running.
  let settling: ReturnType<typeof setTimeout> | undefined;
  listen('mapresize', () => {
    clearTimeout(settling);
    settling = setTimeout(() => {
      const { clientWidth, clientHeight } = map.getRootElement();
      if (clientWidth !== map.getWidth() || clientHeight !== map.getHeight()) return;
      settling = setTimeout(() => announce(map, 'resizeend', {}), RESIZE_SETTLED);
    });
  });
}

type WaitingLayer = ControlLayer & { _insertTimer?: ReturnType<typeof setInterval> };

/** The control loses layers that it gets while it switches its map type or before it has its label canvas. */
function guardInsertion(map: QelMap): void {
  // The originals must be bound before the members are replaced, or the guards would call
  // themselves.
  const insert = map.layers.insert.bind(map.layers);
  const remove = map.layers.remove.bind(map.layers);
  const isReady = () =>
    !map._mapTypeChanging && map.getRootElement().querySelector('#labelCanvasId') !== null;
  const stopWaiting = (layer: WaitingLayer) => {
    clearInterval(layer._insertTimer);
    layer._insertTimer = undefined;
  };

  map.layers.insert = (layer: WaitingLayer) => {
    stopWaiting(layer);
    if (isReady()) {
      insert(layer);
      return;
    }
    layer._insertTimer = setInterval(() => {
      if (!isReady()) return;
      stopWaiting(layer);
      insert(layer);
    }, READY_CHECK);
  };
  map.layers.remove = (layer: WaitingLayer) => {
    // A layer that still waits isn't in the control's list; ending its timer is all its removal
    // needs.
    stopWaiting(layer);
    if (map.layers.indexOf(layer) >= 0) remove(layer);
  };
}

interface PendingAdd {
  map: QelMap;
  isCancelled: boolean;
}

/** Layers whose adding has begun and not called back yet. They have their place in the z-order already. */
const pendingAdds = new Map<MapEntity, PendingAdd>();

function pendingLayers(map: QelMap): IMapLayer[] {
  return [...pendingAdds].filter(([, add]) => add.map === map).map(([layer]) => layer as IMapLayer);
}

/** Runs the entity's own add operation; a layer that is removed before it has called back stays removed. */
function runAdd(map: QelMap, entity: MapEntity, done: (wasAdded: boolean, event: unknown) => void): void {
  const add: PendingAdd = { map, isCancelled: false };
  // Goes before _addEntity, which may call back at once; set afterwards, the entry would stay in
  // the table although the add is over.
  if (entity instanceof IMapLayer) pendingAdds.set(entity, add);
  let hasCalledBack = false;
  entity._addEntity(map, (event) => {
    if (hasCalledBack) return;
    hasCalledBack = true;
    // A layer removed and added again has a newer entry, which the callback of the old add must
    // leave alone.
    if (pendingAdds.get(entity) === add) pendingAdds.delete(entity);
    const isOnMap = map.qelLayers.includes(entity as IMapLayer);
    if (isOnMap && add.isCancelled) entity._removeEntity(map);
    done(isOnMap && !add.isCancelled, event);
  });
}

function addEntity(map: QelMap, given: MapEntity | object, callback?: ((event?: any) => void) | null): void {
  const entity = given as MapEntity;
  // What has no _addEntity is taken for one of the control's own entities; the callback isn't
  // called for it.
  if (typeof entity._addEntity !== 'function') {
    map.entities.add(given as Entity);
    return;
  }
  map.qelLayers ??= [];
  map.qelShapes ??= [];
  if (entity instanceof IMapLayer) {
    if (map.qelLayers.includes(entity)) {
      callback?.();
      return;
    }
    // The counter rises for a fixed layer too: at 2, a layer that brings 50 keeps 50 and the
    // counter goes to 3. Only null or undefined means no place of its own, so 0 is kept.
    zOrder.MaxZIndex++;
    if (entity.zIndex == null) entity.zIndex = zOrder.MaxZIndex;
    else entity._staticZIndex = true;
    const tooltips = map.getAppSetting?.('ToggleTooltip/text()');
    if (String(tooltips).toLowerCase() === 'false') {
      for (const reference of entity.getResourceReferences()) reference.toggleTooltip = false;
    }
  }
  runAdd(map, entity, (wasAdded, event) => {
    if (wasAdded) announce(map, 'layeradded', { layer: entity });
    if (typeof callback === 'function') callback(event);
  });
}

/** Moves every other layer that has no fixed place and passes the test by one. */
function shiftLayers(map: QelMap, step: 1 | -1, passes: (zIndex: number, layer: IMapLayer) => boolean): void {
  // A layer can be in both lists, when it has joined qelLayers but not called back yet; the set
  // moves it once.
  for (const layer of new Set([...map.qelLayers, ...pendingLayers(map)])) {
    if (layer._staticZIndex) continue;
    // Takes numbers and numeric text; NaN passes neither caller's comparison, so a layer without a
    // z-index stays as it is.
    const zIndex = Number.parseInt(layer.attr('zIndex'), 10);
    if (passes(zIndex, layer)) layer.attr('zIndex', zIndex + step);
  }
}

function insertEntity(map: QelMap, entity: MapEntity, zIndex: number): void {
  map.qelLayers ??= [];
  map.qelShapes ??= [];
  // The layer holds the top place while it waits and takes the wanted one only once it is there.
  // With three layers and the counter at 3 it gets 4; placed at 1, it moves the others to 2, 3 and
  // 4. Removed before that, it frees 4 and nothing else shifts.
  if (entity instanceof IMapLayer) entity.zIndex = ++zOrder.MaxZIndex;
  runAdd(map, entity, (wasAdded) => {
    if (!wasAdded) return;
    entity.attr?.('zIndex', zIndex);
    shiftLayers(map, 1, (other, layer) => layer !== entity && other >= zIndex);
    announce(map, 'layeradded', { layer: entity });
  });
}

function removeEntity(map: QelMap, given: MapEntity | string | null | undefined): boolean {
  // A string finds layers only, on the map or still waiting; a shape has to be handed over itself.
  const entity: MapEntity | null | undefined =
    typeof given === 'string'
      ? (map.getQelLayerById(given) ?? pendingLayers(map).find(({ id }) => id === given))
      : given;
  if (typeof entity?._removeEntity !== 'function') return false;
  const zIndex = entity.attr?.('zIndex');
  const add = pendingAdds.get(entity);
  const isLayer = entity instanceof IMapLayer;
  const wasOnMap = isLayer && (add !== undefined || map.qelLayers.includes(entity));
  const answer = entity._removeEntity(map);
  // A layer that was only waiting to be drawn is removed too, whatever its class makes of it.
  if (answer !== true && !(wasOnMap && !map.qelLayers.includes(entity))) return false;
  if (add) {
    add.isCancelled = true;
    pendingAdds.delete(entity);
  }
  // Closes the gap: of 1, 2 and 3, removing 2 turns 3 into 2 and the counter to 2. A fixed layer
  // or an entity without a numeric z-index leaves the others alone.
  if (typeof zIndex === 'number' && !entity._staticZIndex) {
    shiftLayers(map, -1, (other) => other > zIndex);
    zOrder.MaxZIndex--;
  }
  announce(map, 'layerremoved', { layer: entity });
  return true;
}

/**
 * Wanted text is compared without regard to case with the text of whatever the member holds, so a
 * member 5 matches '5'. The reverse fails: a wanted number needs the same number.
 */
function sameValue(one: unknown, wanted: unknown): boolean {
  if (typeof wanted !== 'string') return one === wanted;
  return one != null && String(one).toUpperCase() === wanted.toUpperCase();
}

function getByKey(
  map: QelMap,
  property: string,
  value: unknown,
  excludedProperty?: string | null,
  excludedValue?: unknown,
  all?: boolean,
): KeyMatch | KeyMatch[] | null {
  const memberOf = (reference: LayerReference, name: string) =>
    (reference as { [member: string]: any })[name];
  const isExcluded = (reference: LayerReference) => {
    if (!excludedProperty) return false;
    const member = memberOf(reference, excludedProperty);
    return excludedValue == null ? member != null : sameValue(member, excludedValue);
  };
  const matches: KeyMatch[] = [];
  for (const layer of map.qelLayers) {
    for (const resourceReference of layer.getResourceReferences()) {
      if (!sameValue(memberOf(resourceReference, property), value) || isExcluded(resourceReference)) continue;
      if (!all) return { layer, resourceReference };
      matches.push({ layer, resourceReference });
    }
  }
  return matches.length > 0 ? matches : null;
}

function restoreView(map: QelMap, { x, y, scale }: ViewMemento): ViewMemento {
  const { latitude, longitude } = map.getCenter();
  const before = new ViewMemento(longitude, latitude, map.getZoom());
  // Location takes latitude first, while the memento has longitude in x. The view before has to be
  // read ahead of this call, since it is what undoes the restoring.
  map.setView({ center: new (mapControl().Location)(y, x), zoom: scale });
  return before;
}
