import { strFromU8, unzipSync } from 'fflate';
import { beforeEach, describe, expect, test } from 'vitest';
import { openWorld, type TestWorld } from './test-world.ts';

let world: TestWorld;

beforeEach(async () => {
  world = await openWorld();
});

const PARCELS = 'Wrenford.Public.Property/Parcels';

describe('a session', () => {
  test('is needed for every page, and ends when the service says so', async () => {
    const { UserId, Login, Account, AccountSettings, Domains } = world.session;
    expect({ UserId, Login, Account }).toEqual({ UserId: '4107_12', Login: 'ida', Account: 'Wrenford' });
    expect(AccountSettings[0]).toHaveProperty('Property');
    expect(new URL(Domains[0]).origin).toBe(location.origin);

    const stranger = await world.ask('GetQuery.aspx', { datasource: PARCELS, MX_CANDY: 'made-up' });
    expect(stranger.Response.Error.code).toBe('SESSION_EXPIRED');
    await world.control({ expire: true });
    expect((await world.ask('GetQuery.aspx', { datasource: PARCELS })).Response.Error.code).toBe(
      'SESSION_EXPIRED',
    );
  });

  test('starts by hand, then with the token of the last login; a wrong password shows the form again', async () => {
    const rurl = `${location.origin}/service/login-successful.html`;
    const enter = (password: string) =>
      fetch(world.address('login.aspx'), {
        method: 'POST',
        body: new URLSearchParams({ rurl, login: 'ida', password }),
      });
    expect(await (await enter('wrong')).text()).toContain('Please try again');
    const first = new URL((await enter('field')).url);
    expect(first.href.startsWith(`${rurl}?&sik=`)).toBe(true);

    const query = new URLSearchParams({ DEVICEID: 'd1', rurl, TOKEN: first.searchParams.get('token')! });
    const second = new URL((await fetch(`${world.address('login.aspx')}?${query}`)).url);
    const start = await world.ask('InitSession.aspx', { sik: second.searchParams.get('sik')! });
    expect(start.Response.Login).toBe('ida');
  });

  test('never hands its key to another machine', async () => {
    const answer = await world.ask('login.aspx', {
      rurl: 'https://example.org/',
      login: 'ida',
      password: 'field',
    });
    expect(answer.Response.Error.message).toContain('return address');
  });
});

describe('a query', () => {
  test('answers one row as an object, several as a list, and none as nothing', async () => {
    const rows = async (query: string) =>
      (await world.ask('GetQuery.aspx', { datasource: PARCELS, fields: 'APN,ACRES', query })).Response
        .Results;
    const several = await rows("APN LIKE '11-100-%'");
    expect(several.Data.Row).toHaveLength(20);
    expect(several.Data.Row[0]).toEqual({ APN: '11-100-01', ACRES: expect.stringMatching(/^\d/) });
    expect(several.Schema.ElementType.AttributeType[1]).toMatchObject({
      name: 'ACRES',
      Datatype: { type: 'double' },
    });
    expect((await rows("APN = '11-100-01'")).Data.Row.APN).toBe('11-100-01');
    expect(await rows("APN = 'none'")).toMatchObject({ Data: null, totalRecords: '0', recordFrom: '-1' });
  });

  test.each([
    ["LAND_USE = 'residential' and TOTAL_VALUE > 100000", true],
    ["(SITE_ADDR + ', ' + SITE_CITY) like '%, Wren%' or APN in ('11-100-01','x')", true],
    ['len(APN) between 9 and 9 and not YEAR_BUILT is null', true],
    ["OWNER_NAME_1 like '%BJÖRN%' and not OWNER_NAME_1 in ('x', 'björn')", true],
    ["OWNER_NAME_1 = 'O''Nobody'", false],
    ["LAND_USE NOT LIKE '%' or 1 > 2", false],
  ])('understands %s', async (query, finds) => {
    const answer = await world.ask('GetQuery.aspx', { DataSource: PARCELS, QUERY: query, maxRecords: 1 });
    expect(Number(answer.Response.Results?.totalRecords) > 0).toBe(finds);
  });

  test.each([
    '1=1; DROP TABLE x',
    'NO_SUCH_FIELD = 1',
    'load_extension(APN) = 1',
    'APN = (select 1)',
    "APN = 'open",
  ])('refuses %s', async (query) => {
    const answer = await world.ask('GetQuery.aspx', { datasource: PARCELS, query });
    expect(answer.Response.Error.message).toMatch(/^Query text/);
  });

  test('comes in pages', async () => {
    const page = (recordFrom: number) =>
      world.ask('GetQuery.aspx', {
        datasource: PARCELS,
        fields: 'APN',
        recordFrom,
        maxRecords: 3,
        orderBy: 'APN',
        sortDir: 'desc',
      });
    const first = (await page(0)).Response.Results;
    const second = (await page(first.recordNext)).Response.Results;
    expect([first.recordTo, first.recordNext, second.recordFrom]).toEqual(['2', '3', '3']);
    expect(first.Data.Row[2].APN > second.Data.Row[0].APN).toBe(true);
  });

  test('by key takes several values, and several fields of a key', async () => {
    const keyed = async (datasource: string, keyName: string, keyValue: string) =>
      (await world.ask('getbykey.aspx', { datasource, keyName, keyValue })).Response.Results.totalRecords;
    expect(await keyed(PARCELS, 'APN', '11-100-01,11-100-02')).toBe('2');
    expect(await keyed('wrenford/public/property.addresses', 'LOCATION_ID,ADDRESS_ID', '1:1,2:1,3')).toBe(
      '2',
    );
  });

  test('by geometry finds what touches, and identify what lies under a finger', async () => {
    const parcel = (
      await world.ask('GetByKey.aspx', { datasource: PARCELS, keyName: '_QEL_ID', keyValue: '0_900' })
    ).Response.Results.Data.Row;
    const point = `POINT(${parcel._X_COORD} ${parcel._Y_COORD})`;
    const under = await world.ask('GetByGeometry.aspx', { datasource: PARCELS, geo: point, fields: 'APN' });
    expect(under.Response.Results.Data.Row.APN).toBe(parcel.APN);
    const near = await world.ask('GetByGeometry.aspx', {
      datasource: PARCELS,
      geo: point,
      bufferDist: 60,
      fields: 'APN',
    });
    expect(Number(near.Response.Results.totalRecords)).toBeGreaterThan(3);
    const place = { lat: parcel._Y_COORD, long: parcel._X_COORD, bufferDist: 30, bufferUnit: '3' };
    const tapped = await world.ask('Identify.aspx', {
      dataSource: PARCELS,
      keyField: '_QEL_ID',
      fields: 'APN',
      ...place,
    });
    expect(tapped.Response.Results.Data.Row[0]).toEqual({ APN: parcel.APN, _QEL_ID: '0_900' });
  });

  test('a link table joins records by their ids, and tells of each link', async () => {
    const RTABLE = {
      Class: 'Qel.Sorbel.Links.Rlink',
      RTABLE: 'Wrenford.ida/InspectionContacts',
      To: 'Wrenford.ida/Contacts',
      RTYPE: '1=1',
    };
    const answer = await world.ask('getQuery.aspx', {
      dataSource: 'Wrenford.ida/Inspections',
      fields: '_QEL_ID,RTABLE(_QEL_ID,RL._QEL_ID,RL.KEY2,RL.DESCRIPTION)',
      query: "_QEL_ID='0_1'",
      links: JSON.stringify({ RTABLE }),
    });
    const [inspections, contacts] = answer.Response.Results.RecordSet;
    expect(inspections.Data.Row.Link.value).toBe('0,1');
    expect(contacts.Data.Row).toMatchObject([
      { _QEL_ID: '0_3', 'RL._QEL_ID': '0_1', 'RL.KEY2': '0_3', 'RL.DESCRIPTION': 'Has the keys' },
      { _QEL_ID: '0_5', 'RL.KEY2': '0_5' },
    ]);
  });

  test('links records, chained by position or nested in their rows', async () => {
    const links = JSON.stringify({
      Owners: {
        Class: 'Qel.Sorbel.Links.KeyLink',
        To: '$(ACCOUNT_NAME).Public.Property/Owners',
        FromKey: 'APN',
        ToKey: 'APN',
      },
    });
    const ask = {
      datasource: PARCELS,
      fields: 'APN,Owners(OWNER_NAME)',
      query: 'OWNER_NAME_2 is not null',
      maxRecords: 2,
      links,
    };
    const [parcels, owners] = (await world.ask('GetQuery.aspx', ask)).Response.Results.RecordSet;
    const [link] = parcels.Data.Row.map((row: any) => row.Link);
    expect(link).toMatchObject({ Name: 'Owners', ToResource: 'Wrenford.Public.Property/Owners' });
    const linked = link.value.split(',').map((position: string) => owners.Data.Row[Number(position)].APN);
    expect(linked).toEqual([parcels.Data.Row[0].APN, parcels.Data.Row[0].APN]);

    const nested = (await world.ask('GetQuery.aspx', { ...ask, nested: true })).Response.Results;
    expect(nested.Schema.RecordSet.map((set: any) => set.Resource)).toEqual([
      PARCELS,
      'Wrenford.Public.Property/Owners',
    ]);
    expect(nested.Data.Row[0].Link.Row).toHaveLength(2);
  });
});

describe('edits', () => {
  const note = (recseq: number, title: string) =>
    `<Row _SESSIONID="77" _RECSEQ="${recseq}" TITLE="${title}" GEOMETRY="POINT(-98.12 38.42)"/>`;
  const NOTES = 'Wrenford.ida/Notes';
  const commit = (versionId: string, content: string) =>
    world.ask('Transaction.aspx', { xml: `<Request versionId="${versionId}">${content}</Request>` });
  const titles = async (extra = {}) => {
    const answer = await world.ask('GetQuery.aspx', {
      datasource: NOTES,
      query: "_SESSIONID = '77'",
      fields: 'TITLE',
      ...extra,
    });
    return [answer.Response.Results.Data?.Row ?? []].flat().map((row: any) => row.TITLE);
  };
  const startVersion = async (action: string) =>
    (await world.ask('version.aspx', { action, name: 'Test' })).Response.versionId;

  test('are written row by row; a refused row does not hold up the others', async () => {
    const version = await startVersion('createAndCheckIn');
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
    expect(again.Response.Insert.Row.status).toBe('fail');

    const changed = '<Row _SESSIONID="77" _RECSEQ="1" BODY="more"/>';
    await commit(version, `<Update resource="$(ACCOUNT_NAME).$(LOGIN_NAME)/Notes">${changed}</Update>`);
    expect(await titles()).toEqual(['A & B']);
    await commit(version, `<Delete resource="${NOTES}"><Row _QEL_ID="77_1"/></Delete>`);
    expect(await titles()).toEqual([]);
    expect((await world.state()).transactions).toHaveLength(4);
    // A record may also be marked as deleted.
    await commit(version, `<Insert resource="${NOTES}">${note(3, 'B')}</Insert>`);
    await commit(version, `<Update resource="${NOTES}"><Row _QEL_ID="77_3" _STATUS="Deleted"/></Update>`);
    expect(await titles()).toEqual([]);
  });

  test('photos stay beside the records, and are shown to whoever has a session', async () => {
    const version = await startVersion('createAndCheckIn');
    const row = '<Row _SESSIONID="79" _RECSEQ="1" IMAGE_BODY="data:image/png;base64,aGVsbG8="/>';
    await commit(version, `<Insert resource="${NOTES}">${row}</Insert>`);
    const key = { datasource: NOTES, fields: 'IMAGE_BODY', keyName: '_QEL_ID', keyValue: '79_1' };
    const link = (await world.ask('GetByKey.aspx', key)).Response.Results.Data.Row.IMAGE_BODY;
    const [page, query] = link.split('?');
    const photo = await fetch(`${world.address(page)}&${query}`);
    expect([photo.headers.get('content-type'), await photo.text()]).toEqual(['image/png', 'hello']);
    const stranger = await fetch(`${world.address(page).split('?')[0]}?${query}`);
    expect((await stranger.json()).Response.Error.code).toBe('SESSION_EXPIRED');
    expect((await world.state()).media).toMatchObject([{ type: 'image/png', size: 5 }]);
  });

  test('of an open version show only inside it until it is published', async () => {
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
    expect(site.Response.Results.Data.Row).toMatchObject({ NAME: 'copied', APN: '', _GEO_TYPE: '3' });
    expect(site.Response.Results.Data.Row.SITE_ADDR).not.toBe('');
  });

  test('of somebody else are later than the newest version, whatever clock that one was made with', async () => {
    const ahead = '2099-01-01T00:00:00Z';
    const row = `<Row _SESSIONID="79" _RECSEQ="1" TITLE="Fast" _CREATEDBY="79_1" _CREATEDDATE="${ahead}" _STATUS="Active"/>`;
    const version = await startVersion('createAndCheckIn');
    await commit(version, `<Replicate resource="${NOTES}">${row}</Replicate>`);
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
    const first = await pull(1, 4);
    expect([first.Data.Row.length, first.recordTo, first.recordNext, first.totalRecords]).toEqual([
      ...[4, '4', '5', '10'],
    ]);
    const rest = await pull(5);
    expect([rest.Data.Row.length, rest.recordTo, rest.recordNext]).toEqual([6, '10', undefined]);
    expect(await pull(11)).toMatchObject({ Data: null, totalRecords: '0' });

    await world.control({ change: { resource: NOTES, values: { _QEL_ID: '0_2', TITLE: 'Changed' } } });
    await world.control({ change: { resource: NOTES, action: 'Delete', values: { _QEL_ID: '0_3' } } });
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
    expect((await ask('create')).Response.versionId.split('_')[0]).not.toBe(versionId.split('_')[0]);
    const row = '<Row _SESSIONID="80" _RECSEQ="1" TITLE="Held"/>';
    const xml = `<Request versionId="${versionId}"><Insert resource="${NOTES}">${row}</Insert></Request>`;
    await world.ask('Transaction.aspx', { xml });
    await world.control({ change: { resource: NOTES, values: { _QEL_ID: '0_1', TITLE: 'Meanwhile' } } });
    const { recordTo, Data } = await pull(11);
    expect(Data.Row.TITLE).toBe('Meanwhile');
    await ask('checkIn', versionId);
    expect((await pull(Number(recordTo) + 1)).Data.Row.TITLE).toBe('Held');
  });
});

describe('files', () => {
  test('are read as text or in their JSON form, wherever "." and "/" stand', async () => {
    await world.ask('PutFile.aspx', {
      file: 'Wrenford.ida.Config/Test.xml',
      data: '<Menu a="1"><Item>x</Item><Item> y </Item></Menu>',
    });
    const read = (params: object) => fetch(world.address('GetFile.aspx', params));
    const text = await read({ FILE: 'wrenford/ida/config/test.xml', outputFormat: 'xml' });
    expect([text.headers.get('content-type'), (await text.text()).slice(0, 5)]).toEqual([
      'text/xml; charset=utf-8',
      '<Menu',
    ]);
    const json = await read({ file: '$(USER).Config/Test.xml', outputFormat: 'JSON' });
    expect(await json.json()).toEqual({ Menu: { a: '1', Item: ['x', 'y'] } });
    const missing = await world.ask('GetFile.aspx', { file: 'Wrenford.ida.Config/None.xml' });
    expect(missing.Response.Error.message.toLowerCase()).toContain('file not found');
  });

  test('are listed by a whole path, or by a folder and a pattern', async () => {
    const one = await world.ask('BrowsePath.aspx', {
      folder_name: '$(ACCOUNT_NAME).Public.Vantu',
      search_pattern: 'MapCompositions/Home.mc.v2.xml',
    });
    expect(one.Files.File).toMatchObject({ name: 'Home.mc.v2.xml', path: 'MapCompositions/Home.mc.v2.xml' });
    const none = await world.ask('BrowsePath.aspx', { SEARCH_PATTERN: 'Wrenford.Public.Vantu/*.none' });
    expect(none).toEqual({ Files: {} });
  });

  test('can be downloaded to be kept, and again only when they have changed', async () => {
    const address = world.address('UserData/App/Vantu/CacheConfig/OVVCacheConfig.xml');
    const first = await fetch(address);
    expect(await first.text()).toContain('<fileList>');
    const since = { headers: { 'If-Modified-Since': first.headers.get('last-modified')! } };
    expect((await fetch(address, { ...since, cache: 'no-store' })).status).toBe(304);
  });

  test('come all at once as an archive of their folder', async () => {
    const answer = await fetch(world.address('UserData/Wrenford/Public/Property/Property.zip'));
    expect(answer.headers.get('content-type')).toBe('application/zip');
    const files = unzipSync(new Uint8Array(await answer.arrayBuffer()));
    expect(strFromU8(files['Styles/Parcels/Default.sld.xml'])).toContain('<DefaultSymbology>');
  });

  test('have folders, made once', async () => {
    const make = () => world.ask('CreateDirectory.aspx', { directory: 'Wrenford.ida.New.Folder' });
    expect((await make()).Response.status).toBe('success');
    expect((await make()).Response.Error.message).toContain('already exists');
    const answer = await world.ask('GetDirectories.aspx', {
      directories: 'Wrenford.ida.New.Folder',
      showPermissions: true,
    });
    expect(answer.Response.Directories.Directory.Permissions.Yours).toContain('W');
  });
});

describe('layers', () => {
  test('describe themselves, are made from a definition, and go', async () => {
    const layer = async (layers: string) => (await world.ask('BrowseLayers.aspx', { layers })).Layers.Layer;
    expect(await layer(PARCELS)).toMatchObject({
      GeometryType: 'POLYGON',
      Schema: { ElementType: { KeyFields: '_QEL_ID' } },
    });
    const definition = `<Layer><Description>Trees &amp; shrubs</Description><GeometryType>POINT</GeometryType><Schema><ElementType>
      <AttributeType><name>SPECIES</name><Datatype><type>string</type></Datatype></AttributeType></ElementType></Schema></Layer>`;
    const make = () => world.ask('LayerCreate.aspx', { definition, folder: 'Wrenford.ida', layer: 'Trees' });
    expect((await make()).Response.status).toBe('success');
    expect((await make()).Response.Error.message).toBe('the layer already exists');
    expect((await layer('Wrenford.ida/Trees')).Description).toBe('Trees & shrubs');
    const remove = () =>
      world.ask('ManageLayers.aspx', { action: 'DELETE', folder: 'Wrenford.ida', layer: 'Trees' });
    await remove();
    expect(await layer('Wrenford.ida/Trees')).toBeUndefined();
    expect((await remove()).Response.Error.message).toContain('does not exist');
  });
});

describe('on request', () => {
  test('the network goes away and comes back, and a page fails as often as said', async () => {
    await world.control({ offline: true });
    await expect(world.ask('BrowsePath.aspx', { search_pattern: 'x' })).rejects.toThrow();
    await world.control({ offline: false, fail: { page: 'BrowsePath', message: 'Out of order' } });
    expect((await world.ask('BrowsePath.aspx', { search_pattern: 'x' })).Response.Error.message).toBe(
      'Out of order',
    );
    expect(await world.ask('BrowsePath.aspx', { search_pattern: 'x' })).toEqual({ Files: {} });
  });

  test('one file fails, and the others come', async () => {
    await world.control({ fail: { page: 'GetFile', file: 'Notes.xml', message: 'Gone' } });
    const read = (name: string) =>
      world.ask('GetFile.aspx', { file: `App/Vantu/LayerDefinitions/${name}.xml`, outputFormat: 'json' });
    expect([(await read('Sites')).Response, (await read('Notes')).Response.Error.message]).toEqual([
      ...[undefined, 'Gone'],
    ]);
  });

  test('a later page fails, and answers trickle', async () => {
    await world.control({ fail: { page: 'BrowsePath', nth: 2 } });
    const ask = () => world.ask('BrowsePath.aspx', { search_pattern: 'x' });
    expect([await ask(), (await ask()).Response.status, await ask()]).toEqual([
      ...[{ Files: {} }, 'error', { Files: {} }],
    ]);
    await world.control({ bytesPerSecond: 10_000 });
    const start = performance.now();
    await world.ask('GetQuery.aspx', { datasource: PARCELS, maxRecords: 5, fields: '*' });
    expect(performance.now() - start).toBeGreaterThan(300);
  });

  test('the app stores tell of another version', async () => {
    await world.control({ storeVersion: '2.10.0' });
    expect((await world.ask('store/lookup', { id: '1' })).results[0].version).toBe('2.10.0');
    const page = new DOMParser().parseFromString(
      await (await fetch(world.address('store/details'))).text(),
      'text/html',
    );
    const place = 'div.hAyfc:nth-child(4) > span:nth-child(2) > div:nth-child(1) > span:nth-child(1)';
    expect(page.querySelector(place)?.textContent).toBe('2.10.0');
  });

  test('a script-tag request gets its answer as a call', async () => {
    const script = await fetch(
      world.address('GetVersionInfo.aspx', {
        obsId: 'window',
        obsSuccessMethod: 'S1',
        obsErrorMethod: 'E1',
        output: 'json',
      }),
    );
    expect(await script.text()).toMatch(/^window\.S1\(\{.*\}\);$/);
  });
});

describe('pictures', () => {
  /** The tile at zoom 17 that holds the middle of the town. */
  const tile = { zoom: 17, column: 29811, row: 50363 };
  const quadkey = (zoom: number, column: number, row: number) =>
    Array.from(
      { length: zoom },
      (_, i) => ((column >> (zoom - 1 - i)) & 1) + 2 * ((row >> (zoom - 1 - i)) & 1),
    ).join('');

  async function picture(page: string, params: object): Promise<HTMLImageElement> {
    const image = new Image();
    image.src = world.address(page, params);
    await image.decode();
    return image;
  }

  /** How many of the picture's pixels are painted. */
  function paintedShare(image: HTMLImageElement): number {
    const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
    const pen = canvas.getContext('2d')!;
    pen.drawImage(image, 0, 0);
    const { data } = pen.getImageData(0, 0, canvas.width, canvas.height);
    let painted = 0;
    for (let i = 3; i < data.length; i += 4) if (data[i] > 0) painted++;
    return painted / (data.length / 4);
  }

  test.each(['road', 'aerial'])('of the %s map fill their tile and stay small', async (kind) => {
    const address = world.address(`basemap/${kind}/${tile.zoom}/${tile.column}/${tile.row}`);
    expect((await (await fetch(address)).text()).length).toBeLessThan(80_000);
    const image = await picture(`basemap/${kind}/${tile.zoom}/${tile.column}/${tile.row}`, {});
    expect([image.naturalWidth, paintedShare(image)]).toEqual([512, 1]);
  });

  test('of the map are layers of the service too, for the deepest levels', async () => {
    const tileId = `${quadkey(tile.zoom, tile.column, tile.row)}000`;
    expect(paintedShare(await picture('GetMap.aspx', { layers: 'MX.BASE.BING/HYBRID', tileId }))).toBe(1);
  });

  test('of layers come as tiles and as views, with their styles and filters', async () => {
    const tileId = quadkey(tile.zoom, tile.column, tile.row);
    const plain = paintedShare(await picture('GetMap.aspx', { layers: PARCELS, tileId }));
    const styled = paintedShare(
      await picture('GetMap.aspx', {
        layers: PARCELS,
        tileId,
        sld: '$(PRODUCTION).Property/Styles/Parcels/LandUse.sld.xml',
      }),
    );
    expect(plain).toBeGreaterThan(0.05);
    expect(styled).toBeGreaterThan(plain * 2);

    const view = { bbox: '-98.125,38.418,-98.115,38.424', width: 400, height: 300 };
    const layers = `${PARCELS},Wrenford.ida/Notes`;
    const both = await picture('GetMap.aspx', {
      ...view,
      layers,
      query: "APN IN ('11-100-01','x'),BODY IS NOT NULL",
    });
    expect([both.naturalWidth, both.naturalHeight]).toEqual([800, 600]);
    const nothing = await picture('GetMap.aspx', { ...view, layers: PARCELS, query: "APN = 'none'" });
    expect([nothing.naturalWidth, nothing.naturalHeight]).toEqual([1, 1]);
  });

  test('can be asked for with JSON', async () => {
    const bbox = [-98.125, 38.418, -98.115, 38.424];
    const outputWriter = JSON.stringify({ type: 'RenderStream', params: { width: 200, height: 150, bbox } });
    const query = JSON.stringify({
      $and: [
        { GEOMETRY: { $intersects: ['LINESTRING(-98.1212 38.421,-98.1204 38.421)'] } },
        { LAND_USE: { $nin: ['x'] } },
      ],
    });
    const all = paintedShare(await picture(`MXDATA/${PARCELS}`, { outputWriter }));
    const one = paintedShare(await picture(`MXDATA/${PARCELS}`, { outputWriter, query }));
    expect(one).toBeGreaterThan(0);
    expect(one).toBeLessThan(all / 10);
  });

  test('have a grid that says what lies where', async () => {
    const { zoom: z, column: x, row: y } = tile;
    const { grid, keys, data } = await world.ask('GetUTFGrid.aspx', { datasource: PARCELS, z, x, y });
    expect([grid.length, new Set(grid.map((line: string) => [...line].length))]).toEqual([64, new Set([64])]);
    expect(grid.join('')).not.toMatch(/["\\]/);
    // Where the grid names a parcel, the service finds the same one.
    const [row, column] = [30, 20];
    let code = grid[row].charCodeAt(column);
    if (code >= 93) code--;
    if (code >= 35) code--;
    const record = data[keys[code - 32]];
    const long = ((x + (column + 0.5) / 64) / 2 ** z) * 360 - 180;
    const lat = (Math.atan(Math.sinh(Math.PI * (1 - (2 * (y + (row + 0.5) / 64)) / 2 ** z))) * 180) / Math.PI;
    const under = await world.ask('Identify.aspx', { dataSource: PARCELS, long, lat, fields: 'APN' });
    expect(record.APN).toBe(under.Response.Results.Data.Row.APN);
  });

  test('of a legend and of symbols take their colours from the style', async () => {
    const sld = '$(PRODUCTION).Property/Styles/Parcels/LandUse.sld.xml';
    const legend = await (await fetch(world.address('Legend.aspx', { layer: PARCELS, sld }))).text();
    expect(legend).toContain('Shops and offices');
    const symbol = { url: 'symbols/pin.svg', height: 40, body: 'fill:#112233;fill-opacity:0.5;' };
    const drawn = await (await fetch(world.address('SVGRasterizer.aspx', symbol))).text();
    expect(drawn).toContain('fill="#112233"');
    expect(drawn).toContain('height="40"');
  });

  test('have rules, whose text the service delivers', async () => {
    const rules = await world.ask('GetLdr.aspx', {
      format: 'json',
      sld: '$(FULL_PATH)Styles/Parcels/Default.sld.xml',
    });
    expect(rules.Response.Sld).toContain('<DefaultSymbology>');
  });
});

test('every sample file that names another one names one that is there', async () => {
  const home = '$(PRODUCTION).Vantu/MapCompositions/Home.mc.v2.xml';
  const { Layers } = await world.ask('GetFile.aspx', { file: home, outputFormat: 'json' });
  const resources = Layers.Layer.flatMap((layer: any) => layer.LayerResources?.Resource ?? []);
  expect(resources.length).toBeGreaterThan(3);
  const templates = await world.ask('GetFile.aspx', {
    file: '$(APPLICATION)/OnDemandLayers.xml',
    outputFormat: 'json',
  });
  const isOnDemand = (name: string) =>
    templates.OnDemandLayers.OnDemandLayer.some((layer: any) => name.endsWith(`/${layer.Name}`));
  for (const { Name, Style } of resources) {
    // Without a folder it is a layer of the client's own.
    if (Name.includes('/') && !isOnDemand(Name))
      expect((await world.ask('BrowseLayers.aspx', { layers: Name })).Layers.Layer, Name).toBeDefined();
    expect(
      (await world.ask('BrowsePath.aspx', { SEARCH_PATTERN: Style.value })).Files.File,
      Style.value,
    ).toBeDefined();
  }
  const config = await world.ask('GetFile.aspx', {
    file: Layers.AppSettings.AppConfigs.AppConfig[1],
    outputFormat: 'json',
  });
  for (const { fileName } of config.menusToLoad) {
    const menu = await world.ask('GetFile.aspx', {
      file: `$(PRODUCTION)/Config/${fileName}`,
      outputFormat: 'json',
    });
    expect(menu.Commands.Section, fileName).toBeDefined();
  }
  for (const { Name, Definition } of templates.OnDemandLayers.OnDemandLayer) {
    const definition = await (await fetch(world.address('GetFile.aspx', { file: Definition }))).text();
    const made = await world.ask('LayerCreate.aspx', { definition, folder: 'Wrenford.noor', layer: Name });
    expect(made.Response.status, Name).toBe('success');
  }
});

describe('looking things up', () => {
  const view = { mapView: '38.419,-98.122,38.421,-98.12' };
  const located = async (query: string) => {
    const row = (await world.ask('apputils/locate.ashx', { query, ...view })).Response.Results.Data?.Row;
    return [row ?? []].flat().map((found: any) => `${found.DATASOURCE} ${found.ADDRESS}`);
  };

  test('a text leads to parcels, streets and towns, also with a wrong letter', async () => {
    const parcel = (
      await world.ask('GetByKey.aspx', { datasource: PARCELS, keyName: 'APN', keyValue: '11-100-01' })
    ).Response.Results.Data.Row;
    const address: string = parcel.SITE_ADDR;
    expect((await located(address))[0]).toBe(`PARCELS ${address}`);
    expect((await located(`${address.slice(0, 6)}x${address.slice(7)}, ${parcel.SITE_CITY}`))[0]).toBe(
      `PARCELS ${address}`,
    );
    expect(await located('11-100-01')).toEqual([`PARCELS ${address}`]);
    expect((await located(address.replace(/^\d+ /, '')))[0]).toBe(
      `STREET_CENTERLINE ${address.replace(/^\d+ /, '')}`,
    );
    expect(await located('talgrove')).toEqual(['BING Tålgrove']);
    expect(await located('nowhere at all')).toEqual([]);
  });

  test('what is typed of an address finds the nearest that begin so', async () => {
    const [rows] = await world.ask('addressAutocomplete/Wrenford.Public.Property/Addresses', {
      addr: '12 ha',
      xmin: -98.122,
      xmax: -98.12,
      ymin: 38.419,
      ymax: 38.421,
    });
    expect(rows).toHaveLength(10);
    const away = rows.map((row: any) =>
      Math.hypot((Number(row._X_COORD) + 98.121) * 0.78, Number(row._Y_COORD) - 38.42),
    );
    expect(away).toEqual([...away].sort((a, b) => a - b));
    for (const row of rows) expect(row.FULL_ADDR).toMatch(/^12\d+ .*\bHa/);
  });

  test('a result can be kept, with distances, and asked like a layer', async () => {
    const kept = (
      await world.ask('GetQuery.aspx', {
        datasource: PARCELS,
        query: "APN LIKE '11-100-%'",
        cache: true,
        recordProcessors: JSON.stringify({
          type: 'SpatialOperation',
          params: {
            operation: 'distance',
            geometry: 'POINT(-98.12 38.42)',
            unit: 'MILE',
            outputField: 'AWAY',
          },
        }),
      })
    ).Response.Results;
    expect(kept.totalRecords).toBe('20');
    const datasource = kept.RecordSet.CachedAs;
    const page = `${datasource.split('/')[0]}/GetQuery.aspx`;
    const { Row } = (
      await world.ask(page, { datasource, orderBy: 'AWAY', fields: '_QEL_ID_FK,APN,AWAY', maxRecords: 3 })
    ).Response.Results.Data;
    expect(Row.map((row: any) => Number(row.AWAY))).toEqual(
      Row.map((row: any) => Number(row.AWAY)).sort((a: number, b: number) => a - b),
    );
    const [{ _QEL_ID_FK: keyValue, APN }] = Row;
    const parcel = await world.ask('GetByKey.aspx', { datasource: PARCELS, keyName: '_QEL_ID', keyValue });
    expect(parcel.Response.Results.Data.Row.APN).toBe(APN);
  });
});
