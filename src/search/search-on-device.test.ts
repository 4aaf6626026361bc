/*
 * Runs the searches against a copy on the device while the data service is offline. The setup
 * happens once for all tests: it copies parcels and addresses, points both resources to the local
 * connection and then cuts the service off. The tests share one mock for outcomes, and results()
 * waits for it and reads the ids from its last call. They cover parcel numbers, owners and
 * suggested addresses.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openWorld } from '../../dev/service/test-world.ts';
import { ask, copyToDevice } from '../../testing/device-copy.ts';
import { openSession } from '../../testing/session.ts';
import { townView } from '../../testing/town-view.ts';
import { listOf } from '../foundation/connection/types.ts';
import { publishGlobal } from '../foundation/names/names.ts';
import { ApplicationObjects } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { LocalConnection } from '../offline/connection/local-connection.ts';
import { openDatabase } from '../platform/database/database.ts';
import { Resource } from '../resources/resource.ts';
import { fieldValueLocate, keywordQuery } from './commands/keyword-query.ts';
import { OwnerLocate } from './commands/owner-locate.ts';
import { ProximityAddressAutocomplete } from './suggestions/proximity-source.ts';
import type { LocateOutcome, Suggestion } from './types.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';
const ADDRESSES = 'Wrenford.Public.Property/Addresses';

beforeAll(async () => {
  const world = await openWorld();
  const remote = await openSession(world);
  const database = openDatabase('searched');
  await copyToDevice(remote, PARCELS, database, 'parcels');
  await copyToDevice(remote, ADDRESSES, database, 'addresses');
  Connections.LOCAL = new LocalConnection({ name: 'searched' }, remote);
  // The global connection stays MX; it is the resources themselves that lead a query to the local
  // database.
  for (const name of [PARCELS, ADDRESSES]) Resource.getResource(name, 'MX')!.setConnectionId('LOCAL');
  await vi.waitFor(() => expect(Connections.LOCAL.isReady()).toBe(true));
  // Copying needs the service, so it goes offline only when both copies are made and the local
  // connection is ready.
  await world.control({ offline: true });
  publishGlobal('connectionID', 'MX');
  publishGlobal('map', townView);
  ApplicationObjects.addMap('m');
  ApplicationObjects.m.addObject('connectionID', 'MX');
});

const outcome = vi.fn<(outcome: LocateOutcome) => void>();
// Without this, results() would return at once with the outcome of the test before.
beforeEach(() => outcome.mockClear());

async function results(): Promise<string[]> {
  await vi.waitFor(() => expect(outcome).toHaveBeenCalled());
  return outcome.mock.lastCall![0].results!.map(({ record }) => String(record!.val('_QEL_ID')));
}

test('a parcel is found by its number, whole or begun', async () => {
  keywordQuery.addCallback('locateCompleted', outcome);
  // Hyphens are taken out on both sides: a parcel number 11-100-01 is compared as 1110001, and the
  // input 1110001 with the wildcard behind it matches.
  const query = "REPLACE(APN, '-', '') LIKE REPLACE('$(USER_INPUT)', '-', '') + '%'";
  const service = { name: 'getquery', datasource: PARCELS, query, maxrecords: '1', fields: '*' };
  keywordQuery.exec({ service, userInput: '1110001', keyField: '_QEL_ID' } as never);
  const [id] = await results();
  expect(id).toMatch(/^0_\d+$/);
  // The next search reports to the same mock, so the first outcome has to go before results() can
  // wait for the second.
  outcome.mockClear();
  // The input names the resource, the field and the beginning of the value, parted by colons. The
  // last digit is left open, so that more than one parcel fits.
  fieldValueLocate.exec({ userInput: `${PARCELS}:APN:11-100-0` });
  expect((await results()).length).toBeGreaterThan(1);
});

test('properties of an owner come in the order of their distance', async () => {
  // Gives an object whose addCallback and removeCallback do nothing.
  const searchBox = Object.fromEntries(['addCallback', 'removeCallback'].map((name) => [name, () => {}]));
  ApplicationObjects.m.addObject('locateUI', searchBox as never);
  const showRecords = vi.fn();
  ApplicationObjects.m.addObject('listObject', { showRecords } as never);
  const search = (params: object) => {
    const context = { applicationObjects: ApplicationObjects.m, map: townView } as never;
    const locate = new OwnerLocate({ OwnerIn: 'a', ResourceName: PARCELS, ...params }, context);
    locate.addCallback('locateCompleted', outcome);
    locate.exec();
  };
  // Both searches ask for the same owner and differ only in DisplayMode: this one answers through
  // outcome, the one for CARD_LIST through showRecords.
  search({});
  const nearest = await results();
  expect(nearest).toHaveLength(5);
  search({ DisplayMode: 'CARD_LIST' });
  await vi.waitFor(() => expect(showRecords).toHaveBeenCalled());
  const listed = showRecords.mock.lastCall![0].map((record: any) => record.val('_QEL_ID'));
  expect(listed.slice(0, 5)).toEqual(nearest);
  expect(listed.length).toBeGreaterThan(5);
});

test('addresses are suggested, and a chosen one leads to its parcel', async () => {
  const autocomplete = {
    displayField: '$(FULL_ADDR)',
    datasource: PARCELS,
    keyName: 'APN',
    keyValue: '$(APN)',
    fields: '_QEL_ID,_DESCRIPTOR,GEOMETRY',
    resourceList: [ADDRESSES],
  };
  // The settings have the shape in which a search file's locates reach the source. The mock is
  // passed along as the listener for what a choice finds.
  const locates = { _locate: { autocompletes: [autocomplete] } } as never;
  const source = new ProximityAddressAutocomplete('m', null, locates, outcome);
  const suggest = (text: string) =>
    new Promise<Suggestion[]>((resolve) => source.getSource(text, resolve as never));
  // Three thousand match.
  const near = await suggest('wrenford');
  // Reads the matching addresses without a limit, to work out independently which ten are nearest.
  const all = { datasource: ADDRESSES, query: "FULL_ADDR LIKE '% Wrenford%'", fields: '_X_COORD,_Y_COORD' };
  const rows = listOf<any>((await ask(Connections.LOCAL, 'GetQuery.aspx', all)).Response.Results.Data.Row);
  // Measures from the point -98.12, 38.42 in plain coordinate units, which is enough to compare
  // the two lists.
  const away = (row: any) => Math.hypot(row._X_COORD + 98.12, row._Y_COORD - 38.42);
  const nearest = rows.map(away).sort((one, other) => one - other);
  // Distances are compared instead of ids, so two addresses equally far away may change places.
  expect(near.map(({ row }) => away(row))).toEqual(nearest.slice(0, 10));
  const [first] = await suggest('street');
  // From a value such as "12 Maple Street" the next search is "mapl, 12": the street cut short, in
  // small letters and before the number. The same address must still be found.
  const [number, name] = first.value.split(' ');
  const found = await suggest(`${name.slice(0, 4)}, ${number}`.toLowerCase());
  expect(found.map(({ value }) => value)).toContain(first.value);
  expect(found.length).toBeLessThanOrEqual(10);
  // Percent sign and apostrophe both have a meaning in a query. Typed by a user they must lead to
  // an empty list, not to a failed search.
  expect(await suggest("100% o'nowhere")).toEqual([]);
  source.handleSelect(null, { item: first });
  expect(await results()).toHaveLength(1);
});
