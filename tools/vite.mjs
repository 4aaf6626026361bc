/** Runs Vite after installing what is missing: `node tools/vite.mjs --port 5199`. */
import { preparePackages, runVite } from './prepare.mjs';

preparePackages();
process.exit(runVite(...process.argv.slice(2)));
