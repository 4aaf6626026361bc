/**
 * The main thread's work for each frame while a finger pans the map, beside a page that has nothing but Leaflet with the
 * same two base layers: `node bench/pan.mjs`.
 *
 *   --cpu 4    how many times slower than this machine the processor is
 *   --runs 5
 *   --address … of a running server, in place of the built product
 */
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { newDevice, openForMeasuring, whenSettled } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    cpu: { type: 'string', default: '4' },
    runs: { type: 'string', default: '5' },
    address: { type: 'string' },
  },
});
const VIEW = { center: [38.42015, -98.1212], zoom: 17 };
const STEPS = 60;

const { address, close } = await openForMeasuring(values.address);

async function openApp(page) {
  await page.goto(address);
  await whenSettled(page);
}

async function openBareLeaflet(page) {
  await page.route('**/bare-leaflet', (route) =>
    route.fulfill({
      contentType: 'text/html',
      body: '<!doctype html><body style="margin: 0"><div id="map" style="height: 100vh"></div>',
    }),
  );
  await page.goto(new URL('bare-leaflet', address).href);
  const library = (file) => fileURLToPath(new URL(`../node_modules/leaflet/dist/${file}`, import.meta.url));
  await page.addStyleTag({ path: library('leaflet.css') });
  await page.addScriptTag({ path: library('leaflet.js') });
  await page.evaluate(({ center, zoom }) => {
    const map = window.L.map('map', { center, zoom });
    for (const type of ['aerial', 'labels']) {
      window.L.tileLayer(`/service/basemap/${type}/{z}/{x}/{y}`).addTo(map);
    }
  }, VIEW);
}

/** Milliseconds of the main thread for each frame, in all and for some of it, while a finger goes there and back. */
async function measurePan(open) {
  const context = await newDevice({
    viewport: { width: 390, height: 844 },
    deviceScaleFactor: 2,
    hasTouch: true,
  });
  const page = await context.newPage();
  await open(page);
  await page.waitForLoadState('networkidle');
  const device = await context.newCDPSession(page);
  await device.send('Emulation.setCPUThrottlingRate', { rate: Number(values.cpu) });
  await device.send('Performance.enable');
  const touch = (type, ...touchPoints) => device.send('Input.dispatchTouchEvent', { type, touchPoints });
  const pan = async () => {
    await touch('touchStart', { x: 195, y: 420 });
    for (let step = 1; step <= STEPS; step++) {
      const y = 420 + 200 * Math.sin((step / STEPS) * 2 * Math.PI);
      await touch('touchMove', { x: 195 + step, y });
      await page.evaluate(() => new Promise(requestAnimationFrame));
    }
    await touch('touchEnd');
  };
  const read = async () => {
    const { metrics } = await device.send('Performance.getMetrics');
    return Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
  };
  // The first pan brings the tiles around.
  await pan();
  await page.waitForLoadState('networkidle');
  const runs = [];
  for (let run = 0; run < Number(values.runs); run++) {
    await page.waitForTimeout(500);
    const before = await read();
    await pan();
    const after = await read();
    const perFrame = (name) => ((after[name] - before[name]) * 1000) / STEPS;
    runs.push({
      all: perFrame('TaskDuration'),
      scripts: perFrame('ScriptDuration'),
      styles: perFrame('RecalcStyleDuration'),
      layout: perFrame('LayoutDuration'),
    });
  }
  await context.close();
  return runs.sort((one, other) => one.all - other.all)[Math.floor(runs.length / 2)];
}

const app = await measurePan(openApp);
const bare = await measurePan(openBareLeaflet);
await close();

console.log(
  `\nMilliseconds of the main thread for each frame of a pan, processor ${values.cpu} times slower\n`,
);
console.log('           app   bare Leaflet');
for (const part of Object.keys(app)) {
  console.log(`${part.padEnd(8)} ${app[part].toFixed(1).padStart(5)} ${bare[part].toFixed(1).padStart(14)}`);
}
console.log(`\nThe app needs ${(app.all / bare.all).toFixed(2)} times as much.`);
process.exit(0);
