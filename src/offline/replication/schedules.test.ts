import { afterEach, expect, test } from 'vitest';
import { type Random, randomFrom } from '../../../dev/service/county/random.ts';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import type { Record as DataRecord } from '../../records/record.ts';

/**
 * Seeded days of work: edits on the device, in the office and on another device, with lines that break, answers that get lost,
 * clocks that are wrong, and a phone that ends the app in the middle of everything, also three times in a row. `bench/replication-days.mjs` runs many more of them.
 */

const NOTES = 'Wrenford.ida/Notes';
const STEPS = 25;
const days = Number(import.meta.env.VITE_REPLICATION_DAYS ?? 2);
const firstSeed = Number(import.meta.env.VITE_REPLICATION_SEED ?? 1);

/** What the test needs of the app. Each page loads these modules anew, as a start of the app does. */
interface Modules {
  answers: typeof import('../../records/answers/answer-reader.ts');
  connection: typeof import('../../foundation/connection/remote-connection.ts');
  connections: typeof import('../../foundation/registries/connections.ts');
  database: typeof import('../../platform/database/database.ts');
  local: typeof import('../connection/local-connection.ts');
  replication: typeof import('./local-cache.ts');
  resources: typeof import('../../resources/resource.ts');
  undo: typeof import('../../foundation/undo/operation-manager.ts');
}

const MODULES: { [name in keyof Modules]: string } = {
  answers: 'records/answers/answer-reader.ts',
  connection: 'foundation/connection/remote-connection.ts',
  connections: 'foundation/registries/connections.ts',
  database: 'platform/database/database.ts',
  local: 'offline/connection/local-connection.ts',
  replication: 'offline/replication/local-cache.ts',
  resources: 'resources/resource.ts',
  undo: 'foundation/undo/operation-manager.ts',
};

let world: TestWorld;
let frame: HTMLIFrameElement | undefined;

afterEach(() => frame?.remove());

/** The app in a page of its own. The page before it ends at once, whatever it was doing. */
class Device {
  private constructor(
    private readonly modules: Modules,
    private readonly database: string,
  ) {}

  /**
   * @param clock how far the device's clock is ahead, in milliseconds
   * @param saved what the disk has of local storage when the page before ends
   */
  static async start(database: string, clock: number, saved: object = {}): Promise<Device> {
    frame?.remove();
    localStorage.clear();
    Object.assign(localStorage, saved);
    frame = document.createElement('iframe');
    frame.srcdoc = `<script type="module">
      const now = Date.now.bind(Date);
      Date.now = () => now() + ${clock};
      await import('/src/records/names.ts');
      await import('/src/edits/names.ts');
      await import('/src/offline/names.ts');
      const load = (path) => import('/src/' + path);
      window.modules = {};
      for (const [name, path] of Object.entries(${JSON.stringify(MODULES)})) window.modules[name] = await load(path);
      window.dispatchEvent(new Event('started'));
    </script>`;
    document.body.append(frame);
    await new Promise((started) => frame!.contentWindow!.addEventListener('started', started));
    const device = new Device((frame.contentWindow as any).modules, database);
    await device.logIn();
    return device;
  }

  private async logIn(): Promise<void> {
    const { Connections } = this.modules.connections;
    const address = world.address('InitSession.aspx').split('?')[0];
    const remote = new this.modules.connection.Connection(address, null, { ID: 'MX' });
    Connections.MX = remote;
    const key = (await world.ask('admin/getsik.aspx', { secret: false })).Response.Success.message;
    await new Promise<void>((done, fail) => remote.init(key, done, undefined, fail));
    const local = new this.modules.local.LocalConnection({ name: this.database }, remote);
    Connections.LOCAL = local;
    await expect.poll(() => local.isReady()).toBe(true);
  }

  /** Starts the engine. Gives whether its first run has succeeded. */
  sync(): Promise<boolean> {
    return new Promise((resolve) => {
      const table = { tableName: 'Notes', resource: NOTES, maxRecords: 7, numRetries: 1 };
      this.modules.replication.LocalCache.init('MX', this.database, [table], 0, (failures) =>
        resolve(!failures),
      );
    });
  }

  syncAgain(): Promise<boolean> {
    return new Promise((resolve) =>
      this.modules.replication.LocalCache.syncNow((failures) => resolve(!failures)),
    );
  }

  /** Notes that the user has opened, and that others may have changed since. */
  private readonly cards = new Map<string, DataRecord>();

  /** Does one edit as the user would. Gives the title under which it must arrive, where it was taken and has one. */
  async edit(random: Random, title: string, day: Day): Promise<string | null> {
    const resource = this.modules.resources.Resource.getResource(NOTES, 'MX')!;
    const rows = await this.rows();
    if (this.cards.size === 0)
      for (const id of Object.keys(rows)) this.cards.set(id, (await this.record(id))!);
    const id = random() < 0.3 ? undefined : random.pick(Object.keys(rows));
    const { OperationManager } = this.modules.undo;
    const former = id && (this.cards.get(id) ?? (await this.record(id)));
    const isDeletion = former && random() < 0.2;
    OperationManager.beginOperationGroup('edit');
    if (!former) {
      const note = resource.getNewRecord();
      note.val('TITLE', title);
      resource.addRecord(note);
    } else if (isDeletion) resource.removeRecord(former);
    else {
      const changed = former.clone();
      changed.val('TITLE', title);
      if (random() < 0.3) changed.val('APN', title);
      resource.updateRecord(changed, former);
      this.cards.set(id!, changed);
    }
    const isTaken = await new Promise<boolean>((resolve) =>
      OperationManager.endOperationGroup(
        () => resolve(true),
        () => resolve(false),
      ),
    );
    if (!isTaken || isDeletion) this.cards.delete(id!);
    if (isTaken && isDeletion) day.deleted.add(id!);
    else if (isTaken && id) day.titles.set(id, title);
    if (isTaken && former && !isDeletion) await this.expectBodyOfOthers(title);
    return isTaken && !isDeletion ? title : null;
  }

  /**
   * Others write the body of a note: what had reached the device of it stays when the title is changed here. A run under way may have
   * taken in more since, in a further version of the same title.
   */
  private async expectBodyOfOthers(title: string): Promise<void> {
    const bodies = await this.modules.database.openDatabase(this.database).read(
      `SELECT own.BODY AS own, before.BODY AS before FROM Notes AS own JOIN Notes AS before
       ON before._QEL_ID = own._QEL_ID AND before._RETIREDBY = own._CREATEDBY AND before._RETIREDDATE = own._CREATEDDATE
       WHERE own.TITLE = ? AND before.TITLE IS NOT own.TITLE`,
      [title],
    );
    for (const { own, before } of bodies) expect(own).toBe(before);
  }

  private async record(id: string) {
    const query = { datasource: NOTES, fields: '*', keyName: '_QEL_ID', keyValue: id };
    const answer = await new Promise<any>((done, fail) =>
      this.modules.connections.Connections.LOCAL.getJson('GetByKey.aspx', query, done, fail),
    );
    return this.modules.answers.JSON2RecordSet(answer, ['_QEL_ID'], NOTES)[0]?.getByIndex(0);
  }

  async rows(): Promise<ReturnType<typeof valuesOf>> {
    return valuesOf(
      await this.modules.database
        .openDatabase(this.database)
        .read("SELECT * FROM Notes WHERE _STATUS = 'Active' ORDER BY _QEL_ID"),
    );
  }
}

/** What the notes say, by their ids. The title is changed on the device only, the body only elsewhere, and the parcel by everybody. */
const valuesOf = (rows: any[]): Record<string, { TITLE: string; BODY: string; APN: string }> =>
  Object.fromEntries(
    rows.map(({ _QEL_ID, TITLE, BODY, APN }) => [_QEL_ID, { TITLE, BODY: BODY ?? '', APN: APN ?? '' }]),
  );

/** The last changes of each note's own fields, by its id. */
class Day {
  readonly titles = new Map<string, string>();
  readonly bodies = new Map<string, string>();
  /** Who changes a note after somebody has deleted it brings it back as he knows it. */
  readonly deleted = new Set<string>();
}

async function rowsThere(): Promise<any[]> {
  const answer = await world.ask('GetQuery.aspx', { datasource: NOTES, orderBy: '_QEL_ID', maxRecords: -1 });
  return [answer.Response.Results.Data?.Row ?? []].flat();
}

async function officeEdit(random: Random, title: string, day: Day): Promise<void> {
  const rows = await rowsThere();
  const { _QEL_ID } = random.pick(rows);
  const values = random() < 0.25 ? { _SESSIONID: 'office', _RECSEQ: title } : { _QEL_ID };
  const action = '_SESSIONID' in values ? 'Insert' : random() < 0.2 && rows.length > 5 ? 'Delete' : 'Update';
  const changed = action === 'Insert' ? { TITLE: title } : random() < 0.3 ? { APN: title } : {};
  await world.control({
    change: { resource: NOTES, action, values: { ...values, ...changed, BODY: title } },
  });
  if (action === 'Delete') day.deleted.add(_QEL_ID);
  if (action === 'Update') day.bodies.set(_QEL_ID, title);
}

/** A version from another device, whose clock may be a day off. Like this one it makes it later than the one it knows. */
async function editOfAnotherDevice(random: Random, title: string, day: Day): Promise<void> {
  const { _SEQ_ID, ...row } = random.pick(await rowsThere());
  const clock = Date.now() + random.between(-1, 1) * 86_400_000;
  const time = new Date(Math.max(clock, Date.parse(row._CREATEDDATE) + 1000));
  const values = {
    ...row,
    BODY: title,
    _CREATEDBY: '555_1',
    _CREATEDDATE: `${time.toISOString().slice(0, 19)}Z`,
  };
  const document = new DOMParser().parseFromString('<Request/>', 'text/xml');
  const element = document.createElement('Row');
  for (const [name, value] of Object.entries(values)) {
    if (name !== '_RETIREDBY' && name !== '_RETIREDDATE') element.setAttribute(name, String(value));
  }
  const version = (await world.ask('version.aspx', { action: 'createAndCheckIn' })).Response.versionId;
  const replicate = `<Replicate resource="${NOTES}">${new XMLSerializer().serializeToString(element)}</Replicate>`;
  const xml = `<Request versionId="${version}">${replicate}</Request>`;
  // The line that breaks may be this one.
  const send = () => world.ask('Transaction.aspx', { xml });
  const tries = Array.from({ length: 8 });
  const answer = await tries.reduce((last: Promise<any>) => last.catch(send), send());
  expect(answer.Response.Replicate.Row.status).toBe('success');
  day.bodies.set(row._QEL_ID, title);
}

const rest = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

async function spendDay(seed: number): Promise<void> {
  const random = randomFrom(seed);
  localStorage.clear();
  world = await openWorld();
  const database = `days-${world.name}`;
  const clockError = () => (random() < 0.5 ? 0 : random.between(-1, 1) * 7_200_000);
  const written: string[] = [];
  const day = new Day();
  let device = await Device.start(database, clockError());
  await device.sync();
  let running: Promise<unknown> = Promise.resolve();

  /** Local storage as the disk has it. */
  let saved = { ...localStorage };
  const edit = async (title: string) => {
    const taken = await device.edit(random, title, day);
    if (taken) written.push(taken);
  };

  const work: [weight: number, work: (title: string) => Promise<unknown>][] = [
    [8, edit],
    [3, (title) => officeEdit(random, title, day)],
    [
      2,
      async (title) => {
        // It sends whole records too, and would not know what arrives meanwhile.
        await running;
        await editOfAnotherDevice(random, title, day);
      },
    ],
    [3, () => device.syncAgain()],
    [
      3,
      async () => {
        running = device.syncAgain();
        await rest(random.between(0, 60));
      },
    ],
    [
      3,
      () => {
        const cut = random.pick(['before', 'after']);
        const page = random.pick(['transaction', 'sync', 'sync']);
        return world.control({ fail: { page, cut, nth: Math.ceil(random.between(0, 3)), times: 2 } });
      },
    ],
    [
      2,
      async (title) => {
        await world.control({ mend: true });
        for (let ends = random.pick([1, 1, 3]); ends > 0; ends--) {
          device = await Device.start(database, clockError(), saved);
          running = device.sync();
          if (random() < 0.5) await running;
          if (ends > 1) await edit(`${title}.${ends}`);
        }
      },
    ],
  ];
  const total = work.reduce((sum, [weight]) => sum + weight, 0);
  for (let step = 0; step < STEPS; step++) {
    if (random() < 0.1) saved = { ...localStorage };
    let choice = random() * total;
    for (const [weight, run] of work) {
      choice -= weight;
      if (choice >= 0) continue;
      await run(`${seed}.${step}`);
      break;
    }
  }

  await world.control({ mend: true });
  await running;
  await expect.poll(() => device.syncAgain()).toBe(true);
  await device.syncAgain();
  const there = valuesOf(await rowsThere());
  expect(await device.rows()).toEqual(there);
  for (const [id, { TITLE, BODY }] of Object.entries(there)) {
    if (day.deleted.has(id)) continue;
    const last = { id, TITLE: day.titles.get(id) ?? TITLE, BODY: day.bodies.get(id) ?? BODY };
    expect({ id, TITLE, BODY }).toEqual(last);
  }
  const versions = await world.ask('sync.aspx', { datasource: NOTES, maxRecords: -1 });
  const titles = versions.Response.Results.Data.Row.map((row: any) => row.TITLE);
  expect(titles).toEqual(expect.arrayContaining(written));
}

test.each(Array.from({ length: days }, (_, index) => firstSeed + index))(
  'after day %i both sides are equal, and no edit is missing',
  spendDay,
);
