import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import { PlaceIconCommand } from '../../drawing/tools/place-command.ts';
import { whenLineHasRoom } from '../../foundation/connection/transport.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { warn } from '../../foundation/util/log.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { loadSymbol } from '../../streaming/renderer/symbol-images.ts';

/** Brings the symbol that users place to the device, so that it also shows where there is no network. */
export function prepareDrawing(applicationObjects: ObjectRegistry): void {
  const connection = remoteConnectionOf(applicationObjects);
  const symbolizer = new ImageSymbolizer({ ...PlaceIconCommand.DEFAULTS });
  whenLineHasRoom(() => loadSymbol(symbolizer, { connection, applicationObjects }).catch(warn));
}
