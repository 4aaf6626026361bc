import { embeddedPicture } from './embedded-picture.ts';
import { EndlessSymbol, MOST_WORK, workOfSymbol } from './symbol-work.ts';

const SVG = 'http://www.w3.org/2000/svg';
const XLINK = 'http://www.w3.org/1999/xlink';

const FRAME = ['x', 'y', 'width', 'height', 'viewBox', 'preserveAspectRatio'];
const TEXT = ['x', 'y', 'dx', 'dy', 'rotate', 'textLength', 'lengthAdjust'];
const GRADIENT = ['gradientUnits', 'gradientTransform', 'spreadMethod'];

/** What a symbol may be made of, and what each element says of its place beside "transform". */
const ELEMENTS = new Map<string, string[]>(
  Object.entries({
    path: ['d', 'pathLength'],
    polyline: ['points', 'pathLength'],
    polygon: ['points', 'pathLength'],
    line: ['x1', 'y1', 'x2', 'y2', 'pathLength'],
    rect: ['x', 'y', 'width', 'height', 'rx', 'ry', 'pathLength'],
    circle: ['cx', 'cy', 'r', 'pathLength'],
    ellipse: ['cx', 'cy', 'rx', 'ry', 'pathLength'],
    svg: FRAME,
    symbol: [...FRAME, 'refX', 'refY'],
    g: [],
    a: [],
    switch: [],
    defs: [],
    use: ['x', 'y', 'width', 'height'],
    image: ['x', 'y', 'width', 'height', 'preserveAspectRatio'],
    text: TEXT,
    tspan: TEXT,
    textPath: ['startOffset', 'method', 'spacing', 'side'],
    linearGradient: ['x1', 'y1', 'x2', 'y2', ...GRADIENT],
    radialGradient: ['cx', 'cy', 'r', 'fx', 'fy', 'fr', ...GRADIENT],
    stop: ['offset'],
    clipPath: ['clipPathUnits'],
    mask: ['x', 'y', 'width', 'height', 'maskUnits', 'maskContentUnits'],
    pattern: [...FRAME, 'patternUnits', 'patternContentUnits', 'patternTransform'],
  }),
);

/** What an element may say of its looks, in attributes, its style or the file's style sheet. */
const PROPERTIES = [
  ...['fill', 'fill-opacity', 'fill-rule', 'color', 'stop-color', 'stop-opacity', 'paint-order'],
  ...['stroke', 'stroke-width', 'stroke-opacity', 'stroke-linecap', 'stroke-linejoin', 'stroke-miterlimit'],
  ...['stroke-dasharray', 'stroke-dashoffset', 'opacity', 'display', 'visibility'],
  ...['clip-path', 'clip-rule', 'mask', 'mask-type', 'overflow', 'shape-rendering', 'text-rendering'],
  ...['font-family', 'font-size', 'font-style', 'font-weight', 'font-stretch', 'font-variant'],
  ...[
    'text-anchor',
    'text-decoration',
    'dominant-baseline',
    'baseline-shift',
    'letter-spacing',
    'word-spacing',
  ],
];

/** Pixels of all pictures in a symbol. A few bytes may say that they are a billion, and a browser makes room for all. */
const MOST_PIXELS = 10_000_000;

/** Letters of a file that nobody has to wait for. */
const SHORT = 100_000;

/** Values that say all by themselves, and don't stand for what another element says. */
const PLAIN = /^(?:(?:rgba?|color)\([^()]*\)|(?!inherit|unset|revert|context)[^()]*)$/;

/** Names that addresses can write in one way only, once they are decoded. */
const NAME = /^[\p{L}\p{N}_.:-]+$/u;

/** The address of an element of the same file; null for all else. */
function addressWithin(address: string): string | null {
  try {
    const own = decodeURIComponent(address.trim());
    return own.startsWith('#') && NAME.test(own.slice(1)) ? own : null;
  } catch {
    return null;
  }
}

/** A value as the browser has written it, or null if it isn't for symbols. */
function plainValue(value: string): string | null {
  const [, address, fallback] = /^url\("([^"]*)"\)(.*)$/.exec(value) ?? [];
  if (address === undefined) return PLAIN.test(value) ? value : null;
  const own = addressWithin(address);
  return own && PLAIN.test(fallback.trim()) ? `url("${own}")${fallback}` : 'none';
}

export interface PlainSvg {
  svgXml: string;
  /** What it takes to draw it, in corners. */
  work: number;
}

/** What a rule of the file's style sheet sets. */
interface Declaration {
  name: string;
  value: string;
  /** The highest one has its way. */
  rank: number;
}

/** Thousands of brackets within each other end a browser's reader of styles, and with it the page. */
const MOST_BRACKETS = 100;
const isReadable = (css: string) => css.split(/[([{]/).length <= MOST_BRACKETS;

/** A browser reads styles and media at once, whatever their brackets. Under other names it leaves them alone. */
const EARLY_READ = /(<\/?(?:[^\s<>/:]+:)?)(?=style[\s/>])|(\s)(?=(?:style|media)\s*=)/g;
const STYLE = 'unread-style';

/** Elements that hold others. WebKit ends the page when it clears away some thousand within each other. */
const MOST_GROUPS = 1000;
const isGroup = (tag: string, place: number, tags: string[]) =>
  !/^[/!?]|^[^>]*\/>[^>]*$/.test(tag) && tags[place + 1]?.[0] !== '/';

/** Drawing programs shorten addresses and styles. All else may stand for markup, or for texts without end. */
const areShort = (entities: string[]) =>
  entities.every((entity) => /^\s+[\w.-]+\s+(["'])[^<&%]{0,200}?\1\s*>/.test(entity));

/** Each of the rules that no other one holds. What is read by itself can't lie within another one, whatever stands in texts and remarks. */
function singleRulesIn(css: string): CSSRule[] {
  let depth = 0;
  const ruled = css.replace(/\/\*.*?(?:\*\/|$)/gs, '').split('}');
  if (ruled.length > MOST_WORK) throw new EndlessSymbol();
  return ruled.flatMap((text) => {
    const before = depth;
    depth = Math.max(0, depth + text.split('{').length - 2);
    if (before + depth > 0 || !isReadable(text)) return [];
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text);
    return [...sheet.cssRules];
  });
}

/** Rules for one class, element or id, by their selector. All others are left out. */
function plainRulesOf(svg: Document): Map<string, Map<string, Declaration>> {
  const styles = Array.from(svg.getElementsByTagNameNS(SVG, STYLE), ({ textContent }) => textContent);
  const single = singleRulesIn(styles.join('\n'));
  const rules = new Map<string, Map<string, Declaration>>();
  single.forEach((rule, place) => {
    if (!(rule instanceof CSSStyleRule)) return;
    const declared = PROPERTIES.map((name) => ({ name, value: rule.style.getPropertyValue(name) }));
    for (const selector of rule.selectorText.split(', ')) {
      if (!/^[.#]?[\p{L}\p{N}_-]+$/u.test(selector)) continue;
      // Ids outdo classes, and classes outdo elements.
      const rank = place + single.length * ['.', '#'].indexOf(selector[0]);
      const known = rules.get(selector) ?? new Map<string, Declaration>();
      rules.set(selector, known);
      for (const { name, value } of declared) if (value) known.set(name, { name, value, rank });
    }
  });
  return rules;
}

/**
 * Writes a symbol anew from what can do no harm: shapes, groups, texts, gradients, clips, masks, patterns and pictures that stand
 * in it. Whatever else there is isn't drawn, and a symbol that would take too long is refused.
 *
 * @param overrides values of properties, for the elements that name them in their "overrides"
 */
export function plainSvg(text: string, overrides: Map<string, string>): PlainSvg {
  const tags = text.split('<');
  if (tags.length > 2 * MOST_WORK || tags.filter(isGroup).length > MOST_GROUPS) throw new EndlessSymbol();
  if (!areShort(text.split('<!ENTITY').slice(1))) throw new EndlessSymbol();
  const unread = text.replace(EARLY_READ, '$1$2unread-');
  const svg = new DOMParser().parseFromString(unread, 'image/svg+xml');
  if (svg.documentElement.namespaceURI !== SVG || svg.querySelector('parsererror'))
    throw new Error('Symbol: the answer is no drawing');
  // A few letters may stand for long texts, and those for longer ones.
  if (svg.documentElement.outerHTML.length > 2 * text.length + SHORT) throw new EndlessSymbol();
  const rules = plainRulesOf(svg);
  const { style } = document.createElementNS(SVG, 'g');

  let pixelsLeft = MOST_PIXELS;
  const takePicture = (address: string): string | null => {
    const picture = embeddedPicture(address);
    if (!picture || picture.pixels > pixelsLeft) return null;
    pixelsLeft -= picture.pixels;
    return picture.address;
  };

  const copyLooks = (from: Element, to: Element) => {
    style.cssText = '';
    for (const name of PROPERTIES) {
      const value = from.getAttribute(name);
      if (value && isReadable(value)) style.setProperty(name, value);
    }
    const selectors = [from.localName, `#${from.id}`, ...Array.from(from.classList, (name) => `.${name}`)];
    const declared = selectors.flatMap((selector) => [...(rules.get(selector)?.values() ?? [])]);
    for (const { name, value } of declared.sort((one, other) => one.rank - other.rank))
      style.setProperty(name, value);
    const own = from.getAttribute(STYLE);
    if (own && isReadable(own)) style.cssText += `;${own}`;
    // Only an element with a style takes them, be it an empty one.
    const taken = own === null ? [] : (from.getAttribute('overrides')?.toLowerCase().split(';') ?? []);
    for (const name of taken.map((name) => name.trim())) {
      if (overrides.has(name)) style.setProperty(name, overrides.get(name)!);
    }
    for (const name of PROPERTIES) {
      const value = plainValue(style.getPropertyValue(name));
      if (value) to.setAttribute(name, value);
    }
  };

  const copyElement = (from: Element, attributes: string[]): Element => {
    const element = symbol.createElementNS(SVG, from.localName);
    for (const name of ['transform', 'systemLanguage', 'xml:space', ...attributes]) {
      const value = from.getAttribute(name);
      if (value !== null) element.setAttribute(name, value);
    }
    if (NAME.test(from.id)) element.id = from.id;
    const address = from.getAttribute('href') ?? from.getAttributeNS(XLINK, 'href') ?? '';
    const own = from.localName === 'image' ? takePicture(address) : addressWithin(address);
    if (own) element.setAttribute('href', own);
    copyLooks(from, element);
    return element;
  };

  const symbol = document.implementation.createDocument(null, null);
  const copies = new Map<Node | null, Node>([[svg, symbol]]);
  const nodes = svg.createTreeWalker(svg);
  while (nodes.nextNode()) {
    const { currentNode: node } = nodes;
    const parent = copies.get(node.parentNode);
    if (parent && node instanceof Text) parent.appendChild(symbol.createTextNode(node.data));
    if (!parent || !(node instanceof Element) || node.namespaceURI !== SVG) continue;
    const attributes = ELEMENTS.get(node.localName);
    if (attributes) copies.set(node, parent.appendChild(copyElement(node, attributes)));
    if (copies.size > MOST_WORK) throw new EndlessSymbol();
  }
  const work = workOfSymbol(symbol);
  return { svgXml: new XMLSerializer().serializeToString(symbol), work };
}
