/*
 * Turns styled records into SVG text: a picture of a map piece from drawLayers, and a legend of
 * one style from drawLegend. Each record first gets its Look, and the look together with the kinds
 * of style and shape decides whether it becomes path data, a label, measures or a symbol. Within a
 * layer the paths are written first and the marks after them, so that texts and symbols lie on
 * top. Layers follow in the order of the list, later ones above. The map of symbols is shared by
 * the whole picture and ends up in its definitions, where the marks refer to it by id.
 */
import type { Row } from '../database.ts';
import { areaOf, innerPoint, middleOf, type Shape } from '../shapes.ts';
import { encodeXml } from '../xml.ts';
import { type Frame, pathOf, pixelX, pixelY, svg } from './frame.ts';
import { type Heat, type Look, lookOf, lookOfSymbology, paint, type Style } from './style.ts';

export interface LayerContent {
  style: Style;
  records: { row: Row; shape: Shape }[];
}

/** Finds the text of a symbol by its path. */
export type SymbolSource = (path: string) => string | undefined;

/**
 * Stands in when a look names no image or the source has no text for it. Its circle carries the id
 * "body", by which colouredSymbol finds the shape to colour.
 */
const DOT =
  '<svg viewBox="0 0 16 16"><circle id="body" cx="8" cy="8" r="6" fill="#2b6cb0" stroke="#fff" stroke-width="2"/></svg>';

/** Opacity is a share or a percentage. */
const shareOf = (opacity = 1) => (opacity > 1 ? opacity / 100 : opacity);

/**
 * One picture of one or several layers. Records that look the same become one path; a picture without any record is
 * nothing at all.
 */
export function drawLayers(frame: Frame, layers: LayerContent[], symbolAt: SymbolSource): string | null {
  let content = '';
  const symbols = new Map<string, string>();
  for (const { style, records } of layers) {
    // A surface takes no look per record: its opacity comes from the base look, and its colours
    // from how densely the records lie.
    if (style.heat && records.length) {
      content += drawHeat(frame, style.heat, shareOf(style.base.opacity), records);
      continue;
    }
    // Keyed by the finished attribute text, so two records share a path element exactly when their
    // attributes are written alike.
    const paths = new Map<string, string>();
    const marks: string[] = [];
    for (const { row, shape } of records) {
      const look =
        style.kind === 'own' ? lookOfSymbology(String(row[style.fields[0]] ?? '')) : lookOf(style, row);
      // Tested before the kind of style, because this label names no field of the row: the text is
      // measured from the shape itself.
      if (look.label === 'GEOMETRY') marks.push(drawMeasures(frame, shape, look));
      else if (style.kind === 'label') marks.push(drawLabel(frame, row, look));
      else if (style.kind === 'point' || shape.kind === 'point')
        marks.push(drawSymbol(frame, row, look, symbols, symbolAt));
      else {
        const key = attributesOf(look, shape.kind);
        const path = pathOf(frame, shape);
        // pathOf returns an empty text for shapes too small to see. Without this test they would
        // leave path elements with no data, and the picture would no longer count as empty.
        if (path) paths.set(key, (paths.get(key) ?? '') + path);
      }
    }
    for (const [look, path] of paths) content += `<path d="${path}" ${look}/>`;
    if (!marks.length) continue;
    // What all labels have in common stands once on the group. The paint order puts the outline
    // beneath the fill, so that it doesn't eat into the letters.
    content +=
      style.kind === 'label'
        ? `<g font-family="system-ui, 'Noto Sans', 'DejaVu Sans', sans-serif" text-anchor="middle" stroke-linejoin="round" paint-order="stroke">${marks.join('')}</g>`
        : marks.join('');
  }
  return content ? svg(frame, content, [...symbols.values()].join('')) : null;
}

/**
 * The result is also the key by which drawLayers groups records, so equal looks must give equal
 * text. A size of 0 or none becomes a width of 1, and a line without a stroke colour takes its
 * fill colour.
 */
function attributesOf(look: Look, kind: Shape['kind']): string {
  const size = `stroke-width="${look.size || 1}" stroke-linejoin="round"`;
  const dashes = look.dashes ? ` stroke-dasharray="${encodeXml(look.dashes)}"` : '';
  // The even-odd rule makes a ring inside another one a hole, whichever way the two run. The
  // look's opacity applies to the fill alone; a stroke has just the opacity in its own colour.
  const fill =
    kind === 'area'
      ? `${paint('fill', look.fill, shareOf(look.opacity))} fill-rule="evenodd"`
      : 'fill="none"';
  return `${fill} ${paint('stroke', look.stroke ?? (kind === 'line' ? look.fill : undefined))} ${size}${dashes}`;
}

/** Steps in which a surface takes its colours. */
const HEAT_STEPS = 32;

/** Discs of darkness over each other, whose sum then becomes a colour. */
function drawHeat(
  frame: Frame,
  { stops, radius, intensity }: Heat,
  opacity: number,
  records: LayerContent['records'],
): string {
  // One channel (0 red, 1 green, 2 blue) at a place from 0 to 1, as a share of 255. With "#000000"
  // at 0 and "#ff0000" at 1, red at place 0.25 finds next = 1 and share 0.25, and so gives 0.25.
  const channelAt = (channel: number, place: number) => {
    const value = ({ colour }: Heat['stops'][number]) =>
      Number.parseInt(colour.slice(-6).slice(channel * 2, channel * 2 + 2), 16) / 255;
    const next = stops.findIndex(({ at }) => at >= place);
    // Places up to the first stop and beyond the last take the colour of that end, so below this
    // line there is a stop on both sides.
    if (next <= 0) return value(stops[next < 0 ? stops.length - 1 : 0]);
    const [before, after] = [stops[next - 1], stops[next]];
    const share = (place - before.at) / (after.at - before.at);
    return value(before) + (value(after) - value(before)) * share;
  };
  const functions = ['R', 'G', 'B'].map((name, channel) => {
    const table = Array.from({ length: HEAT_STEPS + 1 }, (_, i) =>
      channelAt(channel, i / HEAT_STEPS).toFixed(3),
    );
    return `<feFunc${name} type="table" tableValues="${table.join(' ')}"/>`;
  });
  const discs = records.map(({ row }) => {
    const [x, y] = [pixelX(frame, row._X_COORD as number), pixelY(frame, row._Y_COORD as number)];
    return `<circle cx="${Math.round(x)}" cy="${Math.round(y)}" r="${radius}" fill="url(#disc)"/>`;
  });
  // The matrix copies the opacity of the piled discs into red, green and blue, where the tables
  // turn it into a colour; opacity itself passes unchanged, so the surface fades at its rim. Discs
  // compose rather than add: two centres of 0.5 on one spot give 0.75. Without sRGB the filter
  // would work in linear light and shift the colours.
  return `<radialGradient id="disc"><stop offset="0" stop-opacity="${intensity}"/><stop offset="1" stop-opacity="0"/></radialGradient>
<filter id="heat" x="0" y="0" width="100%" height="100%" color-interpolation-filters="sRGB"><feColorMatrix values="0 0 0 1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 0"/><feComponentTransfer>${functions.join('')}</feComponentTransfer></filter>
<g filter="url(#heat)" opacity="${opacity}">${discs.join('')}</g>`;
}

/** Fonts are measured in points. */
const pixelsOf = (fontSize = 9) => Math.round((fontSize * 4) / 3);

function drawLabel(frame: Frame, row: Row, look: Look): string {
  const text = row[look.label ?? 'LABEL'];
  // A value of 0 is still a text to write; just null, undefined and the empty text give no label.
  if (text === null || text === undefined || text === '') return '';
  return writeAt(frame, row._X_COORD as number, row._Y_COORD as number, String(text), look);
}

function writeAt(frame: Frame, longitude: number, latitude: number, text: string, look: Look): string {
  // Rounded before the turn is written, so that the text rotates about its own anchor.
  const x = Math.round(pixelX(frame, longitude));
  const y = Math.round(pixelY(frame, latitude));
  const turn = look.angle ? ` transform="rotate(${look.angle} ${x} ${y})"` : '';
  return `<text x="${x}" y="${y}"${turn} dy=".35em" font-size="${pixelsOf(look.fontSize)}" ${paint('fill', look.fill ?? '#222222')} ${paint('stroke', look.stroke ?? '#ccffffff')} stroke-width="3">${encodeXml(text)}</text>`;
}

/** Pixels of the shortest side that is measured by itself. */
const LEAST_SIDE = 50;
const FEET_PER_METRE = 3.28084;
const SQUARE_FEET_PER_ACRE = 43_560;

/** The lengths of a shape's sides, and its area or whole length: in feet and acres, whatever the style names. */
function drawMeasures(frame: Frame, shape: Shape, look: Look): string {
  // Number undoes the exponent that toPrecision writes for larger values: 1234.5 becomes "1.23e+3"
  // and then 1230.
  const rounded = (value: number) => Number(value.toPrecision(3));
  const lines = shape.parts.map(([line]) => line);
  const labels: string[] = [];
  for (const line of lines) {
    // Coordinates alternate, so four numbers from i on are one side. A closed ring of five points
    // has ten numbers and gives sides at 0, 2, 4 and 6.
    for (let i = 0; i + 3 < line.length; i += 2) {
      const { x, y, turn, length } = middleOf(line.slice(i, i + 4));
      // Compared in pixels, so more sides get a label as the map zooms in: 10 metres are left out
      // at 4 pixels per metre and measured at 5.
      if (length * frame.pixelsPerMetre < LEAST_SIDE) continue;
      labels.push(
        writeAt(frame, x, y, `${rounded(length * FEET_PER_METRE)} ft`, { ...look, angle: Math.round(turn) }),
      );
    }
  }
  // For example, 1000 square metres are about 10764 square feet and read "10800 sq ft", while 5000
  // pass the limit of one acre and read "1.24 ac". An area of 0 makes the whole length appear
  // instead.
  const squareFeet = areaOf(shape) * FEET_PER_METRE ** 2;
  const length = lines.reduce((sum, line) => sum + middleOf(line).length, 0) * FEET_PER_METRE;
  const area =
    squareFeet < SQUARE_FEET_PER_ACRE
      ? `${rounded(squareFeet)} sq ft`
      : `${rounded(squareFeet / SQUARE_FEET_PER_ACRE)} ac`;
  const [x, y] = innerPoint(shape);
  labels.push(writeAt(frame, x, y, squareFeet ? area : `${rounded(length)} ft`, look));
  return labels.join('');
}

function drawSymbol(
  frame: Frame,
  row: Row,
  look: Look,
  symbols: Map<string, string>,
  symbolAt: SymbolSource,
): string {
  const size = look.size || 16;
  const key = `${look.image}/${look.fill}`;
  // A Map keeps the order of insertion, so the place of a known key equals the size the map had
  // when the key was added, which is the number in its id.
  let name = `s${[...symbols.keys()].indexOf(key)}`;
  if (!symbols.has(key)) {
    name = `s${symbols.size}`;
    // Colouring must come before the ids are removed below, since it finds its shape by id. They
    // are removed because several symbols share one document.
    const text = colouredSymbol(
      (look.image && symbolAt(look.image)) || DOT,
      look.fill ? { fill: look.fill } : {},
    );
    const inner = /<svg([^>]*)>([\s\S]*)<\/svg>/.exec(text);
    const view = /viewBox="[^"]*"/.exec(inner?.[1] ?? '')?.[0] ?? 'viewBox="0 0 16 16"';
    symbols.set(
      key,
      `<symbol id="${name}" ${view}>${inner?.[2].replace(/\sid="[^"]*"/g, '') ?? ''}</symbol>`,
    );
  }
  // Centres the symbol on its point, in steps of half a pixel: 100.3 with size 16 gives 92.3 and
  // then 92.5.
  const x = Math.round((pixelX(frame, row._X_COORD as number) - size / 2) * 2) / 2;
  const y = Math.round((pixelY(frame, row._Y_COORD as number) - size / 2) * 2) / 2;
  return `<use href="#${name}" x="${x}" y="${y}" width="${size}" height="${size}"/>`;
}

/** A symbol with other attributes on its shape "body", or on the shapes that are named. */
export function colouredSymbol(text: string, values: Record<string, string>, shape = 'body'): string {
  // Names go into a regular expression and into the tag as they are, so others than lower-case
  // letters and hyphens are dropped.
  const attributes = Object.entries(values).filter(([name]) => /^[a-z-]+$/.test(name));
  return text.replace(/<\w+\b[^>]*\bid="([^"]*)"[^>]*>/g, (tag, id: string) => {
    if (id.toLowerCase() !== shape.toLowerCase()) return tag;
    return attributes.reduce((changed, [name, value]) => {
      // Opacity digits stand in front, so the last six are the plain colour: "#802b6cb0" becomes
      // "#2b6cb0".
      const colour = value.startsWith('#') ? `#${value.slice(-6)}` : value;
      const attribute = `${name}="${encodeXml(colour)}"`;
      const known = new RegExp(`\\s${name}="[^"]*"`);
      return known.test(changed)
        ? changed.replace(known, ` ${attribute}`)
        : changed.replace(/\s*\/?>$/, ` ${attribute}$&`);
    }, tag);
  });
}

/** The meaning of a style's colours, one below the other. */
export function drawLegend(style: Style, title: string, symbolAt: SymbolSource, width = 220): string {
  // Just the first ramp is explained; a style without ramps gets a single row with the title.
  const ramp = style.ramps[0];
  const entries = ramp
    ? ramp.entries.map((entry) => ({
        label: entry.label,
        look: { ...style.base, [ramp.property]: entry.style ?? undefined } as Look,
      }))
    : [{ label: title, look: style.base }];
  const rowHeight = 24;
  const rows = entries.map(({ label, look }, i) => {
    const y = i * rowHeight + 4;
    let swatch = `<rect x="2" y="${y}" width="26" height="16" ${attributesOf(look, 'area')}/>`;
    if (style.kind === 'line') swatch = `<path d="M2 ${y + 8}h26" ${attributesOf(look, 'line')}/>`;
    if (style.kind === 'label')
      swatch = `<text x="15" y="${y + 13}" text-anchor="middle" ${paint('fill', look.fill ?? '#222222')}>Aa</text>`;
    if (style.kind === 'point') {
      const symbol = colouredSymbol(
        (look.image && symbolAt(look.image)) || DOT,
        look.fill ? { fill: look.fill } : {},
      );
      swatch = symbol
        .replace(/<svg/, `<svg x="7" y="${y}" width="16" height="16"`)
        .replace(/\sid="[^"]*"/g, '');
    }
    return `${swatch}<text x="36" y="${y + 13}" fill="#26302b">${encodeXml(label)}</text>`;
  });
  const height = rows.length * rowHeight;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" font-family="system-ui, sans-serif" font-size="13">${rows.join('')}</svg>`;
}
