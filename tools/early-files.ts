import type { HtmlTagDescriptor, Plugin } from 'vite';
import { type Chunk, FIRST_SCREEN, filesWith } from './bundle-sizes.ts';

/** What the start needs as soon as its first screen stands there. */
const NEXT = 'src/start/rooms.ts';

/**
 * Has the page fetch all that its first screen needs at once. The code that logs in asks for it too, but only when it has come
 * itself: on a slow line that is one more answer to wait for. What comes next follows while the user logs in; it is only read when
 * somebody asks for it.
 */
export function earlyFiles(): Plugin {
  return {
    name: 'early-files',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const filesOf = (isWanted: (id: string) => boolean) => {
          const files = new Set<string>();
          for (const file of Object.values(bundle)) {
            if (file.type === 'chunk' && file.moduleIds.some(isWanted))
              filesWith(file as Chunk, bundle, files);
          }
          return [...files].filter((name) => !html.includes(name));
        };
        const linkTo = (name: string, more?: HtmlTagDescriptor['attrs']): HtmlTagDescriptor => {
          const kind = name.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' };
          return {
            tag: 'link',
            attrs: { ...kind, ...more, crossorigin: true, href: `./${name}` },
            injectTo: 'head',
          };
        };
        const first = filesOf((id) => FIRST_SCREEN.some((end) => id.endsWith(end)));
        const next = filesOf((id) => id.endsWith(NEXT)).filter((name) => !first.includes(name));
        return [
          ...first.map((name) => linkTo(name)),
          ...next.map((name) => linkTo(name, { fetchpriority: 'low' })),
        ];
      },
    },
  };
}
