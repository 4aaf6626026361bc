import type { Configured, SharedObjects } from '../names/known-names.ts';
import { resolveName } from '../names/names.ts';
import { getName } from '../util/map-element.ts';

/** The three tables of an object registry. */
type ObjectKind = 'commands' | 'uiComponents' | 'general';

type ObjectTable = Record<string, any>;

/** The shared objects of one map, by name. Names keep their case; looking one up doesn't mind it. */
export class ObjectRegistry {
  /** Objects that can be executed. */
  commands: ObjectTable = Object.create(null);
  /** Objects that can be shown and hidden. */
  uiComponents: ObjectTable = Object.create(null);
  /** Every registered object. */
  general: ObjectTable = Object.create(null);

  /** Registers an object, or with `forceSet` and no object, empties the name's entry. */
  addObject<Name extends keyof SharedObjects>(
    name: Name,
    object: SharedObjects[Name] | null | undefined,
    forceSet?: boolean,
  ): void;
  addObject<Name extends string>(name: Name & Configured<Name>, object: any, forceSet?: boolean): void;
  addObject(name: string, object: any, forceSet?: boolean): void {
    if (!name) return;
    if (object == null) {
      if (forceSet) this.general[name] = this.commands[name] = null;
      return;
    }
    this.general[name] = object;
    if (object.exec != null) this.commands[name] = object;
    if (object.show != null && object.hide != null) this.uiComponents[name] = object;
  }

  /** One of the tables, the general one by default; nothing for an unknown kind. */
  getObjects(kind?: ObjectKind | null): ObjectTable | undefined {
    switch (kind || 'general') {
      case 'commands':
        return this.commands;
      case 'uiComponents':
        return this.uiComponents;
      case 'general':
        return this.general;
      default:
        return undefined;
    }
  }

  /** The first registered object whose name is the given one without regard to case. */
  getObjectByName<Name extends keyof SharedObjects>(name: Name): SharedObjects[Name];
  getObjectByName<Name extends string>(name: (Name & Configured<Name>) | null | undefined): any;
  getObjectByName(name: string | null | undefined): any {
    if (!name) return undefined;
    const wanted = name.toLowerCase();
    for (const registered in this.general) {
      if (registered.toLowerCase() === wanted) return this.general[registered];
    }
    return undefined;
  }
}

type ApplicationObjectsTable = { [mapName: string]: ObjectRegistry } & {
  /** Makes an empty registry for a map, also in place of an earlier one. */
  readonly addMap: (mapName: string) => void;
};

/** The object registries by map name, which is the id of the map's root element. */
export const ApplicationObjects: ApplicationObjectsTable = Object.create(null, {
  addMap: {
    value(mapName: string) {
      if (typeof mapName === 'string' && mapName) ApplicationObjects[mapName] = new ObjectRegistry();
    },
  },
});

/** The registry of a map, which is given as the control or by its name. A registry stands for itself. */
export function registryOf(map: object | string | null | undefined): ObjectRegistry | undefined {
  if (!map) return undefined;
  if (typeof map === 'string') return ApplicationObjects[map];
  return 'getObjectByName' in map ? (map as ObjectRegistry) : ApplicationObjects[getName(map)];
}

/** The registry of the app's own map, for code that has no map at hand. */
export function appRegistry(): ObjectRegistry | undefined {
  return resolveName('applicationObjects');
}

const STANDARD_NAMES = {
  // Application
  MAP: 'map',
  APP_NAME: 'appName',
  APP_ID: 'appID',
  APP_FOLDER: 'appFolder',
  APP_LOCATION: 'appLocation',
  CONNECTION_ID: 'connectionID',
  APP_HEADER: 'headerUI',
  TOOLBAR: 'toolbarUI',
  APP_FOOTER: 'footerUI',
  KNOWN_FOLDER_LOCATIONS: 'KNOWNFOLDERLOCATIONS',
  DEBUG_MODE: 'debugMode',
  SYSTEM_FOLDERS: 'systemFolders',
  DESCRIPTOR_FIELD: '_DESCRIPTOR',
  APP_DB: 'appDB',
  APP_SETTINGS: 'appSettings',
  IMAGE_LOCATION: 'imgLocation',
  // Central store
  QEL_STORE: 'qelStore',
  QEL_STORE_MANAGER: 'qelStoreManager',
  // Layers
  HILITE_LAYER: 'hiliteLayer',
  MEASURE_LAYER: 'measureLayer',
  BUFFER_LAYER: 'bufferLayer',
  SELECT_LAYER: 'selectLayer',
  LOCATE_LAYER: 'locateLayer',
  RESULTS_LIST_LAYER: 'resultsListLayer',
  SEARCH_LAYER: 'featureLayer',
  HILITE_SFLAYER: 'hiliteSFLayer',
  SELECT_SFLAYER: 'selectSFLayer',
  RESULTS_LABEL_LAYER: 'resultsLayer_label',
  RESULTS_HEATMAP_LAYER: 'resultsHeatmapLayer',
  // Imagery
  HYBRID_LAYER: 'HybridLayer',
  AERIAL_LAYER: 'AerialLayer',
  ROADS_LAYER: 'RoadsLayer',
  IMAGERY_MANAGER: 'imageryManager',
  // Core components
  IDENTIFY_COMMAND: 'identifyCommand',
  IDENTIFY_OBSERVERS: 'mapObservers',
  SELECTION_SET: 'selectionSet',
  // Toolkit components
  APPLICATION_QUICK_PICKER: 'quickPickerComponent',
  BROWSE_MAP_COMPOSITION_UI: 'browseMapCompositionUI',
  BROWSE_MAP_COMPOSITION: 'browseMapCompositionComponent',
  BROWSE_LAYERS_UI: 'browseLayersUI',
  BROWSE_LAYERS: 'browseLayersComponent',
  FIELD_CHOOSER: 'fieldChooser',
  GRID_OBJECTS: 'gridObjects',
  GRID_OBJECT: 'gridObject',
  LIST_OBJECT: 'listObject',
  LEGEND_UI: 'legendUI',
  LEGEND: 'legendComponent',
  LEGEND_REACT: 'legendReact',
  LINK_CHOOSER: 'linkChooser',
  LINK_EDITOR: 'linkEditor',
  LINK_EDITOR_UI: 'linkEditorUI',
  MAP_VIEW: 'mapViewComponent',
  MAP_VIEW_UI: 'mapViewUI',
  NOTIF_FILE_MANAGER: 'notificationFileManager',
  NOTIF_CENTER: 'notificationComponent',
  RESULTS_LIST_CONTAINER: 'resultsListContainer',
  SURFACE_EDITOR: 'surfaceEditor',
  SURFACE_EDITOR_BOX: 'surfaceEditorBox',
  SURFACE_EDITOR_UI: 'surfaceEditorUI',
  TOOLTIP_PICKER: 'tooltipPicker',
  TOASTER: 'toaster',
  VIEW_STATUS_UI: 'viewStatusUI',
  VIEW_STATUS: 'viewStatusComponent',
  // Commands
  ADDRESS_LABEL: 'addressLabel',
  DRAW_COMMAND: 'drawCommand',
  FREEHAND_DRAW_COMMAND: 'freehandDrawCommand',
  IMAGE_OVERLAY_COMMAND: 'imageOverlayCommand',
  MEASURE_COMMAND: 'measureCommand',
  PLACE_ICON_COMMAND: 'placeIconCommand',
  PLACE_LABEL_COMMAND: 'placeLabelCommand',
  GRID_LABEL_SLD: 'gridLabelSld',
  GRID_OUTLINE_SLD: 'gridOutlineSld',
  // Settings
  SHOW_RESULTS_LIST_LABEL_LAYER: 'showResultsListLabelLayer',
  SHOW_RESULTS_LIST_HEATMAP_LAYER: 'showResultsListHeatmapLayer',
} as const;

/** The names that the app adds to the standard ones when it starts. */
export const AppObjectNames = {
  MAP_NAME: 'mapName',
  MAPCOMP_NAME: 'mapCompName',
  KNOWNFOLDERLOCATIONS: 'KNOWNFOLDERLOCATIONS',
  KNOW_MAPCOMPOSITION_LOCATIONS: 'knowMapCompositionLocations',
  GEOLOCATION_OBSERVER: 'geoLocationObserver',
  HILITE_PARCEL_LAYER: 'hiliteParcelLayer',
  PUSHPIN_LAYER: 'pushpinLayer',
  SMARTSELECTOR: 'smartSelector',
  MENU_COMMANDS: 'menuCommands',
  LOCAL_CONNECTION_ID: 'localConnectionId',
  LOCATE_UI: 'locateUI',
  /** Not a registry entry: the resource name of search results that belong to no resource. */
  GENERIC_LOCATE_RESOURCE_NAME: 'VantuLocate',
} as const;

/** The names under which shared objects are registered. What stands behind them is told in `SharedObjects`. */
export const ApplicationObjectNames = STANDARD_NAMES as typeof STANDARD_NAMES & typeof AppObjectNames;
