/*
 * Reads style documents and works out from them, row by row, the Look with which a record is
 * drawn. readStyle gathers the default parameters into a base look and keeps the ramps beside it;
 * lookOf then copies the base and lets each ramp change one property by the row's value.
 * withOverrides changes the base alone, so a ramp that yields a value for the same property still
 * wins. Records with a symbology of their own go through lookOfSymbology instead. Colours stay
 * texts with their opacity in front until paint splits them into SVG attributes.
 */
import type { Row, Value } from '../database.ts';
import { Failure } from '../failure.ts';
import { elementsOf, readXml, textOf, type XmlElement } from '../xml.ts';

/** How one record is drawn. Colours are "#RRGGBB", with two digits more in front for their opacity. */
export interface Look {
  fill?: string;
  stroke?: string;
  /** Line width, or height of a symbol, in pixels. */
  size?: number;
  dashes?: string;
  /** Path of the symbol. */
  image?: string;
  /**
   * Name of the field whose value is written, not the text itself.
   */
  label?: string;
  fontSize?: number;
  opacity?: number;
  /** Degrees by which a label is turned clockwise. */
  angle?: number;
}

/** Records as a surface that takes its colours by their density. */
export interface Heat {
  /** "#RRGGBB" with a place between 0 and 1 each, in their order. */
  stops: { colour: string; at: number }[];
  /** Pixels. */
  radius: number;
  /** Darkness that one record adds, from 0 to 1. */
  intensity: number;
}

/**
 * The data is the field value, kept as text, at which the style applies. A style of null takes the
 * property away from the look.
 */
interface RampEntry {
  data: string;
  style: string | null;
  label: string;
}

/**
 * Entries keep the order of the document, on which valueOnRamp relies. The method is in lower
 * case: "distinct" wants equal values, "smooth_linear" blends neighbours, and others go in steps.
 */
interface Ramp {
  field: string;
  property: keyof Look;
  method: string;
  entries: RampEntry[];
}

/**
 * For the kind "own" the first field holds each record's symbology text, and base and ramps stay
 * empty. Heat is set together with the kind "heat".
 */
export interface Style {
  kind: 'area' | 'line' | 'point' | 'label' | 'heat' | 'own';
  heat?: Heat;
  base: Look;
  ramps: Ramp[];
  /** Fields that must be read to draw a record. */
  fields: string[];
}

/**
 * Keys are in upper case because names are raised before they are looked up. A default parameter
 * that is missing here doesn't reach the base look, while a ramp with an unknown item changes the
 * fill.
 */
const PROPERTIES: Record<string, keyof Look> = {
  COLOR: 'fill',
  BORDERCOLOR: 'stroke',
  SYMBOL: 'image',
  LABEL: 'label',
  SIZE: 'size',
  OPACITY: 'opacity',
  ANGLE: 'angle',
  'STROKE-DASHARRAY': 'dashes',
};

/**
 * Finds elements at any depth, in document order, including matches inside matches. The element
 * itself isn't tested, and prefixes don't count.
 */
function descendants(element: XmlElement, name: string): XmlElement[] {
  return elementsOf(element).flatMap((child) => [
    ...(localName(child) === name ? [child] : []),
    ...descendants(child, name),
  ]);
}

/**
 * Without a colon indexOf gives -1, and the slice from 0 keeps the whole name.
 */
const localName = (element: XmlElement) => element.name.slice(element.name.indexOf(':') + 1);

/** Reads a style document: default properties, and ramps that change them by a field's value. */
export function readStyle(text: string): Style {
  let document: XmlElement;
  try {
    document = readXml(text);
  } catch (error) {
    throw new Failure(`The style is not understood: ${(error as Error).message}`);
  }
  const own = descendants(document, 'NamedStyle')[0];
  // A named style takes precedence over everything else in the document, so defaults and ramps
  // aren't read.
  if (own) return { kind: 'own', base: {}, ramps: [], fields: [textOf(descendants(own, 'Name')[0]).trim()] };

  const given = new Map<string, string>();
  const defaults = descendants(document, 'DefaultSymbology')[0];
  if (!defaults) throw new Failure('The style has no DefaultSymbology');
  for (const parameter of descendants(defaults, 'CssParameter')) {
    given.set((parameter.attributes.name ?? '').toUpperCase(), textOf(parameter).trim());
  }
  const ramps = descendants(document, 'Ramp').map((ramp): Ramp & { item: string } => {
    const item = (ramp.attributes.styleItem ?? '').toUpperCase();
    return {
      item,
      field: ramp.attributes.dataItem ?? '',
      property: PROPERTIES[item] ?? 'fill',
      method: (ramp.attributes.method ?? '').toLowerCase(),
      entries: elementsOf(ramp)
        .filter((entry) => localName(entry) === 'RampEntry')
        .map(({ attributes }) => ({
          data: attributes.dataValue ?? '',
          style: attributes.styleValue === 'NULL' ? null : (attributes.styleValue ?? null),
          label: attributes.label ?? attributes.dataValue ?? '',
        })),
    };
  });
  const has = (name: string) => given.has(name) || ramps.some((ramp) => ramp.item === name);
  // The order of the tests decides, since a label or symbol may have a border colour too. LABEL
  // counts among the defaults alone, the other two also as the item of a ramp. A document with
  // just COLOR and SIZE is a line.
  const kind = given.has('LABEL') ? 'label' : has('SYMBOL') ? 'point' : has('BORDERCOLOR') ? 'area' : 'line';
  const base: Look = {};
  for (const [name, value] of given) {
    const property = PROPERTIES[name];
    if (property) setLook(base, property, value);
  }
  // "#0000ff:0.2,#ff0000:1" gives two stops; a piece without a place after the colon is dropped,
  // so a missing or empty parameter gives none.
  const stops = (given.get('HEATMAP') ?? '').split(',').flatMap((stop) => {
    const [colour, at] = stop.trim().split(':');
    return at ? [{ colour, at: Number(at) }] : [];
  });
  if (stops.length) {
    const radius = base.size ?? Number(given.get('RADIUS'));
    // Intensity is written on a scale to 255: 51 becomes 0.2.
    const heat = { stops, radius, intensity: Number(given.get('INTENSITY')) / 255 };
    return { kind: 'heat', base, ramps: [], fields: [], heat };
  }
  // One colour alone is the colour of a line.
  const turned = (property: keyof Look) => (kind === 'line' && property === 'fill' ? 'stroke' : property);
  // The base colour moves here and the ramps follow by way of turned. Both must end at the same
  // property: a line prefers its stroke, so a ramp left on the fill would not show.
  if (kind === 'line' && base.fill) {
    base.stroke = base.fill;
    delete base.fill;
  }
  if (kind === 'label') {
    base.fontSize = base.size;
    delete base.size;
  }
  const fields = [...(base.label ? [base.label] : []), ...ramps.map((ramp) => ramp.field)];
  return {
    kind,
    base,
    ramps: ramps.map((ramp) => ({ ...ramp, property: turned(ramp.property) })),
    fields: [...new Set(fields)],
  };
}

/**
 * Null removes the property, so that the drawing falls back on its own default or paints nothing.
 */
function setLook(look: Look, property: keyof Look, value: string | null): void {
  if (value === null) delete look[property];
  else if (property === 'size' || property === 'fontSize' || property === 'opacity' || property === 'angle')
    look[property] = Number(value);
  else look[property] = value;
}

const isNothing = (value: Value | undefined) => value === null || value === undefined || value === '';

/** Numbers compare as numbers, all else as texts. */
function isBelow(a: string, b: string): boolean {
  // One text that is no number makes both compare as texts: "9" is below "10", but "10a" is below
  // "9".
  const [x, y] = [Number(a), Number(b)];
  return Number.isNaN(x) || Number.isNaN(y) ? a < b : x < y;
}

/**
 * Undefined means that the ramp has nothing to say and the base stays; null means that the
 * property is removed. A last entry with empty or "NULL" data serves records without a value and
 * is kept out of the search.
 */
function valueOnRamp(ramp: Ramp, value: Value | undefined): string | null | undefined {
  const last = ramp.entries[ramp.entries.length - 1];
  const forNothing = last && (last.data === '' || last.data === 'NULL') ? last : undefined;
  const entries = forNothing ? ramp.entries.slice(0, -1) : ramp.entries;
  if (isNothing(value)) return forNothing?.style;
  const text = String(value);
  if (ramp.method === 'distinct') return entries.find((entry) => entry.data === text)?.style;
  if (!entries.length) return undefined;
  // Ramps may run either way, so the direction is taken from the two ends before the search.
  const isRising = isBelow(entries[0].data, entries[entries.length - 1].data);
  const passes = (entry: RampEntry) => (isRising ? isBelow(text, entry.data) : isBelow(entry.data, text));
  // Finds the first entry beyond the value; the one before it applies. With data 0, 10 and 20,
  // both 10 and 15 take the entry of 10, while values outside the ramp take the nearest end.
  const next = entries.findIndex(passes);
  if (next === 0) return entries[0].style;
  if (next < 0) return entries[entries.length - 1].style;
  const before = entries[next - 1];
  const after = entries[next];
  if (ramp.method !== 'smooth_linear') return before.style;
  // In the same ramp 15 lies halfway from 10 to 20, a share of 0.5.
  const share = (Number(text) - Number(before.data)) / (Number(after.data) - Number(before.data));
  return between(before.style ?? '', after.style ?? '', share);
}

function between(low: string, high: string, share: number): string {
  // Styles that are no colours blend as numbers: 2 and 6 at 0.25 give 3. Colours blend by channel:
  // "#000000" and "#ff8000" at 0.5 give "#804000".
  if (!low.startsWith('#')) return String(Number(low) + (Number(high) - Number(low)) * share);
  const channel = (colour: string, i: number) => Number.parseInt(colour.slice(1 + i * 2, 3 + i * 2), 16);
  return `#${[0, 1, 2]
    .map((i) => Math.round(channel(low, i) + (channel(high, i) - channel(low, i)) * share))
    .map((value) => Math.max(0, Math.min(255, value)).toString(16).padStart(2, '0'))
    .join('')}`;
}

export function lookOf(style: Style, row: Row): Look {
  // Returns the style's own object, not a copy, so callers must not change it.
  if (!style.ramps.length) return style.base;
  const look = { ...style.base };
  for (const ramp of style.ramps) {
    const value = valueOnRamp(ramp, row[ramp.field]);
    if (value !== undefined) setLook(look, ramp.property, value);
  }
  return look;
}

/** Look of a record that carries its own symbology: the colours and the size of its first symbolizer. */
export function lookOfSymbology(text: string): Look {
  const look: Look = {};
  // Keeps what comes before the first "+" and "&", then what follows "=":
  // "a=FILL_COLOR:#ff0000;SIZE:3+b=SIZE:9" gives a red fill and size 3. A text without "=" gives
  // an empty look.
  const [, pairs = ''] = text.split('+')[0].split('&')[0].split('=');
  for (const pair of pairs.split(';')) {
    const [name, value] = pair.split(':');
    if (value === undefined) continue;
    // Decoded after the splitting, so that separators written as codes stay part of their value.
    const decoded = value.replace(/%(2B|3B|3A|26)/g, decodeURIComponent);
    if (name === 'FILL_COLOR') look.fill = decoded;
    else if (name === 'STROKE_COLOR') look.stroke = decoded;
    else if (name === 'SIZE') look.size = Number(decoded);
    else if (name === 'IMAGE') look.image = decoded;
  }
  return look;
}

/** Names of looks as style overrides write them. */
const OVERRIDES: Record<string, keyof Look> = {
  FILL_COLOR: 'fill',
  STROKE_COLOR: 'stroke',
  SIZE: 'size',
  OPACITY: 'opacity',
  IMAGE: 'image',
  FONT_SIZE: 'fontSize',
};

/** Overrides are "id=NAME:value;NAME:value;", joined by "&"; the picture takes their values whatever their id. */
export function withOverrides(style: Style, text: string): Style {
  // A copy, so that the style passed in keeps its base.
  const base = { ...style.base };
  for (const group of text.split('&')) {
    for (const pair of (group.split('=')[1] ?? '').split(';')) {
      const [name, value] = pair.split(':');
      // The check for own keys stops a name such as "constructor" from finding an inherited
      // member. Names of style documents work as well, in any case.
      const property = Object.hasOwn(OVERRIDES, name) ? OVERRIDES[name] : PROPERTIES[name?.toUpperCase()];
      if (property && value) setLook(base, property, value);
    }
  }
  return { ...style, base };
}

/** Colour and opacity of "#AARRGGBB" or "#RRGGBB" as SVG attributes. */
export function paint(name: 'fill' | 'stroke', colour: string | undefined, opacity = 1): string {
  if (!colour || !/^#[0-9a-f]{6}([0-9a-f]{2})?$/i.test(colour)) return `${name}="none"`;
  // Both opacities multiply: "#80ff0000" with 0.5 gives about 0.25. At 1 or more the attribute is
  // left out.
  const alpha = (colour.length === 9 ? Number.parseInt(colour.slice(1, 3), 16) / 255 : 1) * opacity;
  return `${name}="#${colour.slice(-6)}"${alpha < 1 ? ` ${name}-opacity="${Math.round(alpha * 100) / 100}"` : ''}`;
}

/** A plain style for layers that have none. */
export function plainStyle(geometryType: string): string {
  // The parameters chosen here decide the kind that readStyle finds: Symbol makes a point,
  // BorderColor an area, and Color with Size alone a line.
  const symbology =
    geometryType === 'POINT'
      ? '<CssParameter name="Symbol">Symbols/Dot.svg</CssParameter><CssParameter name="Size">16</CssParameter><CssParameter name="Color">#2b6cb0</CssParameter>'
      : geometryType === 'LINE'
        ? '<CssParameter name="Color">#2b6cb0</CssParameter><CssParameter name="Size">2</CssParameter>'
        : '<CssParameter name="Color">#332b6cb0</CssParameter><CssParameter name="BorderColor">#2b6cb0</CssParameter><CssParameter name="Size">1.5</CssParameter>';
  return `<StyledLayerDescriptor version="1.0.0"><NamedLayer><Name>Plain</Name><UserStyle><FeatureTypeStyle><DefaultSymbology>${symbology}</DefaultSymbology></FeatureTypeStyle></UserStyle></NamedLayer></StyledLayerDescriptor>`;
}
