import { tellCommandSlip } from '../../commands/base/create-command.ts';
import {
  errorMessage,
  type IConnection,
  isFileNotFound,
  isOffline,
  isOwnRefusal,
  isRefusal,
  listOf,
  mayComeLater,
  type RequestError,
  refusalText,
} from '../../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Connections, fileConnection } from '../../foundation/registries/connections.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { getClass } from '../../foundation/util/basics.ts';
import { clone } from '../../foundation/util/copies.ts';
import { debug, error, warn } from '../../foundation/util/log.ts';
import { fieldReplace, resolveFolderAliases } from '../../foundation/util/texts.ts';
import { deviceCache } from '../../offline/kept-files/device-cache.ts';
import { workAhead } from '../../platform/line/spare-work.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { Templates } from '../templates/templates.ts';
import { type CommandEntry, commandsOf, parameterBag, type WidgetBinding } from '../widgets/binding.ts';
import type { IWidget, WidgetParameters } from '../widgets/widget.ts';

/** What draws records on a surface: the class of the widget, and its binding. */
export interface WidgetTemplate {
  widgetClassName: string;
  widgetBindingJson: WidgetBinding;
}

type RecordsInput = RecordSet | DataRecord | DataRecord[] | null | undefined;
/**
 * Without a widget the transformation has failed. A failure that may pass is handed over with it: there was no answer, and
 * one may come to the next question.
 */
type TransformCallback = (recordSet?: RecordSet, widget?: IWidget, failure?: unknown) => void;

/** The object form of a transformer file. */
interface TransformerFile {
  Transformer?: { Binding?: string; Class?: string; Version?: string };
}

const ERROR_PREFIX = 'Surface Transformer Error';

/** A version text as the number that it is compared by: all digits behind the first point are its fraction. */
function versionNumber(version: unknown): number {
  const [whole, ...rest] = String(version ?? '1.0').split('.');
  const number = rest.length ? Number(`${whole}.${rest.join('')}`) : Number(`0.${whole}`);
  if (!Number.isNaN(number)) return number;
  error('Invalid format of version number');
  return 0;
}

function toRecordSet(records: RecordsInput): RecordSet | null {
  if (records instanceof RecordSet) return records;
  const list = records == null ? [] : Array.isArray(records) ? records : [records];
  if (!list.every((record) => record instanceof DataRecord)) return null;
  const recordSet = new RecordSet(list[0]?.getCompositeKeyField());
  for (const record of list) recordSet.setRecord(record, true);
  return recordSet;
}

/** Something is wrong with the configuration, or with the call. */
class Misfit extends Error {}

/** Whether the same question may find an answer later. */
const mayPass = (failure: unknown) =>
  !(failure instanceof Misfit) && !(failure instanceof TypeError) && mayComeLater(failure);

/** Reads a file in its object form. */
function readFile<File>(connection: IConnection, file: string): Promise<File> {
  return new Promise((resolve, reject) => connection.getFile({ file, output: 'json' }, resolve, reject));
}

const NO_CARD = 'The card can not be shown.';

/** The same for a file that must be there: the service's own words may not say which one is missing. */
async function readNeeded<File>(connection: IConnection, file: string): Promise<File> {
  try {
    const content = await readFile<any>(connection, file);
    // The device keeps the half that could be read.
    const fault = Object.values<any>(content ?? {})[0]?.parsererror?.div?.value;
    if (fault)
      tellSlip(file, `It is no valid XML: ${fault}.`, 'What stands behind that is missing on the card.');
    return content;
  } catch (failure) {
    if (isOwnRefusal(failure)) tellSlip(file, `It can not be read: ${refusalText(failure)}.`, NO_CARD);
    else error(`The file "${file}" of a card can not be read.`);
    throw failure;
  }
}

/** For a question whose answer may not be waited for: then its failure is none either. */
function ahead<Answer>(answer: Promise<Answer>): Promise<Answer> {
  answer.catch(() => {});
  return answer;
}

/** Whether the device knows that the data service has no such file. Then nobody needs to wait for its answer. */
async function isKnownMissing(connection: IConnection, path: string): Promise<boolean> {
  return connection === Connections.LOCAL && deviceCache.isMissing(path);
}

/** Whether it draws the records of all layers that have no transformer of their own. */
const isDefault = (path: string) => path.toLowerCase().indexOf('_default_') > 0;

/** Whether there is such a file. No answer is no "no": then it fails. */
async function isThere(connection: IConnection, path: string, minVersion: unknown): Promise<boolean> {
  if (!(await isKnownMissing(connection, path))) return askWhetherThere(connection, path, minVersion);
  // An archive may be older than the file. Then the next card finds it.
  workAhead(() => {
    askWhetherThere(connection, path, minVersion).then(
      (isFound) => isFound && deviceCache.doubtArchiveOf(path),
      () => {},
    );
  });
  return false;
}

function askWhetherThere(connection: IConnection, path: string, minVersion: unknown): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const question = { SEARCH_PATTERN: path, minVersion };
    const take = (answer: any) => resolve(Boolean(answer?.Files?.File));
    const fail = (failure: RequestError) => (isRefusal(failure) ? resolve(false) : reject(failure));
    // A page around the app may register a connection that has no listings of its own.
    if (connection.browse) connection.browse(question, take, fail);
    else connection.getJson('BrowsePath.aspx', question, take, fail);
  });
}

/** The names of a folder's files for surfaces without a layer, in small letters; undefined when they could not be listed. */
function listDefaults(connection: IConnection, folder: string): Promise<Set<string> | undefined> {
  return new Promise((resolve) => {
    const take = (answer: any) =>
      resolve(new Set(listOf<{ name: string }>(answer?.Files?.File).map(({ name }) => name.toLowerCase())));
    const question = { folder_name: folder, search_pattern: '*_Default_*.*' };
    if (connection.browse) connection.browse(question, take, () => resolve(undefined));
    else resolve(undefined);
  });
}

/** The whole-number ids first, in rising order, then the others as they first came. */
function mergeCommands(lists: CommandEntry[][]): CommandEntry[] {
  // An object orders its keys in just this way.
  const byId: Record<string, CommandEntry> = Object.create(null);
  for (const entry of lists.flat()) byId[String(entry.ID)] = entry;
  return Object.values(byId);
}

/**
 * Finds what draws a resource's records on a surface. Files on the data service say so: a transformer file, looked for
 * along the configured paths and then the app's own, names the binding file and the class of the widget.
 */
class RecordTransformer {
  applicationObjects: ObjectRegistry | null = null;
  transformerLocations: string[] = [];
  defaultTransformerLocations: string[] = [];
  context: CommandContext | null = null;
  /** The commands that every card of a surface offers, by the surface's name in small letters. */
  private defaultCommandsHash = new Map<string, CommandEntry[]>();
  /** Of these, a file that comes first has got no answer yet: the next card asks for it again. */
  private readonly doubtfulDefaults = new Set<string>();
  private readonly listings = new Map<string, ReturnType<typeof listDefaults>>();

  init(
    registry: ObjectRegistry,
    first: string[],
    second: string[] | undefined,
    context: CommandContext,
  ): void {
    this.applicationObjects = registry;
    this.context = context;
    this.setTransformerLocations(first, second);
  }

  setTransformerLocations(first?: string[] | null, second?: string[] | null): void {
    this.transformerLocations = [...(first ?? [])];
    if (!second) return;
    this.defaultTransformerLocations = [...second];
    this.defaultCommandsHash.clear();
    this.listings.clear();
  }

  getTransformerLocations(): string[] {
    return [...this.transformerLocations, ...this.defaultTransformerLocations];
  }

  /** What the placeholders of a path stand for. */
  getReplacementHash(
    surfaceName?: string | null,
    resourceName?: string | null,
    transformerType?: string | null,
  ): Record<string, unknown> {
    const registry = this.applicationObjects;
    const table: Record<string, unknown> = {
      ...registry?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS),
    };
    if (resourceName) {
      const end = resourceName.lastIndexOf('/');
      table.LAYER_FOLDER = resourceName.slice(0, Math.max(end, 0));
      table.LAYER_NAME = resourceName.slice(end + 1);
    }
    table.APP_NAME = registry?.getObjectByName(ApplicationObjectNames.APP_NAME);
    if (surfaceName) table.SURFACE_NAME = surfaceName;
    table.TRANSFORMER_TYPE = transformerType || 'recordtransformer';
    return table;
  }

  getSearchLocations(resource: Resource, surfaceName: string): string[] {
    const table = this.getReplacementHash(surfaceName, dataNameOf(resource));
    return this.getTransformerLocations().map((pattern) => String(fieldReplace(pattern, table)));
  }

  /** A copy of the surface's commands, or the kept list itself; null when none are known yet. */
  getDefaultCommands(surfaceName: unknown, itself?: boolean): CommandEntry[] | null {
    if (typeof surfaceName !== 'string' || !surfaceName) return null;
    const kept = this.defaultCommandsHash.get(surfaceName.toLowerCase());
    if (!kept) return null;
    return itself ? kept : clone(kept);
  }

  /** Loads the surface's commands from the first default path that has them. Without any, the next request asks again. */
  setDefaultCommands(connection: IConnection, surfaceName: string, callback: () => void): void {
    if (this.defaultTransformerLocations.length === 0) {
      callback();
      return;
    }
    this.loadDefaultCommands(connection, surfaceName).then(callback, (failure) => {
      // Most surfaces have no commands of their own.
      const report = isFileNotFound(failure) ? debug : error;
      report([ERROR_PREFIX, errorMessage(failure)].filter(Boolean).join(': '));
      callback();
    });
  }

  private async loadDefaultCommands(connection: IConnection, surfaceName: string): Promise<void> {
    const table = this.getReplacementHash(surfaceName);
    const kept = this.defaultCommandsHash;
    const key = surfaceName.toLowerCase();
    let failure: unknown;
    this.doubtfulDefaults.delete(key);
    const reads = this.defaultTransformerLocations.map((pattern) =>
      ahead(this.readDefault(connection, fieldReplace(pattern, table))),
    );
    for (const read of reads) {
      try {
        const file = await read;
        const binding = fieldReplace(file.Transformer?.Binding, table);
        const { Widget } = await readFile<{ Widget?: WidgetBinding }>(connection, binding);
        kept.set(key, listOf(Widget?.Command));
        return;
      } catch (reason) {
        failure = reason;
        if (mayPass(reason)) this.doubtfulDefaults.add(key);
      }
    }
    throw failure;
  }

  private async readDefault(connection: IConnection, path: string): Promise<TransformerFile> {
    if ((await isKnownMissing(connection, path)) || (await this.isUnlisted(connection, path)))
      throw { Response: { Error: { message: `File not found: ${path}` } } };
    return readFile(connection, path);
  }

  /** Whether a listing of its folder lacks the file. No folder has defaults for all surfaces, and one answer tells of them all. */
  private async isUnlisted(connection: IConnection, path: string): Promise<boolean> {
    const end = path.lastIndexOf('/');
    const folder = path.slice(0, end);
    const listing = this.listings.get(folder) ?? listDefaults(connection, folder);
    this.listings.set(folder, listing);
    const names = await listing;
    // Without an answer, the next one asks again.
    if (!names) this.listings.delete(folder);
    return names !== undefined && !names.has(path.slice(end + 1).toLowerCase());
  }

  /** Finds and reads the files. Calls back with null when that fails. */
  getTemplates(
    records: RecordsInput,
    resource: Resource,
    surfaceName: string,
    params: WidgetParameters | null | undefined,
    callback: (template: WidgetTemplate | null, recordSet?: RecordSet, failure?: unknown) => void,
    additionalDefaults?: string | string[] | null,
  ): void {
    const surfaces =
      typeof additionalDefaults === 'string' ? [additionalDefaults] : (additionalDefaults ?? []);
    this.findTemplate(records, resource, surfaceName, params ?? {}, surfaces).then(
      ([template, recordSet]) => callback(template, recordSet),
      (failure) => {
        error(`${ERROR_PREFIX}: ${errorMessage(failure)}`);
        if (mayPass(failure)) callback(null, undefined, failure);
        else callback(null);
      },
    );
  }

  private async findTemplate(
    records: RecordsInput,
    resource: Resource,
    surfaceName: string,
    params: WidgetParameters,
    additionalDefaults: string[],
  ): Promise<[WidgetTemplate, RecordSet]> {
    const recordSet = toRecordSet(records);
    if (!recordSet) throw new Misfit("'records' parameter is not of a valid object type.");
    const registry = this.applicationObjects;
    if (!registry) throw new Misfit('Application objects not set.');
    if (this.transformerLocations.length === 0) {
      throw new Misfit('Record transformer search locations not set.');
    }
    params.resource = resource;
    params.ConnectionId ||=
      resource.connectionId || registry.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
    params.ResourceName = dataNameOf(resource);
    const connection = fileConnection(params.ConnectionId ?? '');
    if (!connection) throw new Misfit(`There is no connection "${params.ConnectionId}".`);

    const isPath = surfaceName.includes('/');
    const finding = isPath ? surfaceName : this.findTransformer(connection, resource, surfaceName, params);
    // On a slow line each answer takes seconds, and these need nothing of the others.
    const gathering = isPath ? null : this.gatherCommands(connection, surfaceName, additionalDefaults);
    const path = await finding;
    const [widgetClassName, bindingPath] = await this.readTransformer(connection, path);
    const widgetBindingJson = await this.readBinding(connection, bindingPath);
    widgetBindingJson.isForAllLayers = isDefault(path);
    const commands = await gathering;
    if (commands) widgetBindingJson.DefaultCommands = clone(commands);
    return [{ widgetClassName, widgetBindingJson }, recordSet];
  }

  private async gatherCommands(
    connection: IConnection,
    surfaceName: string,
    additionalDefaults: string[],
  ): Promise<CommandEntry[] | null> {
    const names = [surfaceName, ...additionalDefaults];
    await Promise.all(
      names
        .filter(
          (name) => !this.getDefaultCommands(name, true) || this.doubtfulDefaults.has(name.toLowerCase()),
        )
        .map((name) => new Promise<void>((done) => this.setDefaultCommands(connection, name, done))),
    );
    const lists = names.map((name) => this.getDefaultCommands(name, true));
    return additionalDefaults.length ? mergeCommands(lists.map((list) => list ?? [])) : lists[0];
  }

  /** The first file that is new enough; one of the app's own is always. */
  private async findTransformer(
    connection: IConnection,
    resource: Resource,
    surfaceName: string,
    { minVersion }: WidgetParameters,
  ): Promise<string> {
    const paths = this.getSearchLocations(resource, surfaceName);
    const configured = paths.splice(0, this.transformerLocations.length);
    let offline: unknown;
    for (const group of [configured, paths]) {
      // Together, for on a slow line each answer takes seconds. Their order decides all the same.
      const asked = group.map((path) => ({ path, found: ahead(isThere(connection, path, minVersion)) }));
      for (const { path, found } of asked) {
        const isFound = await found.catch((failure) => {
          if (!isOffline(failure)) throw failure;
          // The device keeps some of the files, and the next may be one of them.
          offline = failure;
          return false;
        });
        if (!isFound) continue;
        if (isDefault(path)) return path;
        const file = await readFile<TransformerFile>(connection, path);
        const version = file.Transformer?.Version;
        if (versionNumber(version) >= versionNumber(minVersion)) return path;
        const wrong = `Its Version is ${version ?? 'missing'}, and ${minVersion} is the least here.`;
        tellSlip(path, wrong, `It is passed over for the surface "${surfaceName}".`, warn);
      }
    }
    if (offline) throw offline;
    debug('Can not find the transformer');
    throw new Misfit(
      `Record transformer file not found for surface: ${surfaceName}, resource: ${resource.resourceName}.`,
    );
  }

  /** The class of the widget, and the path of its binding file. */
  private async readTransformer(connection: IConnection, path: string): Promise<[string, string]> {
    const resolve = (text: string) => resolveFolderAliases(text, connection, this.applicationObjects);
    const file = resolve(path);
    const { Transformer } = (await readNeeded<TransformerFile | null>(connection, file)) ?? {};
    if (!Transformer?.Binding || !Transformer.Class) {
      throw new Misfit(`The transformer file "${path}" names no binding and class.`);
    }
    if (!getClass(Transformer.Class))
      tellSlip(file, `There is no widget class "${Transformer.Class}".`, NO_CARD);
    return [Transformer.Class, resolve(Transformer.Binding)];
  }

  private async readBinding(connection: IConnection, path: string): Promise<WidgetBinding> {
    const { Widget } = (await readNeeded<{ Widget?: WidgetBinding } | null>(connection, path)) ?? {};
    if (!Widget) throw new Misfit(`The binding file "${path}" describes no widget.`);
    for (const { Class, Parameter, Label, ID } of commandsOf(Widget)) {
      if (Class) tellCommandSlip(path, Class, parameterBag(Parameter), Label ?? ID);
    }
    // They are needed next, and on a slow line each answer takes seconds.
    for (const { Template } of [Widget, ...listOf(Widget.Link)]) {
      if (Template) Templates.getTemplateByPath(Template, this.context?.mapName ?? '', () => {});
    }
    // The file is kept by the connection and must stay as it was read.
    return { ...Widget, file: path };
  }

  /** Makes the widget that draws the records on the surface. After a failure it calls back later, without them. */
  transform(
    records: RecordsInput,
    resource: Resource,
    surfaceName: string,
    params: WidgetParameters | null | undefined,
    callback: TransformCallback,
    additionalDefaults?: string | string[] | null,
  ): void {
    const bag = params ?? {};
    const take = (template: WidgetTemplate | null, recordSet?: RecordSet, failure?: unknown) => {
      bag.surfaceName = surfaceName;
      if (template && recordSet && this.makeWidget(template, recordSet, bag, callback)) return;
      setTimeout(() => (failure ? callback(undefined, undefined, failure) : callback()));
    };
    this.getTemplates(records, resource, surfaceName, bag, take, additionalDefaults);
  }

  /** The same with a binding that was found before, as for the cards of a list. */
  transformBinding(
    records: RecordsInput,
    widgetClassName: string,
    widgetBindingJson: WidgetBinding,
    params: WidgetParameters | null | undefined,
    callback: TransformCallback,
  ): void {
    if (typeof callback !== 'function' || !widgetBindingJson || typeof widgetClassName !== 'string') {
      error(`${ERROR_PREFIX}: transformBinding incorrect parameters`);
      return;
    }
    const recordSet = toRecordSet(records);
    if (!recordSet) {
      error(`${ERROR_PREFIX}: 'records' parameter is not of a valid object type.`);
      callback();
      return;
    }
    if (!this.makeWidget({ widgetClassName, widgetBindingJson }, recordSet, params ?? {}, callback))
      callback();
  }

  private makeWidget(
    { widgetClassName, widgetBindingJson }: WidgetTemplate,
    recordSet: RecordSet,
    params: WidgetParameters,
    callback: TransformCallback,
  ): boolean {
    const Widget = getClass(widgetClassName) as typeof IWidget | undefined;
    if (!Widget || !this.context) {
      error(`${ERROR_PREFIX}: There is no widget class "${widgetClassName}".`);
      return false;
    }
    try {
      new Widget(widgetBindingJson, null, recordSet, this.context, params, callback);
      return true;
    } catch (failure) {
      error(`${ERROR_PREFIX}: The card "${widgetBindingJson.Template}" fails: ${errorMessage(failure)}`);
      return false;
    }
  }
}

/** The name under which a resource's data is known: that of the resource it was made from, where there is one. */
function dataNameOf(resource: Resource): string {
  return resource.getBaseResourceName() || resource.resourceName;
}

export const SurfaceTransformerV2 = new RecordTransformer();
