import { type IConnection, mayComeLater } from '../../../foundation/connection/types.ts';
import { Qel } from '../../../foundation/names/names.ts';
import { ApplicationObjectNames, registryOf } from '../../../foundation/registries/application-objects.ts';
import { tellSlip } from '../../../foundation/util/author-slip.ts';
import { fieldReplace, resolveFolderAliases } from '../../../foundation/util/texts.ts';
import { faultOf, getXmlDom, XML2JSON } from '../../../foundation/util/xml.ts';
import type { QelMap } from '../../object/types.ts';

/** How to make a layer that doesn't exist yet. */
export interface LayerTemplate {
  Name: string;
  ResourceName?: string;
  /** Class of the resource reference. */
  Class?: string;
  /** Path of the layer's definition, with its aliases. */
  Definition?: string;
  includeGeometryFields?: string;
  includeDataConnUri?: string;
  [member: string]: any;
}

/** Templates by name, and the user's folder for which they were read, in upper case. */
export type LayerTemplates = Record<string, LayerTemplate> & { MapFolder?: any };

export type KnownFolders = Record<string, string | undefined>;

type TemplatesCallback = (templates?: LayerTemplates) => void;

/** The templates read so far; others look them up under this name. */
export function templatesRead(): LayerTemplates | undefined {
  return Qel.Util.OnDemandLayers;
}

/** Callers that wait for the same files, by connection and paths: at the start of the app several ask at once. */
const readings = new WeakMap<IConnection, Map<string, TemplatesCallback[]>>();

/** Calls back with the templates of the files that the application settings name, or with nothing. */
export function GetOnDemandLayers(
  map: QelMap,
  connection: IConnection,
  knownFolders: KnownFolders | null | undefined,
  callback: TemplatesCallback,
): void {
  const mapFolder = knownFolders?.MAP_FOLDER?.toUpperCase();
  const templates = templatesRead();
  if (templates && mapFolder && templates.MapFolder === mapFolder) {
    callback(templates);
    return;
  }
  const paths = configurationPaths(map, knownFolders);
  if (paths.length === 0) {
    callback();
    return;
  }
  const running = readings.get(connection) ?? new Map<string, TemplatesCallback[]>();
  readings.set(connection, running);
  const key = [mapFolder, ...paths].join('\n');
  const waiting = running.get(key);
  if (waiting) {
    waiting.push(callback);
    return;
  }
  const callbacks = [callback];
  running.set(key, callbacks);
  readFiles(connection, paths, knownFolders, (isComplete) => {
    const read = templatesRead();
    // While a file is missing, the next one to need a template asks for all of them again.
    if (read) read.MapFolder = isComplete ? mapFolder : undefined;
    running.delete(key);
    for (const waitingCallback of callbacks) waitingCallback(read);
  });
}

function configurationPaths(map: QelMap, knownFolders: KnownFolders | null | undefined): string[] {
  const settings = registryOf(map)?.getObjectByName(ApplicationObjectNames.APP_SETTINGS);
  const groups = settings?.getElementsByTagName('OnDemandLayerConfigs') ?? [];
  if (groups.length !== 1) return [];
  return [...groups[0].getElementsByTagName('OnDemandLayerConfig')]
    .map(({ textContent }) => String(fieldReplace(textContent, knownFolders) ?? textContent))
    .filter(Boolean);
}

/** The last file comes first, so that of equal names the one in the first file remains. */
function readFiles(
  connection: IConnection,
  paths: string[],
  knownFolders: KnownFolders | null | undefined,
  done: (isComplete: boolean) => void,
  isComplete = true,
): void {
  const path = paths.at(-1);
  if (path === undefined) {
    done(isComplete);
    return;
  }
  const next = (failure?: unknown) =>
    readFiles(connection, paths.slice(0, -1), knownFolders, done, isComplete && !mayComeLater(failure));
  const read = (text: unknown) => {
    keepTemplates(templatesIn(text, path), connection, knownFolders);
    next();
  };
  connection.getFile({ File: path, outputFormat: 'string' }, read, next);
}

function templatesIn(text: unknown, path: string): LayerTemplate[] {
  if (typeof text !== 'string') return [];
  const document = getXmlDom(text);
  const fault = faultOf(document);
  if (fault) {
    tellSlip(path, `It is no valid XML: ${fault}.`, 'The layers that it describes can not be made.');
    return [];
  }
  return [...document.getElementsByTagName('OnDemandLayer')]
    .map((element) => XML2JSON(element).OnDemandLayer)
    .filter(({ Name }) => typeof Name === 'string' && Name);
}

function keepTemplates(
  found: LayerTemplate[],
  connection: IConnection,
  knownFolders: KnownFolders | null | undefined,
): void {
  if (found.length === 0) return;
  const templates: LayerTemplates = Qel.Util.OnDemandLayers ?? Object.create(null);
  Qel.Util.OnDemandLayers = templates;
  for (const template of found) {
    template.ResourceName = resolveFolderAliases(template.ResourceName, connection, null, knownFolders);
    templates[template.Name] = template;
  }
}
