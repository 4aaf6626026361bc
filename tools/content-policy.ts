import { createHash } from 'node:crypto';
import type { Plugin } from 'vite';
import type { Settings } from '../src/start/product-settings.ts';
import { builtSettings, PAGE } from './product-settings.ts';

/** Where the map provider's own control comes from, and what it fetches. */
const MAP_PROVIDER = ['https://*.bing.com', 'https://*.virtualearth.net'];

/** The hosts of all addresses in a value, each with those below it: a service shares its work among several. */
function hostsIn(value: unknown, found = new Set<string>()): Set<string> {
  if (typeof value === 'string' && /^https?:\/\//i.test(value) && !value.startsWith(PAGE)) {
    const { protocol, host } = new URL(value.replaceAll(/[{}]/g, ''));
    found.add(`${protocol}//${host}`);
    if (/^[\d.:]+$/.test(host)) return found;
    found.add(`${protocol}//*.${host}`);
    const [, ...others] = host.split('.');
    // A data centre's neighbours, but not all of "co.uk".
    if (others.length > 1 && !/^\w{2,3}\.\w\w(:\d+)?$/.test(others.join('.')))
      found.add(`${protocol}//*.${others.join('.')}`);
  } else if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) hostsIn(member, found);
  }
  return found;
}

/** The scripts that stand in the page itself, as a policy names them. */
const scriptsIn = (html: string): string[] =>
  [...html.matchAll(/<script>(.*?)<\/script>/gs)].map(
    ([, text]) => `'sha256-${createHash('sha256').update(text).digest('base64')}'`,
  );

/**
 * What the built page may load, run and reach: itself, and the hosts that its settings name. Styles may stand in the markup
 * of templates. Whatever else needs a host is added to the settings, as `furtherHosts`.
 */
function policyFor(settings: Settings, html: string): string {
  const hosts = [...hostsIn(settings), ...(settings.mapKey ? MAP_PROVIDER : [])];
  /** Files of the device, as plugins of a phone's shell name them. */
  const device = ['file:', 'content:', 'cdvfile:'];
  const rules: Record<string, string[]> = {
    'default-src': ["'none'"],
    'script-src': [
      ...["'self'", "'wasm-unsafe-eval'", ...scriptsIn(html)],
      ...(settings.mapKey ? MAP_PROVIDER : []),
    ],
    // The reader of buckets comes within the app's own code.
    'worker-src': ["'self'", 'blob:'],
    'style-src': ["'self'", "'unsafe-inline'", ...(settings.mapKey ? MAP_PROVIDER : [])],
    'font-src': ["'self'", 'data:'],
    'img-src': ["'self'", 'data:', 'blob:', ...device, ...hosts],
    'media-src': ["'self'", 'data:', 'blob:', ...device, ...hosts],
    'connect-src': ["'self'", 'data:', 'blob:', ...device, ...hosts],
    // Configured pages open in a frame over the app, wherever they are. The scheme "gap:" is a shell's own.
    'frame-src': ["'self'", 'https:', 'gap:'],
    'form-action': ["'none'"],
    'base-uri': ["'none'"],
  };
  return Object.entries(rules)
    .map(([name, sources]) => [name, ...sources].join(' '))
    .join('; ');
}

/** Writes the content policy into the built page. */
export function contentPolicy(): Plugin {
  let settings: Settings;
  return {
    name: 'content-policy',
    apply: 'build',
    configResolved(config) {
      settings = builtSettings(config);
    },
    transformIndexHtml: {
      // It holds for what stands behind it.
      order: 'post',
      handler: (html) => {
        const attrs = { 'http-equiv': 'Content-Security-Policy', content: policyFor(settings, html) };
        return [{ tag: 'meta', attrs, injectTo: 'head-prepend' }];
      },
    },
  };
}
