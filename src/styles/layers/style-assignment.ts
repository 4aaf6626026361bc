import { putFile, searchFile } from '../../foundation/connection/files.ts';
import { type IConnection, serviceErrorOf } from '../../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
  registryOf,
} from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import type { IMapLayer } from '../../map/object/map-layer.ts';
import type { QelMap } from '../../map/object/types.ts';
import { openDialog } from '../../platform/widgets/dialog.ts';
import { layerNameOf } from '../../records/resource-names.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { SldStyle } from '../style.ts';
import { stylePaths, styleReplacements } from './style-files.ts';

/** What a style assignment ends with; empty when the reference has its style. */
export interface StyleOutcome {
  error?: string;
}

/**
 * Gives a resource reference its style file: the first that exists along the style paths, or else a new one made from the
 * public default style for the layer's kind of geometry. Then the map layer is redrawn, or the callback called. A failure is
 * shown to the user and reported once the message is closed; the reference keeps its style.
 */
export function AssignOrCreateStyle(
  reference: ResourceReference,
  sldFileName: string | null | undefined,
  useStaging: boolean | undefined,
  destinations: string[] | null | undefined,
  layerOrCallback: IMapLayer | ((outcome: StyleOutcome) => void) | null | undefined,
  map: QelMap,
  params?: { saveStylePath?: string } | null,
): void {
  const registry = registryOf(map)!;
  const connection: IConnection = Connections[registry.getObjectByName(ApplicationObjectNames.CONNECTION_ID)];
  const resourceName = reference.getResourceName();
  const layerName = layerNameOf(resourceName);
  const values = styleReplacements(registry, resourceName, sldFileName || 'Default');
  const savePath = params?.saveStylePath && String(fieldReplace(params.saveStylePath, values));
  const candidates = candidatePaths(registry, destinations, values);

  const succeed = (path: string, isStaged: boolean | undefined) => {
    const style = new SldStyle(path);
    style.useStagingFolder = isStaged === true;
    reference.attr('style', style);
    finish();
  };
  const finish = () => {
    if (typeof layerOrCallback === 'function') layerOrCallback({});
    else layerOrCallback?.refresh();
  };
  const fail = (
    message = `Could not create style for the layer "${layerName}". A new style will have to be created manually.`,
  ) => {
    const report = () => {
      if (typeof layerOrCallback === 'function') layerOrCallback({ error: message });
    };
    openDialog({
      title: 'Error',
      content: message,
      buttons: [{ label: 'OK', isMain: true }],
      onClose: report,
    });
  };
  /** Reads a style file as it stands, and writes it to the first path that takes it. */
  const copy = (from: string, targets: string[]) => {
    connection.getJson(
      'GetFile.aspx',
      { file: from },
      (text) => {
        if (typeof text !== 'string' || !text || serviceErrorOf(text)) fail();
        else
          putFile(connection, targets, text, (path) => (path === undefined ? fail() : succeed(path, true)));
      },
      () => fail(),
    );
  };

  const search = useStaging ? { FOLDER_LOCATION: 'STAGING' } : {};
  searchFile(
    connection,
    candidates,
    (found, unanswered) => {
      if (found !== undefined && savePath === found) {
        reference.attr('style', found);
        finish();
      } else if (found !== undefined && savePath) copy(found, [savePath]);
      else if (found !== undefined) succeed(found, useStaging);
      // The layer may have a style of its own, which a new one would overwrite.
      else if (unanswered) fail();
      else {
        loadGeometryKind(reference, (kind) => {
          if (!kind) fail('The geometry type cannot be determined.');
          else copy(`PUBLIC_FOLDER/Styles/Default${kind}.sld.xml`, savePath ? [savePath] : candidates);
        });
      }
    },
    search,
  );
}

/** The given templates, or those of the map composition; where there are none, the folders of map and user. */
function candidatePaths(
  registry: ObjectRegistry,
  destinations: string[] | null | undefined,
  values: Record<string, any>,
): string[] {
  if (destinations?.length) return destinations.map((path) => String(fieldReplace(path, values) ?? path));
  const settings: Element | undefined = registry.getObjectByName(ApplicationObjectNames.APP_SETTINGS);
  const lists = settings?.getElementsByTagName('Styles') ?? [];
  const configured = lists.length === 1 ? stylePaths(lists[0].getElementsByTagName('Style'), values) : [];
  if (configured.length > 0) return configured;

  const { MAP_FOLDER, USER, LAYER_NAME, FILE_NAME } = values;
  const folders = MAP_FOLDER && MAP_FOLDER !== USER ? [MAP_FOLDER, USER] : [USER];
  return folders.map((folder) => `${folder}/Styles/${LAYER_NAME}/${FILE_NAME}.sld.xml`);
}

/** The kind of geometry as the names of the default styles have it. */
function loadGeometryKind(reference: ResourceReference, callback: (kind?: string) => void): void {
  const resource = reference.getResource();
  if (!resource) {
    callback();
    return;
  }
  resource.loadResourceMetadata(() => {
    const kind = resource.getMetadata()?.GeometryType;
    callback(kind && /^line/i.test(kind) ? 'Line' : kind);
  });
}
