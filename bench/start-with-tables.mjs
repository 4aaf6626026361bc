/**
 * How much longer the app takes to start when its tables are on the device, and how long it takes without the data
 * service: `node bench/start-with-tables.mjs`. The starts with tables and those without take turns.
 *
 *   --cpu 1      how many times slower than this machine the processor is
 *   --answer 3   seconds that the data service takes for each answer on a slow line
 *   --runs 3
 */
import { parseArgs } from 'node:util';
import { limitTables, newDevice, openForMeasuring, whenSettled } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    cpu: { type: 'string', default: '1' },
    answer: { type: 'string', default: '3' },
    runs: { type: 'string', default: '3' },
  },
});
const { address, close, control } = await openForMeasuring();

const setLine = (trouble) => control({ mend: true, ...trouble });

/** A device that has been used before. */
async function usedDevice(hasTables) {
  const context = await newDevice({ viewport: { width: 390, height: 844 } });
  const isConfigured = hasTables ? () => true : await limitTables(context, []);
  const page = await context.newPage();
  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: Number(values.cpu) });
  await page.addInitScript(() => {
    new MutationObserver(() => {
      if (document.documentElement.dataset.ready) performance.mark('ready');
    }).observe(document, { attributes: true, subtree: true, attributeFilter: ['data-ready'] });
  });
  await page.goto(address);
  await start(page);
  if (!isConfigured()) throw new Error('The configuration names no tables that could be left out');
  await whenSettled(page);
  return page;
}

/**
 * Seconds from the page's first bytes until the app can be used. On a phone the page is there at once; here it comes from the server
 * that still draws the images which a slow line has held up.
 */
async function start(page) {
  await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 120_000 });
  return page.evaluate(() => {
    const [{ responseStart }] = performance.getEntriesByType('navigation');
    return (performance.getEntriesByName('ready')[0].startTime - responseStart) / 1000;
  });
}

async function startAgain(page) {
  await page.reload({ waitUntil: 'commit' });
  return start(page);
}

const median = (list) => list.toSorted((one, other) => one - other)[Math.floor(list.length / 2)];
const seconds = (list) => `${median(list).toFixed(2).padStart(6)} s`;

const [plain, full] = [await usedDevice(false), await usedDevice(true)];
const times = { good: [[], []], slow: [[], []], none: [] };
for (let run = 0; run < Number(values.runs); run++) {
  for (const [line, trouble] of [
    ['good', {}],
    ['slow', { delay: Number(values.answer) * 1000 }],
  ]) {
    await setLine(trouble);
    times[line][0].push(await startAgain(plain));
    times[line][1].push(await startAgain(full));
  }
  // What the slow line has left open would hold up this start, and no other.
  await setLine({});
  await whenSettled(full);
  await setLine({ offline: true });
  times.none.push(await startAgain(full));
}
await setLine({});
await close();

console.log(`\n                     without tables   with tables`);
console.log(
  `good line                  ${seconds(times.good[0])}      ${seconds(times.good[1])}   at most 0.3 s more`,
);
console.log(
  `${values.answer} s an answer              ${seconds(times.slow[0])}      ${seconds(times.slow[1])}   at most 3 s more`,
);
console.log(
  `no data service                           ${seconds(times.none)}   not slower than on a good line`,
);
process.exit(0);
