/*
 * Checks whose requests are answered, in two ways. The table hands plain header sets to mayAsk
 * together with two named hosts. The second test needs a browser page: a sandboxed frame sends a
 * real request to an opened world, and the world's state, read afterwards, shows whether anything
 * changed.
 */
import { expect, test } from 'vitest';
import { mayAsk } from './callers.ts';
import { openWorld } from './test-world.ts';

const NAMED = ['field.example', '.maps.example'];

test.each<[string, object, boolean]>([
  ['a script', {}, true],
  ['the page that it brings', { origin: 'http://192.168.1.7:5180' }, true],
  ['another page of the machine', { origin: 'http://localhost:3000' }, true],
  ["a shell's page", { origin: 'capacitor://localhost' }, true],
  ['a picture of its page', { referer: 'http://192.168.1.7:5180/', 'sec-fetch-site': 'same-origin' }, true],
  ['an address that was typed in', { 'sec-fetch-site': 'none' }, true],
  ['a named page', { origin: 'https://field.example' }, true],
  ['one below a named host', { origin: 'https://a.maps.example:8443' }, true],
  ['a page from elsewhere', { origin: 'https://evil.test' }, false],
  ['one that calls itself alike', { origin: 'https://localhost.evil.test' }, false],
  ['one named like the end of a host', { origin: 'https://evilfield.example' }, false],
  ['a picture or link elsewhere', { referer: 'https://evil.test/' }, false],
  ['one that hides where it stands', { 'sec-fetch-site': 'cross-site' }, false],
  ['a page from a file', { origin: 'null' }, false],
])('the service hears %s: %o', (_who, headers, isHeard) => {
  expect(mayAsk({ host: '192.168.1.7:5180', ...headers }, NAMED)).toBe(isHeard);
});

test('a page that is closed off from this machine can change nothing', async () => {
  const world = await openWorld();
  const frame = document.createElement('iframe');
  // Without allow-same-origin the frame has an opaque origin, which the browser sends as the text
  // null.
  frame.setAttribute('sandbox', 'allow-scripts');
  const wish = JSON.stringify(world.address('test/set', { storeVersion: 'changed' }));
  frame.srcdoc = `<script>fetch(${wish}, { mode: 'no-cors', method: 'POST' }).then(() => parent.postMessage('asked', '*'))</script>`;
  const asked = new Promise((resolve) => {
    addEventListener('message', ({ source, data }) => source === frame.contentWindow && resolve(data));
  });
  document.body.append(frame);
  // With no-cors the fetch resolves whatever status comes back, so this only shows that the
  // request has ended, and the state has to tell the rest.
  expect(await asked).toBe('asked');
  expect((await world.state()).storeVersion).not.toBe('changed');
  frame.remove();
});
