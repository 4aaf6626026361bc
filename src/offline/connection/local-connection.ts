import { TransactionNames } from '../../edits/edit-versions.ts';
import { NUMBER_LIMIT } from '../../edits/records/record-numbers.ts';
import {
  type ConnectionCall,
  type ErrorCallback,
  type IConnection,
  type IQueryProxy,
  isOffline,
  isOwnRefusal,
  isUnanswered,
  type OutputType,
  type RequestError,
  type RequestParameters,
  type ServerJSON,
  type SuccessCallback,
} from '../../foundation/connection/types.ts';
import { Resources, resourceKey } from '../../foundation/registries/resources.ts';
import { getConnectionId } from '../../foundation/util/basics.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { clone } from '../../foundation/util/copies.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { Point } from '../../geometry/point.ts';
import { Retry } from '../../platform/line/retry.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import type { LayerMetadata } from '../../resources/metadata.ts';
import { Resource } from '../../resources/resource.ts';
import { TransactionClientLocal } from '../device-edits/device-edit-client.ts';
import { LinkedRequest } from './links.ts';
import { LCQueryProxy, type OwningConnection } from './local-query-proxy.ts';
import { canonicalParameters, LocalError, NotOnDevice, resolvePaths } from './request.ts';

/** What answers the calls of the connection. */
interface LocalBackEnd extends IQueryProxy {
  getLDR: ConnectionCall;
  getDD: ConnectionCall;
}

interface DatabaseParameters {
  name: string;
  version: string;
  description: string;
  dbSize: number;
}

interface LocalConnectionParameters {
  /** Of the database with the tables. */
  name?: string;
  version?: string;
  description?: string;
  size?: number;
  baseClass?: new (connection: OwningConnection, database: DatabaseParameters) => LocalBackEnd;
}

type Operation = 'query' | 'getLDR' | 'getDD' | 'getFile' | 'browse' | 'putFile';
type SharedOperation = 'query' | 'getFile' | 'browse' | 'getDD';

/** The pages that are answered here, by a piece of their names. The first that fits decides. */
const PAGES: readonly [name: string, operation: Operation][] = [
  ['getquery', 'query'],
  ['getbykey', 'query'],
  ['getbygeometry', 'query'],
  ['identify', 'query'],
  ['getdd', 'getDD'],
  ['getldr', 'getLDR'],
  ['browselayers', 'browse'],
  ['managelayers', 'browse'],
  ['getfile', 'getFile'],
  ['browsepath', 'browse'],
];

const CONNECT_FIRST = 'please make sure you are connected to the internet and try reloading the app.';
const NO_FIRST_VERSION = `Error: Could not find an active Version. If this is your first time using the app, or you have recently cleared your cache, ${CONNECT_FIRST}`;
const NO_VERSION = `Error: Could not find an active Version. If you have recently cleared your cache, ${CONNECT_FIRST}`;

/** The connection to the data on the device. It answers the pages of the data service from tables and kept files. */
export class LocalConnection implements IConnection, OwningConnection {
  /** From this number of a record on, a new edit version is begun. */
  static readonly MAX_RECSEQ = NUMBER_LIMIT;

  userId = null;
  group = null;
  account: string | null = null;
  login: string | null = null;
  readonly _loadArray: (() => void)[] = [];
  fieldReplaceHash?: { ACCOUNT_NAME: string | null; LOGIN_NAME: string | null };
  private remote!: IConnection;
  private backEnd!: LocalBackEnd;
  private client!: TransactionClientLocal;
  private hasVersion = false;
  private readonly missingVersion = new Retry(() => this.openVersion());

  constructor(params: LocalConnectionParameters | null | undefined, remote: IConnection) {
    this.init(params, remote);
  }

  init(params: LocalConnectionParameters | null | undefined, remote: IConnection): void {
    const {
      name = 'appDBs',
      version = '1.0',
      description = 'Application Database',
      size: dbSize = 5 * 1024 * 1024,
      baseClass: BackEnd = LCQueryProxy,
    } = params ?? {};
    this.remote = remote;
    this.account = remote.account;
    this.login = remote.login;
    this.fieldReplaceHash = { ACCOUNT_NAME: remote.account, LOGIN_NAME: remote.login };
    this.backEnd = new BackEnd(this, { name, version, description, dbSize });
    this.client = new TransactionClientLocal(remote, { ...params, name });
    this.openVersion();
  }

  // The edit version of the device.

  /** New records are named after it. Until the device has an edit version, they are those of the data service's own connection. */
  get sessionId(): string | null {
    return this.hasVersion ? this.client.getUserDeviceId() : this.remote.sessionId;
  }

  /** Goes on with the device's edit version, or begins one, which takes the data service. */
  private openVersion(): void {
    const { client } = this;
    const sequence = client.getSequenceId();
    const isUsedUp = sequence !== undefined && sequence >= LocalConnection.MAX_RECSEQ;
    // Before its first record.
    const ready = () => client.reserveNumbers().then(() => this.becomeReady());
    const begin = (onError: () => void) =>
      client.createVersion(
        TransactionNames.DEVICE,
        undefined,
        () => {
          client.copyVersion().catch(logError);
          client.saveVersion(null, ready);
        },
        onError,
      );
    const recall = async () => {
      const isFound = await client.recallVersion().catch(logError);
      if (isFound) ready();
      else this.stayWithoutVersion(NO_FIRST_VERSION);
    };
    if (isUsedUp) begin(() => client.getActiveVersion(ready, () => this.stayWithoutVersion(NO_VERSION)));
    else if (sequence === undefined) begin(recall);
    else client.getActiveVersion(ready, () => begin(recall));
  }

  private becomeReady(): void {
    this.hasVersion = true;
    this.missingVersion.stop();
    this.answerWaiting();
  }

  private failures = 0;

  /** What can be read doesn't wait any longer. The user only hears of it when the next try fails too. */
  private stayWithoutVersion(message: string): void {
    this.failures += 1;
    if (this.failures === 2) showAlert(message);
    this.missingVersion.failed();
    this.answerWaiting();
  }

  private answerWaiting(): void {
    for (const proceed of this._loadArray.splice(0)) callSafely(proceed);
  }

  isReady(): boolean {
    return this.hasVersion;
  }

  getTransactionClient(): TransactionClientLocal {
    return this.client;
  }

  // Addresses: nothing of the device has one.

  getBaseUrl(): string {
    return '';
  }

  getDomainUrl(): string {
    return '';
  }

  finalizeUrl(url: string): string {
    return url;
  }

  // Requests.

  getJson(
    serviceName: string,
    given?: RequestParameters | SuccessCallback | null,
    ...callbacks: [success?: any, error?: any, outputType?: any]
  ): void {
    // An address that carries its own query comes without parameters.
    if (typeof given === 'function') {
      const [page, query] = String(serviceName).split('?', 2);
      this.getJson(page, Object.fromEntries(new URLSearchParams(query)), given, ...callbacks.slice(0, 2));
      return;
    }
    const [success, error] = callbacks;
    this.answer(serviceName, this.prepare(given)).then(
      (answer) => callSafely(success, answer),
      (failure) => callSafely(error, failure),
    );
  }

  /** Asks the device and nobody else, as whoever stands in for the data service has to. */
  readonly alone = {
    getJson: (
      page: string,
      params: RequestParameters,
      success: SuccessCallback,
      error: ErrorCallback,
    ): void => {
      this.answer(page, this.prepare(params), true).then(success, error);
    },
  };

  private prepare(given: RequestParameters | null | undefined): RequestParameters {
    const request = canonicalParameters(given);
    request.connectionId ??= 'MX';
    // Whoever goes on with the same parameters finds there whose description of the layer counts.
    if (given && !('connectionid' in given)) given.connectionid = 'MX';
    return request;
  }

  private async answer(serviceName: string, request: RequestParameters, isAlone = false): Promise<any> {
    if (!serviceName) {
      const failure = new LocalError('A service name is required for .getJson() call');
      logError(failure);
      throw failure;
    }
    const service = String(serviceName).toLowerCase();
    if (!request.links) return this.ask(service, request, isAlone);
    const ask = (page: string, params: RequestParameters): Promise<ServerJSON> =>
      this.ask(page, params, isAlone);
    return new LinkedRequest(ask, request.links, this.fieldReplaceHash).answer(service, request);
  }

  private ask(service: string, given: RequestParameters, isAlone: boolean): Promise<any> {
    const [page, operation] = PAGES.find(([name]) => service.includes(name)) ?? [];
    const isNowhere = page === 'getbygeometry' && !given.geo && !given.inGeo;
    if (!operation || isNowhere) {
      const failure = new LocalError(`LocalConnection - Unsupported query: ${service}`);
      logError(failure);
      throw failure;
    }
    const request = { ...given };
    if (page === 'identify') {
      request.inGeo = String(new Point(Number(request.long), Number(request.lat)));
    } else if (page === 'getbygeometry') {
      request.bufferDist ??= request.geobufferdist;
      request.bufferUnit ??= request.geobufferunit;
    } else if (page === 'getfile') request.outputFormat ??= 'XML';
    else if (page === 'getbykey') {
      if (!request.keyName) throw new LocalError("Missing required parameter 'keyName'.");
      // Without a key there is no record, and not the whole table.
      request.keyValue ??= '';
      // Who follows a link by its keys takes what there is.
      request.isExpected = request.keyValue !== '';
    } else if (page === 'browselayers' && !request.layers) {
      throw new LocalError("Missing required parameter 'layers'.");
    }
    if (operation === 'browse' && page !== 'browsepath') request.queryName = service;
    return new Promise((resolve, reject) => this.call(operation, isAlone, request, resolve, reject));
  }

  private call(
    operation: Operation,
    isAlone: boolean,
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    resolvePaths(params, this.fieldReplaceHash);
    const askService = (giveUp: (failure?: unknown) => void) => {
      const described = operation === 'browse' && this.describedByService(params.layers);
      if (described) success?.({ Layers: { Layer: described } });
      else if (isAlone) giveUp();
      else this.askService(operation as SharedOperation, params, giveUp, success, error, outputType);
    };
    this.backEnd[operation](
      params,
      (answer) => {
        // Files have members of that name too.
        const isUnknown = operation === 'browse' && answer?.Layers && !answer.Layers.Layer;
        if (isUnknown) askService(() => success?.(answer));
        else success?.(answer);
      },
      (failure) => {
        if (failure instanceof NotOnDevice)
          askService((refusal) => error?.(isOwnRefusal(refusal) ? failure.refusedBy(refusal) : failure));
        else error?.(failure);
      },
      outputType,
    );
  }

  /** What the data service has told of a layer in this session needn't be asked again. */
  private describedByService(layer: unknown): LayerMetadata | undefined {
    const metadata = layer && Resources[resourceKey(String(layer), this.remote.id ?? '')]?.getMetadata();
    return metadata ? clone(metadata) : undefined;
  }

  /**
   * Has the data service answer for what isn't on the device: a record there may lead to others that aren't, and not every
   * file is kept. Gives up when there is no network, or when the service doesn't know it either.
   */
  private askService(
    operation: SharedOperation,
    { keyValue, isExpected: _, ...params }: RequestParameters,
    giveUp: (failure: unknown) => void,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    const keys = keyValue !== undefined && { keyValue: [keyValue].flat().join() };
    const fail: ErrorCallback = (failure) => {
      if (isUnanswered(failure) && !isOffline(failure)) error?.(failure);
      else giveUp(failure);
    };
    if (operation === 'getDD') {
      const address = `${this.remote.getBaseUrl(params.layer)}GetDD.ashx`;
      this.remote.getJson(address, { ...params, cftid: String(params.cftid ?? '') }, success, fail);
    } else this.remote[operation]({ ...params, ...keys }, success, fail, outputType);
  }

  readonly query: ConnectionCall = (...given) => this.call('query', false, ...given);
  readonly getLDR: ConnectionCall = (...given) => this.call('getLDR', false, ...given);
  readonly getDD: ConnectionCall = (...given) => this.call('getDD', false, ...given);
  readonly getFile: ConnectionCall = (...given) => this.call('getFile', false, ...given);
  readonly browse: ConnectionCall = (...given) => this.call('browse', false, ...given);
  readonly putFile: ConnectionCall = (...given) => this.call('putFile', false, ...given);

  /** Runs a kept script, whose classes are then found by their names. The callback hears whether that went well. */
  getScript(fileName: string, callback?: (definitions?: any, failure?: RequestError) => void): void {
    const fail = (failure: RequestError) => {
      logError(failure);
      callSafely(callback, false, failure);
    };
    const run = (text: string) =>
      import('../../foundation/connection/scripts/class-scripts.ts')
        .then(({ loadClasses }) => loadClasses(text, fileName))
        .then(
          () => callSafely(callback, true),
          (failure) => {
            logError(failure);
            callSafely(callback, false);
          },
        );
    this.getJson('getfile.aspx', { File: fileName }, run, fail);
  }

  /** The fields of a request, with those behind them that calculated ones are made of. */
  attachSourceFields({ fields, datasource }: RequestParameters, asked: unknown): string {
    if (typeof asked !== 'string' || asked === '*' || asked.includes('(')) return fields;
    const id = getConnectionId(this);
    const resource = typeof datasource === 'string' && id ? Resource.getResource(datasource, id) : null;
    const names = asked.split(',');
    const sources = Object.keys(resource?.getSourceFields(names) ?? {});
    return [fields, ...sources.filter((name) => !names.includes(name))].join();
  }
}
