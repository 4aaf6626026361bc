/**
 * What every connection to data offers, the forms of its answers, and the forms of its errors.
 * This is the one place that knows how the data service words a failure; everyone else asks
 * `isOffline(error)` and its like.
 */
import type { EditClient } from '../../edits/edit-client.ts';
import type { TransactionClient } from '../../edits/transaction-client.ts';
import type { QelEvent } from '../events/event.ts';

/**
 * Request parameters: names without regard to case; numbers and true/false values travel as texts. `signal`, an
 * `AbortSignal`, ends the request; `answerBegins` is called when the answer has begun; `lineRank`
 * says what it is for when nobody has asked for it, so that others go first (`Rank`).
 */
export type RequestParameters = Record<string, any>;

export type SuccessCallback<Answer = any> = (answer: Answer) => void;
export type ErrorCallback = (error: RequestError) => void;

/** "XML" delivers a parsed document; everything else is decoded as the request's `output` says. */
export type OutputType = string;

/** A call with success and error callback, as all of `query`, `getFile`, `browse` and `putFile` are. */
export type ConnectionCall = <Answer = any>(
  params: RequestParameters,
  success?: SuccessCallback<Answer>,
  error?: ErrorCallback,
  outputType?: OutputType,
) => void;

/**
 * The three ways to ask: a page of the service with parameters, an address that carries its own query, or an
 * absolute address with parameters. A function as second argument means that there are no parameters.
 */
export interface GetJson {
  <Answer = any>(
    address: string,
    params: RequestParameters | null | undefined,
    success?: SuccessCallback<Answer>,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void;
  <Answer = any>(
    address: string,
    success: SuccessCallback<Answer>,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void;
}

/** One setting of the account. */
export interface AccountSetting {
  Name: string;
  Property: any;
}

/**
 * A connection to data, remote ("MX") or on the device ("LOCAL"). Callers work with whichever one a resource
 * names; an answer never arrives within the call.
 */
export interface IConnection {
  id?: string | null;
  userId: string | null;
  sessionId: string | null;
  login: string | null;
  group: string | null;
  account: string | null;
  accountSettings?: AccountSetting[];
  accountSettingsMap?: Record<string, AccountSetting>;
  /** Functions that wait for the session; each is called once when the connection becomes ready. */
  _loadArray: (() => void)[];

  getJson: GetJson;
  query: ConnectionCall;
  getFile: ConnectionCall;
  browse: ConnectionCall;
  putFile: ConnectionCall;
  /** Loads a script that defines classes; the callback comes also when that fails. */
  getScript(fileName: string, callback?: (definitions?: any, failure?: RequestError) => void): void;
  /** Address for service pages, ending in "/"; empty for data on the device. */
  getBaseUrl(resourceName?: string | null): string;
  /** The same pages on one of the image hosts; equal `n` give equal hosts. */
  getDomainUrl(resourceName?: string | null, n?: number | string): string;
  /** The address with session token, user and edit version added. */
  finalizeUrl(url: string, flag?: boolean): string;
  /** The service speaks "https:", so nothing of the session may go out in the clear. */
  readonly isEncrypted?: boolean;
  isReady(): boolean;
  /** Writes changes of records; null where the connection takes none. */
  getTransactionClient(): EditClient | null;
}

/** Parameters of a session start. */
export interface SessionParameters {
  /** Edit versions are created already checked in; true unless it says false. */
  instantActive?: boolean;
  /** The class of the query proxy, where it is not the usual one. */
  baseClass?: new (
    connection: any,
  ) => IQueryProxy;
}

/** Picks the page for a query, and keeps files and listings. */
export interface IQueryProxy {
  query: ConnectionCall;
  getFile: ConnectionCall;
  browse: ConnectionCall;
  putFile: ConnectionCall;
  /** Drops what is kept of a file that is written past the proxy. */
  forgetFile?(file: unknown): void;
}

/** The session as it is kept on the device, so that the app can start without a network. */
export interface ConnectionData {
  UserId: string | null;
  Candy: string | null;
  SessionId: string | null;
  Login: string | null;
  Group: string | null;
  Account: string | null;
  AccountSettings: AccountSetting[];
  /** Name of the page that starts a session. */
  _initService: string;
  /** The service's address in the settings of the app that saved it; earlier versions didn't keep it. */
  ownAddress?: string;
  /** Time of saving, in milliseconds since 1970. */
  timestamp: number;
  /** Addresses of the session's service, joined by ",". */
  Domains?: string;
}

/** Key of the saved session in protected storage. */
export const CONNECTION_DATA_KEY = 'REMOTE_CONN_DATA';

/** What is remembered beside a cached answer. */
export interface CacheMarks {
  isError?: boolean;
  [mark: string]: any;
}

/** The response caches, in memory and on the device, answer the same operations. */
export interface IResponseCache {
  readonly QUERY: { readonly STARTS_WITH: 'startswith'; readonly EQUALS: 'equals' };
  get(
    service: string,
    key: string,
    context: RequestParameters | null | undefined,
    callback?: (content?: any, marks?: CacheMarks) => void,
  ): void;
  set(
    service: string,
    key: string,
    contents: any,
    context?: RequestParameters | null,
    marks?: CacheMarks,
  ): void;
  clear(service: string, key: string, type?: string, callback?: () => void): void;
}

/** The result of a speed check; offline is all zeros. */
export interface ConnectionSpeed {
  online: boolean;
  /** Bits per second. */
  bps: number;
  kbps: number;
  mbps: number;
}

// The answer of the data service.

/** The answer of the data service, remote or on the device. Counts may be texts. */
export interface ServerJSON {
  Response: {
    Results?: ServerResults;
    Error?: ServiceErrorText;
    versionId?: string;
    status?: string;
    [member: string]: any;
  };
  status?: string;
  /** A failed answer; the reader of answers hands it back as `parseError`. */
  error?: any;
}

/** One result, or one of the two forms that hold several linked results. */
export interface ServerResults extends ServerResult {
  /** Chained results: the root first; rows point at rows of the others by position. */
  RecordSet?: ServerResult[];
}

export interface ServerResult {
  /** Name of the resource of these rows; it wins over `datasource`. */
  Resource?: string;
  datasource?: string;
  Data?: { Row?: ServerRow | ServerRow[] | null; Resource?: string } | null;
  Schema?: {
    ElementType?: ServerElementType;
    /** Nested results: one schema per resource, the rows nested in the root rows. */
    RecordSet?: { Resource: string; ElementType: ServerElementType }[];
  };
  /** Position of the first row of this page among all, from 0; "-1" when there are none. */
  recordFrom?: string | number;
  /** Position of the last row of this page, inclusive; "-1" when there are none. */
  recordTo?: string | number;
  totalRecords?: string | number;
  /** Present while more rows follow: the next page's `recordFrom`. */
  recordNext?: string | number;
  /** Extent in degrees: x is longitude, y latitude. */
  xMin?: string | number;
  yMin?: string | number;
  xMax?: string | number;
  yMax?: string | number;
}

export interface ServerElementType {
  /** Names of the key fields, joined by ","; in the description of a resource only. */
  KeyFields?: string;
  /** Fields by which records are looked up often, joined by ","; two that are used together are joined by ";". */
  IndexedFields?: string;
  AttributeType?: ServerAttribute | ServerAttribute[];
}

/** One field of a schema. */
export interface ServerAttribute {
  /** The row member that holds the value. */
  name: string;
  /** The name under which a record keeps it; `name` when missing. */
  basecolumn?: string;
  label?: string;
  length?: string | number;
  Datatype?: { type: string };
  /** The expression of a calculated field. */
  script?: string;
  /** Names of the fields that the expression reads, joined by ",". */
  sourceFields?: string;
}

/** Field values by name, texts in answers of the service. */
export interface ServerRow {
  Link?: ServerLink | ServerLink[];
  [field: string]: any;
}

/** Linked rows: by position in another result (`value`), or the rows themselves (`Row`). */
export interface ServerLink {
  Name: string;
  ToResource?: string;
  Resource?: string;
  Class?: string;
  /** Positions of the linked rows in the target result, from 0, joined by ",". */
  value?: string;
  Row?: ServerRow | ServerRow[];
  totalRecords?: string | number;
  recordTo?: string | number;
}

/** Answers hold one thing as it is, and several as a list. */
export function listOf<Item>(items: Item | Item[] | null | undefined): Item[] {
  if (items == null) return [];
  return Array.isArray(items) ? items : [items];
}

// Errors.

export interface ServiceErrorText {
  message: string;
  code?: string | number;
  id?: string | number;
}

/** The service's own error answer. */
export interface ServiceError {
  Response: { Error: ServiceErrorText };
}

/**
 * What reaches an error callback: the service's error answer, an error with the message "Timeout" or "offline",
 * or the transport's own message as plain text.
 */
export type RequestError = ServiceError | Error | string;

/** The message of every error that comes from being offline. */
export const OFFLINE_MESSAGE = 'offline';

/** The message of every request that took too long. */
export const TIMEOUT_MESSAGE = 'Timeout';

/** The code with which the service refuses a session that has ended. */
const SESSION_EXPIRED_CODE = 'SESSION_EXPIRED';

/** The service's error part of an answer or error, if it has one. */
export function serviceErrorOf(answer: any): ServiceErrorText | undefined {
  const error = answer?.Response?.Error;
  return error ? error : undefined;
}

/** The text of an error in any of its forms; empty when there is none. */
export function errorMessage(error: unknown): string {
  if (error == null) return '';
  const message = serviceErrorOf(error)?.message ?? (error as Error).message;
  return String(message ?? error);
}

/** The same in the words of the data service, where the device has asked it in vain. */
export const refusalText = (error: unknown): string => errorMessage((error as Error)?.cause ?? error);

function hasMessage(error: unknown, message: string): boolean {
  return errorMessage(error).toLowerCase() === message.toLowerCase();
}

/** Whether the request failed because the device has no network. */
export function isOffline(error: unknown): boolean {
  return hasMessage(error, OFFLINE_MESSAGE);
}

/** Whether the answer took too long. The service may have done the work all the same. */
export function isTimeout(error: unknown): boolean {
  return hasMessage(error, TIMEOUT_MESSAGE);
}

/** Whether the service no longer accepts the session; the same request may succeed after a new login. */
export function isSessionExpired(error: unknown): boolean {
  return String(serviceErrorOf(error)?.code ?? '').toUpperCase() === SESSION_EXPIRED_CODE;
}

/**
 * Whether the service itself has read the request and said no. Only then is it useless to send it again:
 * a time-out, a lost network, a failure on the way and an ended session are no refusals.
 */
export function isRefusal(error: unknown): boolean {
  return (
    serviceErrorOf(error) !== undefined && !isSessionExpired(error) && !isTimeout(error) && !isOffline(error)
  );
}

/** Whether the request was refused on its way for its size; it never gets through as it is. */
export function isTooLarge(error: unknown): boolean {
  return /^413\b/.test(errorMessage(error));
}

/**
 * Whether the question has got no answer, so that it is worth asking again: a lost network, a time-out, a failure or a
 * foreign page on the way. An error without a word, as some connections give it, says that there is nothing.
 */
export function isUnanswered(error: unknown): boolean {
  if (error == null || error === '' || isRefusal(error) || isSessionExpired(error)) return false;
  return !/^4\d\d\b/.test(errorMessage(error));
}

/** Whether the same question may find an answer later: on a better line, or after a new login. */
export const mayComeLater = (error: unknown): boolean => isUnanswered(error) || isSessionExpired(error);

/** Whether there is no such file, on the data service or among those that the device keeps. */
export function isFileNotFound(error: unknown): boolean {
  return /file not (found|available)/i.test(errorMessage(error));
}

/** Stands in an error that the device gives in the service's place, for what it doesn't hold. */
export const NOT_KEPT_CODE = 'NOT_KEPT';

/** Whether the device says it in the place of a service that is out of reach. */
export const isNotKept = (error: unknown): boolean => serviceErrorOf(error)?.code === NOT_KEPT_CODE;

/** Whether the data service itself has refused, and not the device in its place: then the fault lies in what was asked. */
export const isOwnRefusal = (error: unknown): boolean => isRefusal(error) && !isNotKept(error);

/** What reads configuration needs of a connection. */
export interface FileSource {
  getJson(page: string, params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void;
  getFile(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void;
}

/**
 * Answers a read out of what the device keeps, while the data service is out of reach; the names of `options` are in lower
 * case. Undefined for pages that it has nothing for, and a promise that fails where it doesn't have this one answer.
 */
export type StandIn = (
  page: string,
  options: RequestParameters,
  outputType?: OutputType,
) => Promise<any> | undefined;

/** The remote connection, as far as others than its callers need it: start-up, login and the connection registry. */
export interface IRemoteConnection extends IConnection {
  /** Raised when the service no longer accepts the session. */
  sessionExpired: QelEvent;
  /** The session token. */
  _candy: string | null;
  useCandy: boolean;
  /** Milliseconds after which a read is given up when no answer has begun; none outside of the app's start. */
  patience?: number;
  standIn?: StandIn;
  getTransactionClient(): TransactionClient | null;
  getHostName(): string;
  /** One request to a page of the service, answered by nobody else. */
  request(
    service: string,
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
    outputType?: OutputType,
  ): void;
  /** Whether the address lies on one of the session's own hosts. */
  ownsAddress(url: string): boolean;
  init(sessionKey: string, callback?: () => void, params?: SessionParameters, error?: ErrorCallback): void;
  initOffline(
    sessionKey: string,
    callback?: () => void,
    params?: SessionParameters,
    error?: ErrorCallback,
  ): void;
  /** One request that doesn't wait for the session, because it is to bring it. */
  askAtOnce(
    address: string,
    params: RequestParameters,
    success?: SuccessCallback,
    error?: ErrorCallback,
  ): void;
  checkConnectionStatus(
    params: RequestParameters | null | undefined,
    callback?: (result: ConnectionSpeed | null, error?: RequestError) => void,
  ): void;
}
