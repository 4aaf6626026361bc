import { Component } from 'preact';
import { resolveName } from '../foundation/names/names.ts';
import { ApplicationObjectNames, appRegistry } from '../foundation/registries/application-objects.ts';
import { connected } from '../foundation/store/connected.tsx';
import { Point } from '../geometry/point.ts';
import { autoPanning } from '../map/facade/device-position.ts';
import { MapType } from '../map/facade/map-type.ts';
import { panBy, setView } from '../map/facade/view.ts';
import { hiliteFeature } from '../map/selection/highlight.ts';
import { tapMiddle } from '../platform/map-control/taps.ts';
import { GeoLocationManager } from '../position/location-manager.ts';
import type { RecordSet } from '../records/record-set.ts';
import { setupMap } from './map-setup.ts';

const START_ZOOM = 17;

/** Pixels that the map moves with each press of an arrow key. */
const STEP = 100;

/** What a key does to the view. */
const KEYS = new Map<string, { across?: number; down?: number; zoom?: number }>([
  ['ArrowLeft', { across: -STEP }],
  ['ArrowRight', { across: STEP }],
  ['ArrowUp', { down: -STEP }],
  ['ArrowDown', { down: STEP }],
  ['+', { zoom: 1 }],
  ['=', { zoom: 1 }],
  ['-', { zoom: -1 }],
]);

function takeKey(event: KeyboardEvent): void {
  const change = KEYS.get(event.key);
  const map = appRegistry()?.getObjectByName(ApplicationObjectNames.MAP);
  // What stands on the map has keys of its own.
  if (event.target !== event.currentTarget) return;
  if (event.key === 'Enter') tapMiddle(event.currentTarget as Element);
  if (!change || !map) return;
  if (event.ctrlKey || event.altKey || event.metaKey) return;
  event.preventDefault();
  autoPanning.deactivate();
  const { across = 0, down = 0, zoom } = change;
  if (zoom) setView(map, { zoom: Math.round(map.getZoom()) + zoom });
  else panBy(map, across, down);
}

/** The map's place on the screen. The map is made when the view appears, and fills it from then on. */
class VantuMapView extends Component<{ id?: string }> {
  override componentDidMount(): void {
    const { longitude, latitude } = GeoLocationManager.getCurrentLocation().coords;
    setupMap(appRegistry()!, {
      mapId: this.elementId,
      mapKey: resolveName('MAPKEY'),
      center: new Point(longitude, latitude),
      zoom: START_ZOOM,
      // There is nothing to see yet at this place. The map composition brings a view with its imagery.
      mapType: MapType.NONE,
      disableStreetside: true,
      hideOverlays: true,
    });
  }

  /** What stands in the element is the map's. */
  override shouldComponentUpdate(): boolean {
    return false;
  }

  get elementId(): string {
    return this.props.id ?? 'VantuMapView';
  }

  render() {
    return (
      <aside
        id={this.elementId}
        class="wrapper-map"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the map is moved with the keyboard too
        tabIndex={0}
        aria-label="Map"
        onKeyDown={takeKey}
      />
    );
  }
}

export const VantuMapContainer = connected<{ id?: string }>(VantuMapView, 'QEL.OVV.VantuMap', () => ({
  selectProperty: (recordSet: RecordSet) => hiliteFeature(recordSet),
}));
