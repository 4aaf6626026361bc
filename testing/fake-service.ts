/** A data service in place of the network, for tests: it answers by page name and keeps what it was asked. */
import { vi } from 'vitest';

export interface FakeRequest {
  url: URL;
  /** Name of the page in lower case, or the path below the service. */
  page: string;
  method: string;
  /** Parameters of the address and of the body, by names in lower case. */
  params: Record<string, string>;
  body: string;
}

/** Text, bytes, a whole response, or an object that is sent as JSON; a thrown error is a failure of the network. */
type FakeAnswer = (request: FakeRequest) => unknown;

export interface FakeService {
  requests: FakeRequest[];
  /** The pages that were asked for, in order. */
  pages(): string[];
  answers: Record<string, FakeAnswer>;
}

export const SESSION = {
  UserId: '4107_12',
  SessionId: 'S1',
  Candy: 'token/1',
  Login: 'ida',
  Group: 'Field',
  Account: 'Wrenford',
  AccountSettings: [{ Name: 'KNOWN_FOLDER_MEDIA', Property: 'Wrenford.Media' }],
  Domains: ['https://dc1.data.test/', 'https://dc2.data.test/'],
};

function readRequest(address: string, init: RequestInit = {}): FakeRequest {
  const url = new URL(address);
  const body = String(init.body ?? '');
  const isForm = String((init.headers as any)?.['Content-Type']).includes('urlencoded');
  const params: Record<string, string> = {};
  for (const [name, value] of [...url.searchParams, ...new URLSearchParams(isForm ? body : '')]) {
    params[name.toLowerCase()] = value;
  }
  return { url, page: url.pathname.slice(1).toLowerCase(), method: init.method ?? 'GET', params, body };
}

const realFetch = globalThis.fetch;

/** Takes the place of `fetch`, for hosts below "test", until the test's globals are restored. */
export function fakeService(answers: Record<string, FakeAnswer> = {}): FakeService {
  const service: FakeService = {
    requests: [],
    pages: () => service.requests.map((request) => request.page),
    answers: { 'initsession.aspx': () => ({ Response: SESSION }), ...answers },
  };
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    if (!new URL(address, location.href).hostname.endsWith('.test')) return realFetch(address, init);
    const request = readRequest(address, init);
    service.requests.push(request);
    const answer = service.answers[request.page];
    if (!answer) return new Response('', { status: 404, statusText: 'Not Found' });
    const content = await Promise.race([answer(request), whenAborted(init?.signal)]);
    if (content instanceof Response) return content;
    const isRaw = typeof content === 'string' || content instanceof ArrayBuffer;
    return new Response(isRaw ? content : JSON.stringify(content));
  });
  return service;
}

function whenAborted(signal: AbortSignal | null | undefined): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason));
  });
}

export function serviceError(message: string, code?: string) {
  return { Response: { Error: { message, ...(code && { code }) } } };
}
