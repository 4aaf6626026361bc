import { afterEach, expect, test, vi } from 'vitest';
import { EditApp } from '../../../testing/edit-app.ts';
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

const TROUBLES: Trouble[] = [
  'cut before',
  'cut after',
  'late',
  'doubled',
  'refused',
  'rows refused',
  {},
  { Response: {} },
];

const photoOf = (number: number) => `data:image/jpeg;base64,${btoa(`photo ${number}`)}`;

/**
 * One user's day: photo notes are added, corrected and thrown away while the line fails in every way and the app is closed
 * at any moment. Afterwards what the service holds is compared with what the user entered.
 */
async function spendDay(seed: number): Promise<void> {
  const random = randomFrom(seed);
  localStorage.clear();
  const service = new EditService();
  service.trouble = () => (random() < 0.4 ? TROUBLES[Math.floor(random() * TROUBLES.length)] : undefined);
  let app = await EditApp.open(service);
  const texts = new Map<number, string>();
  const rest = () => new Promise((done) => setTimeout(done, random() * 12));
  const rowOf = (number: number, text: string) => {
    texts.set(number, text);
    return { _RECSEQ: String(number), TEXT: text, PHOTO: `image://${photoOf(number)}` };
  };

  let count = 0;
  for (let step = 1; step <= 6; step++) {
    const known = [...texts.keys()][Math.floor(random() * texts.size * 2)];
    if (known === undefined) app.save('insert', rowOf(++count, `note ${count}`));
    else if (random() < 0.7) app.save('update', rowOf(known, `note ${known}, changed in step ${step}`));
    else {
      app.save('remove', { _RECSEQ: String(known) });
      texts.delete(known);
    }
    if (random() < 0.5) await rest();
    if (random() < 0.4) app = await app.restart();
    if (random() < 0.3) app.send();
  }

  service.trouble = () => undefined;
  app = await app.restart();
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
  app.close();
}

test('a hundred days on a bad line: every edit is on the service once, or set aside with a word', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  for (let seed = 1; seed <= 100; seed++) {
    await spendDay(seed).catch((failure) => {
      throw new Error(`Day ${seed}: ${failure.message}`, { cause: failure });
    });
  }
}, 120_000);
