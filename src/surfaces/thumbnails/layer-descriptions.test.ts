/*
 * Feeds describeLayers hand-made layers and compares the class name and a few options of each
 * description. One base layer comes first, followed by one entry for each visible reference of a
 * layer that is in the legend.
 */
import { expect, test } from 'vitest';
import { TileLayer } from '../../map/layers/tile-layer.ts';
import { WmsLayer } from '../../map/layers/wms-layer.ts';
import { SldBodyStyle, SldStyle } from '../../styles/style.ts';
import { describeLayers } from './layer-descriptions.ts';

function layer(Class: typeof WmsLayer | typeof TileLayer, members: object, ...references: object[]) {
  // Object.create gives the right prototype, so instanceof holds, without running the constructor.
  // The members come last and override the defaults.
  return Object.assign(Object.create(Class.prototype), {
    showInLegend: true,
    attr: () => null,
    getResourceReferences: () =>
      references.map((reference) => ({
        visibilityPreference: true,
        getResourceName: () => 'Acct/Parcels',
        ...reference,
      })),
    ...members,
  });
}

test('small maps show what is switched on in the legend', () => {
  // Four entries result: the base layer, two from the first layer, whose middle reference is
  // switched off, and one tile layer. The layer outside the legend and the plain object of neither
  // class add nothing.
  const qelLayers = [
    layer(
      WmsLayer,
      { zIndex: 4, attr: () => ({ max: 18 }) },
      { style: 'a.sld' },
      { visibilityPreference: false },
      { style: new SldBodyStyle('<x/>') },
    ),
    layer(TileLayer, { zIndex: 2 }, { style: new SldStyle('b.sld') }),
    layer(WmsLayer, { showInLegend: false }, {}),
    { showInLegend: true, attr: () => null, getResourceReferences: () => [{ visibilityPreference: true }] },
  ];
  const context: any = { applicationObjects: { getObjectByName: () => ({ qelLayers }) } };
  const shown = describeLayers(context).map(({ className, options = {} }) => {
    const { sld, minZoom, maxZoom, zIndex, resuseTiles } = options;
    return [className.replace('Qel.Layer.Verdel', ''), sld, minZoom, maxZoom, zIndex, resuseTiles];
  });
  expect(shown).toEqual([
    ['BingTileLayer', undefined, 1, 21, 0, false],
    ['WmsLayer', 'a.sld', 1, 18, 4, undefined],
    ['WmsLayer', undefined, 1, 18, 4, undefined],
    ['QelTileLayer', 'b.sld', 1, 21, 2, true],
  ]);
  // Without a map object only the base layer remains.
  expect(describeLayers({ applicationObjects: { getObjectByName: () => undefined } } as any)).toHaveLength(1);
});
