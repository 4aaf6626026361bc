/*
 * Exercises style assignment, legend entries and folder creation. The first three tests run
 * against a test service over one connection and one map, both set up once. Before each test the
 * service is reset and the map's registry is filled again, but layers stay on the map, so the
 * legend test relies on finding it empty. The last test needs no service: it passes in a
 * connection object of its own that records what is asked.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { removeMap, sampleMap } from '../../../testing/sample-map.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { ApplicationObjects } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { AssignOrCreateStyle, type StyleOutcome } from '../../styles/layers/style-assignment.ts';
import type { QelMap } from '../object/types.ts';
import { CreateDirectory } from './directories.ts';
import { AddLayerToLegend } from './legend-entries.ts';

const STREETS = 'Wrenford.Public.Base/Streets';
const OWN_STYLE = 'Wrenford.ida/Styles/Streets/Default.sld.xml';

let world: TestWorld;
let map: QelMap;

beforeAll(async () => {
  world = await openWorld();
  // Only the part before the "?" serves as the connection's address; the query is cut off.
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  // Passing `reject` makes a failed start end the setup with its error instead of leaving it
  // waiting.
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, undefined, reject));
  Connections.MX = connection;
  map = await sampleMap();
});
afterAll(() => {
  removeMap(map);
  delete Connections.MX;
});
beforeEach(async () => {
  await world.control({ reset: true });
  ApplicationObjects.addMap('sampleMap');
  const registry = ApplicationObjects.sampleMap;
  registry.addObject('connectionID', 'MX');
  // `USER` is what `$(USER)` in the style paths below resolves to, so
  // `$(USER)/Styles/Copy.sld.xml` ends up under `Wrenford.ida`.
  registry.addObject('KNOWNFOLDERLOCATIONS', { USER: 'Wrenford.ida', MAP_FOLDER: 'Wrenford.ida' });
});

const textOf = async (file: string) => (await fetch(world.address('GetFile.aspx', { file }))).text();

const assign = (reference: ResourceReference, paths?: string[], params?: { saveStylePath: string }) =>
  new Promise<StyleOutcome>((done) => AssignOrCreateStyle(reference, null, false, paths, done, map, params));

/**
 * Until a dialog is open, `querySelector` gives null and the next access throws, which makes
 * `waitFor` try again. The text is read before the click that closes the dialog.
 */
const closeMessage = () =>
  vi.waitFor(() => {
    const dialog = document.querySelector('dialog[open]')!;
    const text = dialog.querySelector('.dialog-body')!.textContent;
    dialog.querySelector<HTMLButtonElement>('footer button')!.click();
    return text;
  });

test('a layer takes the style file that there is, and without one a copy of the public default style', async () => {
  const reference = new ResourceReference(STREETS, 'MX');
  const found = 'Wrenford.Public.Base/Styles/Streets/Default.sld.xml';
  // Nothing lies at the first path, so the second one counts. Its placeholders come from the
  // layer's name: folder `Wrenford.Public.Base`, layer `Streets`, file `Default`.
  expect(
    await assign(reference, ['$(USER)/none', '$(LAYER_FOLDER)/Styles/$(LAYER_NAME)/$(FILE_NAME).sld.xml']),
  ).toEqual({});
  expect([reference.attr('style').getStyleValue(), reference.attr('style').useStagingFolder]).toEqual([
    found,
    false,
  ]);

  // Without paths the style found before is not kept: the reference changes to the user's own
  // file, now with the staging folder.
  expect(await assign(reference)).toEqual({});
  expect([reference.attr('style').getStyleValue(), reference.attr('style').useStagingFolder]).toEqual([
    OWN_STYLE,
    true,
  ]);
  expect(await textOf(OWN_STYLE)).toBe(await textOf('PUBLIC_FOLDER/Styles/DefaultLine.sld.xml'));

  const saveStylePath = '$(USER)/Styles/Copy.sld.xml';
  expect(await assign(reference, [found], { saveStylePath })).toEqual({});
  expect(await textOf('Wrenford.ida/Styles/Copy.sld.xml')).toBe(await textOf(found));
});

test('a layer that can not have a style keeps what it had, and the user is told', async () => {
  const reference = new ResourceReference(STREETS, 'MX', { style: 'Own.sld' });
  await world.control({ fail: { page: 'putfile.aspx', times: 9 } });
  // Not awaited yet, because the message has to be read and closed first; the outcome then carries
  // the same text.
  const outcome = assign(reference);
  const message = await closeMessage();
  expect(message).toMatch(/^Could not create style for the layer "Streets"\./);
  expect(await outcome).toEqual({ error: message });
  expect(reference.attr('style').getStyleValue()).toBe('Own.sld');

  await world.control({ offline: true });
  const writes = async () =>
    (await world.state()).requests.filter(({ page }: any) => page === 'putfile.aspx').length;
  const before = await writes();
  const unanswered = assign(reference);
  expect(await closeMessage()).toBe(message);
  await unanswered;
  // The user sees the same message as for a failed write, yet no further write was recorded.
  expect(await writes()).toBe(before);
  // The next case expects a message about the geometry type, so the service must answer again.
  await world.control({ mend: true });

  const unknown = assign(new ResourceReference('Wrenford.ida/Nothing', 'MX'));
  expect(await closeMessage()).toBe('The geometry type cannot be determined.');
  await unknown;
});

test('a new layer gets a legend entry of its own, which later calls only update', async () => {
  // The wishes fill the optional arguments in order and the padding brings them to four, so
  // `resolve` is always the ninth argument: three wishes get one `undefined`. A promise runs its
  // function at once, so `entry` is set before `add` returns.
  const add = (reference: ResourceReference, ...wishes: unknown[]) => {
    let entry: ReturnType<typeof AddLayerToLegend> | undefined;
    const done = new Promise((resolve) => {
      entry = AddLayerToLegend(
        reference,
        map,
        'found',
        'Found here',
        ...wishes,
        ...Array(4 - wishes.length),
        resolve,
      );
    });
    return { entry: entry!, done };
  };
  const streets = new ResourceReference(STREETS, 'MX');
  const { entry, done } = add(streets);
  expect(entry).toMatchObject({ resourceReference: streets, isNew: true });
  await done;
  expect(map.qelLayers).toEqual([entry.layer]);
  expect([entry.layer.id, entry.layer.groupName]).toEqual(['found', 'Found here']);
  expect([streets.identifiablePreference, streets.attr('style').getStyleValue()]).toEqual([false, OWN_STYLE]);

  // Switched off so that the next call visibly turns it on again.
  streets.attr('visibilityPreference', false);
  // The upper-case name still matches, and the entry holds the first reference, not the one passed
  // in.
  const again = add(new ResourceReference(STREETS.toUpperCase(), 'MX'), true, true);
  expect(again.entry).toEqual({ layer: entry.layer, resourceReference: streets });
  await again.done;
  expect([streets.visibilityPreference, streets.identifiablePreference]).toEqual([true, true]);

  const other = add(new ResourceReference('Wrenford.Public.Base/Water', 'MX'), false, false, false);
  await other.done;
  // The id `found` is taken by the first layer.
  expect(other.entry.layer.id).not.toBe('found');
  expect(map.qelLayers).toHaveLength(2);
});

// Each row has the path, the failures by folder, the expected requests and the arguments of the
// callback. `A.B` needs no request, as the first two levels count as present. With `A.B.C.there`
// the last level fails with "busy", but the lookup finds the folder, so it counts as existing.
test.each([
  ['A.B', {}, [], [true, null]],
  ['A.B.C.D', {}, ['A.B.C', 'A.B.C.D'], [false, 'made']],
  [
    'A.B.C.D',
    { 'A.B.C': 'it already exists', 'A.B.C.D': 'it already exists' },
    ['A.B.C', 'A.B.C.D'],
    [true, null],
  ],
  ['A.B.C', { 'A.B.C': 'no right' }, ['A.B.C', '?A.B.C'], [null, new Error('no right')]],
  ['A.B.C.there', { 'A.B.C.there': 'busy' }, ['A.B.C', 'A.B.C.there', '?A.B.C.there'], [true, null]],
])(
  'the folder %s is made level by level when the service says %o',
  async (path, failures: Record<string, string>, asked, outcome) => {
    const requests: string[] = [];
    const connection: any = {
      getJson(_page: string, { directory, directories }: any, success: any, error: any) {
        // A "?" marks a lookup, as opposed to an attempt to create.
        requests.push(directory ?? `?${directories}`);
        if (directories)
          success({ Response: { Directories: directories.endsWith('there') ? { Directory: {} } : {} } });
        else if (failures[directory]) error(new Error(failures[directory]));
        else success('made');
      },
    };
    const told = await new Promise((resolve) => {
      // One function serves as both callbacks; a first argument of null shows that the error
      // callback was called.
      const tell = (...given: unknown[]) => resolve(given);
      CreateDirectory(connection, path, null, tell, tell);
    });
    expect([requests, told]).toEqual([asked, outcome]);
  },
);
