/**
 * Types, format and lint, the order of the rooms, and whether the product can be built and isn't too large; all of them are
 * shown, even when one fails.
 */
import { preparePackages, run, runVite } from './prepare.mjs';

preparePackages();
const codes = [
  run('npx', ['tsc', '-p', '.']),
  run('npx', ['biome', 'check', '--error-on-warnings', '.']),
  run(process.execPath, ['tools/rooms.mjs']),
  runVite('build', '--logLevel', 'warn', '--outDir', 'node_modules/.vite/checked'),
];
process.exit(codes.some((code) => code !== 0) ? 1 : 0);
