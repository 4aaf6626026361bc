/**
 * Who may use the line next. A browser opens no more than six connections to a host, and on a slow line each is taken for seconds.
 * Whoever is about to send something says what it is for, and hears when it may go.
 */

/**
 * What a request is for; the first of these go first:
 *
 * - `asked`: somebody waits for this answer, and has it sent at once;
 * - `records`: what the map draws;
 * - `ground`, `names` and `sharpGround`: its images, of which some ground comes first, then the names and lines on it;
 * - `ahead`: what somebody may ask for soon;
 * - `spare`: all that has time, such as the tables for work without a network.
 */
const RANKS = ['asked', 'records', 'ground', 'names', 'sharpGround', 'ahead', 'spare'] as const;
export type Rank = (typeof RANKS)[number];

const CONNECTIONS = 6;

/** Milliseconds. A line on which an answer takes longer is slow: what can wait leaves one connection free there. */
const LONG = 1000;

interface Host {
  /** Connections that are taken by what can wait. */
  taken: number;
  isSlow: boolean;
  /** Requests whose turn hasn't come; no image overtakes them. */
  waiting: { rank: Rank; go: () => void }[];
}

const hosts = new Map<string, Host>();
const listeners = new Set<() => void>();

/** Requests under way, by what they are for. */
const underWay = Object.fromEntries(RANKS.map((rank) => [rank, 0])) as Record<Rank, number>;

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

/** How many answers somebody or the map waits for. */
export function countAwaited({ withImages = false } = {}): number {
  const { asked, records, ground, names, sharpGround } = underWay;
  return asked + records + (withImages ? ground + names + sharpGround : 0);
}

/** Whether a request of this rank may go now. */
export function mayGo(rank: Rank, address: string): boolean {
  if (rank === 'asked') return true;
  const host = hostOf(address);
  if (!hasRoom(host)) return false;
  if (rank === 'records') return true;
  if (host.waiting.length > 0) return false;
  // The tiles on show are stretched, and the next pinch would make most of the new ones useless.
  if (rank === 'names') return drawings.size === 0;
  if (rank !== 'sharpGround') return true;
  // A few at once while others need the line, and tile by tile where it is slow.
  const others = underWay.ground + underWay.names + underWay.records;
  return drawings.size === 0 && (others === 0 || underWay.sharpGround < (host.isSlow ? 1 : 3));
}

/** Hears whenever something has ended, so that others may go. Gives the way to end that. */
export function whenLineChanges(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function announce(): void {
  for (const listener of [...listeners]) listener();
}

/** Counts a request that is sent now. Gives what to call when it has ended. */
export function takeLine(rank: Rank, address: string): () => void {
  const host = hostOf(address);
  const begin = performance.now();
  const canWait = rank !== 'asked';
  underWay[rank]++;
  if (canWait) host.taken++;
  let isOver = false;
  return () => {
    if (isOver) return;
    isOver = true;
    underWay[rank]--;
    if (canWait) {
      host.taken--;
      host.isSlow = performance.now() - begin > LONG;
      while (host.waiting.length > 0 && hasRoom(host)) {
        // It is kept for the one that goes now.
        host.taken++;
        host.waiting.shift()!.go();
      }
    }
    announce();
  };
}

/** The same when its turn has come. */
export async function waitForLine(rank: Rank, address: string): Promise<() => void> {
  const host = hostOf(address);
  const order = RANKS.indexOf(rank);
  const place = host.waiting.findLastIndex((other) => RANKS.indexOf(other.rank) <= order) + 1;
  await new Promise<void>((go) => host.waiting.splice(place, 0, { rank, go }));
  host.taken--;
  return takeLine(rank, address);
}

/** Milliseconds after which others no longer wait for a drawing. */
const LONGEST_DRAWING = 1000;

const drawings = new Set<() => void>();

/**
 * Counts a drawing of records at a new zoom: images that arrive meanwhile cost the page more than drawing does. Gives what to call
 * when it has ended.
 */
export function beginDrawing(): () => void {
  const end = () => {
    clearTimeout(timer);
    if (drawings.delete(end) && drawings.size === 0) announce();
  };
  const timer = setTimeout(end, LONGEST_DRAWING);
  drawings.add(end);
  return end;
}
