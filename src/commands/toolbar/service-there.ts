import { serviceErrorOf } from '../../foundation/connection/types.ts';
import { remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';

/** Milliseconds. The check itself gives up before. */
const LONGEST_CHECK = 12_000;

/** Whether the data service answers now: a phone that has a network can't know. */
export async function isServiceThere(): Promise<boolean> {
  const endNotice = tellWhenSlow('Looking for a connection…');
  const connection = remoteConnectionWithId('MX');
  const check = new Promise<boolean>((resolve) => {
    connection.checkConnectionStatus({ maxAge: 0 }, (speed, failure) => {
      if (!speed) logError('Could not check connection status');
      // A refusal is an answer too.
      resolve(speed ? speed.online : serviceErrorOf(failure) !== undefined);
    });
  });
  const isThere = await within(LONGEST_CHECK, check);
  endNotice();
  return isThere === true;
}
