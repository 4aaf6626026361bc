/*
 * Checks a LocalConnection against a live Connection to the test data service: both get the same
 * requests, and their answers have to agree. The setup copies parcels and owners into the device
 * database "county", and the tests share the two connections, that database and the response
 * cache. Where the device lacks something, the tests ask twice, once through the connection, which
 * may turn to the data service, and once through its "alone" member, which may not. Tests for
 * relation tables, kept files and refusals add their own tables and cache entries, so later tests
 * run on what earlier ones left.
 */
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { openWorld } from '../../../dev/service/test-world.ts';
import { ask, copyToDevice } from '../../../testing/device-copy.ts';
import { makeDeviceTable, SYSTEM_FIELDS } from '../../../testing/device-tables.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { responseCache } from '../../foundation/connection/response-cache.ts';
import { listOf, type RequestParameters } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import '../../foundation/connection/names.ts';
import { LocalConnection } from './local-connection.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';
const OWNERS = 'Wrenford.Public.Property/Owners';

let remote: Connection;
let local: LocalConnection;

// The order matters: the LocalConnection copies account and login from the remote one when it is
// constructed, and replaces $(ACCOUNT_NAME) in paths from that copy. Constructed before the remote
// session has begun, it would keep whatever stood there at that moment.
beforeAll(async () => {
  const world = await openWorld();
  const base = world.address('').split('?')[0];
  remote = new Connection(`${base}InitSession.aspx`, ['t0'], { ID: 'MX' });
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  // Connection.init reports through callbacks, so it is wrapped in a promise; a failed login then
  // stops the setup instead of leaving it waiting.
  await Promise.all([
    loadScriptHost(),
    new Promise<void>((resolve, reject) => remote.init(key, resolve, undefined, reject as any)),
  ]);
  Connections.MX = remote;
  const database = openDatabase('county');
  await copyToDevice(remote, PARCELS, database, 'parcels');
  await copyToDevice(remote, OWNERS, database, 'owners');
  local = new LocalConnection({ name: 'county' }, remote);
  Connections.LOCAL = local;
  // The constructor returns before the edit version is open. isReady() turns true after the
  // version is found or begun and record numbers are reserved, so the setup polls for it.
  await vi.waitFor(() => expect(local.isReady()).toBe(true));
});

/**
 * Gives the answers in the order remote, local. Each connection gets its own copy of the
 * parameters, because LocalConnection writes a connectionid into the object that it is given.
 */
const both = (page: string, params: RequestParameters) =>
  Promise.all([remote, local].map((connection) => ask(connection, page, { ...params })));

const FIELDS = ['APN', 'ACRES', 'YEAR_BUILT', 'OWNER_NAME_2'];

/** The records of an answer, all values as texts, with the names of the owners that a link leads to. */
function recordsOf(answer: any, fields: string[] = FIELDS): unknown[] {
  // An answer with links holds several record sets; the first is that of the layer asked for, and
  // the linked owners are reached through its records.
  const [records] = JSON2RecordSet(answer);
  // A field that is null or wasn't asked for becomes an empty text, so a request for APN alone can
  // still be read with all of FIELDS. Owner names go behind the fields, so a parcel with two
  // owners gives a list of six texts.
  return (records?.toArray() ?? []).map((record) => [
    ...fields.map((field) => String(record.val(field) ?? '')),
    ...(record.getProperty('link')?.OWNERS.toArray() ?? []).map((owner: any) => owner.val('OWNER_NAME')),
  ]);
}

/**
 * Builds the two parameters of a linked request. The name OWNERS has to stand both in the field
 * list and in the definitions, as the two are matched by it. The given members come last and so
 * replace the usual ones: an empty ToKey makes the definition incomplete.
 */
const link = (members: object) => ({
  fields: 'APN,OWNERS(OWNER_NAME)',
  links: JSON.stringify({
    OWNERS: { Class: 'Qel.Sorbel.Links.KeyLink', To: OWNERS, FromKey: 'APN', ToKey: 'APN', ...members },
  }),
});

// The lists are compared in order, so requests that can bring several records carry an orderBy.
// Spellings such as QUERY and MaxRecords are deliberate, since parameter names count without
// regard to case. The key "none" belongs to no parcel and must simply be missing from the answer,
// not make it fail.
test.each<[string, RequestParameters]>([
  ['GetQuery.aspx', { query: "APN LIKE '11-1%' AND YEAR_BUILT > 1950", orderBy: 'APN', sortDir: 'desc' }],
  ['GetQuery.aspx', { query: 'OWNER_NAME_2 IS NULL AND ACRES < 0.1', orderBy: 'ACRES,APN' }],
  ['GetQuery.aspx', { QUERY: "replace(APN, '-', '') LIKE '1110' + '%'", orderBy: 'APN', MaxRecords: 7 }],
  ['GetQuery.aspx', { subquery: 'LAND_VALUE / ACRES > 400000', query: "SITE_CITY <> ''", orderBy: 'APN' }],
  ['getbykey.aspx', { keyName: 'APN', keyValue: '11-100-01,11-100-02,none', orderBy: 'APN' }],
  ['getbykey.aspx', { keyName: 'APN', keyValue: '' }],
  ['getquery.aspx', { inclusionGeometries: 'POINT(-98.12 38.42)', bufferDist: 150, orderBy: 'APN' }],
  [
    'GetByGeometry.aspx',
    { geo: 'POINT(-98.12 38.42)', geoBufferDist: 0.1, geoBufferUnit: 1, orderBy: 'APN' },
  ],
  ['getquery.aspx', { query: "APN LIKE '11-10%'", orderBy: 'APN', ...link({}) }],
  ['getquery.aspx', { query: "APN LIKE '11-10%'", orderBy: 'APN', ...link({ Query: 'SHARE < 60' }) }],
  ['getquery.aspx', { query: "APN = 'none'", ...link({}) }],
])('%s answers %j as the data service does', async (page, params) => {
  // The parameters of the case come last, so the field list from link() takes the place of FIELDS.
  const answers = await both(page, { datasource: PARCELS, fields: FIELDS.join(), ...params });
  const [theirs, ours] = answers.map((answer) => recordsOf(answer));
  expect(ours).toEqual(theirs);
  // Two empty answers would also be equal. This demands records everywhere except in the two cases
  // that are meant to find nothing: the empty key and the APN "none".
  expect(theirs.length > 0).toBe(params.keyValue !== '' && params.query !== "APN = 'none'");
});

// Addresses was not copied to the device. The parcels are read here, their APNs are collected as
// keys, and the query for the linked set goes on to the data service; the join by key still
// happens on the device.
test('records on the device may lead to others that only the data service has', async () => {
  const { links } = link({ To: 'Wrenford.Public.Property/Addresses' });
  const answers = await both('GetQuery.aspx', {
    ...{ datasource: PARCELS, query: "APN LIKE '11-10%'", orderBy: 'APN' },
    ...{ fields: 'APN,OWNERS(FULL_ADDR)', links },
  });
  // Compares the number of rows in each set: the parcels first, then the addresses that they lead
  // to.
  const [theirs, ours] = answers.map(({ Response }) =>
    Response.Results.RecordSet.map((set: any) => listOf(set.Data?.Row).length),
  );
  expect(ours).toEqual(theirs);
  expect(ours[1]).toBeGreaterThan(10);
});

// The refusal of the linked query is turned into an empty set, so the parcels must arrive in full
// and the link must lead to nothing.
test('a link to a layer that the data service doesn’t give to the user takes nothing from the records themselves', async () => {
  const { fields, links } = link({ To: 'Wrenford.Public.Property/Withheld' });
  const params = { datasource: PARCELS, query: "APN LIKE '11-10%'", fields, links };
  const [records] = JSON2RecordSet(await ask(local, 'GetQuery.aspx', params));
  expect(records!.toArray().length).toBeGreaterThan(10);
  expect(records!.toArray()[0].getProperty('link')?.OWNERS?.toArray() ?? []).toEqual([]);
});

// Asks through "alone", since otherwise the data service could answer and hide that the device had
// not recognised its own table under this spelling.
test.each(['wrenford.PUBLIC.Property/Parcels', '$(ACCOUNT_NAME)/Public/Property/Parcels'])(
  'the device has "%s"',
  async (datasource) => {
    const params = { datasource, maxRecords: 1 };
    const answer = new Promise<any>((resolve, reject) =>
      local.alone.getJson('GetQuery.aspx', params, resolve, reject),
    );
    expect(recordsOf(await answer)).toHaveLength(1);
  },
);

// The page takes long and lat, which the device turns into a point in that order and uses as the
// geometry to search with.
test('a tap finds the parcel under it', async () => {
  const [, answer] = await both('Identify.aspx', { datasource: PARCELS, long: -98.12, lat: 38.42 });
  expect(recordsOf(answer)).toHaveLength(1);
});

test('buckets hold the same records as those of the data service', async () => {
  // The record is a list with one text in it, which String() below turns into that text.
  const [tile] = recordsOf(await ask(local, 'GetQuery.aspx', { datasource: PARCELS, maxRecords: 1 }), [
    '_CFTID',
  ]);
  // Makes four neighbouring cells from the first ten characters of the tile: one that starts with
  // 0123012301 gives 01230123010 to 01230123013.
  const cells = [0, 1, 2, 3].map((digit) => String(tile).slice(0, 10) + digit).join();
  const sizes = await Promise.all(
    [remote, local].map(async (connection) => {
      // Each connection makes its own directory, and the query of each bucket goes back to the
      // connection that wrote it. The queries themselves may differ; what must agree is the cells
      // and the number of records in them.
      const directory = await ask(connection, 'GetDD.ashx', {
        layer: PARCELS,
        CftId: cells,
        minBucketSize: 20,
      });
      const buckets = listOf<any>(directory.Response.Results.Data.Row).map(async ({ CFTID, QUERY }) => {
        const params = { datasource: PARCELS, query: QUERY, fields: 'APN', maxRecords: -1 };
        return [CFTID, recordsOf(await ask(connection, 'GetQuery.aspx', params)).length];
      });
      return Object.fromEntries(await Promise.all(buckets));
    }),
  );
  expect(sizes[1]).toEqual(sizes[0]);
  // Keeps the comparison from passing on a directory with hardly any buckets.
  expect(Object.keys(sizes[0]).length).toBeGreaterThan(3);
});

// The link names no keys, so the RL. fields make _QEL_ID the key on both sides. The comma in "j,1"
// shows that keys travel as a list: joined and split again, it would become two keys.
test('the forms of a relation table bring a record for each relation', async () => {
  const field = (name: string) => ({ name, Datatype: { type: 'string' } });
  const own = ['NAME', 'KEY1', 'KEY2', 'RESOURCE1', 'RESOURCE2', 'KEYTYPE1', 'KEYTYPE2', 'RTYPE'].map(field);
  const metadata = { Schema: { ElementType: { AttributeType: [...SYSTEM_FIELDS, ...own] } } };
  const database = openDatabase('county');
  const fill = async (table: string, rows: object[]) => {
    await makeDeviceTable(database, table, metadata);
    await database.transaction((transaction) => {
      for (const row of rows) {
        const columns = Object.keys(row).join();
        // Put into the statement below, the list turns into text with commas, so two columns give
        // "?,?".
        const places = Object.keys(row).map(() => '?');
        transaction.execute(
          `INSERT INTO ${table} (${columns}, _STATUS) VALUES (${places}, 'Active')`,
          Object.values(row),
        );
      }
    });
  };
  // The letter case differs from that in the request on purpose, as resources are compared in
  // capitals.
  const relation = {
    RESOURCE1: 'Acct.ida/Jobs',
    RESOURCE2: 'ACCT.IDA/TOOLS',
    KEYTYPE1: 'KEY:_QEL_ID',
    KEYTYPE2: 'KEY:_QEL_ID',
  };
  await fill('Jobs', [{ _QEL_ID: 'j,1' }, { _QEL_ID: 'j2' }]);
  await fill('Tools', [
    { _QEL_ID: 't1', NAME: 'Saw' },
    { _QEL_ID: 't2', NAME: 'Axe' },
  ]);
  // For the job "j,1" the first two rows count. The third belongs to another job, and the fourth
  // starts from another resource, so it must not bring the axe a second time.
  await fill('Uses', [
    { ...relation, KEY1: 'j,1', KEY2: 't1', RTYPE: 'own' },
    { ...relation, KEY1: 'j,1', KEY2: 't2', RTYPE: 'lent' },
    { ...relation, KEY1: 'j2', KEY2: 't2', RTYPE: 'own' },
    { ...relation, KEY1: 'j,1', KEY2: 't2', RTYPE: 'own', RESOURCE1: 'other' },
  ]);
  const answer = await ask(local, 'getQuery.aspx', {
    datasource: 'Acct.ida/Jobs',
    fields: '_QEL_ID,RTABLE(_QEL_ID,RL.KEY2,RL.RTYPE)',
    query: "_QEL_ID='j,1'",
    links: {
      RTABLE: {
        Class: 'Qel.Sorbel.Links.Rlink',
        RTABLE: 'Acct.ida/Uses',
        To: 'Acct.ida/Tools',
        RTYPE: '1=1',
      },
    },
  });
  const [jobs, tools] = answer.Response.Results.RecordSet;
  // The value holds positions in the set of tools: 0 for the saw and 1 for the axe. The comparison
  // is exact, so no field that was read just for the join may remain.
  expect(jobs.Data.Row).toEqual({
    _QEL_ID: 'j,1',
    Link: [{ Name: 'RTABLE', ToResource: 'acct.ida/tools', value: '0,1' }],
  });
  // Matched loosely, because the tools also carry links back to the job.
  expect(tools.Data.Row).toMatchObject([
    { _QEL_ID: 't1', 'RL.KEY2': 't1', 'RL.RTYPE': 'own' },
    { _QEL_ID: 't2', 'RL.KEY2': 't2', 'RL.RTYPE': 'lent' },
  ]);
});

describe('files', () => {
  // The same file is kept once as text and once as an object, told apart by outputFormat. The
  // entries of the last run stay behind, and the refusals at the end of the file ask for gone.txt
  // again.
  beforeEach(() => {
    responseCache.clearAll();
    responseCache.set('getfile', 'Wrenford.ida/a.xml', '<a/>', { outputFormat: 'xml' });
    responseCache.set('getfile', 'Wrenford.ida/a.xml', { a: 1 }, { outputFormat: 'json' });
    responseCache.set(
      'getfile',
      'gone.txt',
      { Response: { Error: { message: 'File not found' } } },
      {},
      { isError: true },
    );
    responseCache.set('browsepath', 'config.*.xml', { Files: { File: [] } });
  });

  // Without an output format the page asks for XML and gets the text; with JSON it gets the
  // object.
  test.each<[string, RequestParameters, unknown]>([
    ['GetFile.aspx', { File: '$(ACCOUNT_NAME).$(LOGIN_NAME)/a.xml' }, '<a/>'],
    ['GetFile.aspx', { file: 'Wrenford.ida/a.xml', OUTPUTFORMAT: 'JSON' }, { a: 1 }],
    ['BrowsePath.aspx', { Folder_Name: 'Config/', Search_Pattern: '*.xml' }, { Files: { File: [] } }],
    ['BrowseLayers.aspx', { layers: `${PARCELS},none` }, { Layers: { Layer: [{ Description: 'Parcels' }] } }],
    ['BrowseLayers.aspx', { layers: 'none' }, { Layers: {} }],
  ])('%s with %j', async (page, params, answer) => {
    expect(await ask(local, page, params)).toMatchObject(answer as object);
  });

  // A direct call passes by the step that sets XML as the usual format. A missing name is thrown
  // at once here, while getJson hands it to the error callback.
  test('asked for directly, a file with an object in it comes as an object', async () => {
    const file = 'Wrenford.ida/a.xml';
    expect(await new Promise((resolve) => local.getFile({ file }, resolve))).toEqual({ a: 1 });
    expect(() => local.getFile({})).toThrow("Missing required parameter 'file'");
  });

  // An answer with Layers but no Layer sends a browse on to the data service. A file may have the
  // same members, and must not be taken for such an answer.
  test('a file that lists layers of its own is read here, and not asked for', async () => {
    const file = 'Wrenford.ida/Cache.xml';
    responseCache.set('getfile', file, { Layers: { fileList: {} } }, { outputFormat: 'json' });
    const askService = vi.spyOn(remote, 'getFile');
    await new Promise((resolve) => local.getFile({ file }, resolve));
    expect(askService).not.toHaveBeenCalled();
  });
});

test.each<[string, RequestParameters]>([
  ['GetFile.aspx', { file: '$(ACCOUNT_NAME).Public/Config/Search.xml' }],
  ['BrowsePath.aspx', { folder_name: 'Wrenford.Public/Config', search_pattern: '*.xml' }],
  ['GetQuery.aspx', { datasource: 'Wrenford.Public.Base/Parks' }],
  ['GetQuery.aspx', { datasource: PARCELS, viewInTime: '2025-02-01', maxRecords: 1 }],
  ['GetDD.ashx', { layer: 'Wrenford.Public.Base/Parks', CftId: ['0', '1'] }],
])('%s: the data service has %j, but not the device alone', async (page, params) => {
  const alone = new Promise((resolve, reject) => local.alone.getJson(page, { ...params }, resolve, reject));
  // The three patterns stand for what the device lacks: a file or listing, a table, and the state
  // of a layer at an earlier time.
  await expect(alone).rejects.toMatchObject({
    message: expect.stringMatching(/not available|table name|viewintime/),
  });
  const answer = await ask(local, page, { ...params });
  expect(typeof answer === 'string' || answer.Files?.File || answer.Response.Results).toBeTruthy();
});

test('a record beyond the part of its layer that the device holds comes from the data service', async () => {
  const datasource = 'Wrenford.Public.Base/Streets';
  const [street] = listOf((await ask(remote, 'GetQuery.aspx', { datasource })).Response.Results.Data.Row);
  const [metadata] = listOf((await ask(remote, 'BrowseLayers.aspx', { layers: datasource })).Layers.Layer);
  // The description says that the device holds just a part of the layer, and no rows are put into
  // the table. A key that isn't found therefore proves nothing, and the question has to go on.
  const part = { ...metadata, part: "_QEL_ID = 'none'" };
  await makeDeviceTable(openDatabase('county'), 'streets', part, datasource);
  const question = { datasource, keyName: '_QEL_ID', keyValue: street._QEL_ID };
  const { Response } = await ask(local, 'GetByKey.aspx', { ...question });
  expect(Response.Results.Data.Row._QEL_ID).toBe(street._QEL_ID);
  // Nobody has said that there is none.
  const alone = new Promise((resolve, reject) =>
    local.alone.getJson('GetByKey.aspx', question, resolve, reject),
  );
  await expect(alone).rejects.toBeTruthy();
});

// The messages are compared in full. "Linking Type X" has a capital because the class is put in
// capitals before it is checked, and for other.txt the device's own message remains when the data
// service has no such file either.
test.each<[string, RequestParameters, string]>([
  ['', {}, 'A service name is required for .getJson() call'],
  ['GetByGeometry.aspx', {}, 'LocalConnection - Unsupported query: getbygeometry.aspx'],
  ['GetFile.aspx', { File: 'gone.txt' }, 'File not found'],
  ['GetFile.aspx', {}, "Connection.getFile: Missing required parameter 'file'!"],
  ['GetFile.aspx', { File: 'other.txt' }, 'Error in getFile: File not available in cache.'],
  ['BrowseLayers.aspx', {}, "Missing required parameter 'layers'."],
  ['GetByKey.aspx', { datasource: PARCELS }, "Missing required parameter 'keyName'."],
  ['GetQuery.aspx', {}, 'Error in GetQuery: Invalid parameters'],
  ['GetQuery.aspx', { datasource: 'none' }, 'Cannot get table name.'],
  ['GetQuery.aspx', { datasource: PARCELS, query: 'x y' }, 'The filter is not understood: x y'],
  ['GetQuery.aspx', { datasource: PARCELS, links: '{' }, 'Link format is incorrect'],
  ['GetQuery.aspx', { datasource: PARCELS, ...link({ ToKey: '' }) }, 'Missing required params!'],
  [
    'GetQuery.aspx',
    { datasource: PARCELS, ...link({ Class: 'x' }) },
    'Linking Type X is currently not supported!',
  ],
  [
    'ManageLayers.aspx',
    { action: 'Delete', folder: 'a', layer: 'b' },
    "Resource 'b' does not exist in folder 'a'.",
  ],
  [
    'ManageLayers.aspx',
    { action: 'DELETE', folder: 'Wrenford.Public.Property', layer: 'Parcels' },
    'You do not have access to modify folder "Wrenford.Public.Property".',
  ],
])('%s refuses %j', async (page, params, message) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(ask(local, page, params)).rejects.toMatchObject({ Response: { Error: { message } } });
});
