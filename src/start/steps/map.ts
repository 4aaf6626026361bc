import type { FileSource } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  appRegistry,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { tellCompositionSlip } from '../../foundation/registries/composition-slip.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { MapViewComponent } from '../../map/composition/default-composition.ts';
import { GetOnDemandLayer } from '../../map/composition/on-demand/on-demand-layers.ts';
import { addCallback } from '../../map/facade/callbacks.ts';
import { ImageryManager } from '../../map/layers/imagery-manager.ts';
import type { QelMap } from '../../map/object/types.ts';
import { inSpareTime } from '../../platform/line/spare-work.ts';
import { GeoLocationManager, type LocationManager } from '../../position/location-manager.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { removeLayer, updateLayer } from '../../state/branches/legend-panel.ts';
import { StreamingDataManager } from '../../streaming/data-manager.ts';
import { tellConfigSlip } from '../config-slip.ts';

/** The first zoom level on which the data service draws the base map. */
const OWN_IMAGERY_ZOOM = 20;

/** Seconds between two announcements of the device's position. */
const POSITION_INTERVAL = 3;

function mapOf(applicationObjects: ObjectRegistry): QelMap {
  return applicationObjects.getObjectByName(ApplicationObjectNames.MAP)!;
}

/** Keeps the store's list of legend layers the same as the map's. */
export function setupLegend(applicationObjects: ObjectRegistry | null | undefined): void {
  if (!applicationObjects) {
    error('Application Object is not ready');
    return;
  }
  const map = mapOf(applicationObjects);
  if (!map) {
    error('Map Object is not ready');
    return;
  }
  const follow = (
    eventName: 'layeradded' | 'layerremoved',
    actionFor: typeof updateLayer | typeof removeLayer,
  ) =>
    addCallback(map, eventName, ({ layer }) => {
      if (layer.showInLegend) dispatch(actionFor(layer));
    });
  follow('layeradded', updateLayer);
  follow('layerremoved', removeLayer);
}

/** Has every layer that comes onto the map know what its records are like. */
export function setupAppLayers(applicationObjects: ObjectRegistry): void {
  if (Qel.CommandContext.appVersion === 'mobile') {
    StreamingDataManager.defaultParams = { minthreshold: 1, maxthreshold: 200 };
  }
  addCallback(mapOf(applicationObjects), 'layeradded', ({ layer }) => {
    for (const reference of layer.getResourceReferences()) {
      const resource = reference.getResource();
      const load = (done = () => {}) =>
        resource?.loadResourceMetadata((metadata: unknown) => {
          const name = resource.getResourceName();
          debug(metadata ? `Resource ${name} is loaded` : `Metadata ${name} is empty.`);
          if (name.includes('$('))
            tellCompositionSlip(
              `The name "${name}" of a resource has an alias other than $(ACCOUNT_NAME) and $(LOGIN_NAME).`,
              `The layer "${layer.id}" is not the one that has its records on the device.`,
            );
          // Names without a folder stand for what only the app knows.
          if (resource.isUnknown && name.includes('/'))
            tellCompositionSlip(`There is no resource "${name}".`, `The layer "${layer.id}" stays empty.`);
          done();
        });
      // The app's own layers, such as the imagery, are drawn without knowing anything. They come after all others.
      const isOwn = layer.isSerialized === false;
      if (resource && isOwn)
        inSpareTime(
          () => new Promise<void>(load),
          () => Number.POSITIVE_INFINITY,
        );
      else load();
    }
  });
}

/** Where the map control's own imagery ends, the data service's takes over. */
export function setupImageryManager(applicationObjects: ObjectRegistry): void {
  const map = mapOf(applicationObjects);
  const imagery = new ImageryManager({ mapObj: map, minMercatorZoom: OWN_IMAGERY_ZOOM });
  applicationObjects.addObject(ApplicationObjectNames.IMAGERY_MANAGER, imagery);
  addCallback(map, 'viewchangeend', () => {
    // A composition that is loaded sets the imagery itself; before the first one there is nothing to switch.
    const { mapCompositionLoading } = map;
    if (mapCompositionLoading !== undefined && mapCompositionLoading !== true) imagery.zoomHandler();
  });
}

/** Milliseconds for which the start waits for layers that are being made. What takes longer is ready later on. */
const LAYER_PATIENCE = 30_000;

/** Makes sure that the user's own layers exist on the data service: over when all have answered, or after `LAYER_PATIENCE`. */
export async function setupOnDemandLayers(applicationObjects: ObjectRegistry): Promise<void> {
  const paths = (StoreManager.get('QEL.OVV.VantuConfig.layersToLoad') ?? []).map(String);
  const make = (path: string) =>
    new Promise<void>((done) => {
      const fail = (message: string) => {
        tellConfigSlip(
          `The layer "${path}" can not be made: ${message}.`,
          'It is missing until the next start.',
        );
        done();
      };
      const tag = path.slice(path.lastIndexOf('/') + 1);
      GetOnDemandLayer(path, tag, mapOf(applicationObjects), () => done(), fail);
    });
  const all = Promise.all(paths.map((path) => make(path).catch(error))).then(() => true);
  if (!(await within(LAYER_PATIENCE, all)))
    error("The start goes on without some of the user's layers, which are still being made.");
}

/** Makes the loader of the default map composition, which waits for its `init`, and tells how its load ended. */
export function setupMapConfig(
  successCallback: () => void,
  errorCallback: () => void,
  reader?: FileSource,
): void {
  const names = ApplicationObjectNames;
  const applicationObjects = appRegistry()!;
  const folders = applicationObjects.getObjectByName(names.KNOW_MAPCOMPOSITION_LOCATIONS);
  const loader = new MapViewComponent(
    applicationObjects.getObjectByName(names.MAP)!,
    reader ?? remoteConnectionOf(applicationObjects),
    folders.PRODUCTION,
    applicationObjects.getObjectByName(names.MAPCOMP_NAME),
    null,
    null,
    folders,
  );
  loader.mapCompositionLoaded.addCallback((isLoaded) => (isLoaded ? successCallback() : errorCallback()));
  applicationObjects.addObject(names.MAP_VIEW, loader);
}

export function setupGeoLocationManager(): LocationManager {
  GeoLocationManager.init({ interval: POSITION_INTERVAL });
  return GeoLocationManager;
}
