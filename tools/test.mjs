import { prepareChromium, preparePackages, projectFolder, run } from './prepare.mjs';

/** Milliseconds after which a run counts as stuck: now and then a browser never opens the page of a test file. */
const LONGEST_RUN = 15 * 60_000;

preparePackages();
prepareChromium();
const [mode = 'run', ...args] = process.argv.slice(2);
const vitest = [`${projectFolder}node_modules/vitest/vitest.mjs`, mode, ...args];
const start = () => run(process.execPath, vitest, {}, mode === 'run' ? LONGEST_RUN : undefined);
let code = start();
if (code === null) {
  console.error('The tests are stuck; they start once more.');
  code = start();
}
process.exit(code ?? 1);
