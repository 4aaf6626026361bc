/*
 * Answers HTTP requests for data, files, maps and tests out of named worlds, which hold the
 * sessions, the breakdowns and the list of requests. `serve` turns address and body into a
 * `ServiceRequest`, `answerPage` finds the page function for it, and `send` writes the resulting
 * `Answer`. Parameters are read before the world is chosen, because a token among them may name
 * it. Test pages are answered before any trouble takes effect, so that trouble can also be ended.
 * Requests to one world share its breakdown counters and its slow line.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Failure } from './failure.ts';
import { getDirectory, publishedAttributes, publishedGeometry } from './pages/buckets.ts';
import { getVersionInfo, transaction, versions } from './pages/edits.ts';
import {
  browsePath,
  createDirectory,
  downloadFile,
  getDirectories,
  getFile,
  manageFiles,
  putFile,
} from './pages/files.ts';
import {
  baseMapTile,
  getGrid,
  getImage,
  getMap,
  getStyleRules,
  legend,
  mapFromJson,
  symbolImage,
  symbolInfo,
} from './pages/images.ts';
import { browseLayers, createLayer, manageLayers } from './pages/layers.ts';
import { locateText, suggestAddresses } from './pages/locating.ts';
import { getMedia } from './pages/media.ts';
import { getByGeometry, getByKey, getQuery, identify } from './pages/queries.ts';
import { commandRun, reportCases } from './pages/reports.ts';
import { getSessionKey, initSession, loggedIn, login, openApp } from './pages/sessions.ts';
import { syncRecords } from './pages/sync.ts';
import { getState, setTrouble, storeDetails, storeLookup, testPage } from './pages/testing.ts';
import { type Answer, jsonAnswer, type Page, ServiceRequest } from './request.ts';
import { type Breakdown, COMMON_WORLD, type World, worldNamed } from './worlds.ts';

/** Pages that need no session. */
const OPEN_PAGES: Record<string, Page> = {
  'admin/getsik.aspx': getSessionKey,
  'initsession.aspx': initSession,
  'login.aspx': login,
  'login-successful.html': loggedIn,
  'app.html': openApp,
  'report/cases': reportCases,
  'store/lookup': storeLookup,
  'store/details': storeDetails,
};

/**
 * Pages that `answerPage` reaches only with a session. Keys must be in lower case, because `serve`
 * lowers the page name before the lookup.
 */
const PAGES: Record<string, Page> = {
  'getquery.aspx': getQuery,
  'getdd.ashx': getDirectory,
  'getbykey.aspx': getByKey,
  'getbygeometry.aspx': getByGeometry,
  'identify.aspx': identify,
  'getfile.aspx': getFile,
  'putfile.aspx': putFile,
  'browsepath.aspx': browsePath,
  'createdirectory.aspx': createDirectory,
  'getdirectories.aspx': getDirectories,
  'managefiles.ashx': manageFiles,
  'browselayers.aspx': browseLayers,
  'layercreate.aspx': createLayer,
  'managelayers.aspx': manageLayers,
  'transaction.aspx': transaction,
  'version.aspx': versions,
  'sync.aspx': syncRecords,
  'getversioninfo.aspx': getVersionInfo,
  'getmap.aspx': getMap,
  'getutfgrid.aspx': getGrid,
  'getldr.aspx': getStyleRules,
  'legend.aspx': legend,
  'svginfo.aspx': symbolInfo,
  'svgrasterizer.aspx': symbolImage,
  'getimage.aspx': getImage,
  'getmedia.aspx': getMedia,
  'cmd.aspx': commandRun,
  'apputils/locate.ashx': locateText,
};

/** These work whatever trouble has been asked for. */
const TEST_PAGES: Record<string, Page> = {
  'test/': testPage,
  'test/state': getState,
  'test/set': setTrouble,
};

const MAX_BODY = 64_000_000;

/**
 * Where the service answers: below `/service/`, and at the root for its own page names, so that a client that knows
 * only the host finds it too. `w-NAME/` in front of the page, or the header `x-world`, chooses a world; a session
 * token leads back to the world that it comes from.
 */
const ADDRESS = /^\/(?:service\/)?(?:w-([\w-]+)\/)?(.*)$/;
const ROOT_PAGES =
  /^\/(?:w-[\w-]+\/)?(?:[\w/$.()%-]+\.(?:aspx|ashx)|(?:MXDATA|pmx|attrChaining|addressAutocomplete)\/.*)$/i;

/** Layers in a temporary folder have the pages below it. */
const TEMPORARY_FOLDER = /^[\w.]+_t\d+\/(?=\w+\.as[ph]x$)/;

/**
 * Expects a path without its query: `/GetMap.aspx` matches at the root, `/GetMap.aspx?x=1` does
 * not.
 */
export const isServiceAddress = (path: string) => path.startsWith('/service/') || ROOT_PAGES.test(path);

/**
 * Collects query and body into one map with lower-case names. The body is added last, so it wins
 * over the query when both hold a name. A body that cannot be parsed throws, and `serve` answers
 * that with status 400.
 */
async function readParameters(
  message: IncomingMessage,
  query: URLSearchParams,
): Promise<Map<string, string>> {
  const params = new Map<string, string>();
  const add = (name: string, value: unknown) => {
    // Nested JSON values stay JSON text for the page to parse. `null` counts as an object here and
    // becomes the text `null`, while `undefined` becomes an empty text.
    params.set(name.toLowerCase(), typeof value === 'object' ? JSON.stringify(value) : String(value ?? ''));
  };
  for (const [name, value] of query) add(name, value);
  if (message.method !== 'POST') return params;
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of message) {
    length += piece.length;
    // Checked while the pieces arrive, so that an oversized body is given up before all of it is
    // in memory.
    if (length > MAX_BODY) throw new Failure('The request is too long');
    pieces.push(piece as Buffer);
  }
  const body = Buffer.concat(pieces);
  if (!body.length) return params;
  const type = message.headers['content-type'] ?? '';
  if (type.includes('json')) {
    for (const [name, value] of Object.entries(JSON.parse(body.toString()))) add(name, value);
  } else if (type.includes('multipart/form-data')) {
    // `Response` does the multipart parsing. It needs the original content type, because the
    // boundary between the parts is written there.
    const form = await new Response(body, { headers: { 'content-type': type } }).formData();
    for (const [name, value] of form)
      add(name, typeof value === 'string' ? value : await (value as Blob).text());
  } else for (const [name, value] of new URLSearchParams(body.toString())) add(name, value);
  return params;
}

/**
 * The address comes before the header, the header before the token, and the common world is the
 * last resort. A token `t12~abc` leads to world `t12`; keys without a `~` are passed over. Header
 * and token are reduced to the characters that `ADDRESS` allows in a name.
 */
function worldOf(
  message: IncomingMessage,
  fromAddress: string | undefined,
  params: Map<string, string>,
): World {
  const fromHeader = String(message.headers['x-world'] ?? '').replace(/[^\w-]/g, '');
  const fromKey = ['mx_candy', 'sik', 'sessionkey', 'token']
    .map((name) => params.get(name))
    .find((key) => key?.includes('~'));
  const fromToken = fromKey?.slice(0, fromKey.indexOf('~')).replace(/[^\w-]/g, '');
  return worldNamed(fromAddress || fromHeader || fromToken || COMMON_WORLD);
}

const errorAnswer = (message: string, code = 'ERROR') =>
  jsonAnswer({ Response: { status: 'error', Error: { message, code, id: '-1' } } });

/**
 * Finds the breakdown that applies to this request and uses it up by one. Because it changes the
 * counters, it must be called once per request. `page` has to be in lower case already; part of
 * the name is enough, so `BrowsePath` matches `browsepath.aspx`.
 */
function takeBreakdown(world: World, page: string, file = ''): Breakdown | undefined {
  for (const wanted of world.breakdowns) {
    if (wanted.times <= 0 || !page.includes(wanted.page.toLowerCase())) continue;
    if (wanted.file && !file.toLowerCase().endsWith(wanted.file.toLowerCase())) continue;
    // With `nth` 3, two matching requests lower it to 1 and pass, and the third fails. A breakdown
    // that is still counting does not keep a later one in the list from applying.
    if (wanted.nth && wanted.nth > 1) {
      wanted.nth--;
      continue;
    }
    wanted.times--;
    return wanted;
  }
  return undefined;
}

async function answerPage(request: ServiceRequest): Promise<Answer> {
  const { page } = request;
  try {
    // `hasOwn` keeps a page called `constructor` from finding what every object inherits. The
    // `await` matters too: without it a rejected promise would leave the `try` before `catch`
    // could turn it into an answer.
    if (Object.hasOwn(OPEN_PAGES, page)) return await OPEN_PAGES[page](request);
    if (page.startsWith('userdata/')) return downloadFile(request);
    if (page.startsWith('basemap/')) return await baseMapTile(request);
    // The order of the checks decides who needs a session: what stands above this line is served
    // without one, what stands below is not.
    if (!request.session) return errorAnswer('The session has expired', 'SESSION_EXPIRED');
    if (page.startsWith('mxdata/')) return await mapFromJson(request);
    if (page.startsWith('pmx/')) return await publishedGeometry(request);
    if (page.startsWith('attrchaining/')) return await publishedAttributes(request);
    if (page.startsWith('addressautocomplete/')) return await suggestAddresses(request);
    if (Object.hasOwn(PAGES, page)) return await PAGES[page](request);
    return { ...errorAnswer(`There is no page "${page}"`, 'NO_PAGE'), status: 404 };
  } catch (error) {
    // A `Failure` carries a message and code meant for the client. Other errors are also logged,
    // since they point to a mistake in a page.
    if (error instanceof Failure) return errorAnswer(error.message, error.code);
    console.error(`data service, ${page}:`, error);
    return errorAnswer((error as Error).message, 'INTERNAL');
  }
}

/** Script-tag requests get their answer as a call of the function that they name. */
function asScript(request: ServiceRequest, answer: Answer): Answer {
  const name = (param: string) => request.get(param)?.replace(/[^\w$.]/g, '');
  const value = answer.value as { Response?: { Error?: unknown } } | undefined;
  const method = value?.Response?.Error ? name('obsErrorMethod') : name('obsSuccessMethod');
  // Answers without a `value` cannot be written as an argument and go out unchanged, as do those
  // for which no method is named.
  if (!method || answer.value === undefined) return answer;
  // JSON allows these two line separators inside texts, but older JavaScript engines take them for
  // line ends and would reject the script.
  const text = JSON.stringify(answer.value).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029');
  // With `obsId` `window` and method `S1` the body is `window.S1({...});`. Status and headers of
  // the answer are dropped, so even a 404 goes out as 200.
  return { type: 'text/javascript; charset=utf-8', body: `${name('obsId')}.${method}(${text});` };
}

/**
 * Without `line` the body goes out at once, as it does for test pages and unreadable requests. A
 * slow body is not awaited: `send` returns while `trickle` is still writing.
 */
function send(response: ServerResponse, answer: Answer, line?: World): void {
  response.writeHead(answer.status ?? 200, {
    'Content-Type': answer.type,
    'Cache-Control': 'no-store',
    ...answer.headers,
  });
  if (line?.bytesPerSecond) trickle(response, Buffer.from(answer.body), line);
  else response.end(answer.body);
}

/** Sends a body piece by piece over a slow line, which all answers of the world share. */
async function trickle(response: ServerResponse, body: Buffer, line: World): Promise<void> {
  // A twentieth of a second's worth, so 500 bytes at 10,000 a second. At least 1, or the loop
  // would never advance.
  const length = Math.max(1, Math.round(line.bytesPerSecond / 20));
  for (let start = 0; start < body.length && !response.destroyed; start += length) {
    const piece = body.subarray(start, start + length);
    // Read again for each piece, because the speed may change during the transfer. At 0 the line
    // counts as unlimited and the rest follows without waiting.
    const speed = line.bytesPerSecond || Number.POSITIVE_INFINITY;
    // Each piece books its time at the end of what is already booked, so two answers at once each
    // get about half the speed. Taking the present time as the minimum keeps an idle line from
    // saving up time for a later burst.
    line.isFreeAt = Math.max(line.isFreeAt, Date.now()) + (piece.length / speed) * 1000;
    await new Promise((resolve) => setTimeout(resolve, line.isFreeAt - Date.now()));
    response.write(piece);
  }
  response.end();
}

/** Answers one request to the data service. */
export async function serve(message: IncomingMessage, response: ServerResponse): Promise<void> {
  // Images and queries come from several hosts of the same service.
  response.setHeader('Access-Control-Allow-Origin', message.headers.origin ?? '*');
  response.setHeader('Access-Control-Allow-Headers', '*');
  response.setHeader('Access-Control-Expose-Headers', 'Last-Modified');
  // A browser's preflight is answered before world and breakdowns come into play, so it is not
  // recorded and uses up no breakdown.
  if (message.method === 'OPTIONS') {
    send(response, { type: 'text/plain', body: '', status: 204 });
    return;
  }
  const url = new URL(message.url ?? '/', `http://${message.headers.host ?? 'localhost'}`);
  const [, worldName, path] = ADDRESS.exec(url.pathname) ?? [];
  const page = decodeURIComponent(path ?? '')
    .toLowerCase()
    .replace(TEMPORARY_FOLDER, '');
  let params: Map<string, string>;
  try {
    params = await readParameters(message, url.searchParams);
  } catch (error) {
    send(response, {
      ...errorAnswer(`The request is not understood: ${(error as Error).message}`),
      status: 400,
    });
    return;
  }
  const world = worldOf(message, worldName, params);
  const address = url.origin + url.pathname.slice(0, url.pathname.length - (path?.length ?? 0));
  // Only `mx_candy` opens a session; the other keys that `worldOf` reads merely help to find the
  // world. An unknown token gives null, and `answerPage` decides whether that matters.
  const session = world.sessions.get(params.get('mx_candy') ?? '') ?? null;
  const request = new ServiceRequest(
    world,
    page,
    params,
    address,
    session,
    message.headers['if-modified-since'],
    message.headers.accept?.startsWith('image/'),
  );

  if (Object.hasOwn(TEST_PAGES, page)) {
    try {
      send(response, await TEST_PAGES[page](request));
    } catch (error) {
      send(response, { ...errorAnswer((error as Error).message), status: 400 });
    }
    return;
  }
  world.requests.push({ page, params: Object.fromEntries(params) });
  // Keeps the list bounded: the 1001st entry removes the oldest 500 and leaves 501.
  if (world.requests.length > 1000) world.requests.splice(0, 500);
  const breakdown = takeBreakdown(world, page, params.get('file'));
  // Cut before the page runs, so nothing has changed in the world, and the client sees a network
  // error instead of an answer.
  if (world.isOffline || breakdown?.cut === 'before') {
    message.socket.destroy();
    return;
  }
  if (world.delay) await new Promise((resolve) => setTimeout(resolve, world.delay));
  // A breakdown without `cut` replaces the page, which does not run at all. With `cut` set to
  // `after` the page does its work and only the answer is lost, as when a connection drops after a
  // save.
  const answer =
    breakdown && !breakdown.cut
      ? { ...errorAnswer(breakdown.message ?? 'Out of order'), status: breakdown.status }
      : await answerPage(request);
  if (breakdown?.cut === 'after') message.socket.destroy();
  else send(response, asScript(request, answer), world);
}
