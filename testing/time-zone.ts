import { cdp } from 'vitest/browser';

/** Makes the browser take a setting of another place for as long as some work lasts. */
const during = (method: string, setting: string) => async (value: string, work: () => unknown) => {
  const session = cdp() as { send(method: string, params: object): Promise<unknown> };
  await session.send(method, { [setting]: value });
  try {
    await work();
  } finally {
    await session.send(method, { [setting]: '' });
  }
};

/** Does the work with the clock of another place. */
export const inTimeZone = during('Emulation.setTimezoneOverride', 'timezoneId');

/** Does the work on a phone of another language. */
export const inLanguage = during('Emulation.setLocaleOverride', 'locale');
