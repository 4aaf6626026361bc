import type { IncomingHttpHeaders } from 'node:http';

/** Whether a host's name leads every browser to its own machine. */
export const isThisMachine = (host: string): boolean =>
  /^(localhost|.+\.localhost|127\.\d+\.\d+\.\d+|\[::1\])$/i.test(host);

/** Stands for a page that doesn't tell its host: one from a file, or in a closed frame. */
const UNKNOWN = 'null';

const hostIn = (address: string): string => (URL.canParse(address) && new URL(address).hostname) || UNKNOWN;

/** The host of the page that asks; undefined where none does. Pictures, frames and links tell it only as where they stand. */
function askingHost(headers: IncomingHttpHeaders): string | undefined {
  const address = headers.origin ?? headers.referer;
  if (address !== undefined) return hostIn(address);
  return headers['sec-fetch-site'] === 'cross-site' ? UNKNOWN : undefined;
}

/**
 * Whether the service answers a request. Every page that is open in a browser of this machine reaches it, and could read and change
 * all that it has. Scripts may ask, and pages of this machine, under whatever name it was reached.
 *
 * @param named hosts of other pages; one that begins with "." stands for all below it
 */
export function mayAsk(headers: IncomingHttpHeaders, named: readonly string[]): boolean {
  const host = askingHost(headers);
  if (host === undefined || isThisMachine(host) || host === hostIn(`http://${headers.host}`)) return true;
  return named.some((name) => (name.startsWith('.') ? `.${host}`.endsWith(name) : host === name));
}
