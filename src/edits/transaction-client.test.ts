/*
 * Drives a transaction client without a network, through a connection that only notes down its
 * JSON calls. Most tests make edits or version calls, look at the address and parameters of the
 * noted requests, and may then answer them by hand with success or failure. This lets them check
 * the client's state before and after an answer. The connection and the client refer to each
 * other, and both are made anew for every test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { errorMessage } from '../foundation/connection/types.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { Resources } from '../foundation/registries/resources.ts';
import { GetByKeyRowAction, GetQueryRowAction, StringRowAction } from '../records/row-actions.ts';
import { noteMediaLocation } from './media/noted-locations.ts';
import { requestOf } from './request-draft.ts';
import { TransactionClient } from './transaction-client.ts';

/**
 * One noted call. Nothing is answered until the test calls succeed or fail, which are the
 * callbacks that came with the call.
 */
interface Request {
  address: string;
  params: Record<string, string>;
  succeed: (answer?: any) => void;
  fail: (error: unknown) => void;
}

let requests: Request[];
let client: TransactionClient;

beforeEach(() => {
  requests = [];
  Connections.MX = {
    getBaseUrl: (resource?: string) => (resource ? `https://data.test/${resource}/` : 'https://data.test/'),
    getTransactionClient: () => client,
    getJson(address: string, second: any, third: any, fourth?: any) {
      // getJson can be called with or without parameters. A function in second place means that
      // there are none, and the callbacks then stand one place further forward.
      const hasParams = typeof second !== 'function';
      const [succeed, fail] = hasParams ? [third, fourth] : [second, third];
      requests.push({ address, params: hasParams ? second : {}, succeed, fail });
    },
  } as any;
  client = new TransactionClient(Connections.MX);
});

afterEach(() => {
  delete Connections.MX;
  for (const key of Object.keys(Resources)) delete Resources[key];
});

/** A record that writes its fields as they are. */
function record(fields: Record<string, string>) {
  return {
    toXml(document: Document) {
      const row = document.createElement('Row');
      for (const [name, value] of Object.entries(fields)) row.setAttribute(name, value);
      return row;
    },
  };
}

const resource = (keyFields: string[], useStagingFolder = false) =>
  ({
    keyFields,
    useStagingFolder,
    // A RequestDraft takes null for a layer that isn't described yet, and marks its request
    // isUndescribed.
    getMetadata: () => null,
  }) as any;

test('a commit sends one document under the current version and tells which records it was about', () => {
  Resources['PARCELS/NOTES_MX'] = resource(['_QEL_ID']);
  Resources['PARCELS/OWNERS_MX'] = resource(['COUNTY', 'NUMBER']);
  const seen: unknown[] = [];
  client.addCallback('transactionComplete', (actions) => seen.push(actions));
  client.beginTransaction();
  client.insert(record({ _SESSIONID: 's', _RECSEQ: '7', TEXT: 'a "b" & <c>' }), 'Parcels/Notes');
  client.update(record({ COUNTY: '01', NUMBER: '5' }), 'Parcels/Owners');
  client.remove(record({ ID: '1' }), 'Parcels/Unknown');
  // Set after the edits were added: the document must carry the version at the time of the commit.
  client.setVersionId('v9');
  client.commitTransaction((_answer, attempted, written) => seen.push([attempted, written]));
  expect(client.hasActiveTransaction()).toBe(false);
  // No transaction is open any more, yet one counts as in progress until the answer is there.
  expect(client.transactionInProgress()).toBe(true);

  const sent = new DOMParser().parseFromString(requests[0].params.xml, 'text/xml').documentElement;
  expect(sent.getAttribute('versionId')).toBe('v9');
  expect(sent.querySelector('Insert > Row')!.getAttribute('TEXT')).toBe('a "b" & <c>');
  // One refusal among three rows doesn't fail the commit: 3 were attempted and 2 written. Row may
  // be a single object or an array, and the versionId beside the actions is no outcome.
  const refused = { status: 'fail', _RECSEQ: '5', message: 'locked' };
  const done = { Row: { status: 'ok' } };
  requests[0].succeed({
    Response: { versionId: 'v9', Insert: done, Update: { Row: [refused] }, Delete: done },
  });
  // The commit's own callback comes first, then the event, which lists the refused update too.
  // Keys come from session and number (s_7) or from the joined key fields (01 and 5); a layer that
  // isn't registered gives none here.
  expect(seen).toEqual([
    [3, 2],
    [
      { action: 'Insert', resource: 'Parcels/Notes', recordKeys: ['s_7'] },
      { action: 'Update', resource: 'Parcels/Owners', recordKeys: ['01+*+5'] },
      { action: 'Delete', resource: 'Parcels/Unknown', recordKeys: [] },
    ],
  ]);
  expect(client.transactionInProgress()).toBe(false);
});

// The first three name no outcome for the one row that was sent, so nothing is known about it. The
// last names one, and as the only row is refused, its message becomes the error.
test.each([
  [{}, 'does not say what was written'],
  ['<html>busy</html>', 'does not say what was written'],
  [{ Response: { versionId: 'v1' } }, 'does not say what was written'],
  [{ Response: { Insert: { Row: { status: 'fail', message: 'locked' } } } }, 'locked'],
])('a commit that is answered with %o has failed', (answer, words) => {
  const seen: unknown[] = [];
  client.addCallback('transactionFailed', () => seen.push('failed'));
  client.addCallback('transactionComplete', () => seen.push('complete'));
  client.beginTransaction();
  client.insert(record({ ID: '1' }), 'Notes');
  client.commitTransaction(
    () => seen.push('success'),
    (error, written) => seen.push(errorMessage(error), written),
  );
  requests[0].succeed(answer);
  expect(seen).toEqual([expect.stringContaining(words), 0, 'failed']);
});

test('a request made of changes leaves the open transaction alone', () => {
  client.beginTransaction();
  client.insert(record({ ID: '1' }), 'Notes');
  const change = { action: 'Replicate', record: record({ ID: '2' }), resourceName: '_T12/Draft' } as const;
  const request = requestOf([change as any], Connections.MX);
  expect(request).toMatchObject({ temporaryResourceName: '_T12/Draft' });
  expect(request.xml).toContain('<Replicate resource="_T12/Draft"><Row ID="2"');
  expect(client.getTransactionXml()).toContain('ID="1"');
  expect(client.getTransactionXml()).not.toContain('ID="2"');
});

test('a stored document goes to its temporary folder and to staging, under the version of today', () => {
  Resources['_T12/DRAFT_MX'] = resource(['ID'], true);
  client.setVersionId('old');
  client.beginTransaction();
  client.insert(record({ ID: '1' }), '_T12/Draft');
  const xml = client.getTransactionXml()!;
  const folder = client.getTemporaryResourceName();
  client.clearTransaction();

  client.setVersionId('new');
  client.setTransactionXml(xml);
  client.setTemporaryResourceName(folder);
  client.commitTransaction(undefined, undefined, true);
  expect(requests[0].address).toBe('https://data.test/_T12/Draft/Transaction.aspx');
  expect(requests[0].params.Folder_Location).toBe('STAGING');
  expect(requests[0].params.xml).toContain('versionId="new"');
});

test('photos and recordings of this device travel with the request, and no file that a text merely names', async () => {
  const device = window as any;
  // Stands in for the device's file access. The album picture can be read here as well, so when
  // its address stays as it is, that is because nobody noted it.
  device.resolveLocalFileSystemURL = (address: string, found: any, fail: any) => {
    const content = {
      'file:///a&b.jpg': 'photo',
      'file:///2.wav': 'sound',
      'content://album/42': 'album',
    }[address];
    if (!content) return fail({ code: 1 });
    // The photo comes about 20 ms later than the sound, so contents arrive in another order than
    // their fields stand in.
    setTimeout(() => found({ file: (give: any) => give(new Blob([content])) }), content === 'photo' ? 20 : 0);
  };
  client.params.resolveLocalFileURIs = true;
  client.beginTransaction();
  // The missing photo is noted but can't be read, so its address goes out unchanged.
  for (const address of ['file:///a&b.jpg', 'file:///2.wav', 'file:///missing.jpg'])
    noteMediaLocation(address);
  const base64 = (text: string) => `data:application/octet-stream;base64,${btoa(text)}`;
  const values: [value: string, sent: string][] = [
    ['image://file:///a&b.jpg', base64('photo')],
    ['file:///a&b.jpg', base64('photo')],
    ['audio://file:///2.wav', base64('sound')],
    ...[
      'image://file:///missing.jpg',
      'image://content://album/42',
      'content://album/42',
      'See file:///2.wav',
    ].map((text): [string, string] => [text, text]),
  ];
  client.insert(record(Object.fromEntries(values.map(([value], index) => [`F${index}`, value]))), 'Notes');
  client.commitTransaction();
  // The files are read asynchronously, so the request goes out only some time after the commit.
  await expect.poll(() => requests.length).toBe(1);

  const row = new DOMParser().parseFromString(requests[0].params.xml, 'text/xml').querySelector('Row')!;
  expect([...row.attributes].map(({ value }) => value)).toEqual(values.map(([, sent]) => sent));
  delete device.resolveLocalFileSystemURL;
});

test('version calls carry their values whole and number the creations', () => {
  client.createVersion('Tom & "Jo" = 1');
  client.setInstantActive(true);
  // The fifth argument gives the number itself; the next creation counts on from it, which makes
  // 1, 40, 41.
  client.createVersion(undefined, undefined, undefined, undefined, 40);
  client.createVersion();
  // Parsing the addresses shows whether the values were encoded: a bare & would cut the name off
  // after Tom.
  const queries = requests.map(({ address }) => new URL(address).searchParams);
  expect(queries.map((query) => query.get('recSeq'))).toEqual(['1', '40', '41']);
  expect(queries.map((query) => query.get('action'))).toEqual([
    'create',
    'createAndCheckIn',
    'createAndCheckIn',
  ]);
  expect(queries[0].get('name')).toBe('Tom & "Jo" = 1');
  requests[2].succeed({ Response: { versionId: 'v3' } });
  expect(client.getVersionId()).toBe('v3');
});

test('a version that could not be published is taken up again, unless there is a new one', () => {
  client.setVersionId('v1');
  client.publishVersion();
  // The version is given up as soon as publishing starts; the failure brings it back.
  expect(client.hasActiveVersion()).toBe(false);
  requests[0].fail(new Error('offline'));
  expect(client.getVersionId()).toBe('v1');
  client.publishVersion();
  // A version set while publishing was under way must not be overwritten by the late failure.
  client.setVersionId('v2');
  requests[1].fail(new Error('offline'));
  expect(client.getVersionId()).toBe('v2');
});

test('the version of an earlier run is taken up only while the service has it open', () => {
  const heard: string[] = [];
  const ask = () =>
    client.getActiveVersion(
      'a.txt',
      () => heard.push('open'),
      () => heard.push('over'),
    );
  // Each call makes two requests: the first reads the number kept in a.txt, the second asks the
  // service about it. A totalRecords of 0 ends the version, even though 17 was the active one
  // before.
  ask();
  requests[0].succeed('17');
  expect(new URL(requests[1].address, 'https://data.test').searchParams.get('versionId')).toBe('17');
  requests[1].succeed({ Response: { Results: { totalRecords: '1' } } });
  expect(client.getVersionId()).toBe('17');
  ask();
  requests[2].succeed('17');
  requests[3].succeed({ Response: { Results: { totalRecords: '0' } } });
  expect(client.hasActiveVersion()).toBe(false);
  expect(heard).toEqual(['open', 'over']);
});

test('row actions are written so that the service receives every value unchanged', () => {
  // The line break matters too: written raw in an attribute, it would be turned into a space by an
  // XML parser.
  const query = `NAME = 'O"Brien' AND A < 5 & B\n`;
  const found = new GetQueryRowAction({
    query,
    mergeFields: ['A', 'B'],
    copyFields: true,
    excludeFields: 'ID',
  });
  const wrapper = new DOMParser().parseFromString(found.toXml(), 'text/xml').documentElement;
  expect([...wrapper.children].map((child) => child.nodeName)).toEqual(['CopyFields', 'GetQuery']);
  expect(wrapper.querySelector('GetQuery')!.getAttribute('Query')).toBe(query);
  expect(wrapper.querySelector('GetQuery')!.getAttribute('MergeProperty')).toBe('A,B');

  const byKey = new GetByKeyRowAction({
    name: 'R7',
    keyFields: 'ID',
    keyValues: ['1', '2'],
    activeVersionId: 'v1',
  });
  expect(byKey.clone().toXml()).toBe(byKey.toXml());
  expect(byKey.getFieldReferenceName('GEOMETRY')).toBe('{R7.GEOMETRY}');
  expect(byKey.toXml({ getInstantActive: () => false })).toContain('ActiveVersionId="v1"');
  expect(byKey.toXml({ getInstantActive: () => true })).not.toContain('ActiveVersionId');
  // Actions without a given name must each get one of their own, since references such as
  // {R7.GEOMETRY} go by the name.
  expect(new StringRowAction().name).not.toBe(new StringRowAction().name);
});
