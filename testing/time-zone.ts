import { cdp } from 'vitest/browser';

/** Does the work with the clock of another place. */
export async function inTimeZone(timezoneId: string, work: () => unknown): Promise<void> {
  const session = cdp() as { send(method: string, params: object): Promise<unknown> };
  await session.send('Emulation.setTimezoneOverride', { timezoneId });
  try {
    await work();
  } finally {
    await session.send('Emulation.setTimezoneOverride', { timezoneId: '' });
  }
}
