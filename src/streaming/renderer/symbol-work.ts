/** A symbol that nobody could wait for. It is the same the next time, so there's no use in asking for it again. */
export class EndlessSymbol extends Error {
  constructor() {
    super('Symbol: it takes too long to draw');
  }
}

/** What a browser may draw for a symbol, in corners. Nothing can stop it once it has begun. */
export const MOST_WORK = 30_000;
/** Corners of an outline from which on it counts for more: where its lines cross, the time grows with their square. */
const LONG_OUTLINE = 1000;
/** What else takes time, in corners: letters, pictures, and what is painted apart and then laid over the rest. */
const LETTER = 20;
const PICTURE = 50;
const APART = new Map(Object.entries({ mask: 100, pattern: 500, clipPath: 10 }));
/** Circles and their like are made of so many curves. */
const ROUND = 4;
/** Signs of an outline that take as long to read as a corner takes to draw. None is written with as many. */
const SIGNS = 50;
/** An outline that is longer than so many symbols takes as many times as long for each of its curves. */
const FAR = 1000;
const FAR_CURVE = 100;
const TRANSLUCENT = 30;
/** Tiles of a pattern that take no longer than one painted anew. A browser copies them. */
const COPIED_TILES = 1000;
const DEEPEST = 200;

const isShape = ({ localName }: Element) => /^(path|line|poly.+|rect|circle|ellipse)$/.test(localName);
const isText = ({ localName }: Element) => /^(text|tspan|textPath)$/.test(localName);

const numbersIn = (text: string | null): number[] =>
  (text?.match(/[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi) ?? []).map(Number);

/** What elements hand on to those within them, and what takes time there. */
interface Looks {
  fill: string | null;
  stroke: string | null;
  dashes: string | null;
}

const looksOf = (element: Element, around?: Looks): Looks => ({
  fill: element.getAttribute('fill') ?? around?.fill ?? null,
  stroke: element.getAttribute('stroke') ?? around?.stroke ?? null,
  dashes: element.getAttribute('stroke-dasharray') ?? around?.dashes ?? null,
});

/** The shorter side of a symbol, and the longest of all that "100%" may be in it. */
interface Sizes {
  ground: number;
  whole: number;
}

const UNITS = new Map(Object.entries({ '': 1, px: 1, mm: 3.78, cm: 37.8, in: 96, pt: 1.34, pc: 16 }));

/** Pixels of a length, at the most; infinite where nobody can tell, as by the size of letters. */
function pixelsOf(length: string | null, whole: number): number {
  const [, number, unit] = /^([-+.\de]*)(.*)$/is.exec(length?.trim() ?? '') ?? [];
  const size = Math.abs(Number(number));
  if (unit === '%' && size <= 100) return (size / 100) * whole;
  return UNITS.has(unit) ? size * UNITS.get(unit)! : Number.POSITIVE_INFINITY;
}

const pixelsIn = (element: Element, names: string[], whole: number): number[] =>
  names.map((name) => pixelsOf(element.getAttribute(name), whole));

/** How long the outline of a shape is, at the most. */
function lengthOf(shape: Element, whole: number): number {
  const points = shape.getAttribute('points');
  const outline = shape.getAttribute('d') ?? (points && `M${points}`);
  if (outline === null) {
    const sides = pixelsIn(shape, ['x1', 'y1', 'x2', 'y2', 'width', 'height', 'r', 'rx', 'ry'], whole);
    return 2 * Math.PI * sides.reduce((sum, side) => sum + side);
  }
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  path.setAttribute('d', outline);
  return path.getTotalLength();
}

/** The dashes of a shape and the gaps between them. It gets none where nobody can tell how many there would be. */
function dashesOf(shape: Element, dashes: string | null, length: number): number {
  if (!dashes || dashes === 'none') return 0;
  const lengths = dashes.split(',').map((dash) => pixelsOf(dash, Number.POSITIVE_INFINITY));
  const sum = lengths.reduce((one, other) => one + other);
  const told = Number(shape.getAttribute('pathLength'));
  const count = sum === 0 ? 0 : ((told > 0 ? told : length) / sum) * lengths.length;
  if (Number.isFinite(count) && Number.isFinite(sum)) return count;
  shape.setAttribute('stroke-dasharray', 'none');
  return 0;
}

/** The sides of what an element shows, in the units of what is in it. */
function viewportOf(element: Element): number[] {
  const [, , ...sides] = numbersIn(element.getAttribute('viewBox'));
  return (sides.length ? sides : pixelsIn(element, ['width', 'height'], 0)).filter((side) => side > 0);
}

/** How many times as large an element draws what is in it, at the most. */
function stretchOf(element: Element, whole: number): number {
  // In parts of what they are laid on, which may be of any size.
  const units = element.getAttribute('maskContentUnits') ?? element.getAttribute('patternContentUnits');
  if (units === 'objectBoundingBox') return Number.POSITIVE_INFINITY;
  let stretch = 1;
  const { transform, patternTransform } = element as SVGGraphicsElement & Partial<SVGPatternElement>;
  for (const { matrix } of (transform ?? patternTransform)?.baseVal ?? [])
    stretch *= Math.max(Math.hypot(matrix.a, matrix.b), Math.hypot(matrix.c, matrix.d));
  if (!/^(svg|symbol|use)$/.test(element.localName)) return stretch;
  const [, , width = whole, height = whole] = numbersIn(element.getAttribute('viewBox'));
  const longest = Math.max(whole, ...pixelsIn(element, ['width', 'height'], whole));
  return (stretch * longest) / Math.min(width, height);
}

/** What an element takes by itself each time that it is drawn, so many times as large. */
function workOf(element: Element, { stroke, dashes }: Looks, stretch: number, sizes: Sizes): number {
  const { localName } = element;
  let work = 1 + (localName === 'image' ? PICTURE : 0) + (element.hasAttribute('opacity') ? TRANSLUCENT : 0);
  if (localName === 'text') work += element.textContent.length * LETTER;
  // Nobody can tell how many a letter would have.
  if (isText(element) && dashes) element.setAttribute('stroke-dasharray', 'none');
  if (!isShape(element)) return work;
  const isRound = /^(rect|circle|ellipse)$/.test(localName);
  const outline = element.getAttribute('d') ?? element.getAttribute('points');
  let pieces = isRound ? ROUND : Math.max(numbersIn(outline).length / 2, (outline ?? '').length / SIGNS);
  if (pieces > MOST_WORK) throw new EndlessSymbol();
  if (stroke && stroke !== 'none') {
    const length = lengthOf(element, sizes.whole);
    // Also when it isn't a number.
    if (!(length * stretch < FAR * sizes.ground)) pieces *= FAR_CURVE;
    pieces += dashesOf(element, dashes, length);
  }
  return work + pieces * Math.max(1, pieces / LONG_OUTLINE);
}

/** How often an element is painted where it is used once: a pattern in many tiles. @param ground the size of the symbol */
function timesOf(element: Element, ground: number): number {
  const [width, height] = ['width', 'height'].map((name) => {
    const side = element.getAttribute(name) ?? '';
    return Number.parseFloat(side) / (side.endsWith('%') ? 100 : 1);
  });
  const shown = element.getAttribute('patternUnits') === 'userSpaceOnUse' ? ground : 1;
  const tiles = element.localName === 'pattern' && width * height > 0 ? shown / (width * height) : 1;
  return Math.max(1, tiles / COPIED_TILES);
}

/**
 * Adds up all that a browser would draw for a symbol, and fails where that would hold up the page. A few groups that use each
 * other can be billions of shapes, and one that uses itself has no end.
 *
 * @param symbol has no other elements and attributes than those of a plain copy
 * @returns what it takes, in corners
 */
export function workOfSymbol(symbol: Document): number {
  const root = symbol.documentElement;
  const ground = Math.min(...viewportOf(root));
  const viewports = Array.from(symbol.querySelectorAll('svg, symbol, use'), viewportOf).flat();
  const sizes: Sizes = { ground: Number.isFinite(ground) ? ground : 1, whole: Math.max(1, ...viewports) };
  const looks = new Map<Element | null, Looks>();
  for (const element of symbol.querySelectorAll('*'))
    looks.set(element, looksOf(element, looks.get(element.parentElement)));
  let work = 0;
  const draw = (
    element: Element,
    around: Looks | undefined,
    times: number,
    stretch: number,
    depth: number,
  ) => {
    const own = looksOf(element, around);
    const inner = element === root ? 1 : stretch * stretchOf(element, sizes.whole);
    work += times * workOf(element, own, inner, sizes);
    // Also when it isn't a number.
    if (!(work <= MOST_WORK) || depth > DEEPEST) throw new EndlessSymbol();
    for (const child of element.children) draw(child, own, times, inner, depth + 1);
    const drawWith = (address: string | null, from?: Looks) => {
      const [, name] = /^(?:url\(")?#([^"]+)/.exec(address ?? '') ?? [];
      const target = name ? symbol.getElementById(name) : null;
      if (!target) return;
      // Only here: many files keep some that nothing uses.
      work += times * (APART.get(target.localName) ?? 0);
      const looksThere = from ?? looks.get(target.parentElement);
      draw(target, looksThere, times * timesOf(target, sizes.ground ** 2), inner, depth + 1);
    };
    // What is used takes over the looks of that place; all else keeps those of its own.
    drawWith(element.getAttribute('href'), element.localName === 'use' ? own : undefined);
    drawWith(element.getAttribute('mask'));
    drawWith(element.getAttribute('clip-path'));
    if (!isShape(element) && !isText(element)) return;
    drawWith(own.fill);
    drawWith(own.stroke);
  };
  draw(root, undefined, 1, 1, 0);
  return work;
}
