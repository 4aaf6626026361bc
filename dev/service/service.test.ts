/*
 * Tests the data service over HTTP from the page's own origin: sessions, layers, and the trouble
 * that a test can ask for. A new world is opened before each test, so a breakdown, an expired
 * session or a slow line set by one test does not reach the next. Within a test the order counts:
 * `control` changes the world first, and the requests after it meet the change.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { openWorld, type TestWorld } from './test-world.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';

let world: TestWorld;
beforeEach(async () => {
  world = await openWorld();
});

describe('a session', () => {
  test('is needed for every page, and ends when the service says so', async () => {
    const { UserId, Login, Account, AccountSettings, Domains } = world.session;
    expect({ UserId, Login, Account }).toEqual({ UserId: '4107_12', Login: 'ida', Account: 'Wrenford' });
    expect(AccountSettings[0]).toHaveProperty('Property');
    expect(new URL(Domains[0]).origin).toBe(location.origin);

    // `ask` spreads these parameters over its own, so the made-up key replaces the real token. The
    // world is still found, because its name is in the address.
    const stranger = await world.ask('GetQuery.aspx', { datasource: PARCELS, MX_CANDY: 'made-up' });
    expect(stranger.Response.Error.code).toBe('SESSION_EXPIRED');
    await world.control({ expire: true });
    expect((await world.ask('GetQuery.aspx', { datasource: PARCELS })).Response.Error.code).toBe(
      'SESSION_EXPIRED',
    );
  });

  test('starts by hand, then with the token of the last login; a wrong password shows the form again', async () => {
    const rurl = `${location.origin}/service/login-successful.html`;
    // `fetch` follows redirects, so after a good login `url` is the return address with the key in
    // it, while a wrong password leaves a page whose text can be read.
    const enter = (password: string) =>
      fetch(world.address('login.aspx'), {
        method: 'POST',
        body: new URLSearchParams({ rurl, login: 'ida', password }),
      });
    expect(await (await enter('wrong')).text()).toContain('Please try again');
    const first = new URL((await enter('field')).url);
    // The `&` right after the `?` is part of the expected form. `searchParams` skips the empty
    // piece between them and still finds `sik`.
    expect(first.href.startsWith(`${rurl}?&sik=`)).toBe(true);

    // No password here: the `sik` of the first login goes back as `TOKEN`, and the login must
    // answer it with a key that starts a session.
    const query = new URLSearchParams({ DEVICEID: 'd1', rurl, TOKEN: first.searchParams.get('token')! });
    const second = new URL((await fetch(`${world.address('login.aspx')}?${query}`)).url);
    const start = await world.ask('InitSession.aspx', { sik: second.searchParams.get('sik')! });
    expect(start.Response.Login).toBe('ida');
  });

  test('never hands its key to another machine', async () => {
    // Name and password are the ones accepted in the test above, so the foreign return address is
    // what causes the refusal.
    const answer = await world.ask('login.aspx', {
      rurl: 'https://example.org/',
      login: 'ida',
      password: 'field',
    });
    expect(answer.Response.Error.message).toContain('return address');
  });
});

describe('layers', () => {
  test('describe themselves, are made from a definition, and go', async () => {
    const layer = async (layers: string) => (await world.ask('BrowseLayers.aspx', { layers })).Layers.Layer;
    expect(await layer(PARCELS)).toMatchObject({
      GeometryType: 'POLYGON',
      Schema: { ElementType: { KeyFields: '_QEL_ID' } },
    });
    // The description holds `&amp;` and must come back as a plain `&`, which shows that the
    // definition is parsed and not merely stored as text.
    const definition = `<Layer><Description>Trees &amp; shrubs</Description><GeometryType>POINT</GeometryType><Schema><ElementType>
      <AttributeType><name>SPECIES</name><Datatype><type>string</type></Datatype></AttributeType></ElementType></Schema></Layer>`;
    // A function, because the same request is sent twice: the first makes the layer, the second
    // must be refused. `remove` below is used in the same way.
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
    // The service destroys the socket when offline, so `fetch` itself rejects and there is no
    // error answer to read. `control` still gets through, since test pages are served before that
    // check.
    await expect(world.ask('BrowsePath.aspx', { search_pattern: 'x' })).rejects.toThrow();
    await world.control({ offline: false, fail: { page: 'BrowsePath', message: 'Out of order' } });
    expect((await world.ask('BrowsePath.aspx', { search_pattern: 'x' })).Response.Error.message).toBe(
      'Out of order',
    );
    expect(await world.ask('BrowsePath.aspx', { search_pattern: 'x' })).toEqual({ Files: {} });
  });

  test('one file fails, and the others come', async () => {
    // `file` is compared with the end of the requested path, ignoring case. `Sites.xml` therefore
    // passes without using up the breakdown that waits for `Notes.xml`.
    await world.control({ fail: { page: 'GetFile', file: 'Notes.xml', message: 'Gone' } });
    const read = (name: string) =>
      world.ask('GetFile.aspx', { file: `App/Vantu/LayerDefinitions/${name}.xml`, outputFormat: 'json' });
    // A file that is read has no `Response` member, hence `undefined` for the first.
    expect([(await read('Sites')).Response, (await read('Notes')).Response.Error.message]).toEqual([
      ...[undefined, 'Gone'],
    ]);
  });

  test('a later page fails, and answers trickle', async () => {
    await world.control({ fail: { page: 'BrowsePath', nth: 2 } });
    const ask = () => world.ask('BrowsePath.aspx', { search_pattern: 'x' });
    // The elements are awaited from left to right, so the requests are counted in this order: the
    // first lowers `nth` from 2 to 1, the second fails, and the third finds the breakdown used up.
    expect([await ask(), (await ask()).Response.status, await ask()]).toEqual([
      ...[{ Files: {} }, 'error', { Files: {} }],
    ]);
    // At 10,000 bytes a second the body goes out in pieces of 500 bytes, 50 ms apart. More than
    // 300 ms thus needs a body of over 3,000 bytes, which is why all fields are requested.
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
    // The version is found by its position in the page alone, so the details page must keep
    // exactly this nesting and order of elements.
    const place = 'div.hAyfc:nth-child(4) > span:nth-child(2) > div:nth-child(1) > span:nth-child(1)';
    expect(page.querySelector(place)?.textContent).toBe('2.10.0');
  });

  test('a script-tag request gets its answer as a call', async () => {
    // Fetched directly, because `ask` would try to parse the answer as JSON, and this one is a
    // script.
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
