import { valueWithContents } from '../../edits/media/media.ts';
import { isContent } from '../../edits/media/media-names.ts';
import { whenEditsAreKnown } from '../../edits/queue/waiting-edits.ts';
import { BrowserStore } from '../../edits/text-store.ts';
import type { IRemoteConnection } from '../../foundation/connection/types.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { steadyTime } from '../../foundation/util/steady-time.ts';
import { isDamage, orNothing } from '../../platform/database/damage.ts';
import { type Database, openDatabase } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { BOOKMARKS } from './device-tables.ts';
import type { ReplicatedTable } from './replicated-table.ts';
import {
  findUnsent,
  giveToQueue,
  readChange,
  type UnsentChange,
  type UnsentRecord,
} from './unsent-changes.ts';

/** Outlives the file of the tables. What holds nothing is a mark. */
const store = new BrowserStore<UnsentChange | null>('waiting-rows', (change) => change === null);

/** For so long the tables have all the room of a device that was full: milliseconds. */
const ROOM_FOR_TABLES = 10 * 60_000;

/** Until then, nothing more is copied. */
let fullUntil = 0;

/** What a copy is of. Its key in the store says it all, so that nobody has to read photos to know what is there. */
interface Copy {
  key: string;
  tableName: string;
  recordId: string;
  /** No other version of the record has both. */
  versionId: string;
  madeAt: string;
}

/**
 * Copies of what was entered in the tables and the data service hasn't taken, in case their file gets lost. The tables have the say: after
 * each change there the copies follow, and nobody waits for that. Where the app ends in between, they follow at the next start.
 *
 * A copy goes before its row leaves the table. One without a row therefore tells that the device has lost it.
 */
export class RowCopies {
  private last: Promise<unknown> = Promise.resolve();
  private next: Promise<void> | null = null;
  /** There until the queue of edits has all that the tables had lost when they were opened. */
  private giveRest: (() => Promise<void>) | null = null;

  constructor(private readonly databaseName: string) {}

  private get database(): Database {
    return openDatabase(this.databaseName);
  }

  /** Stands in the store as long as nothing is known to lack its copy. */
  private get wholeMark(): string {
    return JSON.stringify([this.databaseName]);
  }

  private async list(wanted?: string): Promise<Copy[]> {
    return (await store.ids()).flatMap((key) => {
      const [databaseName, tableName, recordId, versionId, madeAt] = JSON.parse(key);
      const isWanted = databaseName === this.databaseName && tableName && tableName === (wanted ?? tableName);
      return isWanted ? { key, tableName, recordId, versionId, madeAt } : [];
    });
  }

  private async hasRow({ tableName, recordId, versionId, madeAt }: Copy): Promise<boolean> {
    const sql = `SELECT 1 FROM ${quoted(tableName)} WHERE _QEL_ID = ? AND _CREATEDDATE = ? AND _CREATEDBY = ?`;
    const rows = await this.database.read(sql, [recordId, madeAt, versionId]).catch((failure) => {
      if (!/no such table/i.test(failure.message)) throw failure;
      return [];
    });
    return rows.length > 0;
  }

  /** One after the other. */
  private inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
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
    const tables = await this.database.read(`SELECT tableName FROM ${BOOKMARKS}`);
    const copies = await this.list();
    const copiesOf = (name: string) => copies.filter(({ tableName }) => tableName === name);
    const ends = await Promise.allSettled(
      tables.map(({ tableName }) => this.copyTable(tableName, copiesOf(tableName))),
    );
    const failures = ends.flatMap((end) => (end.status === 'rejected' ? end.reason : []));
    if (failures.length > 0) throw failures.find((failure) => !isDamage(failure)) ?? failures[0];
    if ((await store.get(this.wholeMark)) === undefined)
      await store.put(this.wholeMark, null).catch(logError);
    await this.giveRest?.();
  }

  private async copyTable(tableName: string, copies: Copy[]): Promise<void> {
    const outdated = new Map(copies.map((copy) => [copy.key, copy]));
    let damage: unknown;
    for (const record of await findUnsent(this.database, tableName)) {
      const { id, versionId, madeAt, number } = record;
      // With another number, somebody else's version may have taken its place.
      const key = JSON.stringify([this.databaseName, tableName, id, versionId, madeAt, number]);
      if (outdated.delete(key)) continue;
      await this.copy(key, tableName, record).catch(async (failure) => {
        await store.remove(this.wholeMark);
        // The records beside a damaged one may have no copy either.
        if (!isDamage(failure)) throw failure;
        damage = failure;
      });
    }
    // An earlier copy is better than none.
    if (damage) throw damage;
    for (const copy of outdated.values()) if (await this.hasRow(copy)) await store.remove(copy.key);
  }

  private async copy(key: string, tableName: string, record: UnsentRecord): Promise<void> {
    if (steadyTime() < fullUntil)
      throw new Error('The device has no room for copies of what waits in its tables.');
    const change = await readChange(this.database, await this.describe(tableName), record);
    if (!change) return;
    await putInMedia(change);
    await store.put(key, change);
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

  /** How much waits in a table that can't be read. */
  async countIn(tableName: string): Promise<number> {
    return (await this.list(tableName)).length;
  }

  async changesIn(tableName: string): Promise<UnsentChange[]> {
    const changes = await Promise.all((await this.list(tableName)).map(({ key }) => store.get(key)));
    return changes.filter((change) => change != null);
  }

  /** Gives to the queue of edits what the tables have lost, whenever that has room for it. */
  giveBack(connection: IRemoteConnection, connectionId: string): Promise<void> {
    fullUntil = 0;
    this.giveRest = async () => {
      if (await this.giveLost(connection, connectionId)) this.giveRest = null;
    };
    return this.inTurn(this.giveRest);
  }

  private async giveLost(connection: IRemoteConnection, connectionId: string): Promise<boolean> {
    const copies = await this.list();
    const haveRows = await Promise.all(copies.map((copy) => this.hasRow(copy)));
    const lost = copies.filter((_copy, index) => !haveRows[index]);
    if (lost.length === 0) return true;
    await whenEditsAreKnown();
    lost.sort((one, other) => one.madeAt.localeCompare(other.madeAt));
    const nameOf = ({ tableName, recordId }: Copy) => `${tableName} ${recordId}`;
    // The app may have ended before the copy of an earlier change was removed.
    const latest = new Map(lost.map((copy) => [nameOf(copy), copy]));
    let areGiven = true;
    for (const copy of lost) {
      const change = latest.get(nameOf(copy)) === copy && (await store.get(copy.key));
      if (!change || (await giveToQueue(change, connection, connectionId))) await store.remove(copy.key);
      else areGiven = false;
    }
    return areGiven;
  }

  /** Has to come before rows leave a table that wait there, or did so a moment ago. Tells whether there was a copy of any. */
  forget(tableName?: string): Promise<boolean> {
    return this.inTurn(async () => {
      let hasForgotten = false;
      for (const copy of await this.list(tableName)) {
        if (!(await this.hasRow(copy))) continue;
        await store.remove(copy.key);
        hasForgotten = true;
      }
      return hasForgotten;
    });
  }

  /** Makes room for what can't be stored otherwise. False where that is of no use. */
  async giveWay(): Promise<boolean> {
    fullUntil = steadyTime() + ROOM_FOR_TABLES;
    await store.remove(this.wholeMark);
    return this.forget();
  }
}

/** The system may empty the folder in which photos and recordings lie. */
async function putInMedia({ values }: UnsentChange): Promise<void> {
  for (const [name, value] of Object.entries(values))
    if (typeof value === 'string' && !isContent(value))
      values[name] = (await valueWithContents(value)) ?? value;
}
