import type { Plugin } from 'vite';
import { builtSettings, PAGE } from './product-settings.ts';

/** Has the page of a build for phones load the script that the shell puts beside it, before the app's own. */
export function phoneShell(): Plugin {
  return {
    name: 'phone-shell',
    apply: (_config, { command, mode }) => command === 'build' && mode === 'phone',
    configResolved(config) {
      if (builtSettings(config).serviceAddress.startsWith(PAGE))
        config.logger.warn(
          'settings/phone.json names no "serviceAddress": on a phone, this product has no service.',
        );
    },
    transformIndexHtml: {
      order: 'post',
      handler: () => [{ tag: 'script', attrs: { src: 'cordova.js' }, injectTo: 'head-prepend' }],
    },
  };
}
