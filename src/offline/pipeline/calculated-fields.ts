/*
 * Computes derived fields in plain rows, with scripts taken from the attributes' metadata. The
 * constructor settles which fields to fill and which stored fields they need, and
 * `getRequiredFields` hands out the latter. `process` goes through `processAll` with a single row.
 * Rows are changed in place, so the objects passed on are those that came in.
 */
import { listOf, type ServerAttribute } from '../../foundation/connection/types.ts';
import { calculateRows } from '../../records/calculations.ts';
import { Record } from '../../records/record.ts';
import type { Passed, PlainRow, RecordProcessor } from './types.ts';

interface CalculatedFieldParameters {
  /** The names of the fields that are asked for. */
  calculatedFields?: string[] | string | null;
  _qel_?: {
    metadata?: { Schema?: { ElementType?: { AttributeType?: ServerAttribute | ServerAttribute[] } } };
  };
}

function recordOf(row: PlainRow): Record {
  const record = new Record();
  for (const [name, value] of Object.entries(row)) record.setByName(name, value);
  return record;
}

const namesIn = (text: unknown): string[] =>
  String(text ?? '')
    .split(',')
    .map((name) => name.trim())
    .filter((name) => name !== '');

/** Fills the fields of plain rows that aren't stored but derived from others by a script. */
export class CalculatedFieldProcessor implements RecordProcessor {
  readonly sourceFields: string[];
  /** In the order in which they were asked for: one may read those before it. */
  private readonly fields: { name: string; script: string }[] = [];

  constructor({ calculatedFields, _qel_ }: CalculatedFieldParameters) {
    const attributes = listOf(_qel_?.metadata?.Schema?.ElementType?.AttributeType);
    const wanted = Array.isArray(calculatedFields) ? calculatedFields : namesIn(calculatedFields);
    const sources = new Set<string>();
    for (const name of wanted) {
      // Letter case doesn't matter here, but the result is stored in capitals: asked for as
      // 'total', the field is written to `row.TOTAL`. Names without an attribute are skipped.
      const found = attributes.find((attribute) => attribute.name?.toUpperCase() === name.toUpperCase());
      if (!found) continue;
      this.fields.push({ name: name.toUpperCase(), script: String(found.script ?? '') });
      for (const source of namesIn(found.sourceFields)) sources.add(source);
    }
    this.sourceFields = [...sources];
  }

  getRequiredFields(callback: (fieldNames: string[]) => void): void {
    callback(this.sourceFields);
  }

  process(record: Passed, next: (record: Passed) => void): void {
    this.processAll([record]);
    next(record);
  }

  /**
   * Dropped records are null. They are not calculated but stay in the returned list, because the
   * chain counts them too: of `[row, null]` one is calculated and both are returned.
   */
  processAll(records: readonly Passed[]): Passed[] {
    const rows = records.filter((record) => record !== null) as PlainRow[];
    for (const { name, script } of this.fields) {
      // One field is written into all rows before the next script runs, so that a later script can
      // read it.
      const values = calculateRows(script, rows, recordOf);
      for (const [i, row] of rows.entries()) row[name] = values[i] ?? null;
    }
    return records as Passed[];
  }

  signal(_totalRecords: number, done: () => void): void {
    done();
  }
}
