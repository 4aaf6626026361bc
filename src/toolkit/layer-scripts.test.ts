/*
 * Checks three layer scripts: copying transformer templates, keeping tooltip fields in step with a
 * base layer, and giving records the symbols of another style. The first two use a sample
 * connection and a hand-made map registry. The third goes through a session with the test service
 * and reads back the transactions that arrived there. Connections and mocks are cleared after each
 * test, since they are shared by the whole module graph.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { openWorld } from '../../dev/service/test-world.ts';
import { connect, SampleConnection } from '../../testing/sample-map.ts';
import { openSession } from '../../testing/session.ts';
import { publishGlobal } from '../foundation/names/names.ts';
import { ApplicationObjects, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { ResourceReference } from '../resources/resource-reference.ts';
import { SFLResourceReference } from '../streaming/reference/sfl-resource-reference.ts';
import { SldBodyStyle } from '../styles/style.ts';
import '../drawing/names.ts';
import '../edits/names.ts';
import '../styles/names.ts';
import {
  CreateTransformersFromTemplates,
  setTooltipFieldFromBase,
  UpdateSymbolizers,
} from './layer-scripts.ts';

/**
 * Set on one record before the edit, so that undo has a recognisable value to bring back.
 */
const FORMER = 'BasicSymbolizer=SIZE:4';

/** The registry of a map without layers. */
function registryOfMap(): ObjectRegistry {
  // The name must agree with the id of the root element in the template test.
  ApplicationObjects.addMap('map');
  const registry = ApplicationObjects.map;
  registry.addObject('connectionID', 'MX');
  registry.addObject('map', { qelLayers: [] } as any);
  publishGlobal('applicationObjects', registry);
  return registry;
}

afterEach(() => {
  delete Connections.MX;
  vi.restoreAllMocks();
});

test('templates are copied under the names of the user and the layer, from the last folder that has them', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const connection = connect(new SampleConnection());
  registryOfMap();
  const copies: any[] = [];
  const files = (...names: string[]) => ({ Files: { File: names.map((name) => ({ name })) } });
  // The fake service tells folders apart by upper case names, though the test asks for 'a' and
  // 'b'. Both folders hold the card template in different spelling, and only A holds the other
  // file.
  connection.answers = {
    'CreateDirectory.aspx': () => ({}),
    'BrowsePath.aspx': (_page, { folder_name }) =>
      folder_name === 'A' ? files('x__Parcel_card.xml', 'only.xml') : files('X__Parcel_card.xml'),
    'ManageFiles.ashx': (_page, params) => copies.push(params),
  };
  const map: any = { getRootElement: () => ({ id: 'map' }) };
  // Success and failure settle the same promise, so the result is either 'done' or the error text.
  const done = () =>
    new Promise<string>((resolve) =>
      CreateTransformersFromTemplates(
        map,
        ['a', 'b'],
        'Home',
        { parcel: 'Lots' },
        () => resolve('done'),
        resolve,
      ),
    );
  expect(await done()).toBe('done');
  // The card comes from B, the later folder, and the spelling of its name makes no second copy. In
  // X__PARCEL_CARD the empty part becomes HOME and PARCEL becomes LOTS through the mapping. A name
  // without these parts keeps its form and has an empty layer name.
  expect(copies.map(({ file, destFile, a_LAYER_NAME }) => [file, destFile, a_LAYER_NAME])).toEqual([
    ['B/X__PARCEL_CARD.XML', 'HOME.Transformers/X_HOME_LOTS_CARD.XML', 'LOTS'],
    ['A/ONLY.XML', 'HOME.Transformers/ONLY.XML', ''],
  ]);
  // Without an answer for this page the directory can't be made, and the failure must reach the
  // error callback.
  delete connection.answers['CreateDirectory.aspx'];
  expect(await done()).toMatch(/^Error creating the Transformers directory/);
});

test('tooltips follow those of the map’s own layer', () => {
  connect(new SampleConnection());
  const base = new ResourceReference('A/Parcels', 'MX', {
    tooltipFields: 'OWNER,AREA',
    fields: 'OWNER,SIZE',
  });
  // AREA is calculated, so it may appear in the tooltip without being added to the fields that are
  // requested.
  base.tooltipCalcFields = { AREA: { value: 'return 1' } } as any;
  const target = new ResourceReference('A/Parcels', 'MX', { fields: 'OWNER' });
  const layer: any = { id: 'Parcels', getResourceReferences: () => [base] };
  registryOfMap().getObjectByName('map')!.qelLayers.push(layer);
  const state = {};
  // Called twice with the same state to show that repetition adds no field a second time.
  for (const _ of [1, 2]) setTooltipFieldFromBase(state, target);
  expect([target.tooltipFields, target.fields]).toEqual(['OWNER,AREA', 'OWNER,SIZE']);
  // The target follows this change without another call. ZONE is not calculated, so it joins the
  // requested fields; SIZE stays.
  base.attr('tooltipFields', 'OWNER,ZONE');
  expect([target.tooltipFields, target.fields]).toEqual(['OWNER,ZONE', 'OWNER,SIZE,ZONE']);
});

test('records take the symbols of another layer’s style, as one edit of the very records', async () => {
  const world = await openWorld();
  await openSession(world);
  const name = 'Wrenford.ida/Sites';
  // Two records, so that the test can tell one edit of both from one edit each.
  const query = { datasource: name, fields: '_QEL_ID,_SESSIONID,_RECSEQ', maxRecords: 2 };
  const results = (await world.ask('GetQuery.aspx', query)).Response.Results;
  expect(results.Data.Row).toHaveLength(2);
  results.Data.Row[0]._SYMBOLOGY = FORMER;
  const style = new SldBodyStyle(
    '<StyledLayerDescriptor><NamedLayer><UserStyle><FeatureTypeStyle><DefaultSymbology><CssParameter name="Symbol">Symbols/Note.svg</CssParameter><CssParameter name="Size">20</CssParameter></DefaultSymbology></FeatureTypeStyle></UserStyle></NamedLayer></StyledLayerDescriptor>',
  );
  const base = new SFLResourceReference('Wrenford.Public.Property/Addresses', 'MX', { style });
  const layer = { resourceReference: new SFLResourceReference(name, 'MX') };
  const outcome = await new Promise((resolve) => UpdateSymbolizers(results, layer, base, resolve));
  expect(outcome).toEqual({ layer, redrawn: true });
  // A group left open would gather later, unrelated edits into the same undo step.
  expect(OperationManager.getCurrentGroup()).toBeFalsy();
  // The service may get the edit after the callback has run, so the check is repeated until
  // exactly one transaction is there.
  const state = await vi.waitFor(async () => {
    const { transactions } = await world.ask('test/state');
    expect(transactions).toHaveLength(1);
    return transactions[0];
  });
  const ids = results.Data.Row.map(({ _QEL_ID }: any) => _QEL_ID);
  expect(state.rows.map(({ action, key, status }: any) => [action, key, status])).toEqual(
    ids.map((id: string) => ['Update', id, 'success']),
  );
  // The `Symbol` parameter of the default symbology arrives as an image symbolizer with the same
  // path.
  expect(state.xml).toContain('ImageSymbolizer=IMAGE:Symbols/Note.svg');
  OperationManager.undo(true);
  // Undo reaches the service as a further transaction, so the last one is read. The former symbol
  // was set only on the local record, never stored by the service, so finding it there shows that
  // undo sent the record's own earlier value.
  const latest = async () => (await world.ask('test/state')).transactions.at(-1).xml;
  await expect.poll(latest).toContain(FORMER);
});
