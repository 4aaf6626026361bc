import { chromium } from 'playwright';
import { preview } from 'vite';
import { findChromium } from './chromium.mjs';
import { prepareChromium, preparePackages, projectFolder, runVite } from './prepare.mjs';

/** Serves the built product, with its data service, to a Chromium. `close` ends both. */
export async function serveBuiltPage(outDir = 'dist') {
  prepareChromium();
  const server = await preview({
    root: projectFolder,
    build: { outDir },
    preview: { port: 0, host: '127.0.0.1' },
    logLevel: 'warn',
  });
  const browser = await chromium.launch({ executablePath: findChromium() });
  return {
    address: server.resolvedUrls.local[0],
    browser,
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

/** For measurements: the app of a running server, or without an address the product as it is built now. */
export async function openForMeasuring(address) {
  if (address) {
    const browser = await chromium.launch({ executablePath: findChromium() });
    return { address, browser, close: () => browser.close() };
  }
  preparePackages();
  const outDir = 'dist-preview';
  if (runVite('build', '--mode', 'preview', '--outDir', outDir) !== 0) process.exit(1);
  return serveBuiltPage(outDir);
}

/**
 * For measurements: a new device, with a storage on the disk as a phone has it. In the contexts that a browser opens beside
 * its own, all files lie in the memory of another process, and a database there is many times slower.
 */
export function newDevice(options) {
  return chromium.launchPersistentContext('', { executablePath: findChromium(), ...options });
}
