/*
 * Turns a record into markup by way of transformer files, and keeps the texts it has read in one
 * cache. A call of transform goes either straight to one path or, for a surface name, through the
 * configured locations until one of them gives markup; both ways end in transformByPath. There the
 * file's text is read, its Transformer element names a class, and an object of that class answers
 * the callback. Locations and application name have to be set before a surface is asked for, since
 * its paths are made from them.
 */
import { loadClasses } from '../../foundation/connection/scripts/class-scripts.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { isRefusal } from '../../foundation/connection/types.ts';
import { resolveName } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getClass } from '../../foundation/util/basics.ts';
import { error, warn } from '../../foundation/util/log.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { getXmlDom } from '../../foundation/util/xml.ts';
import type { Record as DataRecord } from '../../records/record.ts';

interface TransformParameters {
  /** The caller no longer wants an answer. */
  cancel?: unknown;
  applicationContextObject?: ObjectRegistry;
  /** Balloon menus, whose first items work on the record. */
  balloon?: { items?: { data?: Record<string, unknown> }[] }[];
  /**
   * Anything else is handed on to the transformer object under its own name.
   */
  [member: string]: any;
}

type MarkupCallback = (markup: unknown, ...others: any[]) => void;

const NOT_FOUND = '__notFound__';
const USE_STAGING = '__useStaging__';
const WEB_ADDRESS = /https?:\/\//i;

/**
 * SHA-256 digests, in hexadecimal, of the script modules that this deployment trusts. A module that isn't listed never
 * runs; by default none is.
 */
const trustedModules = new Set<string>();

async function digestOf(text: string): Promise<string> {
  const bytes = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  // Each byte gives two small letters or digits, 10 becoming "0a", so a digest has 64 characters.
  // Entries of the trusted set must be written in the same way to match.
  return Array.from(new Uint8Array(bytes), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/**
 * The transformer of configurations that were written before there were bindings: a file names a class, and an object
 * of that class makes the markup.
 */
class FirstSurfaceTransformer {
  /** By path in small letters: the text of a file, true for a module that is loaded, or one of the marks. */
  mCacheDict: Record<string, string | true> = Object.create(null);
  /**
   * Null until it is set; a surface then has just its additional paths to try.
   */
  transformerLocations: string[] | null = null;
  appName = '';

  setTransformerLocations(locations: string[]): void {
    this.transformerLocations = [...locations];
  }

  getTransformerLocations(): string[] | null {
    return this.transformerLocations && [...this.transformerLocations];
  }

  setApplicationName(name: string): void {
    this.appName = name;
  }

  getApplicationName(): string {
    return this.appName;
  }

  /** The next read of the path, and of what its file names, goes to the staging folder. */
  setStaging(path: string): void {
    // Paths are asked for in small letters, so a mark under any other spelling would not be found.
    const key = path.toLowerCase();
    const known = this.mCacheDict[key];
    if (typeof known === 'string' && known !== NOT_FOUND && key.indexOf('.xml') > 0) {
      const element = transformerElement(known);
      for (const name of ['QueryTransformerLocation', 'FormatTransformer', 'LayoutTransformer']) {
        const named = element?.getAttribute(name);
        // This also replaces the true of a loaded module, which is therefore read and checked
        // again.
        if (named) this.mCacheDict[named.toLowerCase()] = USE_STAGING;
      }
    }
    // This comes last, because the mark overwrites the text from which the named files were taken.
    this.mCacheDict[key] = USE_STAGING;
  }

  /** Calls back with the markup for a record on a surface, or by the path of a transformer file; with null without any. */
  transform(
    record: DataRecord | null | undefined,
    resource: any,
    pathOrSurface: string,
    callback: MarkupCallback,
    params: TransformParameters = {},
    transformerType?: string | null,
    additionalTransformations?: string[] | null,
  ): void {
    if (pathOrSurface.includes('/')) this.transformByPath(record, resource, pathOrSurface, callback, params);
    else {
      const table = this.placeholders(resource, pathOrSurface, transformerType);
      this.transformBySurface(record, resource, table, callback, params, additionalTransformations ?? []);
    }
  }

  private placeholders(resource: any, surfaceName: string, transformerType?: string | null) {
    // "a/b/c" gives the folder "a" and the name "c"; a name without a slash serves as both.
    const folders = String(resource?.dataResourceName || resource?.resourceName || '').split('/');
    return {
      LAYER_FOLDER: folders[0],
      LAYER_NAME: folders[folders.length - 1],
      APP_NAME: this.appName,
      SURFACE_NAME: surfaceName,
      TRANSFORMER_TYPE: transformerType || 'RecordTransformer',
    };
  }

  private async transformBySurface(
    record: DataRecord | null | undefined,
    resource: any,
    table: object,
    callback: MarkupCallback,
    params: TransformParameters,
    additional: string[],
  ): Promise<void> {
    // The promise settles with the transformer's answer, so a transformer has to call back even
    // when it has nothing; the search waits for it.
    const run = (pattern: string, bag: TransformParameters) =>
      new Promise<any[]>((resolve) => {
        const path = String(fieldReplace(pattern, table));
        this.transformByPath(record, resource, path, (...answer) => resolve(answer), bag);
      });
    const excluded = new Set(additional.map((path) => path.toLowerCase()));
    const paths = (this.transformerLocations ?? []).filter((path) => !excluded.has(path.toLowerCase()));
    // These runs are awaited for what they leave in the parameters, and their markup is dropped.
    // The copy of the parameters is shallow, so they share the balloon menus with the caller. A
    // useRequiredFields of the caller's own wins over the one given here.
    await Promise.all(additional.map((path) => run(path, { useRequiredFields: true, ...params })));
    // Counted before the search below, whose transformers may add items of their own to the same
    // menus.
    const commandCount = additional.length ? (params.balloon?.[0]?.items?.length ?? 0) : 0;

    // With the locations a, b, c and the additional path b, the order is a, c, b: the last
    // additional one is only the fallback.
    const tried = additional.length ? [...paths, additional[additional.length - 1]] : paths;
    let [markup, ...others]: any[] = [null];
    for (const path of tried) {
      [markup, ...others] = await run(path, { ...params });
      if (markup != null) break;
    }
    // A cancelled request gets no call at all, not even one with null.
    if (params.cancel) return;
    if (record && commandCount) {
      for (const menu of params.balloon ?? []) {
        // With a count of 3, the first three items of each menu get the record's key, and later
        // ones stay as they are.
        for (const { data } of (menu.items ?? []).slice(0, commandCount)) {
          if (!data) continue;
          data.KeyFields = record.getCompositeKeyField().join(',');
          data.KeyValues = record.getKey();
        }
      }
    }
    // The further values of the answer go out as one array here, while by path the transformer
    // gets the caller's callback itself.
    callback(markup ?? null, others);
  }

  private transformByPath(
    record: DataRecord | null | undefined,
    resource: any,
    path: string,
    callback: MarkupCallback,
    params: TransformParameters,
  ): void {
    // Failures such as an unreadable module or a throwing constructor end here as null, so that a
    // search over several locations can go on to the next.
    this.makeMarkup(record, resource, path.toLowerCase(), callback, params).catch((failure) => {
      error(failure);
      callback(null);
    });
  }

  private async makeMarkup(
    record: DataRecord | null | undefined,
    resource: any,
    path: string,
    callback: MarkupCallback,
    params: TransformParameters,
  ): Promise<void> {
    const registry = params.applicationContextObject;
    const id =
      registry?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) ?? resolveName('connectionID') ?? '';
    const connection: IConnection | undefined = Connections[id];
    // Has to be asked before the file is read, for the read replaces the mark with the text.
    const useStaging = this.mCacheDict[path] === USE_STAGING;
    const text = connection ? await this.readTransformer(connection, path, useStaging) : null;
    const configXml = text === null ? null : transformerElement(text);
    if (!connection || !configXml) {
      callback(null);
      return;
    }
    const location = configXml.getAttribute('QueryTransformerLocation')?.toLowerCase();
    const queryClass = configXml.getAttribute('QueryTransformerClassName');
    // A location without a class name, or the reverse, doesn't count: then the layout class is
    // used, and nothing is loaded.
    const isQuery = Boolean(location && queryClass);
    if (isQuery && !(await this.loadTransformerModule(connection, location!, queryClass!, useStaging))) {
      callback(null);
      return;
    }
    const Transformer = getClass(
      (isQuery ? queryClass : configXml.getAttribute('LayoutTransformerClassName')) ?? '',
    );
    if (!Transformer) {
      callback(null);
      return;
    }
    const { applicationContextObject, ...others } = params;
    // The cache is handed over itself, not as a copy, so whatever a transformer changes in it
    // holds for later reads. Only a query transformer gets the record.
    new Transformer().transform({
      objectCache: this.mCacheDict,
      ...(isQuery && { record }),
      resource,
      configXml,
      applicationContextObject,
      callback,
      useStaging,
      params: others,
    });
  }

  /**
   * The file's text from the cache or the service, or null when there is none; it doesn't throw
   * for a failed read.
   */
  private async readTransformer(
    connection: IConnection,
    path: string,
    useStaging: boolean,
  ): Promise<string | null> {
    const known = this.mCacheDict[path];
    if (known === NOT_FOUND) return null;
    if (typeof known === 'string' && !useStaging) return known;
    try {
      const text = await readText(connection, path, useStaging);
      this.mCacheDict[path] = text;
      return text;
    } catch (failure) {
      // Only the service can say that there is no such file; an answer that never came is asked for again.
      if (isRefusal(failure)) this.mCacheDict[path] = NOT_FOUND;
      // After any failure but a refusal the entry stays as it was, so a staging mark also holds
      // for the next attempt.
      return null;
    }
  }

  /** Whether the class is there, which a trusted module may have to bring first. */
  private async loadTransformerModule(
    connection: IConnection,
    location: string,
    className: string,
    useStaging: boolean,
  ): Promise<boolean> {
    const mark = this.mCacheDict[location];
    // An "internal" location stands for a class that needs no loading, so nothing is read or
    // checked for it.
    if (location === 'internal' || mark === true) return true;
    // A module goes to staging when its transformer file did, or when it bears the mark itself. A
    // failed read is not caught here and rejects.
    const text = await readText(connection, location, useStaging || mark === USE_STAGING);
    // The digest is taken from the very text that is run below, so a module changed by a single
    // character needs a new entry.
    if (!trustedModules.has(await digestOf(text))) {
      warn(`The script module "${location}" is not among those that this deployment trusts, and is not run.`);
      return false;
    }
    await loadClasses(text, location, className);
    // Set only after loading has succeeded; a module that was refused or failed is read again next
    // time.
    this.mCacheDict[location] = true;
    return true;
  }
}

function transformerElement(text: string): Element | null {
  return getXmlDom(text).getElementsByTagName('Transformer')[0] ?? null;
}

/** Only addresses of the service itself get the session's keys. */
function readText(connection: IConnection, path: string, fromStaging: boolean): Promise<string> {
  const staging = fromStaging ? '&Folder_Location=staging' : '';
  const address = WEB_ADDRESS.test(path)
    ? path + staging
    : connection.finalizeUrl(
        `${connection.getBaseUrl()}GetFile.aspx?File=${encodeURIComponent(path)}${staging}`,
      );
  return new Promise((resolve, reject) => {
    connection.getJson(address, (text: unknown) => resolve(String(text)), reject, 'text');
  });
}

/**
 * The one object that all importers share, with its cache, locations and application name.
 */
export const SurfaceTransformer = new FirstSurfaceTransformer();
