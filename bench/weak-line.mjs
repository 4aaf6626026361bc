/**
 * What a failing line leaves behind: pans, zooms and taps while the line comes and goes, and then says how long it takes
 * until no tile is blurred and every parcel in view can be tapped: `node bench/weak-line.mjs`.
 *
 *   --seconds 60   how long the line comes and goes
 *   --cpu 4        how many times slower than this machine the processor is
 *   --seed 1
 *   --address …    of a running server, in place of the built product
 */
import { parseArgs } from 'node:util';
import { newDevice, openForMeasuring, whenSettled } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    seconds: { type: 'string', default: '60' },
    cpu: { type: 'string', default: '4' },
    seed: { type: 'string', default: '1' },
    address: { type: 'string' },
  },
});
/** Seconds after which what is missing counts as missing for good. */
const PATIENCE = 30;
const [WIDTH, HEIGHT] = [390, 844];

let state = Number(values.seed);
function random() {
  state = (state * 48271) % 2147483647;
  return state / 2147483647;
}
const between = (from, to) => Math.round(from + random() * (to - from));

const { address, close, control } = await openForMeasuring(values.address);

await control({ mend: true });
const context = await newDevice({
  viewport: { width: WIDTH, height: HEIGHT },
  deviceScaleFactor: 2,
  hasTouch: true,
});
const page = await context.newPage();
const failures = [];
page.on('pageerror', ({ message }) => failures.push(message));
await page.goto(address);
await whenSettled(page);
const device = await context.newCDPSession(page);
await device.send('Emulation.setCPUThrottlingRate', { rate: Number(values.cpu) });

/** The line: there, slow, dead without the device's knowledge, or gone. */
const LINES = [
  () => Promise.all([context.setOffline(false), control({ mend: true })]),
  () => control({ delay: 3000 }),
  () => control({ offline: true }),
  () => context.setOffline(true),
];

async function touch(type, ...points) {
  await device.send('Input.dispatchTouchEvent', {
    type,
    touchPoints: points.map(([x, y]) => ({ x, y })),
  });
}

/** A place that neither buttons nor the card cover. */
const onMap = () => [between(40, 280), between(120, 380)];

async function pan() {
  const [x, y] = onMap();
  const [across, down] = [between(-50, 50), between(-140, 140)];
  await touch('touchStart', [x, y]);
  for (let step = 1; step <= 8; step++)
    await touch('touchMove', [x + (across * step) / 8, y + (down * step) / 8]);
  await touch('touchEnd');
}

const ACTIONS = [
  pan,
  pan,
  pan,
  () => page.touchscreen.tap(...onMap()),
  () =>
    page.evaluate(
      (step) => {
        const { map } = window;
        map.setView({ zoom: Math.min(18, Math.max(16, Math.round(map.getZoom()) + step)) });
      },
      between(0, 1) * 2 - 1,
    ),
];

const end = Date.now() + Number(values.seconds) * 1000;
let changes = 0;
// The last change is for the worse.
while (Date.now() < end || changes % 2 === 0) {
  await LINES[changes++ % 2 === 0 ? between(1, 3) : 0]();
  const next = Date.now() + between(500, 5000);
  while (Date.now() < next) await ACTIONS[between(0, ACTIONS.length - 1)]();
}
await LINES[0]();
const mended = Date.now();

/** Layers whose tiles or image of the present level don't fill the view. */
const findBlurred = () =>
  page.evaluate(() => {
    const { innerWidth: width, innerHeight: height } = window;
    const overlap = ({ left, right, top, bottom }) =>
      Math.max(0, Math.min(right, width) - Math.max(left, 0)) *
      Math.max(0, Math.min(bottom, height) - Math.max(top, 0));
    const isSharp = (size) => size > 127 && size < 257;
    const blurred = [];
    for (const layer of document.querySelectorAll('.map-control .leaflet-layer')) {
      // The coarse ground beneath all others is there for fast moves.
      if (layer.style.zIndex === '-2') continue;
      const tiles = [...layer.querySelectorAll('img.leaflet-tile')].map((tile) => ({
        tile,
        box: tile.getBoundingClientRect(),
      }));
      const filled = tiles
        .filter(({ tile, box }) => isSharp(box.width) && tile.complete && tile.naturalWidth > 0)
        .reduce((sum, { box }) => sum + overlap(box), 0);
      const share = filled / (width * height);
      if (tiles.length > 0 && share < 0.999)
        blurred.push(`${Math.round(share * 100)} % of ${tiles[0].tile.src}`);
    }
    for (const image of document.querySelectorAll('[id$="_MAPLAYER"] img')) {
      const { width: shown } = image.getBoundingClientRect();
      if (image.style.visibility !== 'hidden' && image.src && Math.abs(shown - width) > 1)
        blurred.push(image.src);
    }
    return blurred;
  });

/** The parcels whose middle lies in view, as the data service has them, with what the map finds there. */
const findUntappable = () =>
  page.evaluate(async () => {
    const { map, Qel } = window;
    const datasource = 'Wrenford.Public.Property/Parcels';
    const { resourceReference } = map.getByKey('resourceName', datasource);
    const bounds = map.getBounds();
    const query = `_X_COORD > ${bounds.getWest()} AND _X_COORD < ${bounds.getEast()} AND _Y_COORD > ${bounds.getSouth()} AND _Y_COORD < ${bounds.getNorth()}`;
    const answer = await new Promise((resolve, reject) =>
      Qel.Env.Connections.MX.getJson('GetQuery.aspx', { datasource, query, maxRecords: -1 }, resolve, reject),
    );
    const parcels = [answer.Response.Results.Data?.Row ?? []].flat();
    // Pixels from the map's corner.
    const fromCorner = 0;
    const isAt = (apn, x, y) => {
      let isFound = false;
      const location = map.tryPixelToLocation({ x, y }, fromCorner);
      resourceReference.search({ map, e: { xy: { x, y }, mapEvent: { location } } }, (_question, hits) => {
        isFound = hits.some(({ record }) => record.APN === apn);
      });
      return isFound;
    };
    // The smallest ones are little more than a cell of the grid, four pixels wide, which may not be the middle one.
    const CELLS = [-4, 0, 4].flatMap((across) => [-4, 0, 4].map((down) => [across, down]));
    const missing = parcels.filter(({ APN, _X_COORD, _Y_COORD }) => {
      const middle = { latitude: Number(_Y_COORD), longitude: Number(_X_COORD) };
      const { x, y } = map.tryLocationToPixel(middle, fromCorner);
      return !CELLS.some(([across, down]) => isAt(APN, x + across, y + down));
    });
    return { parcels: parcels.length, missing: missing.length };
  });

const isOver = () => Date.now() - mended > PATIENCE * 1000;
let blurred = await findBlurred();
while (blurred.length > 0 && !isOver()) {
  await page.waitForTimeout(100);
  blurred = await findBlurred();
}
const sharpAfter = Date.now() - mended;
let tappable = await findUntappable();
while (tappable.missing > 0 && !isOver()) {
  await page.waitForTimeout(100);
  tappable = await findUntappable();
}
const tappableAfter = Date.now() - mended;
await page.screenshot({ path: process.env.SCREENSHOT ?? undefined });
await context.close();
await close();

const seconds = (milliseconds) => `${(milliseconds / 1000).toFixed(1)} s`;
console.log(`\nThe line changed ${changes} times in ${values.seconds} s.`);
console.log(
  blurred.length > 0 ? `Still blurred:\n  ${blurred.join('\n  ')}` : `Sharp after ${seconds(sharpAfter)}.`,
);
console.log(
  `${tappable.parcels - tappable.missing} of ${tappable.parcels} parcels in view can be tapped after ${seconds(tappableAfter)}.`,
);
for (const message of failures) console.log(`Error on the page: ${message}`);
process.exit(blurred.length > 0 || tappable.missing > 0 || failures.length > 0 ? 1 : 0);
