/*
 * Measures loading a composition of 100 layers onto a map and saving it again, each beside bare
 * XML work on the same text, which shows what the layers themselves cost. The map control, the
 * connection, the element and the map are set up once, in that order, before any bench runs. All
 * benches share this one map, so whoever loads has to clear it as well.
 */
import { bench, describe } from 'vitest';
import { ApplicationObjects } from '../src/foundation/registries/application-objects.ts';
import { Connections } from '../src/foundation/registries/connections.ts';
import { type ComposedMap, initMapComposition } from '../src/map/composition/composition.ts';
import { getMap } from '../src/map/facade/view.ts';
import '../src/map/names.ts';
import { loadMapControl } from '../src/platform/map-control/map-control.ts';
import '../src/records/names.ts';
import '../src/styles/names.ts';

const LAYERS = 100;

await loadMapControl();
// The layers name MX as their source, so the connection is registered under that key before
// anything is loaded.
Connections.MX = {
  _loadArray: [],
  account: 'Wrenford',
  login: 'ida',
  isReady: () => true,
  getTransactionClient: () => null,
} as any;

const element = document.createElement('div');
element.id = 'benchMap';
element.style.cssText = 'width: 390px; height: 700px';
document.body.append(element);
ApplicationObjects.addMap(element.id);
const map = getMap(element, { zoomLevel: 5 }) as ComposedMap;
initMapComposition(map);

/** Image and tile layers in turns. None is drawn at the map's scale, so that only the composition is measured. */
const layers = Array.from({ length: LAYERS }, (_, i) => {
  const className = i % 2 ? 'WmsLayer' : 'TileLayer';
  return `<Layer Class='Qel.Core.Layers.MapLayers.${className}' Source='MX' GroupName='Group ${i % 7}'>
    <Tag>Layer${i}</Tag><Visibility>true</Visibility><ShowInLegend>true</ShowInLegend>
    <LayerResources><Resource Name='Wrenford.Public.Land/Layer${i}'>
      <Title>Layer ${i}</Title><Abstract>What lies on the ground &amp; below it</Abstract>
      <VisibilityPreference>true</VisibilityPreference><ZoomOutLimit>14228</ZoomOutLimit><ZoomInLimit>222</ZoomInLimit>
      <IdentifiablePreference version='2.0'>true</IdentifiablePreference>
      <Style Class='Qel.Core.Drawing.SldStyle'>Wrenford.Public.Land/Styles/Layer${i}/Default.sld.xml</Style>
      <Filter>AREA &gt; ${i}</Filter><Tag>Reference${i}</Tag><Tooltip canToggle='true'>true</Tooltip>
      <TooltipFields>APN,OWNER,AREA</TooltipFields>
    </Resource></LayerResources>
  </Layer>`;
});
const composition = `<Layers>${layers.join('')}</Layers>`;

function removeLayers(): void {
  // Walks a copy from the last layer to the first, so that removing can't shift the list under the
  // loop.
  for (const layer of [...map.qelLayers].reverse()) map.removeEntity(layer);
}

/** The same texts as plain objects, without layers. */
function plainObject(node: Element): object {
  // Text is kept only where an element has no child elements: a Tooltip gives canToggle 'true' and
  // text 'true'.
  return {
    ...Object.fromEntries([...node.attributes].map(({ name, value }) => [name, value])),
    ...(node.childElementCount
      ? { children: [...node.children].map(plainObject) }
      : { text: node.textContent }),
  };
}

const parse = () => new DOMParser().parseFromString(composition, 'text/xml');

describe(`reading a composition of ${LAYERS} layers`, () => {
  bench('onto the map, and off it again', () => {
    map.load(composition);
    // Counts right after loading, without waiting, so a load that drops layers stops the bench and
    // can't pass as a fast one.
    if (map.qelLayers.length !== LAYERS) throw new Error(`${map.qelLayers.length} layers`);
    removeLayers();
  });

  bench('into plain objects', () => {
    plainObject(parse().documentElement);
  });
});

describe(`writing a composition of ${LAYERS} layers`, () => {
  const document = parse();

  bench(
    'from the map',
    () => {
      if (map.save().length < LAYERS * 500) throw new Error('The layers are missing');
    },
    {
      // Clears the map first, so that a repeated setup still leaves 100 layers and not 200.
      setup: () => {
        removeLayers();
        map.load(composition);
      },
    },
  );

  bench('from a parsed document', () => {
    new XMLSerializer().serializeToString(document);
  });
});
