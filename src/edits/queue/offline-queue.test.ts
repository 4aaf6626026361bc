/*
 * Tries out the queue of edits from outside: each test saves edits through a simulated app,
 * disturbs the line, the service, the storage or the clock, and then looks at what the simulated
 * service has got. `service.trouble` is asked for each request and says how it fails, or undefined
 * when it goes through; `records` and `written` show what arrived and how often. Between the steps
 * the app is restarted in an orderly way, or killed so that local storage falls back to an earlier
 * state. `service` and `app` are shared with the helpers, so a test that opens a new one puts it
 * into the same variable.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import '../names.ts';
import { EditApp } from '../../../testing/edit-app.ts';
import { EditService, type Trouble } from '../../../testing/edit-service.ts';
import { noteMediaLocation } from '../media/noted-locations.ts';
import { BrowserTextStore } from '../text-store.ts';
import { EditCopies } from './edit-copies.ts';

let service: EditService;
let app: EditApp;

beforeEach(async () => {
  localStorage.clear();
  service = new EditService();
  app = await EditApp.open(service);
});

// Closes the app that the variable names last. A second window opened by a test is not known here,
// so the test closes it itself. Dialogs and toasts hang in the document that all tests share, and
// `notices` would find those of the test before.
afterEach(() => {
  app.close();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  for (const element of document.querySelectorAll('dialog, .toast')) element.remove();
});

/**
 * In the order in which the records came into the map, so a comparison with a list also shows
 * which note arrived first.
 */
const texts = () => [...service.records.values()].map(({ TEXT }) => TEXT);

/** Fails the requests to a page, as often as said. */
function fail(page: string, trouble: Trouble, times = Number.POSITIVE_INFINITY): void {
  let left = times;
  // The count goes down only for requests to the page in question, as `&&` doesn't look further
  // for others. With `times` 2 the checks are 2 > 0 and 1 > 0, and the third request passes. Each
  // call replaces the trouble set before, so two pages fail together only when a test writes its
  // own function.
  service.trouble = (asked) => (asked === page && left-- > 0 ? trouble : undefined);
}

const mend = () => {
  service.trouble = () => undefined;
};

const notices = () => [...document.querySelectorAll('.toast')].map((toast) => toast.textContent);

test('edits made out of reach survive a new start and go out in order, once each', async () => {
  service.trouble = () => 'cut before';
  expect(await Promise.all([app.addNote(1), app.addNote(2)])).toEqual(['offline', 'offline']);
  app = await app.restart();
  expect(app.queue.hasPendingTransactions()).toBe(true);
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(service.written).toEqual(['Insert s_1', 'Insert s_2']);
  expect(await app.addNote(3)).toBe('1 of 1 written');
});

/** Ends the app as a phone does: local storage has not yet written to the disk what has changed since. */
async function kill(saved: Record<string, string>): Promise<void> {
  // The database must have finished first: what a killed app may count on is only what stands
  // there. `saved` is a copy of local storage that the caller took earlier, and `{}` stands for a
  // device on which nothing of it reached the disk.
  await app.queue.whenKept();
  app.close();
  localStorage.clear();
  for (const [key, text] of Object.entries(saved)) localStorage.setItem(key, text);
}

test('what local storage has lost with the app goes out all the same, and once', async () => {
  await app.addNote(1);
  service.trouble = () => 'cut before';
  await Promise.all([app.addNote(2), app.addNote(3)]);
  // The edits are JSON, in which the quotes of the XML are escaped. That is why a backslash stands
  // before the quote that is searched for.
  const [former] = Object.entries(localStorage).filter(([, text]) => text.includes('_RECSEQ=\\"2'));
  // Of the two waiting edits local storage keeps one, and the other is only in the database. The
  // end counter says 9 and there is no start counter, so the names tqItem0 to tqItem8 are looked
  // up, and those without an item have to be passed over.
  await kill({ [former[0]]: former[1], tqEnd: '9' });
  // A copy that breaks off in the middle of its JSON. Reading the copies logs it and goes on, so
  // two edits wait afterwards, not three, and the start doesn't fail.
  await new BrowserTextStore(`copies of ${service.device}`).put('torn', '{"xml": "<Trans');
  mend();
  app = await EditApp.open(service);
  expect(app.queue.waitingEdits()).toHaveLength(2);
  await app.send();
  expect(service.written).toEqual(['Insert s_1', 'Insert s_2', 'Insert s_3']);
});

// After the refused write the id of the first note stays in `unwritten`. That lets `keep` write
// the same text again, which it would otherwise skip as nothing new. Local storage is emptied
// before the new start, so both notes can only come from the database.
test('an edit that found no room in the database is written there with the next one', async () => {
  service.trouble = () => 'cut before';
  const put = vi.spyOn(BrowserTextStore.prototype, 'put').mockRejectedValue(new Error('Full'));
  await app.addNote(1);
  await app.queue.whenKept();
  put.mockRestore();
  await app.addNote(2);
  await kill({});
  app = await EditApp.open(service);
  expect(app.queue.waitingEdits()).toHaveLength(2);
});

test('an edit that changes while the database writes it down is there all the same', async () => {
  const copies = new EditCopies(new BrowserTextStore('changing-copies'));
  const edit = { id: '1', connectionId: 'MX', xml: '<Request/>', temporaryResourceName: '' };
  copies.keep(edit);
  // Not awaited, so that the second `keep` comes while the first text is being written. When that
  // is done, `written` has the first text and `texts` the second, so `holds` is false. But
  // `writing` is another promise by then, and the loop waits once more instead of answering false.
  const isThere = copies.willHold(edit.id);
  copies.keep({ ...edit, tries: 1 });
  expect(await isThere).toBe(true);
});

test('with a photo that a full device has no room for nothing is called safe, until there is some', async () => {
  service.trouble = () => 'cut before';
  // The database refuses everything here, also the small note, so neither owner may hear that the
  // edit outlives the app.
  const put = vi.spyOn(BrowserTextStore.prototype, 'put').mockRejectedValue(new Error('Full'));
  const PHOTO = 'data:image/png;base64,AAAA';
  const saved = [app.save('insert', { _RECSEQ: '1', PHOTO }), app.addNote(2)];
  expect(await Promise.all(saved)).toEqual(['not yet safe', 'not yet safe']);
  put.mockRestore();
  // The line is still cut, so nothing is sent. But the run gives the queue an occasion to write
  // down what found no room before, and `notKept` gets empty.
  await app.send();
  await vi.waitFor(() => expect(app.queue.notKept()).toEqual([]));
  await kill({});
  mend();
  app = await EditApp.open(service);
  await app.send();
  expect([...service.records.values()]).toMatchObject([{ PHOTO }, { TEXT: 'note 2' }]);
});

const note = { _RECSEQ: '1', TEXT: 'mine' };
/**
 * Called after an edit has arrived, this makes a repetition visible: if "mine" went out a second
 * time, it would write over "theirs".
 */
const theirs = () => service.changeAsColleague('s_1', { TEXT: 'theirs' });

test('what was sent or thrown away just before the app was killed does not come back', async () => {
  await app.addNote(1);
  service.trouble = () => 'cut before';
  await app.save('update', note);
  const saved = { ...localStorage };
  mend();
  await app.send();
  theirs();
  // The same old state of local storage comes back twice. The mark in the database must therefore
  // outlast the first start that made use of it, or the second one would send the edit again.
  for (let start = 0; start < 2; start++) {
    await kill(saved);
    app = await EditApp.open(service);
    expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  }
  expect(texts()).toEqual(['theirs']);

  fail('transaction', 'rows refused', 3);
  await app.save('update', note);
  // Taken while the refused edit is still set aside. Killing the app brings this state back after
  // the user has thrown the edit away, and the mark has to win over it.
  const refused = { ...localStorage };
  app.queue.discard(app.queue.setAside()[0].id);
  await kill(refused);
  app = await EditApp.open(service);
  expect([app.queue.setAside(), app.queue.waitingEdits()]).toEqual([[], []]);

  const copies = new BrowserTextStore(`copies of ${service.device}`);
  expect(await copies.ids()).not.toEqual([]);
  // Two days on, where marks are kept for one. The difference of 172,800,000 milliseconds is not
  // below 86,400,000, so the next start removes them, and as no edit waits, the store of copies
  // ends up empty.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 2 * 86_400_000);
  app = await app.restart();
  vi.restoreAllMocks();
  await app.queue.whenKept();
  expect(await copies.ids()).toEqual([]);
});

test.each<[string, () => Promise<never>]>([
  ['no database', () => Promise.reject(new Error('No database'))],
  ['a database that never answers', () => new Promise(() => {})],
])('on a device with %s edits go out all the same, and no photo is thrown away', async (_what, answer) => {
  // Watched from before the restart, because cleaning begins by asking the picture store for its
  // ids. If that is never asked, no photo can have been thrown away. Without the copies nobody
  // knows whether an edit still needs one.
  const cleaning = vi.spyOn(BrowserTextStore.prototype, 'ids');
  // A rejection is logged and the next write gets its turn. A promise that never settles stops the
  // chain of writes in `EditCopies` for good, so sending must not wait for it without a limit.
  const copies = new EditCopies({ all: answer, put: answer, remove: answer });
  app = await app.restart({ copies, databasePatience: 300 });
  const notes = [1, 2, 3].map((number) => app.addNote(number));
  expect(await Promise.all(notes)).toContain('1 of 1 written');
  await vi.waitFor(() => expect(texts()).toEqual(['note 1', 'note 2', 'note 3']));
  expect(cleaning).not.toHaveBeenCalled();
});

test.each<[string, Trouble, string]>([
  ['had arrived', 'cut after', 'theirs'],
  ['had arrived twice', 'doubled', 'theirs'],
  ['had not arrived', 'cut before', 'mine'],
])('the app is killed before the answer to an edit that %s', async (_what, trouble, text) => {
  await app.addNote(1);
  await app.save('update', { _RECSEQ: '1', TEXT: 'earlier' });
  let isAnswered = true;
  // Once the transaction has been asked for, every other page is cut off. The app can't find out
  // what has become of its edit before it is killed, and the question is left to the next start.
  service.trouble = (page) => {
    if (page !== 'transaction') return isAnswered ? undefined : 'cut before';
    isAnswered = false;
    return trouble;
  };
  // Copied before the edit is saved, so after the kill local storage knows nothing of it. Both the
  // edit and the fact that it went out have to come from the database.
  const saved = { ...localStorage };
  app.save('update', note);
  await vi.waitFor(() => expect(isAnswered).toBe(false));
  await kill(saved);
  theirs();
  mend();
  app = await EditApp.open(service);
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(texts()).toEqual([text]);
});

test('a delete that has not arrived goes out again, though the line had doubled the edit before', async () => {
  await app.addNote(1);
  fail('transaction', 'cut before', 1);
  await app.save('remove', { _RECSEQ: '1' });
  // Two versions of the same record that differ only in their STAMP, as a doubled edit leaves
  // them. Both are Active, so neither shows that the delete arrived, and it must go out again.
  const Row = ['10:00', '10:01'].map((STAMP) => ({
    _QEL_ID: 's_1',
    _CREATEDBY: '1',
    _STATUS: 'Active',
    STAMP,
  }));
  fail('sync', { Response: { Results: { Data: { Row } } } });
  await app.send();
  expect(texts()).toEqual([]);
});

test('edits that an early version of the app has stored, without ids and times, all go out', async () => {
  service.trouble = () => 'cut before';
  await Promise.all([1, 2, 3].map((number) => app.addNote(number)));
  app.close();
  for (const [key, text] of Object.entries(localStorage)) {
    if (!key.startsWith('tqItem')) continue;
    const { connectionId, temporaryResourceName, xml } = JSON.parse(text);
    // Without `id` and `savedAt`, `readEdit` takes the name of the item as the id, for example
    // "tqItem1". All times count as 0 then, and because sorting is stable the edits stay in the
    // order of their numbers.
    localStorage.setItem(key, JSON.stringify({ connectionId, temporaryResourceName, xml }));
  }
  service = new EditService();
  app = await EditApp.open(service);
  // Lets one edit through and cuts the line as soon as it is written. The other two have to find
  // their way through a restart with ids that are only borrowed from their names.
  service.trouble = () => (service.written.length > 0 ? 'cut before' : undefined);
  await app.send();
  await app.queue.whenKept();
  mend();
  app = await app.restart();
  await app.send();
  expect(texts()).toEqual(['note 1', 'note 2', 'note 3']);
});

test('an edit that an earlier version of the app has set aside, with a copy under its time, is there once and waits for its user', async () => {
  fail('transaction', 'rows refused', 3);
  await app.addNote(1);
  await app.queue.whenKept();
  app.close();
  const copies = new BrowserTextStore(`copies of ${service.device}`);
  const [{ id, words: _words, ...waiting }] = app.queue.setAside();
  await copies.remove(id);
  // The copy stands under the time and has no `words`, while the edit set aside has another id.
  // Taken by its name alone, the copy would be a second edit that waits, and would go out without
  // its user having asked for it.
  await copies.put(String(waiting.savedAt), JSON.stringify(waiting));
  app = await EditApp.open(service);
  await app.send();
  expect([texts(), app.queue.setAside().length]).toEqual([[], 1]);
  app.queue.retry(id);
  await app.send();
  theirs();
  await app.queue.whenKept();
  app = await app.restart();
  await app.send();
  expect([texts(), app.queue.setAside()]).toEqual([['theirs'], []]);
});

/**
 * A version from somebody else says nothing about the user's own edit. The row that follows it in
 * the answer has the text of the edit, but no _QEL_ID and no _CREATEDBY, and it must not count as
 * proof of arrival either.
 */
const versionOfOthers = { _QEL_ID: 's_1', _CREATEDBY: 'a colleague', TEXT: 'theirs' };

test.each<[string, Record<string, string>[], Trouble | undefined]>([
  [
    'an edit before it has changed its record twice',
    [
      { ...note, TEXT: 'draft' },
      { ...note, TEXT: 'final' },
    ],
    undefined,
  ],
  [
    'the service tells of what others have changed',
    [],
    { Response: { Results: { Data: { Row: [versionOfOthers, note] } } } },
  ],
])('an edit that has not arrived goes out again, though %s', async (_what, earlier, answer) => {
  await app.addNote(1);
  if (earlier.length > 0) await app.save('update', ...earlier);
  fail('transaction', 'cut before', 1);
  await app.save('update', note);
  if (answer) fail('sync', answer);
  await app.send();
  expect(texts()).toEqual(['mine']);
});

test('a correction goes out after the note that it corrects, though the clock was put back and the app killed', async () => {
  service.trouble = () => 'cut before';
  await app.addNote(1);
  await kill({});
  // One hour back, after the time of the latest edit was lost with local storage. If the note was
  // saved at T, the correction gets T + 1 and not T - 3,600,000, because the times of the copies
  // are passed on to the journal. With the earlier time it would go out before the note that it
  // changes.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 3_600_000);
  app = await EditApp.open(service);
  await app.save('update', note);
  vi.restoreAllMocks();
  app = await app.restart();
  mend();
  await app.send();
  expect(texts()).toEqual(['mine']);
});

test('the page of a gateway is no answer to what has become of an edit; a service that never tells gets it', async () => {
  await app.addNote(1);
  fail('transaction', 'cut after', 1);
  await app.save('update', note);
  theirs();
  // Status 200 with a page of HTML, for every request. However often this comes, it doesn't tell
  // whether the edit arrived, and it must not use up the patience that a failing service gets
  // below.
  service.trouble = () => new Response('<html>Sign in to this network</html>');
  for (let run = 0; run < 5; run++) await app.send();
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(texts()).toEqual(['theirs']);

  fail('transaction', 'cut before', 1);
  await app.save('update', note);
  // Here the service itself fails at the question what has become of the edit. After a few runs
  // the edit is sent without an answer, since it would wait for ever otherwise.
  fail('sync', new Response('', { status: 500 }));
  for (let run = 0; run < 4; run++) await app.send();
  expect(texts()).toEqual(['mine']);
});

test('a new edit takes those along that waited, though its owner hears at once that it waits', async () => {
  service.trouble = () => 'cut before';
  await app.addNote(1);
  mend();
  // The line works again, but an earlier edit still waits and goes first. The owner of the new one
  // isn't kept waiting for that, hence "offline", while both arrive a little later.
  expect(await app.addNote(2)).toBe('offline');
  await vi.waitFor(() => expect(service.written).toEqual(['Insert s_1', 'Insert s_2']));
});

test.each<[string, Trouble]>([
  ['a service error', 'refused'],
  ['an empty object', {}],
  ['the page of a gateway', new Response('<html>busy</html>', { status: 502 })],
])('nothing is given up when the question for the version ends in %s', async (_what, answer) => {
  service.trouble = () => 'cut before';
  for (const number of [1, 2, 3]) await app.addNote(number);
  const isAsked = ['version', 'getversioninfo'];
  service.trouble = (page) => {
    if (page === 'transaction') return 'refused';
    // The body of a response can be read only once, and the table holds one object for all rounds,
    // so each request gets a clone.
    return isAsked.includes(page) ? (answer instanceof Response ? answer.clone() : answer) : undefined;
  };
  // Four rounds are more than the three refusals after which an edit is set aside elsewhere. As
  // long as the service can't tell its version, these refusals must not count against the edits.
  for (let round = 0; round < 4; round++) expect((await app.send()).isEmpty).toBe(false);
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(texts()).toEqual(['note 1', 'note 2', 'note 3']);
});

// None of these says that rows were written: an empty object, an error, and an answer that has
// only a version id. A mere answer without a failure of the line is not enough.
test.each<Trouble>([{}, { error: 'busy' }, { Response: { versionId: '1' } }])(
  'the answer %o does not count as written',
  async (answer) => {
    fail('transaction', answer, 2);
    expect(await app.addNote(1)).toBe('offline');
    expect(texts()).toEqual([]);
    expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
    expect(texts()).toEqual(['note 1']);
  },
);

test.each<[Trouble, string]>([
  ['refused', 'The transaction was deadlocked. Rerun it.'],
  ['rows refused', 'The record is locked'],
])(
  'what is %s in passing is written; what is refused three times is set aside with the reason',
  async (trouble, words) => {
    // Two refusals and then success, all within one call: the owner hears only of the success.
    // With three refusals, as below, the edit is given up for now.
    fail('transaction', trouble, 2);
    expect(await app.addNote(1)).toBe('1 of 1 written');
    fail('transaction', trouble, 3);
    expect(await app.addNote(2)).toBe(words);
    await vi.waitFor(() => expect(notices().join()).toContain(words));
    expect(await app.addNote(3)).toBe('1 of 1 written');

    app = await app.restart();
    // Empty, though one edit was not accepted: what is set aside no longer waits. A restart
    // doesn't send it by itself either, only `retry` does, which is why note 2 ends up behind note
    // 3.
    expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 1 });
    const [{ id }] = app.queue.setAside();
    app.queue.retry(id);
    expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
    expect(texts()).toEqual(['note 1', 'note 3', 'note 2']);
  },
);

test('of several rows only the one of a deleted record is set aside; it can be thrown away, or bring the record back', async () => {
  await app.addNote(1);
  const rows = [
    { _RECSEQ: '1', TEXT: 'changed' },
    { _RECSEQ: '7', TEXT: 'nowhere' },
  ];
  expect(await app.save('update', ...rows)).toBe('1 of 2 written');
  expect(texts()).toEqual(['changed']);
  const [{ id, xml, words }] = app.queue.setAside();
  // The edit was divided: only the row of record 7 is set aside, and the row that was written is
  // no longer in its text. A retry would otherwise change record 1 a second time.
  expect([xml.includes('nowhere'), xml.includes('changed'), words]).toEqual([
    true,
    false,
    expect.stringContaining('brings it back'),
  ]);
  app.queue.retry(id);
  expect(app.queue.waitingEdits()[0].xml).toContain('_STATUS="Active"');
  await app.send();
  // Where the service doesn't bring it back, it says why.
  expect(app.queue.setAside()).toMatchObject([{ id, words: 'The record does not exist' }]);
  app.queue.discard(id);
  app = await app.restart();
  expect(app.queue.setAside()).toEqual([]);
});

test('changes of several deleted records do not hold up the others', async () => {
  await app.addNote(4);
  service.trouble = () => 'cut before';
  app = await app.restart();
  // Only record 4 exists, and its change stands behind three that are bound to be refused. It has
  // to get its turn in the same run.
  for (let number = 1; number <= 4; number++)
    await app.save('update', { _RECSEQ: String(number), TEXT: 'changed' });
  await app.send();
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 3 });
  expect(texts()).toEqual(['changed']);
});

test('of several rows whose answer was lost, only those go out again that have not arrived', async () => {
  for (const number of [1, 2]) await app.addNote(number);
  await app.save('remove', { _RECSEQ: '2' });
  fail('transaction', 'cut after', 1);
  // The first row is written and the second refused, as its record is deleted, but the answer with
  // both results is lost. The app has to find out for each row by itself; sending the whole edit
  // again would write over the colleague's change.
  await app.save('update', note, { _RECSEQ: '2', TEXT: 'refused' });
  theirs();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 1 });
  expect([texts(), app.queue.setAside()[0].xml.includes('mine')]).toEqual([['theirs'], false]);
});

test('a refused note that is corrected goes out as the new note that it still is', async () => {
  fail('transaction', 'rows refused', 3);
  await app.addNote(1, 'too long');
  // The service has never had the note, so an update alone would find no record. The correction
  // goes into the refused insert, and `written` shows a single insert.
  expect(await app.save('update', { _RECSEQ: '1', TEXT: 'short' })).toBe('1 of 1 written');
  expect(service.written).toEqual(['Insert s_1']);
  fail('transaction', 'rows refused', 3);
  await app.addNote(2);
  expect(await app.save('remove', { _RECSEQ: '2' })).toBe('1 of 1 written');
  expect([texts(), app.queue.setAside()]).toEqual([['short'], []]);
});

test('a refused note outlives the app when there was no room for its correction', async () => {
  const store = new BrowserTextStore(`copies of ${service.device}`);
  const write = store.put;
  const put = vi.spyOn(BrowserTextStore.prototype, 'put');
  fail('transaction', 'rows refused', 3);
  await app.addNote(1, 'too long');
  const saved = { ...localStorage };
  // Edits are longer than 100 characters and marks are shorter, so there is room for a mark but
  // not for the corrected text. A mark for the refused note would then leave neither of the two
  // after the kill. While something is unwritten, `forget` therefore removes the copy instead of
  // marking it, and the old state of local storage still counts.
  put.mockImplementation((id, text) =>
    text.length > 100 ? Promise.reject(new Error('Full')) : write.call(store, id, text),
  );
  fail('transaction', 'cut before');
  await app.save('update', note);
  await kill(saved);
  put.mockRestore();
  app = await EditApp.open(service);
  expect(app.queue.setAside()).toHaveLength(1);
});

test('an edit that is too large does not hold up those behind it', async () => {
  service.trouble = () => 'cut before';
  for (const number of [1, 2]) await app.addNote(number);
  await app.send();
  // One answer 413 is enough: the same text would be too large the next time as well, so no three
  // tries are needed.
  fail('transaction', new Response('', { status: 413 }), 1);
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 1 });
  expect(texts()).toEqual(['note 2']);
  expect(notices().join()).toContain('413');
});

test('an edit on which the service breaks lets the others pass, and goes on trying', async () => {
  service.trouble = () => 'cut before';
  for (const number of [1, 2, 3]) await app.addNote(number);
  await app.send();
  // The failure belongs to the text of one edit and not to the service. That one steps aside for
  // the others and is counted as not accepted, but it goes out later without `retry`, and so
  // arrives last.
  service.trouble = (page, params) =>
    page === 'transaction' && params.xml.includes('note 1') ? new Response('', { status: 500 }) : undefined;
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 1 });
  expect(texts()).toEqual(['note 2', 'note 3']);
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(texts()).toEqual(['note 2', 'note 3', 'note 1']);
});

test('a gateway that is out of order sets nothing aside', async () => {
  service.trouble = () => 'cut before';
  for (let number = 1; number <= 4; number++) await app.addNote(number);
  await app.send();
  service.trouble = () => new Response('busy', { status: 503 });
  // Every request fails alike, so no single edit is to blame: all four keep their place and none
  // is counted as not accepted.
  for (let run = 0; run < 4; run++) expect(await app.send()).toEqual({ isEmpty: false, notAccepted: 0 });
  expect(app.queue.getTrouble()).toMatch(/^503/);
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(texts()).toEqual([1, 2, 3, 4].map((number) => `note ${number}`));
});

test('what a read-only database refuses goes out by itself when that has passed', async () => {
  service.trouble = () => 'cut before';
  for (let number = 1; number <= 7; number++) await app.addNote(number);
  await app.send();
  fail('transaction', 'rows refused');
  // Of seven edits three are tried and refused, then the run stops and the other four stay
  // untouched. So many refusals in a row may be due to the state of the service, so the three go
  // out again by themselves.
  expect(await app.send()).toEqual({ isEmpty: false, notAccepted: 3 });
  expect(app.queue.getTrouble()).toBe('The record is locked');
  await app.send();
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(service.written).toHaveLength(7);
});

test('what is refused on its own account is set aside as soon as the service takes another edit', async () => {
  service.trouble = () => 'cut before';
  // `mend` only takes away the trouble with requests, and this refusal of single rows stays. Until
  // note 9 is accepted, the case looks the same as a database that refuses everything. After that
  // the refusals are those of the four edits, and they wait for their user.
  service.refuses = (row) => Number(row.getAttribute('_RECSEQ')) <= 4;
  for (let number = 1; number <= 4; number++) await app.addNote(number);
  await app.send();
  mend();
  expect(await app.send()).toEqual({ isEmpty: false, notAccepted: 3 });
  await app.addNote(9);
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 4 });
  expect(app.queue.hasUnsent()).toBe(false);
  expect(texts()).toEqual(['note 9']);
});

test('a version that is over is replaced by a new one', async () => {
  await app.addNote(1);
  service.endVersion();
  expect(await app.addNote(2)).toBe('1 of 1 written');
});

test('a lost answer to an insert or a delete makes nothing twice and sets nothing aside', async () => {
  fail('transaction', 'cut after', 1);
  expect(await app.addNote(1)).toBe('offline');
  await app.send();
  fail('transaction', 'cut after', 1);
  await app.save('remove', { _RECSEQ: '1' });
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(service.written).toEqual(['Insert s_1', 'Delete s_1']);
});

test('the next user does not send the edits of the last one', async () => {
  service.trouble = () => 'cut before';
  await app.addNote(1);
  mend();
  // The edit of the former user stays on the device but is neither counted nor sent. It goes out
  // when that user is back, therefore after note 2.
  app = await app.restart({ user: 'noor' });
  expect(app.queue.hasPendingTransactions()).toBe(false);
  expect(await app.addNote(2)).toBe('1 of 1 written');
  expect((await app.send()).isEmpty).toBe(true);
  expect(texts()).toEqual(['note 2']);
  app = await app.restart();
  await app.send();
  expect(texts()).toEqual(['note 2', 'note 1']);
});

test('photos are kept outside the text storage and travel with their note; without its photo a note stays', async () => {
  const photo = `data:image/jpeg;base64,${'A'.repeat(3_000_000)}`;
  service.trouble = () => 'cut before';
  const note = (number: string) => app.save('insert', { _RECSEQ: number, PHOTO: `image://${photo}` });
  expect([await note('1'), await note('2')]).toEqual(['offline', 'offline']);
  const pictures = new BrowserTextStore();
  // Which of the two notes loses its photo doesn't matter: one has to arrive with its photo, and
  // the other has to be set aside rather than sent without it.
  const [lost, kept] = await pictures.ids();
  await pictures.remove(lost);
  app = await app.restart();
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 1 });
  expect([...service.records.values()].map(({ PHOTO }) => PHOTO === photo)).toEqual([true]);
  expect(app.queue.setAside()[0].words).toContain('no longer on this device');
  // The photo of the note that arrived is no longer needed. It is removed without anybody waiting
  // for that, so the test has to look more than once.
  await vi.waitFor(async () => expect(await pictures.ids()).not.toContain(kept));
});

test('photos in sections travel too; where the service refuses them, the rest arrives and they stay on the device', async () => {
  // The section is JSON within an attribute of XML. Quotes and an ampersand in a name show whether
  // both kinds of escaping survive when a photo is taken out and put back.
  const met = (photo: string) => JSON.stringify([{ NAME: 'Ida', PHOTO: photo }, { NAME: 'Jo & "Sam"' }]);
  const photo = 'data:image/jpeg;base64,AAAA';
  const sections = () => [...service.records.values()].map(({ PEOPLE }) => PEOPLE);
  const asideOf = () => app.queue.setAside().map(({ xml }) => xml.includes('TEXT='));
  await app.save('insert', { _RECSEQ: '1', PEOPLE: met(`image://${photo}`) });
  expect(sections()).toEqual([met(photo)]);

  service.refuses = (row) => row.getAttribute('PEOPLE')?.includes(photo) === true;
  // The row without its photo doesn't arrive at first, and then its answer is lost with the app.
  let line: Trouble = 'cut before';
  // Only the second attempt, the row without its photo, meets this trouble. The row with the photo
  // always reaches the service and is refused there. `line` is read at each request, so changing
  // it later is enough.
  service.trouble = (page, { xml }) => (page === 'transaction' && !xml.includes(photo) ? line : undefined);
  await app.save('insert', { _RECSEQ: '2', _DESCRIPTOR: 'A visit', TEXT: 'visit', PEOPLE: met(photo) });
  line = 'cut after';
  await app.send();
  mend();
  app = await app.restart();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 1 });
  expect(sections()).toEqual([met(photo), met('')]);
  expect(asideOf()).toEqual([false]);
  expect(app.queue.setAside()[0].title).toBe('A visit');

  service.refuses = () => false;
  // The note is there already with an empty photo. What is sent now must fill in that section and
  // not insert the note again.
  app.queue.retry(app.queue.setAside()[0].id);
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(sections()).toEqual([met(photo), met(photo)]);

  // It isn't for the photo.
  service.refuses = () => true;
  await app.save('insert', { _RECSEQ: '3', TEXT: 'visit', PEOPLE: met(photo) });
  expect(asideOf()).toEqual([true]);
});

test('a note that a broken line kept from going without its photo goes out with it, once the service takes that', async () => {
  const met = JSON.stringify([{ PHOTO: 'data:image/jpeg;base64,AAAA' }]);
  service.refuses = (row) => row.getAttribute('PEOPLE') === met;
  fail('transaction', 'cut before');
  const { trouble } = service;
  // A request with the photo gets past the broken line and is refused by the service; one without
  // it is cut off. So the edit is never settled, no notice appears, and in the end it goes out
  // whole as a single insert.
  service.trouble = (page, asked) => (asked.xml?.includes('base64') ? undefined : trouble(page, asked));
  await app.save('insert', { _RECSEQ: '1', TEXT: 'visit', PEOPLE: met });
  await app.send();
  expect(notices()).toEqual([]);
  service.refuses = () => false;
  mend();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect([service.written, [...service.records.values()][0].PEOPLE]).toEqual([['Insert s_1'], met]);
});

test('a photo file is found again when an update of the app has moved its folder', async () => {
  let folder = 'file:///one/';
  // While the file can't be read, its content can't be copied into the picture store. The photo
  // then has to come from the file after the move, which is what the test is about.
  let isReadable = false;
  vi.stubGlobal('cordova', { file: { dataDirectory: folder } });
  vi.stubGlobal('resolveLocalFileSystemURL', (address: string, found: any, fail: any) => {
    const file = (give: (content: Blob) => void) => give(new Blob(['photo']));
    // Only the address in the present folder is found. The edit was saved with the former one, so
    // the app has to put the noted place together with the new folder.
    if (isReadable && address === `${folder}camera/1.jpg`) found({ file });
    else fail({ code: 1 });
  });
  service.trouble = () => 'cut before';
  noteMediaLocation(`${folder}camera/1.jpg`);
  await app.save('insert', { _RECSEQ: '1', PHOTO: `${folder}camera/1.jpg` });
  mend();
  isReadable = true;
  folder = 'file:///two/';
  vi.stubGlobal('cordova', { file: { dataDirectory: folder } });
  app = await app.restart();
  await app.send();
  expect(service.records.get('s_1')?.PHOTO).toBe(`data:application/octet-stream;base64,${btoa('photo')}`);
});

/** Local storage that refuses what its owner says. */
function storageRefusing(isRefused: (key: string, text: string) => boolean): Storage {
  // Everything still lands in the real local storage, so a later restart without this wrapper
  // finds it. Methods are called on the storage itself, because they don't work on a proxy.
  return new Proxy(localStorage, {
    get(target, name) {
      const member = Reflect.get(target, name);
      if (typeof member !== 'function') return member;
      return (...values: string[]) => {
        if (name === 'setItem' && isRefused(values[0], values[1]))
          throw new DOMException('full', 'QuotaExceededError');
        return member.apply(target, values);
      };
    },
  });
}

test.each([
  ['the device', 'not yet safe', 1],
  ['local storage alone', 'offline', 0],
])('where %s has no room for a large edit, its owner hears what that means', async (place, words, alerts) => {
  if (place === 'the device') {
    const write = BrowserTextStore.prototype.put;
    vi.spyOn(BrowserTextStore.prototype, 'put').mockImplementation(function (this: any, id, text) {
      return text.length > 5000 ? Promise.reject(new Error('Full')) : write.call(this, id, text);
    });
  }
  app = await app.restart({ storage: storageRefusing((_key, text) => text.length > 5000) });
  service.trouble = () => 'cut before';
  const [large, small] = [app.addNote(1, 'x'.repeat(6000)), app.addNote(2)];
  // Large means 6000 characters with a limit of 5000. If only local storage refuses it, the copy
  // in the database is enough and no alert is shown. If both refuse, the owner is told, but the
  // edit still goes out from the open page.
  expect([await large, await small]).toEqual([words, 'offline']);
  expect([document.querySelectorAll('[role=alertdialog]').length, app.queue.notKept().length]).toEqual([
    alerts,
    alerts,
  ]);
  mend();
  await app.send();
  expect(service.written).toEqual(['Insert s_1', 'Insert s_2']);
});

test('a new record whose name another one has is no repetition of that one', async () => {
  await app.addNote(1, 'theirs');
  // An insert that is refused because the record exists may be the user's own, sent twice. Here
  // the content shows that it belongs to somebody else, so it must not pass as written.
  expect(await app.addNote(1, 'mine')).toBe('The record exists already');
  expect([texts(), app.queue.setAside().length]).toEqual([['theirs'], 1]);
  // The service has its own way to write what it was given.
  service.trouble = (page) => {
    if (page === 'getbykey') service.records.get('s_2')!.TEXT = 'NOTE 2';
    return page === 'transaction' ? 'doubled' : undefined;
  };
  expect(await app.addNote(2)).toBe('1 of 1 written');
});

test('no edit overtakes an earlier one of the same record, also when that waits for a third', async () => {
  await Promise.all([app.addNote(1), app.addNote(2)]);
  fail('transaction', 'cut before', 1);
  await app.save('update', note);
  fail('sync', new Response('', { status: 500 }));
  await app.save('update', note, { _RECSEQ: '2', TEXT: 'former' });
  // A chain: this edit shares record 2 with the one before, which shares record 1 with the first,
  // whose fate is unknown. If it went ahead because nothing of record 2 was sent yet, "former"
  // would be written over "latest".
  await app.save('update', { _RECSEQ: '2', TEXT: 'latest' });
  for (let run = 0; run < 4; run++) await app.send();
  expect(texts()).toEqual(['mine', 'latest']);
});

test.each<[string, Trouble]>([
  ['can not be read', 'cut before'],
  ['is a failure', new Response('', { status: 500 })],
])(
  'an edit of which the answer %s holds up its own record only, and not for ever',
  async (_what, trouble) => {
    await app.addNote(1);
    fail('transaction', 'cut before', 1);
    await app.save('update', note);
    fail('sync', trouble);
    await app.addNote(2);
    await vi.waitFor(() => expect(texts()).toEqual(['note 1', 'note 2']));
    for (let run = 0; run < 3; run++) await app.send();
    expect(texts()).toEqual(['mine', 'note 2']);
  },
);

test('what is refused while the storage is full is still there after a new start', async () => {
  // `keepAside` finds no room under the new name and puts the waiting item back where it was. This
  // page still shows the edit as set aside, but the next one finds it waiting and sends it.
  app = await app.restart({ storage: storageRefusing((key) => key.startsWith('tqSetAside')) });
  fail('transaction', 'rows refused', 3);
  await app.addNote(1);
  expect(app.queue.setAside()).toHaveLength(1);
  app = await app.restart();
  expect(await app.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(texts()).toEqual(['note 1']);
});

test('a refused row of which the service never tells whether it is there does not hold up what follows', async () => {
  // The delete of an unknown record is refused, and the question whether the record is there gets
  // an empty object each time. The note behind it must go out all the same.
  service.trouble = (page) => (page === 'getbykey' ? {} : undefined);
  app.save('remove', { _RECSEQ: '9' });
  await app.addNote(1);
  await vi.waitFor(() => expect(texts()).toEqual(['note 1']));
});

test('hundreds of edits that were set aside are taken up again at once', async () => {
  const edit = (number: number) => ({
    connectionId: 'MX',
    xml: `<Request versionId="1"><Insert resource="Notes"><Row _SESSIONID="s" _RECSEQ="${number}" TEXT="${'long '.repeat(200)}"/></Insert></Request>`,
    temporaryResourceName: '',
    id: String(number),
    words: '503',
    isUnsent: true,
    savedAt: number,
  });
  app.close();
  // `isUnsent` means that these are taken up again without being asked for. Each has about 1000
  // characters of text, and every one of the 900 has to be waiting after the move.
  for (let number = 1; number <= 900; number++)
    localStorage.setItem(`tqSetAside${number}`, JSON.stringify(edit(number)));
  app = await app.restart();
  service.trouble = () => 'cut before';
  await app.send();
  expect(app.queue.waitingEdits()).toHaveLength(900);
});

test('what is entered in a second window goes out from the first, and outlives both', async () => {
  let closeFirst = () => {};
  // Stands in for the lock: the second window asks for it and gets it only when the test calls
  // `closeFirst`. Until then it leaves its edits in local storage for the first window.
  const claim = (granted: () => void) => {
    closeFirst = granted;
  };
  const second = await EditApp.open(service, { claim, patience: 1000 });
  const photo = { PHOTO: 'data:image/png;base64,AAAA' };
  expect(await second.save('insert', { _RECSEQ: '1', ...photo })).toBe('offline');
  await vi.waitFor(() => expect(service.records.get('s_1')).toMatchObject(photo));
  expect(await second.send()).toEqual({ isEmpty: true, notAccepted: 0 });

  service.trouble = () => 'cut before';
  expect(await second.addNote(2)).toBe('offline');
  second.close();
  app = await app.restart();
  mend();
  await app.send();
  expect(service.written).toEqual(['Insert s_1', 'Insert s_2']);
  closeFirst();
});

test('what a second window sends while the device makes room for its photo is left to the first one once', async () => {
  await app.addNote(1);
  const left: string[] = [];
  const storage: Storage = new Proxy(localStorage, {
    get: (target, name) => {
      const member = Reflect.get(target, name);
      if (typeof member !== 'function') return member;
      return (...values: string[]) => {
        if (name === 'setItem' && values[1].includes('AAAA')) throw new Error('Full');
        // Counts how often the edit itself is left. Each time it gets a new random name, so
        // leaving it twice would make two edits of it, and the first window would send both.
        if (name === 'setItem' && values[1].includes('PHOTO')) left.push(values[0]);
        return member.apply(target, values);
      };
    },
  });
  const second = await EditApp.open(service, { claim: () => {}, storage });
  const saved = second.save('update', { _RECSEQ: '1', PHOTO: 'data:image/png;base64,AAAA' });
  await second.send();
  await saved;
  await app.send();
  expect(left).toHaveLength(1);
  expect(service.written).toEqual(['Insert s_1', 'Update s_1']);
  second.close();
});

test('the second window sends what it has when the first is closed', async () => {
  let closeFirst = () => {};
  const claim = (granted: () => void) => {
    closeFirst = granted;
  };
  service.trouble = () => 'cut before';
  const second = await EditApp.open(service, { claim });
  await Promise.all([app.addNote(1), second.addNote(2)]);
  app.close();
  mend();
  // The lock passes on only after the first window is closed. The second one then also takes over
  // what that window had waiting, and the times of the edits decide the order.
  closeFirst();
  expect(await second.send()).toEqual({ isEmpty: true, notAccepted: 0 });
  expect(service.written).toEqual(['Insert s_1', 'Insert s_2']);
  second.close();
});

test.each([
  ['is open', (granted: () => void) => granted()],
  ['has just begun', (granted: () => void) => setTimeout(granted, 50)],
])(
  'whoever saved an edit in a page that %s hears that it waits when the service is silent',
  async (_page, claim) => {
    app = await app.restart({ patience: 100, claim });
    // The request is never answered, so only the patience of 100 milliseconds ends the wait. The
    // second note stands behind the first, and its owner too has to hear that it waits.
    fail('transaction', 'silence', 1);
    expect(await app.addNote(1)).toBe('offline');
    expect(await app.addNote(2)).toBe('offline');
  },
);

test('an item that can not be read does not hold up those behind it, and is read from its copy', async () => {
  service.trouble = () => 'cut before';
  for (const number of [1, 2]) await app.addNote(number);
  // Breaks the item of the first note. It is moved out of the way at the next start, and the copy
  // in the database takes its place. The time in the copy puts it before note 2 again.
  localStorage.setItem('tqItem0', '{"xml":');
  mend();
  app = await app.restart();
  expect((await app.send()).isEmpty).toBe(true);
  expect(texts()).toEqual(['note 1', 'note 2']);
});
