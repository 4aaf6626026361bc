/**
 * A browser opens no more than six connections to a host. What can wait takes fewer of them, so that on a slow line, where each is
 * taken for seconds, what the user asks for finds one that is free.
 */
const MOST = 5;

interface Host {
  /** Connections that are taken by what can wait. */
  taken: number;
  /** Requests for what the map draws, which come before its images. */
  waiting: (() => void)[];
}

const hosts = new Map<string, Host>();
const listeners: (() => void)[] = [];

function hostOf(address: string): Host {
  const name = /^(?:https?:)?\/\/([^/?#]+)/i.exec(address)?.[1] ?? location.host;
  let host = hosts.get(name);
  if (!host) {
    host = { taken: 0, waiting: [] };
    hosts.set(name, host);
  }
  return host;
}

/** Whether an image may be asked for now. */
export function isConnectionFree(address: string): boolean {
  const { taken, waiting } = hostOf(address);
  return taken < MOST && waiting.length === 0;
}

/** Hears whenever a connection has become free. */
export function whenConnectionIsFree(listener: () => void): void {
  listeners.push(listener);
}

/** Counts a request that can wait. Gives what to call when it has ended. */
export function takeConnection(address: string): () => void {
  const host = hostOf(address);
  host.taken++;
  return () => {
    const next = host.waiting.shift();
    // The next one takes it over.
    if (next) next();
    else {
      host.taken--;
      for (const listener of listeners) listener();
    }
  };
}

/** The same when its turn has come. */
export async function waitForConnection(address: string): Promise<() => void> {
  const host = hostOf(address);
  if (host.taken < MOST) return takeConnection(address);
  await new Promise<void>((resolve) => host.waiting.push(resolve));
  host.taken--;
  return takeConnection(address);
}
