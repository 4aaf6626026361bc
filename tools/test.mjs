import { prepareChromium, preparePackages, projectFolder, run } from './prepare.mjs';

preparePackages();
prepareChromium();
const [mode = 'run', ...args] = process.argv.slice(2);
process.exit(run(process.execPath, [`${projectFolder}node_modules/vitest/vitest.mjs`, mode, ...args]));
