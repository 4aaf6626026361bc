import { findFile } from '../../foundation/connection/files.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { layerNameOf } from '../resources/resource-names.ts';

/**
 * Looks for a style file along the path templates of the application settings. Calls back, never within the call, with
 * the first path that exists and its position among the templates, or with nothing.
 */
export function findStyle(
  resourceName: string,
  styleName: string,
  connection: IConnection,
  applicationObjects: Pick<ObjectRegistry, 'getObjectByName'>,
  callback: (path?: string, index?: number) => void,
): void {
  const settings: Element | null = applicationObjects.getObjectByName(ApplicationObjectNames.APP_SETTINGS);
  const templates = [...(settings?.getElementsByTagName('Styles')[0]?.getElementsByTagName('Style') ?? [])];
  if (templates.length === 0) {
    setTimeout(callback);
    return;
  }
  const aliases = {
    ...applicationObjects.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS),
    LAYER_FOLDER: resourceName.slice(0, Math.max(0, resourceName.lastIndexOf('/'))),
    LAYER_NAME: layerNameOf(resourceName),
    FILE_NAME: styleName,
  };
  const paths = templates.map(({ textContent }) => String(fieldReplace(textContent, aliases) ?? textContent));
  findFile(connection, paths, callback);
}
