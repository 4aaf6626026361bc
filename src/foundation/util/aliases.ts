import type { IConnection } from '../connection/types.ts';
import { Qel } from '../names/names.ts';
import { ApplicationObjectNames, registryOf } from '../registries/application-objects.ts';
import { Connections } from '../registries/connections.ts';
import { Resources, resourceKey } from '../registries/resources.ts';
import { getClass } from './basics.ts';
import { resolveFolderAliases } from './texts.ts';
import { xmlToObject } from './xml.ts';

type Table = Record<string, any>;

/** Resolves the aliases of a text for a map: those of its connection, over them its known folders, then the custom. */
export function ResolveAliases<Text extends string | null | undefined>(
  text: Text,
  mapOrRegistry?: object | null,
  customAliases?: Table | null,
): Text {
  if (!text) return text;
  const registry = registryOf(mapOrRegistry);
  const connection: IConnection | undefined =
    Connections[registry?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) ?? ''];
  return resolveFolderAliases(text, connection, registry, customAliases);
}

/**
 * The value at a path, given as a dotted text or a list of names; null when a step is missing. Inherited members
 * count, but not those that every object has.
 */
export function GetProperty(object: unknown, path: string | string[]): any {
  let current: any = object;
  for (const name of typeof path === 'string' ? path.split('.') : path) {
    const isContainer = typeof current === 'object' && current !== null;
    if (!isContainer || !(name in current) || (name in Object.prototype && !Object.hasOwn(current, name))) {
      return null;
    }
    current = current[name];
  }
  return current;
}

/** Calls back with the resource once its metadata is loaded, or with null when it has none. */
export function GetResource(
  resourceName: string,
  connectionId: string,
  callback: (resource: any) => void,
): void {
  if (!resourceName || !connectionId) {
    callback(null);
    return;
  }
  const resource =
    Resources[resourceKey(resourceName, connectionId)] ?? new Qel.Layer.Resource(resourceName, connectionId);
  resource.loadResourceMetadata((metadata: unknown) => callback(metadata ? resource : null));
}

/** Calls back with a new reference to the resource, titled by its description, or with null. */
export function GetResourceRef(
  resourceName: string,
  connectionId: string,
  callback: (reference: any) => void,
): void {
  const reference = new Qel.Layer.ResourceReference(resourceName, connectionId);
  const resource = reference.getResource();
  if (!resource) {
    callback(null);
    return;
  }
  resource.loadResourceMetadata((metadata: any) => {
    if (metadata) reference.title = metadata.Description;
    callback(metadata ? reference : null);
  });
}

/**
 * The map's known folders as a table of its own: without the system folders unless they are asked for, and on
 * request with one alias per path, preferably one that is no system folder.
 */
export function getKnownFolderLocations(
  mapName: string,
  includeSystemFolders?: boolean,
  removeDuplicates?: boolean,
): Table {
  const registry = registryOf(mapName);
  const folders: Table = { ...registry?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS) };
  const systemFolders = registry?.getObjectByName(ApplicationObjectNames.SYSTEM_FOLDERS) ?? [];
  if (includeSystemFolders !== true) for (const alias of systemFolders) delete folders[alias];
  if (!removeDuplicates) return folders;

  const aliasByPath = new Map<string, string>();
  for (const alias of Object.keys(folders)) {
    const path = String(folders[alias]).toLowerCase();
    const holder = aliasByPath.get(path);
    if (holder !== undefined && systemFolders.includes(alias)) {
      delete folders[alias];
      continue;
    }
    if (holder !== undefined) delete folders[holder];
    aliasByPath.set(path, alias);
  }
  return folders;
}

/** A link element as an object, with its kind's members in the form that queries take. */
function linkDefinition(element: Element, resolve: (text: any) => any): Table {
  const { Name, ToResource, ...link } = xmlToObject(element) as Table;
  link.To = resolve(ToResource);
  if (link.Pk !== undefined) {
    const { Pk, Fk, ...others } = link;
    return { ...others, FromKey: Pk, ToKey: Fk };
  }
  if (link.Buffer !== undefined) {
    const buffer = typeof link.Buffer === 'string' ? { text: link.Buffer } : link.Buffer;
    link.Buffer = { Distance: buffer.text ?? '' };
    if (buffer.Unit !== undefined) link.Buffer.Unit = buffer.Unit;
  } else if (link.RTable !== undefined) link.RTable = resolve(link.RTable);
  return link;
}

/** The definitions of the links that a field list names, as in `OWNERS(NAME)`, by name; null when it names none. */
export function parseLinks(
  fieldList: string,
  linkElements: ArrayLike<Element>,
  knownFolders?: Table | null,
): Table | null {
  const resolve = (text: any) => (knownFolders ? ResolveAliases(text, null, knownFolders) : text);
  const links = new Map<string, Table>();
  for (const [, name] of String(fieldList ?? '').matchAll(/(\w+)\(/g)) {
    for (const element of Array.from(linkElements ?? [])) {
      if (element.getAttribute('Name') === name) links.set(name, linkDefinition(element, resolve));
    }
  }
  return links.size > 0 ? Object.fromEntries(links) : null;
}

/** A new object of the class that the element's `Class` attribute names, made with the same arguments; or null. */
export function loadClass(element: Element, ...others: unknown[]): any {
  const className = element.getAttribute('Class')?.split(',', 1)[0].trim();
  const NamedClass = className ? getClass(className) : undefined;
  return NamedClass ? new NamedClass(element, ...others) : null;
}
