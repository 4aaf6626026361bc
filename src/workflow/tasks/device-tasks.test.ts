/*
 * Runs small workflows in a real page and checks what the tasks leave in the records, on the
 * screen and in the console. Each test gets a fresh world, starts a process made of forms and the
 * task in question, and then acts as the user would, through `field`, `press`, `tap` and
 * `showPlace`. Afterwards it reads the fields or the current state. A few tests need no workflow
 * and call `RunActivityType`, `TransformRecord` or `tableOf` directly.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import {
  form,
  NOTES,
  openWorkflowWorld,
  process,
  recordsOf,
  service,
  type WorkflowWorld,
} from '../../../testing/workflow-world.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { publish } from '../../foundation/names/names.ts';
import { Point } from '../../geometry/point.ts';
import { RunActivityType } from '../launcher/run-activity-type.ts';
import { getCurrentState } from '../state/current-state.ts';
import { tableOf } from './parameters.ts';
import { TransformRecord } from './transform-record.ts';

let world: WorkflowWorld;

beforeEach(async () => {
  world = await openWorkflowWorld();
});

/**
 * Waits until the field is in the page, which also tells that its step has come up. The id of the
 * input is the name of the field.
 */
const field = (name: string) => vi.waitUntil(() => document.querySelector<HTMLInputElement>(`#${name}`));
/**
 * Taps the last button on the right of a panel that is not hidden. It doesn't wait and throws if
 * there is none, so a test awaits a field of the step first.
 */
const press = () =>
  [...document.querySelectorAll<HTMLElement>('.panel[aria-hidden=false] .block-right .command-item')]
    .at(-1)!
    .click();

/** Asks for a title, does something by itself, and shows what came of it. */
const around = (element: object, shown: string) =>
  process({ ask: form('TITLE'), act: element, show: form(shown) }, [
    'start > ask',
    'ask > act',
    'act > show',
    'show > end',
  ]);

test('a scanned code stands in the record; without one the user is back where the scan began', async () => {
  // The scanner reads this variable at each scan, so assigning a new answer changes what the next
  // scan gives.
  let answer = { text: '', cancelled: true };
  // Answers at once, while the scan is still being started, so the task has to be listening by
  // then.
  const scan = vi.fn((done: (result: object) => void) => done(answer));
  vi.stubGlobal('cordova', { plugins: { barcodeScanner: { scan } } });
  await world.start(around({ params: { ClassName: 'BarcodeReader' } }, 'BARCODE'));
  await field('TITLE');
  press();
  await vi.waitFor(() => expect(scan).toHaveBeenCalledOnce());
  await vi.waitFor(() => expect(getCurrentState()?.type).toBe('createNewSurfaceContainer'));
  // Being back at 'ask' is what tells a cancelled scan from a failed or a finished one.
  expect(getCurrentState()?.wfsID).toBe('ask');
  answer = { text: '4471', cancelled: false };
  await field('TITLE');
  press();
  expect((await field('BARCODE')).value).toBe('4471');
  vi.unstubAllGlobals();
});

test('the workflow of an activity type runs within a step, which goes on when it is finished', async () => {
  // The file bears the name that `atKeyValue` gives below, because the workflow is found by that
  // key.
  await world.putFile(
    'Wrenford.Public/Workflows/Visit7.xml',
    `<d xmlns:bpmn="b" xmlns:ext="e" xmlns:xsi="x"><bpmn:process>${process({ inner: form('BODY') }, ['start > inner', 'inner > end'])}</bpmn:process></d>`,
  );
  const element = service('RunActivityTypeWrapper', {
    atKeyValue: 'Visit7',
    FieldName: 'APN',
    ResourceName: NOTES,
  });
  const way = ['start > visit', 'visit > show', 'show > end'];
  const start = await world.start(process({ visit: element, show: form('APN') }, way));
  // Listens to the outer workflow: the end of the inner one must lead on to 'show' and must not
  // count as the end of the whole.
  const ended = vi.fn();
  start.ended.addCallback(ended);
  await field('BODY');
  press();
  expect((await field('APN')).value).toBe('Visit7');
  expect(ended).not.toHaveBeenCalled();
});

test('a key that leads out of the folder of workflows starts none', () => {
  const command = new RunActivityType({ atKeyValue: '../../Elsewhere/Visit' });
  const heard = vi.fn();
  command.executed.addCallback(heard);
  command.exec();
  // Read directly after `exec`, without waiting: a refused key is answered before `exec` returns.
  expect(heard.mock.calls[0][0].error).toContain('There is no activity type');
});

test('what a command reports takes the place of the records only when it is one', async () => {
  // One report for each round. 'true' holds no records, so the old ones stay, while the set in
  // `value` replaces them.
  const reports: unknown[] = ['true', { value: recordsOf({ TITLE: 'new' }) }];
  publish(
    'Qel.Test.Reporter',
    class {
      executed = new QelEvent();
      exec() {
        // Reports while `exec` is still running, and takes whichever report is first in the list
        // at that time.
        this.executed._notify(reports[0]);
      }
    },
  );
  const element = service('CommandWrapper', { commandName: 'Qel.Test.Reporter' });
  const titles: unknown[] = [];
  while (reports.length > 0) {
    await world.start(around(element, 'BODY'), {}, recordsOf({ TITLE: 'old' }));
    await vi.waitFor(async () => expect((await field('TITLE')).value).toBe('old'));
    press();
    await field('BODY');
    titles.push(getCurrentState()?.recordSet.getByIndex(0)?.val('TITLE'));
    // Dropped only after the title was read. This moves the next round on to the second report and
    // ends the loop after it.
    reports.shift();
  }
  expect(titles).toEqual(['old', 'new']);
});

test("an address that comes out of the workflow's data acts with nobody's rights", async () => {
  // Keeps a real window from opening, and records the address instead.
  const opened = vi.spyOn(window, 'open').mockReturnValue(null);
  const title = 'PutFile.aspx?file=a&data=b';
  // Two ways for data to get into an address: a script that reads the record, and a path into the
  // parameters that the workflow was started with.
  const sources: Record<string, string>[] = [
    { Script: "record.val('TITLE')" },
    { StoreSource: 'passedParams.address' },
  ];
  for (const Url of sources) {
    const element = service('CommandWrapper', { commandName: 'Qel.Toolkit.Commands.OpenUrl', Url });
    await world.start(around(element, 'BODY'), { address: title }, recordsOf({ TITLE: title }));
    await field('TITLE');
    press();
    await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce());
    // The `$` matters: nothing may be added behind the address that came from the data.
    expect(opened.mock.lastCall![0]).toMatch(/PutFile\.aspx\?file=a&data=b$/);
    // Without this the second round would count two calls, and `toHaveBeenCalledOnce` would fail.
    opened.mockClear();
  }
  opened.mockRestore();
});

// A single blank counts as a value of its own, and ' null' with its leading blank gives a real
// null instead of the word. A blank within a text stays. No destination is configured, so the
// result is read from TITLE itself.
test.each([
  ['', 'Oak'],
  [' ', ''],
  [' null', null],
  ['Place Trap', 'Place Trap'],
])('a value to insert of "%s" gives %j', (ValuesToInsert, expected) => {
  const source = recordsOf({ TITLE: 'Oak' }).getByIndex(0)!;
  const seen = vi.fn();
  new TransformRecord({ FieldsToTransform: 'TITLE', ValuesToInsert }).exec(source, seen);
  expect(seen.mock.lastCall![0].val('TITLE')).toBe(expected);
});

test('a value to insert needs no field that it comes from', () => {
  const seen = vi.fn();
  // The lists belong together by position. The first place has no source field, so 'New' goes to
  // STATE. The second has no value to insert, so the 'Oak' of TITLE goes to BODY.
  const lists = { FieldsToTransform: ',TITLE', ValuesToInsert: 'New', FieldDestinations: 'STATE,BODY' };
  new TransformRecord(lists).exec(recordsOf({ TITLE: 'Oak' }).getByIndex(0)!, seen);
  const [target] = seen.mock.lastCall!;
  expect([target.val('STATE'), target.val('BODY')]).toEqual(['New', 'Oak']);
});

test('fields that no layer has are told to the author of the lists, and others are not', async () => {
  const told: string[] = [];
  for (const level of ['error', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation((text) => told.push(`${level} ${text}`));
  // By position: TITEL is read and unknown, NAME is written to and unknown, and APN is in order.
  // NONE gets the inserted x, so it is only written to and not read.
  const lists = {
    FieldsToTransform: 'TITEL,TITLE,APN,NONE',
    FieldDestinations: 'BODY,NAME',
    ValuesToInsert: ',,,x',
  };
  const steps = {
    copy: service('TransformRecordWrapper', lists),
    make: service('CreateRecordWrapper', {
      ResourceName: NOTES,
      Fields: { BODY: '$(APM), $(TITLE)', BODDY: '' },
    }),
    ask: form('TITLE'),
  };
  await world.start(process(steps, ['start > copy', 'copy > make', 'make > ask', 'ask > end']));
  await field('TITLE');
  // Keeps the level and the field of each message that names a step, as in 'error TITEL'. Other
  // console output doesn't match and is dropped.
  const slips = () =>
    told.flatMap(
      (text) => /^(\w+) .*step "\w+": .* has no field "(\w+)"/.exec(text)?.slice(1, 3).join(' ') ?? [],
    );
  // A field that is read but unknown is an error, one that can't be stored is a warning. It polls
  // because the messages may come after the form is shown.
  await expect.poll(slips).toEqual(['error TITEL', 'warn NAME', 'warn NONE', 'error APM', 'warn BODDY']);
  vi.restoreAllMocks();
});

// Members called VALUE or Value are fields of a table here, so the whole object is the table
// although the value beside it is only that member. A script gives its result, and a text is
// parsed as JSON.
test.each([
  [{ APN: '7', VALUE: 'x' }, 'x', { APN: '7', VALUE: 'x' }],
  [{ script: '({ APN: 7 })' }, { APN: 7 }, { APN: 7 }],
  ['{"Layer": []}', '{"Layer": []}', { Layer: [] }],
  [{ Value: 'x' }, 'x', { Value: 'x' }],
])('a parameter that is to be a table may be configured as %j', (configured, value, table) => {
  expect(tableOf(configured, value)).toEqual(table);
});

test('a place that is kept as a text is on the map when the user comes to it again', async () => {
  const where = {
    params: {
      ClassName: 'ModalMap',
      GeoType: 'POINT',
      ModalMapBinding: { outputFormat: 'GEOJSON', sketchField: 'BODY' },
    },
  };
  const content = process({ where, ask: form('TITLE') }, ['start > where', 'where > ask', 'ask > end']);
  await world.start(content, {}, recordsOf({ BODY: '{"type":"Point","coordinates":[-97.5,35.5]}' }));
  const next = await vi.waitUntil(() =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Next'),
  );
  await vi.waitUntil(() => document.querySelector('.step-hint'));
  // Nobody has touched the map, so an enabled button means that the text in BODY was read as a
  // place.
  expect(next.disabled).toBe(false);
});

/**
 * Unlike `press`, finds a button by its words and waits until it is visible and not disabled, as a
 * map step may hold Next back. A button that only has `aria-disabled` is still found.
 */
const tap = async (name: string) => {
  const button = await vi.waitUntil(() =>
    [...document.querySelectorAll<HTMLButtonElement>('button:enabled')].find(
      (each) => each.textContent?.trim() === name && each.checkVisibility(),
    ),
  );
  button.click();
};

/**
 * Waits for the pin, then clicks 60 pixels from the left and top edges of the map. This takes a
 * click with a position, which `element.click()` can't give.
 */
async function showPlace(): Promise<void> {
  const map = await vi.waitUntil(() => document.querySelector('.small-map-pin')?.closest('.small-map'));
  await userEvent.click(map!, { position: { x: 60, y: 60 } });
}

test('a place is still there when the user has gone back past the map and changed what comes before it', async () => {
  const steps = {
    ask: form('TITLE'),
    where: { params: { ClassName: 'ModalMap', GeoType: 'POINT' } },
    more: form('BODY'),
  };
  const way = ['start > ask', 'ask > where', 'where > more', 'more > end'];
  await world.start(process(steps, way), {}, recordsOf({ GEOMETRY: new Point(-97.5, 35.5) }));
  await field('TITLE');
  await tap('Next');
  await showPlace();
  // A function, so that it reads the state at the time of each call.
  const place = () => String(getCurrentState()!.recordSet!.getByIndex(0)!.val('GEOMETRY'));
  await tap('Back');
  await userEvent.fill(await field('TITLE'), 'Other');
  await tap('Next');
  // The first Next leaves the form, and this one leaves the map without touching it again.
  await tap('Next');
  await field('BODY');
  expect(place()).toMatch(/^POINT/);
  // The place the workflow started with would also be a POINT, so this line proves that the
  // clicked one was kept.
  expect(place()).not.toBe('POINT(-97.5 35.5)');
});

test('the place that was shown for one record is not given to the next', async () => {
  // The map reads its record from where the query puts it, and writes it back to the same place.
  const found = { StoreSource: 'found', StoreDestination: 'found' };
  // With '0_1' typed as the title, the query becomes _QEL_ID = '0_1', so the form decides which
  // record is found.
  const Query = { Script: `"_QEL_ID = '" + record.val('TITLE') + "'"` };
  const query = {
    Service: 'GetQuery',
    ResourceName: NOTES,
    Query,
    StoreRecord: { StoreDestination: 'found' },
  };
  const steps = {
    which: form('TITLE'),
    find: service('QueryWrapper', query),
    where: { params: { ClassName: 'ModalMap', GeoType: 'POINT', StoreRecord: found } },
    more: form('BODY'),
  };
  const way = ['start > which', 'which > find', 'find > where', 'where > more', 'more > end'];
  await world.start(process(steps, way));
  const place = () => String(getCurrentState()!.found.getByIndex(0).val('GEOMETRY'));
  await userEvent.fill(await field('TITLE'), '0_1');
  await tap('Next');
  await showPlace();
  await tap('Back');
  await userEvent.fill(await field('TITLE'), '0_2');
  await tap('Next');
  await vi.waitUntil(() => document.querySelector('.small-map-pin'));
  // Read before Next, while the second record still has the place it was found with. The click
  // made for 0_1 must not replace it.
  const own = place();
  await tap('Next');
  await field('BODY');
  expect(place()).toBe(own);
});
