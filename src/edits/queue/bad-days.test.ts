import { afterEach, expect, test, vi } from 'vitest';
import { EditApp, WindowLock } from '../../../testing/edit-app.ts';
import { EditService, type Trouble } from '../../../testing/edit-service.ts';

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

/** How many days a run spends; more of them find rarer faults. */
const DAYS = Number(import.meta.env.VITE_DAYS) || 100;

test('many days on a bad line: every edit is on the service once, or set aside with a word', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  for (let seed = 1; seed <= DAYS; seed++) {
    await spendDay(seed).catch((failure) => {
      throw new Error(`Day ${seed}: ${failure.message}`, { cause: failure });
    });
  }
}, 600_000);
