/*
 * Plays workflows through their forms in a real page, ends the app in the middle and checks what
 * the device has kept and what reaches the data service. A test starts a process in the shared
 * world, fills in fields and presses buttons as a user would, then lets endApp write the draft and
 * open a new world in the same page. The draft that findDrafts gives goes to resumeWorkflow, and
 * the rows of the stored transactions show the outcome. Subscriptions to the store have to stand
 * before a workflow starts, and a draft is listed here only once its lock is out of the way.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import {
  form,
  hidingProcess,
  NOTES,
  openWorkflowWorld,
  process,
  recordsOf,
  service,
  type WorkflowWorld,
} from '../../../testing/workflow-world.ts';
import { sendEdits } from '../../edits/queue/waiting-edits.ts';
import { BrowserTextStore } from '../../edits/text-store.ts';
import { registerWidget } from '../../forms/fields/registry.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { expectPendingPicture } from '../../platform/shell/pending-picture.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import {
  Draft,
  discardAllDrafts,
  discardOpenDrafts,
  findDrafts,
  keepDraftsNow,
} from '../../state/drafts/drafts.ts';
import { getCurrentState, getParents } from '../state/current-state.ts';
import { OnFinish } from '../steps/ends.ts';
import { keepWorkflows } from './keep-workflow.ts';
import { resumeWorkflow } from './resume-workflow.ts';

/**
 * Replaced by each openApp, also in the middle of a test. Helpers therefore read it when they are
 * called, and nobody should hold on to an earlier one.
 */
let world: WorkflowWorld;

async function openApp(): Promise<void> {
  // The page is not loaded anew between tests, so what an earlier workflow has left in this array
  // would still be there.
  OnFinish.length = 0;
  world = await openWorkflowWorld();
  // Through these subscriptions a change in the store reaches keepRunningWorkflow, which gives a
  // run its draft if it has none yet.
  keepWorkflows();
}

beforeEach(async () => {
  // Drafts that this page has open are locked, and findDrafts passes over those, so they go first.
  // The loop then takes the ones that are left. A remaining draft would break endApp, which waits
  // for exactly one.
  await discardOpenDrafts();
  for (const draft of await findDrafts()) await draft.discard();
  await openApp();
});

/**
 * Steps appear some time after a button was pressed, so this waits for the element instead of
 * expecting it at once.
 */
const field = (name: string) => vi.waitUntil(() => document.querySelector<HTMLInputElement>(`#${name}`));
const enter = async (name: string, text: string) => userEvent.fill(await field(name), text);
/**
 * As long as no button has the name, the click on undefined throws, and waitFor tries again.
 * Hidden panels are left out because they may hold a button of the same name.
 */
const press = (name: string) =>
  vi.waitFor(() =>
    [...document.querySelectorAll<HTMLElement>('.panel[aria-hidden=false] button, dialog button')]
      .find((button) => button.textContent?.trim() === name || button.ariaLabel === name)!
      .click(),
  );

/** The app ends without a word, and is opened again. Its locks go with the page, which here stays. */
async function endApp(): Promise<void> {
  // Without a lock manager, findDrafts also lists the draft whose lock this page still holds.
  vi.spyOn(navigator, 'locks', 'get').mockReturnValue(undefined as any);
  keepDraftsNow();
  // Writing goes on after keepDraftsNow has returned. The new world may open only when the draft
  // can be found, or the test would resume nothing.
  await vi.waitFor(async () => expect(await findDrafts()).toHaveLength(1));
  await openApp();
}

/**
 * Gives one text for each Row of all transactions, in the order asked for. A missing attribute
 * counts as empty: a row with only TITLE "no", asked for TITLE and BODY, gives "no " with a space
 * at its end.
 */
const storedRows = async (...names: string[]) =>
  (await world.state()).transactions.flatMap(({ xml }: { xml: string }) =>
    [...new DOMParser().parseFromString(xml, 'text/xml').querySelectorAll('Row')].map((row) =>
      names.map((name) => row.getAttribute(name) ?? '').join(' '),
    ),
  );

/**
 * Has three forms, so that a test can stand in the second with one step behind it and one ahead.
 */
const twoSteps = process(
  {
    first: form('TITLE'),
    second: form('BODY,APN'),
    third: form('NOTETYPE'),
    store: service('TransactRecord'),
  },
  ['start > first', 'first > second', 'second > third', 'third > store', 'store > end'],
);

test('a workflow goes on where the app has ended, with the answers of all its steps', async () => {
  await world.start(twoSteps, { label: 'Note' }, recordsOf({ APN: '7' }));
  await enter('TITLE', 'Fence');
  await press('Next');
  await enter('BODY', 'Over the');
  await press('Next');
  await enter('NOTETYPE', 'LATE');
  // Going back leaves NOTETYPE in a step ahead of the current one, so the draft has to carry steps
  // in both directions.
  await press('Back');
  await enter('BODY', 'Over the line');
  await endApp();

  const [draft] = await findDrafts();
  expect(await draft.answers()).toEqual(
    expect.arrayContaining([
      ['TITLE', 'Fence'],
      ['BODY', 'Over the line'],
    ]),
  );
  expect(await resumeWorkflow(draft)).toBe(true);
  expect((await field('BODY')).value).toBe('Over the line');
  expect((await field('APN')).value).toBe('7');
  await press('Back');
  expect((await field('TITLE')).value).toBe('Fence');
  // The steps behind it begin anew, with what was entered there.
  await enter('TITLE', 'Gate');
  await press('Next');
  expect((await field('BODY')).value).toBe('Over the line');
  await press('Next');
  expect((await field('NOTETYPE')).value).toBe('LATE');
  await press('Finish');
  await vi.waitFor(async () =>
    expect(await storedRows('TITLE', 'BODY', 'APN', 'NOTETYPE')).toEqual(['Gate Over the line 7 LATE']),
  );
  // The draft goes only after the records are stored, hence the wait.
  await vi.waitFor(async () => expect(await findDrafts()).toEqual([]));
});

test('an answer that is hidden only after the app has ended is not stored', async () => {
  await world.start(hidingProcess());
  await enter('TITLE', 'yes');
  await enter('BODY', 'Two of them');
  await press('Next');
  // Waiting for the second form makes sure that BODY belongs to a finished step when the app ends.
  await field('APN');
  await endApp();
  await resumeWorkflow((await findDrafts())[0]);
  await field('APN');
  await press('Back');
  await enter('TITLE', 'no');
  // The field may be hidden or gone from the page altogether; both count as not visible.
  await vi.waitFor(() => expect(document.querySelector('#BODY')?.checkVisibility() ?? false).toBe(false));
  await press('Next');
  await field('APN');
  await press('Finish');
  await vi.waitFor(async () => expect(await storedRows('TITLE', 'BODY')).toEqual(['no ']));
});

/**
 * Leaves a workflow whose records the data service has refused, with "Fence" as its answer. The
 * message on the page tells that the refusal has arrived, so callers can go on from there.
 */
async function finishWithRefusal(): Promise<void> {
  const fields = { ask: form('TITLE'), store: service('TransactRecord') };
  const oneStep = process(fields, ['start > ask', 'ask > store', 'store > end']);
  await world.start(oneStep);
  await enter('TITLE', 'Fence');
  await world.control({ refuse: { resource: NOTES, times: 3 } });
  await press('Finish');
  await vi.waitUntil(() => document.body.textContent!.includes('Not all of your answers are saved'));
}

test('whoever clears the device leaves no answers behind, also none that were refused', async () => {
  await finishWithRefusal();
  await discardAllDrafts();
  // Taken away only after the discarding, so that a draft that is merely locked would show up
  // here. With locks in place, an empty list would prove nothing.
  vi.spyOn(navigator, 'locks', 'get').mockReturnValue(undefined as any);
  expect(await findDrafts()).toEqual([]);
});

test('a workflow whose records were refused is offered once more, one whose records wait is not', async () => {
  await finishWithRefusal();
  await endApp();

  await resumeWorkflow((await findDrafts())[0]);
  expect((await field('TITLE')).value).toBe('Fence');
  await enter('TITLE', 'Wall');
  await world.control({ offline: true });
  await press('Finish');
  // Offline, the records become an edit that waits on the device. From then on the draft must be
  // gone, or the same answers could be sent twice.
  await vi.waitFor(async () => expect(await findDrafts()).toEqual([]));
  await world.control({ offline: false });
  await sendEdits();
  const rows = (await world.state()).transactions.flatMap((edit: any) => edit.rows);
  // One success means that the refused "Fence" was not sent again beside "Wall".
  expect(rows.filter(({ status }: any) => status === 'success')).toHaveLength(1);
  expect((await storedRows('TITLE')).at(-1)).toBe('Wall');
});

test('what was typed into a form that came again goes on, also where an earlier version of the app has kept it', async () => {
  const steps = { first: form('TITLE'), second: form('BODY') };
  await world.start(process(steps, ['start > first', 'first > second', 'second > first']));
  await enter('TITLE', 'one');
  await press('Next');
  await enter('BODY', 'more');
  await press('Next');
  await enter('TITLE', 'two');
  await endApp();
  const [draft] = await findDrafts();
  const { typed } = (await draft.open()).content.runs[0];
  // The second visit to the first form has its entries under "first 1". Moving them to the bare
  // step id gives the draft the shape that earlier versions wrote, so "two" has to be found there.
  typed.value = { first: typed.value['first 1'] };
  await resumeWorkflow(draft);
  expect((await field('TITLE')).value).toBe('two');
});

/** A note that the data service has, as the user finds it. */
async function findNote() {
  const answer = await world.ask('GetQuery.aspx', { datasource: NOTES, fields: '*', maxRecords: '1' });
  const [records] = JSON2RecordSet(answer, ['_QEL_ID'], NOTES);
  return { records, id: String(records.getByIndex(0)!.getKey()) };
}

const changeNote = process(
  { ask: form('TITLE,BODY'), store: service('TransactRecord', { operation: 'Update' }) },
  ['start > ask', 'ask > store', 'store > end'],
);

test('who goes on with a change writes over nothing that somebody else has changed meanwhile', async () => {
  const { records, id } = await findNote();
  await world.start(changeNote, {}, records);
  await enter('TITLE', 'Fence');
  await endApp();
  // The change comes between the end and the resumption, so the record in the draft still has the
  // old BODY. Sending the whole record would put that back; only TITLE, which the user changed,
  // may be written.
  await world.control({ change: { resource: NOTES, values: { _QEL_ID: id, BODY: 'of a colleague' } } });
  await resumeWorkflow((await findDrafts())[0]);
  await press('Finish');
  const query = { datasource: NOTES, fields: 'TITLE,BODY', query: `_QEL_ID = '${id}'` };
  await vi.waitFor(async () => {
    const { Row } = (await world.ask('GetQuery.aspx', query)).Response.Results.Data;
    expect([Row.TITLE, Row.BODY]).toEqual(['Fence', 'of a colleague']);
  });
});

test('a change is offered until it is an edit, also when the app ends before it hears of that', async () => {
  const { records, id } = await findNote();
  await world.start(changeNote, {}, records);
  await enter('TITLE', 'Fence');
  await world.control({ offline: true });
  // The draft is not told that its records have become an edit, as if the app had ended just
  // before.
  const letGo = vi.spyOn(Draft.prototype, 'stored').mockResolvedValue();
  keepDraftsNow();
  vi.spyOn(navigator, 'locks', 'get').mockReturnValue(undefined as any);
  await vi.waitFor(async () => expect(await findDrafts()).toHaveLength(1));
  await press('Finish');
  await vi.waitFor(() => expect(letGo).toHaveBeenCalled());
  letGo.mockRestore();
  // Locks are switched off and the draft was not let go, so findDrafts itself must recognise that
  // these answers are already an edit.
  expect(await findDrafts()).toEqual([]);
  await world.control({ offline: false });
  await sendEdits();
  expect(await storedRows('_QEL_ID', 'TITLE')).toEqual([`${id} Fence`]);
});

test('answers stay while the device has no room for the edit that they have become', async () => {
  const { records } = await findNote();
  await world.start(changeNote, {}, records);
  await enter('TITLE', 'Fence');
  await world.control({ offline: true });
  const write = Storage.prototype.setItem;
  const storage = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (
    this: Storage,
    key,
    text,
  ) {
    // Together with the replaced put below, this leaves the edit no place to be written, while the
    // store named "drafts" still works. Both replacements are plain functions because they need
    // the storage they are called on.
    if (key.startsWith('tq')) throw new Error('Full');
    write.call(this, key, text);
  });
  const put = BrowserTextStore.prototype.put;
  const copies = vi.spyOn(BrowserTextStore.prototype, 'put').mockImplementation(function (
    this: any,
    id,
    text,
  ) {
    return this.name === 'drafts' ? put.call(this, id, text) : Promise.reject(new Error('Full'));
  });
  const stored = vi.spyOn(Draft.prototype, 'stored');
  await press('Finish');
  await vi.waitFor(() => expect(stored).toHaveBeenCalled());
  // The spy passes the call on, so its result is the promise of the real method. The ids are
  // counted only after that has settled.
  await stored.mock.results[0].value;
  const kept = await new BrowserTextStore('drafts').ids();
  storage.mockRestore();
  copies.mockRestore();
  await world.control({ offline: false });
  await sendEdits();
  // Checked last, after storage works again and the edits are sent, so that a failure leaves
  // neither behind for the next test.
  expect(kept).toHaveLength(1);
});

test('a date whose time is still missing is kept, and is asked for its time', async () => {
  const fields = '<Data><Field Name="RETURN_AT" Type="DateTime"/></Data>';
  const ask = { params: { ClassName: 'InputValidator', InputValidatorPath: fields } };
  const steps = { ask, store: service('TransactRecord') };
  await world.start(process(steps, ['start > ask', 'ask > store', 'store > end']), {
    ResourceName: 'Wrenford.ida/Inspections',
  });
  // Only the date is entered, which is no complete DateTime yet. The draft must keep it as typed;
  // with 14:20 added later it becomes 2026-05-04T14:20:00.
  await enter('RETURN_AT', '2026-05-04');
  await endApp();
  await resumeWorkflow((await findDrafts())[0]);
  expect((await field('RETURN_AT')).value).toBe('2026-05-04');
  await press('Finish');
  await vi.waitUntil(() => document.body.textContent!.includes('Value is not a date'));
  await userEvent.fill(document.querySelector('[type=time]')!, '14:20');
  await press('Finish');
  await vi.waitFor(async () => expect(await storedRows('RETURN_AT')).toEqual(['2026-05-04T14:20:00']));
});

test('a nested workflow goes on too, and its parent after it', async () => {
  const inside = process({ ask: form('BODY'), store: service('TransactRecord') }, [
    'start > ask',
    'ask > store',
    'store > end',
  ]);
  await world.start(
    process(
      {
        first: form('TITLE'),
        nested: { as: 'transaction', params: { ResourceName: NOTES }, inside },
        last: form('APN'),
        store: service('TransactRecord'),
      },
      ['start > first', 'first > nested', 'nested > last', 'last > store', 'store > end'],
    ),
  );
  await enter('TITLE', 'outer');
  await press('Next');
  await enter('BODY', 'inner');
  await endApp();

  await resumeWorkflow((await findDrafts())[0]);
  expect((await field('BODY')).value).toBe('inner');
  expect(getParents()).toHaveLength(1);
  await press('Finish');
  await enter('APN', '7');
  await press('Finish');
  // The nested process stores first and knows only BODY, which gives " inner ". Its parent then
  // stores TITLE and APN, which gives "outer  7" with an empty BODY between two spaces.
  await vi.waitFor(async () =>
    expect(await storedRows('TITLE', 'BODY', 'APN')).toEqual([' inner ', 'outer  7']),
  );
});

test('a picture that was taken while the app ended comes to its field', async () => {
  const command = '<Command Class="Qel.Cookbook.Commands.TakePhotoCommand" Label="Take photo"/>';
  const fields = `<Data><Group Name="PEOPLE" Type="Group"><ChildField Name="PHOTO" Type="MediaWithButton">${command}</ChildField></Group></Data>`;
  const photo = { params: { ClassName: 'InputValidator', InputValidatorPath: fields } };
  // This getPicture does nothing and so never answers, like a camera that is still open when the
  // app ends. It is configurable so that it can be deleted below.
  Object.defineProperty(navigator, 'camera', { value: { getPicture() {} }, configurable: true });
  vi.stubGlobal('Camera', { DestinationType: {}, PictureSourceType: {}, MediaType: {} });
  const met = recordsOf({ PEOPLE: JSON.stringify([{ NAME: 'Ida' }, { NAME: 'Jo' }]) });
  await world.start(process({ photo }, ['start > photo', 'photo > end']), {}, met);
  const buttons = await vi.waitUntil(() => {
    const found = document.querySelectorAll<HTMLElement>('.postfix');
    return found.length === 2 && found;
  });
  // The button of the second person, Jo. A picture being awaited counts as an entry, so a draft is
  // kept although nothing was typed.
  buttons[1].click();
  await endApp();
  delete (navigator as any).camera;
  vi.unstubAllGlobals();

  expectPendingPicture();
  const result = 'file:///cache/1.jpg';
  const pendingResult = { pluginServiceName: 'Camera', pluginStatus: 'OK', result };
  // The picture arrives before the workflow is resumed, so it has to be held until its field is
  // back.
  document.dispatchEvent(Object.assign(new Event('resume'), { pendingResult }));
  await resumeWorkflow((await findDrafts())[0]);
  const { drafts, answers } = getCurrentState()!._QEL_RUN;
  expect(drafts.get('photo')?.typed?.PEOPLE).toMatchObject([{ NAME: 'Ida' }, { NAME: 'Jo', PHOTO: result }]);
  expect(answers.hasAny).toBe(true);
});

test('a form that comes back, also after the app has ended, knows what it had filled in itself', async () => {
  // The widget draws nothing and only hands out its handler, so the test can choose a record
  // without a dialog. Each drawing replaces the handler, so after the resumption it belongs to the
  // new form.
  let choose = (_values: object) => {};
  registerWidget('linkrecord', (field) => {
    choose = field.handleChange;
    return null;
  });
  const listen = `<Listeners><Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.SetValue"><Field Name="OWNER"/></Listener></Listeners>`;
  const fields = `<Data><Field Name="OWNER" Type="LinkRecord" Initial="Ida"/>
    <Field Name="BODY" Type="TextBox" ValueFieldName="ADDR">${listen}</Field></Data>`;
  const ask = { params: { ClassName: 'InputValidator', InputValidatorPath: fields } };
  await world.start(process({ ask, more: form('APN') }, ['start > ask', 'ask > more', 'more > end']));
  await field('BODY');
  choose({ ADDR: 'Mill Lane' });
  await expect.poll(async () => (await field('BODY')).value).toBe('Mill Lane');
  await press('Next');
  await enter('APN', '7');
  await press('Back');
  expect((await field('BODY')).value).toBe('Mill Lane');
  await endApp();
  await resumeWorkflow((await findDrafts())[0]);
  expect((await field('BODY')).value).toBe('Mill Lane');
  // Emptying BODY shows that the resumed form still takes "Mill Lane" for its own filling and not
  // for something typed.
  choose({ ADDR: null });
  await expect.poll(async () => (await field('BODY')).value).toBe('');
});

test('what was typed for one record stays with it, also after the app has ended; the next one takes it only where neither had a value', async () => {
  const layer = 'Wrenford.ida/Inspections';
  const found = { StoreSource: 'found', StoreDestination: 'found' };
  const find = service('QueryWrapper', {
    Service: 'GetQuery',
    ResourceName: layer,
    Query: { Script: `"MET like '" + record.val('TITLE') + "%'"` },
    StoreRecord: { StoreDestination: 'found' },
  });
  const people = `<Group Name="PEOPLE" Type="Group"><ChildField Name="NAME" Type="TextBox"/></Group>`;
  const texts = ['MET', 'REMARKS', 'METER'].map((name) => `<Field Name="${name}" Type="TextBox"/>`).join('');
  const ask = form('', { InputValidatorPath: `<Data>${texts}${people}</Data>`, StoreRecord: found });
  const store = service('TransactRecord', { operation: 'Update', StoreRecord: found });
  const way = ['start > which', 'which > find', 'find > ask', 'ask > store', 'store > end'];
  await world.start(process({ which: form('TITLE'), find, ask, store }, way));
  const choose = async (name: string) => {
    await enter('TITLE', name);
    await press('Next');
    await field('MET');
  };
  // Gives the texts of MET, REMARKS and METER, and then the NAME within PEOPLE.
  const shown = () =>
    [...document.querySelectorAll<HTMLInputElement>('form [type=text]')].map(({ value }) => value);

  await choose('Ines');
  await press('Back');
  await choose('Joost');
  expect(shown()).toEqual(['Joost Ellerbeck', '', '', 'Joost Ellerbeck']);
  await enter('MET', 'Jo');
  await enter('REMARKS', 'Damp');
  await enter('METER', '7');
  await press('Back');
  await choose('Ines');
  expect(shown()).toEqual(['Ines Elldottir', '', '', 'Ines Elldottir']);
  await enter('REMARKS', '');
  await enter('METER', '8');
  await endApp();
  await resumeWorkflow((await findDrafts())[0]);
  await field('MET');
  expect(shown()).toEqual(['Ines Elldottir', '', '8', 'Ines Elldottir']);
  await press('Back');
  await choose('Joost');
  // Joost gets back what was typed for him, with 7 as METER and not the 8 that was entered for
  // Ines.
  expect(shown()).toEqual(['Jo', 'Damp', '7', 'Joost Ellerbeck']);
  await press('Finish');
  // A single row is stored, for the record chosen last. PEOPLE was not changed and is missing from
  // it, hence the space at the end.
  await vi.waitFor(async () =>
    expect(await storedRows('MET', 'REMARKS', 'METER', 'PEOPLE')).toEqual(['Jo Damp 7 ']),
  );
});

test('only what was entered is kept, for its user alone, and until it is closed', async () => {
  await world.start(twoSteps);
  await field('TITLE');
  const isKept = async () => {
    keepDraftsNow();
    // That nothing gets written cannot be waited for as an event, so a fixed time has to pass
    // before looking.
    await new Promise((resolve) => setTimeout(resolve, 300));
    vi.spyOn(navigator, 'locks', 'get').mockReturnValue(undefined as any);
    const found = await findDrafts();
    // Brings the locks back, which the check for an empty list further down relies on.
    vi.restoreAllMocks();
    return found.length > 0;
  };
  expect(await isKept()).toBe(false);
  await enter('TITLE', 'Fence');
  await expect.poll(isKept).toBe(true);
  // The window that is at work on it has the lock.
  expect(await findDrafts()).toEqual([]);
  const { userId } = Connections.MX;
  // The draft still lies on the device, but is not listed for another user. The id is put back
  // before the workflow is closed.
  Connections.MX.userId = 'somebody else';
  expect(await isKept()).toBe(false);
  Connections.MX.userId = userId;
  await press('Close');
  await press('Leave');
  await vi.waitUntil(() => !getCurrentState());
  await expect.poll(isKept).toBe(false);
});
