/*
 * Times the drawing of streamed parcels and the search for a tapped one, each against a simpler
 * rival. The same generated parcels are packed into buckets for the streamed layer and made into
 * OpenLayers features, and both are painted at the same size, zoom and centre. Before the clock
 * runs, both canvases are checked for paint and the taps for hits, so that an empty layer can't
 * win. The second part lays out more parcels, hands them to the reference's data manager tile by
 * tile, and compares its search with a Flatbush index.
 */
import Flatbush from 'flatbush';
import Feature from 'ol/Feature.js';
import OlPolygon from 'ol/geom/Polygon.js';
import VectorLayer from 'ol/layer/Vector.js';
import OlMap from 'ol/Map.js';
import VectorSource from 'ol/source/Vector.js';
import Fill from 'ol/style/Fill.js';
import Stroke from 'ol/style/Stroke.js';
import Style from 'ol/style/Style.js';
import View from 'ol/View.js';
import { bench, describe } from 'vitest';
import { BasicSymbolizer } from '../src/drawing/symbolizers/basic-symbolizer.ts';
import { Connections } from '../src/foundation/registries/connections.ts';
import { latLongToPix, quadkeyOf } from '../src/geometry/earth/quadkeys.ts';
import { type Bucket, type BucketRow, putShape } from '../src/streaming/bucket-row.ts';
import { ShapeBuilder, ShapeKind } from '../src/streaming/flat-shapes.ts';
import { SFLResourceReference } from '../src/streaming/reference/sfl-resource-reference.ts';
import { CanvasRenderer, type RecordCanvas } from '../src/streaming/renderer/canvas-renderer.ts';

const [WIDTH, HEIGHT] = [1024, 768];
const ZOOM = 15;
const CENTRE = { x: -98.12, y: 38.42 };
const BUCKET = 500;

/**
 * A fixed seed gives the same parcels and taps in every run, as long as the calls of random keep
 * their order. The state never becomes 0, and the product stays far below 2^53, so no digits are
 * lost.
 */
let seed = 7;
const random = () => {
  seed = (seed * 16807) % 2147483647;
  return seed / 2147483647;
};

type Ring = [number, number][];

/** So many parcels with five to nine corners, side by side over what the map shows. Every tenth has a courtyard. */
function layOut(count: number): Ring[][] {
  // Chooses the columns so that the cells fill the map's shape: 20000 parcels give √26667 ≈ 163.3,
  // so 164 columns. The side is the map's width in degrees, about 0.0439, divided by them. Rows
  // lie 0.78 of a side apart, which at this latitude looks about square on the map.
  const columns = Math.ceil(Math.sqrt((count * WIDTH) / HEIGHT));
  const side = (360 * WIDTH) / (256 * 2 ** ZOOM) / columns;
  const west = CENTRE.x - (columns * side) / 2;
  const north = CENTRE.y + ((count / columns) * side * 0.78) / 2;
  const ringAround = (x: number, y: number, radius: number, corners: number): Ring => {
    const ring = Array.from({ length: corners }, (_, i): [number, number] => {
      const angle = (i / corners) * 2 * Math.PI;
      const reach = radius * (0.8 + 0.2 * random());
      return [x + reach * Math.cos(angle), y + 0.78 * reach * Math.sin(angle)];
    });
    // Closes the ring by repeating its first point: five corners make six points. The bare loop
    // relies on this, as it never closes a path itself.
    return [...ring, ring[0]];
  };
  return Array.from({ length: count }, (_, i) => {
    const x = west + ((i % columns) + 0.5) * side;
    const y = north - (Math.floor(i / columns) + 0.5) * side * 0.78;
    const shell = ringAround(x, y, side * 0.5, 5 + Math.floor(random() * 5));
    // The courtyard reaches at most 0.15 of a side from the middle, while even a shell of five
    // corners stays more than 0.3 away, so the hole lies wholly inside. It is reversed to run
    // against its shell.
    return i % 10 ? [shell] : [shell, ringAround(x, y, side * 0.15, 4).reverse()];
  });
}

function bucketOf(parcels: Ring[][]): Bucket {
  const builder = new ShapeBuilder();
  for (const rings of parcels) {
    builder.beginShape(ShapeKind.area);
    rings.forEach((ring, i) => {
      builder.beginPath(i === 0);
      for (const [x, y] of ring) builder.addPoint(x, y);
    });
  }
  const shapes = builder.finish();
  const rows = parcels.map((_rings, i): BucketRow => {
    // The boxes lie in one flat array, four numbers to a shape: parcel 3 has those from 12 to 15.
    const [_XMIN, _YMIN, _XMAX, _YMAX] = shapes.boxes.subarray(i * 4, i * 4 + 4);
    const row: BucketRow = { _QEL_ID: `${i}`, _GEO_TYPE: 3, _XMIN, _YMIN, _XMAX, _YMAX };
    putShape(row, shapes, i);
    return row;
  });
  const Results = { Data: { Row: rows }, datasource: 'P', totalRecords: rows.length };
  return { Response: { Results } };
}

Connections.MX = {
  getBaseUrl: () => '',
  getDomainUrl: () => '',
  getJson: () => {},
  isReady: () => false,
  _loadArray: [],
} as any;
const reference = new SFLResourceReference('P', 'MX');
/**
 * Opacity comes first in these colours: 80 is about a half, and f2c14e is 242, 193, 78, the fill
 * that the other two drawings use.
 */
const properties = { FILL_COLOR: '#80f2c14e', STROKE_COLOR: '#ffffffff', SIZE: 1 };
const symbolizer = new BasicSymbolizer(properties);
reference._ldr = { Type: 'POLYGON', Fields: [], allocateSymbolizer: () => properties, symbolizer } as any;

const parcels = layOut(20_000);
/**
 * 20000 / 500 = 40 buckets. The count has to be a multiple of the bucket's size, or the last
 * parcels would be left out here and the bare loop would run past its end.
 */
const buckets = Array.from({ length: parcels.length / BUCKET }, (_, i) =>
  bucketOf(parcels.slice(i * BUCKET, (i + 1) * BUCKET)),
);
const canvas = document.createElement('canvas') as RecordCanvas;
[canvas.width, canvas.height] = [WIDTH, HEIGHT];
canvas.context = canvas.getContext('2d')!;
const middle = latLongToPix(CENTRE.x, CENTRE.y, ZOOM);
/**
 * The world pixel at the canvas's upper left; taking it from a parcel's pixel gives its place on
 * the canvas.
 */
const corner = { x: middle.x - WIDTH / 2, y: middle.y - HEIGHT / 2 };
const renderer = new CanvasRenderer();

/** Paints what is still to be painted. */
const settle = (context: CanvasRenderingContext2D) => context.getImageData(0, 0, 1, 1);

const element = document.createElement('div');
element.style.cssText = `width: ${WIDTH}px; height: ${HEIGHT}px`;
document.body.append(element);
const style = new Style({
  fill: new Fill({ color: 'rgba(242,193,78,0.5)' }),
  stroke: new Stroke({ color: '#ffffff', width: 1 }),
});
const features = parcels.map((rings) => {
  const area = new OlPolygon(rings);
  area.transform('EPSG:4326', 'EPSG:3857');
  return new Feature(area);
});
const source = new VectorSource({ features });
const layer = new VectorLayer({ source, style });
/**
 * A pixel ratio of 1 gives this map as many pixels as the streamed canvas, whatever the screen is.
 */
const olMap = new OlMap({
  target: element,
  pixelRatio: 1,
  controls: [],
  layers: [layer],
  view: new View({ center: [0, 0], zoom: ZOOM }),
});
/**
 * A polygon of a single point, made only to turn the centre into the map's projection.
 */
const [x, y] = new OlPolygon([[[CENTRE.x, CENTRE.y]]])
  .transform('EPSG:4326', 'EPSG:3857')
  .getFlatCoordinates();
olMap.getView().setCenter([x, y]);

const drawStreamed = () => {
  canvas.context.clearRect(0, 0, WIDTH, HEIGHT);
  for (const bucket of buckets) {
    renderer.renderCanvas(bucket, reference, null, null, canvas, ZOOM, corner, null, undefined, true);
  }
  settle(canvas.context);
};
const drawVectors = () => {
  // Without this, OpenLayers would take the layer as unchanged and reuse what it prepared for the
  // last frame. renderSync then draws within the call, not in a later animation frame.
  layer.changed();
  olMap.renderSync();
  settle(element.querySelector('canvas')!.getContext('2d')!);
};
// A canvas that is read often is moved to the processor; both are there before the clock runs.
for (let i = 0; i < 10; i++) {
  drawStreamed();
  drawVectors();
}
/**
 * Looks at 40 × 40 pixels in the middle, 6400 values of colour and opacity; on an empty canvas all
 * of them are 0.
 */
const isPainted = (context: CanvasRenderingContext2D) =>
  context.getImageData(WIDTH / 2, HEIGHT / 2, 40, 40).data.filter((value) => value > 0).length > 3000;
if (!isPainted(canvas.context)) throw new Error('The streamed layer is empty');
if (!isPainted(element.querySelector('canvas')!.getContext('2d')!))
  throw new Error('The vector layer is empty');

/** At most 0.7 of the vector layer's time; the bare loop is the limit. */
describe(`${parcels.length} parcels with fill and outline`, () => {
  bench('the streamed layer', drawStreamed);

  bench('a canvas vector layer', drawVectors);

  // Worked out before the clock runs, so the bare loop pays for drawing only and not for the
  // projection.
  const drawn = parcels.map((rings) =>
    rings.map((ring) =>
      ring.map(([longitude, latitude]) => {
        const pixel = latLongToPix(longitude, latitude, ZOOM);
        return [Math.round(pixel.x - corner.x), Math.round(pixel.y - corner.y)];
      }),
    ),
  );
  bench('a bare loop over pixels that are known', () => {
    const { context } = canvas;
    context.clearRect(0, 0, WIDTH, HEIGHT);
    context.fillStyle = 'rgba(242,193,78,0.5)';
    context.strokeStyle = '#ffffff';
    context.lineWidth = 1;
    for (let start = 0; start < drawn.length; start += BUCKET) {
      context.beginPath();
      for (let i = start; i < start + BUCKET; i++) {
        for (const ring of drawn[i]) {
          context.moveTo(ring[0][0], ring[0][1]);
          for (let k = 1; k < ring.length; k++) context.lineTo(ring[k][0], ring[k][1]);
        }
      }
      // One fill for the whole bucket. The default rule counts directions, so the courtyards stay
      // open only because their rings run against the shells.
      context.fill();
      context.stroke();
    }
    settle(context);
  });
});

const many = layOut(50_000);
/**
 * Flatbush needs the exact number of boxes in advance, and finish fails if another number was
 * added.
 */
const index = new Flatbush(many.length);
const manager = reference.getDataManager();
const LEVEL = 17;
const byTile = new Map<string, Ring[][]>();
for (const rings of many) {
  // The first corner alone decides the tile, so a parcel across a tile's edge is in one bucket
  // only and its shape may reach beyond that tile.
  const [longitude, latitude] = rings[0][0];
  const pixel = latLongToPix(longitude, latitude, LEVEL);
  const key = quadkeyOf(Math.trunc(pixel.x / 256), Math.trunc(pixel.y / 256), LEVEL);
  byTile.set(key, [...(byTile.get(key) ?? []), rings]);
  const xs = rings[0].map(([x]) => x);
  const ys = rings[0].map(([, y]) => y);
  index.add(Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys));
}
index.finish();
manager.layersToRender.bench = () => {};
const view = { xMin: -180, yMin: -85, xMax: 180, yMax: 85 };
for (const [key, part] of byTile) {
  const bucket = bucketOf(part);
  // The key has to be in the tree before its state is set, and the bucket is in the table before
  // the callback is told of it.
  manager.getQuadTree().add(key, null);
  manager.getQuadTree().updateTree(key, 'LD');
  manager.getHashTable()[key] = bucket;
  manager.dataCallback(bucket, key, view, false, CENTRE, ZOOM);
}
const map: any = { getZoom: () => ZOOM };
/**
 * Taps fall up to 0.01 degrees of latitude and 0.015 of longitude from the centre, which is inside
 * the laid out parcels.
 */
const taps = Array.from({ length: 1000 }, () => ({
  latitude: CENTRE.y + (random() - 0.5) * 0.02,
  longitude: CENTRE.x + (random() - 0.5) * 0.03,
}));
let hits = 0;
const question: any = { map, e: { mapEvent: {} }, reach: 10 };
const tap = () => {
  hits = 0;
  for (const location of taps) {
    question.e.mapEvent.location = location;
    // Only finds reported before search returns are sure to be in the count that is checked after
    // the first round.
    reference.search(question, (_question, found) => {
      hits += found.length;
    });
  }
};
tap();
if (hits < 300) throw new Error(`Only ${hits} of the taps hit a parcel`);

/** At most twice the time of the index, which knows boxes only. */
describe(`${taps.length} taps among ${many.length} parcels in ${byTile.size} buckets`, () => {
  bench('the streamed layer: exact shapes, with their holes', tap);

  bench('an index of boxes', () => {
    for (const { longitude, latitude } of taps) index.search(longitude, latitude, longitude, latitude);
  });
});
