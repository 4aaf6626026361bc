import type { HtmlTagDescriptor, Plugin } from 'vite';
import { type Chunk, FIRST_SCREEN, filesWith } from './bundle-sizes.ts';

/**
 * Has the page fetch all that its first screen needs at once. The code that logs in asks for it too, but only when it has come
 * itself: on a slow line that is one more answer to wait for.
 */
export function earlyFiles(): Plugin {
  return {
    name: 'early-files',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const files = new Set<string>();
        for (const file of Object.values(bundle)) {
          const isWanted =
            file.type === 'chunk' &&
            file.moduleIds.some((id) => FIRST_SCREEN.some((end) => id.endsWith(end)));
          if (isWanted) filesWith(file as Chunk, bundle, files);
        }
        return [...files]
          .filter((name) => !html.includes(name))
          .map((name): HtmlTagDescriptor => {
            const kind = name.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' };
            return {
              tag: 'link',
              attrs: { ...kind, crossorigin: true, href: `./${name}` },
              injectTo: 'head',
            };
          });
      },
    },
  };
}
