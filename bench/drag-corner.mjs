/**
 * How a corner of a large shape follows the finger on a phone: `node bench/drag-corner.mjs`. The finger moves with every
 * frame of the screen. It tells
 *
 * - the time from a finger's move until the screen shows the shape with it, as the browser reports it,
 * - how far apart the frames are,
 * - the main thread's work for each move,
 *
 * and beside each the same for an empty page on which a single element follows the finger: no page is faster on this machine.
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

const { address, close } = await openForMeasuring(values.address);
const context = await newDevice({
  viewport: { width: 390, height: 844 },
  deviceScaleFactor: 3,
  isMobile: true,
  hasTouch: true,
  // Lets a page move a finger as the screen does. The debugger's own touches ask the page at each move what lies below.
  args: ['--enable-gpu-benchmarking'],
});

/** An empty page on which an element follows the finger. Gives the page and where to take hold. */
async function openBarePage() {
  const page = await context.newPage();
  await page.route('**/bare-page', (route) =>
    route.fulfill({
      contentType: 'text/html',
      body: `<!doctype html><meta name="viewport" content="width=device-width">
        <body style="margin: 0; height: 100vh; overflow: hidden; touch-action: none">
        <div style="position: absolute; width: 120px; height: 120px; background: orange; will-change: transform"></div>
        <script>
          addEventListener('touchmove', (event) => {
            const { clientX, clientY } = event.touches[0];
            document.querySelector('div').style.transform = \`translate(\${clientX - 60}px, \${clientY - 60}px)\`;
            event.preventDefault();
          }, { passive: false });
        </script>`,
    }),
  );
  await page.goto(new URL('bare-page', address).href);
  return { page, corner: { x: 195, y: 250 } };
}

/** The app with a large shape that is being changed, and the highest corner that can be dragged. */
async function openShape() {
  const page = await context.newPage();
  await page.goto(address);
  await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 300_000 });
  await page.waitForLoadState('networkidle');
  await page.evaluate(changeShape, Number(values.points));
  await page.getByText('Drag a point').waitFor();
  return { page, corner: await page.evaluate(highestCorner) };
}

/** Opens a shape with waves around the middle of the map, as if its card had been asked to change it. */
function changeShape(count) {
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
}

/** Where the corner is that lies highest, of those that can be dragged. */
function highestCorner() {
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
}

/** Drags what is at a place around and back to it. Runs in the page. */
function drag({ corner: { x, y }, moves }) {
  // The browser tells when a move was shown only for those with which a page asks for a frame.
  const askForFrame = () => requestAnimationFrame(() => {});
  addEventListener('touchmove', askForFrame, { capture: true, passive: true });
  const actions = [{ name: 'pointerDown', x, y }];
  for (let move = 0; move <= moves; move++) {
    const angle = (move / moves) * 2 * Math.PI;
    const at = { x: x + 60 * Math.sin(angle), y: y - 4 + 30 * (Math.cos(angle) - 1) };
    actions.push({ name: 'pointerMove', ...at });
  }
  actions.push({ name: 'pointerMove', x, y }, { name: 'pointerUp' });
  return new Promise((resolve) => {
    window.chrome.gpuBenchmarking.pointerActionSequence([{ source: 'touch', actions }], resolve);
  }).then(() => removeEventListener('touchmove', askForFrame, { capture: true }));
}

/** Runs something, and gives what the browser has recorded of its frames and of the fingers' events meanwhile. */
async function record(device, run) {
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

async function measure(open, picture) {
  const { page, corner } = await open();
  const device = await context.newCDPSession(page);
  await device.send('Emulation.setCPUThrottlingRate', { rate: Number(values.cpu) });
  await device.send('Performance.enable');
  const read = async () => {
    const { metrics } = await device.send('Performance.getMetrics');
    return Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
  };
  const dragOnce = () => page.evaluate(drag, { corner, moves: MOVES });
  const first = dragOnce();
  if (picture) {
    await page.waitForTimeout(500);
    await page.screenshot({ path: picture });
  }
  await first;
  const runs = [];
  for (let run = 0; run < Number(values.runs); run++) {
    await page.waitForTimeout(500);
    const before = await read();
    const shown = shownMoves(await record(device, dragOnce));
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
  await page.close();
  return runs;
}

const floor = await measure(openBarePage);
const runs = await measure(openShape, values.picture);
await context.close();
await close();

console.log(
  `\nMilliseconds while a corner of ${values.points} points is dragged, processor ${values.cpu} times slower: all runs, their median, and the median on an empty page\n`,
);
for (const name of Object.keys(runs[0])) {
  const numbers = runs.map((run) => run[name]);
  const least = floor.map((run) => run[name]);
  const texts = [...numbers, part(numbers, 0.5), part(least, 0.5)].map((number) =>
    number.toFixed(1).padStart(7),
  );
  console.log(`${name.padEnd(26)} ${texts.slice(0, -2).join('')}  |${texts.at(-2)}  |${texts.at(-1)}`);
}
process.exit(0);
