/*
 * Runs the file pages through real requests: reading, listing, downloading, archives and folders.
 * Most calls go through `world.ask`, which gives the parsed answer; plain `fetch` serves where
 * headers, status or raw content count. The last test follows the names inside the sample files,
 * from the home map to its styles, menus and layer templates, and expects something behind each.
 */
import { strFromU8, unzipSync } from 'fflate';
import { beforeEach, describe, expect, test } from 'vitest';
import { openWorld, type TestWorld } from '../test-world.ts';

/**
 * Assigned anew before each test, so a test has to write for itself whatever it wants to find.
 */
let world: TestWorld;
beforeEach(async () => {
  world = await openWorld();
});

describe('files', () => {
  test('are read as text or in their JSON form, wherever "." and "/" stand', async () => {
    // Written with dots and capitals, then read in lower case with slashes and by way of
    // "$(USER)": all three have to lead to the same file.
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
    // Attributes and child elements become members alike, repeated elements become a list, and the
    // blanks around "y" are gone.
    expect(await json.json()).toEqual({ Menu: { a: '1', Item: ['x', 'y'] } });
    const missing = await world.ask('GetFile.aspx', { file: 'Wrenford.ida.Config/None.xml' });
    expect(missing.Response.Error.message.toLowerCase()).toContain('file not found');
  });

  test('are listed by a whole path, or by a folder and a pattern', async () => {
    // The pattern may hold folders of its own. The path in the answer is then relative to
    // `folder_name`, not the whole one.
    const one = await world.ask('BrowsePath.aspx', {
      folder_name: '$(ACCOUNT_NAME).Public.Vantu',
      search_pattern: 'MapCompositions/Home.mc.v2.xml',
    });
    expect(one.Files.File).toMatchObject({ name: 'Home.mc.v2.xml', path: 'MapCompositions/Home.mc.v2.xml' });
    // Without a match the `File` member is absent; it is not an empty list.
    const none = await world.ask('BrowsePath.aspx', { SEARCH_PATTERN: 'Wrenford.Public.Vantu/*.none' });
    expect(none).toEqual({ Files: {} });
  });

  test('can be downloaded to be kept, and again only when they have changed', async () => {
    const address = world.address('UserData/App/Vantu/CacheConfig/OVVCacheConfig.xml');
    const first = await fetch(address);
    expect(await first.text()).toContain('<fileList>');
    // The server's own time is sent back unchanged. It has whole seconds, and an equal time
    // already counts as known.
    const since = { headers: { 'If-Modified-Since': first.headers.get('last-modified')! } };
    // "no-store" keeps a cache from answering, so the 304 itself reaches the test.
    expect((await fetch(address, { ...since, cache: 'no-store' })).status).toBe(304);
  });

  test('come all at once as an archive of their folder', async () => {
    // The folder decides what is packed, not the archive's name. Entries are named from that
    // folder on, hence "Styles/Parcels/…" below.
    const answer = await fetch(world.address('UserData/Wrenford/Public/Property/Property.zip'));
    expect(answer.headers.get('content-type')).toBe('application/zip');
    const files = unzipSync(new Uint8Array(await answer.arrayBuffer()));
    expect(strFromU8(files['Styles/Parcels/Default.sld.xml'])).toContain('<DefaultSymbology>');
  });

  test('have folders, made once', async () => {
    // Called twice on purpose: the second call has to fail because of the first.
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

test('every sample file that names another one names one that is there', async () => {
  const home = '$(PRODUCTION).Vantu/MapCompositions/Home.mc.v2.xml';
  const { Layers } = await world.ask('GetFile.aspx', { file: home, outputFormat: 'json' });
  // Layers without resources add nothing, and `flatMap` takes a single resource as well as a list.
  const resources = Layers.Layer.flatMap((layer: any) => layer.LayerResources?.Resource ?? []);
  // Guards the loop below, which would pass without checking anything if the list were empty.
  expect(resources.length).toBeGreaterThan(3);
  const templates = await world.ask('GetFile.aspx', {
    file: '$(APPLICATION)/OnDemandLayers.xml',
    outputFormat: 'json',
  });
  // Such layers are made from a template when needed, so `BrowseLayers` isn't asked for them; the
  // last loop creates them instead.
  const isOnDemand = (name: string) =>
    templates.OnDemandLayers.OnDemandLayer.some((layer: any) => name.endsWith(`/${layer.Name}`));
  for (const { Name, Style } of resources) {
    // Without a folder it is a layer of the client's own.
    if (Name.includes('/') && !isOnDemand(Name))
      expect((await world.ask('BrowseLayers.aspx', { layers: Name })).Layers.Layer, Name).toBeDefined();
    // The style's whole path serves as the pattern, so a result means that this very file exists.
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
    // Fetched as plain text, because `LayerCreate` is given the definition as it stands in the
    // file.
    const definition = await (await fetch(world.address('GetFile.aspx', { file: Definition }))).text();
    const made = await world.ask('LayerCreate.aspx', { definition, folder: 'Wrenford.noor', layer: Name });
    expect(made.Response.status, Name).toBe('success');
  }
});
