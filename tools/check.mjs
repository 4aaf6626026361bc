/** Types, format and lint, and the order of the rooms; all of them are shown, even when one fails. */
import { preparePackages, run } from './prepare.mjs';

preparePackages();
const codes = [
  run('npx', ['tsc', '-p', '.']),
  run('npx', ['biome', 'check', '--error-on-warnings', '.']),
  run(process.execPath, ['tools/rooms.mjs']),
];
process.exit(codes.some((code) => code !== 0) ? 1 : 0);
