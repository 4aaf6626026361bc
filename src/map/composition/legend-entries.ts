import type { QelEvent } from '../../foundation/events/event.ts';
import { Qel, resolveName } from '../../foundation/names/names.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { LayerStates } from '../../resources/layer-states.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { AssignOrCreateStyle } from '../../styles/layers/style-assignment.ts';
import { WmsLayer } from '../layers/wms-layer.ts';
import type { KeyMatch, QelMap } from '../object/types.ts';

interface LegendEntry extends KeyMatch {
  isNew?: true;
}

/** Switches a layer over to being edited, where there is such a command. */
export type HotCommandClass = new (
  params: { resource: unknown },
  context: unknown,
) => { executed: QelEvent; exec(): void };

const hotCommand = () => resolveName('Qel.Toolkit.Commands.EditSystems');

/**
 * Shows a resource on the map as a legend entry of its own, or updates the entry that it has. Gives the entry at once; the
 * callback comes later, when the layer is on the map and has its style.
 */
export function AddLayerToLegend(
  reference: ResourceReference,
  map: QelMap,
  groupId?: string | null,
  groupName?: string | null,
  makeVisible?: unknown,
  makeIdentifiable?: unknown,
  assignStyle?: unknown,
  makeHot?: unknown,
  callback?: ((outcome: object) => void) | null,
): LegendEntry {
  const isIdentifiable = makeIdentifiable === true;
  const entry = map.getByKey('resourceName', reference.resourceName);
  if (entry) {
    updateEntry(entry, map, { isIdentifiable, makeVisible, makeHot }, () => callback?.({}));
    return entry;
  }

  reference.attr('identifiablePreference', isIdentifiable);
  const layer = new WmsLayer();
  if (makeHot) reference.visibilityPreference = false;
  if (groupId && !map.getQelLayerById(groupId)) layer.attr('id', groupId);
  if (groupName) layer.attr('groupName', groupName);
  layer.addChild(reference);

  const needsStyle = assignStyle !== false;
  const finishOne = countDown(needsStyle ? 2 : 1, () => {
    if (makeHot && hotCommand()) {
      heat(reference, layer.id, map, true, () => callback?.({}));
      return;
    }
    layer.refresh();
    callback?.({});
  });
  map.addEntity(layer, finishOne);
  if (needsStyle) {
    const useStaging = reference.getResource()?.useStagingFolder;
    AssignOrCreateStyle(reference, 'Default', useStaging, null, finishOne, map);
  }
  return { layer, resourceReference: reference, isNew: true };
}

interface EntryWishes {
  isIdentifiable: boolean;
  makeVisible: unknown;
  makeHot: unknown;
}

function updateEntry(
  { layer, resourceReference }: KeyMatch,
  map: QelMap,
  { isIdentifiable, makeVisible, makeHot }: EntryWishes,
  done: () => void,
): void {
  const becomesHot = makeHot && hotCommand() && layer.getLayerState() === LayerStates.COLD;
  if (!becomesHot && makeVisible && !resourceReference.visibilityPreference) {
    resourceReference.attr('visibilityPreference', true);
  }
  resourceReference.attr('identifiablePreference', isIdentifiable);
  if (becomesHot) heat(resourceReference, layer.id, map, makeVisible, done);
  else {
    layer.refresh();
    setTimeout(done);
  }
}

/** The command puts another layer in the place of this one, under the same id. */
function heat(resource: unknown, layerId: string, map: QelMap, makeVisible: unknown, done: () => void): void {
  const HotCommand = hotCommand()!;
  const command = new HotCommand({ resource }, Qel.CommandContext);
  command.executed.addCallback(() => {
    const [first] = map.getQelLayerById(layerId)?.getResourceReferences() ?? [];
    if (first && makeVisible && !first.visibilityPreference) first.attr('visibilityPreference', true);
    done();
  });
  command.exec();
}
