import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { HERE } from '../../map/facade/device-position.ts';
import { getMapType, MapType } from '../../map/facade/map-type.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { SmallBaseMap } from '../../map/small-map/modal-map.ts';
import { VerdelBingTileLayer } from '../../map/small-map/service-pictures.ts';
import { LeafletGeoJSONLayer } from '../../map/small-map/small-map-layer.ts';
import { isRealFix, type PositionFix } from '../../position/fix.ts';
import { GeoLocationManager } from '../../position/location-manager.ts';
import { SFLHiLiteLayer } from '../../streaming/layer/hilite-layer.ts';
import { StreamingFeatureLayer } from '../../streaming/layer/streaming-feature-layer.ts';
import { StreamedPicture } from '../../streaming/streamed-picture.ts';

/** Where the user stands, unlike the pin that is being placed. */
const POSITION_STYLE = { stroke: HERE, radius: 9, width: 6, fill: '#ffffff' };

/** The streamed layers that the user sees on the large map. */
const shownLayers = (map: QelMap): StreamingFeatureLayer[] =>
  (map.qelLayers ?? []).filter(
    (layer): layer is StreamingFeatureLayer =>
      layer instanceof StreamingFeatureLayer &&
      !(layer instanceof SFLHiLiteLayer) &&
      layer._resourceReferences[0]?.visibilityPreference === true &&
      !layer._resourceReferences[0].disableServerCalls,
  );

/**
 * Shows on a small map what the user knows from the large one: its ground, its records out of what the device holds, and where
 * the device is. Gives the way to end that.
 */
export function showSurroundings(smallMap: SmallBaseMap, registry: ObjectRegistry | undefined): () => void {
  const largeMap: QelMap | undefined = registry?.getObjectByName(ApplicationObjectNames.MAP);
  if (largeMap && getMapType(largeMap) >= MapType.AERIAL) smallMap.add(new VerdelBingTileLayer());
  const pictures = largeMap ? shownLayers(largeMap).map((layer) => new StreamedPicture(layer)) : [];
  for (const picture of pictures) smallMap.add(picture);

  const mark = smallMap.add(new LeafletGeoJSONLayer({ style: POSITION_STYLE }));
  const showPosition = (fix: PositionFix) => {
    if (!isRealFix(fix)) return;
    const { longitude, latitude } = fix.coords;
    mark.clearData();
    mark.setData({ type: 'Feature', geometry: { type: 'Point', coordinates: [longitude, latitude] } });
  };
  showPosition(GeoLocationManager.getCurrentLocation());
  const { locationChangedEventHandler: moved } = GeoLocationManager;
  const follow = moved.addCallback(showPosition);
  return () => {
    moved.removeCallback(follow);
    for (const picture of pictures) picture.dispose();
  };
}
