/**
 * Serves the built product, with the same data service as the dev server; builds it first when there is none. The mode lets the
 * page's address say who the user is.
 */
import { existsSync } from 'node:fs';
import { preparePackages, projectFolder, runVite } from './prepare.mjs';

preparePackages();
const place = ['--outDir', 'dist-preview'];
if (!existsSync(`${projectFolder}dist-preview/index.html`)) {
  const code = runVite('build', '--mode', 'preview', ...place);
  if (code !== 0) process.exit(code);
}
process.exit(runVite('preview', ...place, ...process.argv.slice(2)));
