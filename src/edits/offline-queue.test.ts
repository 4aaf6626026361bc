/*
 * Checks how closed groups of operations reach the data service, wait in local storage when it
 * gives no usable answer, and go out later in their order. `Table` writes words such as "Insert
 * p1" into the one `client` behind the connection MX, which answers each commit with the next of
 * its `outcomes` and lists what was written in `committed`. A second manager on the same storage
 * plays the page after a restart. The client answers in microtasks, so a test sets the outcomes
 * before it closes a group, and waits for `settled` or for the answer of `dequeue` before it looks
 * at the result.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Connection } from '../foundation/connection/remote-connection.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { RecordMemento } from '../foundation/undo/mementos.ts';
import { UndoManager } from '../foundation/undo/operation-manager.ts';
import { OfflineQueue } from './offline-queue.ts';
import { Persistence } from './persistence.ts';

/** A manager as each page has one. */
function managerOn(storage: Storage): UndoManager {
  const manager = new UndoManager();
  manager.sendThrough(new Persistence(new OfflineQueue(storage), () => manager.undo()));
  return manager;
}

/** Records that write their changes into the connection's transaction, as resources do. */
class Table {
  rows = new Set<string>();

  getClassName() {
    return 'record';
  }

  insert(manager: UndoManager, row: string) {
    manager._saveStateInOp('insert', new RecordMemento(row, 'MX', 'Insert'), this);
    this.rows.add(row);
  }

  /**
   * Undoes one change to the rows and gives the memento of the inverse: for "Insert p1" it takes
   * p1 out and returns "Delete p1".
   */
  restoreState({ record, action }: RecordMemento) {
    if (action === 'Insert') this.rows.delete(record);
    else this.rows.add(record);
    return new RecordMemento(record, 'MX', action === 'Insert' ? 'Delete' : 'Insert');
  }

  persistStateChange({ record, action }: RecordMemento) {
    client.actions.push(`${action} ${record}`);
  }
}

type Outcome = 'written' | 'offline' | 'timeout' | 'refused' | 'empty page' | 'no answer';

/** A transaction client whose document is a list of words, and whose service answers as told. */
const client = {
  actions: [] as string[],
  isOpen: false,
  resource: '',
  version: 'v1' as string | null,
  outcomes: [] as Outcome[],
  committed: [] as string[],
  hasActiveTransaction: () => client.isOpen,
  beginTransaction: () => Object.assign(client, { isOpen: true, actions: [] }),
  clearTransaction: () => Object.assign(client, { isOpen: false, actions: [] }),
  getTransactionXml: () => client.actions.join('+'),
  // The reverse of `getTransactionXml`: "Insert p1+Insert p2" becomes two actions again, in a
  // transaction that counts as open.
  setTransactionXml: (text: string) =>
    Object.assign(client, { isOpen: text !== '', actions: text.split('+') }),
  getTemporaryResourceName: () => client.resource,
  setTemporaryResourceName: (name: string) => Object.assign(client, { resource: name }),
  hasActiveVersion: () => client.version !== null,
  createVersion: (_name: unknown, _text: unknown, ok: () => void, fail: (error: unknown) => void) =>
    queueMicrotask(() => {
      // Only looks at the next outcome and leaves it in the list, so an "offline" here still
      // awaits the next commit.
      if (client.outcomes[0] === 'offline') fail(new Error('offline'));
      else {
        client.version = 'v2';
        ok();
      }
    }),
  commitTransaction: (ok: (...counts: unknown[]) => void, fail: (error: unknown, written: 0) => void) => {
    // The text has to be taken first, as clearing empties the actions. Both happen before the
    // answer comes, so another transaction can begin while this one is under way.
    const text = client.actions.join('+');
    client.clearTransaction();
    queueMicrotask(() => {
      // Taken when the answer is due. With no outcomes left, a commit is written.
      const outcome = client.outcomes.shift() ?? 'written';
      if (outcome === 'written') {
        client.committed.push(text);
        ok({}, text.split('+').length, text.split('+').length);
      } else if (outcome === 'no answer') return;
      else if (outcome === 'empty page') ok('', 0, 0);
      else if (outcome === 'refused') fail({ Response: { Error: { message: 'no such table' } } }, 0);
      else fail(new Error(outcome === 'offline' ? 'offline' : 'Timeout'), 0);
    });
  },
};

const openAlerts = () =>
  [...document.querySelectorAll('[role=alertdialog]')].map((alert) => alert.textContent);

beforeEach(() => {
  localStorage.clear();
  Object.assign(client, { isOpen: false, actions: [], outcomes: [], committed: [], version: 'v1' });
  // Passes for a `Connection` in checks of its type, without its constructor having run.
  const connection = Object.create(Connection.prototype);
  connection.getTransactionClient = () => client;
  Connections.MX = connection;
  for (const alert of document.querySelectorAll('[role=alertdialog]')) alert.remove();
});

afterEach(() => {
  delete Connections.MX;
});

/**
 * A timer fires only after the microtasks that are already queued and those that follow from them,
 * so the client's answers have been heard by then.
 */
const settled = () => new Promise((done) => setTimeout(done));

/** Closes a group with these inserts and tells what its callbacks heard. */
async function save(manager: UndoManager, table: Table, ...rows: string[]) {
  // Holds a text such as "2 of 2" for a success and the message of the error for a failure. It
  // stays empty when neither callback is called.
  const heard: unknown[] = [];
  manager.beginOperationGroup('save');
  for (const row of rows) table.insert(manager, row);
  manager.endOperationGroup(
    (_answer, attempted, written) => heard.push(`${written} of ${attempted}`),
    (error) => heard.push(error.message),
  );
  await settled();
  return heard;
}

test('a closed group is one commit, and its undo sends the inverse', async () => {
  const manager = managerOn(localStorage);
  const table = new Table();
  expect(await save(manager, table, 'p1', 'p2')).toEqual(['2 of 2']);
  manager.undo();
  await settled();
  // The undo goes backwards through the group, so p2, inserted last, is deleted first.
  expect(client.committed).toEqual(['Insert p1+Insert p2', 'Delete p2+Delete p1']);
  expect(table.rows.size).toBe(0);
});

test.each<Outcome>(['offline', 'timeout', 'empty page', 'no answer'])(
  'what ends with "%s" survives a restart, and goes out in order, once',
  async (outcome) => {
    const table = new Table();
    const first = managerOn(localStorage);
    client.outcomes = [outcome];
    const heard = [...(await save(first, table, 'p1')), ...(await save(first, table, 'p2'))];
    // A timeout and an empty page are told as "offline" too. With no answer to p1, nothing is
    // heard of p2 either, which waits behind it.
    expect(heard).toEqual(outcome === 'no answer' ? [] : ['offline', 'offline']);
    // The only outcome was used up by p1, so the client would have written p2. That it has not
    // shows that p2 lined up behind p1 instead of overtaking it.
    expect(client.committed).toEqual([]);

    const restarted = managerOn(localStorage);
    expect(restarted.hasPendingTransactions()).toBe(true);
    const answers: boolean[] = [];
    restarted.dequeue((isEmpty) => answers.push(isEmpty));
    // The second call comes while the first is still sending. Both are answered, yet each item may
    // be committed only once.
    restarted.dequeue((isEmpty) => answers.push(isEmpty));
    await settled();
    expect(answers).toEqual([true, true]);
    expect(client.committed).toEqual(['Insert p1', 'Insert p2']);
    expect(restarted.hasPendingTransactions()).toBe(false);
    expect(await save(restarted, table, 'p3')).toEqual(['1 of 1']);
  },
);

test('edits closed in quick succession go out one after the other, and wait together when the first fails', async () => {
  const manager = managerOn(localStorage);
  const table = new Table();
  client.outcomes = ['timeout'];
  // `save` runs up to its first wait without a pause, so both groups are closed before p1 has its
  // answer. The timeout is for p1 alone; p2 hears "offline" without having been sent.
  const heard = await Promise.all([save(manager, table, 'p1'), save(manager, table, 'p2')]);
  expect(heard).toEqual([['offline'], ['offline']]);
  expect(await new Promise((answer) => manager.dequeue(answer))).toBe(true);
  expect(client.committed).toEqual(['Insert p1', 'Insert p2']);
});

test('whoever hears at once that an edit waits may begin the next group', async () => {
  const manager = managerOn(localStorage);
  const table = new Table();
  client.outcomes = ['offline'];
  await save(manager, table, 'p1');
  manager.beginOperationGroup('second');
  table.insert(manager, 'p2');
  const next: Promise<unknown>[] = [];
  manager.endOperationGroup(undefined, () => next.push(save(manager, table, 'p3')));
  // The callback has run before `endOperationGroup` returned, because p1 was already waiting. The
  // manager must therefore be done with the second group before it calls back, or p3 could not
  // begin a group of its own.
  expect(next).toHaveLength(1);
  await new Promise((answer) => manager.dequeue(answer));
  expect(client.committed).toEqual(['Insert p1', 'Insert p2', 'Insert p3']);
});

test.each<[Outcome, boolean, string[]]>([
  ['offline', false, []],
  ['timeout', false, []],
  ['refused', true, ['Insert p2']],
])(
  'an item whose sending ends with "%s" is dropped only when the service said no',
  async (outcome, isEmpty, sent) => {
    const manager = managerOn(localStorage);
    const table = new Table();
    client.outcomes = ['offline'];
    await save(manager, table, 'p1');
    await save(manager, table, 'p2');
    client.outcomes = [outcome];
    // The outcome meets p1. After "offline" or "timeout" the sending stops, with p2 untried; after
    // "refused" p1 is given up and p2 is written, which leaves the queue empty.
    expect(await new Promise((answer) => manager.dequeue(answer))).toBe(isEmpty);
    expect(client.committed).toEqual(sent);
    // With no outcomes left everything is written, so this shows what was still waiting: both
    // items, or nothing more after the refusal.
    await new Promise((answer) => manager.dequeue(answer));
    expect(client.committed).toEqual(isEmpty ? ['Insert p2'] : ['Insert p1', 'Insert p2']);
  },
);

test('edits made while the version for waiting items is being created do not join them', async () => {
  const manager = managerOn(localStorage);
  const table = new Table();
  client.outcomes = ['offline'];
  await save(manager, table, 'p1');
  client.version = null;
  // Not awaited, so that p2 is saved while the version is still being created.
  manager.dequeue();
  const heard = await save(manager, table, 'p2');
  // Here "offline" means that p2 was put in the queue, not that its sending failed. Had it joined
  // the waiting item, there would be one commit, "Insert p1+Insert p2".
  expect(heard).toEqual(['offline']);
  expect(client.committed).toEqual(['Insert p1', 'Insert p2']);
});

test('an item that cannot be read does not hold up those behind it', async () => {
  const table = new Table();
  client.outcomes = ['offline'];
  const first = managerOn(localStorage);
  await save(first, table, 'p1');
  await save(first, table, 'p2');
  // Overwrites the stored item of p1 with JSON that breaks off. The queue is still reported as
  // empty at the end, with p2 written.
  localStorage.setItem('tqItem0', '{"xml":');
  expect(await new Promise((answer) => managerOn(localStorage).dequeue(answer))).toBe(true);
  expect(client.committed).toEqual(['Insert p2']);
});

test('a change that cannot be written is reported, and the others of its group are sent', async () => {
  const manager = managerOn(localStorage);
  const table = new Table();
  // Called below without its table, which works because the method uses only `client` and not
  // `this`.
  const write = table.persistStateChange;
  table.persistStateChange = (memento) => {
    if (memento.record === 'bad') throw new Error('no such field');
    write(memento);
  };
  expect(await save(manager, table, 'bad')).toEqual(['no such field']);
  // The group hears of the failure instead of "1 of 2", although p1 is written.
  expect(await save(manager, table, 'p1', 'bad')).toEqual(['no such field']);
  expect(client.committed).toEqual(['Insert p1']);
});

test('with a full storage the user is warned, and the edits still go out in order', async () => {
  const table = new Table();
  let isFull = true;
  const storage = new Proxy(localStorage, {
    get: (target, name) => {
      // The methods of a storage refuse to run on a proxy, so they are bound to the real one.
      if (name !== 'setItem') return Reflect.get(target, name).bind(target);
      return (key: string, text: string) => {
        if (isFull) throw new DOMException('full', 'QuotaExceededError');
        target.setItem(key, text);
      };
    },
  });
  const manager = managerOn(storage);
  // While the service answers, a full storage goes unnoticed: no warning is heard or shown.
  expect(await save(manager, table, 'p1')).toEqual(['1 of 1']);
  expect(openAlerts()).toEqual([]);
  client.outcomes = ['offline'];
  const warning = expect.stringContaining('storage of this device is full');
  expect(await save(manager, table, 'p2')).toEqual([warning]);
  expect(openAlerts()).toEqual([warning]);
  isFull = false;
  // There is room again, but p3 may not overtake p2, so it waits as well.
  expect(await save(manager, table, 'p3')).toEqual(['offline']);
  // This manager knows only what lies in the storage. That it sends p2 shows that the edit was
  // stored after all once there was room.
  await new Promise((answer) => managerOn(localStorage).dequeue(answer));
  expect(client.committed).toEqual(['Insert p1', 'Insert p2', 'Insert p3']);
});
