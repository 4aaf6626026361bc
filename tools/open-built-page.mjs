/** Opens the built product once in Chromium, and fails when the page reports an error or never becomes usable. */
import { chromium } from 'playwright';
import { preview } from 'vite';
import { findChromium } from './chromium.mjs';
import { prepareChromium, projectFolder } from './prepare.mjs';

prepareChromium();
const server = await preview({
  root: projectFolder,
  preview: { port: 0, host: '127.0.0.1' },
  logLevel: 'warn',
});
const address = server.resolvedUrls.local[0];
const browser = await chromium.launch({ executablePath: findChromium() });
const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
const errors = [];
page.on('pageerror', (error) => errors.push(String(error)));
let failure;
try {
  await page.goto(address);
  await page.waitForSelector('[data-ready="true"]', { timeout: 60_000 });
  if (errors.length > 0) failure = errors.join('\n');
} catch (error) {
  failure = [String(error), ...errors].join('\n');
}
await browser.close();
await server.close();
if (failure) {
  console.error(`The built page does not start:\n${failure}`);
  process.exit(1);
}
console.log('The built page starts.');
process.exit(0);
