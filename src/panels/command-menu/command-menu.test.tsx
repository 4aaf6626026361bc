/*
 * Drives the command menu through the store, panels and commands together, with a fake connection
 * and a recording starter in place of the outer ends. A test puts a menu into a record or into the
 * answers of the connection, lets a command open it, taps entries by their text, and then reads
 * the page, the store or the noted questions. The helpers share one `page`, one store and the list
 * `started`, which `beforeEach` sets up anew before each test. Choosing an entry takes effect
 * later, so `choose` and `whenOpened` have to be awaited before the page is looked at again.
 */
import { render } from 'preact';
import { combineReducers } from 'redux';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { noteWatchers } from '../../../testing/store-watchers.ts';
import { publish, resolveName } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { asynchronousActions } from '../../foundation/store/store.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { close, detailPanelReducer, show } from '../../state/branches/detail-panel.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';
import { CommandMenuPanelContainer, FullScreenPanelContainer } from '../containers.tsx';
import '../names.ts';
import { CommandMenuPanelReducer, fullScreenPanelReducer, workflowPanelReducer } from '../state/reducers.ts';
import { CommandMenuPanelSurface, FullScreenPanelSurface, WorkflowPanelSurface } from '../surfaces.ts';
import { ExternalWrapper } from '../views/external-wrapper.tsx';
import type { Menu } from './actions.ts';
import { activityTypeMenu, readPriorities } from './activity-types.ts';
import { commandMenuReducer } from './reducer.ts';

const page = document.body.appendChild(document.createElement('main'));
/**
 * Read afresh at each call, since a kept state object would not show what was dispatched later.
 */
const state = () => StoreManager.getStore().getState().QEL.GC;
/**
 * Counts visible elements only, because the menu can be in the page twice, once in each panel, and
 * a hidden copy would double the list.
 */
const texts = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)]
    .filter((element) => element.checkVisibility())
    .map((element) => element.textContent);
const crumbs = () => texts('.breadcrumbs > *');
const entries = () => texts('.command-menu > *');
/**
 * Takes the first element whose whole text matches, visible or not. A label that is not there
 * gives undefined, so the `click` that follows throws and the test fails at that place.
 */
const pressed = (selector: string, label: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)].find(({ textContent }) => textContent === label)!;
const crumb = (label: string) => pressed('.breadcrumbs > *', label).click();
const back = () => pressed('.panel-footer button', 'Back');

/** Taps an entry, and waits until the list is another or the entry has been chosen. */
async function choose(label: string): Promise<void> {
  // Has to be kept before the click. The comparison is by identity, so it waits for the reducer to
  // give a new state object, whatever has changed in it.
  const before = state().CommandMenu;
  pressed('.command-menu > *', label).click();
  await vi.waitFor(() => expect(state().CommandMenu).not.toBe(before));
}

/**
 * One record in one set. `ID` is 1 unless the fields bring their own, as `{ ID: 2 }` does for the
 * other card further down.
 */
function recordsWith(fields: object): RecordSet {
  const record = new DataRecord(['ID'], 'Wrenford.Public.Activity/Activity');
  for (const [name, value] of Object.entries({ ID: 1, ...fields })) record.val(name, value);
  const records = new RecordSet(['ID']);
  records.setRecord(record);
  return records;
}

/** Runs a command that opens a menu, and waits until it has. */
async function whenOpened(run: () => void): Promise<void> {
  const before = state().CommandMenu.id;
  run();
  // Neither no menu nor the old one counts as opened. When one menu replaces another, the id may
  // be undefined for a moment in between, and that must not end the wait.
  await vi.waitFor(() => expect([undefined, before]).not.toContain(state().CommandMenu.id), { interval: 1 });
}

/**
 * Calls `_execute` and not `exec`, so nothing follows what the user does meanwhile, and the menu
 * opens in any case. The records go in as an array, of which the command takes the first set.
 */
async function openMenu(menu: Menu, params: object = {}): Promise<RecordSet> {
  const records = recordsWith({ AP_PARAMS: { AT_KEYS: menu } });
  const Command = resolveName('Qel.Cookbook.CommandMenuCommand' as string);
  const command = new Command({ FieldName: 'AP_PARAMS.AT_KEYS', ...params });
  await whenOpened(() => command._execute([], [records]));
  return records;
}

/**
 * Texts are entries that can be started, objects are further lists. JavaScript puts integer-like
 * keys first, so `2` is listed before `Site` although it is written last.
 */
const MENU = { Site: { Visit: { First: 'AT1', Second: 'AT2' } }, Owner: { Call: 'AT3' }, 2: 'AT4' };

/** What was started: parameters, and the records it was started for. */
let started: [object, RecordSet][];

/** Answers each table with its rows, and notes what was asked. There are no files. */
function connect(answers: Record<string, object[]> = {}): string[] {
  const asked: string[] = [];
  const getJson = (_page: string, { datasource, query }: any, take: any, fail: any) => {
    const table = datasource?.split('/')[1];
    // A datasource such as `x/ACTIVITYPLAN` is noted as `ACTIVITYPLAN: ` and its query. A question
    // without a table is not noted, and fails below.
    if (table) asked.push(`${table}: ${query}`);
    const Row = answers[table];
    // An empty list of rows is still an answer, while a table that is missing from `answers`
    // fails. Both come at once, before `getJson` returns, so tests may look at the result without
    // waiting.
    if (Row) take({ Response: { Results: { Data: { Row } } } });
    else fail({ Response: { Error: { message: 'there is none' } } });
  };
  Connections.MX = { getJson } as any;
  return asked;
}

beforeEach(() => {
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  // There is no `QuarroConfig` branch here, which is why the started parameters further down have
  // an undefined `ConnectionId`.
  const GC = combineReducers({
    CommandMenu: commandMenuReducer,
    CommandMenuPanel: CommandMenuPanelReducer,
    FullScreenPanel: fullScreenPanelReducer,
    WorkflowPanel: workflowPanelReducer,
  } as any);
  const OVV = combineReducers({ DetailPanel: detailPanelReducer } as any);
  StoreManager.init({ QEL: combineReducers({ GC, OVV } as any) }, asynchronousActions);
  // The menu command asks the factory for a container of the type `commandmenupanel`, so the type
  // has to be registered before any menu opens.
  SurfaceContainerFactory.surfaceContainers.commandmenupanel = CommandMenuPanelSurface;
  const contents = <ExternalWrapper />;
  render(
    [
      <FullScreenPanelContainer key="f">{contents}</FullScreenPanelContainer>,
      <CommandMenuPanelContainer key="c">{contents}</CommandMenuPanelContainer>,
    ],
    page,
  );
  // Without answers each question fails, until a test connects its own.
  connect();
  started = [];
  publish(
    'Qel.Cookbook.Quarro.RunActivityType',
    class {
      constructor(readonly params: object) {}
      exec(records: RecordSet) {
        // Keeps the very record set that was handed over, so a test can compare it with the one
        // the menu was opened for.
        started.push([this.params, records]);
        // Shows the menu once more, while its entry is still chosen.
        const panel = new FullScreenPanelSurface({ id: `work${started.length}` });
        // This runs within `exec`, before the container has dispatched that the entry was run. The
        // second copy of the menu therefore finds the entry still waiting, and must not start it
        // again.
        panel.render(document.createElement('p'), () => panel.show());
      }
    },
  );
});

afterEach(() => {
  // Unmounts both panels, so that no component of this test still listens when the next one sets
  // up its store.
  render(null, page);
  delete Connections.MX;
  vi.restoreAllMocks();
});

describe('the menu', () => {
  test('leads down and back to the places that were left', async () => {
    await openMenu(MENU, { ContainerTitle: 'Start' });
    // The container's title does not become a crumb; the first one is `Menu` whatever the title
    // says.
    expect([crumbs(), entries()]).toEqual([['Menu'], ['2', 'Site', 'Owner']]);
    expect(back().checkVisibility()).toBe(false);
    await choose('Site');
    await choose('Visit');
    expect([crumbs(), entries()]).toEqual([
      ['Menu', 'Site', 'Visit'],
      ['First', 'Second'],
    ]);
    // `Visit` is where the menu already stands, so this tap leaves no step to undo. The steps are
    // Site, Visit and Menu, and exactly three taps on Back use them up and hide the button.
    crumb('Visit');
    crumb('Menu');
    expect(entries()).toEqual(['2', 'Site', 'Owner']);
    back().click();
    expect(crumbs()).toEqual(['Menu', 'Site', 'Visit']);
    back().click();
    back().click();
    expect(crumbs()).toEqual(['Menu']);
    expect(back().checkVisibility()).toBe(false);
  });

  test('leads the phone’s back button one list up before it closes', async () => {
    await openMenu(MENU);
    await choose('Site');
    await choose('Visit');
    // The event that a phone's back button sends to the document. From two lists down, two presses
    // lead up to the first list, and the third closes the menu.
    const press = () => document.dispatchEvent(new Event('backbutton'));
    press();
    expect(crumbs()).toEqual(['Menu', 'Site']);
    press();
    expect(crumbs()).toEqual(['Menu']);
    press();
    expect(crumbs()).toEqual([]);
  });

  test('starts an entry once, for its records, however often it shows', async () => {
    const records = await openMenu(MENU, { atKeyField: 'KEY' });
    await choose('Owner');
    await choose('Call');
    // The second set of breadcrumbs belongs to the full-screen panel that the starter has opened.
    // Only from then on can two copies compete for one entry.
    await vi.waitFor(() => expect(document.querySelectorAll('.breadcrumbs')).toHaveLength(2));
    await choose('Call');
    // The choice is cleared once the entry has run, and the path stays at `Owner`, so the same
    // entry can be chosen again. Two choices give two starts, not four.
    await vi.waitFor(() => expect(state().CommandMenu.selectionKey).toBeUndefined());
    const one = [{ atKeyValue: 'AT3', atKeyField: 'KEY', ConnectionId: undefined }, records];
    expect(started).toEqual([one, one]);
    expect(state().CommandMenu.path).toEqual(['Owner']);
  });

  test('takes one tap at a time, and none for a menu that has gone', async () => {
    await openMenu(MENU);
    pressed('.command-menu > *', 'Owner').click();
    // Comes before the first tap has taken effect, and is dropped: the menu goes to `Owner`, not
    // to `Site`.
    pressed('.command-menu > *', 'Site').click();
    await vi.waitFor(() => expect(crumbs()).toEqual(['Menu', 'Owner']));
    // This `Call` stands for `AT3`, but the next menu replaces it before the tap takes effect.
    // Only `AT9` from the new menu may start.
    pressed('.command-menu > *', 'Call').click();
    await openMenu({ Call: 'AT9' });
    await choose('Call');
    await vi.waitFor(() => expect(started).toHaveLength(1));
    expect(started[0][0]).toMatchObject({ atKeyValue: 'AT9' });
  });

  test.each([
    ['way out', () => pressed('.title-block button', '').click()],
    ['next menu', () => openMenu(MENU)],
    ['owner', () => StoreManager.getStore().dispatch({ type: 'CLOSE_COMMAND_MENU' })],
  ])('leaves nothing behind when it is closed by its %s, fifty times', async (_how, close) => {
    // Has to begin before the first menu opens, so that each subscription made by the loop is
    // noted and can be found missing at the end.
    const watchers = noteWatchers();
    document.querySelector('.toasts')?.remove();
    // Counts the children of the body, toasts aside, and everything within `main`, so a forgotten
    // panel or wrapper shows up as a larger number.
    const size = () => document.querySelectorAll('body > :not(.toasts), main *').length;
    const before = size();
    for (let time = 0; time < 50; time++) {
      await openMenu(MENU);
      // This is the way of closing from the table, which hides the imported action of the same
      // name.
      close();
    }
    // The way by the next menu ends with that menu still open, so one more close is needed before
    // counting. For the other two there is nothing left to close.
    StoreManager.getStore().dispatch({ type: 'CLOSE_COMMAND_MENU' });
    expect([size(), watchers.size, state().CommandMenuPanel.CommandMenuPanels]).toEqual([before, 0, []]);
  });
});

test('a file brings the menu into the record, beside what the field holds', () => {
  // Answers with JSON text, as a file would, so the command has to parse it before it can go into
  // the record.
  const getFile = vi.fn((_params, take) => take(JSON.stringify(MENU)));
  Connections.MX = { getFile } as any;
  const records = recordsWith({ AP_PARAMS: { plan: 7 } });
  const Command = resolveName('Qel.Cookbook.CommandMenuCommand' as string);
  const params = {
    FieldName: 'AP_PARAMS.menus.start',
    FilePath: 'Menus/$(LAYER_NAME).json',
    ConnectionId: 'MX',
  };
  const context = { applicationObjects: { getObjectByName: () => ({}) } };
  new Command({ ...params, ResourceName: 'Wrenford/Parcels' }, context)._execute([], records);
  // The layer name is the last part of `Wrenford/Parcels`, put in for `$(LAYER_NAME)`.
  expect(getFile.mock.calls[0][0]).toEqual({ file: 'Menus/Parcels.json' });
  // The menu goes two levels deep into the field, `menus` is made on the way, and `plan` stays as
  // it was.
  expect(records.getByIndex(0)!.val('AP_PARAMS')).toEqual({ plan: 7, menus: { start: MENU } });
  expect(entries()).toEqual(['2', 'Site', 'Owner']);
});

test.each([
  ['opens for who still waits for it', () => {}, ['2', 'Site', 'Owner']],
  [
    'stays away when another card is open by then',
    () => StoreManager.getStore().dispatch(show(recordsWith({ ID: 2 }))),
    [],
  ],
])('a menu that comes late %s', (_what, doMeanwhile, shown) => {
  // Holds the one question that is still open, so that the test decides when the answer comes.
  let answer: ((found: object) => void) | undefined;
  const getJson = (_page: string, _question: object, take: typeof answer) => {
    answer = take;
  };
  Connections.MX = { getJson } as any;
  const question = { ResourceName: 'Wrenford/Sites', KeyFields: 'ID', KeyValues: '1', ConnectionId: 'MX' };
  // The second one asks for a plan too.
  for (const name of ['CommandMenuCommand', 'CommandMenuWrapper']) {
    const Command = resolveName(`Qel.Cookbook.${name}`);
    const command = new Command({ ...question, FieldName: 'AP_PARAMS', generateATJSON: 'false' });
    // The wrapper has a menu command of its own inside; the plain command stands for itself.
    const { menuCommand = command } = command;
    menuCommand.getRTC().load = () => menuCommand.rtcLoaded._notify();
    // Here it has to be `exec`, because that is where the command begins to follow what the user
    // does.
    command.exec();
    doMeanwhile();
    // An answer may lead to the next question, which sets `answer` again. It is therefore emptied
    // before `take` is called, and the loop ends when nothing more is asked.
    while (answer) {
      const take = answer;
      answer = undefined;
      take({ Response: { Results: { Data: { Row: { ID: 1, AP_PARAMS: JSON.stringify(MENU) } } } } });
    }
    expect(entries()).toEqual(shown);
    // Closes the menu and the card, so that the second command starts from the same situation as
    // the first.
    for (const action of [{ type: 'CLOSE_COMMAND_MENU' }, close()]) StoreManager.getStore().dispatch(action);
  }
});

test('a menu that is opened beside the step of a workflow lies over that step, and below the next workflow', async () => {
  const begin = (id: string) => {
    const step = new WorkflowPanelSurface({ id });
    step.render(document.createElement('form'), () => step.show());
  };
  begin('first');
  await openMenu(MENU);
  // The order of opening decides: the menu comes after the first step and lies over it, then the
  // second step comes after the menu and the class is gone.
  const isOver = () => page.querySelector('[role="dialog"]')!.classList.contains('is-over-step');
  expect(isOver()).toBe(true);
  begin('second');
  expect(isOver()).toBe(false);
});

describe('the menu of activity types', () => {
  // Turns a short text into a record: `S|T|A|K` fills the four names in their order.
  const rowsOf = (names: string[], rows: string[]) =>
    rows.map((row) => {
      const record = new DataRecord(['ID']);
      const values = row.split('|');
      for (const [index, name] of names.entries()) record.val(name, values[index]);
      return record;
    });
  const typesOf = (...rows: string[]) => rowsOf(['ACTION_SUBJECT', 'ACTION_TYPE', 'ACTION', 'AT_KEY'], rows);
  const lookupOf = (...rows: string[]) => rowsOf(['VALUE', 'RELATIVE_PRIORITY'], rows);

  // A type such as `T1 - T2` becomes nested lists, with or without blanks around the dash. The
  // subject `*` is shared: it goes into each named subject and replaces the same action there, so
  // `S` gets `L` for `K`; alone, it has no level of its own. A key ending in `_AP` beats the plain
  // one in either order. Where `A` is both an entry and a list, the entry moves into the list
  // under its own name.
  test.each([
    ['one branch per part', ['S|T1 - T2|A|K', 'S|T1-T2|B|L'], { S: { T1: { T2: { A: 'K', B: 'L' } } } }],
    ['only shared ones', ['*|T|A|K'], { T: { A: 'K' } }],
    [
      'shared ones win',
      ['S|T|A|K', '*|T|A|L', 'R|U|A|M'],
      { R: { T: { A: 'L' }, U: { A: 'M' } }, S: { T: { A: 'L' } } },
    ],
    ['the form for plans wins, first', ['S|T|A|K_AP', 'S|T|A|K'], { S: { T: { A: 'K_AP' } } }],
    ['the form for plans wins, last', ['S|T|A|K', 'S|T|A|K_AP'], { S: { T: { A: 'K_AP' } } }],
    ['a name for both', ['S|T|A|K', 'S|T-A|B|L'], { S: { T: { A: { A: 'K', B: 'L' } } } }],
  ])('%s', (_what, rows, menu) => {
    expect(activityTypeMenu(typesOf(...rows), new Map())).toEqual(menu);
  });

  test('follows the places that the lookup gives, then the letters', () => {
    const menu = activityTypeMenu(
      typesOf('b|T|x|1', 'a|T|x|2', 'Z|T|x|3', 'late|T|x|4', 'early|T|x|5'),
      readPriorities(lookupOf('late|20', 'early - x|3', 'other|')),
    );
    // 3 comes before 20, so places are compared as numbers, and the one for `early - x` counts for
    // `early`. The rest follow with capitals first, so `Z` stands before `a`.
    expect(Object.keys(menu)).toEqual(['early', 'late', 'Z', 'a', 'b']);
  });

  const run = (fields: object, params: object = {}) => {
    const records = recordsWith(fields);
    const Command = resolveName('Qel.Cookbook.CommandMenuWrapper' as string);
    new Command({ ConnectionId: 'MX', FieldName: 'AP_PARAMS.AT_KEYS', ...params })._execute([], [records]);
    // Read directly after the command has run, which works because `connect` answers at once.
    return records.getByIndex(0)!.val('AP_PARAMS');
  };

  test('opens for the plan of a record, and quotes whatever it asks with', async () => {
    const asked = connect({
      ACTIVITYPLAN: [{ ACTION_TYPE: "O'Hara_1", AP_PARAMS: '{"plan":7}' }],
      FORMDATALOOKUP: [],
      // The "_" in the query also finds the second one.
      ACTIVITYTYPE: ["<Other><O'Hara_1>", "<O'Hara21>", '*'].map((JOB_TYPES, index) => {
        // The index serves as action and key, so the result shows which rows were kept: 0 names
        // the job type among others, 1 only fits the wildcard, and 2 is for all.
        return {
          JOB_TYPES,
          ACTION_SUBJECT: 'Site',
          ACTION_TYPE: 'Visit',
          ACTION: index,
          AT_KEY: `AT${index}`,
        };
      }),
    });
    let parameters: object | undefined;
    await whenOpened(() => {
      parameters = run({ KEY2: "4' OR '1'='1" });
    });
    expect(parameters).toEqual({ plan: 7, AT_KEYS: { Site: { Visit: { 0: 'AT0', 2: 'AT2' } } } });
    expect(entries()).toEqual(['Site']);
    // Each quote within a value is doubled, so `4' OR '1'='1` stays one text in the query instead
    // of ending it early.
    expect([asked[0], asked[2]]).toEqual([
      "ACTIVITYPLAN: _QEL_ID = '4'' OR ''1''=''1'",
      "ACTIVITYTYPE: JOB_TYPES LIKE '%<O''Hara_1>%' OR JOB_TYPES = '*'",
    ]);
  });

  test('with a menu in the plan, asks for nothing else; without an answer, opens nothing and says so', async () => {
    const asked = connect({ ACTIVITYPLAN: [{ AP_PARAMS: '{"AT_KEYS":{"Call":"AT3"}}' }] });
    await whenOpened(() => run({ KEY2: '4' }, { generateATJSON: 'false' }));
    expect(entries()).toEqual(['Call']);
    // The plan alone was asked for, since it brought `AT_KEYS` and generating was switched off.
    expect(asked).toHaveLength(1);
    StoreManager.getStore().dispatch({ type: 'CLOSE_COMMAND_MENU' });
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    // Without `generateATJSON: 'false'` the lookup is asked as well. It has no rows here, so it
    // fails, and no menu opens even though the plan holds one.
    run({ KEY2: '4' });
    expect(entries()).toEqual([]);
    expect(String(logged.mock.calls)).toContain('Error in querying formdatalookup: {"Response"');
  });
});
