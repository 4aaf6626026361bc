/*
 * Makes pictures of a streamed layer for a small map, by means of a second layer that has no map
 * and loads its own records. The small map gets a function to call with a box, a size and a zoom
 * level. A call scales the second layer, starts it, waits for it to load and turns its canvas into
 * an object URL. The layer needs at least one resource; only the first is drawn.
 */
import { latLongToPix, pixToLatLong } from '../geometry/earth/quadkeys.ts';
import { SmallMapLayer } from '../map/small-map/small-map-layer.ts';
import type { MapBox, SmallMap } from '../platform/map-control/small-map.ts';
import { StreamingDataManager } from './data-manager.ts';
import { StreamingFeatureLayer } from './layer/streaming-feature-layer.ts';

/** A layer without a map that draws the records of another one as that does, and reads them for itself. */
function printOf(layer: StreamingFeatureLayer): StreamingFeatureLayer {
  const print = new StreamingFeatureLayer();
  print.setAppObj(layer.getAppObj());
  print._resourceReferences = layer._resourceReferences.slice(0, 1).map((shown) => {
    // What it notes of its own view says nothing of the large map's.
    const reference = Object.create(shown);
    // A manager of its own keeps these records apart from the large map's; just the connection is
    // taken over.
    const manager = new StreamingDataManager('');
    manager.setConnectionId(shown.connectionId);
    if (shown.connectionObj) manager.setConnectionObj(shown.connectionObj);
    return Object.assign(reference, { sDataManager: manager });
  });
  return print;
}

/** What a streamed layer of the large map shows, on a small one. */
export class StreamedPicture extends SmallMapLayer {
  private readonly print: StreamingFeatureLayer;

  constructor(private readonly layer: StreamingFeatureLayer) {
    super();
    this.print = printOf(layer);
  }

  override addTo(map: SmallMap): void {
    const { min, max } = this.print._resourceReferences[0].zoomRange;
    map.addPictures({
      minZoom: min,
      maxZoom: max,
      zIndex: this.layer.zIndex ?? 1,
      addressOf: (box, width, height, zoom) => this.draw(box, width, height, zoom),
    });
  }

  private async draw(box: MapBox, width: number, height: number, zoom: number): Promise<string> {
    const { print } = this;
    // The top left corner of the box becomes pixel 0, 0: with the corner at 1000, 500, a place at
    // 1010, 520 falls on 10, 20.
    const corner = latLongToPix(box.xMin, box.yMax, zoom);
    print.scale({
      ...box,
      width,
      height,
      density: window.devicePixelRatio,
      latLongToPixel: ({ x, y }) => {
        const pixel = latLongToPix(x, y, zoom);
        return { x: pixel.x - corner.x, y: pixel.y - corner.y };
      },
      pixelToLatLong: ({ x, y }) => {
        const { longitude, latitude } = pixToLatLong(x + corner.x, y + corner.y, zoom);
        return { x: longitude, y: latitude };
      },
    });
    print.setZoomLevel(zoom);
    await new Promise<void>((resolve) => {
      // Set before init, so that the end of loading can't be missed.
      print.onload = resolve;
      print.init(0);
    });
    if (!print.imgSuccess) throw new Error(`${this.layer.id} could not be drawn.`);
    const canvas = print.getCanvas()!;
    const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
    // This has to wait for the blob, since a new size wipes the canvas. At size 0 it holds no
    // pixels.
    canvas.width = canvas.height = 0;
    if (!picture) throw new Error(`There is no room for a picture of ${this.layer.id}.`);
    // The blob stays in memory until the address is revoked, which is left to the receiver.
    return URL.createObjectURL(picture);
  }

  /** Lets go of the records. */
  dispose(): void {
    this.print._dropOverlay();
    for (const reference of this.print._resourceReferences) {
      reference.getDataManager().closeWebWorker();
      reference.getDataManager().clearCache();
    }
  }
}
