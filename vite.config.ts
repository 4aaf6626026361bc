import { defineConfig } from 'vite';
import { phonePlugins } from './dev/phone/plugin.ts';
import { dataService } from './dev/service/plugin.ts';
import { bundleSizes } from './tools/bundle-sizes.ts';
import { contentPolicy } from './tools/content-policy.ts';
import { earlyFiles } from './tools/early-files.ts';
import { leanIconFont } from './tools/lean-icon-font.ts';
import { phoneShell } from './tools/phone-shell.ts';
import { productSettings } from './tools/product-settings.ts';

export default defineConfig({
  base: './',
  cacheDir: process.env.VITE_CACHE_DIR ?? 'node_modules/.vite',
  plugins: [
    productSettings(),
    dataService(),
    phonePlugins(),
    leanIconFont(),
    bundleSizes(),
    earlyFiles(),
    phoneShell(),
    contentPolicy(),
  ],
  server: { port: 5180 },
  preview: { port: 5180 },
  worker: { format: 'es' },
  // The dev server would find these late and reload the page.
  optimizeDeps: {
    include: [
      '@sqlite.org/sqlite-wasm',
      'dompurify',
      'fflate',
      'geobuf',
      'handlebars/lib/handlebars/compiler/base',
      'pbf',
      'rbush',
    ],
  },
  build: {
    target: 'es2022',
    // What the page waits for is watched by `bundleSizes`.
    chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
    // Configuration looks classes up by name, so the names must survive.
    rolldownOptions: {
      output: {
        keepNames: true,
        // What the first screen needs comes in few files: many servers give a browser six at a time. The last piece of the script
        // engine is a tiny file that it asks for only when all others have come.
        codeSplitting: {
          includeDependenciesRecursively: false,
          groups: [
            { name: 'script-engine', test: /quickjs-emscripten-core/ },
            {
              name: 'first-screen',
              test: /node_modules\/leaflet|map-control\/(leaflet|taps|empty-image)|platform\/(line\/retry|scripts)|connection\/scripts|module\.wasm\?url/,
            },
          ],
        },
      },
    },
  },
});
