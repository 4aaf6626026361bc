import type { MapLayer } from '../../drawing/tools/map-waiting.ts';
import { error } from '../../foundation/util/log.ts';
import { AddLayerToLegend } from '../../map/composition/legend-entries.ts';
import { GetOnDemandLayer } from '../../map/composition/on-demand/on-demand-layers.ts';
import type { QelMap } from '../../map/object/types.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { Target } from './drawing-session.ts';

/** The user's own layer of drawings, which takes any geometry and keeps how each was drawn. */
const LAYER = '$(DRAWINGS)/Drawings';
const TEMPLATE = 'Drawings';

export const layerOf = (map: QelMap, reference: ResourceReference): MapLayer | null =>
  map.getQelLayerFromResRefOrRes(reference) as MapLayer | null;

/** Calls back with the layer of drawings, which is made when it isn't there yet. Says so when that fails. */
export function withDrawingsLayer(map: QelMap, callback: (target: Target) => void): void {
  const endNotice = tellWhenSlow('Getting ready to draw…');
  GetOnDemandLayer(
    LAYER,
    TEMPLATE,
    map,
    (reference: ResourceReference) => {
      endNotice();
      // A composition that doesn't know it gets it at the end of its legend. What is drawn must be seen.
      const known = map.getByKey('resourceName', reference.resourceName)?.resourceReference;
      if (!known?.visibilityPreference) AddLayerToLegend(reference, map, null, null, true, true);
      // Its style tells how drawings are kept.
      reference.getLdr(() => callback({ reference, mapLayer: layerOf(map, reference) }));
    },
    (message: string) => {
      endNotice();
      error(`The layer of drawings can not be had: ${message}`);
      showToast('Drawings need a connection the first time. Check it and try again.');
    },
  );
}
