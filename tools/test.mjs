import { prepareChromium, preparePackages, projectFolder, run } from './prepare.mjs';
import { STUCK } from './stuck-reporter.mjs';

preparePackages();
prepareChromium();
const [mode = 'run', ...args] = process.argv.slice(2);
const start = () => run(process.execPath, [`${projectFolder}node_modules/vitest/vitest.mjs`, mode, ...args]);
let code = start();
if (code === STUCK) {
  console.error('They start once more.');
  code = start();
}
process.exit(code);
