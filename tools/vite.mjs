/**
 * Runs one of the project's packages after installing what is missing:
 *   node tools/vite.mjs vite --port 5199
 */
import { preparePackages, projectFolder, run } from './prepare.mjs';

const [name, ...args] = process.argv.slice(2);
preparePackages();
process.exit(run(process.execPath, [`${projectFolder}node_modules/${name}/bin/${name}.js`, ...args]));
