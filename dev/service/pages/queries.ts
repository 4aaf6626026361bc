/*
 * Answers requests for records by condition, key, geometry or point, with linked records where
 * they are asked for. queryOf reads the request into a RecordQuery, and answerQuery adds the
 * ground tests and any key condition, then picks one way of answering: a kept result, a linked
 * answer, buckets or plain JSON. For links, follow searches one resource after another and notes
 * which rows belong together by their positions. linkedAnswer writes these sets side by side or
 * nested, so the order of rows must not change once positions are noted.
 */
import type { Database, Row } from '../database.ts';
import { Failure } from '../failure.ts';
import {
  asText,
  bufferOf,
  byDistance,
  type FoundRecords,
  findRecords,
  groundTests,
  type RecordQuery,
  resultOf,
  rowAsTexts,
  schemaOf,
  splitOutsideBrackets,
} from '../records.ts';
import { jsonAnswer, oneOrList, type Page, type ServiceRequest } from '../request.ts';
import { pointShape } from '../shapes.ts';
import { bucketAnswer } from './buckets.ts';
import { keepResult } from './cached-results.ts';

/** What a request asks of one resource, apart from where its rows must lie. */
function queryOf(request: ServiceRequest): RecordQuery {
  // Gives NaN for a text that does not start with a number; each use below has to deal with that.
  const whole = (value: string | undefined) => (value === undefined ? undefined : Number.parseInt(value, 10));
  const maxRecords = whole(request.get('maxRecords'));
  // A recordFrom that is missing, unreadable or negative becomes 0. An unreadable maxRecords
  // counts as not given.
  return {
    resource: request.path(request.need('datasource', 'layer')),
    fields: request.get('fields'),
    filters: [
      // An encoded query writes "any text" in this way.
      request.get('isEncoded') === 'true'
        ? request.get('query')?.replaceAll('._-', '%')
        : request.get('query'),
      request.get('subquery'),
    ],
    orderBy: request.get('orderBy'),
    sortDir: request.get('sortDir'),
    recordFrom: Math.max(0, whole(request.get('recordFrom')) || 0),
    maxRecords: Number.isNaN(maxRecords) ? undefined : maxRecords,
    versionId: request.versionId,
    time: request.get('viewInTime'),
    returnGeoType: request.get('returnGeoType'),
  };
}

/**
 * The schema is left out only for the word "false", in any letter case.
 */
const withSchema = (request: ServiceRequest) => request.get('showSchema')?.toLowerCase() !== 'false';

async function answerQuery(request: ServiceRequest, changes: Partial<RecordQuery> = {}) {
  const database = await request.world.database();
  // The changes come last, so that the filters of a key request replace those read from the query.
  const query: RecordQuery = { ...queryOf(request), ground: groundTests(database, request), ...changes };
  // The order of these checks matters: a request to cache is handed over before links or output is
  // looked at, and links go before output.
  if (request.get('cache')?.toLowerCase() === 'true') return keepResult(database, request, query);
  const links = request.get('links');
  if (links) return linkedAnswer(database, request, query, links);
  const found = findRecords(database, query);
  if (request.get('output')?.toLowerCase() === 'bds') return bucketAnswer(database, found);
  return jsonAnswer({ Response: { status: 'success', Results: resultOf(found, withSchema(request)) } });
}

/** GetQuery, and GetByGeometry, whose rows must touch the geometry of the request. */
export const getQuery: Page = (request) => answerQuery(request, keysOf(request));

export const getByGeometry: Page = (request) => {
  // The value is not used here. The call only demands that one of the three is there, while
  // groundTests gets the whole request.
  request.need('geo', 'inGeo', 'inclusionGeometries');
  return answerQuery(request);
};

/** The key condition stands in place of the query. */
export const getByKey: Page = (request) => {
  request.need('keyName');
  return answerQuery(request, keysOf(request));
};

function keysOf(request: ServiceRequest): Partial<RecordQuery> {
  const keyName = request.get('keyName');
  const keyValue = request.params.get('keyvalue');
  // Without both parts there is no key condition, and the request's own query stays in force. An
  // empty keyValue differs from a missing one, as only undefined is tested.
  if (!keyName || keyValue === undefined) return {};
  // These filters replace the whole list of queryOf, so the query drops out and the subquery
  // stays.
  return { keyName, keyValue, filters: [request.get('subquery')] };
}

/** What lies at a point, the nearest first. */
export const identify: Page = async (request) => {
  const database = await request.world.database();
  const point = pointShape(Number(request.need('long')), Number(request.need('lat')));
  const query = queryOf(request);
  // The key field is added to the wanted fields: "APN" with the key "_QEL_ID" asks for
  // "APN,_QEL_ID". The point is one more ground test beside those of the request.
  const found = findRecords(database, {
    ...query,
    fields: [query.fields ?? '*', request.get('keyField') ?? ''].join(','),
    ground: [{ shapes: [point], metres: bufferOf(request) }, ...groundTests(database, request)],
  });
  // Puts the rows that the search gave into order of distance, in place of the order that it gave
  // them.
  found.rows = byDistance(database, found, point);
  return jsonAnswer({ Response: { status: 'success', Results: resultOf(found) } });
};

// Linked records.

interface LinkDefinition {
  /**
   * The member names are in lower case because readLinks lowers them, so FromKey and fromkey mean
   * the same.
   */
  class: string;
  to: string;
  fromkey: string;
  tokey: string;
  rtable?: string;
  rquery?: string;
  rtype?: string;
  query?: string;
  maxrecords?: string | number;
  orderby?: string;
  sortdir?: string;
}

interface LinkedSet {
  found: FoundRecords;
  /** Links of a row, by the row's position. */
  links: Map<number, { name: string; to: LinkedSet; positions: number[] }[]>;
}

function readLinks(text: string, request: ServiceRequest): Map<string, LinkDefinition> {
  let links: Record<string, Record<string, any>>;
  try {
    links = JSON.parse(text);
  } catch {
    throw new Failure('Link format is incorrect');
  }
  return new Map(
    Object.entries(links).map(([name, members]) => {
      // Only the names of members are lowered; the values keep their case.
      const link = Object.fromEntries(
        Object.entries(members).map(([key, value]) => [key.toLowerCase(), value]),
      );
      // Records that a link table joins are known by their ids.
      if (link.rtable) {
        // Fills in only what is missing, and must happen before the check below, which demands
        // both keys.
        link.fromkey ??= '_QEL_ID';
        link.tokey ??= '_QEL_ID';
        link.rtable = request.path(String(link.rtable));
      }
      if (!link.class || !link.to || !link.fromkey || !link.tokey)
        throw new Failure('Missing required params!');
      // The link's name is lowered too, since follow looks it up by the lowered name from the
      // field list.
      return [
        name.toLowerCase(),
        { ...link, to: request.path(String(link.to)) } as unknown as LinkDefinition,
      ];
    }),
  );
}

/** Name of a link group of the field list, and the fields inside its brackets. */
function linkGroups(fields: string): { name: string; fields: string }[] {
  // "APN,Owners(OWNER_NAME)" gives one group, named Owners, with the fields "OWNER_NAME". Cutting
  // at the last closing bracket keeps inner groups whole: "A(x,B(y))" gives "x,B(y)", which the
  // next level takes apart.
  return splitOutsideBrackets(fields)
    .filter((item) => item.includes('('))
    .map((item) => ({
      name: item.slice(0, item.indexOf('(')).trim(),
      fields: item.slice(item.indexOf('(') + 1, item.lastIndexOf(')')),
    }));
}

/**
 * The counterpart of linkGroups: the same example gives "APN".
 */
const plainFields = (fields: string) =>
  splitOutsideBrackets(fields)
    .filter((item) => !item.includes('('))
    .join(',');

/** All values of a field among the rows, each once. */
const valuesOf = (rows: Row[], field: string) => [
  ...new Set(rows.map((row) => asText(row[field], 'string')).filter(Boolean)),
];

/** Fields of the link table itself have this before their names. */
const OF_RELATION = 'RL.';

/**
 * From "_QEL_ID,RL.KEY2" this gives KEY2 alone, without its prefix, as the link table knows it.
 */
const relationFields = (fields: string) =>
  splitOutsideBrackets(fields)
    .filter((field) => field.startsWith(OF_RELATION))
    .map((field) => field.slice(OF_RELATION.length));

/** One row for each link, with what the link table says of it. Gives the key of the record that each belongs to. */
function joinRelations(found: FoundRecords, relations: FoundRecords, toKey: string): string[] {
  // If several records share a key, the last one stands for it.
  const partners = new Map(found.rows.map((row) => [asText(row[toKey], 'string'), row]));
  // A link whose record was not found, for instance because the link's query left it out, gets no
  // row.
  const linked = relations.rows.filter((relation) => partners.has(String(relation.KEY2)));
  const own = relations.fields.map((field) => ({ ...field, name: `${OF_RELATION}${field.name}` }));
  found.rows = linked.map((relation) => {
    // A copy, since one record may have several links and each row needs its own RL. values.
    const row: Row = { ...partners.get(String(relation.KEY2)) };
    for (const { name } of relations.fields) row[`${OF_RELATION}${name}`] = relation[name];
    return row;
  });
  found.fields = [...found.fields, ...own];
  // The number of rows is now that of the links, so the total of the search no longer holds.
  found.total = found.rows.length;
  // In the same order as the new rows: the key at position k belongs to row k, which follow relies
  // on.
  return linked.map((relation) => String(relation.KEY1));
}

/**
 * Searches the resource of a query, then calls itself for each link group with the fields inside
 * its brackets. Each level has fewer brackets left, so this ends even if two definitions point at
 * each other.
 */
function follow(
  database: Database,
  query: RecordQuery,
  definitions: Map<string, LinkDefinition>,
): { root: LinkedSet; all: LinkedSet[] } {
  const fields = query.fields ?? '*';
  const groups = linkGroups(fields);
  // A group without a definition gives an empty text here and is refused in the loop below.
  const keys = groups.map((group) => definitions.get(group.name.toLowerCase())?.fromkey ?? '');
  // The keys are read even when they were not asked for, because rows are matched by them. If only
  // groups were asked for, _QEL_ID stands in for the plain fields.
  const wanted = [plainFields(fields) || '_QEL_ID', ...keys].join(',');
  const root: LinkedSet = { found: findRecords(database, { ...query, fields: wanted }), links: new Map() };
  const all = [root];
  for (const group of groups) {
    const link = definitions.get(group.name.toLowerCase());
    if (!link) throw new Failure('Missing required params!');
    // Finds a column in any letter case and gives the name by which the table knows it; rows are
    // read by that name.
    const column = (table: FoundRecords['table'], name: string) => {
      const known = table.columns.get(name.toUpperCase());
      if (!known) throw new Failure(`There is no field "${name}"`);
      return known;
    };
    const fromKey = column(root.found.table, link.fromkey);
    // Each pair holds a value on this side and the value it leads to. In a plain key link both are
    // the same.
    let pairs = valuesOf(root.found.rows, fromKey).map((value) => [value, value]);
    const kind = link.class.toUpperCase();
    let relations: FoundRecords | undefined;
    if (kind === 'QEL.SORBEL.LINKS.RLINK') {
      if (!link.rtable) throw new Failure('Missing RTable!');
      // Fetches only the links that start from rows already found, narrowed by the link's own two
      // conditions.
      relations = findRecords(database, {
        resource: link.rtable,
        fields: `KEY1,KEY2,${relationFields(group.fields).join(',')}`,
        keyName: 'KEY1',
        keyValue: pairs.map(([key]) => key).join(','),
        filters: [link.rquery, link.rtype],
        maxRecords: -1,
      });
      // Now the sides differ: links from 0_1 to 0_3 and 0_5 give the pairs [0_1, 0_3] and [0_1,
      // 0_5].
      pairs = relations.rows.map((row) => [String(row.KEY1), String(row.KEY2)]);
    } else if (kind !== 'QEL.SORBEL.LINKS.KEYLINK') {
      throw new Failure(`Linking Type ${kind} is currently not supported!`);
    }
    const toKey = column(database.needTable(link.to), link.tokey);
    // The target's key is added to the fields for the matching below. A maxrecords that is
    // missing, 0 or unreadable becomes -1.
    const below = follow(
      database,
      {
        resource: link.to,
        fields: `${group.fields},${toKey}`,
        keyName: toKey,
        // Without a value to link by, nothing is linked.
        keyValue: pairs.map(([, key]) => key).join(',') || '\u0000',
        filters: [link.query],
        maxRecords: Number(link.maxrecords ?? -1) || -1,
        orderBy: link.orderby,
        sortDir: link.sortdir,
      },
      definitions,
    );
    // Adds the linked set together with all sets below it, so each set stands before those that it
    // links to.
    all.push(...below.all);
    // When fields of the link table are wanted, a record needs one row per link, as the same
    // record may be described differently in each.
    if (relations && relationFields(group.fields).length) {
      const keys = joinRelations(below.root.found, relations, toKey);
      root.found.rows.forEach((row, i) => {
        const positions = keys.flatMap((key, k) => (key === asText(row[fromKey], 'string') ? [k] : []));
        if (positions.length) root.links.set(i, [{ name: group.name, to: below.root, positions }]);
      });
      continue;
    }
    // Compares both sides as texts, so a number in one table can match a text in the other.
    root.found.rows.forEach((row, i) => {
      const partners = new Set(
        pairs.filter(([from]) => from === asText(row[fromKey], 'string')).map(([, to]) => to),
      );
      const positions = below.root.found.rows.flatMap((other, k) =>
        partners.has(asText(other[toKey], 'string')) ? [k] : [],
      );
      // A row without partners gets no entry, and therefore no Link in the answer.
      if (positions.length) {
        // Adds to the links that the row already has from earlier groups.
        root.links.set(i, [...(root.links.get(i) ?? []), { name: group.name, to: below.root, positions }]);
      }
    });
  }
  return { root, all };
}

function linkedAnswer(database: Database, request: ServiceRequest, query: RecordQuery, links: string) {
  const { root, all } = follow(database, query, readLinks(links, request));
  const nameOf = (set: LinkedSet) => set.found.table.resource.name;
  if (request.get('nested')?.toLowerCase() === 'true') {
    // Takes positions rather than rows, because the links of a row are kept under its position in
    // the set.
    const nest = (set: LinkedSet, positions: number[]): unknown =>
      oneOrList(
        positions.map((i) => {
          const own = rowAsTexts(set.found.rows[i], set.found.fields);
          const linked = (set.links.get(i) ?? []).map((link) => ({
            Name: link.name,
            Resource: nameOf(link.to),
            totalRecords: String(link.positions.length),
            Row: nest(link.to, link.positions),
          }));
          return linked.length ? { ...own, Link: oneOrList(linked) } : own;
        }),
      );
    // Data and Schema are written in another form for nested answers, so only the remaining
    // members of the result are kept.
    const { Data: _, Schema: __, ...counts } = resultOf(root.found);
    return jsonAnswer({
      Response: {
        status: 'success',
        Results: {
          Schema: { RecordSet: all.map((set) => ({ Resource: nameOf(set), ...schemaOf(set.found.fields) })) },
          Data: {
            Resource: nameOf(root),
            Row: nest(
              root,
              root.found.rows.map((_row, i) => i),
            ),
          },
          ...counts,
        },
      },
    });
  }
  // One result per set, the queried resource first. Each Link names its target and gives the
  // positions in that set, such as "0,1".
  const results = all.map((set) => {
    const rows = set.found.rows.map((row, i) => {
      const linked = (set.links.get(i) ?? []).map((link) => ({
        Name: link.name,
        ToResource: nameOf(link.to),
        value: link.positions.join(','),
      }));
      const own = rowAsTexts(row, set.found.fields);
      return linked.length ? { ...own, Link: oneOrList(linked) } : own;
    });
    // Data comes after the spread so that the rows with their links replace those of resultOf.
    return {
      ...resultOf(set.found, withSchema(request)),
      Data: rows.length ? { Row: oneOrList(rows) } : null,
    };
  });
  return jsonAnswer({ Response: { status: 'success', Results: { RecordSet: results } } });
}
