import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import { PlaceIconCommand } from '../../drawing/tools/place-command.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { warn } from '../../foundation/util/log.ts';
import { workAhead } from '../../platform/line/spare-work.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { loadSymbol } from '../../streaming/renderer/symbol-images.ts';
import { useConfiguredUnits } from './measures.ts';
import { markRefusedShapes } from './refused-on-map.ts';

/**
 * Brings what drawing needs to the device while there is a network: the symbol that users place, and the units. Shows what has
 * been drawn and refused.
 */
export function prepareDrawing(applicationObjects: ObjectRegistry): void {
  const map = applicationObjects.getObjectByName(ApplicationObjectNames.MAP);
  if (map) markRefusedShapes(map);
  const connection = remoteConnectionOf(applicationObjects);
  const symbolizer = new ImageSymbolizer({ ...PlaceIconCommand.DEFAULTS });
  workAhead(useConfiguredUnits);
  workAhead(() => loadSymbol(symbolizer, { connection, applicationObjects }).catch(warn));
}
