/*
 * Runs the copy command in a shared test world and checks the record it stores, the toasts it
 * raises and what the configured form is handed. The world and its version are opened once for all
 * tests, while spies, call counts and toasts are cleaned up after each one. Since exec returns
 * before the work is done, the tests wait for a callback, a toast or a spy before they look at the
 * outcome.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type CardWorld, openCardWorld, PARCELS } from '../../../testing/card-world.ts';
import { openVersion } from '../../../testing/session.ts';
import '../../edits/names.ts';
import { SurfaceTransformer } from '../../cards/transformer/first-transformer.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { GeometryType } from '../../resources/metadata.ts';
import { Resource } from '../../resources/resource.ts';
import { CopyGeometryCommand } from './copy-geometry-command.ts';
import { symbologyFor } from './copy-symbology.ts';

const SITES = '$(ACCOUNT_NAME).$(LOGIN_NAME)/Sites';
const ADDRESSES = '$(PRODUCTION).Property/Addresses';

let world: CardWorld;
const refresh = vi.fn();
const toasts = () => document.querySelector('.toasts')?.textContent ?? '';

beforeAll(async () => {
  world = await openCardWorld();
  await openVersion();
});
afterEach(() => {
  vi.restoreAllMocks();
  refresh.mockClear();
  // Toasts stand in the document that the tests share. Each is clicked away so that its text can
  // not meet or spoil what the next test expects of toasts().
  for (const toast of document.querySelectorAll<HTMLElement>('.toast')) toast.click();
});

function makeCommand(params: object): CopyGeometryCommand {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The map lists this one layer twice, so refreshing what shows the destination counts as two
  // calls. Its reference is written in capitals, unlike the name that newest asks for, so the
  // match may not depend on case.
  const layer = {
    getResourceReferences: () => [{ getResourceName: () => 'WRENFORD.IDA/Sites' }],
    refresh,
  };
  const context: any = {
    applicationObjects: world.registry,
    map: { qelLayers: [layer, layer] },
    appVersion: 'desktop',
  };
  // The params of a test are spread last and win over these defaults, even with undefined: that is
  // how the form test takes SuppressEditForm away again.
  return new CopyGeometryCommand(
    {
      ResourceName: PARCELS,
      ConnectionId: 'MX',
      KeyFields: '_QEL_ID',
      KeyValues: '0_900',
      HideUI: 'true',
      SuppressEditForm: 'TRUE',
      ...params,
    },
    context,
    'Copy',
  );
}

async function newest(datasource: string): Promise<any> {
  // Narrows the answer to rows of the current session, so that records that were there before do
  // not count.
  const query = `_SESSIONID = '${Connections.MX.sessionId}'`;
  const answer = await world.ask('GetQuery.aspx', { datasource, fields: '*', query });
  // Row may be one object or an array of them; wrapping and flattening gives a list in both cases.
  // The last one is taken for the newest.
  const rows = [answer.Response.Results.Data.Row].flat();
  return rows.at(-1);
}

test('the service copies the geometry, and the wanted fields, into a new record', async () => {
  const heard = vi.fn();
  const params = {
    DestinationResourceName: SITES,
    ReturnGeoType: '3',
    CopyFields: 'true',
    CopyFieldsExclude: 'APN',
    'fieldCopy::NAME': 'The copy',
    'fieldCopy::NAME::x': 'no',
    SuccessCallback: heard,
  };
  makeCommand(params).exec();
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(2));
  expect(refresh).toHaveBeenCalledTimes(2);
  expect(toasts()).toBe('');
  const site = await newest('Wrenford.ida/Sites');
  // The fieldCopy::NAME value wins over the copied one, the key with a further ::x changes
  // nothing, and APN stays empty because it is excluded. SITE_ADDR below shows that the other
  // fields do come along.
  expect(site).toMatchObject({ NAME: 'The copy', APN: '', DRAW_TYPE: '4' });
  expect(site.SITE_ADDR).not.toBe('');
  expect(site._GEO_TYPE).not.toBe('');
  // The standard look of a polygon, as no drawCommand is registered at this point.
  expect(site._SYMBOLOGY).toBe('BasicSymbolizer=FILL_COLOR:#7FFFFF00;STROKE_COLOR:#FF00FFFF;SIZE:2');
});

// The first case leaves out ReturnGeoType, with which the same destination takes the copy in the
// test above.
test.each([
  ['a layer of points', { DestinationResourceName: SITES }, 'destination layer are incompatible.'],
  [
    'a layer of others',
    { DestinationResourceName: ADDRESSES },
    'You do not have write access to this layer.',
  ],
  ['no record at all', { DestinationResourceName: SITES, KeyValues: '' }, 'There is no record to copy.'],
])('nothing is made of %s', async (_what, params, message) => {
  makeCommand(params).exec();
  await vi.waitFor(() => expect(toasts()).toContain(message));
});

test('a copy that can not be made keeps no later edit back', async () => {
  vi.spyOn(Resource.prototype, 'addRecord').mockImplementationOnce(() => {
    throw new Error('No room');
  });
  makeCommand({ DestinationResourceName: SITES, ReturnGeoType: '3' }).exec();
  await vi.waitFor(() => expect(toasts()).toContain('No room'));
  // A group left open after the failure would take in the edits that follow.
  expect(OperationManager.getCurrentGroup()).toBeNull();
});

test('the configured form gets the record, opens once, and closes when it has stored it', async () => {
  const transform = vi.spyOn(SurfaceTransformer, 'transform').mockImplementation(() => {});
  makeCommand({ DestinationResourceName: PARCELS, SuppressEditForm: undefined }).exec();
  await vi.waitFor(() => expect(transform).toHaveBeenCalled());
  const [record, , surface, show, params] = transform.mock.calls[0] as any[];
  expect([surface, record.val('GEOMETRY')]).toEqual([
    'EditForm',
    expect.stringMatching(/^\{R\d+\.GEOMETRY\}$/),
  ]);
  // Stands in for the transformer, which is mocked and draws nothing. Null opens no dialog, the
  // first markup opens one, and the second must not open another. "CopyForm" is the title followed
  // by the content.
  for (const markup of [null, '<b>Form</b>', '<b>Again</b>']) show(markup);
  expect([...document.querySelectorAll('dialog')].map(({ textContent }) => textContent)).toEqual([
    'CopyForm',
  ]);
  params.editAttributesTransactionFailed(new Error('No room'));
  expect(toasts()).toContain('Copy Geometry has encountered an error:\r\nNo room');
  expect(document.querySelector('dialog')).toBeNull();
});

test('a copy is drawn as the drawing tools would draw it now', () => {
  const line = () => symbologyFor(GeometryType.LINESTRING, world.registry);
  expect(line()).toBe('BasicSymbolizer=STROKE_COLOR:#FF00FFFF;SIZE:2');
  const renderingProperties = { FILL_COLOR: '#1', STROKE_COLOR: 'a:b', SIZE: 5 };
  // Nothing takes this object out of the shared registry again, so tests that expect the standard
  // look have to run before this one.
  world.registry.addObject('drawCommand', { renderingProperties });
  // FILL_COLOR is dropped for a line, and the colon inside the value is encoded because a bare one
  // parts name from value.
  expect(line()).toBe('BasicSymbolizer=STROKE_COLOR:a%3Ab;SIZE:5');
  expect(symbologyFor(GeometryType.HYBRID, world.registry)).toBeNull();
});
