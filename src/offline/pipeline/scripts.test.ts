/*
 * Runs user scripts and calculated fields through a `ProcessorChain` and compares the rows or the
 * failure that come out. Script requests go to a fake `Connections.MX` that reads `FILES` but
 * holds back its reply until the test calls `answer`, so a chain can be looked at before and after
 * its script arrives. Callbacks fill the result of `run`, which may still be empty when it is
 * returned. `scriptModules` is emptied before each test, so none relies on a script that another
 * has loaded.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { scriptModules } from '../../foundation/connection/scripts/script-modules.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { Record } from '../../records/record.ts';
import { CalculatedFieldProcessor } from './calculated-fields.ts';
import { ProcessorChain } from './processor-chain.ts';
import type { PipelineRecord, RecordProcessor } from './types.ts';
import { UserScript } from './user-script.ts';
import { DefaultWriter } from './writers.ts';

/**
 * The scripts differ in how they hand on a record: 'double.js' changes it in place and takes no
 * `next`, while 'odd.js' calls `next` itself, with null for a record to drop.
 */
const FILES: { [path: string]: string } = {
  'Scripts/double.js': `exports.isUserDefined = true;
    exports.init = function (params) { this.factor = params.factor || 2; };
    exports.processRecord = function (record) {
      if (record.val) record.val('N', record.val('N') * this.factor);
      else record.N = record.N * this.factor;
    };`,
  'Scripts/odd.js': `exports.processRecord = function (record, next) {
      next(record && record.N % 2 ? record : null);
    };`,
  'Scripts/broken.js': `exports.isUserDefined = true; exports.init = function () { throw new Error('no'); };`,
};

let answer: () => void;

beforeAll(() => loadScriptHost());

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  scriptModules.clear();
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  Connections.MX = {
    getJson: (
      _page: string,
      { File }: any,
      success: (text: string) => void,
      fail: (error: Error) => void,
    ) => {
      answered.then(() => (FILES[File] ? success(FILES[File]) : fail(new Error('File not found'))));
    },
  } as any;
});

afterEach(() => {
  delete Connections.MX;
  vi.restoreAllMocks();
});

function run(processors: RecordProcessor[], records: PipelineRecord[], together = false) {
  const chain = new ProcessorChain(processors, [new DefaultWriter()]);
  const result: { rows?: unknown; failure?: string } = {};
  chain.onEnd.addCallback((output) => {
    // `Row` may be absent, one row or a list; wrapping and flattening turns these into [], [row]
    // or the rows of the list.
    result.rows = [output.Response.Results.Data.Row ?? []].flat();
  });
  chain.onError.addCallback((failure) => {
    result.failure = (failure as Error).message;
  });
  if (together) chain.runAll(records);
  else for (const record of records) chain.run(record);
  chain.end();
  return result;
}

test('records wait for their script in order; once it is there it answers at once', async () => {
  const doubled = new UserScript({ src: 'Scripts/double.js' });
  const first = run([doubled], [{ N: 1 }, { N: 2 }]);
  expect(first).toEqual({});
  answer();
  await vi.waitFor(() => expect(first).toEqual({ rows: [{ N: 2 }, { N: 4 }] }));

  const tripled = new UserScript({ src: 'Scripts/double.js', params: { factor: 3 } });
  // The module is loaded by now, so the result must be complete when `run` returns. The rows are
  // written anew in each round because the script multiplies them in place.
  for (const together of [false, true]) {
    expect(run([tripled], [{ N: 1 }, { N: 2 }], together)).toEqual({ rows: [{ N: 3 }, { N: 6 }] });
  }
  const record = new Record('ID', 'Notes');
  record.val('N', 5);
  expect(run([tripled], [record], true)).toEqual({ rows: [{ N: 15 }] });
});

test('a script may drop records', async () => {
  answer();
  const odd = new UserScript({ src: 'Scripts/odd.js' });
  await vi.waitFor(() => expect(odd._ready).toBe(true));
  const rows = [{ N: 1 }, { N: 2 }, { N: 3 }];
  for (const together of [false, true]) {
    expect(run([odd], rows, together)).toEqual({ rows: [{ N: 1 }, { N: 3 }] });
  }
});

test.each([
  ['can not be fetched', 'Scripts/none.js', 'File not found'],
  ['does not start', 'Scripts/broken.js', 'no'],
])('a script that %s ends the chain with an error', async (_how, src, reason) => {
  const script = new UserScript({ src });
  const waiting = run([script], [{ N: 1 }]);
  answer();
  const failure = expect.stringMatching(`^Error occured in UserScript Constructor :.*${reason}`);
  await vi.waitFor(() => expect(waiting).toEqual({ failure }));
  // A script that has failed keeps its failure: a later chain gets it without waiting.
  expect(run([script], [{ N: 1 }])).toEqual({ failure });
});

test('calculated fields are filled in order, and one that fails leaves the rest alone', () => {
  const attribute = (name: string, script: string, sourceFields: string) => ({ name, script, sourceFields });
  const AttributeType = [
    { name: 'A' },
    attribute('SUM', "record.val('A') + record.val('B')", 'A,B'),
    attribute('TWICE', "record.val('SUM') * 2", 'A,B'),
    attribute('NAMES', "record.getNames().join('+')", 'A'),
    attribute('BROKEN', "record.val('A'", 'C'),
    attribute('DEEP', "record.val('A').length.toFixed()", 'A'),
  ];
  // The order of this list counts, not that of the schema: SUM is filled before TWICE reads it,
  // and NAMES comes last and so lists the six names before it. 'none' has no attribute and is left
  // out.
  const calculated = new CalculatedFieldProcessor({
    calculatedFields: ['SUM', 'TWICE', 'none', 'BROKEN', 'DEEP', 'NAMES'],
    _qel_: { metadata: { Schema: { ElementType: { AttributeType: AttributeType as any } } } },
  });
  expect(calculated.sourceFields).toEqual(['A', 'B', 'C']);
  // BROKEN lacks a bracket and is null in both rows. DEEP is null for A = 1, as a number has no
  // `length`, and '1' for 'x'. Doubling 'x2' gives no number, so TWICE is not listed there, which
  // `toMatchObject` allows.
  const expected = [
    { A: 1, B: 2, SUM: 3, TWICE: 6, BROKEN: null, DEEP: null, NAMES: 'A+B+SUM+TWICE+BROKEN+DEEP' },
    { A: 'x', B: 2, SUM: 'x2', BROKEN: null, DEEP: '1' },
  ];
  for (const together of [false, true]) {
    const rows = [
      { A: 1, B: 2 },
      { A: 'x', B: 2 },
    ];
    expect(run([calculated], rows, together).rows).toMatchObject(expected);
  }
});
