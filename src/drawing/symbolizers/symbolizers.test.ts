/*
 * Checks that symbolizers are written as text and read back, that unreadable parts are dropped,
 * and that drawings are taken off the map by their ids. The bare import of names.ts publishes the
 * classes, so that texts can name them. The override id is a static field of ImageSymbolizer and
 * so shared by the tests, which is why it is reset after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Point } from '../../geometry/point.ts';
import { Record } from '../../records/record.ts';
import { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { BasicSymbolizer } from './basic-symbolizer.ts';
import { ImageSymbolizer } from './image-symbolizer.ts';
import { LabelSymbolizer } from './label-symbolizer.ts';
import { MeasurementSymbolizer } from './measurement-symbolizer.ts';
import './names.ts';

const read = (text: string) => Symbolizer.getSymbolizers(text)!;
/**
 * Takes the own properties of the first symbolizer into a plain object for the comparison.
 */
const propertiesOf = (text: string) => ({ ...read(text)[0].renderingProperty });

afterEach(() => {
  ImageSymbolizer._overrideID = undefined;
  vi.restoreAllMocks();
});

test('three symbolizers travel as one text and come back equal', () => {
  // Names the shape that takes the image's colour. It comes back as `fill1` after the `&` in the
  // text.
  ImageSymbolizer._overrideID = 'fill1';
  const image = new ImageSymbolizer({
    IMAGE: 'PUBLIC_FOLDER/Symbols/Shapes_Solid/circle1.svg',
    HEIGHT: 32,
    FILL_COLOR: '#80FF0000',
    URL_PARAMS: { rnd: 1 },
  });
  const text = Symbolizer.serialize([
    new BasicSymbolizer({
      FILL_COLOR: 'rgba(255,255,0,0.5)',
      STROKE_COLOR: '#FF00FFFF',
      SIZE: 4,
      ORIGIN: new Point(0.5, 0.5, true),
      STROKE_DASHARRAY: ['4', '2'],
    }),
    new LabelSymbolizer({
      LABEL_FIELD: 'NOTE',
      FONT_SIZE: 14,
      FILL_COLOR: 'rgba(0,0,0,1)',
      EFFECT: 'rgba(255,255,255,1) 315 2',
    }),
    image,
  ]);
  // Colours are written with the opacity first: yellow with an alpha of 0.5 becomes #80FFFF00. The
  // image's URL_PARAMS don't appear at all.
  expect(text.split('+')).toEqual([
    'BasicSymbolizer=FILL_COLOR:#80FFFF00;STROKE_COLOR:#FF00FFFF;SIZE:4;ORIGIN:0.5,0.5;STROKE_DASHARRAY:4,2',
    'LabelSymbolizer=LABEL_FIELD:NOTE;FONT_SIZE:14;FILL_COLOR:#FF000000;EFFECT:#FFFFFFFF 315 2',
    'ImageSymbolizer=IMAGE:PUBLIC_FOLDER/Symbols/Shapes_Solid/circle1.svg;HEIGHT:32&fill1=fill:#FF0000;fill-opacity:0.50;',
  ]);
  // With false as its second argument serialize leaves out the overrides, which begin at the `&`.
  expect(image.serialize(null, false)).toBe(text.split('+')[2].split('&')[0]);

  // Equal means equal as text. Numbers come back as texts such as '4' and the label's colours in
  // the rgba form, yet writing them once more gives the same text.
  const [basic, label, icon] = read(text);
  expect(basic).toBeInstanceOf(BasicSymbolizer);
  expect({ ...basic.renderingProperty }).toEqual({
    FILL_COLOR: '#80FFFF00',
    STROKE_COLOR: '#FF00FFFF',
    SIZE: '4',
    ORIGIN: new Point(0.5, 0.5, true),
    STROKE_DASHARRAY: ['4', '2'],
  });
  expect({ ...label.renderingProperty }).toEqual({
    LABEL_FIELD: 'NOTE',
    FONT_SIZE: '14',
    FILL_COLOR: 'rgba(0,0,0,1.00)',
    EFFECT: 'rgba(255,255,255,1.00) 315 2',
  });
  expect(icon.renderingProperty).toMatchObject({ HEIGHT: '32', FILL_COLOR: '#80FF0000' });
  expect((icon as ImageSymbolizer).overrides.fill1).toMatchObject({
    fill: '#FF0000',
    'fill-opacity': '0.50',
  });
  expect(Symbolizer.serialize([basic, label, icon])).toBe(text);
});

// A pair that can't be read is dropped without its neighbours: `SIZE:1:2` and the empty CURSOR
// vanish, while `3px` still gives 3. Escapes are decoded in capitals only, so `%3A` becomes a
// colon and `%3a` stays. LINE_WIDTH is read as SIZE.
test.each([
  ['BasicSymbolizer=', {}],
  ['BasicSymbolizer=SIZE:1:2;CURSOR:;ZINDEX:3px', { ZINDEX: 3 }],
  ['BasicSymbolizer=NOTE:a%2Bb%3a%3A', { NOTE: 'a+b%3a:' }],
  ['BasicSymbolizer=ORIGIN:0.5 0.25', { ORIGIN: new Point(0.5, 0.25, true) }],
  ['BasicSymbolizer=BORDER:1 #FF000000;LINE_WIDTH:3', { BORDER: '1 rgba(0,0,0,1.00)', SIZE: '3' }],
  ['BasicSymbolizer=BORDER:2 darkgreen;ORIGIN:middle;ANCHOR_POINT:1', { BORDER: '2 darkgreen' }],
  ['LabelSymbolizer=FILL_COLOR:#00FF00', { LABEL_FIELD: 'LABEL', FILL_COLOR: '#00FF00' }],
  ['ImageSymbolizer=&fill1=fill:#FF0000;fill-opacity:1;', { FILL_COLOR: '#ffFF0000' }],
])('%s is read as its properties', (text, properties) => {
  expect(propertiesOf(text)).toEqual(properties);
});

// Null, empty texts, empty lists and objects are left out, but 0 and false are written. The two
// labels with LABEL_HEIGHT and FONT_SIZE differ because only reading the height from a text makes
// a label scalable; one made by the constructor keeps its font size.
test.each([
  [
    new BasicSymbolizer({ A: null, B: '', C: [], D: 0, E: false, F: { x: 1 } }),
    'BasicSymbolizer=D:0;E:false',
  ],
  [new BasicSymbolizer({ NOTE: 'a+b;c:d&e=%' }), 'BasicSymbolizer=NOTE:a%2Bb%3Bc%3Ad%26e=%'],
  [new BasicSymbolizer({ STROKE_COLOR: 'rgb(255,0,0)' }), 'BasicSymbolizer=STROKE_COLOR:#FFFF0000'],
  [new LabelSymbolizer(), 'LabelSymbolizer=LABEL_FIELD:LABEL'],
  [new LabelSymbolizer({ LABEL_HEIGHT: 3, FONT_SIZE: 9 }), 'LabelSymbolizer=FONT_SIZE:9;LABEL_FIELD:LABEL'],
  [read('LabelSymbolizer=LABEL_HEIGHT:3;FONT_SIZE:9')[0], 'LabelSymbolizer=LABEL_FIELD:LABEL;LABEL_HEIGHT:3'],
  [new ImageSymbolizer({ FILL_COLOR: '#00FF00' }), 'ImageSymbolizer=&null=fill:#00FF00;fill-opacity:1;'],
])('a symbolizer is written as text (%#)', (symbolizer, text) => {
  expect(symbolizer.serialize()).toBe(text);
});

test('every caller gets symbolizers of its own', () => {
  const text = 'Qel.Core.Drawing.BasicSymbolizer=SIZE:2;ORIGIN:1,1';
  const [one] = read(text);
  // Both a property and the inside of the ORIGIN point are changed, since a shallow copy would let
  // the second change through to the next reading of the same text.
  one.setProperty('SIZE', 9);
  one.renderingProperty.ORIGIN.x = 7;
  expect(read(text)[0].serialize()).toBe('BasicSymbolizer=SIZE:2;ORIGIN:1,1');
  const image = read('ImageSymbolizer=SIZE:2&roof=fill:#112233;')[0] as ImageSymbolizer;
  // The clone needs overrides of its own, or this change would show in the image it was made from.
  image.getClone().overrides.roof.fill = 'other';
  expect(image.overrides.roof.fill).toBe('#112233');
});

test('what names no symbolizer class is skipped and reported once', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const _ of [1, 2]) {
    // Three of the four parts are refused: Constants, Symbolizer, and the last one, which has no
    // `=`. Read twice, they give three warnings and not six.
    expect(read('Constants=A:1+BasicSymbolizer=SIZE:1+Symbolizer=B:1+BasicSymbolizer')).toHaveLength(1);
  }
  expect(warn).toHaveBeenCalledTimes(3);
  expect(Symbolizer.getSymbolizers('')).toBeNull();
  expect(Symbolizer.getSymbolizers(5)).toBeNull();
});

test("a record's drawing is found by its id and taken off the map", () => {
  const record = new Record('ID', 'Drawings/Markup');
  record.val('ID', 12);
  const shape = {};
  // Knows a single id, made of the class name, the record's source and its key. The
  // LabelSymbolizer asks for another id, gets null and must remove nothing. One call passes a
  // layer and the other the map itself.
  const map: any = {
    getQelShapeById: (id: string) => (id === 'BasicSymbolizerDrawings/Markup_12' ? shape : null),
    removeEntity: vi.fn(),
  };
  new BasicSymbolizer().clearDraw({ parentMap: map }, record);
  new LabelSymbolizer().clearDraw(map, record);
  expect(map.removeEntity.mock.calls).toEqual([[shape]]);
});

test('a measurement style is understood as the style compiler writes it', () => {
  const symbolizer = new MeasurementSymbolizer({
    MEASUREMENTSTYLE: 'AREA',
    TICK_COLOR: '#000000',
    FONT_SIZE: '9',
  });
  // Object.entries lists the pairs before the loop starts, so names can be deleted and added on
  // the same object meanwhile.
  for (const pair of Object.entries(symbolizer.renderingProperty)) {
    symbolizer._convertStringToRenderingProperty(pair as [string, string]);
  }
  expect(symbolizer.renderingProperty).toEqual({
    measurementStyle: 'AREA',
    'tick-color': '#000000',
    SIZE: '9',
  });
});
