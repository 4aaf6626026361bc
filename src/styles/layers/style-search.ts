import { findFile } from '../../foundation/connection/files.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { stylePaths, styleReplacements, styleTemplatesIn } from './style-files.ts';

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
  const templates = styleTemplatesIn(applicationObjects.getObjectByName(ApplicationObjectNames.APP_SETTINGS));
  if (templates.length === 0) {
    setTimeout(callback);
    return;
  }
  const replacements = styleReplacements(applicationObjects, resourceName, styleName);
  findFile(connection, stylePaths(templates, replacements), callback);
}
