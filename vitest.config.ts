import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig, mergeConfig } from 'vitest/config';
import { findChromium } from './tools/chromium.mjs';
import { keptModules } from './tools/kept-modules.ts';
import { OutcomeReporter } from './tools/outcome-reporter.mjs';
import { StuckReporter } from './tools/stuck-reporter.mjs';
import viteConfig from './vite.config.ts';

/** What benchmarks are measured against. Found only by the first run, it would make the page reload in its middle. */
const RIVALS = [
  '@mapbox/vector-tile',
  '@powersync/web',
  'flatbush',
  ...['Feature', 'Map', 'View', 'geom/Polygon', 'layer/Vector', 'source/Vector'].map(
    (name) => `ol/${name}.js`,
  ),
  ...['Fill', 'Stroke', 'Style'].map((name) => `ol/style/${name}.js`),
];

const isBenchmark = process.argv.includes('bench');

/** Pixels of the screen for one of the page, as most phones have them: what takes the one for the other shows only there. */
const PHONE_DENSITY = 3;

/**
 * Benchmarks run on a new device with a storage on the disk, as a phone has it. Where the tests run, all files lie in the memory
 * of another process, and a database there is many times slower.
 */
function newDevice(): string {
  const folder = mkdtempSync(join(tmpdir(), 'bench-device-'));
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

export default mergeConfig(
  viteConfig,
  defineConfig({
    optimizeDeps: { include: isBenchmark ? RIVALS : [] },
    plugins: process.argv.includes('run') ? [keptModules()] : [],
    test: {
      include: ['src/**/*.test.{ts,tsx}', 'dev/**/*.test.ts'],
      // The limits stand here only. They are generous: a busy machine is no fault of the code.
      testTimeout: 120_000,
      hookTimeout: 120_000,
      expect: { poll: { timeout: 30_000 } },
      // What a test has logged is told when it fails.
      silent: 'passed-only',
      reporters: ['default', new StuckReporter(), new OutcomeReporter()],
      setupFiles: ['tools/test-clean-device.ts', 'tools/test-patience.ts'],
      fileParallelism: !isBenchmark,
      browser: {
        enabled: true,
        headless: true,
        screenshotFailures: false,
        provider: playwright({
          launchOptions: { executablePath: findChromium() },
          contextOptions: { deviceScaleFactor: isBenchmark ? 1 : PHONE_DENSITY },
          persistentContext: isBenchmark && newDevice(),
        }),
        instances: [{ browser: 'chromium' }],
        viewport: { width: 390, height: 844 },
      },
    },
  }),
);
