/**
 * How long a user waits from the page's load to a usable map, on the built product, and which requests wait for each
 * other: `node bench/start.mjs`. By default on a phone with a middling line; every value can be given:
 *
 *   --cpu 4        how many times slower than this machine the processor is
 *   --latency 170  milliseconds until the answer to a request begins
 *   --line 9       megabits per second
 *   --answer 0     further milliseconds that the data service takes for each answer
 *   --runs 3
 */
import { parseArgs } from 'node:util';
import { newDevice, openForMeasuring } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    cpu: { type: 'string', default: '4' },
    latency: { type: 'string', default: '170' },
    line: { type: 'string', default: '9' },
    answer: { type: 'string', default: '0' },
    runs: { type: 'string', default: '3' },
  },
});
const [cpu, latency, line, answer, runs] = [
  values.cpu,
  values.latency,
  values.line,
  values.answer,
  values.runs,
].map(Number);

const { address, close, control } = await openForMeasuring();

const setAnswerTime = (delay) => control({ delay });

/** Slows a page down as the options say. */
async function slowDown(page) {
  const device = await page.context().newCDPSession(page);
  const throughput = (line * 1_000_000) / 8;
  await device.send('Network.enable');
  await device.send('Network.emulateNetworkConditions', {
    offline: false,
    latency,
    downloadThroughput: throughput,
    uploadThroughput: throughput,
  });
  await device.send('Emulation.setCPUThrottlingRate', { rate: cpu });
}

/**
 * Runs in the page: for how many milliseconds the first answer after the start stops it, with a calculated field in each
 * of its 100 records. The time on the line doesn't count.
 */
async function readFirstAnswer() {
  const datasource = 'Wrenford.Public.Property/Parcels';
  const params = {
    datasource,
    fields: 'APN,TOTAL_VALUE,ACRES,VALUE_PER_ACRE',
    query: 'ACRES>0',
    maxRecords: 100,
  };
  const { MX } = Qel.Env.Connections;
  const answer = await new Promise((resolve, reject) => MX.query(params, resolve, reject));
  const start = performance.now();
  const [records] = Qel.Core.Collections.JSON2RecordSet(answer, '_QEL_ID', datasource);
  const values = records.toArray().map((record) => record.val('VALUE_PER_ACRE'));
  if (!values.every((value) => value > 0)) throw new Error(`No calculated values: ${values}`);
  return performance.now() - start;
}

/** When the last image of the first view has come. The tables that are loaded behind the start go on. */
async function lastImage(page) {
  const rest = 1500 + latency + answer;
  const end = await page.waitForFunction(
    (pause) => {
      const images = performance
        .getEntriesByType('resource')
        .filter(({ initiatorType }) => initiatorType === 'img');
      const last = Math.max(...images.map(({ responseEnd }) => responseEnd));
      return performance.now() - last > pause && last;
    },
    rest,
    { timeout: 300_000 },
  );
  return end.jsonValue();
}

/** One start with nothing in the browser's cache: its steps, and its requests, in milliseconds from the page's load. */
async function measureStart() {
  const context = await newDevice({ viewport: { width: 390, height: 844 } });
  const page = await context.newPage();
  await slowDown(page);
  await page.addInitScript(() => {
    performance.setResourceTimingBufferSize(2000);
    new MutationObserver(() => {
      if (document.documentElement.dataset.ready) performance.mark('ready');
    }).observe(document, { attributes: true, subtree: true, attributeFilter: ['data-ready'] });
  });
  await page.goto(address, { waitUntil: 'commit' });
  await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 300_000 });
  const start = await page.evaluate(() => {
    const [{ startTime: ready }] = performance.getEntriesByName('ready');
    const steps = performance
      .getEntriesByType('measure')
      .map(({ name, startTime, duration }) => ({ name, start: startTime, end: startTime + duration }));
    const requests = performance
      .getEntriesByType('resource')
      .filter(({ initiatorType }) => initiatorType !== 'img')
      .map(({ name, startTime, responseEnd }) => ({ name, start: startTime, end: responseEnd }));
    return { ready, steps, requests };
  });
  const firstAnswer = await page.evaluate(readFirstAnswer);
  const images = await lastImage(page);
  await context.close();
  return { ...start, images, firstAnswer };
}

/** The requests that the end had to wait for, from the first on: each was sent after the one before it was answered. */
function chainOf({ requests, ready }) {
  const chain = [];
  let end = ready;
  for (;;) {
    // One that took no time was waited for by nobody.
    const before = requests.filter((request) => request.end <= end && request.start < end && request.end > 0);
    if (before.length === 0) return chain;
    const last = before.reduce((one, other) => (other.end > one.end ? other : one));
    chain.unshift(last);
    end = last.start;
  }
}

const shortName = (name) => {
  const { pathname, searchParams } = new URL(name);
  searchParams.delete('MX_CANDY');
  return `${pathname.split('/').pop()} ${[...searchParams.values()].join(' ')}`.slice(0, 76);
};
const seconds = (milliseconds) => `${(milliseconds / 1000).toFixed(2).padStart(6)} s`;
const median = (list) => list.toSorted((one, other) => one - other)[Math.floor(list.length / 2)];

// The data service makes its tables, and the user's own layers, when they are first asked for.
await measureStart();
await setAnswerTime(answer);
const starts = [];
for (let i = 0; i < runs; i++) starts.push(await measureStart());
await close();

starts.sort((one, other) => one.ready - other.ready);
const typical = starts[Math.floor(starts.length / 2)];
console.log(
  `\nProcessor ${cpu} times slower, ${line} Mbit/s, ${latency} ms latency, ${answer} ms an answer\n`,
);
console.log(`${seconds(typical.steps[0].start)}  until the first screen`);
for (const { name, start, end } of typical.steps) console.log(`${seconds(end - start)}  ${name}`);
console.log(`${seconds(typical.ready)}  until the card closes`);
console.log(`${seconds(median(starts.map(({ images }) => images)))}  until all images are there`);
console.log(
  `${seconds(median(starts.map(({ firstAnswer }) => firstAnswer)))}  to read the first answer, 100 records with a calculated field\n`,
);
console.log('Requests that waited for each other (begin, time):');
for (const { name, start, end } of chainOf(typical))
  console.log(`${seconds(start)} ${seconds(end - start)}  ${shortName(name)}`);
process.exit(0);
