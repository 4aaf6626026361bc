import type { MapLayer } from '../../drawing/tools/map-waiting.ts';
import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { AddLayerToLegend } from '../../map/composition/legend-entries.ts';
import { GetOnDemandLayer } from '../../map/composition/on-demand/on-demand-layers.ts';
import type { QelMap } from '../../map/object/types.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { StreamingFeatureLayer } from '../../streaming/layer/streaming-feature-layer.ts';
import { SldStyle } from '../../styles/style.ts';
import { drawingSessionOf, type Target } from './drawing-session.ts';

/** The user's own layer of drawings, which takes any geometry and keeps how each was drawn. */
const LAYER = '$(DRAWINGS)/Drawings';
const TEMPLATE = 'Drawings';
const STYLE = '$(PRODUCTION)/Styles/Drawings/Default.sld.xml';

export const layerOf = (map: QelMap, reference: ResourceReference): MapLayer | null =>
  map.getQelLayerFromResRefOrRes(reference) as MapLayer | null;

/**
 * Calls back with the layer of drawings, which is made when it isn't there yet. Tells the user when that fails. Who has asked for something
 * else since gets that alone.
 */
export function withDrawingsLayer(
  map: QelMap,
  callback: (target: Target) => void,
  onFailure?: () => void,
): void {
  const isWanted = drawingSessionOf(map).ask();
  const endNotice = tellWhenSlow('Getting ready to draw…');
  GetOnDemandLayer(
    LAYER,
    TEMPLATE,
    map,
    (reference: ResourceReference) => {
      endNotice();
      const finish = () => {
        const shown = (map.getByKey('resourceName', reference.resourceName)?.resourceReference ??
          reference) as ResourceReference;
        // Its style tells how drawings are kept.
        shown.getLdr(() => {
          if (isWanted()) callback({ reference: shown, mapLayer: layerOf(map, shown) });
          else onFailure?.();
        });
      };
      const known = map.getByKey('resourceName', reference.resourceName)?.resourceReference;
      if (known?.visibilityPreference) {
        finish();
      } else if (known) {
        // What is drawn must be seen.
        AddLayerToLegend(reference, map, null, null, true, true);
        finish();
      } else {
        // A composition that doesn't know it gets it on top, with the style that keeps symbols, and drawn on the device: a picture
        // of the data service comes late, and without a network never.
        const folders = registryOf(map)?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
        const style = new SldStyle(String(fieldReplace(STYLE, folders)));
        const layer = new StreamingFeatureLayer(TEMPLATE, reference.connectionId);
        const settings = { title: reference.title, identifiablePreference: true };
        layer.addChild(`${TEMPLATE}Reference`, reference.resourceName, style, settings);
        map.addEntity(layer, finish);
      }
    },
    (message: string) => {
      endNotice();
      error(`The layer of drawings can not be had: ${message}`);
      showToast('Drawings need a connection the first time. Check it and try again.');
      onFailure?.();
    },
  );
}
