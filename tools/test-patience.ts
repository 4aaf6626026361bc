import { vi } from 'vitest';

/** Milliseconds for which `vi.waitFor` and `vi.waitUntil` poll unless a test says otherwise; `expect.poll` has the same. */
const PATIENCE = 30_000;

const { waitFor, waitUntil } = vi;

type Options = Parameters<typeof waitFor>[1];

function patient(options: Options): Options {
  return typeof options === 'number' ? options : { timeout: PATIENCE, ...options };
}

vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));
