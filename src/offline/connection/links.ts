import {
  isOwnRefusal,
  listOf,
  type RequestParameters,
  type ServerJSON,
  type ServerResult,
  type ServerRow,
} from '../../foundation/connection/types.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { fieldReplace, isGiven, outerParts } from '../../foundation/util/texts.ts';
import { canonicalParameters, LocalError } from './request.ts';

const KEY_LINK = 'QEL.SORBEL.LINKS.KEYLINK';
const RELATION_LINK = 'QEL.SORBEL.LINKS.RLINK';

/** Before the name of a field that the table of relations has. */
const OF_RELATION = 'RL.';

/** Asks the device for records. */
type Ask = (service: string, request: RequestParameters) => Promise<ServerJSON>;

/** One link of the request, with everything that it has to say. */
interface Link {
  name: string;
  kind: string;
  to: string;
  fromKey: string;
  toKey: string;
  fields: string[];
  definition: RequestParameters;
}

/** Which rows belong together, by their positions. */
type Pair = [from: number, to: number];

interface Linked {
  result: ServerResult;
  pairs: Pair[];
}

const isGroup = (item: string) => item.includes('(');
const groupName = (item: string) => item.slice(0, item.indexOf('(')).replace(/\s/g, '');
const groupFields = (item: string) =>
  outerParts(item.slice(item.indexOf('(') + 1, item.lastIndexOf(')')).replace(/\s/g, ''));

const rowsOf = (result: ServerResult): ServerRow[] => listOf(result.Data?.Row);

function withKeys(items: string[], keys: string[]): string {
  const fields = items.filter((item) => !isGroup(item) && !item.startsWith(OF_RELATION));
  return fields.includes('*') ? '*' : [...new Set([...fields, ...keys])].join();
}

/** What a key is told by: like all texts, keys are compared without regard to letter case. */
const keyOf = (value: unknown) => String(value).toLowerCase();

/** The different values of a field, as they are written. */
const valuesOf = (rows: ServerRow[], field: string): string[] => [
  ...new Set(
    rows
      .map((row) => row[field])
      .filter(isGiven)
      .map(String),
  ),
];

/** The positions of the rows by the key in a field; rows without one are left out. */
function positionsBy(rows: ServerRow[], field: string): Map<string, number[]> {
  const positions = new Map<string, number[]>();
  rows.forEach((row, i) => {
    if (!isGiven(row[field])) return;
    const key = keyOf(row[field]);
    const known = positions.get(key);
    if (known) known.push(i);
    else positions.set(key, [i]);
  });
  return positions;
}

function addLinks(
  rows: ServerRow[],
  positions: Map<number, number[]>,
  link: { Name: string; ToResource: string },
) {
  for (const [i, linked] of positions) {
    rows[i].Link = [...listOf(rows[i].Link), { ...link, value: linked.join() }];
  }
}

/** @param side 0 for the rows that the links start from, 1 for those that they lead to */
function partnersOf(pairs: Pair[], side: 0 | 1): Map<number, number[]> {
  const partners = new Map<number, number[]>();
  for (const pair of pairs) {
    const known = partners.get(pair[side]);
    if (known) known.push(pair[1 - side]);
    else partners.set(pair[side], [pair[1 - side]]);
  }
  return partners;
}

/** Takes away what was only read to find the links. */
function keepFields(rows: ServerRow[], items: string[]): void {
  const fields = items.filter((item) => !isGroup(item));
  if (fields.includes('*')) return;
  const unwanted = Object.keys(rows[0] ?? {}).filter((name) => name !== 'Link' && !fields.includes(name));
  for (const row of rows) for (const name of unwanted) delete row[name];
}

/** Whoever may not see the linked records, because their layer was taken away from him, gets the others all the same. */
function withoutWithheld(failure: Error, { to }: Link): Linked {
  if (!isOwnRefusal(failure.cause)) throw failure;
  logError(failure.cause);
  const result: ServerResult = { datasource: to.toLowerCase() };
  setRows(result, []);
  return { result, pairs: [] };
}

/** Answers a request whose field list names linked records: each link is a query of its own, joined here by hash. */
export class LinkedRequest {
  private readonly definitions: Map<string, RequestParameters>;

  constructor(
    private readonly ask: Ask,
    links: unknown,
    names: object | undefined,
  ) {
    this.definitions = new Map(
      Object.entries(readDefinitions(links)).map(([name, members]) => {
        const resolved = Object.entries(members ?? {}).map(([member, value]) => [
          member,
          typeof value === 'string' ? (fieldReplace(value, names) ?? value) : value,
        ]);
        return [name.replace(/\s/g, ''), canonicalParameters(Object.fromEntries(resolved))];
      }),
    );
  }

  async answer(service: string, request: RequestParameters): Promise<ServerJSON> {
    const { links: _, fields = '*', ...rest } = request;
    const items = outerParts(fields);
    const links = this.linksIn(items);
    const wanted = withKeys(
      items,
      links.map((link) => link.fromKey),
    );
    const root = await this.ask(service, { ...rest, fields: wanted });
    const { Data: _data, Schema: _schema, ...results } = root.Response.Results!;
    const sets = await this.follow(String(rest.datasource), links, items, root.Response.Results!);
    const total = sets.reduce((sum, set) => sum + (Number.parseInt(String(set.totalRecords), 10) || 0), 0);
    return {
      ...root,
      Response: { ...root.Response, Results: { ...results, RecordSet: sets, totalRecords: String(total) } },
    };
  }

  /** The links that the fields ask for, in the order of their definitions. */
  private linksIn(items: string[]): Link[] {
    const groups = new Map(
      items.filter(isGroup).map((item) => [groupName(item).toLowerCase(), groupFields(item)]),
    );
    const links: Link[] = [];
    for (const [name, definition] of this.definitions) {
      const fields = groups.get(name.toLowerCase());
      if (!fields) continue;
      groups.delete(name.toLowerCase());
      links.push(readLink(name, definition, fields));
    }
    if (groups.size > 0) throw new LocalError('Missing required params!');
    return links;
  }

  /** Gives the set itself, with the links in its rows, and behind it all that these lead to. */
  private async follow(
    fromTable: string,
    links: Link[],
    items: string[],
    from: ServerResult,
  ): Promise<ServerResult[]> {
    const rows = rowsOf(from);
    const below = await Promise.all(
      links.map(async (link) => {
        const nested = this.linksIn(link.fields);
        const { result, pairs } = await this.find(fromTable, link, nested, rows).catch((failure) =>
          withoutWithheld(failure, link),
        );
        const sets = await this.follow(link.to, nested, link.fields, result);
        addLinks(rowsOf(result), partnersOf(pairs, 1), { Name: fromTable, ToResource: fromTable });
        addLinks(rows, partnersOf(pairs, 0), { Name: link.name, ToResource: link.to.toLowerCase() });
        return sets;
      }),
    );
    const isBare = links.length === 0 || links.some(({ definition }) => definition.HideUnlinkedRows);
    if (!isBare) for (const row of rows) row.Link ??= null as any;
    keepFields(rows, items);
    return [from, ...below.flat()];
  }

  private async find(fromTable: string, link: Link, nested: Link[], rows: ServerRow[]): Promise<Linked> {
    const { definition, to, toKey, fromKey } = link;
    const from = positionsBy(rows, fromKey);
    const keys = valuesOf(rows, fromKey);
    const relations = link.kind === RELATION_LINK ? await this.relationsOf(fromTable, link, keys) : null;
    const partners = relations ? positionsBy(relations, 'KEY2') : from;
    const answer = await this.ask('getquery.aspx', {
      datasource: to,
      fields: withKeys(link.fields, [toKey, ...nested.map((inner) => inner.fromKey)]),
      keyName: toKey,
      keyValue: relations ? valuesOf(relations, 'KEY2') : keys,
      ...(definition.Query && { subquery: `(${definition.Query})` }),
      ...(definition.maxRecords && { maxRecords: definition.maxRecords }),
      ...(definition.orderBy && { orderBy: definition.orderBy, sortDir: definition.sortDir }),
    });
    const result = answer.Response.Results!;
    result.datasource ||= to.toLowerCase();
    const found = rowsOf(result);
    if (!relations) {
      return {
        result,
        pairs: found.flatMap((row, i) => (from.get(keyOf(row[toKey])) ?? []).map((f): Pair => [f, i])),
      };
    }
    // A record stands for each of its relations where these have something to tell.
    const relationFields = link.fields.filter((field) => field.startsWith(OF_RELATION));
    const pairs: Pair[] = [];
    const related: ServerRow[] = [];
    found.forEach((row, i) => {
      for (const position of partners.get(keyOf(row[toKey])) ?? []) {
        const relation = relations[position];
        if (relationFields.length > 0) {
          const own = relationFields.map((field) => [field, relation[field.slice(OF_RELATION.length)]]);
          related.push({ ...row, ...Object.fromEntries(own) });
        }
        const place = relationFields.length > 0 ? related.length - 1 : i;
        for (const f of from.get(keyOf(relation.KEY1)) ?? []) pairs.push([f, place]);
      }
    });
    if (relationFields.length > 0) setRows(result, related);
    return { result, pairs };
  }

  /** The rows of the relation table that lead from these keys to records of the other table. */
  private async relationsOf(fromTable: string, link: Link, keys: string[]): Promise<ServerRow[]> {
    const { definition, fields } = link;
    if (!definition.RTable) throw new LocalError('Missing RTable!');
    const conditions = [
      `UPPER(RESOURCE1) = ${textLiteral(fromTable.toUpperCase())}`,
      `KEYTYPE1 LIKE ${textLiteral(`%${link.fromKey}%`)}`,
      `UPPER(RESOURCE2) = ${textLiteral(link.to.toUpperCase())}`,
      `KEYTYPE2 LIKE ${textLiteral(`%${link.toKey}%`)}`,
      ...[definition.RQuery, definition.rtype].filter(Boolean).map((condition) => `(${condition})`),
    ];
    const own = fields.filter((field) => field.startsWith(OF_RELATION));
    const answer = await this.ask('getquery.aspx', {
      datasource: String(definition.RTable),
      fields: ['KEY1', 'KEY2', ...own.map((field) => field.slice(OF_RELATION.length))].join(),
      keyName: 'KEY1',
      keyValue: keys,
      subquery: conditions.join(' and '),
    });
    return rowsOf(answer.Response.Results!);
  }
}

function readDefinitions(links: unknown): { [name: string]: RequestParameters } {
  try {
    const definitions = typeof links === 'string' ? JSON.parse(links) : links;
    if (typeof definitions === 'object' && definitions !== null) return definitions;
  } catch {
    // Said below, as for anything else that is no list of links.
  }
  throw new LocalError('Link format is incorrect');
}

function readLink(name: string, definition: RequestParameters, fields: string[]): Link {
  const { Class, To, FromKey, ToKey } = definition;
  // Forms ask in this way for the relations of a record, and name no keys.
  const usualKey = fields.some((field) => field.startsWith(OF_RELATION)) ? '_QEL_ID' : undefined;
  const [fromKey, toKey] = [FromKey ?? usualKey, ToKey ?? usualKey];
  if (!Class || !To || !fromKey || !toKey) throw new LocalError('Missing required params!');
  const kind = String(Class).toUpperCase();
  if (kind !== KEY_LINK && kind !== RELATION_LINK) {
    throw new LocalError(`Linking Type ${kind} is currently not supported!`);
  }
  return {
    ...{ name, kind, fields, definition, to: String(To) },
    fromKey: String(fromKey).toUpperCase(),
    toKey: String(toKey).toUpperCase(),
  };
}

function setRows(result: ServerResult, rows: ServerRow[]): void {
  result.Data = { Row: rows.length > 1 ? rows : (rows[0] ?? null) };
  result.recordTo = String(rows.length - 1);
  result.totalRecords = String(rows.length);
}
