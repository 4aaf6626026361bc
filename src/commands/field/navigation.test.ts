/*
 * Checks both ways into a navigation app: straight to a record, and to the next job, which may
 * first have to be fetched. The plugin's `navigate` and the connection's `getJson` are mocks
 * shared by all tests, so a test reads there which question was asked and which way was opened.
 * Messages to the user are read from the toasts in the page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Connections } from '../../foundation/registries/connections.ts';
import { GeoLocationManager } from '../../position/location-manager.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { LaunchNavigatorCommand } from './launch-navigator-command.ts';
import { NavigateToJob } from './navigate-to-job.ts';

const navigate = vi.fn();
const getJson = vi.fn();
const HERE = { coords: { latitude: 55.1, longitude: 9.2, accuracy: 5 }, timestamp: 1 };

const toasts = () => document.querySelector('.toasts')?.textContent ?? '';

beforeEach(() => {
  // The two mocks live as long as the file. Without a reset, the calls and the answers of one test
  // would reach the next.
  vi.resetAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.stubGlobal('launchnavigator', { navigate });
  Connections.MX = { id: 'MX', account: 'Wren', getJson } as any;
  // `NavigateToJob` takes its connection id from this context when its parameters name none, so
  // the context is built after the connection is in place.
  publishApplication(buildApplicationContext(Connections.MX as any), '');
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  delete Connections.MX;
  // The page outlives a test, and `toasts` reads all of its messages together.
  for (const toast of document.querySelectorAll<HTMLElement>('.toast')) toast.click();
});

function setOf(resourceName: string, fields: { [name: string]: unknown }): RecordSet {
  const record = new Record(['_QEL_ID'], resourceName);
  for (const [name, value] of Object.entries({ _QEL_ID: '7', ...fields })) record.val(name, value);
  const records = new RecordSet(['_QEL_ID']);
  records.setRecord(record);
  return records;
}

test('a navigation app is opened with the way to the middle of the record', () => {
  const command = new LaunchNavigatorCommand();
  const heard = vi.fn();
  command.commandExecuted.addCallback(heard);
  command.exec(new RecordSet());
  command.exec(setOf('Sites', {}));
  expect(heard).not.toHaveBeenCalled();
  // The corners span x from 8 to 10 and y from 54 to 56, so the middle is x 9, y 55. The app wants
  // latitude first: [55, 9].
  command.exec(setOf('Sites', { GEOMETRY: 'POLYGON((8 54,10 54,10 56,8 56,8 54))' }));
  expect(navigate).toHaveBeenCalledWith([55, 9], expect.any(Function), expect.any(Function));
  expect(heard).toHaveBeenCalledTimes(1);
});

const FETCHED = { Response: { Results: { Data: { Row: { _QEL_ID: '9', GEOMETRY: 'POINT(9 56)' } } } } };

// The last column is the question that must go to the data service, or null if nothing may be
// fetched. The link has a geometry of its own, but the resource is compared first, regardless of
// case, so the way leads to the plan at 9 56 and not to 1 1. Its key field is what follows "KEY:".
test.each([
  ['a feature with its geometry', 'Sites', { GEOMETRY: 'POINT(9 56)' }, null],
  ['a feature without it', 'Sites', {}, { keyName: '_QEL_ID', keyValue: '7', dataSource: 'Sites' }],
  [
    'a link to a plan',
    'WREN.public.feature2ap/feature2ap',
    { KEYTYPE2: 'KEY:PLAN_ID', KEY2: '12', RESOURCE2: 'Plans', GEOMETRY: 'POINT(1 1)' },
    { keyName: 'PLAN_ID', keyValue: '12', dataSource: 'Plans' },
  ],
])('the next job may be %s', (_what, resourceName, fields, question) => {
  vi.spyOn(GeoLocationManager, 'getCurrentLocation').mockReturnValue(HERE);
  getJson.mockImplementation((_page, _params, success) => success(FETCHED));
  new NavigateToJob().exec(setOf(resourceName, fields));
  expect(getJson.mock.calls.map(([page, params]) => [page, params])).toEqual(
    question ? [['getbykey.aspx', question]] : [],
  );
  expect(navigate).toHaveBeenCalledWith([56, 9], [55.1, 9.2], expect.any(Function), expect.any(Function));
});

test('whoever taps again on a weak line is led to the next job once', () => {
  vi.spyOn(GeoLocationManager, 'getCurrentLocation').mockReturnValue(HERE);
  const command = new NavigateToJob();
  command.exec(setOf('Sites', {}));
  command.exec(setOf('Sites', {}));
  // Both answers arrive, the older one first. It is dropped because the second tap has replaced
  // the search it belongs to.
  for (const [, , success] of getJson.mock.calls) success(FETCHED);
  expect([getJson.mock.calls.length, navigate.mock.calls.length]).toEqual([2, 1]);
});

test('the user is told why there is no way to the next job', () => {
  const command = new NavigateToJob(null, null, 'Next job');
  command.exec(new RecordSet());
  expect(toasts()).toContain('Next job unavailable');
  // This record has its geometry, so nothing is fetched, and the missing position is what stops
  // it.
  command.exec(setOf('Sites', { GEOMETRY: 'POINT(9 56)' }));
  expect(toasts()).toContain('Your position is not known yet.');
  getJson.mockImplementation((_page, _params, _success, fail) => fail(new Error('offline')));
  command.exec(setOf('Sites', {}));
  expect(toasts()).toContain('Unable to query for feature record: offline');
  expect(navigate).not.toHaveBeenCalled();
});
