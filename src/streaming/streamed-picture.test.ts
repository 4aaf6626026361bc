/*
 * Checks that the picture StreamedPicture makes of a streamed layer agrees with what that layer
 * paints on the large map, and that making it leaves the large map's drawing alone. The layer has
 * to finish its own drawing first, since its canvas is what the picture is compared with. Both are
 * scaled to 300 by 200 pixels and sampled at the same places.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld } from '../../dev/service/test-world.ts';
import { elementOf, removeMap, sampleMap } from '../../testing/sample-map.ts';
import { openSession } from '../../testing/session.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { getBounds } from '../map/facade/view.ts';
import type { QelMap } from '../map/object/types.ts';
import type { ViewPictures } from '../platform/map-control/small-map.ts';
import '../drawing/names.ts';
import '../styles/names.ts';
import './names.ts';
import { StreamingFeatureLayer } from './layer/streaming-feature-layer.ts';
import { StreamedPicture } from './streamed-picture.ts';

let map: QelMap;

beforeEach(async () => {
  map = await sampleMap();
  await openSession(await openWorld());
});
afterEach(() => {
  // The loop runs over a copy, so that removing a layer can't make it skip the next one.
  for (const layer of [...map.qelLayers]) map.removeEntity(layer);
  removeMap(map);
  vi.unstubAllGlobals();
  delete Connections.MX;
});

/** Whether a picture of the map, with a margin around it, shows anything at each of 60 places. */
function paintedPlaces(picture: CanvasImageSource, margin = 0): boolean[] {
  const context = new OffscreenCanvas(300, 200).getContext('2d')!;
  context.drawImage(picture, -margin, -margin, 300 + 2 * margin, 200 + 2 * margin);
  const { data } = context.getImageData(0, 0, 300, 200);
  // Reads the alpha of the pixel in column i * 5 and row i * 37 % 200. For i = 59 that is column
  // 295 and row 183, so the places stay inside the 300 by 200 pixels. Alpha up to 32 of 255 counts
  // as empty.
  return Array.from({ length: 60 }, (_, i) => data[(((i * 37) % 200) * 300 + i * 5) * 4 + 3] > 32);
}

test.each([1, 3])(
  'a small map shows the records of a streamed layer where the large one has them, also with %i pixels for one, and leaves that as it is',
  async (density) => {
    vi.stubGlobal('devicePixelRatio', density);
    const layer = new StreamingFeatureLayer(
      elementOf(`<Layer Class="Qel.Layer.StreamingFeatureLayer" Source="MX"><Tag>Parcels</Tag><LayerResources>
      <Resource Name="Wrenford.Public.Property/Parcels"><Tag>ParcelsReference</Tag><ZoomOutLimit>14228</ZoomOutLimit>
      <Style Class="Qel.Core.Drawing.SldStyle">Wrenford.Public.Property/Styles/Parcels/Chosen.sld.xml</Style></Resource>
      </LayerResources></Layer>`),
      'MX',
    );
    const drawn = vi.fn();
    layer.addCallback('onDisplayComplete', drawn);
    map.addEntity(layer);
    await vi.waitFor(() => expect(drawn).toHaveBeenCalled());
    const shown = layer.getCanvas();
    const { recordsInView } = layer._resourceReferences[0];

    let pictures!: ViewPictures;
    const picture = new StreamedPicture(layer);
    picture.addTo({ addPictures: (given: ViewPictures) => (pictures = given) } as any);
    const image = new Image();
    image.src = await pictures.addressOf(getBounds(map), 300, 200, map.getZoom());
    await image.decode();
    picture.dispose();

    expect(image.width).toBe(300 * density);
    const places = paintedPlaces(image);
    // Painted and empty places must both occur, or two blank pictures would pass as equal.
    expect(new Set(places).size).toBe(2);
    expect([layer.getCanvas(), layer._resourceReferences[0].recordsInView]).toEqual([shown, recordsInView]);
    // The canvas may reach beyond the map on both sides: one that is 420 wide has a margin of 60.
    const margin = (shown!.getBoundingClientRect().width - 300) / 2;
    // At the edge of a parcel, half a pixel makes the difference.
    const others = paintedPlaces(shown!, margin);
    expect(places.filter((isPainted, i) => isPainted !== others[i]).length).toBeLessThan(4);
  },
);
