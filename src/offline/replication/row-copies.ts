import { valueWithContents } from '../../edits/media/media.ts';
import { isContent } from '../../edits/media/media-names.ts';
import { whenEditsAreKnown } from '../../edits/queue/waiting-edits.ts';
import { BrowserStore } from '../../edits/text-store.ts';
import type { IRemoteConnection } from '../../foundation/connection/types.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { isDamage, orNothing } from '../../platform/database/damage.ts';
import { type Database, openDatabase } from '../../platform/database/database.ts';
import { BOOKMARKS } from './device-tables.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';
import {
  findUnsent,
  giveToQueue,
  readChange,
  type UnsentChange,
  type UnsentRecord,
} from './unsent-changes.ts';

/** Outlives the file of the tables. Null stands for a row with nothing to send. */
const store = new BrowserStore<UnsentChange | null>('waiting-rows');

/** The tables need all the room of the device. Until they are opened anew, nothing more is copied. */
let isFull = false;

/** What a copy is of. Its key in the store says it all, so that nobody has to read photos to know what is there. */
interface Copy {
  key: string;
  /** Tells in which file the row lies: another one may have taken its place. */
  file: number;
  tableName: string;
  recordId: string;
  rowNumber: number;
}

/**
 * Copies of what was entered in the tables and the data service hasn't taken, in case their file gets lost. The tables have the say: after
 * each change there the copies follow, and nobody waits for that. Where the app ends in between, they follow at the next start. Only what
 * the file doesn't know of is ever taken from its copy.
 */
export class RowCopies {
  private last: Promise<void> = Promise.resolve();
  private next: Promise<void> | null = null;

  constructor(
    private readonly databaseName: string,
    private readonly tables: readonly ReplicatedTable[] = [],
  ) {}

  private get database(): Database {
    return openDatabase(this.databaseName);
  }

  /** Stands in the store as long as nothing is known to lack its copy. */
  private get wholeMark(): string {
    return JSON.stringify([this.databaseName]);
  }

  private async list(): Promise<Copy[]> {
    return (await store.ids()).flatMap((key) => {
      const [databaseName, file, tableName, recordId, rowNumber] = JSON.parse(key);
      const isCopy = databaseName === this.databaseName && file !== undefined;
      return isCopy ? { key, file, tableName, recordId, rowNumber } : [];
    });
  }

  /** Tells the copies of rows that are or were in the open file from those that it has lost, or that lay in another one. */
  private async compare(): Promise<{ file: number; held: Copy[]; lost: Copy[] }> {
    const { database } = this;
    const [[{ application_id }], counters, copies] = await Promise.all([
      database.read('PRAGMA application_id'),
      database.read('SELECT name, seq FROM sqlite_sequence').catch(() => []),
      this.list(),
    ]);
    const file: number = application_id || 1 + Math.floor(Math.random() * 0x7ffffffe);
    if (!application_id) await database.read(`PRAGMA application_id = ${file}`);
    // A table that has never given this number has lost its last changes.
    const isLost = (copy: Copy) =>
      copy.file !== file || counters.some(({ name, seq }) => name === copy.tableName && seq < copy.rowNumber);
    return { file, held: copies.filter((copy) => !isLost(copy)), lost: copies.filter(isLost) };
  }

  /** One after the other. */
  private inTurn(work: () => Promise<void>): Promise<void> {
    const done = this.last.then(work);
    this.last = done.catch(() => {});
    return done;
  }

  /** Takes up what has changed in the tables so far. Fails with damage where that is the only reason why something has no copy. */
  follow(): Promise<void> {
    this.next ??= this.inTurn(() => {
      this.next = null;
      return this.copyAll();
    });
    return this.next;
  }

  private async copyAll(): Promise<void> {
    const { file, held } = await this.compare();
    const tables = await this.database.read(`SELECT tableName FROM ${BOOKMARKS}`);
    const names = new Set<string>([...tables, ...held].map(({ tableName }) => tableName));
    const ends = await Promise.allSettled(
      [...names].map(async (name) => {
        const isThere = tables.some(({ tableName }) => tableName === name);
        const copies = held.filter(({ tableName }) => tableName === name);
        await this.copyTable(name, file, isThere ? await this.findUnsent(name) : [], copies);
      }),
    );
    const failures = ends.flatMap((end) => (end.status === 'rejected' ? end.reason : []));
    if (failures.length > 0) throw failures.find((failure) => !isDamage(failure)) ?? failures[0];
    if ((await store.get(this.wholeMark)) === undefined)
      await store.put(this.wholeMark, null).catch(logError);
  }

  private async findUnsent(tableName: string): Promise<UnsentRecord[]> {
    const table = this.tables.find((each) => each.tableName === tableName);
    return table && directionOf(table) === 'pull' ? [] : findUnsent(this.database, tableName);
  }

  private async copyTable(
    tableName: string,
    file: number,
    unsent: UnsentRecord[],
    copies: Copy[],
  ): Promise<void> {
    const outdated = new Set(copies.map(({ key }) => key));
    let table: ReplicatedTable | undefined;
    for (const record of unsent) {
      const key = JSON.stringify([this.databaseName, file, tableName, record.id, record.number]);
      if (outdated.delete(key)) continue;
      if (isFull) throw new Error('The device has no room for copies of what waits in its tables.');
      table ??= await this.describe(tableName);
      const change = await readChange(this.database, table, record);
      if (change) await putInMedia(change);
      await store.put(key, change).catch(async (failure) => {
        await store.remove(this.wholeMark);
        throw failure;
      });
    }
    for (const key of outdated) await store.remove(key);
  }

  private async describe(tableName: string): Promise<ReplicatedTable> {
    const sql = `SELECT resourceName, metadata FROM ${BOOKMARKS} WHERE tableName = ?`;
    const [{ resourceName, metadata }] = await this.database.read(sql, [tableName]);
    return { tableName, resource: resourceName, metadata: JSON.parse(metadata) };
  }

  /** Whether nothing would go with the tables that is only there, as far as that is known. */
  async holdAll(): Promise<boolean> {
    const hasFollowed = await this.follow().then(() => true, orNothing(false));
    return hasFollowed || (await store.get(this.wholeMark)) !== undefined;
  }

  /** What waits in a table that can't be read. */
  async changesIn(tableName: string): Promise<UnsentChange[]> {
    const copies = (await this.list()).filter((copy) => copy.tableName === tableName);
    const changes = await Promise.all(copies.map(({ key }) => store.get(key)));
    return changes.filter((change) => change != null);
  }

  /** Gives to the queue of edits what the tables have lost. */
  giveBack(connection: IRemoteConnection, connectionId: string): Promise<void> {
    return this.inTurn(async () => {
      isFull = false;
      const { lost } = await this.compare();
      if (lost.length === 0) return;
      await whenEditsAreKnown();
      lost.sort((one, other) => one.rowNumber - other.rowNumber);
      const nameOf = ({ tableName, recordId }: Copy) => `${tableName} ${recordId}`;
      // The app may have ended before the copy of an earlier change was removed.
      const latest = new Map(lost.map((copy) => [nameOf(copy), copy]));
      for (const copy of lost) {
        const change = latest.get(nameOf(copy)) === copy && (await store.get(copy.key));
        if (!change || (await giveToQueue(change, connection, connectionId))) await store.remove(copy.key);
      }
    });
  }

  /** Makes room for what can't be stored otherwise. False where that is of no use. */
  async giveWay(): Promise<boolean> {
    isFull = true;
    const { held } = await this.compare();
    await store.remove(this.wholeMark);
    for (const { key } of held) await store.remove(key);
    return held.length > 0;
  }

  /** Nothing comes back of what was copied so far. */
  forget(): Promise<void> {
    return this.inTurn(async () => {
      for (const { key } of await this.list()) await store.remove(key);
    });
  }
}

/** The system may empty the folder in which photos and recordings lie. */
async function putInMedia({ values }: UnsentChange): Promise<void> {
  for (const [name, value] of Object.entries(values))
    if (typeof value === 'string' && !isContent(value))
      values[name] = (await valueWithContents(value)) ?? value;
}
