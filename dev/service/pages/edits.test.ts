/*
 * Tests edits from the request that sends them to what later queries and device pulls show. Most
 * tests open a version, commit rows of XML into it, and read the records back through the
 * service's own pages. Other people's changes and refusals are set off through the world's control
 * call. A record is addressed by its session and row number joined, so a row of session 77 with
 * number 1 is later found as 77_1.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { openWorld, type TestWorld } from '../test-world.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';

let world: TestWorld;
// Every test gets a world of its own, so session and row numbers can be used again, and counts
// start from the same records.
beforeEach(async () => {
  world = await openWorld();
});

describe('edits', () => {
  // The title goes into the XML as it is, so callers must escape it themselves, as "A &amp; B"
  // does.
  const note = (recseq: number, title: string) =>
    `<Row _SESSIONID="77" _RECSEQ="${recseq}" TITLE="${title}" GEOMETRY="POINT(-98.12 38.42)"/>`;
  const NOTES = 'Wrenford.ida/Notes';
  const commit = (versionId: string, content: string) =>
    world.ask('Transaction.aspx', { xml: `<Request versionId="${versionId}">${content}</Request>` });
  // Reads only what session 77 wrote, which keeps the records that a world starts with out of the
  // results. Members of extra replace those above them.
  const titles = async (extra = {}) => {
    const answer = await world.ask('GetQuery.aspx', {
      datasource: NOTES,
      query: "_SESSIONID = '77'",
      fields: 'TITLE',
      ...extra,
    });
    // Row may be missing, a single object or a list; wrapping and flattening makes a list of all
    // three.
    return [answer.Response.Results.Data?.Row ?? []].flat().map((row: any) => row.TITLE);
  };
  const startVersion = async (action: string) =>
    (await world.ask('version.aspx', { action, name: 'Test' })).Response.versionId;

  test('are written row by row; a refused row does not hold up the others', async () => {
    const version = await startVersion('createAndCheckIn');
    // The refusal is tied to row number 2, so row 1 of the same document must still be written.
    await world.control({ refuse: { recseq: '2', message: 'The parcel is locked' } });
    const answer = await commit(
      version,
      `<Insert resource="${NOTES}">${note(1, 'A &amp; B')}${note(2, 'No')}</Insert>`,
    );
    expect(answer.Response).toEqual({
      versionId: version,
      Insert: {
        Row: [
          { _RECSEQ: '1', status: 'success' },
          { _RECSEQ: '2', status: 'fail', message: 'The parcel is locked' },
        ],
      },
    });
    expect(await titles()).toEqual(['A & B']);
    // The same document again, as after a lost answer, must not make a second record.
    const again = await commit(version, `<Insert resource="${NOTES}">${note(1, 'A')}</Insert>`);
    // One row was sent, so the answer holds an object here and not a list as above.
    expect(again.Response.Insert.Row.status).toBe('fail');

    // Names no title, so the one stored before has to survive the update.
    const changed = '<Row _SESSIONID="77" _RECSEQ="1" BODY="more"/>';
    await commit(version, `<Update resource="$(ACCOUNT_NAME).$(LOGIN_NAME)/Notes">${changed}</Update>`);
    expect(await titles()).toEqual(['A & B']);
    await commit(version, `<Delete resource="${NOTES}"><Row _QEL_ID="77_1"/></Delete>`);
    expect(await titles()).toEqual([]);
    // Insert, repeated insert, update and delete make four: the document whose only row failed
    // counts as well.
    expect((await world.state()).transactions).toHaveLength(4);
    // A record may also be marked as deleted.
    await commit(version, `<Insert resource="${NOTES}">${note(3, 'B')}</Insert>`);
    await commit(version, `<Update resource="${NOTES}"><Row _QEL_ID="77_3" _STATUS="Deleted"/></Update>`);
    expect(await titles()).toEqual([]);
  });

  test('photos stay beside the records, and are shown to whoever has a session', async () => {
    const version = await startVersion('createAndCheckIn');
    // The picture data is base64 for "hello", which is why the photo is expected to read so and to
    // measure 5 bytes.
    const row = '<Row _SESSIONID="79" _RECSEQ="1" IMAGE_BODY="data:image/png;base64,aGVsbG8="/>';
    await commit(version, `<Insert resource="${NOTES}">${row}</Insert>`);
    const key = { datasource: NOTES, fields: 'IMAGE_BODY', keyName: '_QEL_ID', keyValue: '79_1' };
    const link = (await world.ask('GetByKey.aspx', key)).Response.Results.Data.Row.IMAGE_BODY;
    const [page, query] = link.split('?');
    // The address already has a query with the session in it, so the link's own query is added
    // with "&". The stranger's request below cuts that part off and must be turned away.
    const photo = await fetch(`${world.address(page)}&${query}`);
    expect([photo.headers.get('content-type'), await photo.text()]).toEqual(['image/png', 'hello']);
    const stranger = await fetch(`${world.address(page).split('?')[0]}?${query}`);
    expect((await stranger.json()).Response.Error.code).toBe('SESSION_EXPIRED');
    expect((await world.state()).media).toMatchObject([{ type: 'image/png', size: 5 }]);
  });

  test('of an open version show only inside it until it is published', async () => {
    // Unlike the version made in the other tests, this one stays open, so its rows show only to a
    // query that names it until it is published.
    const version = await startVersion('create');
    await commit(version, `<Insert resource="${NOTES}">${note(5, 'Draft')}</Insert>`);
    expect(await titles()).toEqual([]);
    expect(await titles({ activeVersionId: version })).toEqual(['Draft']);
    await world.ask('version.aspx', { action: 'publish', versionid: version });
    expect(await titles()).toEqual(['Draft']);
    const ended = await world.ask('GetVersionInfo.aspx', { status: 'ACTIVE', versionId: version });
    expect(ended.Response.Results.totalRecords).toBe('0');
  });

  test('can take values from a record that the service looks up', async () => {
    const version = await startVersion('createAndCheckIn');
    // The looked-up record is called R7 and the fixed text R8, and the row refers to both by these
    // names. All fields of R7 are copied except APN.
    const lookup = `<CopyFields Exclude="APN">R7</CopyFields><GetByKey Name="R7" Datasource="${PARCELS}" Fields="*" Host="null"
      KeyFields="_QEL_ID" KeyValues="0_900"/><String Name="R8" Value="copied"/>`;
    const row = `<Row _SESSIONID="78" _RECSEQ="1" NAME="{R8}" GEOMETRY="{R7.GEOMETRY}">${lookup}</Row>`;
    const answer = await commit(version, `<Insert resource="Wrenford.ida/Sites">${row}</Insert>`);
    expect(answer.Response.Insert.Row).toEqual({ _RECSEQ: '1', status: 'success' });
    const site = await world.ask('GetByKey.aspx', {
      datasource: 'Wrenford.ida/Sites',
      keyName: '_QEL_ID',
      keyValue: '78_1',
    });
    // NAME proves that R8 was filled in, and the empty APN that the exclusion held. The address
    // below can only have come from the copied record, as the row itself gives none.
    expect(site.Response.Results.Data.Row).toMatchObject({ NAME: 'copied', APN: '', _GEO_TYPE: '3' });
    expect(site.Response.Results.Data.Row.SITE_ADDR).not.toBe('');
  });

  test('of somebody else are later than the newest version, whatever clock that one was made with', async () => {
    // The date must lie ahead of the clock that the tests run by; otherwise the present time would
    // be later anyway and the test would show nothing.
    const ahead = '2099-01-01T00:00:00Z';
    const row = `<Row _SESSIONID="79" _RECSEQ="1" TITLE="Fast" _CREATEDBY="79_1" _CREATEDDATE="${ahead}" _STATUS="Active"/>`;
    const version = await startVersion('createAndCheckIn');
    await commit(version, `<Replicate resource="${NOTES}">${row}</Replicate>`);
    // The change comes while the newest version is dated in the future, so its own date is
    // expected one second after that one: 00:00:01 follows 00:00:00.
    await world.control({ change: { resource: NOTES, values: { _QEL_ID: '79_1', TITLE: 'Office' } } });
    const answer = await world.ask('GetByKey.aspx', {
      ...{ datasource: NOTES, keyName: '_QEL_ID', keyValue: '79_1' },
    });
    expect(answer.Response.Results.Data.Row).toMatchObject({
      TITLE: 'Office',
      _CREATEDDATE: '2099-01-01T00:00:01Z',
    });
  });

  test('stay in their own world', async () => {
    const version = await startVersion('createAndCheckIn');
    await commit(version, `<Insert resource="${NOTES}">${note(9, 'Here')}</Insert>`);
    // Asks a second world the same question; its session 77 must have no records, although the
    // first world has just written one.
    const other = await openWorld();
    const answer = await other.ask('GetQuery.aspx', { datasource: NOTES, query: "_SESSIONID = '77'" });
    expect(answer.Response.Results.totalRecords).toBe('0');
  });
});

describe('record versions for devices', () => {
  const NOTES = 'Wrenford.ida/Notes';
  const pull = async (recordFrom: number, maxRecords = 500) =>
    (
      await world.ask('sync.aspx', {
        ...{ datasource: NOTES, recordFrom, maxRecords, query: '_RETIREDBY is NULL', showSchema: false },
      })
    ).Response.Results;

  test('come in pages by their number; a change comes again under a new one', async () => {
    // Ten versions exist at the start. Four from number 1 end at 4 and name 5 as the next; the six
    // from number 5 end at 10 and name none.
    const first = await pull(1, 4);
    expect([first.Data.Row.length, first.recordTo, first.recordNext, first.totalRecords]).toEqual([
      ...[4, '4', '5', '10'],
    ]);
    const rest = await pull(5);
    expect([rest.Data.Row.length, rest.recordTo, rest.recordNext]).toEqual([6, '10', undefined]);
    expect(await pull(11)).toMatchObject({ Data: null, totalRecords: '0' });

    await world.control({ change: { resource: NOTES, values: { _QEL_ID: '0_2', TITLE: 'Changed' } } });
    await world.control({ change: { resource: NOTES, action: 'Delete', values: { _QEL_ID: '0_3' } } });
    // Starting behind the last known number gives just the two changes, in the order they were
    // made. The deletion comes as a row too, since a device could not learn of it from a missing
    // one.
    const news = await pull(11);
    expect(news.Data.Row).toMatchObject([
      { _QEL_ID: '0_2', TITLE: 'Changed', _STATUS: 'Active' },
      { _QEL_ID: '0_3', _STATUS: 'Deleted' },
    ]);
  });

  test('leave out what an edit version holds back, until it is checked in', async () => {
    const ask = (action: string, versionid = '') => world.ask('version.aspx', { action, versionid });
    const { versionId } = (await ask('create')).Response;
    expect(versionId).toMatch(/^\d+_1$/);
    // The part before the underscore tells versions apart, so two made one after the other must
    // differ there.
    expect((await ask('create')).Response.versionId.split('_')[0]).not.toBe(versionId.split('_')[0]);
    const row = '<Row _SESSIONID="80" _RECSEQ="1" TITLE="Held"/>';
    const xml = `<Request versionId="${versionId}"><Insert resource="${NOTES}">${row}</Insert></Request>`;
    await world.ask('Transaction.aspx', { xml });
    await world.control({ change: { resource: NOTES, values: { _QEL_ID: '0_1', TITLE: 'Meanwhile' } } });
    const { recordTo, Data } = await pull(11);
    // A title can be read straight from Row only if there is a single one, so this also shows that
    // the held row was not sent.
    expect(Data.Row.TITLE).toBe('Meanwhile');
    await ask('checkIn', versionId);
    // The held row was written before the other change but must get a number behind recordTo once
    // it is checked in. With a lower one, a device that had already pulled that far would never
    // receive it.
    expect((await pull(Number(recordTo) + 1)).Data.Row.TITLE).toBe('Held');
  });
});
