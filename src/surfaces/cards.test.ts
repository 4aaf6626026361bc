/*
 * Runs the path from a barely known record to a rendered card against a test service. Before each
 * test a new world is opened, a connection is initialised and registered, and the transformer is
 * set up, in that order, since each step uses the one before. The tests then take a record from
 * tappedParcel, hand it to showCard and watch the text of the shared element. Loading goes on
 * after the first rendering, so they wait for text to appear instead of checking at once.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import '../commands/names.ts';
import { Connection } from '../foundation/connection/remote-connection.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { Resources } from '../foundation/registries/resources.ts';
import { Resource } from '../map/resources/resource.ts';
import { loadScriptHost } from '../platform/scripts/script-host.ts';
import { FieldTypes } from '../records/field-types.ts';
import { Record } from '../records/record.ts';
import { buildApplicationContext, publishApplication } from '../state/application-context.ts';
import './names.ts';
import { SurfaceTransformerV2 } from './transformer/record-transformer.ts';
import type { IWidget } from './widgets/widget.ts';

/** The whole way from the record under a finger to its card, with the configuration of the sample county. */
let world: TestWorld;
let registry: ObjectRegistry;
let element: HTMLElement;
const PARCELS = 'Wrenford.Public.Property/Parcels';

beforeAll(loadScriptHost);

beforeEach(async () => {
  // The table is shared by the whole module, so entries of the former test are deleted in place to
  // have resources built anew for the new world.
  for (const name of Object.keys(Resources)) delete Resources[name];
  world = await openWorld();
  const connection = new Connection(`${world.address('').split('?')[0]}InitSession.aspx`, [], { ID: 'MX' });
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, undefined, reject as any));
  // The name has to match the one that showCard passes to Resource.getResource.
  Connections.MX = connection;
  registry = publishApplication(buildApplicationContext(connection), '');
  const locations = ['$(PRODUCTION)/Transformers/$(LAYER_NAME)_$(SURFACE_NAME).xml'];
  SurfaceTransformerV2.init(registry, locations, [], (globalThis as any).Qel.CommandContext);
  element = document.createElement('div');
  document.body.replaceChildren(element);
});

/** The record as a tap finds it: no more than its key and its number. */
async function tappedParcel(): Promise<Record> {
  const query = { datasource: PARCELS, fields: '_QEL_ID', query: "APN = '11-114-18'" };
  const answer = await world.ask('GetQuery.aspx', query);
  const record = new Record('_QEL_ID', PARCELS);
  // The key is asked from the service, so the test doesn't depend on how the sample rows are
  // numbered.
  record.val('_QEL_ID', answer.Response.Results.Data.Row._QEL_ID, FieldTypes.String);
  record.val('APN', '11-114-18', FieldTypes.String);
  return record;
}

/**
 * Resolves as soon as the widget has been rendered, which can be before all fields are loaded. A
 * transform that yields no widget rejects, so the test fails with a clear message instead of
 * running into its timeout.
 */
async function showCard(record: Record): Promise<IWidget> {
  const resource = Resource.getResource(PARCELS, 'MX')!;
  return new Promise((resolve, reject) => {
    SurfaceTransformerV2.transform(record, resource, 'summary', { minVersion: '2.0' }, (set, widget) => {
      if (!widget) return reject(new Error('there is no card'));
      widget.render(set!, element);
      resolve(widget);
    });
  });
}

const text = () => element.textContent!.replace(/\s+/g, ' ').trim();

test('a tapped parcel shows what is known, then all of it, and keeps up with its record', async () => {
  const widget = await showCard(await tappedParcel());
  await vi.waitFor(() => expect(text()).toContain('Parcel 11-114-18'));
  // Owner and land use weren't in the tapped record, so their appearance shows that the rest was
  // loaded and the card followed.
  await vi.waitFor(() => expect(text()).toMatch(/Owner.+Land use/));

  widget.recordSet.getByIndex(0)!.val('OWNER_NAME_1', 'Elldottir & <b>Sons</b>');
  await vi.waitFor(() => expect(text()).toContain('Elldottir & <b>Sons</b>'));
  // The value must show as letters; a b element would mean that it had been parsed as markup.
  expect(element.querySelector('b')).toBeNull();

  widget.dispose();
  widget.recordSet.getByIndex(0)!.val('OWNER_NAME_1', 'Nobody');
  // Updates reach the card with a delay, so checking at once would pass even if the disposed
  // widget still listened.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(text()).not.toContain('Nobody');
});

test('a record that could not be loaded is asked for again when the network is back', async () => {
  const record = await tappedParcel();
  await showCard(record);
  await vi.waitFor(() => expect(text()).toContain('Land use'));
  element.replaceChildren();
  // The card was shown once with the network on. Offline, the same record can then still show its
  // title, but the missing fields must wait.
  await world.control({ offline: true });
  await showCard(record);
  await vi.waitFor(() => expect(text()).toContain('Parcel 11-114-18'));
  await world.control({ offline: false });
  // The test sends the browser event itself; switching the service back on is a separate step and
  // has to come first, so that the new request finds it reachable.
  window.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(text()).toContain('Land use'));
});
