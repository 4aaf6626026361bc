import { isOnline } from '../platform/shell/network.ts';
import { isShellPresent } from '../platform/shell/runtime.ts';
import { isTrial, settings } from './settings.ts';

/** Milliseconds of silence after which a start goes on with what the device holds. */
export const SILENCE = 5000;

/** Milliseconds for which the start waits for an answer, and asks again when none comes. */
export const START_PATIENCE = 15_000;

/** Milliseconds before the second try: whoever has just changed from one network to another is not offline. */
const PAUSE = 100;

type Answer = 'the service' | 'somebody else' | 'no such page' | 'unclear';

/** What a gateway says in the place of a service that is down. */
const GATEWAY = [502, 503, 504];

/** Somebody on the way says this who lets nobody through, as a company's network does to a phone outside of it. */
const BARRIER = [401, 403, 407, 511];

/** Who answers. A page is that of a gateway, or of a wireless network that wants a login. Fails when nobody does. */
async function knock(signal: AbortSignal): Promise<Answer> {
  const address = `${settings.serviceAddress}InitSession.aspx`;
  const answer = await fetch(address, { cache: 'no-store', signal }).catch(() => null);
  if (answer) {
    const text = await answer.text();
    const isObject = /^\s*\{/.test(text);
    // Some hosts give the app's own page in the place of one that they don't have.
    const isAppItself = text.includes(`<title>${document.title}</title>`);
    if (isAppItself || (answer.status === 404 && !isObject)) return 'no such page';
    const isPage = /^\s*<(!doctype html|html)/i.test(text);
    const isBarred = answer.ok ? isPage : BARRIER.includes(answer.status) && !isObject;
    if (GATEWAY.includes(answer.status) || isBarred) return 'somebody else';
    // A healthy service may break down over this question; one that is out of order breaks down over every one.
    return answer.status >= 500 ? 'unclear' : 'the service';
  }
  // Whoever lets nobody read his answer is there all the same.
  await fetch(address, { mode: 'no-cors', cache: 'no-store', signal });
  return 'unclear';
}

/** Whether the data service answers anything at all. */
export async function isServiceInReach(patience = SILENCE): Promise<boolean> {
  const signal = AbortSignal.timeout(patience);
  const isThere = () =>
    knock(signal).then(
      (answer) => answer === 'the service' || answer === 'unclear',
      () => false,
    );
  if (!isOnline()) return false;
  if (await isThere()) return true;
  await new Promise((resolve) => setTimeout(resolve, PAUSE));
  return isOnline() && !signal.aborted && isThere();
}

const isAnswer = (wanted: Answer): Promise<boolean> =>
  knock(AbortSignal.timeout(SILENCE)).then(
    (answer) => answer === wanted,
    () => false,
  );

/** For a login that has failed: whether the data service itself was there, and in order, to refuse it. */
export const isServiceItself = () => isAnswer('the service');

/** Whether a page that came belongs to somebody on the way. A weak line makes nobody a gateway. */
export const isGateway = () => isAnswer('somebody else');

/** Whether a page says that its server has a fault: a phone doesn't tell with which status it has come. */
export const isOutOfOrder = (address: string) =>
  fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(SILENCE) }).then(
    ({ status }) => status >= 500,
    () => false,
  );

/** Whether the product was built without the address of its service, or with a wrong one. A phone's shell has none on its own host. */
export async function isServiceMissing(): Promise<boolean> {
  const isOwnHost = new URL(settings.serviceAddress).origin === location.origin;
  return (isShellPresent() && isOwnHost && !isTrial) || isAnswer('no such page');
}
