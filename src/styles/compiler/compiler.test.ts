/*
 * Checks how style documents become drawing rules, from small XML texts built in place up to the
 * sample files. Most tests compile a text directly and ask the style for its type, its required
 * fields and the properties of a record. The last group goes through the connection instead:
 * `answer` puts a fake one into the shared registry, and the compiler or processor then fetches
 * its document there. That registry entry and the mocked console are shared state, so they are
 * cleared after each test.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { inTimeZone } from '../../../testing/time-zone.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { CompiledStyle } from './compiled-style.ts';
import { SLDCompiler } from './sld-compiler.ts';
import { SLDProcessor } from './sld-processor.ts';

/** A style document with default parameters such as "Color=red; Size=2 (unit=px)", and ramps. */
function sld(parameters: string, ramps = ''): string {
  // Splits at a semicolon followed by a space, so the bare semicolons inside
  // `fill:color;stroke:bordercolor` keep one parameter whole.
  const defaults = parameters.split('; ').map((parameter) => {
    // The name ends at the first equals sign and the value at an opening bracket; what the
    // brackets hold becomes further XML attributes.
    const [, name, value, attributes = ''] = /^(.*?)=([^(]*)(?:\((.*)\))?$/.exec(parameter)!;
    // The spaces around the value are deliberate: the expected results hold only if the compiler
    // trims them.
    return `<p:CssParameter name="${name}" ${attributes}> ${value} </p:CssParameter>`;
  });
  return `<?xml version="1.0"?><StyledLayerDescriptor xmlns:p="urn:p"><NamedLayer><UserStyle><FeatureTypeStyle>
    <DefaultSymbology>${defaults.join('')}</DefaultSymbology><Rule>${ramps}</Rule>
  </FeatureTypeStyle></UserStyle></NamedLayer></StyledLayerDescriptor>`;
}

/** A ramp over the field V with entries such as "0=red 10=blue"; "none=grey" serves records without a value. */
function ramp(styleItem: string, method: string, entries: string): string {
  const lines = entries.split(' ').map((entry) => {
    const [data, style] = entry.split('=');
    // "none=X" leaves the attribute out, while "=X" writes an empty one. The reader of texts keeps
    // these apart as null and "", so both forms need their own cases.
    return `<RampEntry ${data === 'none' ? '' : `dataValue="${data}"`} styleValue="${style}" label="x"/>`;
  });
  return `<Ramp dataItem="V" styleItem="${styleItem}" method="${method}">${lines.join('')}</Ramp>`;
}

const CAD = `<a><NamedLayer><NamedStyle><Name>_SYMBOLOGY</Name></NamedStyle></NamedLayer></a>`;

afterEach(() => {
  // `answer` sets this on a registry that all tests share; a connection left behind would serve
  // the next test.
  delete Connections.LOCAL;
  vi.restoreAllMocks();
});

describe('default properties', () => {
  test.each([
    ['Color=red', 'LINE', { STROKE_COLOR: 'red' }],
    ['Color=red; BorderColor=blue', 'POLYGON', { FILL_COLOR: 'red', STROKE_COLOR: 'blue' }],
    ['BorderColor=blue; Color=red', 'POLYGON', { FILL_COLOR: 'red', STROKE_COLOR: 'blue' }],
    ['Color=red; Symbol=a.svg; Size=9', 'POINT', { FILL_COLOR: 'red', IMAGE: 'a.svg', SIZE: '9' }],
    ['Size=9; Label=NAME', 'ANNOTATION', { FONT_SIZE: '9', LABEL_FIELD: 'NAME' }],
    ['Label=NAME; size=9', 'ANNOTATION', { FONT_SIZE: '9', LABEL_FIELD: 'NAME' }],
    ['Stroke-DashArray=4 2 1', 'LINE', { STROKE_DASHARRAY: '4,2,1' }],
  ])('%s make a style of type %s', (parameters, type, properties) => {
    const style = new CompiledStyle(sld(parameters));
    expect([style.Type, style.styleProps]).toEqual([type, properties]);
    // Only a label reads a field of the record here; fixed colours, sizes and images need none.
    expect(style.Fields).toEqual('LABEL_FIELD' in properties ? ['NAME'] : []);
  });

  test('an opacity above 1 is a percentage', () => {
    const opacityOf = (value: string) =>
      new CompiledStyle(sld(`Opacity=${value}`)).allocateSymbolizer({}).OPACITY;
    // "50" is divided to the number 0.5, whereas "0.5" and the limit "1" pass through as the texts
    // they were.
    expect(['50', '0.5', '1'].map(opacityOf)).toEqual([0.5, '0.5', '1']);
  });
});

describe('a ramp', () => {
  // One zone lies behind UTC and one ahead. Were the entries read as UTC, 5 May would begin at
  // 20:00 on the 4th in New York, giving B too early, and at 09:00 in Tokyo, giving A too late.
  test.each(['America/New_York', 'Asia/Tokyo'])('by dates changes with the day in %s', (zone) =>
    inTimeZone(zone, () => {
      const style = new CompiledStyle(sld('Marker=D', ramp('marker', 'steps', '2026-05-04=A 2026-05-05=B')));
      // Months count from zero in `Date`, so the last value is local midnight of 5 May, equal to
      // the second entry, which it therefore reaches.
      const values = ['2026-05-04 23:59:00.0', '2026-05-05T00:00:00', new Date(2026, 4, 5)];
      expect(values.map((V) => style.allocateSymbolizer({ V }).MARKER)).toEqual(['A', 'B', 'B']);
    }),
  );

  // D is the style's default and shows that the ramp chose nothing. In steps, 15 has reached 10
  // but not 20, so it gets B; values before the first entry still get A. Among distinct entries
  // the first of two equal ones wins, and the number 5 does not match the text "5". Blending
  // halfway to blue gives 127.5, rounded to 128, hence "#000080"; results below 1 keep two
  // decimals, so 0.125 becomes "0.13".
  test.each<[method: string, entries: string, values: unknown[], styles: unknown[]]>([
    ['steps', '0=A 10=B 20=C', [-5, 5, '10', 15, 20, 25, null], ['A', 'A', 'B', 'B', 'C', 'C', 'D']],
    ['steps', '20=A 10=B 0=C', [25, 15, 10, 5, 0, -5], ['A', 'A', 'B', 'B', 'C', 'C']],
    ['steps', '0=A 10=B =X', [5, 10, 99, null, undefined, ''], ['A', 'B', 'B', 'X', 'X', 'X']],
    ['steps', '0=A 10=B', [0, '', null], ['A', 'D', 'D']],
    ['steps', '2020-01-01=A 2021-01-01=B', ['2020-06-01', new Date(2022, 1), 'soon'], ['A', 'B', 'D']],
    ['distinct', 'a=A 5=B a=C', ['a', '5', 5, 'c', null], ['A', 'B', 'D', 'D', 'D']],
    ['distinct', 'a=NULL none=X', ['a', 'b', null, ''], [null, 'D', 'X', 'X']],
    ['distinct', '=X a=A', ['a', null, ''], ['A', 'X', 'X']],
    ['smooth_linear', '0=#000000 10=#0000ff', [5, -3, 12], ['#000080', '#000000', '#0000ff']],
    ['smooth_linear', '10=#0000ff 0=#000000', [5, 12, -3], ['#000080', '#0000ff', '#000000']],
    ['smooth_linear', '0=2 10=10', [5, null], ['6', 'D']],
    ['smooth_linear', '0=0 10=0.5 none=X', [2.5, 10, null], ['0.13', '0.5', 'X']],
  ])('of method %s with %s chooses for %j', (method, entries, values, styles) => {
    const style = new CompiledStyle(sld('Marker=D', ramp('marker', method, entries)));
    expect(style.Fields).toEqual(['V']);
    expect(values.map((V) => style.allocateSymbolizer({ V }).MARKER)).toEqual(styles);
  });

  test('on border colours or symbols makes earlier colours fill', () => {
    // This ramp stands before the one that reveals the type, so its target has to change from
    // stroke to fill after it has been read.
    const colours = ramp('Color', 'distinct', 'a=green');
    const area = new CompiledStyle(sld('Color=red', colours + ramp('BorderColor', 'distinct', 'a=blue')));
    // The border colour comes from a ramp alone, so it shapes the type but is missing from the
    // default properties.
    expect([area.Type, area.styleProps]).toEqual(['POLYGON', { FILL_COLOR: 'red' }]);
    expect(area.allocateSymbolizer({ V: 'a' })).toMatchObject({ FILL_COLOR: 'green', STROKE_COLOR: 'blue' });
    const point = new CompiledStyle(sld('Color=red', colours + ramp('Symbol', 'distinct', 'a=a.svg')));
    expect(point.Type).toBe('POINT');
    expect(point.allocateSymbolizer({ V: 'a' })).toMatchObject({ FILL_COLOR: 'green', IMAGE: 'a.svg' });
  });

  test('of a label style sets the font size', () => {
    const style = new CompiledStyle(sld('Label=NAME', ramp('Size', 'steps', '0=8 9=12')));
    // The label's field comes first, then the fields of the ramps.
    expect(style.Fields).toEqual(['NAME', 'V']);
    expect(style.allocateSymbolizer({ V: 10 }).FONT_SIZE).toBe('12');
  });
});

test('shapes of a symbol take the values of the style, under the overrides of the record', () => {
  const symbols = `<Ramp dataItem="V" styleItem="symbol" method="distinct">
    <RampEntry dataValue="b" styleValue="b.svg" Door-Frame="fill:color"/></Ramp>`;
  // Of these pairs only the roof's fill yields a value: "odd" has no colon and is skipped, and the
  // style sets neither a border colour nor a size, so the wall drops out altogether.
  const style = new CompiledStyle(
    sld('Color=red; Symbol=a.svg (roof="fill:color;stroke:bordercolor;odd" wall="fill:size")', symbols),
  );
  // The round trip through JSON leaves plain objects to compare, and throws if there are no
  // overrides at all.
  const shapesOf = (row: object, own?: object) =>
    JSON.parse(JSON.stringify(style.allocateSymbolizer(row, own).SVG_OVERRIDES));
  expect(shapesOf({})).toEqual({ roof: { fill: 'red' } });
  // A record's own overrides merge attribute by attribute: the roof keeps its red fill beside the
  // new stroke, and a shape unknown to the style is added.
  expect(shapesOf({}, { roof: { stroke: 'blue' }, sky: { fill: 'white' } })).toEqual({
    roof: { fill: 'red', stroke: 'blue' },
    sky: { fill: 'white' },
  });
  // The chosen entry's shapes replace the default ones, so the roof is gone. The id is lowercased
  // and its hyphen becomes an underscore.
  expect(shapesOf({ V: 'b' })).toEqual({ door_frame: { fill: 'red' } });
  // Asked again after the ramp has chosen, to show that one record's choice does not stay in the
  // style for the next.
  expect(shapesOf({})).toEqual({ roof: { fill: 'red' } });
});

test('a style can leave the symbology to the records', () => {
  const style = new CompiledStyle(CAD);
  expect([style.Type, style.Fields]).toEqual(['CAD', ['_SYMBOLOGY', 'DRAW_TYPE']]);
  // The record's text is returned as it is, not as an object of properties.
  expect(style.allocateSymbolizer({ _SYMBOLOGY: 'BasicSymbolizer=' })).toBe('BasicSymbolizer=');
});

test('every sample style can be compiled', () => {
  const files = import.meta.glob('/dev/sample/files/**/*.sld.xml', {
    query: '?raw',
    import: 'default',
    eager: true,
  });
  // Without this, a pattern that matches no file would let the test pass with nothing compiled.
  expect(Object.keys(files).length).toBeGreaterThan(0);
  const broken = Object.entries(files).filter(([, text]) => !new CompiledStyle(text as string).Type);
  expect(broken).toEqual([]);
});

describe('the compiler', () => {
  // An `Error` goes to the failure callback and any other reply to the success one. The timer
  // makes the reply arrive after the request has returned, which the test of early records depends
  // on.
  const answer = (reply: unknown) => {
    Connections.LOCAL = {
      getJson: vi.fn((_page, _params, success, failure) =>
        setTimeout(() => (reply instanceof Error ? failure(reply) : success(reply))),
      ),
    } as any;
  };
  const compile = () =>
    new Promise<CompiledStyle | null>((resolve) => new SLDCompiler().compile('a.sld', resolve));

  test('asks for the document', async () => {
    answer(sld('Color=red'));
    expect((await compile())?.Type).toBe('LINE');
    // The two remaining arguments are the callbacks, so only the page and its parameters are
    // compared.
    expect(vi.mocked(Connections.LOCAL.getJson).mock.calls[0].slice(0, 2)).toEqual([
      'GetFile.aspx',
      { File: 'a.sld', outputFormat: 'xml' },
    ]);
  });

  // The broken document loses its last nine characters, which cuts into the closing root tag. An
  // empty reply is turned into null without being compiled.
  test.each<[string, unknown]>([
    ['nothing', ''],
    ['no XML', 'File not found'],
    ['a broken document', sld('Color=red').slice(0, -9)],
    ['another document', '<a/>'],
    ['no parameters', '<NamedLayer><FeatureTypeStyle><DefaultSymbology/></FeatureTypeStyle></NamedLayer>'],
    ['a ramp without entries', sld('Color=red', '<Ramp method="distinct"/>')],
    ['a failure', new Error('offline')],
  ])('gives null for %s', async (_what, reply) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    answer(reply);
    expect(await compile()).toBeNull();
    if (reply instanceof Error) expect(log).toHaveBeenCalledWith('FeatureStyle - get SLD - error: offline');
  });

  // The colon in "a:b.svg" is written as "%3A" because a plain colon separates name from value.
  // Shapes follow after "&", and a field of another name is copied to `_SYMBOLOGY`.
  test.each([
    [CAD, { _SYMBOLOGY: 'x' }, { _SYMBOLOGY: 'x' }],
    [CAD.replace('_SYMBOLOGY', 'OWN'), { OWN: 'x' }, { OWN: 'x', _SYMBOLOGY: 'x' }],
    [sld('Color=red; Size=2'), {}, { DRAW_TYPE: 3, _SYMBOLOGY: 'BasicSymbolizer=STROKE_COLOR:red;SIZE:2' }],
    [
      sld('Symbol=a:b.svg (roof="fill:color"); Color=red'),
      {},
      { DRAW_TYPE: 2, _SYMBOLOGY: 'ImageSymbolizer=IMAGE:a%3Ab.svg;FILL_COLOR:red&roof=fill:red;' },
    ],
  ])('writes styles into rows (%#)', (text, row, styled) => {
    expect(new SLDCompiler().assignStyle(new CompiledStyle(text), row)).toEqual(styled);
  });

  test('serves records in their order, also those that come before the style', async () => {
    answer(sld('Color=red', ramp('Color', 'distinct', 'a=blue')));
    const processor = new SLDProcessor({ sld: 'a.sld' });
    const passed: any[] = [];
    const pass = (record: any) => passed.push(record?.FEATURE_STYLE.STROKE_COLOR);
    // The reply is still pending, so this record and the null after it have to wait.
    processor.process({ V: 'a' }, pass);
    processor.process(null, pass);
    const fields = new Promise((resolve) => processor.getRequiredFields(resolve));
    expect(passed).toEqual([]);
    // The request for fields queued up last, so once it is answered both waiting records have
    // passed.
    expect(await fields).toEqual(['V']);
    // The style is there now, so this record passes before the call returns and needs no waiting.
    processor.process({}, pass);
    expect(passed).toEqual(['blue', undefined, 'red']);
  });

  test('without a style, a row is its own and can still be written down', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const processor = new SLDProcessor({});
    expect(log).toHaveBeenCalledWith("SLDProcessor: missing required parameter 'sld'.");
    const row: any = { _QEL_ID: 1 };
    // The second pass meets a row that already holds a `FEATURE_STYLE`. The copy leaves that field
    // out; otherwise each pass would nest the previous copy one level deeper.
    for (const _ of [1, 2]) processor.process(row, () => {});
    expect(JSON.stringify(row)).toBe('{"_QEL_ID":1,"FEATURE_STYLE":{"_QEL_ID":1}}');
  });
});
