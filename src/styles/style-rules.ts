import type { RequestParameters } from '../foundation/connection/types.ts';
import { Connections, keptText, remoteConnectionWithId } from '../foundation/registries/connections.ts';
import { error } from '../foundation/util/log.ts';
import { compileStyle, compileStyleFile } from './compiler/compiled-style.ts';
import type { SldBodyStyle, SldStyle } from './style.ts';

/** What a style says about drawing one record after the other. */
export interface StyleRules {
  /** "CAD", "LINE", "POLYGON", "POINT", "ANNOTATION" or "HEATPOINT". */
  Type: string;
  /** The record fields that the rules read. */
  Fields: string[];
  allocateSymbolizer(record: any, overrides?: any): any;
}

interface RulesRequest {
  /** The path of the style document, where it is a file. */
  sldPath?: string;
  rules: Promise<StyleRules>;
}

/** The rules that were asked for, by connection, user and style. */
const requests = new Map<string, RulesRequest>();

/** Drops the rules of a style document after it was written, so that they are read afresh. */
export function forgetStyleRules(sldPath?: string): void {
  for (const [key, request] of requests) {
    if (sldPath === undefined || request.sldPath === sldPath) requests.delete(key);
  }
}

/** The answer is either the rules themselves, as data on the device gives them, or the text of the document. */
function rulesOf(answer: any, path?: string): StyleRules {
  if (typeof answer?.allocateSymbolizer === 'function') return answer;
  const text = typeof answer === 'string' ? answer : answer?.Response?.Sld;
  if (typeof text !== 'string' || !text)
    throw new Error('getLdr: the answer holds neither style rules nor a style document');
  return path ? compileStyleFile(path, text) : compileStyle(text);
}

async function requestRules(
  source: string,
  connectionUrl: string | null | undefined,
  params: RequestParameters,
): Promise<StyleRules> {
  const mayBeKept = params.sld && !params.FOLDER_LOCATION && !connectionUrl && Connections[source];
  const kept = mayBeKept ? await keptText(remoteConnectionWithId(source), params.sld) : undefined;
  if (kept) return compileStyleFile(params.sld, kept);
  const connection = Connections.getConnectionObject(source, connectionUrl);
  if (!connection) throw new Error(`getLdr: there is no connection "${source}"`);
  const question = { ...params, lineRank: 'records' };
  const answer = new Promise((resolve, reject) =>
    connection.getJson('GetLdr.aspx', question, resolve, reject),
  );
  return rulesOf(await answer, params.sld);
}

/**
 * Asks for the rules of a style, given as an object or as the path of its document. They are asked for once and shared
 * by all layers that use the style.
 */
export function getLdr(
  source: string,
  connectionUrl: string | null | undefined,
  style: SldStyle | SldBodyStyle | string | null | undefined,
  successCallback?: (rules: StyleRules) => void,
  errorCallback?: (failure?: any) => void,
): void {
  const styleObject = typeof style === 'object' && style !== null ? style : undefined;
  const sld = styleObject ? styleObject.styleValue() : style;
  if (!sld || typeof sld !== 'string') {
    error(`Error attempting to read SLD: ${style}`);
    errorCallback?.();
    return;
  }
  const isBody = styleObject?.getType() === 'body';
  const params: RequestParameters = { format: 'json', [isBody ? 'sld_body' : 'sld']: sld };
  if (!isBody && styleObject?.useStagingFolder) params.FOLDER_LOCATION = 'staging';

  // A file in the staging folder is being worked on: each update of its style has rules of its own.
  const state = params.FOLDER_LOCATION ? styleObject?.id : null;
  const user = Connections[source]?.userId;
  const key = JSON.stringify([source, connectionUrl, user, params, state]);
  let request = requests.get(key);
  if (!request) {
    const started = { sldPath: params.sld, rules: requestRules(source, connectionUrl, params) };
    requests.set(key, started);
    started.rules.catch(() => {
      if (requests.get(key) === started) requests.delete(key);
    });
    request = started;
  }
  request.rules.then(successCallback, errorCallback ?? (() => {}));
}
