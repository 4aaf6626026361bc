/** A symbol that nobody could wait for. It is the same the next time, so there's no use in asking for it again. */
export class EndlessSymbol extends Error {
  constructor() {
    super('Symbol: it takes too long to draw');
  }
}

/** What a browser may draw for a symbol, in corners. Nothing can stop it once it has begun. */
export const MOST_WORK = 30_000;
/** From here on a symbol is painted once for all records that show it. */
const SLOW_WORK = 1000;
/** Corners of an outline from which on it counts for more: where its lines cross, the time grows with their square. */
const LONG_OUTLINE = 1000;
/** What else takes time, in corners: letters, and what is painted apart and then laid over the rest. */
const LETTER = 10;
const APART = new Map(Object.entries({ mask: 100, pattern: 50, image: 50, clipPath: 10 }));
const TRANSLUCENT = 30;
/** Tiles of a pattern that take no longer than one painted anew. A browser copies them. */
const COPIED_TILES = 1000;
const DEEPEST = 200;

const isShape = ({ localName }: Element) => /^(path|line|poly.+|rect|circle|ellipse)$/.test(localName);
const isText = ({ localName }: Element) => /^(text|tspan)$/.test(localName);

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

/** How long an outline is, at the most. It's not a number for letters, and where another unit is used. */
function lengthOf(element: Element): number {
  if (isText(element)) return Number.NaN;
  const told = Number(element.getAttribute('pathLength'));
  if (told > 0) return told;
  const points = element.getAttribute('points');
  const outline = element.getAttribute('d') ?? (points && `M${points}`);
  if (outline === null) {
    const sides = ['x1', 'y1', 'x2', 'y2', 'width', 'height', 'r', 'rx', 'ry'];
    return 2 * Math.PI * sides.reduce((sum, name) => sum + Math.abs(Number(element.getAttribute(name))), 0);
  }
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  path.setAttribute('d', outline);
  return path.getTotalLength();
}

/** The dashes of an outline and the gaps between them. An element gets none where nobody can tell how many there would be. */
function dashesOf(element: Element, dashes: string | null): number {
  if (!dashes || dashes === 'none') return 0;
  const lengths = dashes.replaceAll('px', '').split(',').map(Number);
  const sum = lengths.reduce((one, other) => one + other);
  const count = sum === 0 ? 0 : (lengthOf(element) / sum) * lengths.length;
  if (!Number.isNaN(count)) return count;
  element.setAttribute('stroke-dasharray', 'none');
  return 0;
}

/** What an element takes by itself each time that it is drawn. */
function workOf(element: Element, dashes: string | null): number {
  const { localName } = element;
  let work = 1 + (APART.get(localName) ?? 0) + (element.hasAttribute('opacity') ? TRANSLUCENT : 0);
  if (localName === 'text') work += element.textContent.length * LETTER;
  if (!isShape(element) && !isText(element)) return work;
  const corners = numbersIn(element.getAttribute('d') ?? element.getAttribute('points')).length / 2;
  const pieces = corners + dashesOf(element, dashes);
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
 * @returns whether it takes long all the same
 */
export function refuseEndless(symbol: Document): boolean {
  const [, , width = 1, height = 1] = numbersIn(symbol.documentElement.getAttribute('viewBox'));
  const looks = new Map<Element | null, Looks>();
  for (const element of symbol.querySelectorAll('*'))
    looks.set(element, looksOf(element, looks.get(element.parentElement)));
  let work = 0;
  const draw = (element: Element, around: Looks | undefined, times: number, depth: number) => {
    const own = looksOf(element, around);
    work += times * workOf(element, own.dashes);
    // Also when it isn't a number.
    if (!(work <= MOST_WORK) || depth > DEEPEST) throw new EndlessSymbol();
    for (const child of element.children) draw(child, own, times, depth + 1);
    const drawWith = (address: string | null, from?: Looks) => {
      const [, name] = /^(?:url\(")?#([^"]+)/.exec(address ?? '') ?? [];
      const target = name ? symbol.getElementById(name) : null;
      if (!target) return;
      const looksThere = from ?? looks.get(target.parentElement);
      draw(target, looksThere, times * timesOf(target, width * height), depth + 1);
    };
    // What is used takes over the looks of that place; all else keeps those of its own.
    drawWith(element.getAttribute('href'), element.localName === 'use' ? own : undefined);
    drawWith(element.getAttribute('mask'));
    drawWith(element.getAttribute('clip-path'));
    if (!isShape(element) && !isText(element)) return;
    drawWith(own.fill);
    drawWith(own.stroke);
  };
  draw(symbol.documentElement, undefined, 1, 0);
  return work > SLOW_WORK;
}
