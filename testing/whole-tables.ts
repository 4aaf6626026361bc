import { vi } from 'vitest';
import { appRegistry } from '../src/foundation/registries/application-objects.ts';
import { findTables } from '../src/start/steps/device-data.ts';

/** Waits until the device holds all that work without a network needs: it comes behind the start. */
export const tablesAreWhole = () =>
  vi.waitUntil(async () => (await findTables(appRegistry()!)) === 'all', { timeout: 60_000, interval: 200 });
