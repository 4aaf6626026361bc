/*
 * Runs rows through a `ProcessorChain` with small made-up processors and real writers, and checks
 * what it announces. Many cases run twice, through `run` for each row and through `runAll`, since
 * both ways must give the same result. Apart from records held back on purpose, the steps answer
 * at once, so the outcome can be read as soon as `end` returns.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { loadPlanarLibrary } from '../../geometry/planar/planar.ts';
import { Record } from '../../records/record.ts';
import { ProcessorChain } from './processor-chain.ts';
import type { OutputWriter, Passed, PlainRow, RecordProcessor } from './types.ts';
import { CsvWriter, DefaultWriter, GeoJsonWriter, RecordSetWriter } from './writers.ts';

beforeAll(() => loadPlanarLibrary());

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/**
 * Answers everything at once unless `more` replaces a method. It has no `processAll`, so `runAll`
 * hands it the records one by one.
 */
function processor(work: (record: Passed) => Passed, more: Partial<RecordProcessor> = {}): RecordProcessor {
  return {
    process: (record, next) => next(work(record)),
    signal: (_total, done) => done(),
    getRequiredFields: (callback) => callback([]),
    ...more,
  };
}

/** Runs the rows, one by one or together, and gives what was announced by the time that `end` returned. */
function run(
  rows: PlainRow[],
  processors: RecordProcessor[] = [],
  writers: OutputWriter[] = [new DefaultWriter({ datasource: 'Parcels' })],
  together = false,
) {
  // The callbacks are added before the first row, because a failure can be announced while rows
  // still run. `output` is undefined when the chain has not ended by the return of `end`.
  const chain = new ProcessorChain(processors, writers);
  const ended = vi.fn();
  const failed = vi.fn();
  chain.onEnd.addCallback((output) => ended(output));
  chain.onError.addCallback((failure) => failed(failure));
  if (together) chain.runAll(rows);
  else for (const row of rows) chain.run(row);
  chain.end();
  return { chain, ended, failed, output: ended.mock.calls[0]?.[0] };
}

/**
 * An odd row is passed on as null, not withheld: the chain ends only when each record that came in
 * has left the writers.
 */
const even = processor((record) => ((record as PlainRow | null)?.N % 2 === 0 ? record : null));
const A = { N: 1 };
const B = { N: 2 };
const C = { N: 4 };

// `recordTo` is the index of the last kept row, so two kept rows give '1' with a total of '2', and
// none gives '-1'. A single row stands alone instead of in a list.
test.each([
  ['none', [], null, '', '-1', '0'],
  ['only dropped ones', [A], null, '', '-1', '0'],
  ['one', [A, B], B, 'Parcels', '0', '1'],
  ['several', [A, B, C], [B, C], 'Parcels', '1', '2'],
])('of %s the answer is as the data service gives it', (_what, rows, Row, datasource, recordTo, total) => {
  for (const together of [false, true]) {
    const { output } = run(rows, [even], undefined, together);
    expect(output.Response).toMatchObject({
      status: 'success',
      Results: { Data: { Row }, datasource, recordTo, totalRecords: total },
    });
  }
});

// B and C get through while A is held, so one record is still open when `end` returns. Releasing A
// sends it on alone to `even`, which drops it, and only then does the chain end. The signal has
// already counted all three.
test('a record that is held back is waited for, and the last writer has the word', () => {
  let release = () => {};
  const signalled = vi.fn();
  const slow = processor((record) => record, {
    process: (record, next) => {
      if (record === A) release = () => next(record);
      else next(record);
    },
    signal: (total, done) => {
      signalled(total);
      done();
    },
    dispose: vi.fn(),
  });
  for (const together of [false, true]) {
    const csv = new CsvWriter({ fields: 'N' });
    const { ended } = run([A, B, C], [slow, even], [new DefaultWriter(), csv], together);
    expect(ended).not.toHaveBeenCalled();
    release();
    expect(ended.mock.calls).toEqual([['N\n"2"\n"4"\n']]);
  }
  expect(signalled.mock.calls).toEqual([[3], [3]]);
  expect(slow.dispose).toHaveBeenCalledTimes(2);
});

const broken = () => {
  throw new Error('broken');
};

// A failure may be thrown or, as in the late signal, handed to `done`. The clean-up runs after the
// last record has left the writers but before they end, so its failure still prevents the end.
test.each([
  ['the first processor', [processor(broken)], undefined],
  ['a later processor', [even, processor(broken)], undefined],
  ['the signal', [processor((record) => record, { signal: broken })], undefined],
  [
    'a late signal',
    [processor((r) => r, { signal: (_total, done) => done(new Error('broken')) })],
    undefined,
  ],
  ['the clean-up', [processor((record) => record, { dispose: broken })], undefined],
  ['a writer', [], [Object.assign(new DefaultWriter(), { process: broken })]],
  ['the end of a writer', [], [Object.assign(new DefaultWriter(), { end: broken })]],
])('a failure of %s is told once, and nothing ends as if it had gone well', (_who, processors, writers) => {
  for (const together of [false, true]) {
    const { ended, failed, chain } = run([A, B, C], processors, writers, together);
    expect(failed.mock.calls).toEqual([[new Error('broken')]]);
    expect(ended).not.toHaveBeenCalled();
    expect(chain.errorOccurred).toBe(true);
  }
});

// The first signal releases A, which completes the chain before the second processor is signalled.
// That one then throws, and the failure is only logged.
test('what goes wrong after the end is no failure any more', () => {
  let release = () => {};
  const holding = processor((record) => record, {
    process: (record, next) => {
      release = () => next(record);
    },
    signal: (_total, done) => {
      release();
      done();
    },
  });
  const { ended, failed } = run([A], [holding, processor((record) => record, { signal: broken })]);
  expect([ended.mock.calls.length, failed.mock.calls.length]).toEqual([1, 0]);
});

test('rows are written as comma-separated text, as GeoJSON and as records', () => {
  const rows = [
    { A: 'the "old" mill', B: 0, GEOMETRY: 'POINT(1 2)' },
    { A: null, B: 7 },
  ];
  expect(run(rows, [], [new CsvWriter({ fields: 'A,B' })]).output).toBe('A,B\n"the ""old"" mill",\n,"7"\n');
  // The second row has no GEOMETRY and gives no feature.
  expect(run(rows, [], [new GeoJsonWriter()]).output).toEqual({
    type: 'FeatureCollection',
    features: [
      {
        type: 'Feature',
        geometry: { type: 'Point', coordinates: [1, 2] },
        properties: { A: 'the "old" mill', B: 0 },
      },
    ],
  });
  // A geometry text that can't be read fails the chain instead of being skipped.
  expect(run([{ GEOMETRY: 'POINT(a' }], [], [new GeoJsonWriter()]).failed).toHaveBeenCalledOnce();

  const record = new Record('ID', 'Notes');
  record.val('ID', 5);
  // The very same record object comes out, not a copy; the default writer below makes a plain row
  // of it, without the unset field.
  expect(run([record], [], [new RecordSetWriter()]).output.getByIndex(0)).toBe(record);
  expect(run([record]).output.Response.Results.Data.Row).toEqual({ ID: 5 });
});
