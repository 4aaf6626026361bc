/*
 * Turns the parameters of a request into SQL, and the rows found into the texts of an answer.
 * `groundTests` reads where rows must lie; `findRecords` joins keys, filters, time or edit version
 * and ground into one condition and loads a page; `resultOf` writes that page with its schema and
 * paging numbers. Ground is tested twice, roughly on boxes in SQL and then exactly on shapes.
 * `_SEQ_ID` ties the steps together: it fetches a row's shape and settles the order of rows that
 * are otherwise equal.
 */
import { type Field, STANDARD_FIELDS } from './county/resource.ts';
import type { Database, Row, Table, Value } from './database.ts';
import { Failure } from './failure.ts';
import { type Condition, quoted, readFilter } from './filter-text.ts';
import { oneOrList, type ServiceRequest } from './request.ts';
import {
  type Box,
  distanceBetween,
  innerPoint,
  isWithin,
  pointShape,
  readWkt,
  type Shape,
  writeWkt,
} from './shapes.ts';

/** A condition on the ground: rows that lie within the distance of any of the shapes, or of none of them. */
export interface GroundTest {
  shapes: Shape[];
  metres: number;
  isExcluding?: boolean;
}

export interface RecordQuery {
  resource: string;
  fields?: string;
  /** Filter expressions; all must hold. */
  filters?: (string | undefined)[];
  keyName?: string;
  keyValue?: string;
  ground?: GroundTest[];
  orderBy?: string;
  sortDir?: string;
  /**
   * Counted from 0, so 20 skips the first twenty rows.
   */
  recordFrom?: number;
  /** No limit when it is not positive. */
  maxRecords?: number;
  /**
   * Has no effect when `time` is given.
   */
  versionId?: string;
  /** The data as they stood at that time. */
  time?: string;
  /** Which geometry comes back: 0 none, 1 and 2 a point inside, else the whole. */
  returnGeoType?: string;
}

export interface FoundRecords {
  table: Table;
  fields: Field[];
  rows: Row[];
  from: number;
  total: number;
  /**
   * Covers the rows of this page only, not everything that `total` counts; null when none of them
   * has a box.
   */
  extent: Box | null;
}

const DEFAULT_MAXIMUM = 500;

export const fieldsOf = (table: Table): Field[] => [...table.resource.fields, ...STANDARD_FIELDS];

/** The fields that a list names, in its order; names that the resource lacks are passed over. */
function chooseFields(table: Table, list = '*'): Field[] {
  const all = fieldsOf(table);
  // A map keeps the first place of a name that is set twice: `NAME,*` gives NAME first and then
  // the other fields, without repeating it.
  const chosen = new Map<string, Field>();
  for (const name of splitOutsideBrackets(list)) {
    if (name === '*') for (const field of all) chosen.set(field.name, field);
    const field = all.find((candidate) => candidate.name.toUpperCase() === name.toUpperCase());
    if (field) chosen.set(field.name, field);
  }
  // A list without one known name falls back to the key fields.
  if (chosen.size) return [...chosen.values()];
  return all.filter((field) => table.resource.keyFields.split(',').includes(field.name));
}

/** Parts between commas; what stands in brackets stays whole. */
export function splitOutsideBrackets(list: string): string[] {
  // Brackets may be nested once: `A,F(B,G(C,D))` gives `A` and `F(B,G(C,D))`.
  return (list.match(/(?:[^,()]|\((?:[^()]|\([^()]*\))*\))+/g) ?? [])
    .map((part) => part.trim())
    .filter(Boolean);
}

function keyCondition(table: Table, keyName: string, keyValue: string): Condition {
  const names = keyName.split(',').map((name) => {
    const column = table.columns.get(name.trim().toUpperCase());
    if (!column) throw new Failure(`There is no field "${name}"`);
    return quoted(column);
  });
  // With several names, an entry holds a value for each, joined by ":". Names `A,B` and values
  // `1:2,3:4` become two pairs joined by OR, with the parameters 1, 2, 3, 4. With a single name, a
  // ":" is part of the value. Entries of the wrong length are dropped, and only when none is left
  // does the query fail.
  const entries = keyValue.split(',').map((entry) => (names.length > 1 ? entry.split(':') : [entry]));
  const fitting = entries.filter((entry) => entry.length === names.length);
  if (!fitting.length) throw new Failure('The key values do not fit the key names');
  // All keys travel as one JSON parameter, so the number of placeholders does not grow with them.
  if (names.length === 1) {
    return {
      sql: `${names[0]} IN (SELECT value FROM json_each(?))`,
      values: [JSON.stringify(fitting.flat())],
    };
  }
  const each = `(${names.map((name) => `${name} = ?`).join(' AND ')})`;
  return { sql: `(${fitting.map(() => each).join(' OR ')})`, values: fitting.flat() };
}

function orderOf(table: Table, { orderBy, sortDir }: RecordQuery): string {
  // Directions belong to names by position: `NAME,AGE` with `asc,desc` sorts by NAME, then by AGE
  // downwards. A missing direction means upwards.
  const directions = (sortDir ?? '').split(',');
  const parts = (orderBy ?? '').split(',').filter((name) => name.trim());
  const order = parts.map((name, i) => {
    const column = table.columns.get(name.trim().toUpperCase());
    if (!column) throw new Failure(`There is no field "${name}" to order by`);
    return `${quoted(column)}${/^\s*d/i.test(directions[i] ?? '') ? ' DESC' : ''}`;
  });
  // Without this last key, rows equal in all others could change places between two queries, and
  // pages could repeat or lose some.
  return [...order, '_SEQ_ID'].join(', ');
}

export function findRecords(database: Database, query: RecordQuery): FoundRecords {
  const table = database.needTable(query.resource);
  const fields = chooseFields(table, query.fields);
  const conditions: Condition[] = [];
  if (query.keyName && query.keyValue !== undefined) {
    conditions.push(keyCondition(table, query.keyName, query.keyValue));
  }
  for (const filter of query.filters ?? [])
    if (filter?.trim()) conditions.push(readFilter(filter, table.columns));
  // A time replaces the edit version: rows are then chosen by their dates alone.
  conditions.push(query.time ? rowsAt(query.time) : database.visibleRows(table, query.versionId));
  // Excluding tests cannot be narrowed by boxes, as a row whose box overlaps may still lie outside
  // the shape. They are left to `stands`.
  for (const test of query.ground ?? []) if (!test.isExcluding) conditions.push(boxCondition(test));

  const where = conditions.map((condition) => condition.sql).join(' AND ');
  // The placeholders have no names, so the values must follow in the same order as the conditions.
  const values: Value[] = conditions.flatMap((condition) => condition.values);
  const name = quoted(table.sqlName);
  const from = query.recordFrom ?? 0;
  // A negative maximum lifts the limit; a missing one means 500.
  const maximum =
    query.maxRecords && query.maxRecords < 0
      ? Number.MAX_SAFE_INTEGER
      : (query.maxRecords ?? DEFAULT_MAXIMUM);
  // Fields with a script are not read from the table; `rowAsTexts` writes an empty text for a
  // value that is not there.
  const stored = fields.filter((field) => !field.script).map((field) => quoted(field.name));
  // Read whatever fields were asked for, because `shapeOf` needs the number and `extentOf` the
  // box.
  const columns = [...stored, '_SEQ_ID', '_XMIN', '_YMIN', '_XMAX', '_YMAX'].join(', ');
  const order = orderOf(table, query);

  let rows: Row[];
  let total: number;
  if (query.ground?.length) {
    // Which rows really touch only shows on their shapes, so all that might are looked at.
    const keys = database.read(`SELECT _SEQ_ID FROM ${name} WHERE ${where} ORDER BY ${order}`, values);
    const hits = keys.filter((row) => stands(database.shapeOf(table, row._SEQ_ID as number), query.ground!));
    total = hits.length;
    // Only the wanted page is loaded in full: from 20 with a maximum of 10, hits 20 to 29. The
    // second query has to order again, since IN does not keep the order of its list.
    const page = JSON.stringify(hits.slice(from, from + maximum).map((row) => row._SEQ_ID));
    rows = database.read(
      `SELECT ${columns} FROM ${name} WHERE _SEQ_ID IN (SELECT value FROM json_each(?)) ORDER BY ${order}`,
      [page],
    );
  } else {
    rows = database.read(`SELECT ${columns} FROM ${name} WHERE ${where} ORDER BY ${order} LIMIT ? OFFSET ?`, [
      ...values,
      maximum,
      from,
    ]);
    // A page that is not full shows the total by itself: 7 rows from 40 on, with a maximum of 20,
    // make 47. A full page, or an empty one beyond the start, says nothing about the total and
    // needs a count.
    total =
      rows.length < maximum && (rows.length > 0 || from === 0)
        ? from + rows.length
        : (database.read(`SELECT count(*) AS total FROM ${name} WHERE ${where}`, values)[0].total as number);
  }
  // Without this parameter, GEOMETRY stays as the table holds it.
  if (query.returnGeoType && fields.some((field) => field.name === 'GEOMETRY')) {
    for (const row of rows)
      row.GEOMETRY = geometryText(database.shapeOf(table, row._SEQ_ID as number), query.returnGeoType);
  }
  return { table, fields, rows, from, total, extent: extentOf(rows) };
}

function geometryText(shape: Shape | null, kind: string): string | null {
  if (!shape || kind === '0') return null;
  return writeWkt(kind === '1' || kind === '2' ? pointShape(...innerPoint(shape)) : shape);
}

function rowsAt(time: string): Condition {
  const moment = new Date(time);
  if (Number.isNaN(moment.getTime())) throw new Failure(`"${time}" is no time`);
  // Cut to whole seconds, 12:00:00.750Z becoming 12:00:00Z, to be compared with the stored dates.
  // A row retired at exactly this moment no longer counts, while one created at it does.
  const at = `${moment.toISOString().slice(0, 19)}Z`;
  return {
    sql: '_HELD_BY IS NULL AND _CREATEDDATE <= ? AND (_RETIREDDATE IS NULL OR _RETIREDDATE > ?)',
    values: [at, at],
  };
}

function boxCondition({ shapes, metres }: GroundTest): Condition {
  // Widens the boxes in their own units; 800 metres give 0.01. This choice must let through every
  // row that `isWithin` would accept, for a row lost here is never tested on its shape.
  const room = metres / 80_000;
  const sql = shapes.map(() => '(_XMIN <= ? AND _XMAX >= ? AND _YMIN <= ? AND _YMAX >= ?)').join(' OR ');
  const values = shapes.flatMap(({ box }) => [box[2] + room, box[0] - room, box[3] + room, box[1] - room]);
  // Without shapes the condition is `0`, so a source that finds nothing lets no row through.
  return { sql: `(${sql || '0'})`, values };
}

function stands(shape: Shape | null, tests: GroundTest[]): boolean {
  // A row without a shape fails even when all tests are excluding, so any ground test drops it.
  if (!shape) return false;
  return tests.every(({ shapes, metres, isExcluding }) =>
    isExcluding
      ? !shapes.some((other) => isWithin(shape, other, metres))
      : shapes.some((other) => isWithin(shape, other, metres)),
  );
}

function extentOf(rows: Row[]): Box | null {
  let extent: Box | null = null;
  for (const row of rows) {
    // Rows without a box add nothing.
    if (typeof row._XMIN !== 'number') continue;
    const [west, south, east, north] = [row._XMIN, row._YMIN, row._XMAX, row._YMAX] as Box;
    extent = extent
      ? [
          Math.min(extent[0], west),
          Math.min(extent[1], south),
          Math.max(extent[2], east),
          Math.max(extent[3], north),
        ]
      : [west, south, east, north];
  }
  return extent;
}

/** Distance units: 1 miles, 2 kilometres, 3 metres, 4 feet. */
const METRES: Record<string, number> = { 1: 1609.344, 2: 1000, 3: 1, 4: 0.3048 };

export function bufferOf(request: ServiceRequest): number {
  const distance = Number(request.get('bufferDist', 'geoBufferDist') ?? 0);
  // A missing unit means metres, and an unknown one counts as metres too. 500 in unit 4 gives
  // 152.4; a distance that is negative or no number gives 0.
  return distance > 0 ? distance * (METRES[request.get('bufferUnit', 'geoBufferUnit') ?? '3'] ?? 1) : 0;
}

/** Shapes from WKT texts, one after the other, separated by ";" or "|". */
export function shapesFrom(text: string): Shape[] {
  return text
    .split(/[;|]/)
    .filter((part) => part.trim())
    .map((part) => {
      // One unreadable part fails the whole text, while blank parts, as after a closing ";", are
      // passed over.
      const shape = readWkt(part);
      if (!shape) throw new Failure(`"${part.slice(0, 40)}" is no geometry`);
      return shape;
    });
}

/** Shapes of the rows that a query address names. It is a query of this service, whatever host it speaks of. */
export function shapesFromSource(database: Database, request: ServiceRequest, address: string): Shape[] {
  const params = new Map<string, string>();
  // Without a "?" the index is -1, so the whole text is read as parameters.
  for (const [name, value] of new URLSearchParams(address.slice(address.indexOf('?') + 1))) {
    params.set(name.toLowerCase(), value);
  }
  // Shapes are fetched by `_SEQ_ID`, so one field is enough. The negative maximum matters: with
  // the standard one, shapes after the first 500 rows would be missing.
  const found = findRecords(database, {
    resource: request.path(params.get('datasource') ?? ''),
    fields: '_QEL_ID',
    filters: [params.get('query')],
    keyName: params.get('keyname'),
    keyValue: params.get('keyvalue'),
    ground: params.get('geo') ? [{ shapes: shapesFrom(params.get('geo')!), metres: 0 }] : undefined,
    maxRecords: -1,
    versionId: request.versionId,
  });
  return found.rows.flatMap((row) => database.shapeOf(found.table, row._SEQ_ID as number) ?? []);
}

/** Everything that a request says about where its rows must lie. */
export function groundTests(database: Database, request: ServiceRequest): GroundTest[] {
  // `findRecords` wants all of these to hold. The buffer widens only the shapes given directly,
  // not those from a source.
  const tests: GroundTest[] = [];
  const shapes = request.get('geo', 'inGeo', 'inclusionGeometries');
  if (shapes) tests.push({ shapes: shapesFrom(shapes), metres: bufferOf(request) });
  const source = request.get('inclusionGeoSource');
  if (source) tests.push({ shapes: shapesFromSource(database, request, source), metres: 0 });
  const excluded = request.get('exGeo', 'exclusionGeometries');
  if (excluded) tests.push({ shapes: shapesFrom(excluded), metres: 0, isExcluding: true });
  const excludedSource = request.get('exclusionGeoSource');
  if (excludedSource) {
    tests.push({ shapes: shapesFromSource(database, request, excludedSource), metres: 0, isExcluding: true });
  }
  return tests;
}

/** The nearest rows first. */
export function byDistance(database: Database, found: FoundRecords, shape: Shape): Row[] {
  // Each row must have a shape, as rows that passed a ground test do. Only the rows of the page at
  // hand are sorted, so a nearer one outside it stays unseen.
  const distance = (row: Row) =>
    distanceBetween(database.shapeOf(found.table, row._SEQ_ID as number)!, shape);
  return found.rows
    .map((row) => ({ row, away: distance(row) }))
    .sort((a, b) => a.away - b.away)
    .map(({ row }) => row);
}

// How the service writes rows: every value is a text.

export function asText(value: Value | undefined, type: Field['type']): string {
  if (value === null || value === undefined) return '';
  // Both 0 and the text `false` count as False.
  if (type === 'bool') return value && value !== 'false' ? 'True' : 'False';
  return String(value);
}

export function rowAsTexts(row: Row, fields: Field[]): Record<string, unknown> {
  const texts: Record<string, unknown> = {};
  for (const { name, type } of fields) texts[name] = asText(row[name], type);
  return texts;
}

export function schemaEntry({
  name,
  label,
  type,
  length,
  script,
  sourceFields,
}: Field): Record<string, unknown> {
  return {
    name,
    label: label ?? name,
    Datatype: { type },
    ...(length ? { length: String(length) } : {}),
    ...(script ? { script, sourceFields } : {}),
  };
}

export const schemaOf = (fields: Field[]) => ({
  ElementType: { AttributeType: oneOrList(fields.map(schemaEntry)) },
});

/** One result of an answer: rows, their description, and where this page stands among all that were found. */
export function resultOf(found: FoundRecords, withSchema = true): Record<string, unknown> {
  const { table, fields, rows, from, total, extent } = found;
  // With 500 rows from 500 on, of 1200 in all, the answer says 500 to 999 and next 1000. An empty
  // page says -1 twice and names no next one.
  const next = from + rows.length;
  return {
    Resource: table.resource.name,
    datasource: table.resource.name,
    ...(withSchema ? { Schema: schemaOf(fields) } : {}),
    Data: rows.length ? { Row: oneOrList(rows.map((row) => rowAsTexts(row, fields))) } : null,
    recordFrom: String(rows.length ? from : -1),
    recordTo: String(rows.length ? next - 1 : -1),
    totalRecords: String(total),
    ...(rows.length && next < total ? { recordNext: String(next) } : {}),
    ...(extent
      ? { xMin: String(extent[0]), yMin: String(extent[1]), xMax: String(extent[2]), yMax: String(extent[3]) }
      : {}),
  };
}
