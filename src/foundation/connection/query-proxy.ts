import { resolveName } from '../names/names.ts';
import { callSafely } from '../util/call-safely.ts';
import { clone } from '../util/copies.ts';
import { isGiven } from '../util/texts.ts';
import { isSwitchedOnline } from './connectivity.ts';
import { responseCache } from './response-cache.ts';
import type {
  CacheMarks,
  ErrorCallback,
  IQueryProxy,
  IResponseCache,
  OutputType,
  RequestError,
  RequestParameters,
  StandIn,
  SuccessCallback,
} from './types.ts';
import { isFileNotFound, isOffline, isUnanswered, serviceErrorOf } from './types.ts';

/** What a query proxy needs of its connection. */
export interface ProxiedConnection {
  id?: string | null;
  userId?: string | null;
  standIn?: StandIn;
  request(
    service: string,
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void;
}

/**
 * An error callback for a read: when the data service is out of reach, the device answers in its place as far as it can. Such
 * an answer is for this once, since a better one may come with the next question.
 */
export function answeredByDevice(
  connection: Pick<ProxiedConnection, 'standIn'>,
  page: string,
  options: RequestParameters,
  success?: SuccessCallback,
  error?: ErrorCallback,
  outputType?: OutputType,
): ErrorCallback {
  return (failure) => {
    const answer = isUnanswered(failure) ? connection.standIn?.(page, options, outputType) : undefined;
    if (!answer) error?.(failure);
    else
      answer.then(
        (content) => callSafely(success, content),
        // What the device doesn't keep counts as not there while nobody else can be asked.
        (missing) => callSafely(error, isOffline(failure) && serviceErrorOf(missing) ? missing : failure),
      );
  };
}

/** The same parameters with their names in lower case; of two names that differ only in case the later one wins. */
export function normalizeParameters(params: RequestParameters | null | undefined): RequestParameters {
  const normalized: RequestParameters = Object.create(null);
  for (const [name, value] of Object.entries(params ?? {})) normalized[name.toLowerCase()] = value;
  return normalized;
}

/** The key under which a folder listing is kept: its folder, of which "Config/" and "Config" are one, and its pattern. */
export function listingKeyOf(params: RequestParameters): string {
  const { folder_name, search_pattern } = normalizeParameters(params);
  const folder = String(folder_name ?? '');
  const bare = folder.length > 2 ? folder.replace(/[\\/.]$/, '') : folder;
  return (folder && `${bare}.`) + (search_pattern ?? '');
}

/** Parsed documents and raw bytes are handed on as they are: the cache keeps texts and plain objects. */
function isCopyable(context: RequestParameters, outputType: OutputType | undefined): boolean {
  return String(outputType).toLowerCase() !== 'xml' && String(context.output).toLowerCase() !== 'bds';
}

interface CachedRead {
  kind: 'getfile' | 'browsepath';
  page: string;
  key: string;
  params: RequestParameters;
  /** Which errors are remembered in place of an answer. */
  keepsError: (error: RequestError) => boolean;
}

/** Milliseconds for which others may join a read: on a slow line some answers wait for others, and take longer than usual. */
const SHARING_TIME = 10_000;

/** Picks the service page that answers a query, and serves files and folder listings from the response cache. */
export class QueryProxy implements IQueryProxy {
  protected readonly connection: ProxiedConnection;
  protected readonly cache: IResponseCache;
  /** How often a file was forgotten: what was asked for before that is not kept afterwards. */
  private changes = 0;
  /** Who waits for the answer to a read that has begun a moment ago. */
  private readonly readers = new Map<string, { success?: SuccessCallback; error?: ErrorCallback }[]>();

  constructor(connection: ProxiedConnection) {
    this.connection = connection;
    // The cache on the device belongs to a later room, which publishes it under this name.
    this.cache = connection.id === 'MX' ? responseCache : (resolveName('Qel.Core.Cache') ?? responseCache);
  }

  query(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    this.connection.request(this.pageOf(params), params, success, error);
  }

  getFile(
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    const { file, outputformat } = normalizeParameters(params);
    if (!file) throw new Error("Connection.getFile: Missing required parameter 'file'!");
    if (!outputformat && /\.(xml|json)$/i.test(file)) params.outputFormat = 'JSON';
    const read: CachedRead = {
      kind: 'getfile',
      page: 'GetFile.aspx',
      key: String(file),
      params,
      keepsError: isFileNotFound,
    };
    this.readCached(read, success, error, outputType);
  }

  browse(
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    if (params.layers) {
      const page = 'BrowseLayers.aspx';
      const context = normalizeParameters(params);
      const orDevice = answeredByDevice(this.connection, page, context, success, error, outputType);
      this.connection.request(page, params, success, orDevice, outputType);
      return;
    }
    const { cacheOnError: _, ...listing } = params;
    const read: CachedRead = {
      kind: 'browsepath',
      page: 'BrowsePath.aspx',
      key: listingKeyOf(listing),
      params: listing,
      keepsError: () => true,
    };
    this.readCached(read, success, error, outputType);
  }

  putFile(
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    this.forgetFile(normalizeParameters(params).file);
    this.connection.request('PutFile.aspx', params, success, error, outputType);
  }

  /** Drops what the cache knows of a file that is about to be written, and the listings it falls under. */
  forgetFile(file: unknown): void {
    if (!file) return;
    this.changes++;
    // The device keeps files too, for whichever connection they are read.
    const caches = new Set([this.cache, resolveName('Qel.Core.Cache') ?? this.cache]);
    for (const cache of caches) cache.clear('putFile', String(file), cache.QUERY.STARTS_WITH);
  }

  protected pageOf(params: RequestParameters): string {
    const { keyvalue, keyname, geo } = normalizeParameters(params);
    if (isGiven(keyvalue) && isGiven(keyname)) return 'GetByKey.aspx';
    return isGiven(geo) ? 'GetByGeometry.aspx' : 'GetQuery.aspx';
  }

  private readCached(
    read: CachedRead,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    const context = normalizeParameters(read.params);
    if (!isCopyable(context, outputType)) {
      this.connection.request(read.page, read.params, success, error, outputType);
      return;
    }
    const isStaging = String(context.folder_location ?? '').toLowerCase() === 'staging';
    this.cache.get(read.kind, read.key, context, (content, marks) => {
      const isSomebodyThere = isSwitchedOnline() || this.connection.standIn;
      const isWorthAsking = marks?.isError && read.kind === 'browsepath' && isSomebodyThere;
      if (isStaging || content == null || isWorthAsking) {
        this.readService(read, context, success, error, outputType);
        return;
      }
      setTimeout(() => (marks?.isError ? error : success)?.(content), 0);
    });
  }

  /** Those who ask for the same thing at the same time share a request, and each gets a copy of the answer. */
  private readService(
    read: CachedRead,
    context: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    const { userId } = this.connection;
    const { changes } = this;
    const question = JSON.stringify([read.page, context, outputType, userId, changes]);
    const known = this.readers.get(question);
    if (known) {
      known.push({ success, error });
      return;
    }
    const readers = [{ success, error }];
    this.readers.set(question, readers);
    // On a weak line a request may never be answered. Who asks again later sends one of its own.
    const endSharing = () => this.readers.get(question) === readers && this.readers.delete(question);
    setTimeout(endSharing, SHARING_TIME);
    const keep = (content: any, marks?: CacheMarks) => {
      // An answer that was asked for by the previous user is not for the next.
      const isCurrent = this.connection.userId === userId && this.changes === changes;
      if (isCurrent) this.cache.set(read.kind, read.key, content, context, marks);
    };
    this.connection.request(
      read.page,
      read.params,
      (answer) => {
        keep(answer);
        endSharing();
        for (const reader of readers) callSafely(reader.success, clone(answer));
      },
      (failure) => {
        if (read.keepsError(failure)) keep(failure, { isError: true });
        endSharing();
        for (const reader of readers) {
          answeredByDevice(
            this.connection,
            read.page,
            context,
            reader.success,
            reader.error,
            outputType,
          )(failure);
        }
      },
      outputType,
    );
  }
}
