import { isOnline } from '../platform/shell/network.ts';
import { settings } from './settings.ts';

/** Milliseconds of silence after which a start goes on with what the device holds. */
export const SILENCE = 5000;

/** Milliseconds before the second try: whoever has just changed from one network to another is not offline. */
const PAUSE = 100;

/** Whether the data service answers anything at all. */
export async function isServiceInReach(patience = SILENCE): Promise<boolean> {
  const signal = AbortSignal.timeout(patience);
  const knock = () =>
    fetch(`${settings.serviceAddress}InitSession.aspx`, { mode: 'no-cors', cache: 'no-store', signal }).then(
      () => true,
      () => false,
    );
  if (!isOnline()) return false;
  if (await knock()) return true;
  await new Promise((resolve) => setTimeout(resolve, PAUSE));
  return isOnline() && !signal.aborted && knock();
}
