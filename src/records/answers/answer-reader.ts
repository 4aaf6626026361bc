import type {
  ServerAttribute,
  ServerElementType,
  ServerJSON,
  ServerLink,
  ServerResult,
  ServerResults,
  ServerRow,
} from '../../foundation/connection/types.ts';
import { listOf } from '../../foundation/connection/types.ts';
import { error } from '../../foundation/util/log.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { ValueMap } from '../field-table.ts';
import type { Record } from '../record.ts';
import { RecordSet } from '../record-set.ts';
import { RowReader } from './row-reader.ts';

const DEFAULT_KEY = '_QEL_ID';
const DEFAULT_NAME = 'QueryRecordSet';
const TRANSACTION_LINK = 'Qel.Sorbel.Links.TransactionLink';

/** The record sets of an answer, the root result first. Of a failed answer there is only its error. */
type AnswerRecordSets = RecordSet[] & { parseError?: any };

/** A result with the records that its rows became; a row that gave no record leaves a gap. */
interface ReadResult {
  name: string;
  rows: (ServerRow | null)[];
  records: (Record | undefined)[];
  /** The same by row, once links ask for it. */
  recordsByRow?: Map<ServerRow | null, Record | undefined>;
}

/** What the results of one answer share. */
interface Reading {
  keyFields: string[];
  /** The caller names no key fields: the default one numbers the rows. */
  isNumbered: boolean;
  resourceName?: string;
  /** The sets by name, in the order in which the names first appear. */
  sets: Map<string, RecordSet>;
}

/** Turns an answer of the data service, remote or on the device, into typed and linked record sets. */
export function JSON2RecordSet(
  answer: ServerJSON | ServerRow[] | null | undefined,
  keyFields?: string[] | string | null,
  resourceName?: string | null,
  schema?: { ElementType?: ServerElementType } | null,
): AnswerRecordSets {
  if (!answer || typeof answer !== 'object') return [];
  const givenKeys = listOf(keyFields);
  const isNumbered = givenKeys.length === 0 || (givenKeys.length === 1 && !givenKeys[0]);
  const reading: Reading = {
    // The list itself goes on to the sets and their records, which share it.
    keyFields: isNumbered ? [DEFAULT_KEY] : givenKeys,
    isNumbered,
    resourceName: resourceName || undefined,
    sets: new Map(),
  };
  if (Array.isArray(answer)) return [readBareRows(answer, reading, schema)];
  if (answer.error != null) return { parseError: answer.error } as unknown as AnswerRecordSets;

  const results = answer.Response?.Results;
  if (!results) return [];
  // A kept result only has its name there, and no list.
  const chained = Array.isArray(results.RecordSet) ? results.RecordSet : undefined;
  const isLinked = Boolean(chained || results.Schema?.RecordSet);
  const parts = chained ?? (results.Schema?.RecordSet ? flattenNested(results) : [results]);
  const chainedSets = isLinked ? new ValueMap<RecordSet>() : undefined;
  const read = parts.map((result, position) => readResult(result, position, reading, chainedSets));
  linkRecords(read, reading.sets);
  return [...reading.sets.values()];
}

function readResult(
  result: ServerResult,
  position: number,
  reading: Reading,
  chainedSets?: ValueMap<RecordSet>,
): ReadResult {
  const name =
    result.Resource || result.datasource || (position === 0 && reading.resourceName) || DEFAULT_NAME;
  const firstName = reading.sets.keys().next().value ?? name;
  const isFirst = name === firstName;
  const keyFields = isFirst ? reading.keyFields : [DEFAULT_KEY];
  const rows = listOf(result.Data?.Row);
  const attributes = listOf(result.Schema?.ElementType?.AttributeType);
  const reader = new RowReader({
    attributes,
    keyFields,
    // Linked rows that come without their key would all be one record.
    numbering: reading.isNumbered ? 'all' : isFirst ? 'none' : 'missing',
    resourceName: (position === 0 && reading.resourceName) || name,
    prepare: chainedSets && ((record) => record.setProperty('chainedRecordSets', chainedSets)),
  });
  const records = reader.read(rows);

  const columns = columnNames(attributes);
  if (reading.isNumbered && !columns.includes(keyFields[0])) columns.unshift(keyFields[0]);
  const set = setOf(records, keyFields, columns);
  const { xMin, yMin, xMax, yMax } = result;
  if (xMin) {
    set.bounds = new Bounds([]);
    set.bounds.setBounds(Number(xMin), Number(yMin), Number(xMax), Number(yMax));
  }
  reading.sets.set(name, set);
  if (chainedSets) chainedSets[name] = set;
  return { name, rows, records };
}

/** A set of the records that there are; gaps between them are left out. */
function setOf(records: (Record | undefined)[], keyFields?: string[], columns?: string[]): RecordSet {
  const set = new RecordSet(keyFields, columns);
  set.addRecordCollection(records.filter((record) => record !== undefined));
  return set;
}

function columnNames(attributes: ServerAttribute[]): string[] {
  return attributes.map(({ name }) => name);
}

/** Rows without an envelope. Their links are kept as they came. */
function readBareRows(
  rows: ServerRow[],
  { keyFields, isNumbered, resourceName = DEFAULT_NAME }: Reading,
  schema?: { ElementType?: ServerElementType } | null,
): RecordSet {
  const attributes = listOf(schema?.ElementType?.AttributeType);
  const reader = new RowReader({
    attributes,
    keyFields,
    numbering: isNumbered ? 'all' : 'none',
    resourceName,
    prepare(record, { Link }) {
      if (!Array.isArray(Link)) return;
      record.setProperty('chainedRecordSets', Link);
      record.setProperty('link', Link);
    },
  });
  const records = reader.read(rows);
  const columns = columnNames(attributes);
  if (isNumbered && !columns.includes(keyFields[0])) columns.push(keyFields[0]);
  return setOf(records, keyFields, columns);
}

/** Turns rows that are nested in the rows of the root into one result per resource, the root first. */
function flattenNested(results: ServerResults): ServerResult[] {
  const schemas = new Map(listOf(results.Schema?.RecordSet).map((schema) => [schema.Resource, schema]));
  const linkedRows = new Map<string, ServerRow[]>();
  const walk = (rows: ServerRow[]) => {
    for (const row of rows) {
      for (const link of listOf(row?.Link)) {
        link.ToResource = link.Resource;
        const children = listOf(link.Row);
        walk(children);
        const resource = String(link.Resource);
        const flat = linkedRows.get(resource);
        if (flat) flat.push(...children);
        else linkedRows.set(resource, [...children]);
      }
    }
  };
  const rootRows = listOf(results.Data?.Row);
  walk(rootRows);

  const resultOf = (resource: string | undefined, rows: ServerRow[]): ServerResult => ({
    Resource: resource,
    Data: { Row: rows },
    Schema: schemas.get(resource ?? ''),
  });
  const { xMin, yMin, xMax, yMax } = results;
  const root = { ...resultOf(results.Data?.Resource, rootRows), xMin, yMin, xMax, yMax };
  return [root, ...[...linkedRows].map(([resource, rows]) => resultOf(resource, rows))];
}

/** Stores on each record the sets of the records that its row links to. */
function linkRecords(results: ReadResult[], sets: Map<string, RecordSet>): void {
  const resultsByName = new Map(results.map((result) => [result.name, result]));
  for (const { rows, records } of results) {
    rows.forEach((row, i) => {
      const record = records[i];
      if (!row?.Link || !record) return;
      try {
        for (const link of listOf(row.Link)) linkRecord(record, link, resultsByName, sets);
      } catch (failure) {
        error(failure);
      }
    });
  }
}

function linkRecord(
  record: Record,
  link: ServerLink,
  results: Map<string, ReadResult>,
  sets: Map<string, RecordSet>,
): void {
  const targetName = link.Class === TRANSACTION_LINK ? link.Name : link.ToResource;
  const target = results.get(String(targetName));
  const targetSet = sets.get(String(targetName));
  if (!target || !targetSet || link.Name === link.ToResource) return;
  if (link.value == null && !link.Row) return;

  const linked =
    link.value == null
      ? recordsOfRows(listOf(link.Row), target, targetSet)
      : String(link.value)
          .split(',')
          .map((position) => target.records[Number.parseInt(position, 10)]);
  record.addLink(link.Name, setOf(linked), true);
}

/** Finds the records by the key of the rows, or by the rows themselves: not all have a key, or a place in the set. */
function recordsOfRows(rows: ServerRow[], target: ReadResult, targetSet: RecordSet): (Record | undefined)[] {
  const keyField = targetSet.getKeyFields()[0] ?? DEFAULT_KEY;
  target.recordsByRow ??= new Map(target.rows.map((row, i) => [row, target.records[i]]));
  const { recordsByRow } = target;
  return rows.map((row) => {
    const key = row[keyField];
    return (key != null && targetSet.getRecord(key)) || recordsByRow.get(row);
  });
}
