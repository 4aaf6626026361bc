import type { Plugin } from 'vite';

const SOURCES = /src: url[^;]+;\s+src: [^;]+?(url\('[^']+'\) format\('woff2'\))[^;]+;/;

/** Takes the icon font along in one format only: each browser that runs the app reads it. */
export function leanIconFont(): Plugin {
  return {
    name: 'lean-icon-font',
    enforce: 'pre',
    transform: {
      filter: { id: /\/font-awesome\.css$/ },
      handler(css) {
        if (!SOURCES.test(css)) this.error('The icon font names its files in another way than expected.');
        return css.replace(SOURCES, 'src: $1;');
      },
    },
  };
}
