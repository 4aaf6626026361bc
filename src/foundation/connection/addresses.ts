/** Arithmetic on addresses of the data service. Nothing here knows a session or the network. */

const WEB_ADDRESS = /^https?:\/\//i;
const TEMPORARY_FOLDER = /_t\d/i;

/** Whether the address names its own server ("http://" or "https://", in any case). */
export function isWebAddress(address: unknown): address is string {
  return typeof address === 'string' && WEB_ADDRESS.test(address);
}

/**
 * The base address for service pages, ending in "/". The folder of a temporary layer (its first path segment holds
 * "_T" and a digit) has pages of its own below it.
 */
export function baseAddressFor(address: unknown, resourceName?: string | null): string {
  if (typeof address !== 'string' || address === '') return '';
  const base = address.endsWith('/') ? address : `${address}/`;
  const folder = resourceName ? String(resourceName).split('/', 1)[0] : '';
  return TEMPORARY_FOLDER.test(folder) ? `${base}${folder}/` : base;
}

/** Where a session starts: the service's base address without a trailing "/", and the name of the page. */
interface ServiceAddress {
  base: string;
  page: string;
}

/** The page is the first piece after the host that has an extension; folders before it belong to the base address. */
export function readServiceAddress(address: string): ServiceAddress {
  const schemeEnd = address.indexOf('://');
  const scheme = schemeEnd < 0 ? 'http' : address.slice(0, schemeEnd);
  const [host, ...pieces] = (schemeEnd < 0 ? address : address.slice(schemeEnd + 3)).split('/');
  const pageIndex = Math.max(
    pieces.findIndex((piece) => piece.includes('.')),
    0,
  );
  return {
    base: [`${scheme}://${host}`, ...pieces.slice(0, pageIndex)].join('/'),
    page: pieces[pageIndex] ?? '',
  };
}

export function trimSlashes(address: string): string {
  return address.replace(/\/+$/, '');
}

/** The same address on the host with that label in front; an IP address or a single name has no such hosts. */
export function withLabel(address: string, label: string): string {
  const [, scheme = '', host = '', rest] = /^([a-z][a-z\d+.-]*:\/\/)?([^/:?#[\]]+)(.*)$/i.exec(address) ?? [];
  const hasLabels = host.includes('.') && !/^[\d.]+$/.test(host);
  return hasLabels ? `${scheme}${label}.${host}${rest}` : address;
}

/**
 * Where an address leads from this page, which its host decides only when the address names none. The scheme of the page decides
 * what is relative: on a page of "http:", the address "https:host/file" leads to that host.
 */
function targetOf(address: string): { url: URL; isRelative: boolean } | null {
  const { protocol } = new URL(location.href);
  const from = (host: string) => new URL(address, `${protocol}//${host}`);
  try {
    const url = from('here');
    return { url, isRelative: url.host !== from('there').host };
  } catch {
    return null;
  }
}

/**
 * Host and port of an address in lower case. Empty for a relative address, which has none, and null for one that
 * doesn't lead to a web server.
 */
export function hostOf(address: string): string | null {
  const target = targetOf(address);
  if (target?.isRelative) return '';
  return target && /^https?:$/.test(target.url.protocol) ? target.url.host : null;
}

/** The address as it is, or with "https:" where it leads to a host by "http:", which everybody on the way can read. */
export function encrypted(address: string): string {
  const target = targetOf(address);
  if (target?.url.protocol !== 'http:' || target.isRelative) return address;
  target.url.protocol = 'https:';
  return target.url.href;
}
