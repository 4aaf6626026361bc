/**
 * How the streamed parcels of a big sample county follow the finger: `node bench/streamed-map.mjs`. It pans and pinches
 * with the parcels on the map and without them, and tells
 *
 * - the tasks that hold up the page for longer than 50 ms, while a finger is on the map and between the gestures,
 * - how long after a gesture all parcels are drawn, and how long after a tap the parcel is outlined,
 * - what the page keeps after many moves, with `--moves 500`.
 *
 *   --cpu 4          how many times slower than this machine the processor is
 *   --zoom 14        the lower, the more parcels are drawn
 *   --parcels 200000 in the whole county
 *   --width 1366, --height 1024
 *   --address …      of a running server, in place of the built product; its county is as it is
 */
import { parseArgs } from 'node:util';
import { limitTables, newDevice, openForMeasuring, whenSettled } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    cpu: { type: 'string', default: '4' },
    zoom: { type: 'string', default: '14' },
    parcels: { type: 'string', default: '200000' },
    width: { type: 'string', default: '1366' },
    height: { type: 'string', default: '1024' },
    moves: { type: 'string', default: '0' },
    address: { type: 'string' },
  },
});
const [width, height, zoom] = [Number(values.width), Number(values.height), Number(values.zoom)];
const middle = { x: width / 2, y: height / 2 };
const GESTURES = 12;
const STEPS = 20;
/** Gestures after which the time to the drawn view is taken, and taps. */
const SAMPLES = 7;
process.env.SAMPLE_PARCELS = values.parcels;

const { address, close } = await openForMeasuring(values.address);
const context = await newDevice({
  viewport: { width, height },
  deviceScaleFactor: 2,
  hasTouch: true,
});
// The parcels are drawn from the device. In large pages they are there sooner.
await limitTables(context, ['Parcels'], { maxRecords: 3000 });
const page = await context.newPage();
await page.goto(address, { timeout: 600_000 });
await whenSettled(page);
const device = await context.newCDPSession(page);
const slowDown = (rate) => device.send('Emulation.setCPUThrottlingRate', { rate });
const touch = (type, ...touchPoints) =>
  device.send('Input.dispatchTouchEvent', {
    type,
    touchPoints: touchPoints.map((point, id) => ({ ...point, id })),
  });
const nextFrame = () => page.evaluate(() => new Promise(requestAnimationFrame));

/** Shows the parcels of the town at a zoom, and tells how many there are in view. */
const showParcels = (atZoom) =>
  page.evaluate(async (wanted) => {
    const { map } = window;
    window.parcels = map.qelLayers.find(({ id }) => id === 'Parcels');
    const [reference] = window.parcels.getResourceReferences();
    reference.attr('zoomRange', { min: 12, max: 21 });
    const isDrawn = new Promise((resolve) => {
      // The view of the start may still come to its end.
      window.parcels.addCallback(
        'onDisplayComplete',
        ({ success }) => success && window.parcels._drawnZoom === wanted && resolve(),
      );
    });
    window.town ??= map.getCenter();
    map.setView({ center: window.town, zoom: wanted });
    // It may be there already.
    window.parcels.refresh();
    await isDrawn;
    const buckets = Object.values(reference.getDataManager().getRenderedBuckets());
    return buckets.reduce((sum, bucket) => sum + Number(bucket.Response.Results.totalRecords), 0);
  }, atZoom);

await page.evaluate(() => {
  window.longTasks = [];
  window.gestures = [];
  const keep = (list) => window.longTasks.push(...list.getEntries());
  new PerformanceObserver(keep).observe({ entryTypes: ['longtask'] });
  const now = () => performance.now();
  // Two fingers come and go in events of their own.
  const note = (type, take) => window.addEventListener(type, take, { capture: true, passive: true });
  note('touchstart', ({ touches, changedTouches }) => {
    if (touches.length === changedTouches.length) window.gestures.push({ start: now(), end: Infinity });
  });
  note('touchend', () => Object.assign(window.gestures.at(-1), { end: now() }));
});

/** One gesture: `pointsAt` tells where the fingers are after a part of it, from 0 to 1. */
async function gesture(pointsAt, steps = STEPS) {
  await touch('touchStart', ...pointsAt(0));
  // A finger moves with each frame; it doesn't wait until the page has answered.
  const moves = [];
  for (let step = 1; step <= steps; step++) {
    moves.push(touch('touchMove', ...pointsAt(step / steps)));
    await nextFrame();
  }
  await Promise.all(moves);
}

const pan = (angle, length) => (part) => [
  { x: middle.x + Math.cos(angle) * part * length, y: middle.y + Math.sin(angle) * part * length },
];
/** Two fingers that go apart, or towards each other. */
const pinch = (from, to) => (part) => {
  const reach = from + (to - from) * part;
  return [
    { x: middle.x - reach, y: middle.y },
    { x: middle.x + reach, y: middle.y },
  ];
};
const pans = Array.from({ length: GESTURES }, (_, i) => pan(i * 1.3, 180));
const pinches = Array.from({ length: GESTURES }, (_, i) => (i % 2 ? pinch(150, 70) : pinch(70, 150)));

/** Milliseconds of the long tasks while fingers were on the map, and of the others; the longest first. */
async function longTasksOf(gestures) {
  await page.evaluate(() => {
    window.longTasks.length = window.gestures.length = 0;
  });
  for (const [i, pointsAt] of gestures.entries()) {
    await gesture(pointsAt);
    await touch('touchEnd');
    await page.waitForTimeout(i % 3 ? 60 : 500);
  }
  await page.waitForTimeout(500);
  const tasks = await page.evaluate(() =>
    window.longTasks.map(({ startTime, duration }) => ({
      duration: Math.round(duration),
      isDuring: window.gestures.some(({ start, end }) => startTime < end && startTime + duration > start),
    })),
  );
  tasks.sort((one, other) => other.duration - one.duration);
  const pick = (wanted) =>
    tasks.filter(({ isDuring }) => isDuring === wanted).map(({ duration }) => duration);
  return { during: pick(true), between: pick(false) };
}

/** Milliseconds from the end of a gesture until all parcels of the view are drawn. */
async function redraw(pointsAt) {
  await gesture(pointsAt, 5);
  await page.waitForTimeout(200);
  await page.evaluate(() => {
    window.redrawn = new Promise((resolve) => {
      window.parcels.addCallback('onDisplayComplete', () => resolve(performance.now()));
    });
  });
  await touch('touchEnd');
  return page.evaluate(async () => Math.round((await window.redrawn) - window.gestures.at(-1).end));
}

/** Places on the page that lie within a parcel each, away from the buttons at the edges. */
const parcelPlaces = () =>
  page.evaluate((wanted) => {
    const { map, parcels } = window;
    const [reference] = parcels.getResourceReferences();
    const rows = Object.values(reference.getDataManager().getRenderedBuckets()).flatMap(
      ({ Response }) => Response.Results.Data.Row,
    );
    const { left, top, width, height } = map.getRootElement().getBoundingClientRect();
    const places = rows.map(({ _X_COORD, _Y_COORD }) => {
      const pixel = map.tryLocationToPixel({ latitude: Number(_Y_COORD), longitude: Number(_X_COORD) }, 0);
      return { x: left + pixel.x, y: top + pixel.y };
    });
    const isFree = ({ x, y }) =>
      Math.abs(x - left - width / 2) < width * 0.3 && Math.abs(y - top - height * 0.35) < height * 0.15;
    const free = places.filter(isFree);
    return Array.from({ length: wanted }, (_, i) => free[Math.floor((i * free.length) / wanted)]);
  }, 5 * SAMPLES);

/** Milliseconds from a tap until the frame that shows the outline of the parcel; null when something else lies on it. */
async function outline(place) {
  await page.evaluate(() => {
    const layer = window.map.qelLayers.find(({ id }) => id === 'HiliteParcels');
    window.outlined = new Promise((resolve) => {
      setTimeout(resolve, 3000, null);
      layer.addCallback('onDisplayComplete', () => {
        if (layer.getCanvas()) requestAnimationFrame(() => setTimeout(() => resolve(performance.now())));
      });
    });
  });
  await touch('touchStart', place);
  await touch('touchEnd');
  const time = await page.evaluate(async () => {
    const end = await window.outlined;
    return end && Math.round(end - window.gestures.at(-1).end);
  });
  await page.waitForTimeout(1000);
  return time;
}

/** What the page holds once everything that can go is gone. */
async function holdings() {
  await page.waitForTimeout(1000);
  await device.send('HeapProfiler.collectGarbage');
  await device.send('HeapProfiler.collectGarbage');
  const { metrics } = await device.send('Performance.getMetrics');
  const metric = (wanted) => metrics.find(({ name }) => name === wanted).value;
  const { result } = await device.send('Runtime.evaluate', { expression: 'HTMLCanvasElement.prototype' });
  const { objects } = await device.send('Runtime.queryObjects', { prototypeObjectId: result.objectId });
  const { result: canvases } = await device.send('Runtime.callFunctionOn', {
    objectId: objects.objectId,
    functionDeclaration: `function () {
      return [this.length, this.reduce((sum, { width, height }) => sum + width * height * 4, 0)];
    }`,
    returnByValue: true,
  });
  await device.send('Runtime.releaseObject', { objectId: objects.objectId });
  const [count, bytes] = canvases.value;
  return [
    `${(metric('JSHeapUsedSize') / 1e6).toFixed(1)} MB heap`,
    `${count} canvases of ${Math.round(bytes / 1e6)} MB`,
    `${metric('JSEventListeners')} listeners`,
    `${metric('Nodes')} nodes`,
  ].join(', ');
}

/** Pans on and on over the county, with a change of zoom now and then. */
async function roam(moves) {
  await device.send('Performance.enable');
  const start = await page.evaluate(() => window.map.getCenter());
  for (let move = 0; move <= moves; move++) {
    if (move % 100 === 0) {
      await page.evaluate((center) => window.map.setView({ center, zoom: 16 }), start);
      await page.waitForTimeout(2000);
      console.log(`after ${move} moves: ${await holdings()}`);
    }
    const turn = Math.floor(move / 25);
    await gesture(move % 10 === 9 ? pinches[turn % 2] : pan(turn * 2.1, 250), 3);
    await touch('touchEnd');
    await page.waitForTimeout(80);
  }
}

const inView = await showParcels(zoom);
// The first time brings what lies around.
for (const pointsAt of [...pans, ...pinches]) {
  await gesture(pointsAt, 3);
  await touch('touchEnd');
  await page.waitForTimeout(200);
}
await page.waitForLoadState('networkidle');

if (Number(values.moves)) {
  await roam(Number(values.moves));
} else {
  await slowDown(Number(values.cpu));
  const middleOf = (list) => [...list].sort((one, other) => one - other)[Math.floor(list.length / 2)];
  const times = async (measure) => {
    const list = [];
    for (let i = 0; i < SAMPLES; i++) list.push(await measure(i));
    return `${middleOf(list)} ms (${list.join(', ')})`;
  };
  const tell = ({ during, between }) =>
    [during, between]
      .map((tasks) => `${tasks.length} (${tasks.slice(0, 5).join(', ') || 0} ms)`)
      .join(', between ');
  const measureAll = async () => ({
    pans: tell(await longTasksOf(pans)),
    pinches: tell(await longTasksOf(pinches)),
  });

  const withParcels = await measureAll();
  await showParcels(zoom);
  const afterPan = await times((i) => redraw(pan(i * Math.PI, 100)));
  const afterPinch = await times((i) => redraw(i % 2 ? pinch(150, 70) : pinch(70, 150)));
  await slowDown(1);
  await showParcels(17);
  await page.waitForTimeout(1000);
  await slowDown(Number(values.cpu));
  const places = await parcelPlaces();
  const outlined = await times(async () => {
    for (;;) {
      const time = await outline(places.shift());
      if (time !== null) return time;
    }
  });
  await page.evaluate((wanted) => {
    window.map.removeEntity(window.parcels);
    window.map.setView({ zoom: wanted });
  }, zoom);
  await page.waitForTimeout(2000);
  const without = await measureAll();

  console.log(`\n${inView} parcels in view, processor ${values.cpu} times slower. Tasks over 50 ms:`);
  console.log(`  ${GESTURES} pans       with the parcels ${withParcels.pans}`);
  console.log(`                without them     ${without.pans}`);
  console.log(`  ${GESTURES} pinches    with the parcels ${withParcels.pinches}`);
  console.log(`                without them     ${without.pinches}`);
  console.log(`All drawn after a pan ${afterPan}; after a pinch ${afterPinch}`);
  console.log(`Outlined after a tap ${outlined}`);
}
await close();
process.exit(0);
