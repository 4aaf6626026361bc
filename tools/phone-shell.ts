import type { Plugin } from 'vite';

/** Has the page of a build for phones load the script that the shell puts beside it, before the app's own. */
export function phoneShell(): Plugin {
  return {
    name: 'phone-shell',
    apply: (_config, { command, mode }) => command === 'build' && mode === 'phone',
    transformIndexHtml: {
      order: 'post',
      handler: () => [{ tag: 'script', attrs: { src: 'cordova.js' }, injectTo: 'head-prepend' }],
    },
  };
}
