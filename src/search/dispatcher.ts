import { createCommand } from '../commands/base/create-command.ts';
import { tellMissingCommand } from '../commands/toolbar/missing-command.ts';
import {
  type AccountSetting,
  type ErrorCallback,
  type IRemoteConnection,
  mayComeLater,
  type SuccessCallback,
} from '../foundation/connection/types.ts';
import { NamedEvents } from '../foundation/events/named-callbacks.ts';
import { Qel, resolveName } from '../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  ApplicationObjects,
  type ObjectRegistry,
} from '../foundation/registries/application-objects.ts';
import { tellCompositionSlip } from '../foundation/registries/composition-slip.ts';
import { Connections, keptText, remoteConnectionWithId } from '../foundation/registries/connections.ts';
import { tellSlip } from '../foundation/util/author-slip.ts';
import { clone } from '../foundation/util/copies.ts';
import { error } from '../foundation/util/log.ts';
import { resolveFolderAliases } from '../foundation/util/texts.ts';
import { within } from '../foundation/util/within.ts';
import { faultOf, getChildNodeByName, getNodeValue, getXmlDom } from '../foundation/util/xml.ts';
import { Retry } from '../platform/line/retry.ts';
import { showToast } from '../platform/widgets/toast.ts';
import { SFLResourceReference } from '../streaming/reference/sfl-resource-reference.ts';
import { getCommand } from '../toolkit/command-configuration.ts';
import { addressLocate } from './commands/address-locate.ts';
import { fieldValueLocate, type KeywordRequest, keywordQuery } from './commands/keyword-query.ts';
import { readSearches } from './configuration.ts';
import { askNewest } from './newest-question.ts';
import {
  ADDRESS_SEARCH,
  type LocateEntry,
  type LocateEvents,
  type LocateTable,
  type SearchHint,
  type ZoomSettings,
} from './types.ts';

const names = ApplicationObjectNames;
const REMOTE = 'MX';
const USER_INPUT = '$(USER_INPUT)';
const NO_ANSWER = Symbol('no answer');
/** Milliseconds that a search waits for its files. On a dead line it then goes on, and says itself that nobody answers. */
const LONGEST_LOADING = 20_000;
/** The layer of the one point that a search has found. */
const PUSHPIN = {
  resource: 'PUSHPINLAYER_DUMMY_RESOURCE',
  id: 'pushpin',
  style: 'PUBLIC_FOLDER/styles/Pushpin/Default.sld.xml',
};

interface DispatcherParameters {
  mapName: string;
  /** For searches that name no area of their own. */
  constraintGeo?: string;
  geoBufferDist?: string;
  geoBufferUnit?: string;
}

/** A search that waits for its files has started, and is cancelled when its command takes over. */
interface DispatcherEvents extends Pick<LocateEvents, 'locateStarted' | 'locateCancelled'> {
  locatesLoaded(event: { locates: LocateTable; editEnabled: boolean }): void;
}

/**
 * Turns the search files that the map composition names into a table of searches, and each text that is entered into one
 * search: "keyword: text", "datasource:field:value", and everything else as an address.
 */
export class Locate extends NamedEvents<DispatcherEvents> {
  private locates: LocateTable = Object.create(null);
  private readonly defaultZoomParams: ZoomSettings = {};
  private editEnabled = false;
  private readonly registry: ObjectRegistry;
  private lastLoad = 0;
  private lastBuilt = 0;
  /** The newest load; done when it has ended, well or not. */
  private loading?: Promise<void>;
  /** Paths of the search files that the newest composition names. */
  private paths?: string[];
  /** The files as they came last, by path: an earlier one serves until a weak line has brought it again. */
  private readonly files = new Map<string, unknown>();
  /** A file that a weak line didn't bring would be missed for as long as the app runs. */
  private readonly retry = new Retry(() => this.startLoading());

  constructor(private readonly params: DispatcherParameters) {
    super('locatesLoaded', 'locateStarted', 'locateCancelled');
    this.registry = ApplicationObjects[params.mapName];
    this.registry
      .getObjectByName(names.MAP_VIEW)
      ?.mapCompositionLoaded.addCallback(() => this.startLoading());
  }

  getlocates(): LocateTable {
    return this.locates;
  }

  handlelocaterequested({ userInput }: { userInput: string }): void {
    this.locate(userInput);
  }

  // Loading.

  private resolveAliases = (text: string): string =>
    resolveFolderAliases(text, this.connection, this.registry) ?? text;

  private get connection(): IRemoteConnection {
    return remoteConnectionWithId(this.registry.getObjectByName(names.CONNECTION_ID) || REMOTE);
  }

  private startLoading(): void {
    this.loading = this.load().catch(error);
  }

  /**
   * Whether some search file has never come. A keyword would be taken for an address then, and nobody could tell by which
   * key a parcel is known.
   */
  private get isIncomplete(): boolean {
    return !this.paths?.every((path) => this.files.has(path));
  }

  private async load(): Promise<void> {
    this.retry.stop();
    const load = ++this.lastLoad;
    const settings = this.registry.getObjectByName(names.APP_SETTINGS);
    const paths = [...(settings?.getElementsByTagName('Locate') ?? [])]
      .map(({ textContent }) => this.resolveAliases(textContent ?? '').trim())
      .filter(Boolean);
    this.paths = paths;
    const layer = getNodeValue(
      getChildNodeByName(getChildNodeByName(settings, 'CustomAddress'), 'DbLayerName'),
    );
    let isComplete = true;
    /** The answer; nothing when it is a refusal. */
    const ask = (send: (take: SuccessCallback, fail: ErrorCallback) => void) =>
      new Promise<any>((resolve) => {
        const fail = (failure: unknown) => {
          if (mayComeLater(failure)) isComplete = false;
          resolve(mayComeLater(failure) ? NO_ANSWER : undefined);
        };
        send(resolve, fail);
      });
    const remote = Connections[REMOTE];
    if (paths.length || layer) {
      const files = paths.map(async (file) => {
        const params = { file, output: 'jsonxml', outputFormat: 'string' };
        const kept = await keptText(remote as IRemoteConnection, file);
        return kept ?? ask((take, fail) => remote.getFile(params, take, fail));
      });
      const custom = layer
        ? ask((take, fail) => remote.getJson('BrowseLayers.aspx', { layers: layer }, take, fail))
        : undefined;
      const texts = await Promise.all(files);
      if ((await custom)?.Layers?.Layer) this.editEnabled = true;
      // A user need not have one of his own.
      if (paths.length && texts.every((text) => text === undefined))
        tellCompositionSlip(`There is no search file: ${paths.join(', ')}.`, 'Only addresses can be found.');
      // What a later composition has brought stays.
      if (load < this.lastBuilt) return;
      paths.forEach((path, i) => {
        if (texts[i] !== NO_ANSWER) this.files.set(path, texts[i]);
      });
    }
    this.build(paths);
    // Whatever listeners make of it, this load is over.
    this.lastBuilt = load;
    if (isComplete) this.retry.succeeded();
    else if (load === this.lastLoad) this.retry.failed();
    this.notify('locatesLoaded', { locates: this.locates, editEnabled: this.editEnabled });
  }

  private build(paths: string[]): void {
    const table: LocateTable = Object.create(null);
    const settings: AccountSetting[] = this.connection?.accountSettings ?? [];
    const { constraintGeo, geoBufferDist, geoBufferUnit } = this.params;
    const defaults = {
      mapViewConstraint: settings.find(({ Name }) => Name === 'MAP_VIEW_CONSTRAINT')?.Property,
      constraintGeo,
      geoBufferDist,
      geoBufferUnit,
      resolveAliases: this.resolveAliases,
    };
    for (const path of paths) {
      const text = this.files.get(path);
      if (typeof text !== 'string') continue;
      const file = getXmlDom(text);
      const fault = faultOf(file);
      if (fault)
        tellSlip(path, `It is no valid XML: ${fault}.`, 'The searches behind the fault are missing.');
      Object.assign(this.defaultZoomParams, readSearches(file, table, { ...defaults, path }));
    }
    this.locates = table;
    this.setupPushpin();
  }

  /** Makes the place for a found point on the pushpin layer, and puts the layer onto the map. */
  setupPushpin(): void {
    const layer = this.registry.getObjectByName(names.PUSHPIN_LAYER);
    if (!layer) return;
    const reference = new SFLResourceReference(PUSHPIN.resource, resolveName('connectionID') || REMOTE, {
      identifiablePreference: false,
      clientOnly: true,
    });
    reference.tooltip = false;
    reference.id = PUSHPIN.id;
    reference.attr('style', PUSHPIN.style);
    reference.disableServerCalls = true;
    const resource = reference.getResource();
    if (resource) resource.keyFields = ['_QEL_ID'];
    // Each composition begins with an empty place.
    layer.removeChildById?.(PUSHPIN.id);
    layer.addChild(reference);
    this.registry.getObjectByName(names.MAP)?.addEntity(layer);
  }

  // Searching.

  locate(userInput: string): void {
    if (this.loading && this.isIncomplete) this.locateWithFiles(userInput).catch(error);
    else this.locateNow(userInput);
  }

  /** What a text means stands in the search files: waits for them, and asks once more for those that have failed. */
  private async locateWithFiles(userInput: string): Promise<void> {
    const isNewest = askNewest();
    this.notify('locateStarted', {});
    const load = async () => {
      await this.loading;
      if (!this.isIncomplete || !isNewest()) return;
      this.retry.now();
      await this.loading;
    };
    await within(LONGEST_LOADING, load());
    if (!isNewest()) return;
    this.notify('locateCancelled', {});
    this.locateNow(userInput);
  }

  private locateNow(userInput: string): void {
    const [first, ...others] = userInput.split(':');
    const entry = others.length ? this.entryOf(first.toLowerCase().trim()) : undefined;
    const isDatasource = others.length > 1 && /[./]/.test(first.slice(1));
    if (isDatasource) fieldValueLocate.exec({ userInput }, Qel.CommandContext);
    else if (entry) this.locateByKeyword(entry, others.join(':').trim());
    else this.locateAddress(userInput.trim());
  }

  private entryOf(keyword: string): LocateEntry | undefined {
    return keyword === ADDRESS_SEARCH ? undefined : this.locates[keyword];
  }

  /** One keyword of each search that has any, as a hint for who finds nothing. */
  private keywords(): SearchHint[] {
    const firstKeywords = new Map<LocateEntry, string>();
    for (const [keyword, entry] of Object.entries(this.locates)) {
      if (keyword && keyword !== ADDRESS_SEARCH && !firstKeywords.has(entry))
        firstKeywords.set(entry, keyword);
    }
    return Array.from(firstKeywords, ([{ title }, keyword]) => ({ keyword, title }));
  }

  private locateAddress(userInput: string): void {
    const { mapName } = this.params;
    const entry = clone(this.locates[ADDRESS_SEARCH] ?? {});
    const { defaultZoomParams, isIncomplete } = this;
    addressLocate.exec(
      { ...entry, userInput, defaultZoomParams, mapName, keywords: this.keywords(), isIncomplete } as any,
      Qel.CommandContext,
    );
  }

  private locateByKeyword(entry: LocateEntry, userInput: string): void {
    const { mapName } = this.params;
    if (entry.service) {
      const { defaultZoomParams } = this;
      const request = { ...clone(entry), defaultZoomParams, userInput, mapName };
      keywordQuery.exec(request as KeywordRequest, Qel.CommandContext);
      return;
    }
    getCommand(entry.commandNode, this.connection, (Command, definition, failure) => {
      if (failure) {
        showToast('This search could not be loaded. Check the connection and try again.');
        return;
      }
      const params: Record<string, any> = {};
      for (const [name, value] of Object.entries(definition?.parameters ?? {})) {
        params[name] = typeof value === 'string' ? value.replace(USER_INPUT, () => userInput) : value;
      }
      params.mapName = mapName;
      const { MinZoom, MaxZoom, Margin } = entry;
      if (MinZoom && MaxZoom && Margin) params.defaultZoomParams = { MinZoom, MaxZoom, Margin };
      const command = Command ? createCommand(Command, params) : null;
      if (!command) tellMissingCommand('This search');
      else if (command.isEnabled?.() !== false) command.exec();
    });
  }
}
