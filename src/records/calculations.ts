import { compileScript, type Script } from '../platform/scripts/script-host.ts';
import type { Record } from './record.ts';

const FIELD_READ = /record\.val\('([^']*)'\)/g;

/** The script of a calculated field: an expression or a body that reads other fields through `record.val('NAME')`. */
class Calculation {
  /** The fields that the script reads, in the order of the places; names may repeat. */
  readonly fields: string[];
  /** Whether the script needs no more of the record than the values of these fields. */
  readonly readsFieldsOnly: boolean;
  private script: Script | undefined;
  private failure: unknown;

  constructor(private readonly text: string) {
    this.fields = Array.from(text.matchAll(FIELD_READ), (read) => read[1]);
    this.readsFieldsOnly = !/\brecord\b/.test(text.replace(FIELD_READ, ''));
  }

  readonly run = (record: Record): unknown => this.compile().run(record);

  runRows(rows: readonly { [field: string]: unknown }[]): unknown[] {
    return this.compile().runRows(rows);
  }

  private compile(): Script {
    if (this.failure) throw this.failure;
    try {
      this.script ??= compileScript(this.text, ['record']);
      return this.script;
    } catch (failure) {
      // A text that can't be read won't get better; a script host that is still loading will.
      if (((failure as Error).cause as Error | undefined)?.name === 'SyntaxError') this.failure = failure;
      throw failure;
    }
  }
}

const calculations = new Map<string, Calculation>();

function calculationFor(text: string): Calculation {
  let calculation = calculations.get(text);
  if (!calculation) {
    calculation = new Calculation(text);
    calculations.set(text, calculation);
  }
  return calculation;
}

/** The names of the fields that a script reads as `record.val('NAME')`. */
export function baseFieldsIn(script: string): string[] {
  return calculationFor(script).fields;
}

/** What takes a record and gives the value of the calculated field. It fails when the script does. */
export function calculationOf(script: string): (record: Record) => unknown {
  return calculationFor(script).run;
}

/**
 * Recalculates the same calculated fields of many records, as `refresh` does for one. Scripts that only read fields
 * run over all records at once.
 */
export function refreshTogether(records: Record[], scripts: Map<string, string>): void {
  const done = new Set<string>();
  for (const [name, text] of scripts) {
    const calculation = calculationFor(text);
    const isBatch =
      calculation.readsFieldsOnly &&
      calculation.fields.every((field) => !scripts.has(field) || done.has(field));
    if (isBatch) calculateBatch(name, calculation, records);
    else for (const record of records) record.updateCalculatedField(name, true);
    done.add(name);
  }
}

/**
 * The values of a calculated field for plain rows, in their order; null where the script fails. A script that does more
 * than read fields gets a record made of the row.
 */
export function calculateRows(
  script: string,
  rows: readonly { [field: string]: unknown }[],
  recordOf: (row: { [field: string]: unknown }) => Record,
): unknown[] {
  const calculation = calculationFor(script);
  const tryToGive = <Result>(work: () => Result): Result | null => {
    try {
      return work();
    } catch {
      return null;
    }
  };
  const together = calculation.readsFieldsOnly && tryToGive(() => calculation.runRows(rows));
  return together || rows.map((row) => tryToGive(() => calculation.run(recordOf(row))));
}

function calculateBatch(name: string, calculation: Calculation, records: Record[]): void {
  const ready = records.filter((record) => record._hasBaseFields(name));
  let results: unknown[] | undefined;
  try {
    results = calculation.runRows(ready.map((record) => record._fieldArray));
  } catch {
    // Then each record is on its own.
  }
  ready.forEach((record, i) => {
    // No result may be a failure, which leaves a value that was there: only a run of its own can tell.
    const isCertain = results && (results[i] != null || record._fieldArray[name] == null);
    if (isCertain) record._takeCalculated(name, results![i]);
    else record.updateCalculatedField(name, true);
  });
}
