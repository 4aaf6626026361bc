import { existsSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { prepareChromium, preparePackages, projectFolder, run } from './prepare.mjs';
import { STUCK } from './stuck-reporter.mjs';

/** More failed files than these are no bad luck. */
const MOST_TRIED_AGAIN = 5;

preparePackages();
prepareChromium();
const [mode = 'run', ...args] = process.argv.slice(2);
const isWhole = mode === 'run' && args.length === 0;
const outcomeFile = join(tmpdir(), `test-outcome-${process.pid}.json`);

/** Runs the tests. Gives the exit code, and the files that ended in a state; none when the run broke off. */
function start(...more) {
  const vitest = `${projectFolder}node_modules/vitest/vitest.mjs`;
  const code = run(process.execPath, [vitest, mode, ...args, ...more], { TEST_OUTCOME: outcomeFile });
  const outcome = existsSync(outcomeFile) ? JSON.parse(readFileSync(outcomeFile, 'utf8')) : [];
  rmSync(outcomeFile, { force: true });
  return { code, filesThat: (state) => outcome.filter(([, end]) => end === state).map(([file]) => file) };
}

let result = start();
if (result.code === STUCK) {
  console.error('They start once more.');
  result = start();
}
const failed = result.filesThat('failed');
if (isWhole && failed.length > 0 && failed.length <= MOST_TRIED_AGAIN) {
  console.error(`What has failed runs once more, alone: ${failed.join(', ')}`);
  result = start('--no-file-parallelism', ...failed);
  for (const file of result.filesThat('passed'))
    console.error(`unsteady: ${file} has passed only alone; its first failure stands above.`);
}
process.exit(result.code);
