import { listOf, type ServerJSON, type ServerRow } from '../../foundation/connection/types.ts';

/** The rows of an answer's root result. One row comes as an object and several as a list, which mean different things. */
export function rowsOfAnswer(answer: ServerJSON | null | undefined): { rows: ServerRow[]; isList: boolean } {
  const results = answer?.Response?.Results;
  const row = results?.RecordSet ? listOf(results.RecordSet)[0]?.Data?.Row : results?.Data?.Row;
  return { rows: listOf(row), isList: Array.isArray(row) };
}
