import { QelEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { getNodeXml, NOT_IN_XML } from '../../foundation/util/xml.ts';
import type { QelMap } from '../object/types.ts';
import { settingAt } from './app-settings.ts';
import { layersXml, loadLayers, type MissingLayer } from './composition-layers.ts';
import { readComposition } from './composition-text.ts';
import { currentMapView, type MapView, mapViewXml, readMapView, showOnBlankMap } from './map-view.ts';

/** A map that can be loaded from a map composition and saved as one. */
export interface ComposedMap extends QelMap {
  /** Notified when a load has finished. */
  mapCompositionLoaded: QelEvent<void>;
  /** Unset before the first load, then whether one is running. */
  mapCompositionLoading?: boolean;
  /** The `AppSettings` element of the last loaded composition. */
  appSettings: Element | null;
  /** The view of the last loaded composition that has one. */
  homeView?: MapView;
  /** Layers of the last load whose connection isn't there yet, and elements of which no layer can be made. */
  layersNotLoaded: MissingLayer[];

  /**
   * Adds the layers of a composition, given as text, to those on the map, and takes over its view and settings. Calls
   * back when the layers are there. A text that is no composition changes nothing; then the other callback comes.
   */
  load(xml: string, callback?: (() => void) | null, failed?: () => void): void;
  /** The text at a path in the application settings, such as `Styles/Style[1]/text()`; null when there is none. */
  getAppSetting(path: string): string | null;
  getMapView(): MapView;
  /** The composition as text: with the view that was loaded, or with the flag the current one. */
  save(updateView?: boolean): string;
}

/** Gives a map the operations of map compositions. */
export function initMapComposition(target: QelMap): void {
  const map = target as ComposedMap;
  map.mapCompositionLoaded = new QelEvent();
  map.appSettings = null;
  map.layersNotLoaded = [];
  map.load = (xml, callback, failed) => load(map, xml, callback, failed);
  map.getAppSetting = (path) => settingAt(map.appSettings, path);
  map.getMapView = () => currentMapView(map);
  map.save = (updateView) => save(map, updateView);
}

function load(map: ComposedMap, xml: unknown, callback?: (() => void) | null, failed?: () => void): void {
  if (typeof xml !== 'string') return;
  const composition = readComposition(xml);
  if (!composition) {
    error('Map composition: the text is not a map composition. The map stays as it is.');
    failed?.();
    return;
  }
  map.mapCompositionLoading = true;
  map.appSettings = composition.getElementsByTagName('AppSettings')[0] ?? null;
  registryOf(map)?.addObject(ApplicationObjectNames.APP_SETTINGS, map.appSettings, true);

  const addLayers = () => {
    map.layersNotLoaded = [];
    loadLayers(map, composition, map.layersNotLoaded, () => finish(map, callback));
  };
  const view = readMapView(composition);
  if (!view) {
    addLayers();
    return;
  }
  map.homeView = view;
  showOnBlankMap(map, view, addLayers);
}

/** The base map of the composition comes last: until here the map is blank. */
function finish(map: ComposedMap, callback?: (() => void) | null): void {
  const imagery = registryOf(map)?.getObjectByName(ApplicationObjectNames.IMAGERY_MANAGER);
  imagery?.setupImagery(map.homeView?.mapTypeId ?? map.getMapTypeId());
  map.mapCompositionLoading = false;
  map.mapCompositionLoaded._notify();
  callback?.();
}

function save(map: ComposedMap, updateView?: boolean): string {
  const view = updateView || !map.homeView ? map.getMapView() : map.homeView;
  const settings = map.appSettings ? getNodeXml(map.appSettings) : '';
  const text = `<Layers>${mapViewXml(view)}${settings}${layersXml(map, map.layersNotLoaded)}</Layers>`;
  return text.replace(NOT_IN_XML, '');
}
