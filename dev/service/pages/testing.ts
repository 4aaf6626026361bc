import { type Answer, jsonAnswer, type Page } from '../request.ts';
import type { World } from '../worlds.ts';
import { encodeXml } from '../xml.ts';
import { changeAsSomebodyElse } from './edits.ts';
import { mediaList } from './media.ts';

/**
 * Asks for trouble, so that tests can see how the client copes. Each wish is a parameter, an object as JSON:
 * `offline` true or false, `delay` in milliseconds, `bytesPerSecond`, `expire` (ends all sessions), `oneSession` true or
 * false, `storeVersion`, `lock` (a user's name, whose logins end; he gets no other one until `mend`), `refuse` {resource, action, recseq, message, times}, `fail` {page, file, message, status, cut, nth, times},
 * `change` {resource, action, values} (as somebody else), `alter` {resource, add: [{name, type, value}], remove: [name]}, `mend` (ends all trouble) and `reset` (the data as on the first day).
 */
export const setTrouble: Page = async (request) => {
  const { world, params } = request;
  const isTrue = (name: string) => params.get(name)?.toLowerCase() === 'true';
  const wish = (name: string) => {
    const value = JSON.parse(params.get(name) || '[]');
    return Array.isArray(value) ? value : [value];
  };
  if (isTrue('mend')) world.mend();
  if (isTrue('reset')) world.reset();
  if (params.has('offline')) world.isOffline = isTrue('offline');
  if (params.has('delay')) world.delay = Math.max(0, Number(params.get('delay')) || 0);
  if (params.has('bytespersecond'))
    world.bytesPerSecond = Math.max(0, Number(params.get('bytespersecond')) || 0);
  if (params.has('onesession')) world.hasOneSession = isTrue('onesession');
  if (params.has('storeversion')) world.storeVersion = params.get('storeversion') ?? '';
  if (isTrue('expire')) world.sessions.clear();
  const locked = params.get('lock');
  if (locked) {
    world.endLogins(locked);
    world.lockedOut.add(locked);
  }
  for (const refusal of wish('refuse')) {
    world.refusals.push({ message: 'Refused on request', times: 1, ...refusal });
  }
  for (const breakdown of wish('fail')) world.breakdowns.push({ page: '', times: 1, ...breakdown });
  for (const change of wish('change')) await changeAsSomebodyElse(request, change);
  for (const { resource, ...fields } of wish('alter'))
    (await world.ownDatabase([resource])).alterTable(resource, fields);
  return getState({ world });
};

const stateOf = (world: World) => ({
  world: world.name,
  offline: world.isOffline,
  delay: world.delay,
  bytesPerSecond: world.bytesPerSecond,
  oneSession: world.hasOneSession,
  storeVersion: world.storeVersion,
  sessions: [...world.sessions.values()].map(({ login, sessionId }) => ({ login, sessionId })),
  versions: [...world.versions.values()],
  refuse: world.refusals.filter((refusal) => refusal.times > 0),
  fail: world.breakdowns.filter((breakdown) => breakdown.times > 0),
  transactions: world.transactions,
  media: mediaList(world),
  requests: world.requests,
});

export const getState = ({ world }: { world: World }): Answer => jsonAnswer(stateOf(world));

/** The same for people: switches, and what has come in. */
export const testPage: Page = ({ world }) => ({
  type: 'text/html; charset=utf-8',
  body: `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Data service: trouble on request</title>
<style>
  body { max-width: 48rem; margin: 2rem auto; padding: 0 1rem; font: 16px/1.5 system-ui, sans-serif; color: #20302a; }
  button { margin: 0 .4rem .6rem 0; padding: .6rem .9rem; font: inherit; border: 1px solid #9db3a7; border-radius: .5rem;
    background: #eef5f0; }
  pre { padding: 1rem; overflow: auto; font-size: 13px; background: #f4f4ee; border-radius: .5rem; }
</style>
<h1>Trouble on request</h1>
<p>For the world “${world.name}” of the data service.</p>
<p id="wishes"></p>
<h2>Edits received</h2><pre id="edits"></pre>
<h2>State</h2><pre id="state"></pre>
<script type="module">
  const wishes = {
    'Lose the network': { offline: true }, 'Network back': { offline: false },
    'Answer slowly': { delay: 3000 }, 'Answer at once': { delay: 0 },
    'Thin line': { bytesPerSecond: 20000 }, 'Wide line': { bytesPerSecond: 0 },
    'End all sessions': { expire: true }, 'Refuse the next row': { refuse: {} },
    'Fail the next edit': { fail: { page: 'transaction' } }, 'End all trouble': { mend: true }, 'Reset the data': { reset: true },
  };
  const show = ({ transactions, requests, ...state }) => {
    document.querySelector('#edits').textContent = transactions.map((edit) => edit.xml).join('\\n\\n') || 'none';
    document.querySelector('#state').textContent = JSON.stringify({ ...state, requests: requests.length }, null, 2);
  };
  for (const [label, wish] of Object.entries(wishes)) {
    const button = document.createElement('button');
    button.textContent = label;
    button.onclick = async () => show(await (await fetch('set', { method: 'POST', body: JSON.stringify(wish),
      headers: { 'content-type': 'application/json' } })).json());
    document.querySelector('#wishes').append(button);
  }
  const refresh = async () => show(await (await fetch('state')).json());
  refresh();
  setInterval(refresh, 2000);
</script>
</html>`,
});

// Stand-ins for the app stores, which tell the newest version of the app.

export const storeLookup: Page = ({ world }) =>
  jsonAnswer({ resultCount: 1, results: [{ version: world.storeVersion }] });

export const storeDetails: Page = ({ world }) => ({
  type: 'text/html; charset=utf-8',
  body: `<!doctype html><title>Store</title><div><div class="hAyfc"></div><div class="hAyfc"></div><div class="hAyfc"></div>
<div class="hAyfc"><div>Current Version</div><span><div><span>${encodeXml(world.storeVersion)}</span></div></span></div></div>`,
});
