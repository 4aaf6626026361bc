import { ACCOUNT } from './county/names.ts';
import { Failure } from './failure.ts';
import type { Session, World } from './worlds.ts';

/** One request to a page, read and ready. Parameter names have no letter case. */
export class ServiceRequest {
  constructor(
    readonly world: World,
    /** The page's path below the service, in lower case. */
    readonly page: string,
    readonly params: ReadonlyMap<string, string>,
    /** Address of the service as the caller reached it, ending in "/". */
    readonly address: string,
    readonly session: Session | null,
    /** For conditional requests: the time that the caller's copy is from. */
    readonly modifiedSince?: string,
    /** Whether the answer goes straight onto the screen, as an image of the page. */
    readonly isForScreen = false,
  ) {}

  /** The first of these parameters that is given and not empty. */
  get(...names: string[]): string | undefined {
    for (const name of names) {
      const value = this.params.get(name.toLowerCase());
      if (value) return value;
    }
    return undefined;
  }

  need(...names: string[]): string {
    const value = this.get(...names);
    if (value === undefined) throw new Failure(`Missing required parameter '${names[0]}'`);
    return value;
  }

  /** The reader's edit version. */
  get versionId(): string | undefined {
    const id = this.get('activeVersionId');
    return id && this.world.versions.get(id)?.status === 'ACTIVE' ? id : undefined;
  }

  /**
   * A path or name with its aliases filled in. An alias that holds a folder path stands for that folder; FULL_PATH
   * is the folder of the layer that the request is about.
   */
  path(text: string, layerFolder = `${ACCOUNT.name}.Public`): string {
    const account = this.session?.account ?? ACCOUNT.name;
    const login = this.session?.login ?? ACCOUNT.login;
    const aliases: Record<string, string> = {
      ACCOUNT_NAME: account,
      GROUP_NAME: ACCOUNT.group,
      LOGIN_NAME: login,
      USER: `${account}.${login}`,
      PRODUCTION: `${account}.Public`,
      APP: 'App.Vantu',
      APPLICATION: 'App.Vantu',
      FULL_PATH: `${layerFolder}.`,
    };
    return text.replace(/\$\(([^()]*)\)/g, (whole, name: string) => {
      if (Object.hasOwn(aliases, name.toUpperCase())) return aliases[name.toUpperCase()];
      return name.includes('.') ? `${name}.` : whole;
    });
  }
}

export interface Answer {
  type: string;
  body: string | Uint8Array;
  status?: number;
  headers?: Record<string, string>;
  /** The answer as an object, where it has one: script-tag requests get it in a call. */
  value?: unknown;
}

export const jsonAnswer = (value: unknown): Answer => ({
  type: 'application/json; charset=utf-8',
  body: JSON.stringify(value),
  value,
});

export const textAnswer = (text: string, type = 'text/plain; charset=utf-8'): Answer => ({
  type,
  body: text,
  value: text,
});

export const success = (members: Record<string, unknown> = {}): Answer =>
  jsonAnswer({ Response: { status: 'success', ...members } });

/** The service writes one entry as itself, several as a list, and leaves out none. */
export function oneOrList<Entry>(entries: Entry[]): Entry | Entry[] | undefined {
  return entries.length === 1 ? entries[0] : entries.length ? entries : undefined;
}

export type Page = (request: ServiceRequest) => Answer | Promise<Answer>;
