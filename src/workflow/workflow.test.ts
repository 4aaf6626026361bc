/*
 * Runs whole workflows in a real page against a test service. A test describes a process as named
 * steps and "from > to" ways, starts it through the world that is opened anew before it, and then
 * fills in fields and presses buttons as a user would. What came of it is read from the page, from
 * the current state and from the transactions that the service has taken. Connections, published
 * classes and the connectivity belong to the whole page, so tests that change connections or the
 * connectivity put them back.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { holdRequests } from '../../testing/held-requests.ts';
import {
  form,
  hidingProcess,
  NOTES,
  openWorkflowWorld,
  process,
  recordsOf,
  service,
  type WorkflowWorld,
} from '../../testing/workflow-world.ts';
import { addOutbox } from '../edits/queue/waiting-edits.ts';
import { BrowserTextStore } from '../edits/text-store.ts';
import { switchOnline } from '../foundation/connection/connectivity.ts';
import { QelEvent } from '../foundation/events/event.ts';
import { publish } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { ModalSurface } from '../panels/surfaces.ts';
import { noteAsRead } from '../records/as-read.ts';
import { StartWrapper } from './launcher/start-wrapper.ts';
import { getCurrentState, getParents } from './state/current-state.ts';
import { OnFinish } from './steps/ends.ts';

/**
 * Assigned before each test, so the helpers below may use it only while a test runs.
 */
let world: WorkflowWorld;

beforeEach(async () => {
  world = await openWorkflowWorld();
});

/**
 * Steps come up asynchronously, so this waits for the field and fails when it doesn't appear in
 * time. A field that is already in the page is returned even if its panel is hidden.
 */
const field = (name: string) => vi.waitUntil(() => document.querySelector<HTMLInputElement>(`#${name}`));
/**
 * Several panels can be in the page at once, for example with a nested workflow on top of its
 * parent. Only the buttons of one marked as not hidden count.
 */
const BUTTONS = '.panel[aria-hidden=false] .panel-footer button';
const buttons = () => [...document.querySelectorAll(BUTTONS)].map((button) => button.textContent);
/**
 * Doesn't wait: it throws when the button isn't there. Inside vi.waitFor that error makes it try
 * again, so a step without a field can be awaited by its button.
 */
const press = (name: string) => {
  const found = [...document.querySelectorAll<HTMLElement>(BUTTONS)].find(
    (button) => button.textContent === name,
  );
  if (!found) throw new Error(`There is no button "${name}", only ${buttons()}`);
  found.click();
};
/**
 * Closes the visible panel at once. Where the workflow then asks whether to leave, answerQuestion
 * has to follow.
 */
const close = () =>
  document.querySelector<HTMLElement>('.panel[aria-hidden=false] [aria-label=Close]')!.click();
/**
 * Looks for the button only once, so the dialog must be open already; a test whose dialog comes
 * later waits for it first.
 */
const answerQuestion = (answer: string) =>
  [...document.querySelectorAll<HTMLElement>('dialog button')]
    .find((button) => button.textContent === answer)!
    .click();
/**
 * Replaces the whole text of the field, so an empty text clears it.
 */
const enter = async (name: string, text: string) => userEvent.fill(await field(name), text);
/**
 * The end of the workflow is not the end of sending. Tests therefore wait for the stored rows
 * separately after this.
 */
const isOver = () => vi.waitUntil(() => !getCurrentState());

/** The rows that the service has taken, as the texts of their fields. */
async function storedRows(...names: string[]): Promise<string[]> {
  // Rows come in the order of the transactions, and none is dropped when a later one corrects it.
  // The texts are joined by one blank, and a missing attribute counts as empty: TITLE "Gate"
  // without a BODY gives "Gate ".
  const { transactions } = await world.state();
  return transactions.flatMap(({ xml }: { xml: string }) =>
    [...new DOMParser().parseFromString(xml, 'text/xml').querySelectorAll('Row')].map((row) =>
      names.map((name) => row.getAttribute(name) ?? '').join(' '),
    ),
  );
}

// The text behind the colon is the condition of a way. With "Fence" the gateway leads to the
// second form, and with "Gate" it takes the way without a condition, straight to the step that
// stores.
test('from a form to a record on the service; a gateway follows the answers', async () => {
  const start = await world.start(
    process(
      {
        first: form('TITLE'),
        more: { as: 'exclusiveGateway' },
        second: form('BODY'),
        store: service('TransactRecord'),
      },
      [
        'start > first',
        'first > more',
        "more > second: record.val('TITLE') === 'Fence'",
        'more > store',
        'second > store',
        'store > end',
      ],
    ),
  );
  const ended = vi.fn();
  // Added after the start has resolved, which is early enough, since the workflow can't end before
  // the form is answered.
  start.ended.addCallback(ended);
  await field('TITLE');
  expect(buttons()).toEqual(['Next']);
  await enter('TITLE', 'Fence');
  press('Next');
  await field('BODY');
  // Behind this form only the storing step and the end are left, so the button says Finish.
  expect(buttons()).toEqual(['Back', 'Finish']);
  await enter('BODY', 'Over the line');

  press('Back');
  expect((await field('TITLE')).value).toBe('Fence');
  press('Next');
  // What was typed is kept on the way back.
  expect((await field('BODY')).value).toBe('Over the line');
  // This answer is left behind by going back, and the changed title then leads past its form. It
  // must not reach the stored row.
  await enter('BODY', 'Over it');
  press('Back');
  await enter('TITLE', 'Gate');
  press('Next');
  await isOver();
  expect(ended).toHaveBeenCalledWith({ isFinished: true }, expect.anything());
  // The blank at the end stands before an empty BODY: "Over it" was typed in a step that the final
  // way no longer contains.
  await vi.waitFor(async () => expect(await storedRows('TITLE', 'BODY')).toEqual(['Gate ']));
  expect(document.querySelector('.panel')).toBeNull();
  // An ended workflow leaves its place in the store empty, so the next one finds nothing of it.
  expect(StoreManager.get('QEL.MX.Workflow')).toEqual({});
});

test('what a step was given is there again when the user has gone back past it, also a photo', async () => {
  // The control is named PHOTO, but its picture belongs in the field IMAGE_BODY.
  const photo = form('PHOTO', { ClassName: 'TakePhoto', PhotoField: 'IMAGE_BODY' });
  const steps = { first: form('TITLE'), photo, second: form('BODY'), last: form('APN') };
  await world.start(
    process({ ...steps, store: service('TransactRecord') }, [
      'start > first',
      'first > photo',
      'photo > second',
      'second > last',
      'last > store',
      'store > end',
    ]),
  );
  // Fills the first three steps in order, which leaves the workflow at the fourth, APN.
  for (const [name, text] of [
    ['TITLE', 'old'],
    ['PHOTO', 'picture'],
    ['BODY', 'text'],
  ]) {
    await enter(name, text);
    press('Next');
  }
  // Three steps back lead from APN to TITLE. Waiting for each field makes sure that the step has
  // changed before Back is pressed again.
  for (const name of ['APN', 'BODY', 'PHOTO']) {
    await field(name);
    press('Back');
  }
  await enter('TITLE', 'new');
  for (const [name, text] of [
    ['TITLE', 'new'],
    ['PHOTO', 'picture'],
    ['BODY', 'text'],
  ]) {
    // The value is compared before Next is pressed, so it has to come from the earlier visit. Only
    // TITLE was typed again.
    expect((await field(name)).value).toBe(text);
    press('Next');
  }
  await field('APN');
  press('Finish');
  await isOver();
  // The picture is in IMAGE_BODY, and PHOTO, the name of the control, stays empty in the row. That
  // is the blank at the end.
  await vi.waitFor(async () =>
    expect(await storedRows('TITLE', 'IMAGE_BODY', 'BODY', 'PHOTO')).toEqual(['new picture text ']),
  );
});

test('a new photo that is taken away again leaves the record its own', async () => {
  const photo = form('PHOTO', { ClassName: 'TakePhoto', PhotoField: 'IMAGE_BODY' });
  const way = ['start > photo', 'photo > more', 'more > store', 'store > end'];
  const steps = { photo, more: form('APN'), store: service('TransactRecord') };
  // The record has a picture before the workflow starts, and this is the one that must come
  // through.
  await world.start(process(steps, way), {}, recordsOf({ IMAGE_BODY: 'own' }));
  await enter('PHOTO', 'new');
  press('Next');
  await field('APN');
  press('Back');
  // The step has already passed "new" on once. Clearing it has to bring back the record's own
  // picture, and neither keep the new one nor store an empty one.
  await enter('PHOTO', '');
  press('Next');
  await field('APN');
  press('Finish');
  await isOver();
  await vi.waitFor(async () => expect(await storedRows('IMAGE_BODY')).toEqual(['own']));
});

test('an answer that a later one has hidden is not stored, also when it was given on an earlier visit', async () => {
  // The process has TITLE and BODY in one form, and the answer "no" in TITLE hides BODY.
  await world.start(hidingProcess());
  await enter('TITLE', 'yes');
  await enter('BODY', 'Two of them');
  press('Next');
  await field('APN');
  press('Back');
  expect((await field('BODY')).value).toBe('Two of them');
  await enter('TITLE', 'no');
  // Passes whether the field is taken out of the page or only made invisible.
  await vi.waitFor(() => expect(document.querySelector('#BODY')?.checkVisibility() ?? false).toBe(false));
  press('Next');
  await field('APN');
  press('Finish');
  await isOver();
  // "Two of them" was handed on by the first visit, so leaving it out at the second isn't enough:
  // it has to be taken back from the record.
  await vi.waitFor(async () => expect(await storedRows('TITLE', 'BODY')).toEqual(['no ']));
});

test('a step that comes again asks for another record: on the way back each has its own answers', async () => {
  // The form and the storing step both work on the record at "point", which the step "make" fills
  // anew in each round.
  const point = { StoreRecord: { StoreSource: 'point', StoreDestination: 'point' } };
  const steps = {
    make: service('CreateRecordWrapper', { ResourceName: NOTES, StoreRecord: { StoreDestination: 'point' } }),
    ask: form('TITLE', point),
    store: service('TransactRecord', point),
    again: form('BODY'),
    more: { as: 'exclusiveGateway' },
  } as const;
  const way = ['start > make', 'make > ask', 'ask > store', 'store > again', 'again > more'];
  // The gateway leads back to "make" for as long as BODY is "yes", so the same steps are passed a
  // second time with another record.
  await world.start(process(steps, [...way, "more > make: record.val('BODY') === 'yes'", 'more > end']));
  await enter('TITLE', 'one');
  press('Next');
  await enter('BODY', 'yes');
  // The button says Finish on this first visit, although the answer leads into another round. On
  // the way back the same step offers Next.
  press('Finish');
  await enter('TITLE', 'two');
  // Goes back from the second round into the first. There the form has to show the record of its
  // own round, "one", and not the latest one at "point".
  press('Back');
  await field('BODY');
  press('Back');
  expect((await field('TITLE')).value).toBe('one');
  press('Next');
  await field('BODY');
  press('Next');
  // Going forward again brings back the second record with what was typed before Back was pressed.
  expect((await field('TITLE')).value).toBe('two');
});

test('a date that is taken away is gone on the service too, and a half-filled one is still there after the way back', async () => {
  const fields = '<Field Name="VISIT_DATE" Type="Date"/><Field Name="RETURN_AT" Type="DateTime"/>';
  // The path holds the definition of the form itself here, and not the name of a file.
  const dates = { params: { ClassName: 'InputValidator', InputValidatorPath: `<Data>${fields}</Data>` } };
  const layer = 'Wrenford.ida/Inspections';
  // Months count from 0, so VISIT_DATE begins as 12 October 2025. RETURN_AT has no value at first.
  await world.start(
    process({ ask: form('MET'), dates, store: service('TransactRecord', { operation: 'Update' }) }, [
      'start > ask',
      'ask > dates',
      'dates > store',
      'store > end',
    ]),
    { ResourceName: layer },
    recordsOf({ _QEL_ID: '0_1', VISIT_DATE: new Date(2025, 9, 12) }, layer),
  );
  await field('MET');
  press('Next');
  await enter('VISIT_DATE', '');
  // A date without a time is not a complete DateTime. It still has to be there when the user comes
  // back.
  await enter('RETURN_AT', '2025-11-30');
  press('Back');
  await field('MET');
  press('Next');
  expect((await field('RETURN_AT')).value).toBe('2025-11-30');
  await enter('RETURN_AT', '');
  press('Finish');
  await isOver();
  // Looks at the XML itself, because storedRows gives an empty text both for an empty attribute
  // and for a missing one. Only an attribute that is sent empty clears the value on the service.
  await vi.waitFor(async () => {
    const [{ xml }] = (await world.state()).transactions;
    expect(xml).toContain('VISIT_DATE=""');
    expect(xml).toContain('RETURN_AT=""');
  });
});

test('what a step without a form has changed can be undone', async () => {
  const found = recordsOf({ _QEL_ID: '0_1', TITLE: 'old' });
  // Called while TITLE is still "old", the value that undoing has to bring back later.
  noteAsRead(found.getByIndex(0)!);
  // What a class for RenderWrapper needs here: render gives an element to show, and end passes the
  // values for the record to its callback.
  publish(
    'Qel.Test.Marker' as string,
    class {
      render = () => document.createElement('p');
      end = (callback: (values: object) => void) => callback({ TITLE: 'new' });
    },
  );
  const mark = { params: { ClassName: 'RenderWrapper', RenderClass: 'Qel.Test.Marker' } };
  await world.start(
    process({ mark, store: service('TransactRecord', { operation: 'Update' }) }, [
      'start > mark',
      'mark > store',
      'store > end',
    ]),
    {},
    found,
  );
  // This step has no input field to wait for, so pressing is repeated until the button exists.
  await vi.waitFor(() => press('Finish'));
  await isOver();
  await vi.waitFor(async () => expect(await storedRows('TITLE')).toEqual(['new']));
  OperationManager.undo();
  // Undoing sends a transaction of its own. The row with "new" stays in the list, and the one with
  // "old" follows it.
  await vi.waitFor(async () => expect(await storedRows('TITLE')).toEqual(['new', 'old']));
});

test('nested workflows: each stores its own records at its own end, and hands its result to the parent', async () => {
  // The step names are the same as in other processes and partly as in the parent, which does no
  // harm: the nested workflow has its own state.
  const inside = process({ ask: form('BODY'), store: service('TransactRecord') }, [
    'start > ask',
    'ask > store',
    'store > end',
  ]);
  // The nested result goes from its "recordSet" to "inner" at the parent. The form "last" reads it
  // from there, so APN is added to the nested record and not to the outer one.
  await world.start(
    process(
      {
        first: form('TITLE'),
        store: service('TransactRecord'),
        nested: {
          as: 'transaction',
          params: { ResourceName: NOTES, nestedStoreSource: 'recordSet', nestedStoreDestination: 'inner' },
          inside,
        },
        last: form('APN', { StoreRecord: { StoreSource: 'inner' } }),
        storeAgain: service('TransactRecord', { operation: 'Update' }),
      },
      [
        'start > first',
        'first > store',
        'store > nested',
        'nested > last',
        'last > storeAgain',
        'storeAgain > end',
      ],
    ),
  );
  await enter('TITLE', 'outer');
  press('Next');
  await enter('BODY', 'inner');
  // While the nested workflow runs, its parent waits in this list; it is taken out again when the
  // nested one ends.
  expect(getParents()).toHaveLength(1);
  // Finish belongs to the nested workflow here and leads on to the parent's next form.
  press('Finish');
  expect((await field('APN')).value).toBe('');
  expect(getParents()).toHaveLength(0);
  // The outer record was queued before the nested one, but its workflow has not ended yet. So only
  // the nested row is on the service.
  await vi.waitFor(async () => expect(await storedRows('TITLE', 'BODY', 'APN')).toEqual([' inner ']));

  // Back leads past the nested workflow to the last step of this one.
  press('Back');
  expect((await field('TITLE')).value).toBe('outer');
  press('Next');
  await enter('APN', '7');
  press('Finish');
  await isOver();
  // At the parent's end its queue follows in order: first the outer record, then the nested one
  // again, now with APN. "outer" is followed by two blanks for the empty BODY and APN.
  await vi.waitFor(async () =>
    expect(await storedRows('TITLE', 'BODY', 'APN')).toEqual([' inner ', 'outer  ', ' inner 7']),
  );
});

test('a nested workflow begins with a record of its own, also where the parent’s lies beside it', async () => {
  const inside = process({ ask: form('TITLE,BODY') }, ['start > ask', 'ask > end']);
  // Puts the parent's records at "outer" in the state of the nested workflow, next to the nested
  // workflow's own "recordSet".
  const beside = { StoreSource: 'recordSet', StoreDestination: 'outer' };
  const nested = {
    as: 'transaction',
    params: { ResourceName: NOTES, StoreRecord: beside },
    inside,
  } as const;
  await world.start(process({ ask: form('TITLE'), nested }, ['start > ask', 'ask > nested', 'nested > end']));
  await enter('TITLE', 'outer');
  press('Next');
  await field('BODY');
  // Both workflows have a field TITLE, so waiting for BODY first makes sure that the nested form
  // is there. Its title is empty, while the parent's record still says "outer".
  expect((await field('TITLE')).value).toBe('');
  expect(getCurrentState()?.outer.getByIndex(0).val('TITLE')).toBe('outer');
});

test('a nested workflow can’t replace what its parent goes on by', async () => {
  const inside = process({ ask: form('BODY') }, ['start > ask', 'ask > end']);
  // The parent's ways between its steps are kept under this name. If the result took their place,
  // the parent couldn't find "last" after the nested workflow.
  const result = { nestedStoreSource: 'recordSet', nestedStoreDestination: 'sequenceFlows' };
  await world.start(
    process(
      {
        nested: { as: 'transaction', params: { ResourceName: NOTES, ...result }, inside },
        last: form('TITLE'),
      },
      ['start > nested', 'nested > last', 'last > end'],
    ),
  );
  await field('BODY');
  press('Finish');
  // That this form comes up shows that the way "nested > last" is still known.
  await field('TITLE');
  press('Finish');
  await isOver();
});

test('closing a nested workflow leads back to the parent; what was queued there is kept', async () => {
  // The nested workflow stores nothing itself. The parent stores only after it, so leaving it must
  // not cost the parent's answers.
  const inside = process({ ask: form('BODY') }, ['start > ask', 'ask > end']);
  await world.start(
    process(
      {
        first: form('TITLE'),
        nested: { as: 'transaction', params: { ResourceName: NOTES }, inside },
        store: service('TransactRecord'),
      },
      ['start > first', 'first > nested', 'nested > store', 'store > end'],
    ),
  );
  await enter('TITLE', 'kept');
  press('Next');
  // From the first step of the nested workflow the way back leads into the parent.
  await field('BODY');
  // The phone's own way back would end the app, with what was entered before.
  document.dispatchEvent(new Event('backbutton'));
  expect((await field('TITLE')).value).toBe('kept');
  press('Next');
  await enter('BODY', 'x');
  // Leaves the nested workflow after something was typed in it, which brings up the question. Only
  // the nested one is given up.
  close();
  answerQuestion('Leave');
  expect((await field('TITLE')).value).toBe('kept');
  // No parent is waiting any more, and one entry is left in OnFinish, for the workflow that still
  // runs.
  expect([getParents().length, OnFinish.length]).toEqual([0, 1]);
  // A form that is left open would listen and ask for ever.
  expect(Object.keys(StoreManager.get('QEL.RF') ?? {})).toHaveLength(1);
  press('Next');
  await field('BODY');
  press('Finish');
  await isOver();
  // The list has to be empty after the end, or a later workflow would begin with what this one
  // left.
  expect(OnFinish).toEqual([]);
  // The parent's record is stored once, although the way to the nested workflow was taken three
  // times.
  await vi.waitFor(async () => expect(await storedRows('TITLE')).toEqual(['kept']));
});

test('a failed step says so, leads back, and is tried again', async () => {
  // The script builds the condition from the current answer: "none" gives APN = 'none'. It is
  // evaluated again at each try, so a corrected answer asks for another parcel.
  const query = {
    Service: 'GetQuery',
    ConnectionId: 'MX',
    ResourceName: 'Wrenford.Public.Property/Parcels',
    ErrorMessage: 'There is no such parcel',
    fields: 'APN',
    Query: { Script: `"APN = '" + record.val('APN') + "'"` },
    StoreRecord: { StoreDestination: 'found' },
  };
  await world.start(
    process({ ask: form('APN'), find: service('QueryWrapper', query), show: form('BODY') }, [
      'start > ask',
      'ask > find',
      'find > show',
      'show > end',
    ]),
  );
  await enter('APN', 'none');
  press('Next');
  await vi.waitFor(() =>
    expect(document.querySelector('.step-error')?.textContent).toMatch('There is no such parcel'),
  );
  // A step that failed offers no Next; the only way is back to the answer that caused it.
  expect(buttons()).toEqual(['Back']);
  press('Back');
  await enter('APN', '11-114-18');
  // Keeps the query's answer back until letGo, so the test can leave the step while the request is
  // still under way.
  const answers = holdRequests(/GetQuery/i);
  press('Next');
  await vi.waitFor(() => expect(buttons()).toEqual(['Back']));
  press('Back');
  // This answer comes for a step that the user has already left. It must not move the workflow
  // away from the form.
  answers.letGo();
  expect((await field('APN')).value).toBe('11-114-18');
  await world.control({ mend: true, offline: true });
  press('Next');
  // Without a connection the step goes on waiting, and shows no step-error as it did for the
  // parcel that wasn't found.
  await vi.waitFor(() =>
    expect(document.querySelector('.panel-loading')?.textContent).toMatch('There is no connection'),
  );
  expect(buttons()).toEqual(['Back']);
  await world.control({ mend: true });
  // Nobody presses a button here: once the service can be reached again, the waiting query goes on
  // by itself and leads to the next form.
  expect(await vi.waitUntil(() => document.querySelector('#BODY'))).toBeTruthy();
  expect(getCurrentState()?.found.getByIndex(0).val('APN')).toBe('11-114-18');
});

test('a form behind a query that has found nothing makes a record of the layer that was asked', async () => {
  // With a minimum of 0 an empty result is no failure, so the workflow reaches the form with no
  // record at all. The form has to make one from the layer of the query.
  const find = service('QueryWrapper', {
    Service: 'GetQuery',
    ConnectionId: 'MX',
    ResourceName: '$(USER)/Notes',
    Query: "TITLE = 'none'",
    minRecords: { Value: '0' },
  });
  const way = ['start > find', 'find > ask', 'ask > store', 'store > end'];
  // Whoever corrects what a query finds can't know that there is nothing yet.
  const store = service('TransactRecord', { operation: 'Update' });
  await world.start(process({ find, ask: form('TITLE'), store }, way));
  await enter('TITLE', 'first of all');
  press('Finish');
  await isOver();
  await vi.waitFor(async () => expect(await storedRows('TITLE')).toEqual(['first of all']));
  // The layer was given with an alias, and the transaction has to name the resolved one.
  expect((await world.state()).transactions[0].xml).toContain(`resource="${NOTES}"`);
});

test('what no layer can take is not said to be saved: the answers stay', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const way = ['start > ask', 'ask > store', 'store > end'];
  // The record has an empty layer name, so no resource with a transaction client is found for it.
  // TransactRecord then reports a failure before it puts anything in the queue.
  await world.start(
    process({ ask: form('TITLE'), store: service('TransactRecord') }, way),
    {},
    recordsOf({ _QEL_ID: 'x' }, ''),
  );
  await enter('TITLE', 'kept');
  press('Finish');
  // The text comes from the step's own failure. It shows while the workflow still runs, so the way
  // back to the answers is open.
  await vi.waitFor(() =>
    expect(document.querySelector('.step-error')?.textContent).toMatch('can’t be saved'),
  );
  press('Back');
  expect((await field('TITLE')).value).toBe('kept');
});

test('what a command reports is kept as it is in a place of its own; only records take the place of records', async () => {
  // The command tells its result through an event, and the result is a plain object, not a record
  // set.
  publish(
    'Qel.Test.Scanner' as string,
    class {
      commandExecuted = new QelEvent<unknown>();
      exec = () => this.commandExecuted._notify({ value: '4711' });
    },
  );
  // Makes a step that runs the same command and differs only in where its result goes.
  const scan = (StoreDestination: string) =>
    service('CommandWrapper', {
      commandName: 'Qel.Test.Scanner',
      StoreRecord: { StoreSource: 'recordSet', StoreDestination },
    });
  // The parameter "code" is itself read from the state: "code.value" leads into the object that
  // the first scan has left there, so the script gets "4711".
  const copy = service('ExternalScriptWrapper', {
    StoreRecord: { StoreSource: 'recordSet', StoreDestination: 'note' },
    code: { StoreSource: 'code.value' },
    script: "record.val('TITLE', params.code); callback(record)",
  });
  // The first scan puts its object in the free place "code", and the script's record goes to
  // "note". The second scan aims at "note" too, but an object must not replace the records there.
  await world.start(
    process(
      {
        one: scan('code'),
        copy,
        two: scan('note'),
        ask: form('TITLE', { StoreRecord: { StoreSource: 'note' } }),
      },
      ['start > one', 'one > copy', 'copy > two', 'two > ask', 'ask > end'],
    ),
  );
  // TITLE can be read from "note" only if the second scan has left the record in place.
  expect((await field('TITLE')).value).toBe('4711');
});

test('with data on the device, processes and forms are found by whole addresses too', async () => {
  // Gives the whole address of a file on the service, in place of its path in the repository.
  const address = (file: string) => world.address('GetFile.aspx', { File: file });
  await world.putFile('Wrenford.Public/Forms/Far.xml', '<Data><Field Name="TITLE" Type="TextBox"/></Data>');
  const far = form('', { InputValidatorPath: address('Wrenford.Public/Forms/Far.xml') });
  const { fileName } = await world.putProcess(process({ far }, ['start > far', 'far > end']));
  // Calls the last function among the arguments, whatever the call looks like, with an empty
  // response. No file can be read this way.
  const refuse = (...call: any[]) => call.findLast((each) => typeof each === 'function')({ Response: {} });
  // Inherits everything else from the usual connection. Since both reading calls refuse, the
  // process and the form can only load if whole addresses don't go through them.
  Connections.LOCAL = Object.assign(Object.create(Connections.MX), { getJson: refuse, getFile: refuse });
  try {
    new StartWrapper({ fileName: address(fileName), ResourceName: NOTES, ConnectionId: 'LOCAL' }).exec();
    await field('TITLE');
  } finally {
    // Must be taken away even if the test fails: TransactRecord, for one, prefers LOCAL wherever
    // such a connection exists, which would change the tests that follow.
    delete Connections.LOCAL;
  }
});

test('on a slow line the panel opens at once, and whoever closes it has not waited for the workflow', async () => {
  const { fileName } = await world.putProcess(process({ ask: form('TITLE') }, ['start > ask', 'ask > end']));
  // The pattern matches any address, so nothing loads until letGo. It is set after the process was
  // put on the service, which needs requests itself.
  const files = holdRequests(/./);
  const start = new StartWrapper({ fileName, ResourceName: NOTES }, null, 'Photo');
  const ended = vi.fn();
  start.ended.addCallback(ended);
  start.exec();
  const panel = await vi.waitUntil(() => document.querySelector('.panel'));
  expect(panel.textContent).toMatch(/Photo.*Loading/);
  panel.querySelector<HTMLElement>('[aria-label=Close]')!.click();
  // Closing during loading tells the listeners once, at the time of the click, that the workflow
  // was not finished.
  expect(ended.mock.calls.map(([{ isFinished }]) => isFinished)).toEqual([false]);
  files.letGo();
  // That something does not happen can't be waited for, so the test gives the late files a second
  // in which they could wrongly open the workflow.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect([getCurrentState(), document.querySelector('.panel')]).toEqual([null, null]);
  // The same start object works again after it was closed, and with one panel only.
  start.exec();
  await field('TITLE');
  expect(document.querySelectorAll('.panel')).toHaveLength(1);
});

test('who starts the same workflow for another parcel, while the first start still loads, works on that one', async () => {
  const { fileName } = await world.putProcess(process({ ask: form('APN') }, ['start > ask', 'ask > end']));
  const files = holdRequests(/./);
  const ended = vi.fn();
  // Both starts ask for the same file while the requests are held, so the second overtakes the
  // first before either has a form.
  for (const APN of ['1', '2']) {
    const start = new StartWrapper({ fileName, ResourceName: NOTES });
    start.ended.addCallback(({ isFinished }) => ended(APN, isFinished));
    start.exec(recordsOf({ APN }));
    await vi.waitUntil(() => document.querySelector('.panel'));
  }
  // The first start is told at once that it is not finished. The second has reported nothing, as
  // it still loads.
  expect(ended.mock.calls).toEqual([['1', false]]);
  files.letGo();
  // Once the files arrive, they must serve the record of the second start.
  expect((await field('APN')).value).toBe('2');
  expect(document.querySelectorAll('.panel')).toHaveLength(1);
});

test('a command may start a workflow within a step, which is as it was afterwards', async () => {
  const outer = process({ ask: form('TITLE') }, ['start > ask', 'ask > end']);
  const inner = process({ ask: form('BODY') }, ['start > ask', 'ask > end']);
  await world.start(outer);
  await enter('TITLE', 'typed');
  // Keeps the element itself. Later checks then show that the same form has come back, and not a
  // new one filled with the same answer.
  const entered = await field('TITLE');
  // A panel that is covered stays in the page with aria-hidden set to true, so being in the page
  // says nothing about being visible.
  const isShown = () => !entered.closest('[aria-hidden="true"]');
  // With isNested the second workflow runs on top of the first. Without it, it would take the
  // first one's place.
  const start = await world.start(inner, { isNested: 'true' });
  await field('BODY');
  expect(isShown()).toBe(false);
  press('Finish');
  await vi.waitFor(() => expect(isShown()).toBe(true));
  expect(entered.value).toBe('typed');

  // The second round ends by leaving and not by finishing. The outer step has to come back in both
  // cases.
  start.exec();
  await enter('BODY', 'x');
  close();
  answerQuestion('Leave');
  await vi.waitFor(() => expect(isShown()).toBe(true));
  // The outer workflow must still be able to end in the usual way after both rounds.
  press('Finish');
  await isOver();
});

test('what runs stays until the next one is there, and its answers until the user lets them go', async () => {
  const one = process({ ask: form('TITLE') }, ['start > ask', 'ask > end']);
  const other = process({ ask: form('BODY') }, ['start > ask', 'ask > end']);
  await world.start(one, { isNested: 'true' });
  await field('TITLE');
  // There is no such file, so this start fails while another workflow is running. The failure is
  // told in a toast and to the listener, and the running form stays.
  const missing = new StartWrapper({ fileName: 'Wrenford.Public/Workflows/None.xml', ResourceName: NOTES });
  const failed = vi.fn();
  missing.ended.addCallback(failed);
  missing.exec();
  await vi.waitFor(() => expect(document.querySelector('.toast')?.textContent).toMatch('can’t be started'));
  expect(failed).toHaveBeenCalledOnce();
  await field('TITLE');

  const { fileName } = await world.putProcess(other);
  // Held back so that the user can go on typing in the old workflow while the next one loads.
  const files = holdRequests(/./);
  const next = new StartWrapper({ fileName, ResourceName: NOTES });
  next.exec();
  await enter('TITLE', 'while it loads');
  files.letGo();
  // The question comes only after the files have arrived, since until then nothing has to give
  // way.
  await vi.waitUntil(() => document.querySelector('dialog'));
  // Going on keeps the running workflow and the text that was typed during loading.
  answerQuestion('Go on');
  expect((await field('TITLE')).value).toBe('while it loads');
  // Started twice in a row, as by a double tap. It must come to one form and not to two.
  next.exec();
  next.exec();
  await vi.waitUntil(() => document.querySelector('dialog'));
  answerQuestion('Leave');
  await field('BODY');
  expect(document.querySelector('#TITLE')).toBeNull();
  expect(document.querySelectorAll('#BODY')).toHaveLength(1);
  // The old workflow was replaced and not put below the new one: no parent waits, and OnFinish has
  // one entry, not two.
  expect([getParents(), OnFinish.length]).toEqual([[], 1]);
  // The form of the workflow that was left is gone from the store as well.
  expect(Object.keys(StoreManager.get('QEL.RF') ?? {})).toHaveLength(1);
});

test('a start that is used again begins with its own parameters, and not with those of the last time', async () => {
  const { fileName } = await world.putProcess(process({ ask: form('TITLE') }, ['start > ask', 'ask > end']));
  // The same connection under a second name: requests work as before, but the state shows which
  // name was used.
  Connections.OTHER = Connections.MX;
  try {
    const start = new StartWrapper({ fileName, ResourceName: NOTES });
    await world.start(process({ ask: form('BODY') }, ['start > ask', 'ask > end']), {
      ConnectionId: 'OTHER',
    });
    await field('BODY');
    // Started while the workflow on OTHER is running. As this start names no connection itself, it
    // takes over the one of the running workflow.
    start.exec({ more: 'x' });
    await field('TITLE');
    expect(getCurrentState()).toMatchObject({ ConnectionId: 'OTHER', passedParams: { more: 'x' } });
    press('Finish');
    await isOver();
    // Now nothing is running and nothing is passed. If the last run had been written into the
    // start's own parameters, OTHER and "more" would turn up again.
    start.exec();
    await field('TITLE');
    expect(getCurrentState()).toMatchObject({ ConnectionId: 'MX' });
    expect(getCurrentState()?.passedParams).not.toHaveProperty('more');
  } finally {
    delete Connections.OTHER;
  }
});

test('texts and tables among the parameters reach the steps, also a text that looks like an alias without an end', async () => {
  // The "$(5" is never closed as an alias, and the text also contains a complete one. Both must
  // arrive as they were typed.
  const text = 'He said $(5 and $(USER)';
  // The transfer reads the parcel and writes to a copy of the note at "made.note". Its lists go
  // together by position: APN goes to AUDIO_BODY, OWNER into the object of IMAGE_BODY at a.b, and
  // the third entry writes the fixed "x" to TITLE. The first two entries of ",,x" are empty, so
  // those values are read from the record.
  await world.start(
    process(
      {
        make: service('CreateRecordWrapper', {
          ResourceName: '$(USER)/Notes',
          Fields: { APN: '$(APN)', BODY: '$(_PARAMS.TextNote)', TITLE: 'On $(APN), $(COUNT)' },
          StoreRecord: { storesource: 'recordSet', StoreDestination: 'made.note' },
        }),
        change: service('ExternalScriptWrapper', {
          StoreRecord: { StoreSource: 'made.note', StoreDestination: 'made.note' },
          script: "record.val('NOTETYPE', params.TextNote.length + ''); callback(record)",
        }),
        copy: service('TransformRecordWrapper', {
          StoreRecord: { StoreDestination: 'made.note' },
          FieldsToTransform: 'APN, OWNER,OWNER',
          ValuesToInsert: ',,x',
          FieldDestinations: 'AUDIO_BODY, IMAGE_BODY.a.b, TITLE',
        }),
        show: form('BODY', {
          StoreRecord: { StoreSource: 'made.note' },
          RightButtonText: 'Save it now',
          hideFields: { StoreSource: 'nothing.there' },
        }),
      },
      ['start > make', 'make > change', 'change > copy', 'copy > show', 'show > end'],
    ),
    { TextNote: text },
    recordsOf({ APN: '7', COUNT: 3, OWNER: 'Ida' }, 'Wrenford.Public.Property/Parcels'),
  );
  // The text went through the alias _PARAMS.TextNote, and its own "$(USER)" must not be resolved
  // afterwards.
  expect((await field('BODY')).value).toBe(text);
  const note = getCurrentState()?.made.note.getByIndex(0);
  expect(note.getResourceName()).toBe(NOTES);
  // TITLE was "On 7, 3" when the note was made, until the transfer put "x" there. NOTETYPE is
  // "23", the length of the text as the script has seen it.
  expect(['APN', 'TITLE', 'NOTETYPE', 'AUDIO_BODY', 'IMAGE_BODY'].map((name) => note.val(name))).toEqual([
    '7',
    'x',
    String(text.length),
    '7',
    { a: { b: 'Ida' } },
  ]);
  // The usual Finish has this text instead, taken from the step's RightButtonText.
  press('Save it now');
  await isOver();
});

test('a step comes in the usual panel where its own doesn’t exist, and one that fails before it is shown leaves none behind', async () => {
  // There is no container "sidebar" for the second step, and no class for the third. The one is
  // shown in the usual panel, the other fails before it has anything to show.
  const steps = {
    first: form('TITLE'),
    second: form('BODY', { SurfaceContainerType: 'sidebar' }),
    third: { params: { ClassName: 'RenderWrapper', RenderClass: 'Nothing' } },
  };
  await world.start(process(steps, ['start > first', 'first > second', 'second > third', 'third > end']));
  await field('TITLE');
  press('Next');
  await field('BODY');
  press('Next');
  await vi.waitUntil(() => document.querySelector('.step-error'));
  // Counts after the error is shown: the failed step must not leave an empty panel next to the one
  // with the message.
  expect(document.querySelectorAll('.panel')).toHaveLength(1);
});

test.each([
  ['a class that does not exist', { as: 'task', params: { ClassName: 'Nothing' } }, 'can’t be shown'],
  ['a step without a class', { as: 'task' }, 'can’t be shown'],
  [
    'a step without a way on',
    service('ExternalScriptWrapper', { script: 'callback(record)' }),
    'doesn’t say how it goes on',
    '',
  ],
  ['a gateway without a way out', { as: 'exclusiveGateway' }, 'doesn’t say how it goes on'],
  ['a script that never tells its end', service('ExternalScriptWrapper', { script: '1' }), 'has not told'],
  ['a script that fails', service('ExternalScriptWrapper', { script: 'nothing()' }), 'This step failed'],
  ['a command that does not exist', service('CommandWrapper', { commandName: 'Qel.None' }), 'can’t be done'],
  ['an element of an unknown kind', { as: 'userTask' }, 'can’t be shown'],
  ['a circle', service('ExternalScriptWrapper', { script: 'callback(record)' }), 'in a circle', 'broken'],
] as const)('%s ends in a message with a way back', async (_what, element, message, next: string = 'end') => {
  // Keeps the output of the tests free of the errors that these cases bring about.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // An empty "next" leaves the step without any way on, since the default applies only where the
  // value is undefined. The condition false closes the only way out of the gateway. The circle is
  // reported in spite of it, as the step there is no gateway.
  const way = ['start > ask', 'ask > broken', ...(next ? [`broken > ${next}: false`] : [])];
  // The start's parameters contain a ClassName too. A step without a class of its own must not
  // take this one.
  const passed = { ClassName: 'Qel.Cookbook.Stator.StartWrapper' };
  await world.start(process({ ask: form('TITLE'), broken: element as any }, way), passed);
  await field('TITLE');
  // The first form has a single button, and its text differs from case to case.
  press(buttons()[0]!);
  await vi.waitFor(() => expect(document.querySelector('.step-error')?.textContent).toMatch(message));
  press('Back');
  await field('TITLE');
});

test('where nothing follows the step that stores, the workflow ends there', async () => {
  const steps = { ask: form('TITLE'), store: service('TransactRecord') };
  await world.start(process(steps, ['start > ask', 'ask > store']));
  await enter('TITLE', 'stored');
  // The button says Next here, while it says Finish where a way leads from the storing step to an
  // end. That the workflow may stop at this step comes from mayBeLast in TransactRecord.
  press('Next');
  await isOver();
  await vi.waitFor(async () => expect(await storedRows('TITLE')).toEqual(['stored']));
});

test('a careless process can neither take the workflow’s own data away nor leave it running for ever', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Used with "tasks" and "run", two names under which the workflow keeps data of its own.
  const to = (StoreDestination: string) => ({ StoreRecord: { StoreDestination } });
  const way = ['start > first', 'first > second', 'second > third', 'third > end'];
  await world.start(
    process({ first: form('TITLE', to('tasks')), second: form('BODY', to('run')), third: form('APN') }, way),
  );
  await field('TITLE');
  press('Next');
  await field('BODY');
  press('Next');
  await field('APN');
  // The third step is reached and "run" still has a value, so neither destination has broken the
  // workflow.
  expect(getCurrentState()).toMatchObject({ run: expect.anything(), wfsID: 'third' });
  press('Finish');
  await isOver();

  // With no steps at all, the workflow has to end by itself and report that it is finished.
  const start = await world.start(process({}, ['start > end']));
  const ended = vi.fn();
  start.ended.addCallback(ended);
  await vi.waitFor(() => expect(ended).toHaveBeenCalledWith({ isFinished: true }, expect.anything()));
  expect(getCurrentState()).toBeFalsy();
});

test('a double tap on Next counts once, and a step that fails at its end can be closed again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Shared by the three steps, so only the very first call of end fails and later ones succeed.
  let tries = 0;
  publish(
    'Qel.Test.Shaky',
    class {
      render = (element: HTMLElement) => element;
      end(callback: () => void) {
        tries += 1;
        if (tries === 1) throw new Error('Not yet');
        callback();
      }
    },
  );
  const shaky = { params: { ClassName: 'RenderWrapper', RenderClass: 'Qel.Test.Shaky' } };
  const way = ['start > first', 'first > second', 'second > third', 'third > end'];
  await world.start(process({ first: shaky, second: shaky, third: shaky }, way));
  await vi.waitFor(() => press('Next'));
  // The failed end leaves the workflow at its step, and the next press tries the same step again.
  expect(getCurrentState()?.wfsID).toBe('first');
  press('Next');
  expect(getCurrentState()?.wfsID).toBe('second');
  // The second tap falls on what has come to the place of the first.
  const tap = (name: string) =>
    [...document.querySelectorAll(BUTTONS)]
      .find((button) => button.textContent === name)!
      .dispatchEvent(new MouseEvent('click', { detail: 1 }));
  // The first tap leads from the second step to the third. The next one comes in the same moment
  // and hits Finish, so it must not count: the workflow would end before the third step was seen.
  tap('Next');
  tap('Finish');
  expect(getCurrentState()?.wfsID).toBe('third');
});

test('records don’t wait in a group that somebody else has open when the workflow ends', async () => {
  await world.start(
    process({ ask: form('TITLE'), store: service('TransactRecord') }, [
      'start > ask',
      'ask > store',
      'store > end',
    ]),
  );
  await enter('TITLE', 'Gate');
  // Opened by somebody else just before the end. If the workflow's records were put into this
  // group and it stayed open, they would not be sent.
  OperationManager.beginOperationGroup('a shape');
  press('Finish');
  await isOver();
  await vi.waitFor(async () => expect(await storedRows('TITLE')).toEqual(['Gate']));
  // The foreign group has been closed as well, so nothing else keeps waiting in it.
  expect(OperationManager.isGroupOpen()).toBe(false);
});

/** A workflow that asks for a title and stores it with a photo. */
const startPhotoNote = (params = {}) =>
  world.start(
    process(
      {
        ask: form('TITLE'),
        take: service('ExternalScriptWrapper', {
          script: "record.val('IMAGE_BODY', 'data:image/png;base64,aGVsbG8='); callback(record)",
        }),
        store: service('TransactRecord'),
      },
      ['start > ask', 'ask > take', 'take > store', 'store > end'],
    ),
    { showConfirmation: 'true', finishMessage: 'The note is saved', ...params },
  );

test('without a network a workflow ends like any other; its photo is on the service later, once', async () => {
  const done = vi.fn();
  publish(
    'Qel.Test.Done',
    class {
      exec = done;
    },
  );
  // The second name in the list is not published. It must not keep the first one from being
  // called, nor the workflow from ending.
  await startPhotoNote({ onFinish: 'Qel.Test.Done, Qel.Test.None' });
  await enter('TITLE', 'Offline');
  // The connection is cut after the workflow has loaded, so only the storing is affected.
  await world.control({ offline: true });
  press('Finish');
  await isOver();
  // The message of the process comes first, followed by the note that the data will be sent later.
  await vi.waitFor(() =>
    expect(document.querySelector('.toast.is-done')?.textContent).toMatch(/^The note is saved.*will be sent/),
  );
  await world.control({ mend: true });
  OperationManager.dequeue();
  // The size follows from the data address: 8 characters in base64 make 6 bytes, less one for the
  // "=" at the end, which gives 5. A single entry shows that the photo was sent once.
  await vi.waitFor(async () =>
    expect((await world.state()).media).toMatchObject([{ type: 'image/png', size: 5 }]),
  );
  expect(await storedRows('TITLE')).toEqual(['Offline']);
  expect(done).toHaveBeenCalledOnce();
});

test('what a full device can not keep is not called saved before the service has it', async () => {
  // Throws the error that a browser raises when its storage is full.
  const full = () => {
    throw new DOMException('Full', 'QuotaExceededError');
  };
  // Both ways of keeping data fail, each in its own manner: put rejects its promise, and setItem
  // throws at once.
  const stores = [
    vi.spyOn(BrowserTextStore.prototype, 'put').mockImplementation(async () => full()),
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(full),
  ];
  await startPhotoNote();
  await enter('TITLE', 'No room');
  await world.control({ offline: true });
  press('Finish');
  const notices = () => [...document.querySelectorAll('.toast')].map(({ textContent }) => textContent);
  await vi.waitFor(() =>
    expect(notices()).toContainEqual(expect.stringContaining('open until they are sent')),
  );
  // The notice of success must be missing while the record exists only in the open page.
  expect(document.querySelector('.toast.is-done')).toBeNull();
  // The prototypes are shared by the whole page, so they get their own methods back before the
  // record is sent.
  for (const store of stores) store.mockRestore();
  await world.control({ mend: true });
  OperationManager.dequeue();
  await vi.waitFor(async () => expect(await storedRows('TITLE')).toEqual(['No room']));
});

test.each([
  ['with a network only that all is saved', true, /saved\.$/],
  ['without one also that it will be sent', false, /saved, and sent when/],
])('of what only the device has as yet, the notice says %s', async (_when, isOn, words) => {
  // Claims that one edit is waiting on the device without storing any. The wording of the notice
  // can then be tested with and without a network.
  const removeOutbox = addOutbox({
    countWaiting: () => 1,
    listWaiting: async () => [],
    listUnaccepted: () => [],
    send: async () => true,
    retry: () => {},
    discard: () => {},
    changed: new QelEvent<void>(),
  });
  const steps = { ask: form('TITLE'), store: service('TransactRecord') };
  const content = process(steps, ['start > ask', 'ask > store', 'store > end']);
  await world.start(content, { showConfirmation: 'true' });
  await enter('TITLE', 'On the device');
  switchOnline(isOn);
  press('Finish');
  const notice = await vi.waitUntil(() => document.querySelector('.toast.is-done'));
  // The outbox and the connectivity are put back before the comparison, so that a wrong text
  // doesn't disturb the tests that follow. The notice is held as an element and can still be read.
  removeOutbox();
  switchOnline(true);
  expect(notice.textContent).toMatch(words);
});

test('a workflow that has asked nothing doesn’t speak of answers', async () => {
  const steps = { store: service('TransactRecord') };
  await world.start(process(steps, ['start > store', 'store > end']), { showConfirmation: 'true' });
  // No form is shown, so the workflow runs from its start to this notice without any input.
  const notice = await vi.waitUntil(() => document.querySelector('.toast.is-done'));
  expect(notice.textContent).not.toContain('answers');
});

test('a step in a modal makes room for another one, and comes back', async () => {
  await world.start(
    process({ ask: form('TITLE', { SurfaceContainerType: 'Modal' }) }, ['start > ask', 'ask > end']),
  );
  const title = await field('TITLE');
  // A click beside the modal must not close it, or the answers would be lost; the checks below
  // need the form to be there still.
  document.querySelector<HTMLElement>('.modal-cover')!.click();
  const other = new ModalSurface({ id: 'recorder' });
  other.render(document.createElement('p'), () => other.show());
  const isShown = () => !title.closest('[aria-hidden="true"]');
  // The second modal hides the first one but leaves it in the page, so its field and what it holds
  // are kept.
  expect(isShown()).toBe(false);
  // Removing the upper modal has to bring the step back without any further call.
  other.remove();
  await vi.waitFor(() => expect(isShown()).toBe(true));
});
