import { Component } from 'preact';
import { resolveName } from '../foundation/names/names.ts';
import { appRegistry } from '../foundation/registries/application-objects.ts';
import { connected } from '../foundation/store/connected.tsx';
import { Point } from '../geometry/point.ts';
import { MapType } from '../map/facade/map-type.ts';
import { hiliteFeature } from '../map/selection/highlight.ts';
import { GeoLocationManager } from '../position/location-manager.ts';
import type { RecordSet } from '../records/record-set.ts';
import { setupMap } from './map-setup.ts';

const START_ZOOM = 17;

/** The map's place on the screen. The map is made when the view appears, and fills it from then on. */
export class VantuMapView extends Component<{ id?: string }> {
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
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the map is moved with the keyboard too
    return <aside id={this.elementId} class="wrapper-map" tabIndex={0} aria-label="Map" />;
  }
}

export const VantuMapContainer = connected<{ id?: string }>(VantuMapView, 'QEL.OVV.VantuMap', () => ({
  selectProperty: (recordSet: RecordSet) => hiliteFeature(recordSet),
}));
