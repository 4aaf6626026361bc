import { QelEvent } from '../../foundation/events/event.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { Record } from '../../records/record.ts';
import type { OutputWriter, Passed, PipelineRecord, RecordProcessor } from './types.ts';

/**
 * Runs records through the processors into the writers, and ends with the output of the last writer. Where every step
 * answers at once, the chain has ended when `end` returns. It serves once.
 */
export class ProcessorChain {
  readonly onEnd = new QelEvent<any>();
  readonly onError = new QelEvent<unknown>();
  haveEndSignal = false;
  /** Records that have not left the writers yet. */
  numRecords = 0;
  /** All records that came in. */
  totalRecords = 0;
  errorOccurred = false;
  /** "ending": all records have left the writers, which are putting their output together. */
  private phase: 'under way' | 'ending' | 'ended' | 'failed' = 'under way';

  constructor(
    private readonly processors: readonly RecordProcessor[],
    private readonly outputWriters: readonly OutputWriter[],
  ) {}

  run(record: PipelineRecord): void {
    if (this.errorOccurred) return;
    this.numRecords++;
    this.totalRecords++;
    this.process(record, 0);
  }

  /** Does the same as a `run` for each, but lets processors that can take them all at once. */
  runAll(records: readonly PipelineRecord[]): void {
    if (this.errorOccurred) return;
    this.numRecords += records.length;
    this.totalRecords += records.length;
    let passed: readonly Passed[] = records;
    for (let position = 0; position < this.processors.length; position++) {
      passed = this.processTogether(passed, position);
      if (this.errorOccurred) return;
    }
    for (const record of passed) this.pass(record, this.processors.length);
  }

  /** Gives what the processor has passed on at once; the others go their way alone. */
  private processTogether(records: readonly Passed[], position: number): readonly Passed[] {
    try {
      const passed = this.processors[position].processAll?.(records);
      if (passed) return passed;
    } catch (failure) {
      this.failAt(position, failure);
      return [];
    }
    const passed: Passed[] = [];
    let isWithinCall = true;
    for (const record of records) {
      if (this.errorOccurred) break;
      this.process(record, position, (next) => {
        if (isWithinCall) passed.push(next);
        else this.pass(next, position + 1);
      });
    }
    isWithinCall = false;
    return passed;
  }

  private process(
    record: Passed,
    position: number,
    next = (passed: Passed) => this.pass(passed, position + 1),
  ): void {
    if (position === this.processors.length) {
      this.write(record);
      return;
    }
    try {
      this.processors[position].process(record, next);
    } catch (failure) {
      this.failAt(position, failure);
    }
  }

  private pass(record: Passed, position: number): void {
    if (!this.errorOccurred) this.process(record, position);
  }

  private write(record: Passed): void {
    const done = countDown(this.outputWriters.length, () => {
      this.numRecords--;
      this.completeWhenDone();
    });
    try {
      for (const writer of this.outputWriters) writer.process(record, done);
    } catch (failure) {
      this.fail(failure);
    }
  }

  /** No more records will come. */
  end(): void {
    this.haveEndSignal = true;
    this.signal([...this.processors, ...this.outputWriters], 0);
  }

  private signal(steps: readonly (RecordProcessor | OutputWriter)[], position: number): void {
    if (this.phase === 'failed') return;
    if (position === steps.length) {
      this.completeWhenDone();
      return;
    }
    try {
      steps[position].signal(this.totalRecords, (failure) => {
        if (failure) this.fail(failure);
        else this.signal(steps, position + 1);
      });
    } catch (failure) {
      this.fail(failure);
    }
  }

  private completeWhenDone(): void {
    if (this.numRecords !== 0 || !this.haveEndSignal || this.phase !== 'under way') return;
    this.phase = 'ending';
    try {
      const summary = new Record();
      for (const processor of this.processors) processor.summarize?.(summary);
      for (const processor of this.processors) processor.dispose?.();
      this.endWriters(summary);
    } catch (failure) {
      this.fail(failure);
    }
  }

  private endWriters(summary: Record): void {
    const { outputWriters } = this;
    const last = outputWriters[outputWriters.length - 1];
    let output: unknown;
    const finishOne = countDown(outputWriters.length, () => {
      if (this.phase === 'failed') return;
      this.phase = 'ended';
      this.onEnd._notify(output || '');
    });
    for (const writer of outputWriters) {
      writer.addSummary?.(summary);
      writer.end((written) => {
        if (writer === last) output = written;
        finishOne();
      });
    }
  }

  private failAt(position: number, failure: unknown): void {
    logError(position === 0 ? 'first rp error' : `Record processor ${position + 1} has failed`);
    logError(failure);
    this.fail(failure);
  }

  /**
   * Whatever else goes wrong afterwards, the caller hears of one failure, and of no end. Nor does it hear of a failure after
   * the end: steps are still signalled when the last record has left the writers.
   */
  private fail(failure: unknown): void {
    this.errorOccurred = true;
    if (this.phase === 'ended') logError(failure);
    if (this.phase === 'failed' || this.phase === 'ended') return;
    this.phase = 'failed';
    this.onError._notify(failure);
  }

  /** Ignores all further records, without a word. */
  setError(_error?: unknown): void {
    this.errorOccurred = true;
  }
}
