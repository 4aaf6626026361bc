import { formOf, JSON_FORM, listingPattern, TEXT_FORM } from '../../foundation/connection/response-cache.ts';
import type {
  CacheMarks,
  IConnection,
  IResponseCache,
  RequestParameters,
} from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import {
  type Database,
  openDatabase,
  type Row,
  type SqlValue,
  type StatementResult,
  type Transaction,
} from '../../platform/database/database.ts';

/** The database of the kept files, and its tables. */
export const KEPT_FILES = {
  database: '_RECORD_CACHE_',
  files: 'FILETABLE',
  listings: 'BROWSEPATHTABLE',
} as const;

type TableName = typeof KEPT_FILES.files | typeof KEPT_FILES.listings;

export interface CacheEntry {
  /** The page that gives such answers, "getfile" or "browsepath". */
  service: string;
  key: string;
  contents: any;
  context?: RequestParameters | null;
  params?: CacheMarks;
}

interface Place {
  table: TableName;
  id: string;
}

/** How many rows stay in memory, and how many characters each of them may have: photos and plans are longer. */
const MOST_RECENT = 200;
const LONG_TEXT = 100_000;

/** Behind every text that begins with the one before it. */
const LAST = '\u{10ffff}';

const TABLES = [KEPT_FILES.files, KEPT_FILES.listings];

/** What earlier versions kept beside them. */
const OUTDATED_TABLES = ['QUERYTABLE', 'RECORDTABLE'];

function makeTables(transaction: Transaction): void {
  for (const table of TABLES)
    transaction.execute(`CREATE TABLE IF NOT EXISTS ${table} (id UNIQUE, data, params)`);
}

const isJson = (id: string) => id.endsWith(JSON_FORM);

/** Only in XML the blanks between elements mean nothing. */
function storedText(id: string, contents: unknown): string {
  if (isJson(id)) return JSON.stringify(contents);
  const text = typeof contents === 'object' ? JSON.stringify(contents) : String(contents);
  const isXml = id.endsWith(`.xml${TEXT_FORM}`) && /^\s*</.test(text);
  return isXml ? text.replace(/>\s+</g, '><') : text;
}

/**
 * Keeps files and folder listings of the data service on the device, also when the app is closed. Folders and file names meet
 * in one form of key, so that a file is found in whichever way a path was divided.
 */
export class DeviceCache implements IResponseCache {
  readonly QUERY = { STARTS_WITH: 'startswith', EQUALS: 'equals' } as const;
  /** Notified with the result of each insert. */
  readonly dbEvent = new QelEvent<StatementResult>();
  /** Notified with the path of a file that is written, or forgotten for another reason. */
  readonly fileForgotten = new QelEvent<string>();
  private connection: IConnection | null = null;
  private registry: ObjectRegistry | null = null;
  private isInitialised = false;
  /** The rows that were read last, by table and id. Nobody changes them. */
  private readonly recent = new Map<string, Promise<Row | undefined>>();
  /** Folders whose archives this start has on the device as the data service has them, in the form of keys. */
  private readonly wholeFolders = new Set<string>();

  private get database(): Database {
    return openDatabase(KEPT_FILES.database, { isCache: true });
  }

  /** Makes the tables. From then on, names of folders are resolved in keys. */
  init(connection: IConnection, registry: ObjectRegistry): this {
    if (this.isInitialised) return this;
    this.isInitialised = true;
    this.connection = connection;
    this.registry = registry;
    this.transact(makeTables);
    return this;
  }

  /** Forgets all files. The tables are made anew. */
  async clearAll(): Promise<void> {
    const failure = await this.transact((transaction) => {
      for (const table of [...TABLES, ...OUTDATED_TABLES])
        transaction.execute(`DROP TABLE IF EXISTS ${table}`);
      makeTables(transaction);
    });
    this.tablesChanged();
    if (failure) throw failure;
  }

  /** Gives the failure, if there is one: whoever keeps a file can do without it. */
  private async transact(work: (transaction: Transaction) => void): Promise<Error | undefined> {
    this.recent.clear();
    try {
      await this.database.transaction(work);
      this.recent.clear();
      return undefined;
    } catch (failure) {
      logError(`Kept files: ${(failure as Error).message}`);
      return failure as Error;
    }
  }

  /** Whether any file is kept. */
  hasFiles(): Promise<boolean> {
    return this.database.read(`SELECT 1 FROM ${KEPT_FILES.files} LIMIT 1`).then(
      ({ length }) => length > 0,
      () => false,
    );
  }

  /** The archive of a folder has been unpacked, or is unchanged since: what isn't kept of it isn't there. */
  confirmArchive(archive: string): void {
    const key = this.getKey(archive);
    this.wholeFolders.add(key.slice(0, Math.max(key.lastIndexOf('/'), 0)));
  }

  /** Takes the archives of earlier starts for unchanged, where the data service takes too long to say so. */
  async trustArchives(): Promise<void> {
    const ending = `.zip${JSON_FORM}`;
    const archives = await this.database
      .read(`SELECT id FROM ${KEPT_FILES.listings} WHERE substr(id, ?) = ?`, [-ending.length, ending])
      .catch((): Row[] => []);
    for (const { id } of archives) this.confirmArchive(id);
  }

  private wholeFolderOf(file: string): string | undefined {
    const path = this.getKey(file).replaceAll('/', '.');
    return [...this.wholeFolders].find((folder) => folder && path.startsWith(`${folder}.`));
  }

  /** Whether the device knows that the data service has no such file. */
  async isMissing(file: string): Promise<boolean> {
    if (!this.wholeFolderOf(file)) return false;
    return new Promise((resolve) => {
      this.get('browsepath', file, null, (listing) => resolve(listing === undefined));
    });
  }

  /** Such a file has turned up: its folder's archive doesn't hold all, and the data service is asked again. */
  doubtArchiveOf(file: string): void {
    for (let folder = this.wholeFolderOf(file); folder; folder = this.wholeFolderOf(file))
      this.wholeFolders.delete(folder);
  }

  get(
    service: string,
    key: string,
    context: RequestParameters | null | undefined,
    callback?: (content?: any, marks?: CacheMarks) => void,
  ): void {
    const place = this.placeOf(service, key, context);
    if (!place) {
      callSafely(callback);
      return;
    }
    this.read(place)
      .then((row) => {
        if (!row) return [];
        const contents = isJson(place.id) ? JSON.parse(row.data) : row.data;
        return [contents, row.params ? JSON.parse(row.params) : {}];
      })
      .catch(() => [])
      .then((answer) => callSafely(callback, ...answer));
  }

  /** Steps of a workflow come back to the same files, and the way to the database takes longer than drawing a form. */
  private read({ table, id }: Place): Promise<Row | undefined> {
    const { recent } = this;
    const key = `${table} ${id}`;
    const known = recent.get(key);
    if (known) return known;
    const row = this.database
      .read(`SELECT data, params FROM ${table} WHERE id = ?`, [id])
      .then(([found]) => found);
    recent.set(key, row);
    const forget = () => recent.get(key) === row && recent.delete(key);
    row.then((found) => (!found || found.data.length > LONG_TEXT) && forget(), forget);
    if (recent.size > MOST_RECENT) recent.delete([...recent.keys()][0]);
    return row;
  }

  /** Whoever has changed the tables himself calls this afterwards. */
  tablesChanged(): void {
    this.recent.clear();
    this.wholeFolders.clear();
  }

  set(
    service: string,
    key: string,
    contents: any,
    context?: RequestParameters | null,
    params?: CacheMarks,
  ): void {
    this.setBulk([{ service, key, contents, context, params }]);
  }

  /** Stores all entries or none, and then tells how that ended. */
  setBulk(entries: CacheEntry[], done?: (failure?: Error) => void): void {
    if (!Array.isArray(entries)) return;
    const stored = this.transact((transaction) => {
      for (const { service, key, contents, context, params = {} } of entries) {
        const place = this.placeOf(service, key, context);
        if (!place) continue;
        const values: SqlValue[] = [place.id, storedText(place.id, contents), JSON.stringify(params)];
        transaction.execute(`DELETE FROM ${place.table} WHERE id = ?`, [place.id]);
        transaction.execute(`INSERT INTO ${place.table} VALUES (?, ?, ?)`, values, (result) =>
          this.dbEvent._notify(result),
        );
      }
    });
    stored.then((failure) => callSafely(done, failure));
  }

  /** Forgets a file, or all whose names begin like it, and the listings that it stands in. */
  clear(
    service: string,
    key: string,
    type: string = this.QUERY.EQUALS,
    callback?: (counts: { cleared: 0 }) => void,
  ): void {
    if (!service || !key || !/^(getfile|putfile|browsepath)/i.test(service)) return;
    // A window beside another one keeps nothing.
    if (!this.isInitialised) return;
    this.fileForgotten._notify(key);
    // It may be there all the same.
    this.doubtArchiveOf(key);
    const file = this.getKey(key);
    const isBeginning = type?.toLowerCase() === this.QUERY.STARTS_WITH;
    const cleared = this.transact((transaction) => {
      const { files } = KEPT_FILES;
      if (isBeginning)
        transaction.execute(`DELETE FROM ${files} WHERE id >= ? AND id < ?`, [file, file + LAST]);
      else
        transaction.execute(`DELETE FROM ${files} WHERE id IN (?, ?)`, [file + JSON_FORM, file + TEXT_FORM]);
      this.clearBrowsePath(transaction, file);
    });
    cleared.then(() => callSafely(callback, { cleared: 0 }));
  }

  private clearBrowsePath(transaction: Transaction, file: string): void {
    const { listings } = KEPT_FILES;
    const name = file.replace(/[\\/]/g, '.');
    transaction.execute(`SELECT id FROM ${listings}`, [], ({ rows }) => {
      const outdated = rows.filter(({ id }) => listingPattern(id.slice(0, -JSON_FORM.length)).test(name));
      transaction.executeMany(
        `DELETE FROM ${listings} WHERE id = ?`,
        outdated.map(({ id }) => [id]),
      );
    });
  }

  /** "A/B/c.xml" and "A.B/c.xml" are one file, in any letter case. */
  getKey(key: string): string {
    let resolved = key;
    while (this.isInitialised && resolved.includes('$(')) {
      const next = resolveFolderAliases(resolved, this.connection, this.registry);
      if (!next || next === resolved) break;
      resolved = next;
    }
    const name = resolved.toLowerCase();
    const end = name.lastIndexOf('/');
    return end < 0 ? name : name.slice(0, end).replaceAll('/', '.') + name.slice(end);
  }

  private placeOf(
    service: string,
    key: string,
    context: RequestParameters | null | undefined,
  ): Place | undefined {
    if (!service || !key) return undefined;
    const page = service.toLowerCase();
    if (page.startsWith('getfile'))
      return { table: KEPT_FILES.files, id: this.getKey(key) + formOf(context) };
    if (page.startsWith('browsepath'))
      return { table: KEPT_FILES.listings, id: this.getKey(key) + JSON_FORM };
    return undefined;
  }
}

/** The one cache on this device. */
export const deviceCache = new DeviceCache();
