/*
 * Feeds SVG texts to colourSvg and checks what comes out, mostly by the pixels that the browser
 * then paints and not by the markup. The content of a symbol is wrapped into a whole file,
 * coloured, loaded as an image and drawn on a canvas, whose colours are read at given places. One
 * group of tests compares such colours, another measures how long costly symbols take and whether
 * they are refused. The last ones call colourSvg directly, for entities and for texts that are no
 * symbols.
 */
import { expect, test } from 'vitest';
import { colourSvg } from './symbol-images.ts';

/**
 * The xlink prefix has to be declared here, or contents with "xlink:href" would fail to parse.
 */
const svgOf = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 64 64">${content}</svg>`;

/** A symbol at 64 pixels. `at` tells its colours at places: red, green, blue and alpha. */
async function paint(content: string, FILL_COLOR?: string) {
  // Being async, this turns an error that colourSvg throws into a rejection, which the tests of
  // costly symbols read as their outcome.
  const image = new Image();
  const { svgXml } = colourSvg(svgOf(content), { FILL_COLOR });
  // Unencoded, the first "#" of a reference such as url(#c) would end the data and begin a
  // fragment.
  image.src = `data:image/svg+xml,${encodeURIComponent(svgXml)}`;
  await image.decode();
  const context = new OffscreenCanvas(64, 64).getContext('2d', { willReadFrequently: true })!;
  // One unit of the viewBox becomes one pixel, so places in the tests are coordinates of the
  // drawing. What isn't painted stays at 0,0,0,0, as the canvas begins transparent.
  context.drawImage(image, 0, 0, 64, 64);
  return (...places: [x: number, y: number][]) =>
    places.map(([x, y]) => [...context.getImageData(x, y, 1, 1).data].join());
}

const [RED, BLUE, NOTHING] = ['255,0,0,255', '0,0,255,255', '0,0,0,0'];

/** A picture of one colour as a file holds it. */
function pictureOf(type: string, change = (bytes: string) => bytes): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 8, height: 8 });
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#0000ff';
  context.fillRect(0, 0, 8, 8);
  // A data address has its only comma before the base64 part. Decoded, each letter is one byte, so
  // "change" can cut by byte offsets.
  const [start, data] = canvas.toDataURL(type).split(',');
  return `<image width="64" height="64" href="${start},${btoa(change(atob(data)))}"/>`;
}

// Places and colours belong together by their order. The ring is 2π·20 ≈ 125.7 long, so dashes of
// 31.4 are quarters: clockwise from the right, the lower right is painted, the lower left is a
// gap, the upper left is painted. JPEG is lossy, hence 254. The altered PNG states its width and
// height in bytes 16 to 23 as 65,535 each, over four billion pixels where ten million are allowed.
test.each<[string, string, [x: number, y: number][], string[]]>([
  [
    'a clip that a class names',
    '<style><![CDATA[.a{clip-path:url(#c)} .b,.c{fill:red}]]></style><clipPath id="c"><use xlink:href="#d"/></clipPath><defs><circle id="d" cx="32" cy="32" r="20"/></defs><g class="a"><path class="b" d="M0 0h64v64H0z"/></g>',
    [
      [32, 32],
      [2, 2],
    ],
    [RED, NOTHING],
  ],
  [
    'a dashed ring',
    '<circle cx="32" cy="32" r="20" fill="none" stroke="red" stroke-width="8" style="stroke-dasharray:31.4 31.4"/>',
    [
      [46, 46],
      [18, 46],
      [18, 18],
    ],
    [RED, NOTHING, RED],
  ],
  [
    'a gradient that takes over from another',
    '<linearGradient id="Verlauf-ä"><stop stop-color="#f00"/></linearGradient><linearGradient id="b" xlink:href="#Verlauf-%C3%A4"/><g fill="url(#b)"><path d="M0 0h64v9H0z"/></g>',
    [[5, 5]],
    [RED],
  ],
  [
    'parts that are used',
    '<symbol id="s" viewBox="0 0 1 1"><path d="M0 0h1v1H0z"/></symbol><use href="#s" width="9" height="9" fill="red"/><use href="#s" x="20" width="9" height="9" fill="blue"/>',
    [
      [5, 5],
      [25, 5],
    ],
    [RED, BLUE],
  ],
  [
    'a hatching within a mask',
    '<pattern id="p" patternUnits="userSpaceOnUse" width="4" height="4"><path d="M0 0h4v4H0z" fill="red"/></pattern><mask id="m"><path d="M0 0h32v64H0z" fill="#fff"/></mask><path d="M0 0h64v64H0z" fill="url(#p)" mask="url(#m)"/>',
    [
      [9, 9],
      [50, 9],
    ],
    [RED, NOTHING],
  ],
  [
    'two shadows, which are left out',
    '<filter id="f"><feGaussianBlur stdDeviation="3"/></filter><g filter="url(#f)"><path style="fill:red;filter:drop-shadow(0 0 9px #000)" d="M0 0h32v64H0z"/></g>',
    [
      [30, 30],
      [34, 30],
    ],
    [RED, NOTHING],
  ],
  [
    'a mask that goes by alpha, and a part that reaches beyond its frame',
    '<mask id="m" style="mask-type:alpha"><path d="M0 0h32v64H0z"/></mask><g mask="url(#m)"><svg width="9" height="9" style="overflow:visible"><path d="M0 0h64v64H0z" fill="red"/></svg></g>',
    [
      [20, 30],
      [50, 30],
    ],
    [RED, NOTHING],
  ],
  ['a PNG', pictureOf('image/png'), [[30, 30]], [BLUE]],
  ['a JPEG', pictureOf('image/jpeg'), [[30, 30]], ['0,0,254,255']],
  [
    'a PNG that says it is as large as a town',
    pictureOf('image/png', (bytes) => bytes.slice(0, 16) + '\0\0\xff\xff'.repeat(2) + bytes.slice(24)),
    [[30, 30]],
    [NOTHING],
  ],
])('a symbol with %s is drawn', async (_what, content, places, colours) => {
  expect((await paint(content))(...places)).toEqual(colours);
});

// Six digits set no opacity, so the shape's own .5 stays and gives 128. With eight, the first two
// are the opacity: ff makes it opaque, 80 gives 128 of 255. Without a style attribute, even an
// empty one, overrides aren't taken and the shape stays blue.
test.each([
  ['style="fill-opacity:.5;fill:#000"', '#ff0000', '255,0,0,128'],
  ['style="fill-opacity:.5;fill:#000"', '#ffff0000', RED],
  ['style="" fill="#0000ff"', '#80ff0000', '255,0,0,128'],
  ['fill="#0000ff"', '#ff0000', BLUE],
])('a shape with %s takes the colour %s as %s', async (looks, colour, expected) => {
  const content = `<path overrides="Fill; fill-opacity" ${looks} d="M0 0h64v64H0z"/>`;
  expect((await paint(content, colour))([9, 9])).toEqual([expected]);
});

/** Nine groups, each of which has the one before nine times. */
const nested = (group: (own: string, before: string) => string) =>
  `<path id="g0" d="M0 0h9v9z"/>${Array.from({ length: 9 }, (_, i) => group(`g${i + 1}`, `g${i}`)).join('')}`;
/**
 * Steps of 2.4 radians, about 137.5 degrees, send each line across the disc, so that lines cross
 * each other all over. In a template the list is joined by commas, which a path accepts between
 * its points.
 */
const star = (corners: number) =>
  Array.from({ length: corners }, (_, i) => `${32 + 30 * Math.cos(i * 2.4)} ${32 + 30 * Math.sin(i * 2.4)}`);
const ring = (looks: string) => `<circle id="r" cx="32" cy="32" r="30" ${looks}/>`;

test.each<[string, string, isDrawn?: boolean]>([
  [
    'groups that use each other',
    nested((own, before) => `<g id="${own}">${`<use href="#${before}"/>`.repeat(9)}</g>`),
  ],
  [
    'names in another spelling',
    nested((own, before) => `<g id="${own}">${`<use href="#%67${before[1]}"/>`.repeat(9)}</g>`),
  ],
  ['a group that uses itself', '<g id="g1"><use href="#g1"/></g>'],
  [
    'masks that a style sheet names',
    nested(
      (own, before) =>
        `<style>.${own}{mask:url(#${before})}</style><mask id="${own}">${`<path class="${own}"/>`.repeat(9)}</mask>`,
    ),
  ],
  [
    'patterns within patterns, which groups hand on',
    nested(
      (own, before) =>
        `<pattern id="${own}" width="1" height="1"><g fill="url(#${before})">${'<path d="M0 0h9v9z"/>'.repeat(9)}</g></pattern>`,
    ),
  ],
  [
    'rings as large as the earth',
    `<g transform="scale(1e5)"><g id="a">${ring('stroke="red"').repeat(30)}</g>${'<use href="#a"/>'.repeat(60)}</g>`,
  ],
  ['an outline of 100,000 corners', `<path d="M${star(100_000)}"/>`],
  ['countless dashes', ring('stroke="red" stroke-dasharray=".0001"')],
  [
    'countless dashes of a used ring',
    `<defs>${ring('')}</defs><use href="#r" stroke="red" stroke-dasharray=".0001"/>`,
  ],
  ['countless dashes by another measure', ring('stroke="red" pathLength="1e9" stroke-dasharray="1"')],
  [
    'markers that a style sheet names',
    nested(
      (own, before) =>
        `<style>.${own}{marker:url(#${before})}</style><marker id="${own}">${`<path class="${own}" d="M0 0h1"/>`.repeat(9)}</marker>`,
    ),
    true,
  ],
  [
    'filters that take each other',
    '<filter id="a"><feImage href="#x"/></filter><filter id="b"><feImage href="#y"/></filter><g id="x" filter="url(#b)"/><g id="y" filter="url(#a)"/>',
    true,
  ],
  [
    'a drawing within',
    `<image href="data:image/svg+xml,${encodeURIComponent(svgOf(nested((own, before) => `<g id="${own}">${`<use href="#${before}"/>`.repeat(9)}</g>`)))}"/>`,
    true,
  ],
  [
    'countless dashes around letters',
    '<text y="50" font-size="40" stroke="red" stroke-dasharray=".0001">Ox</text>',
    true,
  ],
  ['many shapes of its own', '<path/>'.repeat(20_000), true],
  ['countless rules within each other', `<style>${'a{'.repeat(20_000)}</style><path/>`, true],
  ['a length of countless spaces', `<use href="#r" width="1${' '.repeat(100_000)}x"/>`, true],
  [
    'many shapes with one gradient',
    `<linearGradient id="c"><stop/></linearGradient>${'<path fill="url(#c)"/>'.repeat(9000)}`,
    true,
  ],
])('a symbol with %s holds nobody up', async (_what, content, isDrawn = false) => {
  const start = performance.now();
  // Both ways end in a text, so the time is checked for refused symbols too.
  const outcome = await paint(content).then(
    () => 'drawn',
    (failure) => failure.message,
  );
  // The exact message tells a refusal from other failures, such as an image that can't be decoded.
  expect(outcome).toBe(isDrawn ? 'drawn' : 'Symbol: it takes too long to draw');
  expect(performance.now() - start).toBeLessThan(3000);
});

test('a few letters may stand for a style; if they stand for countless classes, they hold nobody up', () => {
  // The value stands in double quotes, so it may only hold single ones.
  const withEntity = (value: string, content: string) =>
    `<!DOCTYPE svg [<!ENTITY c "${value}">]>${svgOf(content)}`;
  const styled = colourSvg(withEntity("fill:red;font-family:'Arial';", '<path style="&c;"/>'), {});
  expect(styled.svgXml).toContain('fill="red"');
  const names = Array.from({ length: 1000 }, (_, i) => `a${i}`);
  const rules = names.map((name) => `.${name}{fill:red;stroke:blue}`).join('');
  // The names are 4889 letters long, above the 200 that an entity may have, so the text is refused
  // before it is parsed. Expanded 3000 times, they would be over 14 million letters.
  const svg = withEntity(names.join(' '), `<style>${rules}</style>${'<g class="&c;"/>'.repeat(3000)}`);
  const start = performance.now();
  expect(() => colourSvg(svg, {})).toThrow('too long');
  expect(performance.now() - start).toBeLessThan(3000);
});

test('half a file, and a page in its place, are no symbols', () => {
  // The first text breaks off within a tag, which DOMParser reports by a parsererror element and
  // not by throwing. The second is well-formed, but its root isn't in the SVG namespace.
  for (const text of [
    '<svg xmlns="http://www.w3.org/2000/svg"><path d="M0 0h9v9z"/><pa',
    '<html><body/></html>',
  ])
    expect(() => colourSvg(text, {})).toThrow('no drawing');
});
