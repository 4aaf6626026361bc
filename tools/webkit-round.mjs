/**
 * The main road in WebKit, the engine of iPhones: tapped parcels, and a note that outlives a reload before it is finished. Needs the
 * driver of WebKitGTK, which Debian has as "webkit2gtk-driver", and "xvfb" where there is no display.
 *
 *   --address …    of a running server, in place of the built product
 */
import { spawn, spawnSync } from 'node:child_process';
import { request } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { openForMeasuring } from './built-page.mjs';

const DRIVER = 'WebKitWebDriver';
const PORT = 4477;
/** Milliseconds until what was tapped has to be there. */
const PATIENCE = 60_000;
const SIZE = { width: 390, height: 844 };

/**
 * Without a display the driver runs inside `xvfb-run`, so that program is needed as well.
 */
const needed = process.env.DISPLAY ? [DRIVER] : [DRIVER, 'xvfb-run'];
const missing = needed.find((program) => spawnSync('which', [program]).status !== 0);
if (missing) {
  console.error(`Nothing was tried: there is no "${missing}" on PATH.`);
  process.exit(1);
}

const { values } = parseArgs({ options: { address: { type: 'string' } } });
const { address, close, control } = await openForMeasuring(values.address);
await control({ mend: true });
/**
 * `-a` picks a free display number, and `-s` hands the screen's size to the X server. The screen
 * has to hold the window of `SIZE`.
 */
const screen = ['-a', '-s', '-screen 0 500x1000x24', DRIVER];
const [program, ...options] = process.env.DISPLAY ? [DRIVER] : ['xvfb-run', ...screen];
/**
 * `detached` makes the process the head of its own group, so that the end of the script can stop
 * it together with what it has started.
 */
const driver = spawn(program, [...options, `--port=${PORT}`], { detached: true, stdio: 'ignore' });

/** The driver closes each connection without a word, so none is used twice. */
function ask(method, path, body) {
  // WebDriver wraps each answer in `value`. A failed command carries `error` in there, which
  // becomes a rejection; otherwise the promise gives the bare value.
  return new Promise((resolve, reject) => {
    const asked = request({ port: PORT, method, path, agent: false }, async (answer) => {
      const parts = await answer.toArray();
      const { value } = JSON.parse(Buffer.concat(parts).toString());
      if (value?.error) reject(new Error(value.message || value.error));
      else resolve(value);
    });
    asked.on('error', reject).end(body && JSON.stringify(body));
  });
}

/** Tries until there is an answer that counts. */
async function until(what, attempt) {
  let last;
  // A failed attempt and a falsy answer both mean "not yet" and are followed by another try after
  // 200 ms. The last failure is kept for the message. The deadline is checked only between
  // attempts.
  for (const end = Date.now() + PATIENCE; Date.now() < end; await sleep(200)) {
    const found = await attempt().catch((failure) => {
      last = failure;
    });
    if (found) return found;
  }
  throw new Error(`${what}: waited in vain. ${last?.message ?? ''}`);
}

async function walk() {
  await until('The driver', async () => (await ask('GET', '/status')).ready);
  const { sessionId } = await ask('POST', '/session', { capabilities: {} });
  const session = `/session/${sessionId}`;
  // The function travels as source text and runs in the page. It sees nothing of this script's
  // variables, so whatever it needs must come through `args`, as JSON.
  const run = (work, ...args) =>
    ask('POST', `${session}/execute/sync`, { script: `return (${work})(...arguments)`, args });
  const isReady = () =>
    until('The start', () => run(() => document.documentElement.dataset.ready === 'true'));
  const tap = (x, y) => {
    const actions = [
      { type: 'pointerMove', x, y },
      { type: 'pointerDown', button: 0 },
      { type: 'pointerUp', button: 0 },
    ];
    return ask('POST', `${session}/actions`, { actions: [{ type: 'pointer', id: 'finger', actions }] });
  };
  // Finds the middle of the button, waits, and taps only if a second look gives the same place.
  // Any doubt returns false, and `until` begins again.
  const press = (label) =>
    until(label, async () => {
      const findPlace = (text) => {
        const buttons = [...document.querySelectorAll('button')].filter((one) => one.checkVisibility());
        // The last match in the document wins. Without a match the next line throws in the page,
        // which `until` takes as a reason to try again.
        const named = buttons.findLast((one) => [one.textContent.trim(), one.ariaLabel].includes(text));
        const { x, y, width, height } = named.getBoundingClientRect();
        const place = [Math.round(x + width / 2), Math.round(y + height / 2)];
        // A button that something else covers gives false. One at 20, 700 that is 100 wide and 40
        // high gives [70, 720].
        return named.contains(document.elementFromPoint(...place)) && place;
      };
      const place = await run(findPlace, label);
      await sleep(300);
      // What still moves would be missed.
      if (!place || String(await run(findPlace, label)) !== String(place)) return false;
      await tap(...place);
      return true;
    });

  await ask('POST', `${session}/window/rect`, SIZE);
  await ask('POST', `${session}/url`, { url: address });
  await isReady();
  for (const [x, y] of [
    [250, 300],
    [100, 300],
    [200, 200],
    [150, 400],
  ]) {
    await tap(x, y);
    await sleep(2500);
    // No open card counts as 0, just as one that has not been scrolled.
    const pulled = await run(() => document.querySelector('.id-panel-details')?.scrollTop ?? 0);
    if (pulled > 0) throw new Error(`The card of the parcel at ${x}, ${y} has sprung up by itself.`);
  }

  // The time makes the title differ from round to round, so finding it on the service proves that
  // this note has arrived.
  const title = `Round ${Date.now()}`;
  await press('Notes');
  await press('Write a note');
  const field = await until('The title', () =>
    ask('POST', `${session}/element`, { using: 'css selector', value: '#TITLE' }),
  );
  // WebDriver names an element by an object with a single entry, whose value is the id that the
  // path needs.
  await ask('POST', `${session}/element/${Object.values(field)[0]}/value`, { text: title });
  // The reload discards what the page holds in memory, so the text must have been stored by then.
  await sleep(2000);
  await ask('POST', `${session}/refresh`, {});
  await isReady();
  await press('Go on');
  await until('What was entered', () =>
    run((text) => document.querySelector('#TITLE').value === text, title),
  );
  await press('Finish');
  // Asks the service itself, since the page could show the note before it has been sent.
  await until('The note on the service', async () => {
    const state = await (await fetch(new URL('service/test/state', address))).text();
    return state.includes(title);
  });
  await ask('DELETE', session);
}

/**
 * Turns a failure into a value, so that the driver and the page's server are stopped in either
 * case.
 */
const failure = await walk().then(
  () => undefined,
  (reason) => reason,
);
console.log(failure ? `The round ended early. ${failure.message}` : 'The whole round works in WebKit.');
// The negative number addresses the whole process group, which includes a driver started through
// `xvfb-run`.
process.kill(-driver.pid);
await close();
process.exit(failure ? 1 : 0);
