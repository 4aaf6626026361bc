/*
 * Starts the whole app against a sample service whose files have been spoiled on purpose, and
 * checks that the log names the slips. The table drives both halves: the setup writes its wrong
 * texts to the service, and one test per row then looks for the message that belongs to it. The
 * messages gather in one shared list while the app runs, so the setup has to listen before the app
 * starts. The last test counts that list, which is meaningful once the tests before it have waited
 * for their rows.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { openWorld } from '../../dev/service/test-world.ts';
import { appRegistry } from '../foundation/registries/application-objects.ts';
import { startApp } from './entry.ts';
// Loaded before the start: in a test it comes in a thousand files, and the login would wait behind them.
import './rooms.ts';
import { settings } from './settings.ts';

const MAP = 'Wrenford.Public.Vantu/MapCompositions/Home.mc.v2.xml';
const CONFIG = 'Wrenford.Public.Vantu/AppConfig.json';
const PARCELS = 'Wrenford.Public.Property/Styles/Parcels';
const MENU = 'Wrenford.Public/Config/Settings.xml';
const SEARCH = 'Wrenford.Public.Config/Search.xml';

/** A file of the sample, what is right there, what somebody has made of it, and what the log says: else of the same file. */
const SLIPS: [file: string, right: string | RegExp, wrong: string, told: string, toldOf?: string][] = [
  [MAP, 'Layer.SFLHiLiteLayer', 'Layer.HighLightLayer', 'no layer class "Qel.Layer.HighLightLayer"'],
  [MAP, 'Source="MX" GroupName="Surroundings"', 'Source="MXX"', 'no connection "MXX"'],
  [
    MAP,
    '<Tag>SitesReference</Tag>',
    '<Tag>SitesReference</Tag><RecordProcessors type="DisplayFiltre"/>',
    'no record processor "DisplayFiltre"',
  ],
  [MAP, '/Notes">\n        <Title>My notes', '/Notez">\n<Title>My notes', 'no resource "Wrenford.ida/Notez"'],
  [
    MAP,
    'Drawings/Default.sld',
    'Drawings/Defualt.sld',
    'The style "Wrenford.Public/Styles/Drawings/Defualt.sld',
  ],
  ['Wrenford.Public/Styles/Sites/Default.sld.xml', 'Pin.svg', 'Pinn.svg', 'The symbol "Symbols/Pinn.svg"'],
  [CONFIG, 'LegendTool', 'LegandTool', 'no such file', 'LegandToolbar.xml'],
  [MAP, /SldStyle(?=">\$\(ACCOUNT_NAME\)\.Public\/Styles\/Notes\/Chosen)/, 'SldStile', 'no style class'],
  [
    'Wrenford.Public/Styles/Sites/Default.sld.xml',
    'SITE_STATUS',
    'Site_Status',
    'no field "Site_Status", but "SITE_STATUS"',
  ],
  [`${PARCELS}/Default.sld.xml`, '</StyledLayerDescriptor>', '', 'no valid XML: error on line'],
  ['App.Vantu/OnDemandLayers.xml', '"Trails"', '"Trail"', "no available template called 'Trails'", CONFIG],
  [CONFIG, 'Property/LandUses', 'Property/LandUsez', 'no resource "Wrenford.Public.Property/LandUsez"'],
  [
    CONFIG,
    '"tableName": "Drawings"',
    '"TableName": "Drawings"',
    'Row 7 of "localCacheTables" has no "tableName"',
  ],
  [
    CONFIG,
    '"tableName": "UseCodes"',
    '"tableName": "landUses"',
    'Row 10 of "localCacheTables" has the "tableName"',
  ],
  [CONFIG, 'TopToolbar_Contact', 'TopToolbar_Contacts', 'no place for a menu "TopToolbar_Contacts"'],
  [MENU, '"undoIcon"', '"undoIcn"', '"undoIcn" names no class'],
  [MENU, 'Commands.Barcode', 'Commands.Barcod', 'no command class "Qel.Toolkit.Commands.Barcod"'],
  [
    MENU,
    'ShowInformationCommand',
    'ShowInfoCommand',
    'no command class "Qel.Cookbook.Commands.ShowInfoCommand"',
  ],
  [MENU, '"ListId" Value="Site"', '"ListId" Value="Sites"', 'no list "Sites"'],
  [SEARCH, /Query="REPLACE[^"]*"/, '', 'The GetQuery of "apn;parcel" has no Query'],
  [SEARCH, 'Locate.OwnerLocate', 'Locate.OwnersLocate', 'no command class "Qel.MXD.Locate.OwnersLocate"'],
  [SEARCH, '</Searches>', '', 'no valid XML'],
  ['Wrenford.Public/Cards/ParcelSummary.binding.xml', '</Link>', '', 'no valid XML: error on line 49'],
  ['Wrenford.Public/Transformers/Sites_summary.xml', ' Version="2.0"', '', 'Version is missing'],
  ['Wrenford.Public/Cards/ContactList.binding.xml', 'SURNAME', 'SURNAMES', 'no field "SURNAMES"'],
];

const told: string[] = [];

beforeAll(async () => {
  const world = await openWorld();
  const [address] = world.address('').split('?');
  const cacheDomainName = `${address}UserData/`;
  Object.assign(settings, { serviceAddress: address, dataCentreAddress: address, cacheDomainName });
  // One after the other, because several rows change the same file: each round reads what the
  // round before has written, and side by side they would overwrite one another.
  for (const [file, right, wrong] of SLIPS) {
    const text = await (await fetch(world.address('GetFile.aspx', { file, outputFormat: 'string' }))).text();
    // With a text as the pattern, replace changes the first place where it occurs and leaves the
    // others as they are.
    const data = text.replace(right, wrong);
    // A sample that has changed since would leave the file right, and the row would wait for a
    // message that cannot come. This stops the setup with the name of the file instead.
    expect(data, `${right} is no longer in ${file}`).not.toBe(text);
    await world.ask('PutFile.aspx', { file, data });
  }
  for (const level of ['error', 'warn'] as const) {
    // A message counts as one about a slip if it begins with a file name, a colon and a space.
    // Other warnings and errors are dropped, or they would upset the count at the end.
    vi.spyOn(console, level).mockImplementation((text) => {
      if (/^\S+\.(xml|json): /.test(text)) told.push(text);
    });
  }
  document.body.innerHTML = '<div id="root"></div>';
  await startApp();
  const menu = await vi.waitUntil(() => appRegistry()?.getObjectByName('menuCommands')?.Settings);
  // The binding of the contact list is among the spoiled files, so the list is opened here to
  // bring its slip to light.
  menu.contactList();
});

test('a list whose query is refused leads to the log, and not to another try', async () => {
  await vi.waitFor(() =>
    expect(document.body.textContent).toContain(
      'Tell whoever looks after the app: its log says what is missing.',
    ),
  );
});

test.each(SLIPS)(
  'in %s, "%s" that has become "%s" is told',
  async (file, _right, _wrong, slip, toldOf = file) => {
    // The file name has to stand at the start of the message. The LegandTool row names another
    // file than the one that was changed: its message begins with "LegandToolbar.xml: " and
    // contains "no such file".
    await vi.waitFor(() =>
      expect(told.filter((text) => text.startsWith(`${toldOf}: `))).toContainEqual(
        expect.stringContaining(slip),
      ),
    );
  },
);

test('each is told once, and nothing is told of what is right', () => {
  // The rows have found their messages by now, so a higher number means a repeated or an
  // unexpected one. The joined texts show which.
  expect(told.length, told.join('\n')).toBe(SLIPS.length);
});
