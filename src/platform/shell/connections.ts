/**
 * A browser opens no more than six connections to a host. On a slow line, where each is taken for seconds, what can wait leaves one
 * of them free for what the user asks for.
 */
const CONNECTIONS = 6;

/** Milliseconds. A line on which an answer takes longer is slow. */
const LONG = 1000;

interface Host {
  /** Connections that are taken by what can wait. */
  taken: number;
  isSlow: boolean;
  /** Requests for what the map draws, which come before its images. */
  waiting: (() => void)[];
}

const hosts = new Map<string, Host>();
const listeners: (() => void)[] = [];

function hostOf(address: string): Host {
  const name = /^(?:https?:)?\/\/([^/?#]+)/i.exec(address)?.[1] ?? location.host;
  let host = hosts.get(name);
  if (!host) {
    host = { taken: 0, isSlow: true, waiting: [] };
    hosts.set(name, host);
  }
  return host;
}

const hasRoom = ({ taken, isSlow }: Host) => taken < (isSlow ? CONNECTIONS - 1 : CONNECTIONS);

/** Whether an image may be asked for now. */
export function isConnectionFree(address: string): boolean {
  const host = hostOf(address);
  return hasRoom(host) && host.waiting.length === 0;
}

/** Hears whenever a connection has become free. */
export function whenConnectionIsFree(listener: () => void): void {
  listeners.push(listener);
}

/** Counts a request that can wait. Gives what to call when it has ended. */
export function takeConnection(address: string): () => void {
  const host = hostOf(address);
  const begin = performance.now();
  host.taken++;
  return () => {
    host.taken--;
    host.isSlow = performance.now() - begin > LONG;
    while (host.waiting.length > 0 && hasRoom(host)) {
      host.taken++;
      host.waiting.shift()!();
    }
    for (const listener of listeners) listener();
  };
}

/** The same when its turn has come. */
export async function waitForConnection(address: string): Promise<() => void> {
  const host = hostOf(address);
  if (!hasRoom(host)) {
    await new Promise<void>((resolve) => host.waiting.push(resolve));
    // It was kept for this one.
    host.taken--;
  }
  return takeConnection(address);
}
