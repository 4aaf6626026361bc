/*
 * Runs a resource reference against a stub connection: allocating symbolizers by the rules of its
 * style, passing edited records on, writing and reading the style document, and giving the address
 * of a legend. A test fills `answers` by page, and the helpers turn the callbacks of the reference
 * into promises. References with the same style path share one key in the rules cache, which
 * outlives them; unless it were emptied after each test, the next could get the former rules.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import '../../drawing/symbolizers/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Point } from '../../geometry/point.ts';
import { Record } from '../../records/record.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { Legend } from '../layers/legend.ts';
import { SldBodyStyle, SldStyle } from '../style.ts';
import { forgetStyleRules } from '../style-rules.ts';
import { Symbolizer } from './symbolizer.ts';

let getJson: ReturnType<typeof vi.fn>;
/** What the connection answers to the page, given its parameters. */
let answers: { [page: string]: (params: any) => any };

beforeEach(() => {
  answers = {};
  getJson = vi.fn((page: string, params: any, success?: any, failure?: any) => {
    setTimeout(() => {
      // The answer is looked up when the timer fires, not when the request is made, so a test may
      // still change it in between. A page without an answer fails with its own name in the
      // message.
      const reply = answers[page]?.(params) ?? new Error(`no ${page}`);
      if (reply instanceof Error) failure?.(reply);
      else success?.(reply);
    });
  });
  Connections.MX = { getJson, account: 'Wrenford', login: 'Ann', getBaseUrl: () => '' } as any;
});

afterEach(() => {
  delete Connections.MX;
  forgetStyleRules();
  vi.restoreAllMocks();
});

const makeReference = (style = 'a.sld') => new ResourceReference('Base/Roads', 'MX', { style });

/** Rules that give every record the same properties. */
const rules = (Type: string, value: any, Fields: string[] = []) => ({
  Type,
  Fields,
  allocateSymbolizer: () => value,
});

/**
 * There is no way to reject: a failure arrives as an undefined symbolizer.
 */
const allocate = (reference: ResourceReference, record: any = {}, overrides?: any) =>
  new Promise<any>((resolve) => reference.allocateSymbolizer(record, overrides, resolve));

const pagesAsked = () => getJson.mock.calls.map(([page]) => page);

describe('symbolizers', () => {
  test('wait for one answer together, in their order, and come at once afterwards', async () => {
    const reference = makeReference();
    answers['GetLdr.aspx'] = () => rules('LINE', { SIZE: '2' });
    const served: any[] = [];
    for (const n of [1, 2])
      reference.allocateSymbolizer({}, null, (symbolizer) => served.push([n, symbolizer]));
    // Nothing is served yet, as the reply comes by a timer. The third request below joins the
    // waiting ones and is served last, so both entries are there once it resolves.
    expect(served).toEqual([]);
    const symbolizer = await allocate(reference);
    expect(served).toEqual([
      [1, symbolizer],
      [2, symbolizer],
    ]);
    expect(pagesAsked()).toEqual(['GetLdr.aspx']);

    let atOnce: any;
    reference.allocateSymbolizer({}, null, (given) => {
      atOnce = given;
    });
    expect(atOnce).toBe(symbolizer);
    expect(reference.getLdr()!.Type).toBe('LINE');
  });

  test('that all records share are never changed by overrides', async () => {
    const reference = makeReference();
    answers['GetLdr.aspx'] = () => rules('POINT', { IMAGE: 'a.svg' });
    const own = await allocate(reference, {}, { roof: { fill: '#112233' } });
    const changed = await allocate(reference, {}, [{ renderingProperty: { SIZE: 9 } }]);
    const shared = await allocate(reference);
    expect(own.overrides.roof.fill).toBe('#112233');
    expect(changed.renderingProperty).toMatchObject({ IMAGE: 'a.svg', SIZE: 9 });
    // Neither the SIZE of 9 nor the `roof` override has reached the shared symbolizer, which the
    // next line gets again.
    expect(shared.serialize()).toBe('ImageSymbolizer=IMAGE:a.svg');
    expect(await allocate(reference)).toBe(shared);
  });

  // An opacity of 50 and one of 0.5 both mean half: 127.5 of 255, rounded to 128, or 80 in
  // hexadecimal. It goes to the fill of the line and to the stroke of the polygon, whose
  // eight-digit fill keeps its 99; the line's stroke becomes opaque. For a point the opacity is
  // kept as a percentage, 0.4 giving 40, and the image is taken out of the `url` parameter. Of the
  // two symbolizers joined by `+`, the first is the one handed out.
  test.each<[string, any, string[], string]>([
    [
      'LINE',
      { FILL_COLOR: '#112233', STROKE_COLOR: '445566', OPACITY: 50 },
      [],
      'BasicSymbolizer=FILL_COLOR:#80112233;STROKE_COLOR:#ff445566',
    ],
    [
      'POLYGON',
      { FILL_COLOR: '#99112233', STROKE_COLOR: '#445566', OPACITY: '0.5' },
      [],
      'BasicSymbolizer=FILL_COLOR:#99112233;STROKE_COLOR:#80445566',
    ],
    [
      'POINT',
      { IMAGE: 'SVGRasterizer.aspx?width=2&url=a.svg&x=1', OPACITY: 0.4 },
      [],
      'ImageSymbolizer=IMAGE:a.svg;OPACITY:40',
    ],
    [
      'ANNOTATION',
      { LABEL_FIELD: 'NAME', FILL_COLOR: '#112233' },
      ['NAME'],
      'LabelSymbolizer=LABEL_FIELD:NAME;FILL_COLOR:#FF112233',
    ],
    ['ANNOTATION', { UNITS: 'meters' }, ['GEOMETRY'], 'MeasurementSymbolizer=units:meters'],
    [
      'CAD',
      'BasicSymbolizer=SIZE:2+BasicSymbolizer=SIZE:3',
      ['_SYMBOLOGY', 'DRAW_TYPE'],
      'BasicSymbolizer=SIZE:2',
    ],
  ])('of type %s are made of %j', async (type, value, fields, text) => {
    const reference = makeReference();
    answers['GetLdr.aspx'] = () => rules(type, value, fields);
    // The rules may give the same properties to the next record.
    for (const _ of [1, 2]) expect((await allocate(reference)).serialize()).toBe(text);
  });

  test('of heat points switch the heat map on', async () => {
    const reference = makeReference();
    answers['GetLdr.aspx'] = () => rules('HEATPOINT', { SIZE: '2' });
    await allocate(reference);
    expect(reference.heatmap).toBe(true);
  });

  test('are made of records as of plain rows', async () => {
    const reference = makeReference();
    const record = new Record('ID');
    record.val('KIND', 'BasicSymbolizer=SIZE:7');
    answers['GetLdr.aspx'] = () => ({
      ...rules('CAD', '', ['KIND']),
      // Reads the field as a plain property, although the record was given it through `val`; the
      // empty row below has no symbology and so gets no symbolizer.
      allocateSymbolizer: (row: any) => row.KIND,
    });
    expect((await allocate(reference, record)).serialize()).toBe('BasicSymbolizer=SIZE:7');
    expect(await allocate(reference, {})).toBeUndefined();
  });

  test('are asked for again after a failure, and follow a style that changes meanwhile', async () => {
    const reference = makeReference();
    // No answer is set yet, so this request fails; the failure must not be kept, or the next call
    // would get nothing either.
    expect(await allocate(reference)).toBeUndefined();
    answers['GetLdr.aspx'] = ({ sld }) => rules('LINE', { SIZE: sld });
    const early = allocate(reference);
    reference.attr('style', 'b.sld');
    // The call was made under `a.sld`, but the style changed before the reply, so it ends with the
    // rules of the new style. The stub gives back the path as SIZE to tell them apart.
    expect((await early).renderingProperty.SIZE).toBe('b.sld');
    reference.attr('style', null);
    const path = '$(FULL_PATH)Styles/Roads/Default.sld.xml';
    expect((await allocate(reference)).renderingProperty.SIZE).toBe(path);
  });
});

// Without rules the symbology is kept under `_SYMBOLOGY`. The CAD rules name the field themselves,
// here OWN; the POINT rules read no such field, so the symbolizers are dropped on the way to the
// resource.
test.each([
  [null, '_SYMBOLOGY', true],
  [rules('CAD', '', ['OWN', 'DRAW_TYPE']), 'OWN', true],
  [rules('POINT', {}), '_SYMBOLOGY', false],
])('an edited record keeps its symbology only where the style reads it (%#)', (ldr, field, isKept) => {
  const reference = makeReference();
  const addRecord = vi.fn();
  const symbolizers: any[] = [];
  reference._ldr = ldr;
  reference.getResource = () => ({ addRecord }) as any;
  reference.addRecord(new Record(), symbolizers, false);
  expect(addRecord.mock.calls[0].slice(1)).toEqual([field, isKept ? symbolizers : undefined, false]);
});

test.each([
  ['that was turned', { EDIT_ANGLE: 30 }, true],
  ['of which only a corner was moved', {}, false],
])('the looks of a shape %s are stored: %s', (_what, turn, isStored) => {
  const reference = makeReference();
  reference._ldr = rules('CAD', '', ['_SYMBOLOGY']) as any;
  const updateRecord = vi.fn();
  reference.getResource = () => ({ updateRecord }) as any;
  const record = new Record();
  record.val('_SYMBOLOGY', 'BasicSymbolizer=SIZE:2;FILL_COLOR:#80FFFF00');
  const symbolizers = Symbolizer.getSymbolizers(record.val('_SYMBOLOGY'))!;
  // The symbolizers are parsed from the record's own text, so the edit properties are the only
  // difference. An EDIT_ORIGIN alone leaves the looks as they were; with an EDIT_ANGLE they have
  // to be stored.
  Object.assign(symbolizers[0].renderingProperty, { EDIT_ORIGIN: new Point(1, 2), ...turn });
  reference.updateRecord(record, record, symbolizers);
  expect(updateRecord.mock.calls[0][3]).toBe(isStored ? symbolizers : undefined);
});

describe('style documents', () => {
  const write = (reference: ResourceReference, xml: string) =>
    new Promise((resolve, reject) => reference.setSld(xml, resolve, reject));
  const read = (reference: ResourceReference, conditions?: string[]) =>
    new Promise<XMLDocument>((resolve, reject) => reference.getSld(resolve, reject, conditions));

  test('are written to the file of the style, which is then read from the staging folder', async () => {
    const reference = makeReference('$(Wrenford.Base)Styles/x.sld.xml');
    const style: SldStyle = reference.attr('style');
    const changes = vi.fn();
    reference.addCallback('onPropertyChange', changes);
    await expect(write(reference, '<a/>')).rejects.toThrow('no PutFile.aspx');
    expect([style.useStagingFolder, changes.mock.calls]).toEqual([false, []]);

    answers['PutFile.aspx'] = () => 'done';
    const { id } = style;
    await write(reference, '<a/>');
    // The `$(` is dropped and the `)` turned into a slash for writing; the read further down sends
    // the path as it stands.
    expect(getJson.mock.lastCall![1]).toEqual({ data: '<a/>', file: 'Wrenford.Base/Styles/x.sld.xml' });
    expect([style.useStagingFolder, style.id !== id]).toEqual([true, true]);
    expect(changes.mock.calls).toEqual([
      [{ sender: reference, property: 'style', val: '<a/>', isNotClientUpdate: true }],
    ]);
    answers['GetFile.aspx'] = ({ file, FOLDER_LOCATION }) => `<${FOLDER_LOCATION} file="${file}"/>`;
    expect((await read(reference)).documentElement.outerHTML).toContain('<staging file="$(Wrenford.Base)');
  });

  test('of an inline style stay in the reference', async () => {
    const reference = makeReference('<a/>');
    // An inline document is replaced without a request and without a callback, so the callback
    // throws if it is ever reached.
    reference.setSld('<b/>', () => expect.unreachable());
    expect(reference.attr('style')).toBeInstanceOf(SldBodyStyle);
    expect((await read(reference)).documentElement.nodeName).toBe('b');
    expect(getJson.mock.calls).toEqual([]);
  });

  test('are read once for the style in use, and anew for other conditions', async () => {
    const reference = makeReference();
    reference.conditionStyles = [{ condition: 'NIGHT', style: new SldStyle('night.sld') }];
    answers['GetFile.aspx'] = ({ file }) => `<Sld file="${file}"/>`;
    const fileOf = async (conditions?: string[]) =>
      (await read(reference, conditions)).documentElement.getAttribute('file');
    expect([await fileOf(), await fileOf(['NIGHT']), await fileOf(['DAY']), await fileOf()]).toEqual([
      'a.sld',
      'night.sld',
      'a.sld',
      'a.sld',
    ]);
    // Four reads make two requests: the first document is kept for the style in use, DAY matches
    // no condition and so falls back to that style, and only NIGHT needs another file.
    expect(pagesAsked()).toHaveLength(2);
    reference.attr('style', 'broken.sld');
    answers['GetFile.aspx'] = () => 'File not found';
    await expect(read(reference)).rejects.toThrow('no XML');
  });

  test('need a connection', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const reference = makeReference();
    delete Connections.MX;
    reference.getSld();
    reference.setSld('<a/>');
    expect(log.mock.calls).toEqual([['Connection [MX] is not ready'], ['Connection [MX] is not ready']]);
  });
});

describe('a legend', () => {
  test('is drawn by the data service for the style in use', () => {
    const reference = makeReference();
    expect(reference.getLegendModel().getUrl()).toBe('Legend.aspx?layer=Base%2FRoads&sld=a.sld');
    reference.attr('style').useStagingFolder = true;
    const legend = reference.getLegendModel();
    legend.width = 200;
    expect(legend.getUrl()).toBe(
      'Legend.aspx?layer=Base%2FRoads&sld=a.sld&width=200&folder_location=Staging',
    );
  });

  test('can be a fixed image', () => {
    // An address with a scheme, here in upper case, is used as it stands, space included; a bare
    // path goes through GetFile with its slash and space encoded.
    expect(new Legend('HTTPS://host/a b.png').getUrl()).toBe('HTTPS://host/a b.png');
    expect(new Legend('Legends/a b.png').getUrl()).toBe('GetFile.aspx?file=Legends%2Fa%20b.png');
  });
});
