/**
 * Builds the product as it is now, and serves it with the same data service as the dev server. The mode lets the page's address say
 * who the user is.
 */
import { preparePackages, runVite } from './prepare.mjs';

preparePackages();
const place = ['--outDir', 'dist-preview'];
const code = runVite('build', '--mode', 'preview', ...place);
process.exit(code || runVite('preview', ...place, ...process.argv.slice(2)));
