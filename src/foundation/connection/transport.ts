/** The one way by which requests reach a server. */
import { silenceLimit } from '../../platform/line/limits.ts';
import { mayGo, type Rank, takeLine, waitForLine } from '../../platform/line/line.ts';
import { SilenceWatch } from '../../platform/line/silence-watch.ts';
import { encrypted } from './addresses.ts';
import { isDeviceOnline, isSwitchedOnline } from './connectivity.ts';
import type { RequestError } from './types.ts';
import { OFFLINE_MESSAGE, serviceErrorOf, TIMEOUT_MESSAGE } from './types.ts';

/**
 * What the caller wants of the answer: `json` the decoded object, `file` a file's object where it holds one and its
 * text otherwise, `text` the text, `bytes` the raw answer, `document` a parsed XML document.
 */
export type AnswerForm = 'json' | 'file' | 'text' | 'bytes' | 'document';

export interface TransportRequest {
  url: string;
  method: 'GET' | 'POST';
  body?: string;
  contentType?: string;
  /** Milliseconds until the request fails with the time-out error. Without it, its rank decides how long nothing may come. */
  timeout?: number;
  /** The time-out begins anew with each piece of the answer: a large one may take as long as it comes at all. */
  timeoutCountsSilence?: boolean;
  /** Hears when the answer has begun: the rest of the time goes by the line and the answer's length. */
  answerBegins?: () => void;
  /** Milliseconds until it fails in the same way when no answer has begun. */
  silence?: number;
  form: AnswerForm;
  /** The data service is asked, and not a server elsewhere. */
  isOfService?: boolean;
  /** It is to bring the session without which nothing else is sent. */
  opensSession?: boolean;
  /** What it is for, when nobody has asked for its answer. */
  rank?: Rank;
  /** Ends the request when nobody waits for its answer any more. */
  signal?: AbortSignal;
  /** A file is asked for that may hold a web page. No other answer of the service is one. */
  mayBeWebPage?: boolean;
  /** Records or a list are asked for. A word in their place, or nothing, comes from somebody on the way. */
  holdsData?: boolean;
}

const HTML = /^\s*<(!doctype html|html)/i;
const ERROR_MEMBER = /"Error"\s*:/i;

function parseJson(text: string): any {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The object or list that a text holds. A file holding only "17" is a text. */
function parseStructure(text: string): any {
  return /^\s*[[{]/.test(text) ? parseJson(text) : undefined;
}

/** An error answer also comes in place of a file's text or of bytes. */
function errorAnswerIn(text: string): any {
  if (!ERROR_MEMBER.test(text.slice(0, 2000))) return undefined;
  const answer = parseStructure(text);
  return serviceErrorOf(answer) ? answer : undefined;
}

function decodeText(text: string, request: TransportRequest): any {
  // A login page of a wireless network must not pass for an answer, least of all to a written edit.
  if (request.isOfService && !request.mayBeWebPage && HTML.test(text))
    throw 'The data service did not answer: a web page came instead.';
  if (request.form === 'json') {
    const answer = parseJson(text);
    if (answer === undefined && (request.holdsData || /^\s*[[{]/.test(text)))
      throw `The answer is no JSON: "${text.trim().slice(0, 60)}"`;
    return answer === undefined ? text : answer;
  }
  if (request.form === 'file') return parseStructure(text) ?? text;
  if (request.form === 'document') {
    const document = new DOMParser().parseFromString(text, 'application/xml');
    if (document.getElementsByTagName('parsererror').length) throw 'The answer is not an XML document.';
    return document;
  }
  return text;
}

const OPENING_BRACE = 0x7b;

async function decodeBytes(response: Response): Promise<ArrayBuffer> {
  const bytes = await response.arrayBuffer();
  if (new Uint8Array(bytes, 0, Math.min(1, bytes.byteLength))[0] === OPENING_BRACE) {
    const errorAnswer = errorAnswerIn(new TextDecoder().decode(bytes));
    if (errorAnswer) throw errorAnswer;
  }
  return bytes;
}

async function decode(response: Response, request: TransportRequest): Promise<any> {
  if (response.ok && request.form === 'bytes') return decodeBytes(response);
  const text = await response.text();
  const errorAnswer = errorAnswerIn(text);
  if (errorAnswer) throw errorAnswer;
  if (!response.ok) throw `${response.status} ${response.statusText}`.trim();
  const answer = decodeText(text, request);
  if (request.form === 'json' && serviceErrorOf(answer)) throw answer;
  return answer;
}

/**
 * Whether a service that has moved refuses what has reached it without its content: most redirections turn a POST into a GET. It has
 * done nothing then, and gets the whole request at its new address.
 */
const cameEmpty = ({ redirected }: Response, { method }: TransportRequest, failure: unknown): boolean =>
  redirected && method === 'POST' && serviceErrorOf(failure) !== undefined;

/** Sends the request. Rejects with one of the forms of `RequestError`, never with anything else. */
export async function send(request: TransportRequest): Promise<any> {
  if (!isSwitchedOnline() && !request.opensSession) throw new Error(OFFLINE_MESSAGE);
  // Bytes are what the map draws. What the user has tapped doesn't wait behind all that is in view.
  const rank = request.rank ?? (request.form === 'bytes' ? 'records' : 'asked');
  const { url } = request;
  const leaveLine = mayGo(rank, url) ? takeLine(rank, url) : await waitForLine(rank, url);
  const watch = new SilenceWatch(request.timeout || silenceLimit(rank, request.body?.length));
  const silenceTimer = request.silence && setTimeout(() => watch.giveUp(), request.silence);
  const end = () => watch.cancel();
  request.signal?.addEventListener('abort', end);
  try {
    request.signal?.throwIfAborted();
    const ask = async (address: string): Promise<any> => {
      const response = await fetch(address, {
        method: request.method,
        body: request.body,
        headers: request.contentType ? { 'Content-Type': request.contentType } : undefined,
        // The service's answers change without their address changing.
        cache: 'no-cache',
        priority: rank === 'asked' ? 'auto' : 'low',
        signal: watch.signal,
      });
      clearTimeout(silenceTimer);
      request.answerBegins?.();
      const countsSilence = request.timeoutCountsSilence || !request.timeout;
      return decode(countsSilence ? watch.follow(response) : response, request).catch((failure) => {
        if (address !== request.url || !cameEmpty(response, request, failure)) throw failure;
        // What was entered doesn't go out in the clear because of that.
        return ask(url.startsWith('https:') ? encrypted(response.url) : response.url);
      });
    };
    return await ask(request.url);
  } catch (failure) {
    throw errorOf(failure, request, watch.isLate);
  } finally {
    watch.end();
    clearTimeout(silenceTimer);
    request.signal?.removeEventListener('abort', end);
    leaveLine();
  }
}

function errorOf(failure: any, request: TransportRequest, isLate: boolean): RequestError {
  if (isLate) return new Error(TIMEOUT_MESSAGE);
  // Answers that were refused above: they came, whatever the network does now.
  if (typeof failure === 'string' || serviceErrorOf(failure)) return failure;
  // With a weak signal the device believes that it has a network, and yet nothing gets through.
  const isOutOfReach = request.isOfService && failure instanceof TypeError;
  if (isOutOfReach || !isDeviceOnline()) return new Error(OFFLINE_MESSAGE);
  return String(failure?.message ?? failure);
}
