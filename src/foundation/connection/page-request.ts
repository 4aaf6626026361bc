import { normalizeParameters } from './query-proxy.ts';
import type { AnswerForm, TransportRequest } from './transport.ts';
import type { IRemoteConnection, OutputType, RequestParameters } from './types.ts';

/** The longest address that is sent as a GET request. */
const MAX_GET_CHARACTERS_ALLOWED = 2000;

export const FORM_ENCODED = 'application/x-www-form-urlencoded; charset=UTF-8';

/** Parameters that steer the transport and mean nothing to the service. */
const TRANSPORT_PARAMETERS = new Set([
  'method',
  'timeout',
  'timeoutcountssilence',
  'signal',
  'answerbegins',
  'linerank',
]);

/** Half a character, as a text cut within an emoji ends with, can't be encoded; it is replaced. */
function encodeValue(value: unknown): string {
  const text = String(value);
  try {
    return encodeURIComponent(text);
  } catch {
    return encodeURIComponent(text.replace(/\p{Surrogate}/gu, '\ufffd'));
  }
}

export function encodeParameters(params: RequestParameters): string {
  return Object.entries(params)
    .filter(([name, value]) => value != null && !TRANSPORT_PARAMETERS.has(name.toLowerCase()))
    .map(([name, value]) => `${encodeURIComponent(name)}=${encodeValue(value)}`)
    .join('&');
}

export function splitAddress(address: string): [path: string, query: string] {
  const mark = address.indexOf('?');
  return mark < 0 ? [address, ''] : [address.slice(0, mark), address.slice(mark + 1)];
}

/** The parameters of a request by their names in lower case, also those that stand in its address. */
export function optionsOf(address: string, params: RequestParameters): RequestParameters {
  return normalizeParameters({
    ...Object.fromEntries(new URLSearchParams(splitAddress(address)[1])),
    ...params,
  });
}

const FILE_PAGE = /(^|\/)getfile\.aspx$/i;

/** A file may hold a web page, but neither an XML or JSON file nor one that is asked for as an object. */
function mayBeWebPage(path: string, options: RequestParameters): boolean {
  const isObject = String(options.outputformat).toLowerCase() === 'json';
  return FILE_PAGE.test(path) && !isObject && !/\.(xml|json)$/i.test(options.file);
}

const DATA_PAGE =
  /(^|\/)((get(query|bykey|bygeometry)|browse(path|layers)|identify|sync)\.aspx|(getdd|locate)\.ashx|addressautocomplete\/[^/]+)$/i;

/** A file arrives as it is unless its object is asked for; everything else is JSON unless said otherwise. */
function answerFormOf(path: string, options: RequestParameters, outputType?: OutputType): AnswerForm {
  if (String(outputType).toLowerCase() === 'xml') return 'document';
  const output = String(options.output ?? outputType ?? '').toLowerCase();
  if (output === 'bds') return 'bytes';
  if (output === 'jsonxml') return 'text';
  if (!FILE_PAGE.test(path)) return 'json';
  const isObject = output === 'json' || String(options.outputformat).toLowerCase() === 'json';
  return isObject ? 'file' : 'text';
}

/** What is asked of a page, in the form in which it travels. The address is a whole one. */
export function pageRequest(
  connection: Pick<IRemoteConnection, 'ownsAddress' | 'finalizeUrl' | 'patience'>,
  address: string,
  params: RequestParameters,
  outputType?: OutputType,
): TransportRequest {
  const [path, ownQuery] = splitAddress(address);
  const options = optionsOf(address, params);
  const parameters = encodeParameters(params);
  const request = {
    timeout: Number(options.timeout) || undefined,
    timeoutCountsSilence: options.timeoutcountssilence === true,
    answerBegins: typeof options.answerbegins === 'function' ? options.answerbegins : undefined,
    signal: params.signal instanceof AbortSignal ? params.signal : undefined,
    form: answerFormOf(path, options, outputType),
    rank: options.linerank,
    isOfService: connection.ownsAddress(address),
    mayBeWebPage: mayBeWebPage(path, options),
    holdsData: DATA_PAGE.test(path) && /^(json)?$/i.test(options.output ?? ''),
  };
  const post = (url: string, body: string): TransportRequest => {
    return { ...request, method: 'POST', url: connection.finalizeUrl(url), body, contentType: FORM_ENCODED };
  };
  if (String(options.method).toUpperCase() === 'POST') return post(address, parameters);
  const read = { ...request, silence: connection.patience };
  const query = [ownQuery, parameters].filter(Boolean).join('&');
  const url = connection.finalizeUrl(query ? `${path}?${query}` : path);
  return url.length > MAX_GET_CHARACTERS_ALLOWED
    ? { ...read, ...post(path, query) }
    : { ...read, method: 'GET', url };
}
