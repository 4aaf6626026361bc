/** Serves the built product, with the same data service as the dev server; builds it first when there is none. */
import { existsSync } from 'node:fs';
import { preparePackages, projectFolder, runVite } from './prepare.mjs';

preparePackages();
if (!existsSync(`${projectFolder}dist/index.html`)) {
  const code = runVite('build');
  if (code !== 0) process.exit(code);
}
process.exit(runVite('preview', ...process.argv.slice(2)));
