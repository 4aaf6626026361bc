import { randomUUID } from 'node:crypto';
import { type County, surveyCounty } from './county/county.ts';
import { ACCOUNT } from './county/names.ts';
import { Database } from './database.ts';
import { keepTables, keptTables } from './kept-tables.ts';
import type { StoredMedia } from './pages/media.ts';
import { FileStore } from './sample-files.ts';

export interface Session {
  token: string;
  sessionId: string;
  account: string;
  login: string;
  userId: string;
}

/** An edit version. Rows of one that is not checked in are seen by nobody else until it is published. */
export interface Version {
  id: string;
  name: string;
  description: string;
  status: 'ACTIVE' | 'SUSPENDED' | 'PUBLISHED' | 'DISCARDED';
  isCheckedIn: boolean;
}

/** Rows to refuse: those that fit, as many times as said. */
export interface Refusal {
  resource?: string;
  action?: string;
  recseq?: string;
  message: string;
  times: number;
}

/** Pages to fail: with an error answer, with an HTTP status, or by closing the line before or after the work. */
export interface Breakdown {
  page: string;
  /** Only requests for files whose path ends like this. */
  file?: string;
  message?: string;
  status?: number;
  cut?: 'before' | 'after';
  /** The first of the requests that fit to fail, counted from 1; those before it pass. */
  nth?: number;
  times: number;
}

export interface ReceivedTransaction {
  xml: string;
  versionId: string;
  rows: { action: string; resource: string; key: string; status: string }[];
}

export interface ReceivedRequest {
  page: string;
  params: Record<string, string>;
}

let county: County | null = null;
let base: Promise<Database> | null = null;
let lastNumber = 0;

/** A number for a session or a device. New records are named after it, so it never comes back. */
const newNumber = () => `${Math.floor(Date.now() / 1000)}${++lastNumber}`;

/** How many parcels the county has: the setting SAMPLE_PARCELS, some 5,000 without it. */
const wantedParcels = () => Number(process.env.SAMPLE_PARCELS) || undefined;

export function sampleCounty(): County {
  county ??= surveyCounty(wantedParcels());
  return county;
}

/** Everything that requests can change. Tests that run side by side each take a world of their own. */
export class World {
  files = new FileStore();
  readonly sessions = new Map<string, Session>();
  /** Session keys and login tokens that have been handed out, with whom they stand for. */
  readonly keys = new Map<string, { account: string; login: string }>();
  readonly loginTokens = new Map<string, string>();
  readonly versions = new Map<string, Version>();
  refusals: Refusal[] = [];
  breakdowns: Breakdown[] = [];
  isOffline = false;
  /** Milliseconds that every answer waits. */
  delay = 0;
  /** How fast answers come; 0 for as fast as possible. */
  bytesPerSecond = 0;
  /** When the line has passed on all that was given to it, in milliseconds since 1970. */
  isFreeAt = 0;
  /** Whether a new login ends the other sessions of the same user. */
  hasOneSession = false;
  /** Version of the app that the app stores tell of. */
  storeVersion = '0.0.1';
  /** Users whose accounts are closed: nobody gets a session in their names. */
  readonly lockedOut = new Set<string>();
  lastUsed = Date.now();
  transactions: ReceivedTransaction[] = [];
  requests: ReceivedRequest[] = [];
  /** Photos and recordings that came with records, by their ids. */
  readonly media = new Map<string, StoredMedia>();
  private own: Database | null = null;

  constructor(readonly name: string) {}

  /** For reading: the common tables as long as nothing has been written here. */
  async database(): Promise<Database> {
    base ??= Database.create(sampleCounty());
    return this.own ?? (await base);
  }

  /** For writing: tables of this world's own. The ones named are filled first, so that all worlds share the work. */
  async ownDatabase(resources: string[] = []): Promise<Database> {
    const common = await this.database();
    if (this.own) return this.own;
    for (const resource of resources) common.table(resource);
    this.own = common.copy();
    return this.own;
  }

  newId(): string {
    return `${this.name}~${randomUUID()}`;
  }

  startSession(login: string, account = ACCOUNT.name): Session {
    if (this.hasOneSession) {
      for (const [token, session] of this.sessions) if (session.login === login) this.sessions.delete(token);
    }
    const session: Session = {
      token: this.newId(),
      sessionId: newNumber(),
      account,
      login,
      userId: `${account === ACCOUNT.name ? ACCOUNT.id : account}_${ACCOUNT.users[login]}`,
    };
    this.sessions.set(session.token, session);
    return session;
  }

  /**
   * Versions are named after a device and a number, which devices raise by themselves. Each new one gets a device part of
   * its own, since whoever makes it counts its records from 1 again.
   */
  addVersion(name: string, description: string, isCheckedIn: boolean): Version {
    const id = `${newNumber()}_1`;
    const version: Version = { id, name, description, status: 'ACTIVE', isCheckedIn };
    this.versions.set(id, version);
    return version;
  }

  /** Back to the first day. Sessions stay, so that whoever is logged in goes on. */
  reset(): void {
    this.close();
    this.files = new FileStore();
    this.versions.clear();
    this.media.clear();
    this.mend();
    this.transactions = [];
    this.requests = [];
  }

  /** Ends all sessions and kept logins of a user, as a closed account or a new password does. */
  endLogins(login: string): void {
    for (const [token, session] of this.sessions) if (session.login === login) this.sessions.delete(token);
    for (const [token, name] of this.loginTokens) if (name === login) this.loginTokens.delete(token);
  }

  /** Ends every trouble that was asked for. */
  mend(): void {
    this.refusals = [];
    this.breakdowns = [];
    this.isOffline = false;
    this.delay = 0;
    this.bytesPerSecond = 0;
    this.hasOneSession = false;
    this.storeVersion = '0.0.1';
    this.lockedOut.clear();
  }

  /** Gives back the memory of the tables. */
  close(): void {
    this.own?.close();
    this.own = null;
  }
}

/**
 * Fills the tables of a big county: else each layer's first request would wait for its table. That takes half a minute, so they are kept
 * for the next server.
 */
export async function prepareBigCounty(): Promise<void> {
  const parcels = wantedParcels();
  if (!parcels) return;
  const kept = keptTables(parcels);
  if (!kept)
    console.log(
      `  Data service: laying out a county of ${parcels} parcels. The server starts when it is done.`,
    );
  base = Database.create(sampleCounty(), kept);
  if (kept) return;
  const database = await base;
  for (const { name } of database.resources()) database.table(name);
  keepTables(parcels, database.content());
}

const worlds = new Map<string, World>();

export const COMMON_WORLD = 'main';

/** Worlds of tests that have ended are given up. */
const MAX_IDLE = 5 * 60_000;

export function worldNamed(name: string): World {
  let world = worlds.get(name);
  if (world) world.lastUsed = Date.now();
  else {
    for (const [other, old] of worlds) {
      if (other === COMMON_WORLD || Date.now() - old.lastUsed < MAX_IDLE) continue;
      old.close();
      worlds.delete(other);
    }
    world = new World(name);
    worlds.set(name, world);
  }
  return world;
}
