/**
 * Tasks that hold up the page for longer than 50 ms while a finger pans and lets go again and again, with the sample
 * county's parcels on the map and without: `node bench/streamed-pan.mjs`.
 *
 *   --cpu 4          how many times slower than this machine the processor is
 *   --zoom 14        the lower, the more parcels are drawn
 *   --parcels 200000 in the whole county
 *   --width 1024, --height 768
 */
import { parseArgs } from 'node:util';
import { openForMeasuring } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    cpu: { type: 'string', default: '4' },
    zoom: { type: 'string', default: '14' },
    parcels: { type: 'string', default: '200000' },
    width: { type: 'string', default: '1024' },
    height: { type: 'string', default: '768' },
  },
});
const [width, height] = [Number(values.width), Number(values.height)];
const PANS = 12;
const STEPS = 20;
process.env.SAMPLE_PARCELS = values.parcels;

const { address, browser, close } = await openForMeasuring();
const context = await browser.newContext({
  viewport: { width, height },
  deviceScaleFactor: 2,
  hasTouch: true,
});
const page = await context.newPage();
await page.goto(address, { timeout: 300_000 });
await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 300_000 });
const device = await context.newCDPSession(page);
const touch = (type, ...touchPoints) => device.send('Input.dispatchTouchEvent', { type, touchPoints });

const drawn = await page.evaluate(async (zoom) => {
  const { map } = window;
  const layer = map.qelLayers.find(({ id }) => id === 'Parcels');
  const [reference] = layer.getResourceReferences();
  reference.attr('zoomRange', { min: 12, max: 21 });
  const isDrawn = new Promise((resolve) => {
    // The view of the start may still come to its end.
    layer.addCallback(
      'onDisplayComplete',
      ({ success }) => success && layer._drawnZoom === zoom && resolve(),
    );
  });
  map.setView({ zoom });
  await isDrawn;
  const buckets = Object.values(reference.getDataManager().getRenderedBuckets());
  return buckets.reduce((sum, bucket) => sum + Number(bucket.Response.Results.totalRecords), 0);
}, Number(values.zoom));
await page.evaluate(() => {
  window.longTasks = [];
  const note = (list) => window.longTasks.push(...list.getEntries().map(({ duration }) => duration));
  new PerformanceObserver(note).observe({ entryTypes: ['longtask'] });
});

/** Milliseconds of the long tasks, the longest first. */
async function pan() {
  await page.evaluate(() => {
    window.longTasks.length = 0;
  });
  for (let i = 0; i < PANS; i++) {
    await touch('touchStart', { x: width / 2, y: height / 2 });
    for (let step = 1; step <= STEPS; step++) {
      const [x, y] = [Math.cos(i * 1.3), Math.sin(i * 1.3)].map((part) => part * step * 9);
      await touch('touchMove', { x: width / 2 + x, y: height / 2 + y });
      await page.evaluate(() => new Promise(requestAnimationFrame));
    }
    await touch('touchEnd');
    await page.waitForTimeout(i % 3 ? 60 : 500);
  }
  const tasks = await page.evaluate(() => window.longTasks);
  return tasks.sort((one, other) => other - one).map(Math.round);
}

/** Milliseconds from the end of a short pan until all parcels of the view are drawn. */
async function redraw(direction) {
  await touch('touchStart', { x: width / 2, y: height / 2 });
  for (let step = 1; step <= 5; step++) {
    await touch('touchMove', { x: width / 2 + direction * step * 20, y: height / 2 });
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
  await page.waitForTimeout(200);
  await page.evaluate(() => {
    const layer = window.map.qelLayers.find(({ id }) => id === 'Parcels');
    window.redrawn = new Promise((resolve) => {
      layer.addCallback('onDisplayComplete', () => resolve(performance.now()));
    });
    window.addEventListener(
      'pointerup',
      () => {
        window.liftedAt = performance.now();
      },
      { once: true, capture: true },
    );
  });
  await touch('touchEnd');
  return page.evaluate(async () => Math.round((await window.redrawn) - window.liftedAt));
}

// The first time brings what lies around.
await pan();
await page.waitForLoadState('networkidle');
await device.send('Emulation.setCPUThrottlingRate', { rate: Number(values.cpu) });
const withParcels = await pan();
const redrawn = [];
for (let i = 0; i < 7; i++) redrawn.push(await redraw(i % 2 ? -1 : 1));
redrawn.sort((one, other) => one - other);
await page.evaluate(() => window.map.removeEntity(window.map.qelLayers.find(({ id }) => id === 'Parcels')));
await page.waitForTimeout(1000);
const without = await pan();
await close();

const tell = (tasks) => `${tasks.length} long tasks, the longest ${tasks.slice(0, 8).join(', ') || 0} ms`;
console.log(`\n${PANS} pans, processor ${values.cpu} times slower`);
console.log(`with ${drawn} parcels  ${tell(withParcels)}`);
console.log(`drawn again         ${redrawn[3]} ms after the finger has left, at most ${redrawn.at(-1)} ms`);
console.log(`without them        ${tell(without)}`);
process.exit(0);
