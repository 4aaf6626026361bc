/*
 * Drives the base command against a stubbed connection and checks what it asks for, when it runs
 * and what the user sees. Each test builds a command, mostly the subclass that writes its steps
 * into `notes`, and starts it with `exec` or through one of its parameter controls. The stub looks
 * up `answers` by page, keeps a copy of the request in `requests` and replies in a later timer
 * task, so tests first check that nothing has run and then wait. Dialogs and toasts are found in
 * the shared document, which is why they are removed after each test.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { publishGlobal } from '../../foundation/names/names.ts';
import { ApplicationObjects } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getXmlDom } from '../../foundation/util/xml.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { AbstractCommand } from './abstract-command.ts';
import type { CommandParameters } from './parameters.ts';

interface Request {
  page: string;
  params: any;
}

let requests: Request[];
/** Answers by the name of the page; a page without one fails. */
let answers: { [page: string]: (params: any) => unknown };

beforeAll(loadScriptHost);
beforeEach(() => {
  requests = [];
  answers = {};
  const ask = (page: string, params: any, success: (answer: unknown) => void, error: (e: Error) => void) => {
    // Copied, so that later changes to the caller's object don't alter what was recorded.
    requests.push({ page, params: { ...params } });
    // The answer is worked out when the question is asked; changing `answers` afterwards affects
    // only later requests.
    const answer = answers[page]?.(params);
    // The delay lets `exec` return before the answer arrives, without which repeated taps would
    // not overlap. A falsy answer counts as a failure, so "nothing found" must be an object with
    // empty content.
    setTimeout(() => (answer ? success(answer) : error(new Error('offline'))));
  };
  Connections.MX = {
    getJson: ask,
    // `getFile` gets no page name, so its requests are filed under a fixed one that tests can
    // answer.
    getFile: (params: any, success: any, error: any) => ask('GetFile.aspx', params, success, error),
  } as any;
  publishGlobal('connectionID', 'MX');
  ApplicationObjects.addMap('qelMapDiv');
  const registry = ApplicationObjects.qelMapDiv;
  registry.addObject('connectionID', 'MX');
  registry.addObject('KNOWNFOLDERLOCATIONS', {
    USER: 'Acct.ida',
    PRODUCTION: 'Acct.Public',
    APPLICATION: 'App',
  });
});
afterEach(() => {
  delete Connections.MX;
  // Lookups such as `dialog[open]` and `.toast:last-child` search the whole document and would
  // otherwise find boxes of the test before.
  for (const box of document.querySelectorAll('dialog, .toast')) box.remove();
  vi.restoreAllMocks();
});

const context: any = { appName: 'Field' };

/** Writes down what happens in which order. */
class NotingCommand extends AbstractCommand {
  /**
   * Declared without a value, like the fields of the base class; the array is set once `super` has
   * returned.
   */
  declare notes: unknown[];

  constructor(params?: CommandParameters, label?: string) {
    super(params, context, label);
    this.notes = [];
    // Only possible after `super`, which creates the event. A run with a record thus leaves two
    // notes: `['executed', closeWindow]`, then `['run', rows, recordSets]`.
    this.executed.addCallback((closeWindow) => this.notes.push(['executed', closeWindow]));
  }

  /**
   * Read from the bag, so that a table of test cases can vary it without a subclass for each.
   */
  override getRequiredFields(): string[] {
    return this.params.fields ?? [];
  }

  override getReturnGeoType(): number {
    return this.params.geoType ?? -1;
  }

  override _execute(...given: unknown[]): void {
    this.notes.push(['run', ...given]);
  }
}

const parcel = (apn: string) => {
  const record = new Record(['APN'], 'Acct/Parcels');
  record.val('APN', apn);
  return record;
};
const parcels = (...apns: string[]) => {
  const recordSet = new RecordSet(['APN']);
  recordSet.addRecordCollection(apns.map(parcel));
  return recordSet;
};

/**
 * The order counts: the expected arrays list the results of the first five in this order, and
 * `slice(0, 5)` leaves out `plain`. That one is a bare string without `script`, so it stays as it
 * is.
 */
const EXPRESSIONS = {
  key: { script: "record.val('APN')" },
  count: { script: 'recordArray.length' },
  name: { script: "record.getResourceName() + '!'" },
  empty: { script: "record.val('OWNER')" },
  broken: { script: 'window.alert(' },
  plain: 'record',
};

// A set goes before a single record: with 7 and 8 in the set, `key` is '7' and `count` is 2, and
// record 9 is ignored. A record alone counts as a list of one. With an empty set nothing is
// evaluated, even though a record is given, and each expression turns into its own script text.
test.each([
  [
    'the records of a set',
    { recordSet: parcels('7', '8'), record: parcel('9') },
    ['7', 2, 'Acct/Parcels!', '', ''],
  ],
  ['a record alone', { record: parcel('9') }, ['9', 1, 'Acct/Parcels!', '', '']],
  [
    'no record',
    { recordSet: parcels(), record: parcel('9') },
    Object.values(EXPRESSIONS)
      .slice(0, 5)
      .map((e: any) => e.script),
  ],
])(
  'parameter expressions see %s, and their values stand in the bag of the caller',
  (_what, records, expected) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    // Spread into a new object, because the constructor writes the values into the bag and would
    // otherwise change the shared expressions for the next case.
    const bag: CommandParameters = { ...EXPRESSIONS, ...records };
    const command = new NotingCommand(bag, 'Look');
    expect(command.params).toBe(bag);
    expect([bag.key, bag.count, bag.name, bag.empty, bag.broken]).toEqual(expected);
    expect([bag.plain, bag.validatorPaths?.length]).toEqual(['record', 7]);
    // Only the malformed script is logged, and only where scripts are run; a field that the record
    // lacks gives '' without a message. In the case without records the log must stay empty.
    expect(log.mock.calls.flat().join()).toMatch(
      expected[4] === ''
        ? /^broken script improperly defined when creating the command: Look\. Error: /
        : /^$/,
    );
  },
);

// The resource's own connection is taken when the names agree, upper and lower case aside:
// 'Acct/Parcels' matches 'ACCT/PARCELS' and gives SFL. Another name falls back to MX.
test.each([
  ['Acct/Parcels', 'SFL'],
  ['Acct/Other', 'MX'],
])('a command for %s goes to the connection %s', (ResourceName, expected) => {
  const resource: any = {
    connectionId: 'MX',
    getDataResourceName: () => 'ACCT/PARCELS',
    getResource: () => ({ getConnectionId: () => 'SFL' }),
  };
  const { params } = new NotingCommand({ resource, ResourceName, ConnectionId: 'MX' });
  // A `ConnectionId` given by the caller stays, since the constructor fills it from the resource
  // only when it is empty.
  expect([params.resourceConnectionId, params.ConnectionId]).toEqual([expected, 'MX']);
});

/**
 * Values are joined with '+*+' in the order of the key fields, so this means APN 7 and BOOK 1.
 */
const KEY = { ResourceName: 'Acct/Parcels', KeyFields: 'APN,BOOK', KeyValues: '7+*+1', ConnectionId: 'MX' };

// Key fields are added behind the required ones without duplicates: OWNER,APN and APN,BOOK give
// OWNER,APN,BOOK. A leading '*' is sent alone. The time frame is appended to the datasource after
// a dot, and `$(What)` in the links is filled from the same bag.
test.each([
  [{}, { datasource: 'Acct/Parcels', fields: 'APN,BOOK' }],
  [
    { fields: ['OWNER', 'APN'], geoType: 3, TimeFrame: '2020', Links: 'OWNERS($(What))', What: 'NAME' },
    { datasource: 'Acct/Parcels.2020', fields: 'OWNER,APN,BOOK', returnGeoType: 3, links: 'OWNERS(NAME)' },
  ],
  [{ fields: ['*'] }, { datasource: 'Acct/Parcels', fields: '*' }],
])('the record is fetched before the command runs: %o', async (params, expected) => {
  const Row = { APN: '7', BOOK: '1' };
  answers['GetByKey.aspx'] = () => ({ Response: { Results: { Data: { Row } } } });
  const command = new NotingCommand({ ...KEY, ...params, CloseWindow: 'true' });
  command.exec();
  // Not even `executed` is announced before the record has arrived.
  expect(command.notes).toEqual([]);
  await vi.waitFor(() => expect(command.notes).toHaveLength(2));
  const always = { keyName: 'APN,BOOK', keyValue: '7+*+1', returnFullWkt: 'true' };
  expect(requests[0].params).toEqual({ ...always, ...expected });
  const [executed, [, rows, [recordSet]]] = command.notes as any;
  expect([executed, rows]).toEqual([['executed', 'true'], Row]);
  expect(recordSet.getByIndex(0).getKey()).toBe('7+*+1');
});

// Two commands count as the same question when class, label and request agree, even if they are
// separate objects. `again` is therefore dropped, not queued, while `other` differs in its key and
// goes through.
test('who taps again while the record is on its way gets the command once', async () => {
  answers['GetByKey.aspx'] = () => ({ Response: { Results: { Data: { Row: { APN: '7', BOOK: '1' } } } } });
  const [first, again, other] = ['7+*+1', '7+*+1', '8+*+1'].map(
    (KeyValues) => new NotingCommand({ ...KEY, KeyValues }),
  );
  for (const command of [first, again, other]) command.exec();
  await vi.waitFor(() => expect([first.notes.length, other.notes.length]).toEqual([2, 2]));
  expect(again.notes).toEqual([]);
  // The answer has cleared the question, so the same command can now ask anew.
  again.exec();
  await vi.waitFor(() => expect(again.notes).toHaveLength(2));
});

test('without a record to fetch the command runs at once; for one that can not be had the user is told why not', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const bare = new NotingCommand();
  bare.exec();
  expect(bare.notes).toEqual([['executed', undefined], ['run']]);
  const failing = new NotingCommand({ ...KEY });
  failing.exec();
  // The toast follows the log entry in the same step, so the notice can be read right after this
  // wait.
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith('Error in AbstractCommand2 getByKey: offline'));
  const notice = () => document.querySelector('.toast:last-child')?.textContent;
  expect(notice()).toContain('could not be loaded');
  // A successful answer with neither `Data` nor `RecordSet` means that the record is gone, which
  // the user is told in other words than for a failed request. This second `exec` gets through
  // only because the failure has cleared the question too.
  answers['GetByKey.aspx'] = () => ({ Response: { Results: { Data: null, totalRecords: '0' } } });
  failing.exec();
  await vi.waitFor(() => expect(notice()).toContain('does not exist any more'));
  expect(failing.notes).toEqual([]);
});

test('the command runs once all layers are there that it needs, and not at all when one can not be had', async () => {
  const references = new Map(
    ['Acct.ida/Notes', 'Acct.ida/Trees'].map((name) => [
      name,
      {
        getResource: () => ({
          getMetadata: () => null,
          loadResourceMetadata: (done: (metadata: object) => void) => done({}),
        }),
      },
    ]),
  );
  const map = {
    getRootElement: () => ({ id: 'qelMapDiv' }),
    // A name outside the map gives null, which makes 'Acct.ida/Gone' the layer that can't be had.
    getByKey: (_property: string, name: string) => {
      const resourceReference = references.get(name);
      return resourceReference ? { resourceReference } : null;
    },
  };
  Object.assign(Connections.MX, { account: 'Acct', login: 'ida', isReady: () => true, getBaseUrl: () => '' });
  const run = (...names: string[]) => {
    const layers = names.map((name) => ({ resourceName: name, templateName: 'Notes' }));
    const command = new NotingCommand({ ConnectionId: 'MX', OnDemandLayers: JSON.stringify(layers) });
    // `exec` reads the map from the context when it runs, so it can still be supplied after
    // construction.
    command.context = { ...context, map };
    command.exec();
    // The live array is returned, so notes made later show up in it.
    return command.notes;
  };
  const [both, lacking, none] = [
    run('$(ACCOUNT_NAME).$(LOGIN_NAME)/Notes', '$(USER)/Trees'),
    run('$(USER)/Notes', '$(USER)/Gone'),
    run(),
  ];
  // The list '[]' is a non-empty string and still goes through the layer loading, but with nothing
  // to wait for the command runs before `exec` returns.
  expect(none).toHaveLength(2);
  await vi.waitFor(() => expect(both).toHaveLength(2));
  await vi.waitFor(() => expect(document.querySelector('dialog[open]')?.textContent).toContain('On-Demand'));
  // Its first layer exists, yet one of two is not enough: the callback waits for both.
  expect(lacking).toEqual([]);
});

test('default parameters hold where nothing is configured, and the bag of the caller stays as it is', () => {
  class WithDefaults extends AbstractCommand {
    protected override getDefaultParameters() {
      return { Options: { title: 'Site', width: 3 }, Label: 'none' };
    }
  }
  // An `undefined` value counts as not configured, so the default 'none' holds for `Label`.
  const bag = { Options: { title: 'Own' }, Label: undefined };
  expect(new WithDefaults(bag).params).toMatchObject({ Options: { title: 'Own' }, Label: 'none' });
  // With defaults the command works on a merged copy, so not even `validatorPaths` is added here.
  expect(bag).toEqual({ Options: { title: 'Own' }, Label: undefined });
});

const FILE = `<Data>
  <Field Name="Size" Label="How large" Type="TextBox" Initial="5"/>
  <Field Name="Where" Type="TextBox"><Listeners><Listener><Field Name="Size"/></Listener></Listeners></Field>
  <Field Name="Kind" Type="SelectMenu"><Option value="a">First</Option><Option>b</Option></Field>
</Data>`;

const searched = () =>
  requests.filter(({ page }) => page === 'BrowsePath.aspx').map(({ params }) => params.SEARCH_PATTERN);

test('a run without a parameter file goes on with what it has, and the next one need not search again', async () => {
  // An object without a file is a successful search that found nothing; a falsy answer would be an
  // error.
  answers['BrowsePath.aspx'] = () => ({ Files: {} });
  const settings =
    '<A><SurfaceTransformers><SurfaceTransformer>$(USER)/x_$(SURFACE_NAME)</SurfaceTransformer></SurfaceTransformers></A>';
  ApplicationObjects.qelMapDiv.addObject('appSettings', getXmlDom(settings).documentElement);
  const heard = vi.fn();
  // The wait inside the loop lets the first command finish before the second starts, so the second
  // can rely on the earlier search.
  for (const params of [{ a: 1 }, { a: 2 }]) {
    const command = new NotingCommand(params);
    command.rtcLoaded.addCallback(heard);
    // On a slow line people tap again.
    for (const _tap of [1, 2]) command.getRTC()!.load();
    await vi.waitFor(() => expect(heard).toHaveBeenLastCalledWith(params, expect.anything()));
  }
  // Four calls of `load`, but one announcement for each command.
  expect(heard).toHaveBeenCalledTimes(2);
  // Each pattern is searched once over both commands. The configured surface path comes first,
  // then the seven standard ones through user, production and application folder. The class has no
  // command name, hence the double underscore after COMMANDS.
  expect(searched()).toEqual([
    'ACCT.IDA/X_RTC',
    'ACCT.IDA.TRANSFORMERS/INPUTVALIDATOR_QEL_TOOLKIT_COMMANDS__FIELD_RTC.XML',
    'ACCT.IDA.TRANSFORMERS/INPUTVALIDATOR_$(COMMAND_NAMESPACE)_$(COMMAND_NAME)_FIELD_RTC.XML',
    'ACCT.PUBLIC.TRANSFORMERS/INPUTVALIDATOR_QEL_TOOLKIT_COMMANDS__FIELD_RTC.XML',
    'ACCT.PUBLIC.TRANSFORMERS/INPUTVALIDATOR_$(COMMAND_NAMESPACE)_$(COMMAND_NAME)_FIELD_RTC.XML',
    'APP.TRANSFORMERS/INPUTVALIDATOR_QEL_TOOLKIT_COMMANDS__FIELD_RTC.XML',
    'APP.TRANSFORMERS/INPUTVALIDATOR_$(COMMAND_NAMESPACE)_$(COMMAND_NAME)_FIELD_RTC.XML',
    'APP.TRANSFORMERS/INPUTVALIDATOR_DEFAULT_FIELD_RTC.XML',
  ]);
});

const press = (label: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('dialog[open] button')]
    .find((b) => b.textContent === label)!
    .click();
const findInput = async (name: string): Promise<HTMLInputElement> => {
  const label = await vi.waitFor(() => {
    const found = [...document.querySelectorAll('dialog[open] label')].find((l) =>
      l.textContent?.startsWith(name),
    );
    // Throwing here makes `waitFor` try again until the dialog has been drawn.
    expect(found).toBeDefined();
    return found!;
  });
  return label.querySelector('input,select')!;
};

test('a command with a parameter file asks the user, and works with the answer once it accepts it', async () => {
  class Choosy extends AbstractCommand {
    static override readonly commandNamespace = 'OWN';
    static override readonly commandName = 'CHOOSY';

    override isConfigured(input: CommandParameters): boolean {
      return input.Size !== '0';
    }
  }
  // Only one pattern, in the production folder, has a file. For the others `Files` is false inside
  // an object, so the search succeeds and moves on instead of failing.
  answers['BrowsePath.aspx'] = ({ SEARCH_PATTERN }) => ({
    Files: SEARCH_PATTERN === 'ACCT.PUBLIC.TRANSFORMERS/INPUTVALIDATOR_OWN_CHOOSY_FIELD_RTC.XML' && {
      File: {},
    },
  });
  let isOffline = true;
  answers['GetFile.aspx'] = () => !isOffline && FILE;
  const command = new Choosy({ Where: "record.val('A')", WhereScript: 'true', buttonText: 'Go' }, context);
  const heard = vi.fn();
  command.rtcLoaded.addCallback(heard);
  const control = command.getRTC()!;
  control.load();

  await vi.waitFor(() => expect(document.body.textContent).toContain('could not be loaded'));
  isOffline = false;
  press('Try again');
  // `isConfigured` refuses '0', so the dialog reports it and stays open until it is cancelled, and
  // `rtcLoaded` is not raised.
  (await findInput('How large')).value = '0';
  press('Go');
  await vi.waitFor(() => expect(document.body.textContent).toContain('These parameters are invalid.'));
  press('Cancel');
  expect(heard).not.toHaveBeenCalled();

  control.load();
  // The refused '0' was not kept; the dialog starts again from the initial value in the file.
  expect((await findInput('How large')).value).toBe('5');
  (await findInput('Where')).value = 'here';
  (await findInput('Kind')).value = 'a';
  // `WhereScript` was 'true', so the click switches it off and 'here' is taken as plain text.
  (await findInput('Calculated')).click();
  press('Go');
  const values = { Size: '5', Where: 'here', WhereScript: 'false', Kind: 'a' };
  // Listeners get just the fields of the dialog, without `buttonText`, while `params` takes the
  // values over.
  expect(heard.mock.calls.map(([given]) => given)).toEqual([values]);
  expect(command.params).toMatchObject(values);
});

test('at design time the accepted parameters are what is to be stored', async () => {
  const command = new NotingCommand({ Size: { script: '2' }, KeyFields: 'APN', size: 'later' });
  const [saved, loaded] = [vi.fn(), vi.fn()];
  command.readyToSave.addCallback(saved);
  command.dtcLoaded.addCallback(loaded);
  command.userInput = { Kind: 'a' };
  command.getDTC().handleOnSubmit();
  expect(saved).toHaveBeenCalledWith(command.params, expect.anything());
  expect(loaded).toHaveBeenCalledOnce();
  expect(command.getDTC().getConfig()).toMatchObject({ Size: '2', Kind: 'a' });
  expect(command.getDTC().getConfig()).not.toHaveProperty('KeyFields');
  // Names are compared without regard to case, and 'nothing' matches no parameter and adds none.
  // `KeyFields` stays out even when it is listed, and of `Size` and `size` only the latter comes
  // out.
  command.configParams = ['keyfields', 'SIZE', 'nothing'];
  expect(command.getDTC().getConfig()).toEqual({ size: 'later' });
});

test('a control that lacks something is refused', () => {
  const command = new NotingCommand();
  const standard: any = command.getRTC();
  // The methods are picked by name, as spreading the standard control would miss those on its
  // prototype.
  const copy = (changes: object) => ({
    className: 'X',
    html: null,
    ...Object.fromEntries(
      ['load', 'getUserInput', 'setUpCommand', 'handleOnCancel', 'handleOnSubmit', 'handleOnDefault'].map(
        (name) => [name, standard[name]],
      ),
    ),
    ...changes,
  });
  const own = copy({});
  command.setRTC(own);
  expect(command.getRTC()).toBe(own);
  for (const wrong of [null, copy({ className: '' }), copy({ html: [] }), copy({ load: undefined })]) {
    command.setRTC(wrong);
    // A refused control replaces the earlier valid one with an error object, so the getter has
    // nothing to return.
    expect(command.getRTC()).toBeUndefined();
  }
  // The same object passes as a run-time control but lacks `saveCommandState`, which design time
  // also demands. The getter then falls back to `getDefaultDTC`, which gives undefined here.
  command.setDTC(own);
  expect(command.getDTC()).toBeUndefined();
});
