/*
 * Checks how a resource reference reads its settings from an element or parameters, changes them
 * through `attr`, answers questions about names, styles and visibility, and writes itself back as
 * XML. Before each test, fake connections are registered whose requests go to mocks, so a test
 * plays the data service by calling the recorded callbacks itself. Creating a reference also
 * registers its resources in a global registry, which is emptied after each test. Many tests go in
 * a circle: `read` makes a reference from XML, `saved` gives its content back, and the two are
 * compared.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { publish } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { Resources } from '../foundation/registries/resources.ts';
import { retryAll } from '../platform/line/retry.ts';
import '../styles/names.ts';
import { conditionHolds } from '../styles/layers/style-conditions.ts';
import { SldBodyStyle } from '../styles/style.ts';
import { MXDataResourceReference } from './mxdata-resource-reference.ts';
import type { Resource } from './resource.ts';
import { ResourceReference } from './resource-reference.ts';

/**
 * Declared outside the hook so that tests can pick callbacks out of its recorded calls: argument 2
 * takes the answer, argument 3 the failure.
 */
const getJson = vi.fn();

beforeEach(() => {
  getJson.mockReset();
  Connections.MX = {
    account: 'Wrenford',
    login: 'ida',
    isReady: () => true,
    _loadArray: [],
    getBaseUrl: () => '',
    getDomainUrl: () => '',
    getJson,
    getScript: vi.fn(),
    getTransactionClient: () => null,
  } as any;
  // A shallow copy is a connection of its own but shares the mocks, so requests made through OTHER
  // are recorded in the same `getJson`.
  Connections.OTHER = { ...Connections.MX } as any;
});

afterEach(() => {
  for (const id of ['MX', 'OTHER', 'LATE']) delete Connections[id];
  // References reuse a registered resource of the same name and connection. One left behind would
  // bring its loaded metadata and key fields into the next test.
  for (const key of Object.keys(Resources)) delete Resources[key];
});

/**
 * The smallest map that the visibility check can ask. The view is given as west, south, east,
 * north.
 */
const mapAt = (zoom: number, view = [0, 0, 1, 1]) => ({
  getZoom: () => zoom,
  getBounds: () => ({
    getWest: () => view[0],
    getSouth: () => view[1],
    getEast: () => view[2],
    getNorth: () => view[3],
  }),
});

/**
 * With malformed XML, `parseFromString` doesn't throw but gives an error document, so a typing
 * mistake in a test shows up as missing settings.
 */
function elementOf(xml: string): Element {
  return new DOMParser().parseFromString(xml, 'text/xml').documentElement;
}

/**
 * Attributes that are passed replace the default ones altogether, so a caller must repeat the
 * name.
 */
const read = (content: string, attributes = "Name='A/B'") =>
  new ResourceReference(elementOf(`<Resource ${attributes}>${content}</Resource>`), 'MX');

/** What stands between the tags when the reference is saved. */
const saved = (reference: ResourceReference) =>
  reference.toXml().replace(/^<Resource[^>]*>|<\/Resource>$/g, '');

describe('a reference', () => {
  // The states are sums of bits: 8 for the zoom level, 1 for an unwanted layer, 4 for bounds
  // outside the view. Level 4 lies below the range 5 to 18, which gives 8, and an unwanted layer
  // there gives 8 + 1 = 9. Level 1 counts as visible although it is below the range too. Bounds
  // that start at 1 touch the view's eastern edge and count as inside; those that start at 1.1
  // don't.
  test.each([
    ['in its range', 10, {}, 0, true],
    ['out of its range', 4, {}, 8, false],
    ['unwanted there too', 4, { visibilityPreference: false }, 9, false],
    ['out of its range at zoom level 1', 1, {}, 0, true],
    ['touching the view', 10, { bounds: { xMin: 1, yMin: 0, xMax: 2, yMax: 1 } }, 0, true],
    ['beside the view', 10, { bounds: { xMin: 1.1, yMin: 0, xMax: 2, yMax: 1 } }, 4, false],
  ])('%s is visible or tells why not', (_where, zoom, settings, state, isVisible) => {
    const reference = new ResourceReference('A/B', 'MX', { zoomRange: { min: 5, max: 18 }, ...settings });
    expect(reference.getVisibilityState(mapAt(zoom))).toBe(state);
    expect(reference.isVisible(mapAt(zoom))).toBe(isVisible);
  });

  test('draws the data itself when something asks for it', () => {
    const reference = read(
      "<DisplayResource Name='$(ACCOUNT_NAME)/Areas'/><DisplayResource Name='A/Lines'/>" +
        "<MaxZoomInLimit renderOutsideZoom='true'>1779</MaxZoomInLimit>",
      "Name='A/B' DataResourceName='$(LOGIN_NAME)/Data'",
    );
    // The limit 1779 stands for level 18. Without a level the range isn't considered, while 19 >
    // 18 calls for the data because rendering beyond the maximum is allowed.
    expect([reference.getDisplayResourceName(), reference.getDisplayResourceName(19)]).toEqual([
      'Wrenford/Areas,A/Lines',
      'ida/Data',
    ]);
    reference.attr('filter', 'X = 1');
    expect(reference.getDisplayResourceName()).toBe('ida/Data');
    reference.attr('filter', null);
    // The condition alone changes nothing, because no style is kept for it yet. The style set next
    // is filed under the conditions in force, and only then is the data drawn.
    reference.attr('styleConditions', ['STYLE_DATA_RESOURCE']);
    expect(reference.getDisplayResourceName()).toBe('Wrenford/Areas,A/Lines');
    reference.attr('style', 'Styles/data.sld.xml');
    expect(reference.getDisplayResourceName()).toBe('ida/Data');
  });

  test('finds its resources where they are, and takes over the key fields of the data', () => {
    const reference = read('', "Name='A/B' DataResourceName='A/Data' DataConnectionId='OTHER'");
    const data: Resource = Resources['A/DATA_OTHER'];
    expect(reference.getResource()).toBe(data);
    // The name is compared without regard to case, also when deciding that the data connection
    // applies rather than the reference's own.
    expect(reference.getResource('a/data')).toBe(data);
    expect(reference.getResource('A/B')).toBe(Resources['A/B_MX']);
    expect(reference.getResource('A/None')).toBeNull();
    // The display resource answers first, with other key fields. They must be ignored, since
    // records are identified by the keys of the data resource.
    Resources['A/B_MX'].loadResourceMetadata({
      Permissions: '',
      Schema: { ElementType: { KeyFields: 'X' } },
    });
    data.loadResourceMetadata({ Permissions: '', Schema: { ElementType: { KeyFields: 'PIN,UNIT' } } });
    expect(reference.keyFields).toEqual(['PIN', 'UNIT']);
    // The resource is registered by now, so a later reference gets the same key fields without
    // opening it again.
    expect(new ResourceReference('A/Data', 'OTHER').keyFields).toEqual(['PIN', 'UNIT']);
  });
});

describe('a setting', () => {
  test('tells its observers, whose ids stay valid when others go', () => {
    const reference = new ResourceReference('A/B', 'MX');
    const calls: string[] = [];
    const ids = ['a', 'b', 'c'].map((name) =>
      reference.addCallback('onPropertyChange', () => calls.push(name)),
    );
    // Index 0 belongs to the reference's own observer, which its defaults add first.
    expect(ids).toEqual([1, 2, 3]);
    reference.removeCallback('onPropertyChange', ids[1]);
    reference.attr('filter', 'X = 1');
    reference.removeCallback('onPropertyChange', ids[2]);
    reference.attr('filter', null);
    // The first change reaches a and c, the second only a. Had removing b shifted the indexes, the
    // id of c would no longer have removed c.
    expect(calls).toEqual(['a', 'c', 'a']);
    expect([reference._isDirty, reference.filter]).toEqual([true, null]);
    reference.disposeSelfObservers();
    reference.attr('style', 'a.sld');
    // Without its own observer the reference no longer turns a new style into the default style
    // object, but the remaining callback a is still told, as the fourth call.
    expect([reference._style, calls.length]).toEqual([null, 4]);
  });

  test('can be two filters in one, which is only read', () => {
    const reference = new ResourceReference('A/B', 'MX', { filter: 'Y = 2' });
    expect(reference.attr('query')).toBe('Y = 2');
    reference.defaultFilter = 'X = 1';
    expect(reference.attr('query')).toBe('(X = 1) AND (Y = 2)');
    expect(() => reference.attr('query', 'Z')).toThrow(
      '"query" is a calculated property and cannot be set directly!',
    );
    // The refused write throws before `attr` marks the reference as changed, and assigning a field
    // directly doesn't mark it either.
    expect(reference._isDirty).toBe(false);
  });

  test('gives each display resource the new overrides under its own', () => {
    const reference = read(
      "<DisplayResource Name='A/B'/><DisplayResource Name='A/C' StyleOverrides='BasicSymbolizer=LINE_WIDTH:3;'/>",
    );
    // The leading comma is an empty entry for A/B. Entries are matched to display resources by
    // position, so it can't be dropped.
    expect(reference.styleOverrides).toBe(',BasicSymbolizer=LINE_WIDTH:3;');
    reference.attr('styleOverrides', 'BasicSymbolizer=STROKE_COLOR:#ff0000ff;');
    // A/B has no overrides and takes the given text as it is. For A/C the own LINE_WIDTH is laid
    // over the given STROKE_COLOR, so both remain; if both named the same property, the own value
    // would win.
    expect(reference.styleOverrides).toBe(
      'BasicSymbolizer=STROKE_COLOR:#ff0000ff;,BasicSymbolizer=STROKE_COLOR:#ff0000ff;LINE_WIDTH:3;',
    );
  });

  test('that needs the metadata waits for it, unless the user thinks better of it', () => {
    const reference = new ResourceReference('A/B', 'MX', { identifiablePreference: false });
    const answer = () =>
      getJson.mock.calls.at(-1)![2]({ Layers: { Layer: { Schema: {}, Permissions: '' } } });
    reference.attr('identifiablePreference', true);
    // The first wish is only remembered, because the metadata isn't there. Taking it back clears
    // the memory, so the answer that arrives later must not switch the setting on.
    reference.attr('identifiablePreference', false);
    answer();
    expect(reference.isIdentifiable()).toBe(false);

    // Another name is needed here: the metadata of A/B has arrived, so a wish for it would no
    // longer wait.
    const other = new ResourceReference('A/C', 'MX', { identifiablePreference: false });
    other.attr('identifiablePreference', true);
    expect(other.identifiablePreference).toBe(false);
    getJson.mock.calls.at(-1)![3](new Error('offline'));
    // The failed request leaves the wish standing. Retrying makes a new `getJson` call, and that
    // is the one answered next.
    retryAll();
    answer();
    expect(other.isIdentifiable()).toBe(true);
  });
});

describe('the style', () => {
  test('is a document or a path, and replaces what was kept of the former one', () => {
    const reference = new ResourceReference('A/B', 'MX');
    expect(reference.getCurrentStyle()!.getStyleValue()).toBe('Wrenford.ida/Styles/B/Default.sld.xml');
    // Stands in for cached style rules, to show that a new style drops them.
    reference._ldr = {} as any;
    reference.attr('style', '<Sld/>');
    expect([reference._ldr, reference.attr('style').getType()]).toEqual([null, 'body']);
    reference.attr('style', 'a.sld');
    expect(reference.attr('style').getType()).toBe('path');
  });

  test('belongs to the conditions in force', () => {
    const reference = new ResourceReference('A/B', 'MX', { style: 'day.sld' });
    const style = (conditions?: string[]) => reference.getCurrentStyle(conditions)!.getStyleValue();
    reference.attr('styleConditions', ['NIGHT']);
    reference.attr('style', 'night.sld');
    // The condition NIGHT has a style already, so this one replaces it instead of adding a second
    // entry.
    reference.attr('style', 'dark.sld');
    expect([style(), style(['night']), style(['RAIN'])]).toEqual(['day.sld', 'dark.sld', 'day.sld']);
    expect(reference.getCurrentStyle(['RAIN'], true)).toBeNull();
    // Under conditions, null removes just their style; the default style stays and is used again.
    reference.attr('style', null);
    expect([reference.conditionStyles, style(['NIGHT'])]).toEqual([[], 'day.sld']);
  });

  // B alone isn't enough, because C is demanded too. True conditions may be given in lower case,
  // but a condition written in lower case doesn't match, and one with a dangling operator doesn't
  // hold.
  test.each([
    ['A OR B AND C', ['B'], false],
    ['A OR B AND C', ['b', 'c'], true],
    ['a', ['a'], false],
    ['OR A', ['A'], false],
    ['A AND', ['A'], false],
  ])('for "%s" when %s is true', (condition, trueConditions, holds) => {
    expect(conditionHolds(condition, trueConditions)).toBe(holds);
  });
});

describe('a saved reference', () => {
  test('says no more than it must', () => {
    const reference = new ResourceReference('A/B', 'MX', { id: 'R1' });
    expect(reference.toXml()).toBe(
      "<Resource Name='A/B'><VisibilityPreference>true</VisibilityPreference>" +
        '<ZoomOutLimit>233116256</ZoomOutLimit><ZoomInLimit>222</ZoomInLimit>' +
        "<IdentifiablePreference version='2.0'>true</IdentifiablePreference><Tag>R1</Tag>" +
        '<Tooltip>true</Tooltip></Resource>',
    );
  });

  // Each setting must come back literally. A line feed in an attribute and a carriage return in
  // text need character references, since an XML parser would turn them into a space and a line
  // feed. The expression containing "]]>" is split over two CDATA sections, because that sequence
  // would end the first one early.
  test.each([
    "<Title prefix='My &amp; &apos;&#10;'>O'Hara &lt;3&#13;\n</Title>",
    '<Removable>false</Removable>',
    "<DisplayResource Name='A/B'/><DisplayResource Name='A/C' StyleOverrides='Basic=SIZE:3;'/>",
    "<VisibilityPreference TrueCondition='ON' FalseCondition='OFF'>false</VisibilityPreference>",
    '<ZoomInLimit>1779</ZoomInLimit>',
    '<Bounds>POLYGON((0 0,2 0,2 1,0 0))</Bounds>',
    '<MobileCapture>false</MobileCapture>',
    '<StyleConditions>NIGHT RAIN</StyleConditions>',
    "<Style Class='Qel.Core.Drawing.SldStyle' AttributeLink='A=&apos;b&apos;'>a.sld</Style>" +
      "<Style Condition='NIGHT OR RAIN' Class='Qel.Core.Drawing.SldStyle'>b.sld</Style>",
    '<Time>2024-05-01</Time>',
    "<SharePropsWith exclude='style.Color,zoomrange'>R1,R2</SharePropsWith>",
    '<UTFGrid>TRUE</UTFGrid>',
    '<DisplayPoint>false</DisplayPoint>',
    "<Tooltip canToggle='false'>false</Tooltip>",
    "<TooltipCalcFields><CalcField name='SUM' label='All' fields='A,B'><![CDATA[A < B && ']]]]><![CDATA[>']]></CalcField></TooltipCalcFields>",
    '<CacheCanvas>false</CacheCanvas>',
    "<DisplayFilters><DisplayFilter Class='Qel.Made.Up'>Scripts/up.js</DisplayFilter></DisplayFilters>",
    '<RecordProcessors type="UserScript" uniqueID="7"><params src="a.js"><params Filter="X = 1"/></params></RecordProcessors>',
    '<Links><Link><ToResource>A/C</ToResource><Pk>ID</Pk><Fk>FK</Fk></Link></Links>',
  ])('keeps %s', (content) => {
    const reference = read(`<Tag>R1</Tag>${content}`);
    // Defaults such as the zoom limits are written along with the setting, so the content is only
    // part of the result.
    expect(saved(reference)).toContain(content);
    expect(saved(new ResourceReference(elementOf(reference.toXml()), 'MX'))).toBe(saved(reference));
  });

  // These values are understood but not kept as written. A limit of 1000, between those of two
  // levels, is read as level 19. A maximum limit narrows the ordinary range unless it allows
  // rendering outside. An identifiable preference of false counts only with a version, and "no"
  // makes a layer not removable but leaves it visible.
  test.each([
    ['<ZoomInLimit>1000</ZoomInLimit>', 'zoomRange', { min: 1, max: 19 }],
    ['<MaxZoomInLimit>1779</MaxZoomInLimit>', 'zoomRange', { min: 1, max: 18 }],
    [
      "<MaxZoomInLimit renderOutsideZoom='true'>1779</MaxZoomInLimit>",
      'maxZoomRange',
      { min: 1, max: 18, renderOverMax: true },
    ],
    ['<IdentifiablePreference>false</IdentifiablePreference>', 'identifiablePreference', true],
    ["<IdentifiablePreference version='2'>false</IdentifiablePreference>", 'identifiablePreference', false],
    ['<Removable>no</Removable>', 'removable', false],
    ['<VisibilityPreference>no</VisibilityPreference>', 'visibilityPreference', true],
    ['<Bounds>none</Bounds>', 'bounds', null],
    ['<AttributeLinks>Old</AttributeLinks>', 'attribution', 'Old'],
    ["<Style Class='Array'>5</Style><Style>a.sld</Style>", '_style', null],
  ])('with %s has the %s %j', (content, field, value) => {
    expect((read(content) as any)[field]).toEqual(value);
  });

  test.each([
    '<Sld xmlns="urn:sld"><Title>Inner</Title><Filter>X = 1</Filter><Rule a="&lt;"/></Sld>',
    'no <markup',
  ])('keeps the inline style %s apart from its own settings', (body) => {
    // The style is passed as an object because text that doesn't start with "<" would be taken for
    // a path.
    const reference = new ResourceReference('A/B', 'MX', {
      style: new SldBodyStyle(`<?xml version="1.0"?>${body}`),
    });
    const again = new ResourceReference(elementOf(reference.toXml()), 'MX');
    expect(again.attr('style').getStyleValue()).toContain(body);
    // The title and filter inside the style document must not become the layer's. An unset title
    // is read as empty text, since `attr` joins it with its prefix.
    expect([again.attr('title'), again.filter]).toEqual(['', null]);
    expect(saved(again)).toBe(saved(new ResourceReference(elementOf(again.toXml()), 'MX')));
  });

  test('leaves the processors in use as they are', () => {
    const params = { Class: 'X', src: 'x.js', params: { resource: { live: true }, minScore: 3 } };
    const reference = new ResourceReference('A/B', 'MX');
    // Only processors with `params` are written, so the bare class leaves no trace in the XML.
    reference.recordProcessors = [{ type: 'DisplayFilter', params }, class Loaded {}];
    const [again] = read(saved(reference))._recordProcessors!;
    // A live object can't be saved and becomes empty text, and numbers come back as text. The
    // original must keep its object, since the processor is still using it.
    expect(again.params.params).toEqual({ resource: '', minScore: '3' });
    expect(params.params.resource).toEqual({ live: true });
  });

  test('is the element that it was made of, while its connection is missing', () => {
    const element = elementOf("<Resource Name='A/B'><Filter>X = 1</Filter></Resource>");
    // Without a connection the element is held unread and written back unchanged, so saving in the
    // meantime loses nothing.
    const waiting = new ResourceReference(element, 'LATE');
    expect(elementOf(waiting.toXml()).isEqualNode(element)).toBe(true);
    Connections.LATE = Connections.MX;
    expect(new ResourceReference(element, 'LATE').filter).toBe('X = 1');
  });

  test('names its class when the image is made of queried records', () => {
    const content = '<RecordProcessors type="SLDProcessor"><params sld="a.sld"/></RecordProcessors>';
    const reference = new MXDataResourceReference(
      elementOf(`<Resource Name='A/B' DataResourceName='A/D' DataConnectionId='OTHER'>${content}</Resource>`),
      'MX',
    );
    expect(reference.attr('recordProcessors')).toEqual([{ type: 'SLDProcessor', params: { sld: 'a.sld' } }]);
    // No space may occur between "Dat" and the end of the tag, so exactly one attribute follows
    // the name.
    expect(reference.toXml()).toMatch(
      /^<Resource Class='Qel.Layer.MXDataResourceReference' Name='A\/B' Dat[^ ]*>/,
    );
    expect(reference.toXml().split('<RecordProcessors')).toHaveLength(2);
    expect([reference.getCurrentStyle(), reference.getSld]).toEqual([null, undefined]);
  });
});

test('a script whose class is missing is loaded once, and its class put to use by every layer that names it', () => {
  const content =
    "<SFLRecordProcessors><RecordProcessor Class='Qel.Loaded.Late'>late.js</RecordProcessor>" +
    "<RecordProcessor Class='Qel.Drawing.SldStyle'>own.js</RecordProcessor></SFLRecordProcessors>";
  const reference = read(content);
  const getScript: any = Connections.MX.getScript;
  // The second script isn't requested, because its class is already known.
  expect(getScript.mock.calls.map(([path]: [string]) => path)).toEqual(['late.js']);
  class Late {}
  // The class must be published before the script's callback runs, because the callback looks it
  // up by name.
  publish('Qel.Loaded.Late', Late);
  getScript.mock.calls[0][1]();
  expect([reference.recordProcessors, reference.recordProcessor]).toEqual([[Late], 'own.js']);
  expect(read(content).recordProcessors).toEqual([Late]);
  expect(getScript).toHaveBeenCalledOnce();
});
