import { clone } from '../util/copies.ts';
import type { CacheMarks, IResponseCache, RequestParameters } from './types.ts';

interface Entry {
  content: any;
  marks?: CacheMarks;
}

export const JSON_FORM = '_json';
export const TEXT_FORM = '_string';

/** Files asked for as objects and as texts are kept apart. */
export function formOf(context: RequestParameters | null | undefined): string {
  const name = Object.keys(context ?? {}).find((key) => key.toLowerCase() === 'outputformat');
  return name && String(context?.[name]).toLowerCase() === 'json' ? JSON_FORM : TEXT_FORM;
}

/**
 * A folder listing is kept under its folder and pattern, such as "config.*.xml". Tells which files fall under it:
 * "/" and "\" stand for ".", and "*" for one character or more.
 */
export function listingPattern(listingKey: string): RegExp {
  const pattern = listingKey
    .replace(/[\\/]/g, '.')
    .replace(/[.+?^${}()|[\]]/g, '\\$&')
    .replace(/\*+/g, '.+');
  return new RegExp(pattern, 'i');
}

/**
 * Keeps files and folder listings of the data service in memory until they are cleared or the page closes. What
 * goes in and what comes out are copies: callers change the answers they get.
 */
export class ResponseCache implements IResponseCache {
  readonly QUERY = { STARTS_WITH: 'startswith', EQUALS: 'equals' } as const;
  private files = new Map<string, Entry>();
  private listings = new Map<string, Entry>();

  init(
    _refreshValue?: unknown,
    _clearValue?: unknown,
    callback?: (counts: { refreshed: number; cleared: number }) => void,
  ): void {
    callback?.({ refreshed: 0, cleared: 0 });
  }

  get(
    service: string,
    key: string,
    context: RequestParameters | null | undefined,
    callback?: (content?: any, marks?: CacheMarks) => void,
  ): void {
    const entry = this.placeOf(service, key, context)?.read();
    if (entry) callback?.(clone(entry.content), entry.marks);
    else callback?.();
  }

  set(
    service: string,
    key: string,
    contents: any,
    context?: RequestParameters | null,
    marks?: CacheMarks,
  ): void {
    this.placeOf(service, key, context)?.write({ content: clone(contents), marks });
  }

  clear(service: string, key: string, type: string = this.QUERY.EQUALS): void {
    if (!service || !key || !/^(getfile|putfile|browsepath)/i.test(service)) return;
    const file = key.toLowerCase();
    const manner = (type || this.QUERY.EQUALS).toLowerCase();
    if (manner === this.QUERY.EQUALS) {
      this.files.delete(file + JSON_FORM);
      this.files.delete(file + TEXT_FORM);
    } else if (manner === this.QUERY.STARTS_WITH) {
      for (const storedKey of this.files.keys()) {
        if (storedKey.startsWith(file)) this.files.delete(storedKey);
      }
    }
    const dottedFile = file.replace(/[\\/]/g, '.');
    for (const storedKey of this.listings.keys()) {
      if (listingPattern(storedKey.slice(0, -JSON_FORM.length)).test(dottedFile))
        this.listings.delete(storedKey);
    }
  }

  /** Forgets everything: the files of one user are not for the next. */
  clearAll(): void {
    this.files.clear();
    this.listings.clear();
  }

  /** Answers of query pages are not kept, so they have no keys. */
  getKey(_service?: string, _params?: RequestParameters): string {
    return '';
  }

  private placeOf(service: string, key: string, context: RequestParameters | null | undefined) {
    if (!service || !key) return undefined;
    const page = service.toLowerCase();
    const at = (table: Map<string, Entry>, storedKey: string) => ({
      read: () => table.get(storedKey),
      write: (entry: Entry) => table.set(storedKey, entry),
    });
    if (page.startsWith('getfile')) return at(this.files, key.toLowerCase() + formOf(context));
    if (page.startsWith('browsepath')) return at(this.listings, key.toLowerCase() + JSON_FORM);
    return undefined;
  }
}

/** The cache of the remote connection "MX". */
export const responseCache = new ResponseCache();
