/*
 * Runs the start-up's three steps on a fake connection and looks at what lands in the registry and
 * the globals. The context is built from the connection, publishApplication registers a folder
 * table that still holds aliases, and setupApplicationPaths resolves it. The last step finds the
 * connection through the id kept in the registry, so the connection must be in Connections by
 * then.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { resolveName } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { buildApplicationContext, publishApplication, setupApplicationPaths } from './application-context.ts';

afterEach(() => {
  // Connections is shared by the whole module, so the fake one is taken out after each test.
  delete Connections.MX;
  vi.unstubAllGlobals();
});

function publish(settings: [name: string, folder: string][], imageLocation?: string) {
  const accountSettings = settings.map(([Name, Property]) => ({ Name, Property }));
  const connection: any = {
    account: 'Acct',
    login: 'ida',
    group: 'Field',
    userId: '7_12',
    accountSettings,
    accountSettingsMap: Object.fromEntries(accountSettings.map((setting) => [setting.Name, setting])),
    getBaseUrl: () => 'https://service.test/',
    // The address already has a query here, so the image address has to go on with "&File=" rather
    // than "?File=".
    finalizeUrl: (url: string) => `${url}?uid=7_12`,
  };
  Connections.MX = connection;
  const context = buildApplicationContext(connection);
  const registry = publishApplication(context, 'key');
  const folders = resolveName('knownFolderLocations' as string);
  // Both names must lead to the same object, because setupApplicationPaths later fills the table
  // in place and holders of either see the result.
  expect(registry.getObjectByName('knownFolderLocations' as string as string)).toBe(folders);
  setupApplicationPaths(registry, imageLocation);
  return { context, folders, find: (name: string) => registry.getObjectByName(name) };
}

test('folders of an account without settings', () => {
  const { context, folders, find } = publish([]);
  expect(context.appDBName).toBe('FieldPorter_7_12');
  // "$(ACCOUNT_NAME).$(LOGIN_NAME)" has become "Acct.ida". MAP_FOLDER is added just before the
  // aliases are resolved, so it is resolved too.
  expect(folders).toEqual({
    USER: 'Acct.ida',
    PRODUCTION: 'Acct.Public',
    APP: 'App.Vantu',
    APPLICATION: 'App.Vantu',
    DRAWINGS: 'Acct.ida.Drawings',
    appId: 'Vantu',
    MAP_FOLDER: 'Acct.ida',
  });
  expect(find('imgLocation')).toBe('./images/');
  // Without a GROUP_FOLDER the list has three entries, as missing folders are filtered out.
  expect(find('transformerPaths').map((path: string) => path.split('/')[0])).toEqual([
    'Acct.ida',
    'Acct.Public',
    'App.Vantu',
  ]);
});

test('settings of the account name further folders, and images may come from the data service', () => {
  // The prefix counts in small letters too, and what follows it becomes the alias. OTHER lacks the
  // prefix and adds no folder.
  const settings: [string, string][] = [
    ['KNOWN_FOLDER_ACCOUNT_FOLDER', 'Acct.App'],
    ['known_folder_GROUP_FOLDER', 'Acct.Field'],
    ['OTHER', 'x'],
  ];
  const { folders, find } = publish(settings, '$(GROUP_FOLDER)/images');
  expect(folders).toMatchObject({
    APP: 'Acct.App',
    APPLICATION: 'Acct.App',
    ACCOUNT_FOLDER: 'Acct.App',
    GROUP_FOLDER: 'Acct.Field',
  });
  expect(find('appFolder')).toBe('Acct.App');
  expect(find('knowMapCompositionLocations').APPLICATION).toBe('Acct.App.Vantu');
  // The alias gives "Acct.Field/images", and a slash is added at the end because file names are
  // appended to it.
  expect(find('imgLocation')).toBe('https://service.test/GetFile.aspx?uid=7_12&File=Acct.Field/images/');
  // The group's folder stands after the user's and before the public one.
  expect(find('transformerPaths')[1]).toBe(
    'Acct.Field/Vantu/Transformers/$(TRANSFORMER_TYPE)_Default_$(SURFACE_NAME).xml',
  );
});

test.each([
  [759, false],
  [760, true],
])('a screen %i pixels wide is a tablet: %s', (width, isTablet) => {
  // The width is read when the context is built, so the stub has to come first. 760 itself already
  // counts as a tablet.
  vi.stubGlobal('screen', { width });
  expect(publish([]).context.isTablet).toBe(isTablet);
});
