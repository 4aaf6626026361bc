/**
 * How a corner of a large shape follows the finger on a phone: `node bench/drag-corner.mjs`. The finger moves sixty times a
 * second. It tells
 *
 * - the time from a finger's move until the screen shows the shape with it, as the browser reports it,
 * - how far apart the frames are,
 * - the main thread's work for each move.
 *
 *   --cpu 4       how many times slower than this machine the processor is
 *   --points 1000 of the shape
 *   --runs 5
 *   --picture …   a file for a picture of the screen while the finger is down
 *   --address …   of a running server, in place of the built product
 */
import { parseArgs } from 'node:util';
import { newDevice, openForMeasuring } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    cpu: { type: 'string', default: '4' },
    points: { type: 'string', default: '1000' },
    runs: { type: 'string', default: '5' },
    picture: { type: 'string' },
    address: { type: 'string' },
  },
});
const MOVES = 90;
/** Milliseconds. */
const PAUSE = 1000 / 60;

const { address, close } = await openForMeasuring(values.address);
const context = await newDevice({
  viewport: { width: 390, height: 844 },
  deviceScaleFactor: 3,
  isMobile: true,
  hasTouch: true,
});
const page = await context.newPage();
await page.goto(address);
await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 300_000 });
await page.waitForLoadState('networkidle');

/** Opens a shape with waves around the middle of the map, as if its card had been asked to change it. */
await page.evaluate((count) => {
  const { map, Qel } = window;
  const layer = map.qelLayers.find(({ id }) => id === 'Drawings');
  const [{ resourceName }] = layer.getResourceReferences();
  const points = Array.from({ length: count }, (_, index) => {
    const angle = (index / count) * 2 * Math.PI;
    const radius = 140 + 12 * Math.sin(angle * 20);
    return Qel.Map.pixelToLatLng(map, { x: radius * Math.cos(angle), y: radius * Math.sin(angle) - 60 });
  });
  const record = new Qel.Core.Collections.Record(['_QEL_ID'], resourceName);
  record.setByName('_QEL_ID', 'large_1');
  record.setByName('DRAW_TYPE', Qel.Core.Drawing.DrawType.Polygon);
  record.setByName('_SYMBOLOGY', 'BasicSymbolizer=FILL_COLOR:#47FFB000;STROKE_COLOR:#FF12211D;SIZE:4');
  record.setByName('GEOMETRY', new Qel.Core.Geometry.Polygon([...points, points[0].getClone()]));
  const records = new Qel.Core.Collections.RecordSet(['_QEL_ID']);
  records.setRecord(record);
  new Qel.Toolkit.Commands.EditShapeCommand({}, Qel.CommandContext).exec(records);
}, Number(values.points));
await page.getByText('Drag a point').waitFor();

const device = await context.newCDPSession(page);
await device.send('Emulation.setCPUThrottlingRate', { rate: Number(values.cpu) });
await device.send('Performance.enable');
const touch = (type, ...touchPoints) => device.send('Input.dispatchTouchEvent', { type, touchPoints });

/** Where the corner is that lies highest, of those that can be dragged. */
const corner = await page.evaluate(() => {
  const { map, Qel, applicationObjects } = window;
  const set = applicationObjects.getObjectByName('selectionSet');
  const places = [];
  for (let index = 1; index < set.getRecordCount(); index++) {
    const record = set.getRecord(index);
    if (record.val('TYPE') !== 'VertexHandle' || !set.getSymbolizers(record.getKey())[0].getElement(record))
      continue;
    const { x, y } = Qel.Map.latLngToPixel(map, record.val('GEOMETRY'));
    places.push({ x: Math.round(x + map.getWidth() / 2), y: Math.round(y + map.getHeight() / 2) });
  }
  return places.sort((one, other) => one.y - other.y)[0];
});

async function drag(picture) {
  await touch('touchStart', corner);
  // Begins to move what is held.
  await touch('touchMove', { x: corner.x, y: corner.y - 4 });
  const sent = [];
  const start = performance.now();
  for (let move = 1; move <= MOVES; move++) {
    const angle = (move / MOVES) * 2 * Math.PI;
    const at = { x: corner.x + 60 * Math.sin(angle), y: corner.y - 4 + 30 * (Math.cos(angle) - 1) };
    sent.push(touch('touchMove', at));
    await new Promise((resolve) => setTimeout(resolve, start + move * PAUSE - performance.now()));
    if (picture && move === Math.round(MOVES / 4)) await page.screenshot({ path: picture });
  }
  await Promise.all(sent);
  await touch('touchMove', corner);
  await touch('touchEnd');
}

/** Runs something, and gives what the browser has recorded of its frames and of the fingers' events meanwhile. */
async function record(run) {
  const events = [];
  const collect = ({ value }) => events.push(...value);
  device.on('Tracing.dataCollected', collect);
  await device.send('Tracing.start', {
    transferMode: 'ReportEvents',
    traceConfig: {
      includedCategories: ['cc', 'input', 'latencyInfo', 'benchmark'],
      excludedCategories: ['*'],
    },
  });
  await run();
  const complete = new Promise((resolve) => device.once('Tracing.tracingComplete', resolve));
  await device.send('Tracing.end');
  await complete;
  device.off('Tracing.dataCollected', collect);
  return events;
}

const read = async () => {
  const { metrics } = await device.send('Performance.getMetrics');
  return Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
};

/** The moves that the screen has shown: how long each took, and when it was there, in milliseconds. */
function shownMoves(events) {
  const begun = new Map();
  const shown = [];
  for (const { name, ph, id2, ts, args } of events.toSorted((one, other) => one.ts - other.ts)) {
    if (name !== 'EventLatency') continue;
    const latency = args.event_latency;
    if (ph === 'b' && latency?.event_type === 'TOUCH_MOVED') begun.set(id2.local, { ts, latency });
    const move = ph === 'e' && begun.get(id2.local);
    if (!move) continue;
    begun.delete(id2.local);
    // The others were joined to the next one, or changed nothing.
    if (move.latency.display_trace_id) shown.push({ time: (ts - move.ts) / 1000, at: ts / 1000 });
  }
  return shown;
}

const part = (numbers, share) =>
  numbers.toSorted((one, other) => one - other)[Math.floor(numbers.length * share)];

await drag(values.picture);
const runs = [];
for (let run = 0; run < Number(values.runs); run++) {
  await page.waitForTimeout(500);
  const before = await read();
  const shown = shownMoves(await record(() => drag()));
  const after = await read();
  const times = shown.map(({ time }) => time);
  const frames = shown.slice(1).map(({ at }, index) => at - shown[index].at);
  const perMove = (name) => ((after[name] - before[name]) * 1000) / MOVES;
  runs.push({
    'shown after, median': part(times, 0.5),
    'shown after, 95 %': part(times, 0.95),
    'between frames, median': part(frames, 0.5),
    'between frames, 95 %': part(frames, 0.95),
    'main thread for each move': perMove('TaskDuration'),
    'scripts of that': perMove('ScriptDuration'),
  });
}
await context.close();
await close();

console.log(
  `\nMilliseconds while a corner of ${values.points} points is dragged, processor ${values.cpu} times slower; all runs, and their median\n`,
);
for (const name of Object.keys(runs[0])) {
  const numbers = runs.map((run) => run[name]);
  const texts = [...numbers, part(numbers, 0.5)].map((number) => number.toFixed(1).padStart(7));
  console.log(`${name.padEnd(26)} ${texts.slice(0, -1).join('')}  |${texts.at(-1)}`);
}
process.exit(0);
