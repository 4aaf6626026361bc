import { compileTemplate } from '../../cards/templates/engine.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { getCenter } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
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

/**
 * Fills in an address template: fields of the record, the map's centre and the addresses of the connections through
 * the template engine, then the parameters, whose values no template reads. An address of the data service gets the
 * session; no other site ever sees its key.
 */
export function buildAddress(
  template: string,
  params: CommandParameters,
  map: QelMap | null | undefined,
  connection: AddressSource,
): string {
  // Marks that no record can hold: what looks like a placeholder in a record's value is none.
  const mark = getGuid();
  const names: string[] = [];
  const marked = template
    .replaceAll(`{{${SESSION_KEY}}}`, `$(${SESSION_KEY})`)
    .replace(PARAMETER, (_placeholder, name: string) => `${mark}_${names.push(name) - 1}_`);
  const write = (text: string, path: string) => (OWN_VALUE.test(path) ? text : encodeURIComponent(text));
  const filled = compileTemplate(marked)(templateData(params, map), { write }).trim();

  const isEncoded = String(params.UrlEncodeParameters).toLowerCase() !== 'false';
  const withValues = (sessionKey: string) =>
    filled.replace(new RegExp(`${mark}_(\\d+)_`, 'g'), (_mark, index: string) => {
      const name = names[Number(index)];
      if (isSessionKey(name)) return sessionKey;
      const value = String(ownValue(params, name) ?? '');
      return isEncoded ? encodeURIComponent(value) : value;
    });
  const address = withValues('');
  if (!address) throw new Error('the address is empty');
  // Browsers pass over such signs where they read the scheme.
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is looked for
  if (UNSAFE.test(address.replace(/[\x00-\x20]/g, ''))) {
    throw new Error(`An address of this kind is not opened: ${address.slice(0, 80)}`);
  }
  const sessionKey = encodeURIComponent(connection._candy ?? '');
  if (!SCHEME.test(address)) return connection.finalizeUrl(connection.getBaseUrl() + withValues(sessionKey));
  const isOwn = /^https?:\/\//i.test(address) && connection.ownsAddress?.(address) === true;
  return isOwn ? connection.finalizeUrl(withValues(sessionKey)) : address;
}
