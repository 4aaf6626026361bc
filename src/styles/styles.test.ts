/*
 * Checks the colour and override texts, the XML of style objects and the shared cache of style
 * rules. For the rules, `connect` registers a stub connection under the source name that `ask`
 * passes to getLdr, and the documents it answers with go through the real compiler. The name in a
 * document comes back as the first of the rules' fields, which tells where they came from.
 * Connection and cache outlive a test, so both are cleared afterwards.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { Connections } from '../foundation/registries/connections.ts';
import { hexToRgba, rgbaToHex } from './colours.ts';
import { SldBodyStyle, SldStyle } from './style.ts';
import { forgetStyleRules, getLdr } from './style-rules.ts';
import {
  decodeRenderingProperty,
  encodeRenderingProperty,
  parseStyleOverrides,
  serializeStyleOverrides,
} from './symbology-texts.ts';

// An eight-digit colour has its alpha in front, with or without the `#`: 03 is 3 of 255, or
// 0.0118, which is written as 0.01.
test.each([
  ['#ff0000', 'rgba(255,0,0,1.0)'],
  ['#03FFFF00', 'rgba(255,255,0,0.01)'],
  ['03FFFF00', 'rgba(255,255,0,0.01)'],
])('the colour %s is %s', (hex, rgba) => {
  expect(hexToRgba(hex)).toBe(rgba);
});

// The alpha goes in front as two digits: 0.15 of 255 is 38.25, rounded to 38, which is 26 in
// hexadecimal. Passing false leaves it out; undefined does not.
test.each([
  ['rgba(255,0,0,1)', undefined, '#FFFF0000'],
  ['rgba(255,255,0, 0.15)', undefined, '#26FFFF00'],
  ['rgba(255,255,0, 0.15)', false, '#FFFF00'],
  ['rgb(1, 2, 3)', true, '#FF010203'],
])('the colour %s with alpha %s is %s', (rgba, includeAlpha, hex) => {
  expect(rgbaToHex(rgba, includeAlpha)).toBe(hex);
});

test('delimiters in values are escaped, and only these escapes are read', () => {
  expect(encodeRenderingProperty('a+b;c:d&e=f,%')).toBe('a%2Bb%3Bc%3Ad%26e=f,%');
  expect(decodeRenderingProperty('a%2Bb%3Bc%3Ad%26e=f,%%3a%20')).toBe('a+b;c:d&e=f,%%3a%20');
});

test('overrides are read and written the same way, and what has another form is skipped', () => {
  const text = 'roof=FILL_COLOR:#ff0000;SIZE:4;&wall=SIZE:2;IMAGE:a b;';
  expect(serializeStyleOverrides(parseStyleOverrides(text))).toBe(text);
  // `loose` has no equals sign and `a=b=c` has two, so both go, as does `__proto__`. In
  // `roof=SIZE` it is the property that lacks its value, so the name stays with nothing under it.
  expect(serializeStyleOverrides(parseStyleOverrides('loose&a=b=c&roof=SIZE&__proto__=x:1;&wall=x:1'))).toBe(
    'roof=&wall=x:1;',
  );
  expect(parseStyleOverrides('roof=SIZE:4;').constructor).toBeUndefined();
});

describe('a style element', () => {
  const read = (xml: string) => new DOMParser().parseFromString(xml, 'text/xml').documentElement;

  // The apostrophes matter because toXml puts the attribute in single quotes. The document has no
  // text of its own, hence the empty content; its declaration has to go, as inside an element it
  // would break the parse.
  test.each([
    ['a path', new SldStyle("Styles/O'Hara & Co.sld.xml", "owner='me'"), "Styles/O'Hara & Co.sld.xml"],
    ['a document', new SldBodyStyle('<?xml version="1.0"?>\n<Sld a="1"/>', "owner='me'"), ''],
  ])('holds %s and its attribute link', (_what, style, text) => {
    const element = read(style.toXml());
    expect(element.getAttribute('AttributeLink')).toBe("owner='me'");
    expect(element.textContent).toBe(text);
    expect(style.toXml()).toMatch(/^<Style /);
  });

  test('holds the name of a style that has one', () => {
    const style = new SldStyle('Styles/a.xml');
    style.setStyleValue('Styles/b.xml', 'Roads');
    // The name takes the place of the path in the element. A clone gets it in a second
    // setStyleValue call, since the constructor passes only the path and so clears the name.
    expect(style.getClone().toXml()).toBe("<Style Class='Qel.Core.Drawing.SldStyle'>Roads</Style>");
    expect(style.getClone().id).not.toBe(style.id);
  });
});

describe('style rules', () => {
  const getJson = vi.fn();
  /** The answer with a document that draws records by the symbology in one of their fields. */
  const documentReading = (field: string) => ({
    Response: { Sld: `<Sld><NamedLayer><NamedStyle><Name>${field}</Name></NamedStyle></NamedLayer></Sld>` },
  });
  const ask = (style: any) =>
    new Promise<any>((resolve, reject) => getLdr('STYLES', null, style, resolve, reject));

  afterEach(() => {
    delete Connections.STYLES;
    forgetStyleRules();
    vi.restoreAllMocks();
  });

  function connect(answer: (params: any) => any): void {
    Connections.STYLES = { getJson } as any;
    // The answer is worked out within the call but delivered by a timer, so requests made in the
    // same turn are all under way before the first reply.
    getJson.mockReset().mockImplementation((_page, params, success, failure) => {
      const reply = answer(params);
      setTimeout(() => (reply instanceof Error ? failure(reply) : success(reply)));
    });
  }

  test('are compiled once for all layers, until the style is written anew or another user logs in', async () => {
    connect(({ sld }) => documentReading(`LOOK of ${sld}`));
    const [first, second] = await Promise.all([ask('a.sld'), ask(new SldStyle('a.sld'))]);
    expect(first.Fields[0]).toBe('LOOK of a.sld');
    expect(second).toBe(first);
    expect(await ask('a.sld')).toBe(first);
    expect(getJson).toHaveBeenCalledOnce();

    forgetStyleRules('a.sld');
    const rewritten = await ask('a.sld');
    expect(rewritten).not.toBe(first);
    Connections.STYLES.userId = 'another';
    expect(await ask('a.sld')).not.toBe(rewritten);
  });

  test('come from the device where it keeps the document, and not while that is being worked on', async () => {
    connect(() => documentReading('SERVICE'));
    const standIn = async (_page: string, { file }: any) => {
      if (file !== 'kept.sld') throw new Error('not kept');
      return documentReading('DEVICE').Response.Sld;
    };
    Object.assign(Connections.STYLES, { standIn });
    const staged = new SldStyle('kept.sld');
    staged.useStagingFolder = true;
    // Only the first takes the kept text: for the second `standIn` rejects, and the third names
    // the staging folder, which rules the device out.
    const rules = await Promise.all(['kept.sld', 'other.sld', staged].map(ask));
    expect(rules.map(({ Fields }) => Fields[0])).toEqual(['DEVICE', 'SERVICE', 'SERVICE']);
  });

  test('are asked for with the document, or with the folder of a file', async () => {
    connect(() => documentReading('LOOK'));
    const [body, staged] = [new SldBodyStyle('<Sld/>'), new SldStyle('b.sld')];
    body.useStagingFolder = true;
    staged.useStagingFolder = true;
    await Promise.all([ask(body), ask(staged)]);
    expect(getJson.mock.calls.map(([page, params]) => [page, params])).toEqual([
      ['GetLdr.aspx', { format: 'json', sld_body: '<Sld/>', lineRank: 'records' }],
      ['GetLdr.aspx', { format: 'json', sld: 'b.sld', FOLDER_LOCATION: 'staging', lineRank: 'records' }],
    ]);
  });

  test('of a file that is being worked on are read afresh after each update', async () => {
    connect(() => documentReading('LOOK'));
    const style = new SldStyle('a.sld');
    style.useStagingFolder = true;
    const first = await ask(style);
    expect(await ask(style)).toBe(first);
    style.update();
    expect(await ask(style)).not.toBe(first);
  });

  test('that could not be had are asked for again', async () => {
    connect(() => new Error('offline'));
    // getLdr attaches its own catch before the caller's handler, so the failed request has left
    // the cache by the time the rejection arrives here.
    await expect(ask('c.sld')).rejects.toThrow('offline');
    connect(() => documentReading('LOOK'));
    expect((await ask('c.sld')).Fields[0]).toBe('LOOK');
  });

  test('of no style are refused at once', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const failure = vi.fn();
    getLdr('STYLES', null, '', undefined, failure);
    expect(failure).toHaveBeenCalledOnce();
    expect(log).toHaveBeenCalledWith('Error attempting to read SLD: ');
  });
});
