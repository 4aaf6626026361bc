/**
 * How usable the app is while the tables of a big county come to the device for the first time, and what the map costs that is
 * answered from them afterwards: `node bench/first-load.mjs`. A finger pans all the while, and again when all is there. It tells
 *
 * - the tasks that hold up the page for longer than 50 ms, and the frames that come late,
 * - how far the page's memory grows,
 * - the same for views of some 2,000 parcels that nobody has looked at yet, from the device and from the data service.
 *
 *   --cpu 1          how many times slower than this machine the processor is
 *   --parcels 100000 in the whole county
 *   --address …      of a running server, in place of the built product; its county is as it is
 */
import { parseArgs } from 'node:util';
import { newDevice, openForMeasuring } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    cpu: { type: 'string', default: '1' },
    parcels: { type: 'string', default: '100000' },
    address: { type: 'string' },
  },
});
process.env.SAMPLE_PARCELS = values.parcels;
const PARCELS = 'Wrenford.Public.Property/Parcels';
/** Milliseconds of panning that are measured once all is there. */
const REST = 10_000;
const VIEWS = 8;

const { address, close } = await openForMeasuring(values.address);
// The first one who asks waits for the county.
await fetch(new URL('service/test/state', address));
const context = await newDevice({ viewport: { width: 390, height: 844 }, hasTouch: true });
const page = await context.newPage();
const device = await context.newCDPSession(page);
await device.send('Performance.enable');
await device.send('Emulation.setCPUThrottlingRate', { rate: Number(values.cpu) });
await page.addInitScript(() => {
  window.tasks = [];
  window.frames = [];
  const keep = (list) => window.tasks.push(...list.getEntries().map(({ duration }) => duration));
  new PerformanceObserver(keep).observe({ entryTypes: ['longtask'] });
  let last = performance.now();
  const frame = (now) => {
    window.frames.push(now - last);
    last = now;
    requestAnimationFrame(frame);
  };
  requestAnimationFrame(frame);
});

async function pan(turn) {
  const touch = (type, ...touchPoints) => device.send('Input.dispatchTouchEvent', { type, touchPoints });
  const length = turn % 2 ? 120 : -120;
  await touch('touchStart', { x: 195, y: 400 });
  for (let step = 1; step <= 15; step++) {
    await touch('touchMove', { x: 195 + (length * step) / 15, y: 400 });
    await page.waitForTimeout(16);
  }
  await touch('touchEnd');
  await page.waitForTimeout(300);
}

async function heap() {
  const { metrics } = await device.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'JSHeapUsedSize').value / 1e6;
}

/** Does something step by step until it is enough, and tells what the page was like meanwhile. */
async function watch(step, isEnough) {
  const start = Date.now();
  await page.evaluate(() => {
    window.tasks.length = window.frames.length = 0;
  });
  const memory = [];
  for (let turn = 0; !(await isEnough(turn, Date.now() - start)); turn++) {
    await step(turn);
    memory.push(await heap());
  }
  const { tasks, frames } = await page.evaluate(() => ({ tasks: window.tasks, frames: window.frames }));
  const late = frames.filter((time) => time > 34).length / frames.length;
  // Between two collections, what is no longer used counts too: the lowest value of each part doesn't hold much of it.
  const part = Math.ceil(memory.length / 8);
  const kept = memory.flatMap((_, i) => (i % part ? [] : Math.round(Math.min(...memory.slice(i, i + part)))));
  return [
    `${((Date.now() - start) / 1000).toFixed(1)} s`,
    `${tasks.length} long tasks (${Math.round(Math.max(0, ...tasks))} ms at most)`,
    `${(late * 100).toFixed(1)} % of the frames late (${Math.round(Math.max(...frames))} ms at most)`,
    `memory ${kept.join(', ')} MB`,
  ].join(', ');
}

await page.goto(address, { timeout: 600_000 });
await page.waitForFunction(
  () =>
    window.Qel?.Core?.LocalCache?.getTableStatus?.('Parcels')?.some(({ status }) => status === 'PULL_END'),
  null,
  { timeout: 120_000 },
);
const loading = await watch(pan, () =>
  page.evaluate(() => window.Qel.Core.LocalCache.missingTables().length === 0),
);
await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 300_000 });
const atRest = await watch(pan, (_turn, time) => time > REST);

/** Asks for the buckets of tiles, as a streamed layer does. Gives the number of parcels. */
const show = (connection, tile) =>
  page.evaluate(
    async ([id, layer, cftid]) => {
      const ask = (name, params) =>
        new Promise((resolve, reject) =>
          window.Qel.Env.Connections[id].getJson(name, params, resolve, reject),
        );
      const rowsOf = ({ Response }) => [Response.Results.Data?.Row ?? []].flat();
      const directory = await ask('GetDD.ashx', { layer, CftId: cftid, minBucketSize: 50 });
      const fields = '_QEL_ID,_CFTID,GEOMETRY,_GEO_TYPE,_X_COORD,_Y_COORD,_SYMBOLOGY,LABEL';
      const wishes = { datasource: layer, fields, maxRecords: -1, showSchema: false };
      const buckets = rowsOf(directory).map(({ QUERY }) => ask('GetQuery.aspx', { ...wishes, query: QUERY }));
      return (await Promise.all(buckets)).reduce((sum, answer) => sum + rowsOf(answer).length, 0);
    },
    [connection, PARCELS, tile],
  );

/** Tiles with at least so many parcels each. */
const tiles = await page.evaluate(async (layer) => {
  const wishes = { layer, CftId: '0', minBucketSize: 1000 };
  const answer = await new Promise((resolve, reject) =>
    window.Qel.Env.Connections.LOCAL.getJson('GetDD.ashx', wishes, resolve, reject),
  );
  const rows = [answer.Response.Results.Data.Row].flat();
  return rows.filter(({ QUERY }) => !QUERY.includes(' and ')).map(({ CFTID }) => CFTID);
}, PARCELS);
tiles.splice(VIEWS);

console.log(`\nwhile ${values.parcels} parcels come  ${loading}`);
console.log(`afterwards                 ${atRest}`);
for (const [name, id] of [
  ['device ', 'LOCAL'],
  ['service', 'MX'],
]) {
  let parcels = 0;
  const look = async (turn) => {
    parcels += await show(id, tiles[turn]);
  };
  const report = await watch(look, (turn) => turn === tiles.length);
  console.log(
    `${tiles.length} views of ${Math.round(parcels / tiles.length)} parcels from the ${name} ${report}`,
  );
}
await context.close();
await close();
process.exit(0);
