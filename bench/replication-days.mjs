/**
 * Many seeded days of work with replicated tables: edits on the device and elsewhere, broken lines, lost answers, wrong clocks, and a
 * phone that ends the app at any moment, also three times in a row. After each, both sides have to be equal with no edit missing: `node bench/replication-days.mjs`.
 *
 *   --days 100
 *   --seed 1     of the first day
 */
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';

const { values } = parseArgs({
  options: { days: { type: 'string', default: '100' }, seed: { type: 'string', default: '1' } },
});
const { status } = spawnSync(
  process.execPath,
  ['tools/test.mjs', 'run', 'src/offline/replication/schedules.test.ts', '--silent'],
  {
    cwd: fileURLToPath(new URL('..', import.meta.url)),
    env: {
      ...process.env,
      VITE_REPLICATION_DAYS: values.days,
      VITE_REPLICATION_SEED: values.seed,
    },
    stdio: 'inherit',
  },
);
process.exit(status ?? 1);
