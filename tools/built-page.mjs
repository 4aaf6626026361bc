import { chromium } from 'playwright';
import { preview } from 'vite';
import { findChromium } from './chromium.mjs';
import { prepareChromium, preparePackages, projectFolder, runVite } from './prepare.mjs';

async function serve(outDir) {
  const server = await preview({
    root: projectFolder,
    build: { outDir },
    preview: { port: 0, host: '127.0.0.1', allowedHosts: ['.field.test'] },
    logLevel: 'warn',
  });
  return { address: server.resolvedUrls.local[0], close: () => server.close() };
}

/**
 * Serves the built product, with its data service, to a Chromium. `close` ends both. The service is also found on all hosts of
 * "field.test".
 */
export async function serveBuiltPage(outDir = 'dist') {
  prepareChromium();
  const server = await serve(outDir);
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--host-resolver-rules=MAP *.field.test 127.0.0.1'],
  });
  return {
    address: server.address,
    browser,
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

const VIOLATION = 'Forbidden by the content policy:';

/** A page of a phone's size, with a list to which its errors come, and whatever it wants that its content policy forbids. */
export async function openWatchedPage(browser) {
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
  const errors = [];
  page.on('pageerror', (error) => errors.push(String(error)));
  await page.addInitScript((word) => {
    addEventListener('securitypolicyviolation', ({ violatedDirective, blockedURI }) =>
      console.error(word, violatedDirective, blockedURI),
    );
  }, VIOLATION);
  page.on('console', (message) => {
    if (message.text().startsWith(VIOLATION)) errors.push(message.text());
  });
  return { page, errors };
}

/** Runs a check and says how it ended; gives the exit code. Errors that the page has reported by then count as well. */
export async function tellOutcome(name, errors, check) {
  await check().catch((error) => errors.unshift(String(error)));
  if (errors.length > 0) console.error(`${name} does not start:\n${errors.join('\n')}`);
  else console.log(`${name} starts.`);
  return errors.length > 0 ? 1 : 0;
}

/** Serves the product as it is now, unless the address of a running server is given. */
async function serveForMeasuring(address) {
  if (address) return { address, close: async () => {} };
  const outDir = 'dist-preview';
  if (runVite('build', '--mode', 'preview', '--outDir', outDir) !== 0) process.exit(1);
  return serve(outDir);
}

/**
 * For measurements: the address of the app. `control` asks its data service for trouble, or for an end to it; its page on
 * testing tells which there is.
 */
export async function openForMeasuring(givenAddress) {
  preparePackages();
  prepareChromium();
  const { address, close } = await serveForMeasuring(givenAddress);
  const control = (wishes) =>
    fetch(new URL('service/test/set', address), {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(wishes),
    });
  return { address, close, control };
}

/**
 * For measurements: a new device, with a storage on the disk as a phone has it. In the contexts that a browser opens beside
 * its own, all files lie in the memory of another process, and a database there is many times slower. One with a folder finds there
 * what an earlier one has left.
 */
export function newDevice(options, folder = '') {
  return chromium.launchPersistentContext(folder, { executablePath: findChromium(), ...options });
}

/** Ends the browser as a phone ends an app: nothing is written to the disk any more. */
export async function killDevice(context, page) {
  const session = await context.newCDPSession(page);
  const closed = new Promise((resolve) => context.once('close', resolve));
  session.send('Browser.crash').catch(() => {});
  await closed;
}

/**
 * Leaves only these of the configured tables to be loaded onto a device, so that a measurement needn't wait for the others. Gives
 * what tells whether the configuration has been read.
 *
 * @param settings further ones for these tables
 */
export async function limitTables(context, wanted, settings) {
  let isRead = false;
  await context.route(/AppConfig\.json/i, async (route) => {
    const response = await route.fetch().catch(() => null);
    // The page may have gone meanwhile.
    if (!response) return;
    const { localCacheTables, ...json } = await response.json();
    isRead ||= Array.isArray(localCacheTables);
    const tables = localCacheTables?.filter(({ tableName }) => wanted.includes(tableName)) ?? [];
    for (const table of tables) Object.assign(table, settings);
    await route.fulfill({ response, json: { ...json, localCacheTables: tables } }).catch(() => {});
  });
  return () => isRead;
}

/** Waits until the app has started and the device holds its tables, which come behind the start. */
export async function whenSettled(page) {
  await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 300_000 });
  await page.waitForFunction(() => Qel.Core.LocalCache.missingTables().length === 0, null, {
    timeout: 300_000,
  });
}
