import type { Record } from '../../records/record.ts';

/** Values by column name, as the device's database gives them. */
export interface PlainRow {
  [column: string]: any;
}

export type PipelineRecord = PlainRow | Record;

/** Null stands for a record that was dropped; it goes to the end of the chain like any other. */
export type Passed = PipelineRecord | null;

/** One step of a chain. Each continuation is called exactly once, at once or later. */
export interface RecordProcessor {
  process(record: Passed, next: (record: Passed) => void): void;
  /**
   * Does the same for many records in one go, for steps that are much faster that way. Gives one record or null for
   * each, in their order, or nothing when it can't answer at once.
   */
  processAll?(records: readonly Passed[]): Passed[] | undefined;
  /** No more records will come. What was held back is passed on before `done`, which may tell what went wrong. */
  signal(totalRecords: number, done: (failure?: unknown) => void): void;
  getRequiredFields(callback: (fieldNames: string[]) => void): void;
  dispose?(): void;
  summarize?(summary: Record): void;
}

/** Builds a result of the records that have passed all steps. */
export interface OutputWriter {
  process(record: Passed, done: (record: Passed) => void): void;
  signal(totalRecords: number, done: (failure?: unknown) => void): void;
  addSummary?(summary: Record): void;
  end(callback: (output: any) => void): void;
  writeError?(callback?: () => void): void;
}
