import type { TransactionClient } from '../../edits/transaction-client.ts';
import { isOnline } from '../../platform/shell/network.ts';
import { QelEvent } from '../events/event.ts';
import { resolveName } from '../names/names.ts';
import { appendSessionParameters, isOverrideHost } from '../registries/connections.ts';
import { callSafely } from '../util/call-safely.ts';
import { error as logError } from '../util/log.ts';
import {
  baseAddressFor,
  hostOf,
  isWebAddress,
  readServiceAddress,
  trimSlashes,
  withLabel,
} from './addresses.ts';
import { connectionValues, isDeviceOnline } from './connectivity.ts';
import { encodeParameters, FORM_ENCODED, optionsOf, pageRequest, splitAddress } from './page-request.ts';
import { answeredByDevice, QueryProxy } from './query-proxy.ts';
import { responseCache } from './response-cache.ts';
import { readSavedSession, saveSession } from './saved-session.ts';
import type { SpeedCallback } from './speed-check.ts';
import { SpeedCheck } from './speed-check.ts';
import type { TransportRequest } from './transport.ts';
import { send } from './transport.ts';
import type {
  AccountSetting,
  ConnectionData,
  ErrorCallback,
  IQueryProxy,
  IRemoteConnection,
  OutputType,
  RequestError,
  RequestParameters,
  SessionParameters,
  StandIn,
  SuccessCallback,
} from './types.ts';
import { isSessionExpired, listOf, OFFLINE_MESSAGE } from './types.ts';

/** Milliseconds. The user waits for it. */
const SESSION_TIMEOUT = 60_000;

export interface ConnectionParameters {
  ID?: string;
  /** The least time between two speed checks, in milliseconds. */
  connectionCheckTimeout?: number;
}

/** What the start of a session gives, online from the service and offline from the saved record. */
type Session = Pick<ConnectionData, 'UserId' | 'Candy' | 'SessionId' | 'Login' | 'Group' | 'Account'> & {
  AccountSettings?: AccountSetting | AccountSetting[] | null;
};

function domainsOf(text: unknown): string[] {
  return typeof text === 'string' ? text.split(',').filter(Boolean) : [];
}

/**
 * The connection to the data service. It starts a session, sends every request with it, and gives callers the
 * addresses of the service. After a session has expired the same object starts the next one.
 */
export class Connection implements IRemoteConnection {
  readonly id: string | null;
  userId: string | null = null;
  sessionId: string | null = null;
  login: string | null = null;
  group: string | null = null;
  account: string | null = null;
  accountSettings: AccountSetting[] = [];
  accountSettingsMap: Record<string, AccountSetting> = Object.create(null);
  _candy: string | null = null;
  useCandy = false;
  patience?: number;
  standIn?: StandIn;
  _loadArray: (() => void)[] = [];
  readonly sessionExpired = new QelEvent<RequestError>();

  /** The address that the app is set up with, above all data centres. The sub-domain hosts are made from it. */
  private readonly ownAddress: string;
  private base = '';
  private initPage: string;
  private readonly subdomains: string[];
  private nextSubdomain = 0;
  private domains: string[] = [];
  /** The hosts of all these addresses. Every image that is asked for is looked up here. */
  private ownHosts: ReadonlySet<string | null> = new Set();
  private ready = false;
  /** The session is that of an earlier start. */
  private isSavedSession = false;
  private instantActive = false;
  private transactionClient: TransactionClient | null = null;
  private queryProxy: IQueryProxy | null = null;
  private readonly speedCheck: SpeedCheck;

  /** `initUrl` is the address of the page that starts a session. */
  constructor(initUrl: string, subdomains?: string[] | null, initParams?: ConnectionParameters | null) {
    connectionValues.NumberOfConnections = (connectionValues.NumberOfConnections ?? 0) + 1;
    const service = readServiceAddress(initUrl);
    this.initPage = service.page;
    this.ownAddress = service.base;
    this.subdomains = subdomains ?? [];
    this.setAddresses({ base: this.ownAddress });
    this.id = initParams?.ID ?? null;
    this.speedCheck = new SpeedCheck(this, initParams?.connectionCheckTimeout);
    const TransactionClient = resolveName('Qel.TransactionClient');
    if (TransactionClient) this.setTransactionClient(new TransactionClient(this));
  }

  isReady(): boolean {
    return this.ready;
  }

  getInstantActive(): boolean {
    return this.instantActive;
  }

  _setInstantActive(value: boolean): void {
    this.instantActive = value;
    this.transactionClient?.setInstantActive(value);
  }

  getTransactionClient(): TransactionClient | null {
    return this.transactionClient;
  }

  setTransactionClient(client: TransactionClient): void {
    this.transactionClient = client;
    client?.setInstantActive(this.instantActive);
  }

  // Starting a session.

  /** Starts a session with the key that the login gave; without a network, from the session saved last. */
  init(sessionKey: string, callback?: () => void, params?: SessionParameters, error?: ErrorCallback): void {
    // Whoever has a new key for a saved session has reached the service.
    const isBack = this.isSavedSession && Boolean(sessionKey) && isOnline();
    if (isBack) this.offlineToOnline(sessionKey, callback, params, error);
    else if (isDeviceOnline()) this.initOnline(sessionKey, callback, params, error);
    else this.initOffline(sessionKey, callback, params, error);
  }

  initOnline(
    sessionKey: string,
    callback?: () => void,
    params?: SessionParameters,
    error?: ErrorCallback,
  ): void {
    const request: TransportRequest = {
      url: `${this.base}/${this.initPage}`,
      method: 'POST',
      body: encodeParameters({ sik: sessionKey }),
      contentType: FORM_ENCODED,
      timeout: SESSION_TIMEOUT,
      silence: this.patience,
      form: 'json',
      isOfService: true,
      opensSession: true,
    };
    const start = (answer: any) => {
      const session = answer?.Response;
      if (!session?.Candy) throw `${this.initPage}: the answer holds no session.`;
      this.takeSession(session);
      this.setAddresses({ domains: listOf(session.Domains).flatMap(domainsOf) });
      this.useCandy = true;
      this.isSavedSession = false;
      this.prepare(params);
      saveSession(this.toConnectionData()).catch(logError);
    };
    send(request)
      .then(start)
      .then(() => this.becomeReady(callback), error ?? logError);
  }

  /** Starts from the session saved last, without asking the service. */
  initOffline(
    _sessionKey: string,
    callback?: () => void,
    params?: SessionParameters,
    error?: ErrorCallback,
  ): void {
    const start = (record: ConnectionData | null) => {
      if (!record) throw new Error(OFFLINE_MESSAGE);
      this.takeSession(record);
      // The service may have moved since, with a new version of the app that tells where.
      const hasMoved = record.ownAddress !== undefined && record.ownAddress !== this.ownAddress;
      const domains = hasMoved ? [] : domainsOf(record.Domains);
      const base = domains[0] && trimSlashes(domains[0]);
      this.isSavedSession = true;
      this.setAddresses({ base, domains });
      this.prepare(params);
      this.initPage = record._initService;
      this.ready = true;
      setTimeout(() => this.becomeReady(callback), 0);
    };
    readSavedSession()
      .then(start)
      .catch(error ?? logError);
  }

  /** Starts a session online after an offline start: at the service's common address, not at one data centre's. */
  offlineToOnline(
    sessionKey: string,
    callback?: () => void,
    params?: SessionParameters,
    error?: ErrorCallback,
  ): void {
    this.setAddresses({ base: this.ownAddress });
    this.initOnline(sessionKey, callback, params, error);
  }

  private takeSession(session: Session): void {
    if (this.userId !== null && this.userId !== session.UserId) responseCache.clearAll();
    this.userId = session.UserId ?? null;
    this._candy = session.Candy ?? null;
    this.sessionId = session.SessionId ?? null;
    this.login = session.Login ?? null;
    this.group = session.Group ?? null;
    this.account = session.Account ?? null;
    this.accountSettings = listOf(session.AccountSettings);
    this.accountSettingsMap = Object.create(null);
    for (const setting of this.accountSettings) this.accountSettingsMap[setting.Name] = setting;
  }

  private prepare(params: SessionParameters | undefined): void {
    this._setInstantActive(typeof params?.instantActive === 'boolean' ? params.instantActive : true);
    const Proxy = params?.baseClass ?? QueryProxy;
    this.queryProxy = new Proxy(this);
  }

  private becomeReady(callback: (() => void) | undefined): void {
    this.ready = true;
    for (const waiting of this._loadArray.splice(0)) callSafely(waiting);
    callSafely(callback);
  }

  private toConnectionData(): ConnectionData {
    return {
      UserId: this.userId,
      Candy: this._candy,
      SessionId: this.sessionId,
      Login: this.login,
      Group: this.group,
      Account: this.account,
      AccountSettings: this.accountSettings,
      _initService: this.initPage,
      ownAddress: this.ownAddress,
      timestamp: Date.now(),
      ...(this.domains.length > 0 && { Domains: this.domains.join(',') }),
    };
  }

  // Addresses.

  /** What isn't given stays as it is. */
  private setAddresses({
    base = this.base,
    domains = this.domains,
  }: {
    base?: string;
    domains?: string[];
  }): void {
    this.base = base;
    this.domains = domains;
    const subdomainBases = this.subdomains.map((name) => withLabel(this.ownAddress, name));
    this.ownHosts = new Set([base, this.ownAddress, ...domains, ...subdomainBases].map(hostOf));
  }

  getBaseUrl(resourceName?: string | null): string {
    return baseAddressFor(this.base, resourceName);
  }

  get isEncrypted(): boolean {
    return /^https:/i.test(this.base);
  }

  /** Host of the data service, with its port where it has one; lookups that the service runs name it. */
  getHostName(): string {
    return hostOf(this.base) ?? '';
  }

  /** Without `n`, the hosts take turns, so that requests spread over them. */
  getDomainUrl(resourceName?: string | null, n?: number | string): string {
    const count = this.subdomains.length;
    if (count === 0) return this.getBaseUrl(resourceName);
    const wanted = n == null || n === '' ? Number.NaN : Number(n);
    const index = Number.isInteger(wanted) && wanted >= 0 ? wanted : this.nextSubdomain++;
    return baseAddressFor(withLabel(this.ownAddress, this.subdomains[index % count]), resourceName);
  }

  /** Callers finalize what they hand to the page: image sources, addresses opened in a window. */
  finalizeUrl(url: string, _flag?: boolean): string {
    // Foreign hosts learn nothing of the session, not even whose it is.
    return this.ownsAddress(url) ? appendSessionParameters(url, this, this.transactionClient) : url;
  }

  /**
   * Only the session's own hosts may see the session token, and of those to which configuration redirects the ones that
   * lie below the service's own domain or that the account's settings name.
   */
  ownsAddress(url: string): boolean {
    const host = hostOf(url);
    if (host === '') return true;
    if (host === null) return false;
    return this.ownHosts.has(host) || (isOverrideHost(url) && this.isTrustedHost(host));
  }

  private isTrustedHost(host: string): boolean {
    const isBelowService = [this.base, ...this.domains].some((base) => host.endsWith(`.${hostOf(base)}`));
    const isNamed = ({ Property }: AccountSetting) => isWebAddress(Property) && hostOf(Property) === host;
    return isBelowService || this.accountSettings.some(isNamed);
  }

  // Requests.

  getJson<Answer = any>(
    address: string,
    params: RequestParameters | null | undefined,
    success?: SuccessCallback<Answer>,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void;
  getJson<Answer = any>(
    address: string,
    success: SuccessCallback<Answer>,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void;
  getJson(address: string, second?: any, third?: any, fourth?: any, fifth?: any): void {
    const [params, success, error, outputType] =
      typeof second === 'function' ? [{}, second, third, fourth] : [{ ...second }, third, fourth, fifth];
    const options = optionsOf(address, params);
    const page = splitAddress(address)[0];
    this.ask(
      address,
      params,
      success,
      answeredByDevice(this, page, options, success, error, outputType),
      outputType,
    );
  }

  /** One request to a page of the service, answered by nobody else. */
  request(
    service: string,
    params: RequestParameters | null | undefined,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    this.ask(service, { ...params }, success, error, outputType);
  }

  /** Posts an object to an address outside the session. */
  getJsonData(address: string, data: unknown, success?: SuccessCallback, error?: ErrorCallback): void {
    send({
      url: address,
      method: 'POST',
      body: JSON.stringify(data),
      contentType: 'application/json',
      form: 'json',
    }).then(success, error ?? logError);
  }

  private ask(
    address: string,
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    if (!this.isReady()) {
      this._loadArray.push(() => this.ask(address, params, success, error, outputType));
      return;
    }
    this.sendRequest(this.toRequest(address, params, outputType), address, params, success, error);
  }

  askAtOnce(
    address: string,
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    const request = { ...this.toRequest(address, params, outputType), opensSession: true };
    this.sendRequest(request, address, params, success, error);
  }

  private sendRequest(
    request: TransportRequest,
    address: string,
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
  ): void {
    const token = this._candy;
    const fail = (failure: RequestError) => {
      // A request of the session before this one says nothing about this one.
      if (isSessionExpired(failure) && token === this._candy) this.sessionExpired._notify(failure);
      error?.(failure);
    };
    // Files are also written by plain requests. What is read of them meanwhile is outdated too.
    const isWriting = /(^|\/)putfile\.aspx(\?|$)/i.test(address);
    const writtenFile = isWriting ? optionsOf(address, params).file : null;
    const forgetFile = () => this.queryProxy?.forgetFile?.(writtenFile);
    forgetFile();
    send(request).finally(forgetFile).then(success, fail);
  }

  private toRequest(address: string, params: RequestParameters, outputType?: OutputType): TransportRequest {
    const absolute = isWebAddress(address)
      ? address
      : this.getBaseUrl() + String(address).replace(/^\/+/, '');
    return pageRequest(this, absolute, params, outputType);
  }

  checkConnectionStatus(params?: RequestParameters | null, callback?: SpeedCallback): void {
    this.speedCheck.check(params, callback);
  }

  // Queries, files and listings go through the query proxy.

  query(
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    const query = params ?? {};
    if (Object.hasOwn(query, 'datasource') && Object.hasOwn(query, 'fields')) {
      this.attachSourceFields(query, query.fields);
    }
    this.withProxy((proxy) => proxy.query(query, success, error, outputType));
  }

  getFile(
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    this.withProxy((proxy) => proxy.getFile(params, success, error, outputType));
  }

  browse(
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    this.withProxy((proxy) => proxy.browse(params, success, error, outputType));
  }

  putFile(
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void {
    params.method = 'POST';
    this.withProxy((proxy) => proxy.putFile(params, success, error, outputType));
  }

  private withProxy(call: (proxy: IQueryProxy) => void): void {
    if (this.queryProxy) call(this.queryProxy);
    else this._loadArray.push(() => this.withProxy(call));
  }

  /** Calculated fields are computed on the device, which needs the fields that they read. */
  attachSourceFields(params: RequestParameters, fields: unknown): RequestParameters {
    if (typeof fields !== 'string' || fields === '*' || fields.includes('(')) return params;
    const names = fields.split(',');
    const resource = resolveName('Qel.Layer.Resource')?.getResource(params.datasource, this.id!);
    for (const sourceField of Object.keys(resource?.getSourceFields(names) ?? {})) {
      if (!names.includes(sourceField)) params.fields += `,${sourceField}`;
    }
    return params;
  }

  /**
   * Loads a script, after which its classes are found under their dotted names; the callback also gets the global
   * object that holds what the script has defined, or nothing when it failed, and then the failure if the file could not be
   * had. A name that begins with "./" or "../" lies beside the page, any other on the data service. Both run isolated:
   * whoever writes configuration names them.
   */
  getScript(fileName: string, callback?: (definitions?: any, failure?: RequestError) => void): void {
    const fail = (failure: RequestError) => {
      logError(failure);
      callback?.(undefined, failure);
    };
    // The script host is large, and not needed to log in.
    const run = (text: string) =>
      import('./scripts/class-scripts.ts')
        .then(({ loadClasses }) => loadClasses(text, fileName))
        .catch(logError)
        .then((definitions) => callback?.(definitions));
    if (/^\.+\//.test(fileName)) {
      const url = new URL(fileName, document.baseURI).href;
      send({ url, method: 'GET', form: 'text', isOfService: true }).then(run, fail);
    } else this.getJson(`GetFile.aspx?File=${encodeURIComponent(fileName)}`, run, fail);
  }
}
