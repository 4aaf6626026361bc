import { afterEach, expect, test, vi } from 'vitest';
import { connect, SampleConnection } from '../../testing/sample-map.ts';
import { publishGlobal } from '../foundation/names/names.ts';
import { ApplicationObjects, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { ResourceReference } from '../map/resources/resource-reference.ts';
import { CreateTransformersFromTemplates, setTooltipFieldFromBase } from './layer-scripts.ts';

/** The registry of a map without layers. */
function registryOfMap(): ObjectRegistry {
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
  connection.answers = {
    'CreateDirectory.aspx': () => ({}),
    'BrowsePath.aspx': (_page, { folder_name }) =>
      folder_name === 'A' ? files('x__Parcel_card.xml', 'only.xml') : files('X__Parcel_card.xml'),
    'ManageFiles.ashx': (_page, params) => copies.push(params),
  };
  const map: any = { getRootElement: () => ({ id: 'map' }) };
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
  expect(copies.map(({ file, destFile, a_LAYER_NAME }) => [file, destFile, a_LAYER_NAME])).toEqual([
    ['B/X__PARCEL_CARD.XML', 'HOME.Transformers/X_HOME_LOTS_CARD.XML', 'LOTS'],
    ['A/ONLY.XML', 'HOME.Transformers/ONLY.XML', ''],
  ]);
  delete connection.answers['CreateDirectory.aspx'];
  expect(await done()).toMatch(/^Error creating the Transformers directory/);
});

test('tooltips follow those of the map’s own layer', () => {
  connect(new SampleConnection());
  const base = new ResourceReference('A/Parcels', 'MX', {
    tooltipFields: 'OWNER,AREA',
    fields: 'OWNER,SIZE',
  });
  base.tooltipCalcFields = { AREA: { value: 'return 1' } } as any;
  const target = new ResourceReference('A/Parcels', 'MX', { fields: 'OWNER' });
  const layer: any = { id: 'Parcels', getResourceReferences: () => [base] };
  registryOfMap().getObjectByName('map')!.qelLayers.push(layer);
  const state = {};
  for (const _ of [1, 2]) setTooltipFieldFromBase(state, target);
  expect([target.tooltipFields, target.fields]).toEqual(['OWNER,AREA', 'OWNER,SIZE']);
  base.attr('tooltipFields', 'OWNER,ZONE');
  expect([target.tooltipFields, target.fields]).toEqual(['OWNER,ZONE', 'OWNER,SIZE,ZONE']);
});
