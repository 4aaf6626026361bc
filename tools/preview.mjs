/** Serves the built product, with the same data service as the dev server; builds it first when there is none. */
import { existsSync } from 'node:fs';
import { preparePackages, projectFolder, run } from './prepare.mjs';

preparePackages();
const vite = `${projectFolder}node_modules/vite/bin/vite.js`;
if (!existsSync(`${projectFolder}dist/index.html`)) {
  const code = run(process.execPath, [vite, 'build']);
  if (code !== 0) process.exit(code);
}
process.exit(run(process.execPath, [vite, 'preview', ...process.argv.slice(2)]));
