/*
 * Answers requests for pictures of the map and for what belongs to them: styles, legends, symbols
 * and grids. A layer request is turned into a frame, a style and a set of conditions for each
 * layer; the records found are drawn as SVG, which is rasterized when the request is for the
 * screen. The tile and view page and the JSON page differ in how they read their parameters, but
 * share the record search, the style lookup and the drawing. Style texts come from the request
 * itself, from a file or from a plain default, and parsed styles are kept between requests.
 */
import { type Database, normalName, type Row, type Table } from '../database.ts';
import { type BaseMap, drawBaseMap, drawImagery, IMAGERY } from '../drawing/base-map.ts';
import { boxAround, type Frame, frameOfBox, frameOfTile } from '../drawing/frame.ts';
import { colouredSymbol, drawLayers, drawLegend, type LayerContent } from '../drawing/layer-image.ts';
import { rasterize } from '../drawing/raster.ts';
import { plainStyle, readStyle, type Style, withOverrides } from '../drawing/style.ts';
import { drawGrid } from '../drawing/utf-grid.ts';
import { Failure } from '../failure.ts';
import { type Condition, readFilter } from '../filter-text.ts';
import { fieldsOf, rowAsTexts, shapesFrom, shapesFromSource } from '../records.ts';
import { type Answer, jsonAnswer, oneOrList, type Page, type ServiceRequest, success } from '../request.ts';
import { type Box, isWithin, type Shape, tileOfQuadkey } from '../shapes.ts';
import { sampleCounty } from '../worlds.ts';

const image = (text: string): Answer => ({ type: 'image/svg+xml; charset=utf-8', body: text });

/** Phones have two or three pixels where a map counts one. */
const DENSE = 2;

/** A piece of the map: pixels for an image of the page, and the drawing itself for everybody else. */
async function mapImage(
  { isForScreen }: ServiceRequest,
  drawing: string,
  density: number,
  headers?: Record<string, string>,
): Promise<Answer> {
  const answer = isForScreen
    ? { type: 'image/png', body: await rasterize(drawing, density) }
    : image(drawing);
  // The same address can answer with PNG or with SVG, so caches have to keep the two apart by the
  // Accept header. Vary is written last so that the given headers can't replace it.
  return { ...answer, headers: { ...headers, Vary: 'Accept' } };
}

/** basemap/{road, aerial, labels or flood}/{zoom}/{column}/{row} */
export const baseMapTile: Page = (request) => {
  // The pattern covers the whole page name, so a further segment or a negative number is refused
  // here and the conversion below gets digits only.
  const match = /^basemap\/(road|aerial|labels|flood)\/(\d+)\/(\d+)\/(\d+)$/.exec(request.page);
  if (!match) throw new Failure(`There is no base map at "${request.page}"`);
  const kind = match[1] as BaseMap;
  const [zoom, column, row] = match.slice(2).map(Number);
  const drawing = drawBaseMap(sampleCounty(), kind, frameOfTile(zoom, column, row));
  // Flood tiles keep one pixel for each unit, the other kinds get two in each direction. Clients
  // may keep a tile for 600 seconds, which is ten minutes.
  return mapImage(request, drawing, kind === 'flood' ? 1 : DENSE, { 'Cache-Control': 'max-age=600' });
};

// Styles.

/** The layer whose own style file has that path, in lower case. */
const layerOfStyle = (path: string) => /Styles\/([^/]+)\/Default\.sld\.xml$/i.exec(path)?.[1].toLowerCase();

/** The text of a style file. A layer without a style in its user's folder has one beside it, or a plain one. */
function styleText(request: ServiceRequest, path: string, table?: Table): string {
  // The folder is the part of the layer's name before its last slash: "Wrenford.Public.Property"
  // for "Wrenford.Public.Property/Parcels". It gives the path a place to start from and stays
  // undefined without a table.
  const folder = table?.resource.name.slice(0, table.resource.name.lastIndexOf('/'));
  const file = request.world.files.read(request.path(path, folder));
  if (file) return file.text;
  const layer = layerOfStyle(path);
  if (layer) {
    // For "Styles/Parcels/Default.sld.xml" this looks for a default style in a folder that ends
    // with ".styles.parcels", in any case of letters.
    const suffix = `.styles.${layer}`;
    const beside = request.world.files
      .all()
      .find(
        ({ folder: place, name }) =>
          /^default\.sld\.xml$/i.test(name) && place.toLowerCase().endsWith(suffix),
      );
    if (beside) return beside.text;
    // The plain style stands in only for a layer's own default style. Any other missing path falls
    // through to the error below, so a mistyped style name is noticed.
    if (table) return plainStyle(table.resource.geometryType);
  }
  throw new Failure(`File not found: ${request.path(path, folder)}`, 'FILE_NOT_FOUND');
}

/** The text of a style; the client makes its rules of it. */
export const getStyleRules: Page = (request) => {
  const body = request.get('sld_body');
  // A style sent along is handed back as it is, before a path is asked for, so "sld" may be
  // missing in that case.
  if (body) return success({ Sld: body });
  const path = request.need('sld');
  const layer = layerOfStyle(path);
  return request.world.database().then((database) => {
    // The slash makes the whole last part of the name count: "/parcels" fits
    // "Wrenford.Public.Property/Parcels" but not a layer called "OldParcels".
    const resource = database.resources().find(({ name }) => name.toLowerCase().endsWith(`/${layer}`));
    return success({ Sld: styleText(request, path, resource && database.table(resource.name)) });
  });
};

/**
 * The key is the full text of the style, so a changed file gets a new entry by itself and equal
 * texts from different paths share one.
 */
const readStyles = new Map<string, Style>();

/** Styles are read once; a map asks for the same few again and again. */
function styleOf(text: string): Style {
  let style = readStyles.get(text);
  if (!style) {
    // The whole map is emptied once it holds more than 200 styles, which bounds its memory without
    // tracking use. Callers share the stored object, so changing a style in place would show in
    // later requests.
    if (readStyles.size > 200) readStyles.clear();
    style = readStyle(text);
    readStyles.set(text, style);
  }
  return style;
}

/** Symbols are named as in styles, which begin at the app's own folder. */
const symbolFile = (request: ServiceRequest, path: string) =>
  request.world.files.read(request.path(path)) ?? request.world.files.read(`App.Vantu/${path}`);

/** Symbols as drawings; one of pixels is the only thing in its drawing. */
const symbolsOf = (request: ServiceRequest) => (path: string) => {
  const text = symbolFile(request, path)?.text;
  if (text && /\.png$/i.test(path)) {
    // PNG files are held as base64 text, which fits straight into a data address. The unit square
    // lets the drawing be scaled like any other symbol.
    return `<svg viewBox="0 0 1 1"><image width="1" height="1" href="data:image/png;base64,${text}"/></svg>`;
  }
  // The text has to begin with the svg element, apart from white space. A file with an XML
  // declaration in front counts as no symbol.
  return text && /\.svg$/i.test(path) && /^\s*<svg/.test(text) ? text : undefined;
};

// Pictures of layers.

/** Entries of a list with one place for each layer; commas in brackets and quotes belong to an entry. */
function places(text: string | undefined, count: number, separator = ','): string[] {
  // A missing or empty parameter gives no entries, so looking up any layer's place yields
  // undefined and the callers use their defaults.
  if (!text) return [];
  // With a single layer nothing is split, so its text may hold separators even outside brackets
  // and quotes.
  if (count === 1) return [text];
  const entries = [''];
  let depth = 0;
  let isQuoted = false;
  for (const letter of text) {
    // A doubled quote inside a text flips the state twice and so leaves it quoted. Brackets inside
    // quotes don't count for the depth.
    if (letter === "'") isQuoted = !isQuoted;
    if (!isQuoted && letter === '(') depth++;
    if (!isQuoted && letter === ')') depth--;
    // "A IN (1,2),B = 3" splits into "A IN (1,2)" and "B = 3", because the first comma is met at
    // depth 1.
    if (letter === separator && depth === 0 && !isQuoted) entries.push('');
    else entries[entries.length - 1] += letter;
  }
  return entries;
}

/** "A;B" and "1,2;3": the records to show, or to leave out, by one or several fields. */
function recordLists(
  table: Table,
  fields: string | undefined,
  values: string | undefined,
  operator: string,
): Condition[] {
  // Fields and groups of values belong together by position: for "A;B" and "1,2;3", A is compared
  // with 1 and 2, and B with 3.
  const groups = (values ?? '').split(';');
  return (fields ?? '').split(';').flatMap((field, i) => {
    // A field that this table lacks is passed over, since the same lists are applied to all layers
    // of a request. The name put into the SQL is the table's own, not the text of the request.
    const column = table.columns.get(field.trim().toUpperCase());
    if (!field || !column) return [];
    return [
      {
        sql: `"${column}" ${operator} (SELECT value FROM json_each(?))`,
        values: [JSON.stringify((groups[i] ?? '').split(','))],
      },
    ];
  });
}

/**
 * Conditions are checked by the database, the shapes afterwards in memory. An undefined `inside`
 * sets no limit, whereas an empty list lets no record through.
 */
interface Selection {
  conditions: Condition[];
  inside?: Shape[];
  outside?: Shape[];
  fields: string[];
}

/** Records that lie in the frame, without those that are too small to be seen. */
function recordsIn(
  database: Database,
  table: Table,
  frame: Frame,
  versionId: string | undefined,
  wanted: Selection,
) {
  const visible = database.visibleRows(table, versionId);
  // 360 degrees divided by the width of the world gives the degrees for one unit of the frame, and
  // 0.7 of that is the limit. With a world 36,000 wide, it is 0.01 × 0.7 = 0.007 degrees.
  const least = (360 / frame.world) * 0.7;
  const all = [visible, ...wanted.conditions];
  if (table.resource.geometryType === 'POLYGON') {
    // One side above the limit is enough, so long thin areas stay. The test is for polygons alone
    // because a point has no extent and would always fail it.
    all.push({ sql: '(_XMAX - _XMIN > ? OR _YMAX - _YMIN > ?)', values: [least, least] });
  }
  // Each condition gets its own brackets, so an OR within one can't loosen the others. The values
  // are joined in the same order as the conditions, since the placeholders are filled by position.
  const condition: Condition = {
    sql: all.map(({ sql }) => `(${sql})`).join(' AND '),
    values: all.flatMap(({ values }) => values),
  };
  // Fields that a style names but the table lacks are left out here. The coordinates are added
  // below in any case, and the set removes names asked for twice.
  const columns = wanted.fields.flatMap((field) => table.columns.get(field.toUpperCase()) ?? []);
  const found = database.rowsIn(
    table,
    boxAround(frame, 20),
    [...new Set(['_X_COORD', '_Y_COORD', ...columns])],
    condition,
  );
  // Lying within one of the inner shapes is enough to stay, and lying within one of the outer
  // shapes is enough to be dropped.
  return found.filter(
    ({ shape }) =>
      (!wanted.inside || wanted.inside.some((other) => isWithin(shape, other))) &&
      !wanted.outside?.some((other) => isWithin(shape, other)),
  );
}

function frameOf(request: ServiceRequest): Frame {
  // A tile key wins over a box; width and height are not even read then.
  const quadkey = request.get('tileId');
  if (quadkey) {
    const { zoom, column, row } = tileOfQuadkey(quadkey);
    return frameOfTile(zoom, column, row);
  }
  const box = request.need('bbox').split(',').map(Number) as Box;
  // Sizes end up between 1 and 4096: 9000 becomes 4096 and -5 becomes 1. Zero and texts that are
  // no number become 256.
  const size = (name: string) => Math.max(1, Math.min(4096, Math.round(Number(request.need(name))) || 256));
  // The order is west, south, east, north. Empty and reversed boxes are refused, and so is one
  // that crosses the 180th meridian.
  if (box.length !== 4 || box.some(Number.isNaN) || box[0] >= box[2] || box[1] >= box[3]) {
    throw new Failure('The parameter "bbox" is no box');
  }
  return frameOfBox(box, size('width'), size('height'));
}

/** Tells the client that nothing has been drawn. */
const NOTHING = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>';

/** One picture of the layers, for a tile or for a whole view. */
export const getMap: Page = async (request) => {
  const frame = frameOf(request);
  const names = request.need('layers').split(',');
  // Only the first name decides about imagery. If it is imagery, the other layers are not drawn
  // and the database isn't opened.
  const imagery = IMAGERY.get(normalName(names[0]));
  // On dense screens the map takes its tiles from one level deeper, but a view is one picture on every screen.
  const density = request.get('tileId') ? 1 : DENSE;
  if (imagery) return mapImage(request, drawImagery(sampleCounty(), imagery, frame), density);
  const database = await request.world.database();
  const listed = (name: string, separator?: string) => places(request.get(name), names.length, separator);
  const [styles, overrides, queries, times] = ['sld', 'styleOverrides', 'query', 'viewInTime'].map((name) =>
    listed(name),
  );
  // Geometries and source addresses can contain commas themselves, so their places are separated
  // by a bar.
  const [insideSources, outsideSources] = ['inclusionGeoSource', 'exclusionGeoSource'].map((name) =>
    listed(name, '|'),
  );
  const [inside, outside] = ['inclusionGeometries', 'exclusionGeometries'].map((name) => listed(name, '|'));
  // These two have no places: the style text and the record's id hold for all layers of the
  // request.
  const body = request.get('sld_body');
  const featureId = request.get('featureId');

  const layers = names.map((name, i): LayerContent => {
    const table = database.needTable(request.path(name));
    // Without a style of its own in the list, "Wrenford.Public.Property/Parcels" gets
    // "$(FULL_PATH)Styles/Parcels/Default.sld.xml".
    const path = styles[i] || `$(FULL_PATH)Styles/${name.slice(name.lastIndexOf('/') + 1)}/Default.sld.xml`;
    let style = styleOf(body ?? styleText(request, path, table));
    if (overrides[i]) style = withOverrides(style, overrides[i]);
    const conditions = [
      ...recordLists(table, request.get('showField'), request.get('showValues'), 'IN'),
      ...recordLists(table, request.get('hideField'), request.get('hideValues'), 'NOT IN'),
    ];
    if (queries[i]?.trim()) conditions.push(readFilter(queries[i], table.columns));
    if (featureId) conditions.push({ sql: '_QEL_ID = ?', values: [featureId] });
    // A layer's own time comes before the common date. Records created later than that are left
    // out.
    const time = times[i] || request.get('date');
    if (time) conditions.push({ sql: '_CREATEDDATE <= ?', values: [time] });
    // Geometry given as text comes before a source. With neither, the result is undefined, which
    // the record search takes as no limit.
    const shapes = (text: string | undefined, source: string | undefined) =>
      text ? shapesFrom(text) : source ? shapesFromSource(database, request, source) : undefined;
    const records = recordsIn(database, table, frame, request.versionId, {
      conditions,
      inside: shapes(inside[i], insideSources[i]),
      outside: shapes(outside[i], outsideSources[i]),
      fields: style.fields,
    });
    return { style, records };
  });
  const drawn = drawLayers(frame, layers, symbolsOf(request));
  if (drawn) return mapImage(request, drawn, density);
  // An empty tile keeps a tile's size of 256 by 256, while an empty view is the single pixel by
  // which a client can tell. Density 1 keeps both sizes as they are.
  return mapImage(request, request.get('tileId') ? NOTHING.replaceAll('"1"', '"256"') : NOTHING, 1);
};

// Pictures asked for with JSON.

/** {"FIELD": {"$in": [...]}}, {"GEOMETRY": {"$intersects": ...}} and {"$and": [...]} */
function readJsonQuery(
  database: Database,
  request: ServiceRequest,
  table: Table,
  query: any,
  wanted: Selection,
): void {
  for (const [name, test] of Object.entries<any>(query ?? {})) {
    if (name === '$and') {
      // The parts write into the same selection, so nesting can go to any depth without results to
      // merge.
      for (const part of test) readJsonQuery(database, request, table, part, wanted);
      continue;
    }
    for (const [operator, value] of Object.entries<any>(test ?? {})) {
      if (name === 'GEOMETRY') {
        const { host = '', service = '', datasource = '', query: pairs = {} } = value ?? {};
        // A text or a list holds the geometries themselves. An object names another layer's query
        // instead, whose address is put together from its parts.
        const shapes =
          Array.isArray(value) || typeof value === 'string'
            ? [value].flat().flatMap((text: string) => shapesFrom(text))
            : shapesFromSource(
                database,
                request,
                `${host}${service}?${new URLSearchParams({ datasource, ...pairs })}`,
              );
        if (operator === '$nintersects') wanted.outside = [...(wanted.outside ?? []), ...shapes];
        else wanted.inside = [...(wanted.inside ?? []), ...shapes];
        continue;
      }
      const column = table.columns.get(name.toUpperCase());
      // An unknown field or operator fails the request. Passing over it would show more records
      // than were asked for.
      if (!column || (operator !== '$in' && operator !== '$nin'))
        throw new Failure(`The query on "${name}" is not understood`);
      const not = operator === '$nin' ? 'NOT ' : '';
      wanted.conditions.push({
        sql: `"${column}" ${not}IN (SELECT value FROM json_each(?))`,
        values: [JSON.stringify(value)],
      });
    }
  }
}

function jsonParameter(request: ServiceRequest, name: string): any {
  // A missing and an empty parameter both give undefined; only text that can't be parsed is an
  // error.
  const text = request.get(name);
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    throw new Failure(`The parameter "${name}" is no JSON`);
  }
}

/** mxdata/{layers} */
export const mapFromJson: Page = async (request) => {
  const database = await request.world.database();
  // The prefix is cut by its length, so it may be written in capitals, as in "MXDATA/".
  const names = request.page.slice('mxdata/'.length).split(',');
  // Clients may send one writer or a list of them; flattening makes both a list.
  const writer = [jsonParameter(request, 'outputWriter') ?? []]
    .flat()
    .find(({ type }) => type === 'RenderStream');
  if (!writer?.params?.bbox)
    throw new Failure('An output writer of the type "RenderStream" with a "bbox" is needed');
  const { bbox, width, height } = writer.params;
  const frame = frameOfBox(bbox, Number(width) || 256, Number(height) || 256);
  const processors = [jsonParameter(request, 'recordProcessors') ?? []].flat();
  const styles = places(processors.find(({ type }) => type === 'SLDProcessor')?.params?.sld, names.length);
  const layers = names.map((name, i): LayerContent => {
    const table = database.needTable(request.path(name));
    // The path for "None" has the form of a default style, so a layer without a style can end with
    // the plain one for its geometry instead of an error.
    const style = styleOf(styleText(request, styles[i] || 'Styles/None/Default.sld.xml', table));
    const wanted: Selection = { conditions: [], fields: style.fields };
    // The query is read anew for each layer because its names are checked against that layer's
    // columns. A field in the query must therefore exist in all layers asked for.
    readJsonQuery(database, request, table, jsonParameter(request, 'query'), wanted);
    return { style, records: recordsIn(database, table, frame, request.versionId, wanted) };
  });
  const drawn = drawLayers(frame, layers, symbolsOf(request));
  return drawn ? mapImage(request, drawn, DENSE) : mapImage(request, NOTHING, 1);
};

/** Which record lies under which cell of a tile, with its values. */
export const getGrid: Page = async (request) => {
  const database = await request.world.database();
  const table = database.needTable(request.path(request.need('datasource')));
  const [zoom, column, row] = ['z', 'x', 'y'].map((name) => Number(request.need(name)));
  const frame = frameOfTile(zoom, column, row);
  // Fields with a script are left out of both the search and the answer.
  const fields = fieldsOf(table).filter((field) => !field.script);
  const records = recordsIn(database, table, frame, request.versionId, {
    conditions: [],
    fields: fields.map((field) => field.name),
  });
  const { grid, keys, rows } = drawGrid(frame, records);
  // The values are filed under the record's id as text, so a client goes from a cell's character
  // to a key and from the key to the values.
  const data = Object.fromEntries(
    rows.map((found: Row) => [String(found._QEL_ID), rowAsTexts(found, fields)]),
  );
  return jsonAnswer({ grid, keys, data });
};

export const legend: Page = async (request) => {
  const database = await request.world.database();
  const table = database.needTable(request.path(request.need('layer')));
  const path =
    request.get('sld') ?? `$(FULL_PATH)Styles/${table.resource.name.split('/').pop()}/Default.sld.xml`;
  // A style sent along comes before a file. As the path is only used without one, a missing file
  // does no harm then.
  const style = styleOf(request.get('sld_body') ?? styleText(request, path, table));
  return image(
    drawLegend(
      style,
      table.resource.description,
      symbolsOf(request),
      Number(request.get('width')) || undefined,
    ),
  );
};

// Symbols.

function symbolOf(request: ServiceRequest, parameter = 'url'): string {
  const path = request.need(parameter);
  const text = symbolsOf(request)(path);
  // A missing file, an empty one and one of another kind all end in the same error, so callers
  // always get a drawing.
  if (!text) throw new Failure(`File not found: ${path}`, 'FILE_NOT_FOUND');
  return text;
}

/** Which shapes of a symbol take other colours. */
export const symbolInfo: Page = (request) => {
  // Only elements with an id can be recoloured. Where an attribute is missing, black and full
  // opacity are reported, which are SVG's own defaults.
  const shapes = [...symbolOf(request).matchAll(/<\w+\b[^>]*\bid="([^"]+)"[^>]*>/g)].map(([tag, id]) => ({
    id,
    override: [
      { name: 'fill', value: /\sfill="([^"]*)"/.exec(tag)?.[1] ?? '#000000' },
      { name: 'fill-opacity', value: /\sfill-opacity="([^"]*)"/.exec(tag)?.[1] ?? '1' },
    ],
  }));
  return jsonAnswer({ svgOverrides: shapes.length ? { shape: oneOrList(shapes) } : {} });
};

/** A symbol in the wanted size and colours. It stays an SVG: browsers show it sharp at any size. */
export const symbolImage: Page = (request) => {
  let text = symbolOf(request);
  for (const [shape, values] of request.params) {
    // Any parameter with a colon in its value is taken as changes for the shape of that name.
    // "fill:#112233;fill-opacity:0.5;" becomes two attributes, and the empty pair after the last
    // semicolon is filtered out.
    if (!values.includes(':')) continue;
    const pairs = values.split(';').map((pair) => pair.split(':'));
    const changes = Object.fromEntries(pairs.filter(([name, value]) => name && value));
    text = colouredSymbol(text, changes, shape);
  }
  for (const name of ['width', 'height']) {
    // A missing size becomes NaN, which is not above 0, so the symbol keeps that side as it was.
    const size = Number(request.get(name));
    if (size > 0)
      text = text.replace(/<svg(?:\s+(?:width)="[^"]*")?/, (start) => `${start} ${name}="${size}"`);
  }
  return image(text);
};

/** A picture file as it is. */
export const getImage: Page = (request) => {
  const path = request.need('file');
  // The stored base64 text is turned back into bytes for a PNG. A missing one goes on to the
  // symbol lookup, which raises the error for a file not found.
  const pixels = /\.png$/i.test(path) && symbolFile(request, path)?.text;
  return pixels
    ? { type: 'image/png', body: Buffer.from(pixels, 'base64') }
    : image(symbolOf(request, 'file'));
};
