import { listOf, type ServerJSON, type ServerRow } from '../../foundation/connection/types.ts';
import { xmlToObject } from '../../foundation/util/xml.ts';
import type { Record } from '../record.ts';
import { RecordSet } from '../record-set.ts';
import { JSON2RecordSet } from './answer-reader.ts';

/** A field that is computed on plain rows. */
interface CalculatedRowField {
  /** Names of the fields that the row must have, joined by ",". */
  fields?: string;
  /** Body of a function that reads the row as `record` and returns the value. */
  value: string;
}

/** The rows of an answer by the name of their source. They are the answer's own rows, not copies. */
export function getJSONRow(answer: ServerJSON | null | undefined): { [source: string]: ServerRow[] } {
  const results = answer?.Response?.Results;
  if (!results) return {};
  const rows = results.Data?.Row;
  if (rows || !results.RecordSet) return Object.fromEntries([[String(results.datasource), listOf(rows)]]);
  return Object.fromEntries(
    results.RecordSet.map(({ Resource, Data }) => [String(Resource), listOf(Data?.Row)]),
  );
}

/** The rows of an answer's root result. One row comes as an object and several as a list, which mean different things. */
export function rowsOfAnswer(answer: ServerJSON | null | undefined): { rows: ServerRow[]; isList: boolean } {
  const results = answer?.Response?.Results;
  const row = results?.RecordSet ? listOf(results.RecordSet)[0]?.Data?.Row : results?.Data?.Row;
  return { rows: listOf(row), isList: Array.isArray(row) };
}

/** Puts rows into the envelope of an answer. */
export function buildJsonResponse(
  resourceName: string,
  rows: ServerRow[] | ServerRow | null | undefined,
): ServerJSON {
  return {
    Response: {
      Results: {
        Data: rows ? { Row: rows } : null,
        datasource: resourceName,
        totalRecords: listOf(rows).length,
      },
    },
    status: 'success',
  };
}

/**
 * Computes the calculated fields that a plain row lacks and writes them into it. Fields whose base fields are
 * missing are left out.
 */
export function evaluateCalculatedFields(
  row: ServerRow | null | undefined,
  calculatedFields: { [name: string]: CalculatedRowField },
  keyFields?: string[] | null,
): ServerRow {
  const target = row ?? {};
  // No calculation sees the geometry, which would be read for nothing.
  const { GEOMETRY: geometry, ...values } = target;
  if (Object.hasOwn(target, 'GEOMETRY') && !geometry) values.GEOMETRY = geometry;
  const isMissing = ([name, { fields }]: [string, CalculatedRowField]) =>
    !Object.hasOwn(values, name) &&
    (!fields || fields.split(',').every((base) => Object.hasOwn(values, base)));
  const missing = Object.entries(calculatedFields).filter(isMissing);
  const record = missing.length ? recordOf(values, keyFields ?? ['_QEL_ID']) : undefined;
  if (!record) return target;

  for (const [name, { value }] of missing) record.val(name, null, `(function () { ${value}\n})()`);
  record.refresh();
  for (const [name] of missing) {
    if (!Object.hasOwn(target, name)) target[name] = record.val(name) ?? null;
  }
  return target;
}

function recordOf(row: ServerRow, keyFields: string[]): Record | undefined {
  const answer = new RecordSet(keyFields).toServerJSON();
  answer.Response.Results!.Data = { Row: row };
  return JSON2RecordSet(answer, keyFields)[0].getByIndex(0);
}

/** An XML answer in the shape of a JSON answer. */
export function serverXml2Json(document: Document): { [rootName: string]: any } {
  const root = document.documentElement;
  return { [root.nodeName]: xmlToObject(root) };
}
