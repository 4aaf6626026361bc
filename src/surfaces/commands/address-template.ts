import { encodeInAddress } from '../../cards/templates/app-links.ts';
import { compileTemplate } from '../../cards/templates/engine.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { warn } from '../../foundation/util/log.ts';
import { getCenter } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
import { asksForSameFiles, handsOut } from '../../toolkit/stored-media.ts';
import '../../cards/templates/helpers.ts';

/** What an address needs of the connection to the data service. */
export type AddressSource = Pick<IConnection, 'getBaseUrl' | 'finalizeUrl'> & {
  /** The session key. */
  _candy?: string | null;
  ownsAddress?(address: string): boolean;
};

const PARAMETER = /\$\((\w+)\)/g;
const SESSION_KEY = 'MX_CANDY';
const isSessionKey = (name: string) => name.toUpperCase() === SESSION_KEY;

/** What the app itself puts into an address stands there as it is. */
const OWN_VALUE = /^(?:\.\.\/|@root\.)*(?:mapCenter|connections)\b/;

/** What would run as a program in this page, or as a page of this one's making. */
const UNSAFE = /^(?:javascript|vbscript|data|blob):/i;
const SCHEME = /^[a-z\d+.-]+:/i;

const ownValue = (params: CommandParameters, name: string) =>
  Object.hasOwn(params, name) ? params[name] : undefined;

/** Whether all placeholders for parameters have a value. */
export function hasAllValues(template: string, params: CommandParameters): boolean {
  return Array.from(template.matchAll(PARAMETER), ([, name]) => name).every(
    (name) => isSessionKey(name) || (ownValue(params, name) ?? '') !== '',
  );
}

function templateData(params: CommandParameters, map: QelMap | null | undefined): object {
  const centre = map ? getCenter(map) : undefined;
  const connections = Object.entries(Connections)
    .map(([id, connection]) => [id, { baseUrl: connection?.getBaseUrl?.() }] as const)
    .filter(([, { baseUrl }]) => baseUrl);
  return {
    ...params.record?.toJSON(),
    mapCenter: { LATITUDE: centre?.y, LONGITUDE: centre?.x },
    connections: Object.fromEntries(connections),
  };
}

/** A piece of an address, as the configuration wrote it or with a value that anybody may have entered. */
interface Piece {
  text: string;
  isConfigured: boolean;
}

/**
 * Whether the configuration says which page opens. A value may stand in its path, but not begin it, and not name a page:
 * names of pages have a dot.
 */
function isPageConfigured(pieces: Piece[]): boolean {
  let before = '';
  for (const { text, isConfigured } of pieces) {
    const head = text.split(/[?#]/, 1)[0];
    if (isConfigured) before += head;
    else if (head) {
      if (!/^\s*(?:https?:\/\/[^/\\]+\/|(?!https?:)\S)/i.test(before) || /\.|%2e/i.test(head)) return false;
      before += head;
    }
    if (head !== text) break;
  }
  return true;
}

/** A computed address: what stands literally in its expression is configured, up to the first value. */
function piecesOfComputed(address: string, script: string): Piece[] {
  let end = address.length;
  while (!script.includes(address.slice(0, end))) end--;
  return [
    { text: address.slice(0, end), isConfigured: true },
    { text: address.slice(end), isConfigured: false },
  ];
}

/**
 * Fills in an address template: fields of the record, the map's centre and the addresses of the connections through
 * the template engine, then the parameters, whose values no template reads.
 *
 * An address of the data service gets the session, and acts with the user's rights. Where a value says which page or stored
 * file opens, it gets it only for files that a browser doesn't run. No other site ever sees the key.
 *
 * @param scripts the expressions of the parameters that were computed for the record, by name
 */
export function buildAddress(
  template: string,
  params: CommandParameters,
  map: QelMap | null | undefined,
  connection: AddressSource | undefined,
  scripts: ReadonlyMap<string, string> = new Map(),
): string {
  // Marks that no record can hold: what looks like a placeholder in a record's value is none.
  const mark = getGuid();
  const names: string[] = [];
  const marked = template
    .replaceAll(`{{${SESSION_KEY}}}`, `$(${SESSION_KEY})`)
    .replace(PARAMETER, (_placeholder, name: string) => `${mark}_${names.push(name) - 1}_`);
  const writeOwn = (text: string) => `${mark}<${text}${mark}>`;
  const write = (text: string, path: string, before: string) =>
    OWN_VALUE.test(path) ? writeOwn(text) : encodeInAddress(text, before);
  const filled = compileTemplate(marked)(templateData(params, map), { write, writeOwn });

  const isEncoded = String(params.UrlEncodeParameters).toLowerCase() !== 'false';
  const piecesWith = (sessionKey: string) => {
    const pieces: Piece[] = [];
    let isOwn = false;
    // Texts and marks take turns.
    for (const [index, part] of filled.split(new RegExp(`${mark}(<|>|_\\d+_)`)).entries()) {
      if (index % 2 === 0) pieces.push({ text: part, isConfigured: isOwn });
      else if (part === '<' || part === '>') isOwn = part === '<';
      else {
        const name = names[Number(part.slice(1, -1))];
        const value = String(ownValue(params, name) ?? '');
        if (isSessionKey(name)) pieces.push({ text: sessionKey, isConfigured: true });
        else {
          const isConfigured = scripts.get(name)?.includes(value) ?? true;
          const before = isConfigured ? '' : pieces.map(({ text }) => text).join('');
          pieces.push({ text: isEncoded ? encodeInAddress(value, before) : value, isConfigured });
        }
      }
    }
    return pieces;
  };
  const addressWith = (sessionKey: string) =>
    piecesWith(sessionKey)
      .map(({ text }) => text)
      .join('')
      .trim();

  const address = addressWith('');
  if (!address) throw new Error('the address is empty');
  // Browsers pass over such signs where they read the scheme.
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is looked for
  if (UNSAFE.test(address.replace(/[\x00-\x20]/g, ''))) {
    throw new Error(`An address of this kind is not opened: ${address.slice(0, 80)}`);
  }
  const isRelative = !SCHEME.test(address);
  if (isRelative && !connection) throw new Error(`there is no connection "${params.ConnectionId ?? ''}"`);
  const isOwn = isRelative || (/^https?:\/\//i.test(address) && connection?.ownsAddress?.(address) === true);
  if (!isOwn || !connection) return address;

  const base = isRelative ? connection.getBaseUrl() : '';
  const script = scripts.get('Url');
  const pieces = script === undefined ? piecesWith('') : piecesOfComputed(address, script);
  const configured = pieces.map(({ text, isConfigured }) => (isConfigured ? text : '')).join('');
  const mayAct =
    handsOut(base + address) ||
    (isPageConfigured(pieces) && asksForSameFiles(base + address, base + configured.trim()));
  if (!mayAct) {
    warn(`A value says what opens here, so it gets no session: ${address.slice(0, 200)}`);
    return base + address;
  }
  return connection.finalizeUrl(base + addressWith(encodeURIComponent(connection._candy ?? '')));
}
