import type { Plugin } from 'vite';

/** Puts the plugins of a phone's shell into the page that the dev server gives for `/?shell=phone`. */
export function phonePlugins(): Plugin {
  return {
    name: 'phone-plugins',
    apply: 'serve',
    transformIndexHtml(_html, { originalUrl }) {
      const { searchParams } = new URL(originalUrl ?? '/', 'http://localhost');
      if (searchParams.get('shell') !== 'phone') return [];
      // It is there before the app's own module, as a shell's plugins are.
      const attrs = { type: 'module', src: '/dev/phone/phone.ts' };
      return [{ tag: 'script', attrs, injectTo: 'head-prepend' }];
    },
  };
}
