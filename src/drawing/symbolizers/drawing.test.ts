/*
 * Draws records with the four symbolizers on a real drawing layer and looks at the shapes, pixels,
 * image addresses and serialized texts that result. Each test opens its own layer, whose map is
 * registered with the connection "MX". That connection is a fake: it stores requests in `asked`
 * and leaves it to the test to answer them, so the time between a draw and its answer can be
 * tested as well.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { closeDrawingLayer, openDrawingLayer, paintAt, placeAt } from '../../../testing/drawing-layer.ts';
import { ApplicationObjects } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getName } from '../../foundation/util/map-element.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry } from '../../geometry/types.ts';
import { Record } from '../../records/record.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import type { CanvasShape } from '../shapes/canvas-shape.ts';
import { BasicSymbolizer } from './basic-symbolizer.ts';
import { ImageSymbolizer } from './image-symbolizer.ts';
import { LabelSymbolizer } from './label-symbolizer.ts';
import { MeasurementSymbolizer } from './measurement-symbolizer.ts';

let layer: DrawingLayer;
/** What the fake service was asked for, with the ways to answer. */
let asked: { address: string; succeed: (answer: unknown) => void; fail: (failure: unknown) => void }[];

beforeEach(async () => {
  layer = await openDrawingLayer();
  const name = getName(layer.parentMap);
  ApplicationObjects.addMap(name);
  // `ImageSymbolizer.draw` looks up this name for the map and then takes the connection of that
  // name from `Connections`.
  ApplicationObjects[name].addObject('connectionID', 'MX');
  asked = [];
  Connections.MX = {
    getJson: (address: string, succeed: any, fail: any) => asked.push({ address, succeed, fail }),
    getBaseUrl: () => 'https://data.test/',
    // The added "&s=1" shows in an address that it went through the connection.
    finalizeUrl: (url: string) => `${url}&s=1`,
  } as any;
});

afterEach(() => {
  closeDrawingLayer(layer);
  // `Connections` is shared by the whole module graph and would otherwise keep the fake.
  delete Connections.MX;
});

const at = (x: number, y: number) => placeAt(layer.parentMap, x, y);

/**
 * The values are set last, so an ID among them replaces 7. Shapes are found by an id taken from
 * the record, so two records with equal IDs share one shape.
 */
function recordWith(geometry: Geometry | null, values: object = {}): Record {
  const record = new Record('ID', 'Notes');
  record.val('ID', 7);
  if (geometry) record.val('GEOMETRY', geometry);
  for (const [name, value] of Object.entries(values)) record.val(name, value);
  return record;
}

const shapes = () => layer.parentMap.qelShapes as unknown as CanvasShape[];

test('a record keeps one shape, which is found by a tap and painted anew at every draw', () => {
  const record = recordWith(new LineString([at(20, 50), at(280, 50)]));
  const symbolizer = new BasicSymbolizer({ SIZE: 4, STROKE_COLOR: '#FF0000' });
  // Nothing has been drawn, so the symbolizer has no map in which to look for a shape.
  expect(symbolizer.locate(record, at(100, 50))).toBe(false);
  symbolizer.draw(layer, recordWith(null));
  symbolizer.draw(layer, record);
  // The shape is already known by its id, so this draw changes its geometry and properties and
  // renders it again; the count stays at 1 and the line at y 50 disappears.
  record.val('GEOMETRY', new LineString([at(20, 150), at(280, 150)]));
  symbolizer.setProperty('STROKE_COLOR', '#0000FF');
  symbolizer.draw(layer, record);
  expect([shapes().length, paintAt(layer, 100, 50)[3], paintAt(layer, 100, 150)]).toEqual([
    1,
    0,
    [0, 0, 255, 255],
  ]);
  expect([50, 150].map((y) => symbolizer.locate(record, at(100, y)))).toEqual([false, true]);
  // The boxes span x 0 to 50 and reach down to y 100 and 160; only the second touches the line at
  // y 150, which starts at x 20.
  const boxes = [100, 160].map((y) => new Bounds([at(0, 0), at(50, y)]));
  expect(boxes.map((box) => symbolizer.locate(record, box))).toEqual([false, true]);
  expect(symbolizer.getElement(record)).toBe(layer.getShapeLayer());
  symbolizer.clearDraw(layer, record);
  expect([shapes(), symbolizer.getElement(record)]).toEqual([[], null]);
});

const imageOf = () => (shapes()[0].getElement() as HTMLElement).querySelector('img')!.src;

test.each([
  [
    'Symbols/Pin.png',
    'https://data.test/GetImage.aspx?format=jpeg&quality=10&file=Symbols%2FPin.png&a=1&s=1',
  ],
  ['https://other.test/pin.png?x', 'https://other.test/pin.png?x&a=1'],
])('the image %s is shown from %s', (IMAGE, address) => {
  // A relative name goes through the file service, with its slash encoded, and is finished by the
  // connection. An address with a scheme of its own only gets the URL parameters.
  new ImageSymbolizer({ IMAGE, URL_PARAMS: { a: 1 } }).draw(layer, recordWith(at(150, 100)));
  expect(imageOf()).toBe(address);
});

test('an SVG symbol takes the colour in the shapes that the service names, asked for once', () => {
  const record = recordWith(at(150, 100));
  const symbolizer = new ImageSymbolizer({ IMAGE: 'Symbols/Dot.SVG', SIZE: 32, FILL_COLOR: '#80FF0000' });
  symbolizer.draw(layer, record);
  const box = new ImageSymbolizer({ IMAGE: 'Symbols/Dot.SVG' });
  // The box measures 100 by 50 pixels on the map, which become the width and height asked for; the
  // point symbol asks for its SIZE as height only.
  const other = recordWith(new Bounds([at(100, 50), at(199, 99)]), { ID: 8 });
  box.draw(layer, other);
  const removed = recordWith(at(10, 10), { ID: 9 });
  box.draw(layer, removed);
  // Clearing also drops the draw that is still waiting, so the answer below makes two shapes and
  // not three.
  box.clearDraw(layer, removed);
  expect(asked.map(({ address }) => address)).toEqual(['SVGInfo.aspx?url=symbols%2Fdot.svg']);

  // `stroke` is offered as well, but only `fill` and `fill-opacity` are ever given the colour, so
  // it appears in no address.
  const override = [{ name: 'fill', value: '#000' }, { name: 'fill-opacity' }, { name: 'stroke' }];
  asked[0].succeed({ svgOverrides: { shape: { id: 'fill1', override } } });
  // Without a fill colour the group stays empty, as "fill1=". With "#80FF0000" the alpha is 128 /
  // 255, written as 0.50, and the rest becomes the fill.
  expect(shapes().map(({ renderingProperties }) => renderingProperties.IMAGE.split('aspx?')[1])).toEqual([
    'width=100&height=50&url=symbols%2Fdot.svg&useRef=true&fill1=&s=1',
    'height=32&url=symbols%2Fdot.svg&useRef=true&fill1=fill%3A%23FF0000%3Bfill-opacity%3A0.50%3B&s=1',
  ]);
  // FILL_COLOR is not written as a property; it stands in the group of the shape coloured last.
  // The image keeps its capitals here, though it is requested in lower case.
  expect(symbolizer.serialize()).toBe(
    'ImageSymbolizer=IMAGE:Symbols/Dot.SVG;SIZE:32&fill1=fill:#FF0000;fill-opacity:0.50;',
  );
  const given = vi.fn();
  // The symbol is already known, so the callback runs at once without a further answer. A colour
  // without alpha gives the number 1, not a text.
  new ImageSymbolizer({ IMAGE: 'symbols/dot.svg', FILL_COLOR: '#00FF00' }).getOverrides('MX', given);
  expect(given.mock.calls[0][0].fill1).toEqual({ fill: '#00FF00', 'fill-opacity': 1 });
});

// The last column counts requests after two draws: a lost one is tried again, while a refusal is
// remembered.
test.each([
  ['lost on the way', new Error('offline'), 2],
  ['refused', { Response: { Error: { message: 'File not found' } } }, 1],
])('when the answer about a symbol is %s it is drawn as it is', (how, failure, requests) => {
  // What is known about symbols outlives a single test, so each case uses a file name of its own.
  const symbolizer = new ImageSymbolizer({ IMAGE: `${how}.svg`, FILL_COLOR: '#00FF00' });
  symbolizer.draw(layer, recordWith(at(150, 100)));
  asked[0].fail(failure);
  // Without an answer no shape is coloured, so no group follows "useRef=true".
  expect(imageOf()).toMatch(/useRef=true&s=1$/);
  symbolizer.draw(layer, recordWith(at(150, 100)));
  expect(asked).toHaveLength(requests);
});

test('a label tells a field, is hit on its letters, and keeps its height on the ground', () => {
  const record = recordWith(at(150, 100), { NOTE: 'Gate' });
  const fixed = new LabelSymbolizer({ LABEL_FIELD: 'NOTE', FONT_SIZE: 12, BACKGROUND: '#fff' });
  fixed.draw(layer, record);
  expect(shapes()[0].renderingProperties._LABEL_TEXT).toBe('Gate');
  expect([fixed.locate(record, at(150, 100)), fixed.locate(record, at(150, 60))]).toEqual([true, false]);
  fixed.clearDraw(layer, record);

  const scalable = new LabelSymbolizer({ LABEL_FIELD: 'NOTE', FONT_SIZE: 12, IS_SCALABLE: true });
  scalable.draw(layer, record);
  // The text holds a height in place of FONT_SIZE. Drawn again in the same view, it has to lead
  // back to about 12; a difference of 2 is allowed.
  const text = scalable.serialize(record);
  expect(text).toMatch(/^LabelSymbolizer=LABEL_FIELD:NOTE;LABEL_HEIGHT:\d+\.\d+$/);
  scalable.clearDraw(layer, record);
  const read = new LabelSymbolizer();
  read.deserialize(text.split('=')[1]);
  read.draw(layer, record);
  expect(Math.abs(read.renderingProperty.FONT_SIZE - 12)).toBeLessThanOrEqual(2);
});

const measured = () =>
  shapes()
    .filter(({ id }) => id.includes('_Label'))
    .map(({ id, renderingProperties }) => [id.split('_Label')[1], renderingProperties._LABEL_TEXT]);

test('measures stand on the sides and on the whole, and those that no longer hold go', () => {
  const symbolizer = new MeasurementSymbolizer({ SIZE: 9, boundaryLabelPixelTolerance: 20, units: 'meters' });
  const square = new Polygon([at(100, 50), at(200, 50), at(200, 150), at(100, 150)]);
  const record = recordWith(square);
  symbolizer.draw(layer, record);
  // Sides are numbered from 1, and 0 is the label for the whole.
  expect(measured().map(([id]) => id)).toEqual(['1', '2', '3', '4', '0']);
  // A pixel is about a metre here: four sides of 100 make some 400 m, and 100 by 100 is one
  // hectare.
  expect(measured()[4][1]).toMatch(/^Perimeter: 4\d\d m\nArea: 1(\.\d+)? ha$/);
  expect(shapes()).toHaveLength(9);

  record.val('GEOMETRY', new Polygon([at(100, 50), at(200, 50), at(200, 150)]));
  symbolizer.draw(layer, record);
  // The triangle has one side less, which takes away one label and one other shape: 9 becomes 7.
  expect(shapes()).toHaveLength(7);
  symbolizer.setProperty('measurementStyle', 'Boundary');
  symbolizer.draw(layer, record);
  expect(measured().map(([id]) => id)).toEqual(['1', '2', '3']);
  // The point lies in the middle of a measured side, yet measures are not hit by taps.
  expect(symbolizer.locate(record, at(150, 50))).toBe(false);
  symbolizer.clearDraw(layer, record);
  expect(shapes()).toEqual([]);

  // The centre and a point on the edge 50 pixels away: the circumference is about 314 m. The style
  // is still "Boundary", and the circle's first label carries all three measures.
  record.val('GEOMETRY', new Circle([at(150, 100), at(200, 100)]));
  symbolizer.draw(layer, record);
  expect(measured()[0][1]).toMatch(/^Circumference: 3\d\d m\nRadius: 50(\.\d)? m\nArea: \d+ sq m$/);
});
