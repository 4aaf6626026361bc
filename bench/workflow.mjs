/**
 * A note on a parcel, from the tap to the data service: `node bench/workflow.mjs`. It measures how long the user waits for a step,
 * and then cuts the line when finished photo notes are sent, before or after the service has done its work, and kills the app in
 * between, in the end three times within a minute: each note has to be on the service once, with its photo if it has one.
 *
 *   --quick        only measures
 *   --cpu 4        how many times slower than this machine the processor is
 *   --address …    of a running server, in place of the built product
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { killDevice, newDevice, openForMeasuring, whenSettled } from '../tools/built-page.mjs';

const { values } = parseArgs({
  options: {
    quick: { type: 'boolean' },
    cpu: { type: 'string', default: '4' },
    address: { type: 'string' },
  },
});
/** Milliseconds. Edits that wait are sent every minute, also when no device tells that the line is back. */
const PATIENCE = 70_000;
const PARCEL = '147 Hazel Street';
const PHOTO = fileURLToPath(new URL('../docs/app.jpg', import.meta.url));

const { address, close, control } = await openForMeasuring(values.address);

await control({ mend: true, reset: true });
const folder = mkdtempSync(join(tmpdir(), 'device-'));
const failures = [];
let context;
let page;

async function openApp() {
  context = await newDevice({ viewport: { width: 390, height: 844 }, hasTouch: true }, folder);
  // Whoever drives a browser gets each line of its log, which takes longer than the step. A phone has no such listener.
  await context.addInitScript(() => {
    console.log = () => {};
  });
  page = await context.newPage();
  page.on('pageerror', ({ message }) => failures.push(message));
  await page.goto(address);
  await isReady();
}

/** A phone ends the app without a word, and the user opens it again. */
async function killApp() {
  await killDevice(context, page);
  await openApp();
}

const button = (name) => page.getByRole('button', { name, exact: true });
const isReady = () => whenSettled(page);

async function openParcel() {
  await page.locator('#vantu_locate_input, input[type=search], input').first().fill('');
  await page.locator('input').first().pressSequentially(PARCEL.slice(0, 11));
  await page.getByText(new RegExp(PARCEL, 'i')).first().click();
  await button('Notes').waitFor();
}

async function openNotes() {
  await button('Notes').click();
  await button('Write a note').waitFor();
}

/** Milliseconds from the tap until the element can be seen and has been painted. */
const timeTo = (name, selector) =>
  page.evaluate(
    ([label, wanted]) =>
      new Promise((resolve) => {
        const isShown = (element) => element?.checkVisibility();
        const found = [...document.querySelectorAll('button')].findLast(
          (element) => isShown(element) && element.textContent.trim() === label,
        );
        const start = performance.now();
        const look = () => {
          if (!isShown(document.querySelector(wanted))) setTimeout(look);
          else requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
        };
        found.click();
        look();
      }),
    [name, selector],
  );

/** Closes what is open: a nested workflow leads back to its parent first. */
async function leave() {
  const cross = page.locator('.stack-5[aria-hidden=false] [aria-label=Close]');
  while (await cross.isVisible()) {
    await cross.click();
    const question = button('Leave');
    if (await question.isVisible()) await question.click();
    await page.waitForTimeout(300);
  }
}

const middle = (times) => Math.round(times.sort((a, b) => a - b)[Math.floor(times.length / 2)]);

await openApp();
await openParcel();
await page.waitForTimeout(2000);
const device = await context.newCDPSession(page);
await device.send('Emulation.setCPUThrottlingRate', { rate: Number(values.cpu) });
const [first, next] = [[], []];
for (let run = 0; run < 7; run++) {
  await openNotes();
  first.push(await timeTo('Write a note', '#TITLE'));
  await leave();
}
for (let run = 0; run < 7; run++) {
  await page.locator('.fa-bars').first().click();
  await page.waitForTimeout(500);
  await button('Walk a round').click();
  await page.locator('#TITLE').fill('Hazel Street');
  next.push(await timeTo('Next', '#BODY'));
  await leave();
}
await device.send('Emulation.setCPUThrottlingRate', { rate: 1 });
console.log(
  `\nFrom the tap to the first field: ${middle(first)} ms. From Next to the next step: ${middle(next)} ms.`,
);

/** How often a note of that title is on the service, in the user's edit version: those that were cut with their photos. */
const countNotes = (title) =>
  page.evaluate(
    (text) =>
      new Promise((resolve) => {
        const question = {
          datasource: 'Wrenford.ida/Notes',
          fields: 'IMAGE_BODY',
          query: `TITLE = '${text}'${text.startsWith('Cut') ? " and IMAGE_BODY like 'GetMedia%'" : ''}`,
        };
        const take = (answer) => resolve([answer.Response.Results.Data?.Row ?? []].flat().length);
        window.Qel.Env.Connections.MX.getJson('GetQuery.aspx', question, take, () => resolve(-1));
      }),
    title,
  );

/** Sends what the device holds, and waits for the end of that run. */
const send = () =>
  page.evaluate(() => new Promise((done) => window.Qel.Core.LocalCache.syncNow(() => done())));
const isCut = async (times) => {
  const { fail } = await (await fetch(new URL('service/test/state', address))).json();
  return fail.every((trouble) => trouble.times < times);
};

const titles = [];
for (const cut of values.quick ? [] : ['before', 'after']) {
  for (const times of [1, 2]) {
    for (const closes of [false, true]) {
      const title = `Cut ${cut} the work, times ${times}${closes ? ', closed' : ''}`;
      titles.push(title);
      await openParcel();
      await button('Photo').click();
      const choosing = page.waitForEvent('filechooser');
      await button('Take photo').click();
      await (await choosing).setFiles(PHOTO);
      await page.locator('form img').waitFor();
      await page.locator('#TITLE').fill(title);
      await control({ fail: { page: 'transaction.aspx', cut, times } });
      await button('Finish').click();
      await page.locator('#TITLE').waitFor({ state: 'hidden' });
      // A run that is under way may have begun before the note was there.
      const sent = send();
      for (const end = Date.now() + PATIENCE; !(await isCut(times)); await page.waitForTimeout(100)) {
        if (Date.now() > end) throw new Error(`No request was cut: ${title}`);
      }
      if (closes) {
        sent.catch(() => {});
        await killApp();
      } else await sent;
      await control({ mend: true });
    }
  }
}
for (let end = 1; end <= 3 && !values.quick; end++) {
  const title = `Before end ${end}`;
  titles.push(title);
  await openParcel();
  await openNotes();
  await button('Write a note').click();
  await page.locator('#TITLE').fill(title);
  await button('Finish').click();
  await page.locator('#TITLE').waitFor({ state: 'hidden' });
  await killApp();
}
if (titles.length > 0) await send();
let lost = 0;
for (const title of titles) {
  let count = await countNotes(title);
  for (const end = Date.now() + PATIENCE; count < 1 && Date.now() < end; count = await countNotes(title)) {
    await page.waitForTimeout(500);
  }
  if (count !== 1) lost++;
  console.log(`${count === 1 ? 'Once' : `${count} times`} on the service: ${title}`);
}
for (const message of failures) console.log(`Error on the page: ${message}`);
await context.close();
rmSync(folder, { recursive: true, force: true });
await close();
process.exit(lost > 0 || failures.length > 0 ? 1 : 0);
