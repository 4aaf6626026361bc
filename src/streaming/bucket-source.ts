import type { IConnection, IRemoteConnection, ServerJSON } from '../foundation/connection/types.ts';
import { isSessionExpired } from '../foundation/connection/types.ts';
import { tellRefusedRecords } from '../foundation/registries/composition-slip.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { takeLine } from '../platform/line/line.ts';
import { bucketParameters, directoryParameters, queryOfKeys, quotedKey } from './bucket-requests.ts';
import type { FlatShapes } from './flat-shapes.ts';
import type { ViewRequest } from './types.ts';
import { BucketReader, type ReplyCallback } from './worker/bucket-reader.ts';
import type { BucketName, PublishedLayer } from './worker/messages.ts';

/** An answer with the geometries of its rows, where they came flat. */
export interface BucketAnswer {
  answer: ServerJSON | null;
  shapes: FlatShapes | null;
  /** The service broke off: there may be more rows. */
  isPart: boolean;
}

/** What became of a request: an answer, "failed", or "dropped" because nobody wanted it any more. */
export type BucketOutcome = BucketAnswer | 'failed' | 'dropped';

type TakeOutcome = (outcome: BucketOutcome) => void;

function readJson(text: string): BucketOutcome {
  try {
    return { answer: JSON.parse(text), shapes: null, isPart: false };
  } catch {
    return 'failed';
  }
}

/** Asks the data service for buckets: by query, or as published files. Binary answers are read in a thread. */
export class BucketSource {
  connection: IConnection | null;
  private readonly reader = new BucketReader();
  private requests = new AbortController();
  /** Where the buckets of a published layer lie; null for any other layer. */
  private publishedLayer: PublishedLayer | null = null;

  constructor(public connectionId: string) {
    this.connection = Connections.getConnectionObject(connectionId) ?? null;
  }

  /** Ends the thread, and with it whatever is read or fetched there. */
  close(): void {
    this.reader.close();
  }

  /** Ends all requests, since nobody wants their answers any more. */
  cancel(): void {
    this.close();
    this.requests.abort();
    this.requests = new AbortController();
  }

  get readsDevice(): boolean {
    return String(this.connectionId).toUpperCase() === 'LOCAL';
  }

  private ask(
    layer: string,
    address: string,
    parameters: object,
    success: (answer: any) => void,
    failure: () => void,
  ): void {
    const fail = (reason: unknown) => {
      tellRefusedRecords(layer, reason);
      failure();
    };
    const { signal } = this.requests;
    const limits = this.readsDevice ? {} : { signal, lineRank: 'records' };
    if (this.connection) this.connection.getJson(address, { ...parameters, ...limits }, success, fail);
    else failure();
  }

  /** Asks which buckets lie in the cells. The answer is null when there was none. */
  askDirectory(
    params: ViewRequest,
    cells: string[],
    minBucketSize: number,
    maxLevel: number | undefined,
    take: (answer: ServerJSON | null) => void,
  ): void {
    this.connection ??= Connections.getConnectionObject(this.connectionId) ?? null;
    this.ask(
      params.resourceName,
      `${this.connection?.getBaseUrl(params.resourceName) ?? ''}GetDD.ashx`,
      directoryParameters(params, cells, minBucketSize, maxLevel),
      (answer) => take(typeof answer === 'object' ? answer : null),
      () => take(null),
    );
  }

  fetchBucket(params: ViewRequest, bucket: BucketName, take: TakeOutcome): void {
    if (params.metadata?.Pmx && !this.readsDevice) this.publishedLayer ??= this.describePublished(params);
    if (this.publishedLayer && !this.readsDevice)
      this.fetchPublished(params, bucket, this.publishedLayer, take);
    else this.query(params, bucket.query ?? '', bucket, null, take);
  }

  /** Fetches in one request the records that lie in these quadkeys themselves, and not below them. */
  fetchKeys(params: ViewRequest, keys: string[], take: TakeOutcome): void {
    this.query(params, queryOfKeys(keys), null, keys, take);
  }

  private query(
    params: ViewRequest,
    query: string,
    bucket: BucketName | null,
    keys: string[] | null,
    take: TakeOutcome,
  ): void {
    const { resourceName } = params;
    const read = (answer: ServerJSON | ArrayBuffer | string) => {
      if (typeof answer === 'string') take(readJson(answer));
      else if (answer instanceof ArrayBuffer) {
        const shell = { Response: { Results: { Data: {}, totalRecords: 0, datasource: resourceName } } };
        this.reader.ask([shell, answer, bucket, keys?.map(quotedKey) ?? null], taking(take));
      } else take({ answer, shapes: null, isPart: false });
    };
    this.ask(
      resourceName,
      `${this.connection?.getDomainUrl(resourceName) ?? ''}GetQuery.aspx`,
      bucketParameters(params, query, bucket?.cftid ?? null, this.readsDevice),
      read,
      () => take('failed'),
    );
  }

  private describePublished(params: ViewRequest): PublishedLayer {
    const address = this.connection?.getBaseUrl(params.resourceName) ?? '';
    const { resourceName, dataResourceName, metadata, fields } = params;
    return {
      MX_CANDY: '',
      pmx_jsonUrl: address,
      attr_jsonUrl: address,
      layer: resourceName,
      // Only plain data crosses to the thread, and descriptions may carry more than that.
      layerAttr: JSON.parse(JSON.stringify({ Schema: metadata?.Schema })),
      fields: fields ?? '',
      sdmParams: { resourceName, dataResourceName },
    };
  }

  private fetchPublished(
    params: ViewRequest,
    bucket: BucketName,
    layer: PublishedLayer,
    take: TakeOutcome,
  ): void {
    const connection = this.connection as IRemoteConnection;
    // Configuration may send a layer's connection to another host, which must not see the token.
    const finalAddress = () => new URL(connection.finalizeUrl(layer.pmx_jsonUrl), document.baseURI);
    const findToken = () => finalAddress().searchParams.get('MX_CANDY') ?? '';
    const token = findToken();
    const { origin, pathname } = finalAddress();
    const address = origin + pathname;
    const published = { ...layer, MX_CANDY: token, pmx_jsonUrl: address, attr_jsonUrl: address };
    const leaveLine = takeLine('records', address);
    this.reader.ask([bucket, params.fields ?? '', published, null], (reply) => {
      leaveLine();
      // The thread asks by itself, so the connection doesn't learn that its session has ended.
      const error = reply && reply !== 'broken' && reply.error;
      if (isSessionExpired(error) && token === findToken()) {
        connection.sessionExpired?._notify(error as ServerJSON);
      }
      taking(take)(reply);
    });
  }
}

function taking(take: TakeOutcome): ReplyCallback {
  return (reply) => {
    if (reply === null) take('dropped');
    else if (reply === 'broken') take('failed');
    else take({ answer: reply.json, shapes: reply.shapes, isPart: Boolean(reply.error) });
  };
}
