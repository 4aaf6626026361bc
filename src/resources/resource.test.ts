/*
 * Exercises `Resource` against a test service that is opened once and shared, so rows and logged
 * requests pile up from test to test, while the registry of resources is emptied before each. Some
 * resources load their metadata from that service; others get it handed in and are ready at once,
 * which lets their tests run without waiting. Edits go through operation groups: a record is added
 * inside a group, closing the group sends it, and the row is then read back from the service
 * instead of from the record. Where only the request or its absence matters, `getJson` of the
 * connection is spied on.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { openSession, openVersion } from '../../testing/session.ts';
import '../edits/names.ts';
import type { TransactionClient } from '../edits/transaction-client.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { Resources } from '../foundation/registries/resources.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { Point } from '../geometry/point.ts';
import type { Record } from '../records/record.ts';
import { RecordSet } from '../records/record-set.ts';
import { GeometryType, type LayerMetadata, ResourceType } from './metadata.ts';
import { Resource } from './resource.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';
/**
 * The placeholders are filled from the session when the resource is made, here to
 * `Wrenford.ida/Notes`, so the session has to be open first.
 */
const NOTES = '$(ACCOUNT_NAME).$(LOGIN_NAME)/Notes';

let world: TestWorld;

beforeAll(async () => {
  world = await openWorld();
  await openSession(world);
  await openVersion();
});

beforeEach(() => {
  // A new `Resource` takes over the metadata of a registered one with the same name. An entry left
  // behind would spare the next test its request and change what it counts. The keys are deleted
  // one by one because `resource.ts` holds the same object.
  for (const key of Object.keys(Resources)) delete Resources[key];
});

afterEach(() => {
  // The connection outlives a test, so a `getJson` mocked to do nothing would swallow the requests
  // of all later ones.
  vi.restoreAllMocks();
});

afterAll(() => {
  delete Connections.MX;
});

/**
 * Never rejects: a failed load calls back too, with null if no metadata is there.
 */
const loaded = (resource: Resource) =>
  new Promise<LayerMetadata | null>((resolve) => resource.loadResourceMetadata(resolve));

/**
 * Only the logged page is lowercased, so `page` must be given in lower case. The log keeps
 * growing, which is why callers compare counts before and after.
 */
const requestsTo = async (page: string): Promise<any[]> =>
  (await world.state()).requests.filter((request: any) => request.page.toLowerCase().endsWith(page));

/** A resource that has been told what it is; the service doesn't know it. */
function described(metadata: LayerMetadata, name = 'Test/Layer'): Resource {
  const resource = new Resource(name, 'MX');
  // Permissions that aren't null, even empty ones, keep the resource from asking the service, so
  // it is ready when this call returns. They stand before the spread so that a test can give its
  // own. The name mustn't be registered with metadata yet, or what is handed in here is ignored.
  resource.loadResourceMetadata({ Permissions: '', ...metadata });
  return resource;
}

describe('the metadata of a resource', () => {
  test('is loaded once for all who ask, with the permissions that the service tells apart', async () => {
    const resource = new Resource(PARCELS, 'MX');
    const order: string[] = [];
    resource.addCallback('metadataLoaded', () => order.push('observer'));
    const before = (await requestsTo('browselayers.aspx')).length;
    // The second call comes while the first is loading and is put in the waiting list instead of
    // sending a request.
    const answers = await Promise.all(
      ['first', 'second'].map((name) => loaded(resource).finally(() => order.push(name))),
    );
    expect(answers[0]).toBe(answers[1]);
    // The first caller is in fact called back before the observers, but `finally` runs only as a
    // microtask, after the synchronous notification. Hence the observer comes first in the list.
    expect(order).toEqual(['observer', 'first', 'second']);
    expect((await requestsTo('browselayers.aspx')).length).toBe(before + 1);
    expect(resource.keyFields).toEqual(['_QEL_ID']);
    expect([resource.isIdentifiable(), resource.hasField('APN'), resource.hasField('apn')]).toEqual([
      true,
      true,
      false,
    ]);
    expect(resource.getCustomProperty('Hot').Layer).toBe('Qel.Layer.StreamingFeatureLayer');
  });

  test('brings the permissions later when the line was down', async () => {
    const resource = new Resource('Wrenford.ida/Notes', 'MX');
    await world.control({ offline: true });
    // The metadata lacks permissions, so they are asked for. Without an answer the callback still
    // comes, and the request is left to a later retry.
    await new Promise((resolve) => resource.loadResourceMetadata({ Schema: {} }, resolve));
    expect(resource.isWritable()).toBe(false);
    await world.control({ mend: true });
    await vi.waitFor(() => expect(resource.isWritable()).toBe(true));
  });

  test('that the service does not have is null, and is asked for again', async () => {
    const resource = new Resource('Wrenford.Public/Nothing', 'MX');
    // Null isn't remembered as an answer: the metadata stays null, so the second call, made after
    // the first has ended, goes through the request again.
    expect([await loaded(resource), await loaded(resource)]).toEqual([null, null]);
    expect(resource.isReady()).toBe(false);
  });

  // Names count in any case of letters. `constructor` is there because a plain object inherits a
  // member of that name, which a careless lookup would take for a type.
  test.each([
    ['line', 'tile', GeometryType.LINESTRING, ResourceType.TILE],
    ['Polygon', undefined, GeometryType.POLYGON, ResourceType.UNKNOWN],
    ['CURVE', 'constructor', GeometryType.NONE, ResourceType.UNKNOWN],
  ])('names the geometry %s and the type %s', (geometry, type, geometryType, serverType) => {
    const resource = described({ GeometryType: geometry, Type: type });
    expect([resource.getGeometryType(), resource.getServerType()]).toEqual([geometryType, serverType]);
  });

  test('goes over to the next resource of that name, which takes the place of the first', () => {
    const first = described(
      { Permissions: 'rw', Schema: { ElementType: { KeyFields: 'A,B' } } },
      'A.B/Layer',
    );
    // The constructor finds the first object in the registry, copies its metadata and key fields,
    // and registers itself under the same key.
    const second = new Resource('A.B/Layer', 'MX');
    expect(second.getMetadata()).toBe(first.getMetadata());
    expect([second.keyFields, second.isWritable(), second.isSharable()]).toEqual([['A', 'B'], true, false]);
    // No key is registered for this spelling, so the lookup falls back to the standard form of the
    // name, `A.B/Layer`.
    expect(Resource.getResource('A/B/Layer', 'MX')).toBe(second);
    expect(Resource.getResource(NOTES, 'MX')!.resourceName).toBe('Wrenford.ida/Notes');
    expect(Resource.getResource('A/B/Layer', 'GONE')).toBeNull();
  });

  test('tells what calculated fields are made of, and what a view is based on', () => {
    const resource = described({
      Schema: {
        ElementType: {
          KeyFields: 'PIN',
          AttributeType: [
            { name: 'PIN', label: 'Parcel', Datatype: { type: 'string' }, length: 12 },
            { name: '_CFTID' },
            { name: 'TAX' },
            { name: 'DUE', script: "record.val('TAX') * 2", sourceFields: 'Owner.TAX,GONE' },
            { name: 'OWNER', script: "record.Link[0].Row[0].val('NAME')", sourceFields: 'PIN' },
          ],
        },
      },
      RecordProcessor: {
        Type: 'AttributeLinker',
        Params: { Pk: 'PIN,X', Fk: 'APN,X', ToResource: 'Base/Land' },
      },
    });
    // `DUE` gives `Owner.TAX`, cut after the last dot to `TAX`, and `GONE`, which is no field
    // here. `OWNER` reads a linked record and is skipped, and `TAX` itself isn't calculated. That
    // leaves `TAX` alone.
    expect({ ...resource.getSourceFields(['DUE', 'OWNER', 'TAX']) }).toEqual({ TAX: true });
    expect(resource.getFields()[0]).toEqual({ name: 'PIN', label: 'Parcel', dataType: 'string', length: 12 });
    expect(Object.keys(resource.getFields(true, true))).toEqual(['PIN', '_CFTID', 'TAX', 'DUE', 'OWNER']);
    const record = resource.getNewRecord();
    record.val('PIN', '7');
    // The key is copied from `PIN` to `APN` on a clone, so the record passed in must still have no
    // `APN` afterwards.
    const base = resource.getBaseRecord(record);
    expect([base.getResourceName(), base.val('APN'), record.val('APN')]).toEqual([
      'Base/Land',
      '7',
      undefined,
    ]);
  });
});

describe('a place on the map', () => {
  test('is identified even when the metadata has yet to be loaded, and once only', async () => {
    const { Row } = (await world.ask('GetQuery.aspx', { datasource: PARCELS, query: "APN = '11-100-01'" }))
      .Response.Results.Data;
    const place = { pixX: 3.6, pixY: 4, lat: Number(Row._Y_COORD), lon: Number(Row._X_COORD) };
    const resource = new Resource(PARCELS, 'MX');
    // Nothing has loaded the metadata yet, so `locate` does that first and only then sends its own
    // request.
    const answer: any = await new Promise((resolve) =>
      resource.locate(place, null, ['APN', 'NO_FIELD'], resolve),
    );
    // The unknown field is dropped from the request, and the key field is added although nobody
    // asked for it.
    expect(answer.Response.Results.Data.Row).toEqual({ APN: '11-100-01', _QEL_ID: Row._QEL_ID });
    const getJson = vi.spyOn(Connections.MX, 'getJson');
    // Announcing the metadata again mustn't repeat the request: `locate` waits with a callback
    // that is used once, not with an observer.
    resource.notify('metadataLoaded', resource.getMetadata());
    expect(getJson).not.toHaveBeenCalled();

    const nowhere = new Resource('Wrenford.Public/Nothing', 'MX');
    expect(await new Promise((resolve) => nowhere.locate(place, null, [], resolve))).toBeNull();
  });

  test.each([
    ['POLYGON', ['OWNER', '*', 'ID'], { fields: '*' }],
    ['POINT', ['PARCEL_ID', 'GONE', ''], { fields: 'PARCEL_ID,ID', bufferDist: 14, bufferUnit: '3' }],
  ])('of a %s layer is asked for with the fields %s', (geometry, fields, expected) => {
    const attributes = ['ID', 'PARCEL_ID', 'OWNER'].map((name) => ({ name }));
    const resource = described({
      GeometryType: geometry,
      Schema: { ElementType: { KeyFields: 'ID', AttributeType: attributes } },
    });
    // The metadata is there already, so `locate` calls this within the same turn and the arguments
    // can be read right after it.
    const getJson = vi.spyOn(Connections.MX, 'getJson').mockImplementation(() => {});
    // About a metre to the pixel.
    const map = {
      // Latitude is negated because pixels count downwards while latitude grows upwards.
      tryPixelToLocation: ({ x, y }: Point) => ({ longitude: x / 111_000, latitude: -y / 111_000 }),
    };
    resource.locate({ pixX: 0.6, pixY: 0, lat: 5, lon: 6 }, map, fields, undefined, { filter: "A = 'b'" });
    // Pixels are rounded, 0.6 to 1. `*` makes the other names needless; otherwise unknown and
    // empty names go and the key field `ID` is added.
    expect(getJson.mock.calls[0][1]).toEqual({
      dataSource: 'Test/Layer',
      pixX: 1,
      pixY: 0,
      lat: 5,
      long: 6,
      keyField: 'ID',
      query: "A = 'b'",
      ...expected,
    });
  });
});

describe('an edited record', () => {
  const notes = async () => {
    const resource = Resource.getResource(NOTES, 'MX')!;
    await loaded(resource);
    return resource;
  };
  const closeGroup = () =>
    new Promise((resolve, reject) => OperationManager.endOperationGroup(resolve as any, reject as any));
  // Undefined when the service has no such row, which is how the tests recognise a deleted or
  // undone record.
  const rowOf = async (record: Record) =>
    (
      await world.ask('GetQuery.aspx', {
        datasource: 'Wrenford.ida/Notes',
        query: `_QEL_ID = '${record.getKey()}'`,
      })
    ).Response.Results.Data?.Row;

  test('reaches the data service when its group closes, and is taken back there by an undo', async () => {
    const resource = await notes();
    const changes: string[] = [];
    resource.recordChanged.addCallback(({ action, records }) => changes.push(`${action} ${records.length}`));
    const record = resource.getNewRecord();
    record.val('TITLE', 'Gate is locked');
    record.val('GEOMETRY', new Point(-98.1, 38.4));
    OperationManager.beginOperationGroup('note');
    resource.addRecord(record);
    expect(resource.isInEdit()).toBe(true);
    await closeGroup();
    expect(await rowOf(record)).toMatchObject({ TITLE: 'Gate is locked' });
    expect(resource.isInEdit()).toBe(false);

    OperationManager.beginOperationGroup('text');
    // Stores the state before the change without announcing it, so that the next call has
    // something to compare with.
    resource.addRecord(record, null, null, false);
    record.val('BODY', 'Key at the shop');
    resource.addRecord(record);
    await closeGroup();
    expect(await rowOf(record)).toMatchObject({ BODY: 'Key at the shop' });

    OperationManager.undo(true);
    await vi.waitFor(async () => expect((await rowOf(record)).BODY ?? '').toBe(''));
    OperationManager.undo(true);
    await vi.waitFor(async () => expect(await rowOf(record)).toBeUndefined());
    // An update carries two records, the new state and the former one, and so does its undo.
    // Undoing the insert is a delete of one. The call that didn't save leaves no entry.
    expect(changes).toEqual(['Insert 1', 'Update 2', 'Update 2', 'Delete 1']);
  });

  test('gives up a value that is set to null, but not a shape that was never fetched', async () => {
    const resource = await notes();
    const record = resource.getNewRecord();
    record.val('TITLE', 'Well');
    record.val('BODY', 'dry');
    record.val('GEOMETRY', new Point(-98.1, 38.4));
    OperationManager.beginOperationGroup('note');
    resource.addRecord(record);
    await closeGroup();
    record.val('BODY', null);
    record.val('GEOMETRY', null);
    OperationManager.beginOperationGroup('text');
    for (const saves of [false, true]) resource.addRecord(record, null, null, saves);
    await closeGroup();
    // A null in `BODY` empties the value, while a null shape counts as not fetched and leaves the
    // stored one alone.
    expect(await rowOf(record)).toMatchObject({ TITLE: 'Well', BODY: '', GEOMETRY: 'POINT(-98.1 38.4)' });
  });

  test('that was first stored without saving is one update from the first to the second state', async () => {
    const resource = await notes();
    const observer = vi.fn();
    resource.addCallback('recordChanged', observer);
    const record = resource.getNewRecord();
    record.addLink('photos', new RecordSet(['ID']));
    const links = record.getProperty('link');
    resource.addRecord(record, null, null, false);
    // Storing without saving tells no observer, and it takes the links off the record; the former
    // state keeps them, as checked below.
    expect([observer.mock.calls.length, record.getProperty('link')]).toEqual([0, null]);

    record.val('TITLE', 'new');
    OperationManager.beginOperationGroup('note');
    resource.addRecord(record);
    const [[[after, before], action]] = observer.mock.calls;
    expect([action, after.val('TITLE'), before.val('TITLE')]).toEqual(['Update', 'new', undefined]);
    expect(before.getProperty('link')).toBe(links);
    OperationManager.undo(true);
    // After the undo the pair is the other way round: the restored state first, the one it
    // replaces second.
    expect(observer.mock.calls[1][0].map((each: Record) => each.val('TITLE'))).toEqual([undefined, 'new']);
    expect(before.getProperty('link')).toBe(links);
  });

  test('without its key yet is not taken for another one', () => {
    const resource = described({ Schema: { ElementType: { KeyFields: 'PIN,UNIT' } } });
    const [one, other] = [resource.getNewRecord(), resource.getNewRecord()];
    const actions: string[] = [];
    resource.recordChanged.addCallback(({ action }) => actions.push(action));
    OperationManager.beginOperationGroup('parcels');
    // Both key fields are still empty on both records. Compared by key alone, `other` would pass
    // for `one` and come out as an update; only the repeated `one` may.
    for (const record of [one, other, one]) resource.addRecord(record);
    OperationManager.undo(true);
    // The undo is announced too, so only the first three actions belong to the loop.
    expect(actions.slice(0, 3)).toEqual(['Insert', 'Insert', 'Update']);
  });

  test('is deleted with no more than the fields that name the row', async () => {
    const resource = await notes();
    const record = resource.getNewRecord();
    record.val('TITLE', 'old');
    resource.removeRecord(record, false);
    const client = Connections.MX.getTransactionClient() as TransactionClient;
    // The change is written straight into an open transaction, whose text can then be read without
    // sending it.
    client.beginTransaction();
    resource.persistStateChange({ record, action: 'Delete' } as any);
    expect(client.getTransactionXml()).toMatch(/<Delete resource="Wrenford.ida\/Notes">/);
    expect(client.getTransactionXml()).toContain(record.getKey());
    expect(client.getTransactionXml()).not.toContain('old');
    // The client belongs to the shared connection, so the deletion mustn't stay in it for a later
    // test.
    client.clearTransaction();
  });
});

test('an edit on the device is heard by those who listen to the layer of the data service, and the other way round', () => {
  const ofService = new Resource(PARCELS, 'MX');
  // Has to be registered before the resource on it is made, since the constructor stops early
  // without a connection.
  Connections.LOCAL = { getTransactionClient: () => Connections.MX.getTransactionClient() } as never;
  const ofDevice = new Resource('Wrenford/Public/Property/Parcels', 'LOCAL');
  const heard: string[] = [];
  for (const [name, resource] of Object.entries({ ofService, ofDevice })) {
    resource.addCallback('recordChanged', (_records, action) => heard.push(`${name} ${action}`));
  }
  // Another layer of the same service, whose observer must stay silent.
  new Resource('Wrenford.Public.Property/Owners', 'MX').addCallback('recordChanged', () =>
    heard.push('none'),
  );
  for (const resource of [ofDevice, ofService]) resource.removeRecord(resource.getNewRecord());
  // Two removals, each heard by both objects, give four entries.
  expect(heard.sort()).toEqual([
    'ofDevice Delete',
    'ofDevice Delete',
    'ofService Delete',
    'ofService Delete',
  ]);
  // Comes before the connection is removed, because the objects recognise a layer of the device by
  // comparing with `Connections.LOCAL`.
  OperationManager.undo(true);
  delete Connections.LOCAL;
});

test('a layer that is gone already counts as deleted', async () => {
  const [gone, kept] = [new Resource('Wrenford.ida/Gone', 'MX'), new Resource(PARCELS, 'MX')];
  // The failure is good for one request, so `kept` must be deleted first to use it up. Its message
  // doesn't say that the layer is missing, so the callback gets false and the resource stays
  // registered.
  await world.control({ fail: { page: 'managelayers', message: 'Not now', times: 1 } });
  expect(await new Promise((resolve) => kept.delete(resolve))).toBe(false);
  expect(await new Promise((resolve) => gone.delete(resolve))).toBe(true);
  expect(Object.keys(Resources)).toEqual([`${PARCELS}_MX`.toUpperCase()]);
});
