import { afterEach, expect, test, vi } from 'vitest';
import { EditApp, WindowLock } from '../../../testing/edit-app.ts';
import { EditService, type Trouble } from '../../../testing/edit-service.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { NamedStack } from '../../foundation/undo/operations.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { readBack, writeDown } from '../../state/drafts/written-values.ts';

afterEach(() => vi.unstubAllGlobals());

/** Numbers from 0 to 1, the same for the same seed. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}

const GATEWAY = new Response('busy', { status: 503 });

const TROUBLES: Trouble[] = [
  'cut before',
  'cut after',
  'late',
  'doubled',
  'refused',
  'rows refused',
  GATEWAY,
  {},
  { Response: {} },
];

const photoOf = (number: number) => `data:image/jpeg;base64,${btoa(`photo ${number}`)}`;

/** Single requests fail, and at times all of them: the gateway is out of order, or the database is read-only. */
function troubleFrom(random: () => number): EditService['trouble'] {
  let period: { trouble: Trouble; left: number } = { trouble: GATEWAY, left: 0 };
  return (page) => {
    if (random() < 0.05) {
      const trouble = random() < 0.5 ? GATEWAY : 'rows refused';
      period = { trouble, left: Math.ceil(random() * 20) };
    }
    if (period.left-- > 0 && (period.trouble === GATEWAY || page === 'transaction')) return period.trouble;
    return random() < 0.35 ? TROUBLES[Math.floor(random() * TROUBLES.length)] : undefined;
  };
}

/**
 * One user's day: photo notes are added, corrected and thrown away in one window or two, while the line fails in every way
 * and windows are closed at any moment. At times the phone ends the app, up to three times in a row, and local storage falls back to
 * what it was. Afterwards what the service holds is compared with what the user entered.
 */
async function spendDay(seed: number): Promise<void> {
  const random = randomFrom(seed);
  localStorage.clear();
  const service = new EditService();
  service.trouble = troubleFrom(random);
  const lock = new WindowLock();
  // New records of another day are other ones.
  const session = `day${seed}`;
  const open = (patience = 50) => EditApp.open(service, { lock, session, patience });
  const windows = [await open()];
  const texts = new Map<number, string>();
  /** The windows in which notes are still open. */
  const cards = new Map<number, EditApp>();
  const rest = (milliseconds = 12) => new Promise((done) => setTimeout(done, random() * milliseconds));
  const untrue: string[] = [];
  const listen = (app: EditApp, id: number, text: string, heard: Promise<string>) =>
    heard.then((words) => {
      if (!windows.includes(app)) return;
      const isWritten = service.texts.has(`${session}_${id} ${text}`);
      if (words === 'not yet safe' || (words === '1 of 1 written' && !isWritten))
        untrue.push(`${text}: ${words}`);
    });

  let saved = { ...localStorage };
  const endApp = async () => {
    await Promise.all(windows.map(({ queue }) => queue.whenKept()));
    for (const app of windows.splice(0)) app.close();
    localStorage.clear();
    for (const [key, text] of Object.entries(saved)) localStorage.setItem(key, text);
    cards.clear();
    windows.push(await open());
  };

  const enter = (app: EditApp, step: string, known?: number) => {
    const number = known ?? app.nextNumber();
    const text = `note ${number}, step ${step}`;
    texts.set(number, text);
    const values = { TEXT: text, PHOTO: `image://${photoOf(number)}` };
    const isNew = known === undefined || cards.get(number) === app;
    if (known === undefined) cards.set(number, app);
    const row = { _RECSEQ: String(number), ...values };
    listen(app, number, text, isNew ? app.saveCard(number, values) : app.save('update', row));
  };

  for (let step = 1; step <= 7; step++) {
    const app = windows[Math.floor(random() * windows.length)];
    const known = [...texts.keys()][Math.floor(random() * texts.size * 2)];
    if (known === undefined || random() < 0.7) enter(app, String(step), known);
    else {
      app.save('remove', { _RECSEQ: String(known) });
      texts.delete(known);
    }
    if (random() < 0.5) await rest();
    if (random() < 0.3) app.send();
    if (random() < 0.2 && windows.length < 2) windows.push(await open());
    else if (random() < 0.3) {
      const [closed] = windows.splice(Math.floor(random() * windows.length), 1);
      closed.close();
      saved = { ...localStorage };
      if (windows.length === 0) windows.push(await open());
    }
    if (random() < 0.3) saved = { ...localStorage };
    for (let ends = random() < 0.15 ? Math.ceil(random() * 3) : 0; ends > 0; ends--) {
      await endApp();
      if (ends > 1) enter(windows[0], `${step}, before end ${ends}`);
      if (random() < 0.5) await rest();
    }
    // Nobody changes windows faster.
    if (windows.length > 1) await rest(5);
  }

  service.trouble = () => undefined;
  for (const app of windows.splice(0)) app.close();
  // A busy machine is no silent service.
  const app = await open(5000);
  expect(await app.send()).toMatchObject({ isEmpty: true });
  // What was not accepted is there, with a reason; the user sends it again.
  const setAside = app.queue.setAside();
  for (const { id, words } of setAside) {
    expect(words).not.toBe('');
    app.queue.retry(id);
  }
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });

  const found = [...service.records.values()].map(({ _RECSEQ, TEXT, PHOTO }) => [
    Number(_RECSEQ),
    TEXT,
    PHOTO,
  ]);
  const entered = [...texts].map(([number, text]) => [number, text, photoOf(number)]);
  expect(found.sort()).toEqual(entered.sort());
  const inserts = service.written.filter((entry) => entry.startsWith('Insert'));
  expect(new Set(inserts).size).toBe(inserts.length);
  expect(untrue).toEqual([]);
  app.close();
}

/** Fields of the notes that two people work on. */
const TYPES = { OWNER: 'string', PHONE: 'string', COUNT: 'int', DUE: 'date', PARTS: 'json' };
type Field = keyof typeof TYPES;
const FIELDS = Object.keys(TYPES) as Field[];

/** A value as the service keeps it. */
function textFor(field: Field, number: number): string {
  if (field === 'COUNT') return String(number);
  if (field === 'DUE') return `${(number % 12) + 1}/${(number % 28) + 1}/${2000 + number}`;
  return field === 'PARTS' ? JSON.stringify([{ KIND: 'door' }, { KIND: number }]) : `${field} ${number}`;
}

/** Enters a value into a card. Lists are changed in place. */
function enter(card: DataRecord, field: Field, text: string): void {
  const parts = card.val(field);
  if (field === 'PARTS' && text && parts) parts.splice(0, parts.length, ...JSON.parse(text));
  else card.val(field, field === 'PARTS' && text ? JSON.parse(text) : text);
}

/**
 * A day on which a colleague changes other fields of the same notes. Cards stay open for long and are saved more than once, the phone
 * ends the app, drafts are taken up again, and saved changes are undone and done again, while the line fails in every way.
 */
async function shareDay(seed: number): Promise<void> {
  const random = randomFrom(seed);
  const anyOf = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  localStorage.clear();
  const service = new EditService();
  service.trouble = troubleFrom(random);
  const session = `shared${seed}`;
  let app = await EditApp.open(service, { session, patience: 50 });
  let count = 0;

  const ids = [1, 2].map((number) => `${session}_${number}`);
  const expected = new Map<string, Record<string, string>>();
  /** The fields that the user changes; all others are the colleague's. */
  const own = new Map<string, Field[]>();
  for (const id of ids) {
    const values = Object.fromEntries(FIELDS.map((field) => [field, textFor(field, ++count)]));
    expected.set(id, values);
    own.set(
      id,
      FIELDS.filter(() => random() < 0.5),
    );
    service.changeAsColleague(id, { _SESSIONID: session, _RECSEQ: id.split('_')[1], ...values });
  }
  const cards = new Map<string, DataRecord>();
  /** What the latest saves of this page have replaced, and what undo has. */
  let steps: { id: string; before: object; after: object }[] = [];
  let undone: typeof steps = [];
  const forgetSteps = () => {
    steps = [];
    undone = [];
    OperationManager._undoStack = new NamedStack('UndoStack');
    OperationManager._redoStack = new NamedStack('RedoStack');
  };
  forgetSteps();

  for (let turn = 0; turn < 12; turn++) {
    const id = anyOf(ids);
    const values = expected.get(id)!;
    const fields = own.get(id)!;
    const colleagues = FIELDS.filter((field) => !fields.includes(field));
    if (random() < 0.5 && colleagues.length > 0) {
      const field = anyOf(colleagues);
      values[field] = textFor(field, ++count);
      service.changeAsColleague(id, { [field]: values[field] });
    }
    const chance = random();
    if (chance < 0.6 && fields.length > 0) {
      const card = cards.get(id) ?? app.read(id, TYPES);
      cards.set(id, card);
      const former = card.clone();
      const changed = [...new Set([anyOf(fields), anyOf(fields)])];
      const before = Object.fromEntries(changed.map((field) => [field, values[field]]));
      for (const field of changed) {
        values[field] = random() < 0.2 ? '' : textFor(field, ++count);
        enter(card, field, values[field]);
      }
      if (random() < 0.2) {
        // The phone ends the app before the card is saved, and the user goes on with the draft.
        const draft = JSON.parse(JSON.stringify(writeDown([card, former], { idOf: () => undefined })));
        await app.queue.whenKept();
        app = await app.restart({ session, patience: 50 });
        cards.clear();
        forgetSteps();
        const [resumed, itsFormer] = readBack(draft, () => undefined);
        app.saveChanges(resumed, itsFormer);
      } else {
        app.saveChanges(card, former);
        steps.push({ id, before, after: Object.fromEntries(changed.map((field) => [field, values[field]])) });
        undone = [];
      }
    } else if (chance < 0.8) {
      const isUndo = random() < 0.6;
      const step = (isUndo ? steps : undone).pop();
      if (step) {
        if (isUndo) OperationManager.undo(true);
        else OperationManager.redo();
        (isUndo ? undone : steps).push(step);
        Object.assign(expected.get(step.id)!, isUndo ? step.before : step.after);
        cards.delete(step.id);
      }
    } else cards.delete(id);
    if (random() < 0.5) await new Promise((done) => setTimeout(done, random() * 12));
  }

  service.trouble = () => undefined;
  await app.queue.whenKept();
  app = await app.restart({ session, patience: 5000 });
  await app.send();
  for (const edit of app.queue.setAside()) app.queue.retry(edit.id);
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  for (const [id, values] of expected) expect(service.records.get(id)).toMatchObject(values);
  app.close();
}

/** How many days a run spends, and which comes first; more of them find rarer faults. */
const DAYS = Number(import.meta.env.VITE_DAYS) || 100;
const FIRST_DAY = Number(import.meta.env.VITE_FIRST_DAY) || 1;

test.each([
  ['every edit is on the service once, or set aside with a word', spendDay],
  ['what a colleague changes in the same notes meanwhile stays', shareDay],
])(
  'many days on a bad line: %s',
  async (_what, spend) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    vi.spyOn(console, 'debug').mockImplementation(() => {});
    for (let seed = FIRST_DAY; seed < FIRST_DAY + DAYS; seed++) {
      await spend(seed).catch((failure) => {
        throw new Error(`Day ${seed}: ${failure.message}`, { cause: failure });
      });
    }
  },
  600_000,
);
