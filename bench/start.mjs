/**
 * How long the app itself takes from the page's load to a usable map, on the built product: `node bench/start.mjs`.
 * The least time for which the card shows each step is left out.
 */
import { serveBuiltPage } from '../tools/built-page.mjs';
import { preparePackages, runVite } from '../tools/prepare.mjs';

const RUNS = 9;

preparePackages();
if (runVite('build') !== 0) process.exit(1);
const { address, browser, close } = await serveBuiltPage();

/** Milliseconds of each stretch of one start, with nothing in the browser's cache. */
async function measureStart() {
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
  await page.goto(address);
  await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 60_000 });
  const steps = await page.evaluate(() =>
    performance
      .getEntriesByType('measure')
      .map(({ name, startTime, duration }) => [name, duration, startTime]),
  );
  await page.close();
  const [, , beforeSteps] = steps[0];
  return [['Until the first screen', beforeSteps], ...steps.map(([name, duration]) => [name, duration])];
}

const median = (values) => values.sort((one, other) => one - other)[Math.floor(values.length / 2)];

// The data service makes its tables when they are first asked for.
await measureStart();
const starts = [];
for (let i = 0; i < RUNS; i++) starts.push(await measureStart());
await close();

const rows = starts[0].map(([name], i) => [name, median(starts.map((start) => start[i][1]))]);
const total = median(starts.map((start) => start.reduce((sum, [, duration]) => sum + duration, 0)));
for (const [name, duration] of [...rows, ['Together', total]]) {
  console.log(`${name.padEnd(24)} ${duration.toFixed(0).padStart(5)} ms`);
}
process.exit(0);
