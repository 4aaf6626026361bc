import { gzipSync } from 'node:zlib';
import type { Plugin, Rolldown } from 'vite';

/** What the page waits for, by the modules with which each of its parts begins. */
const PARTS = {
  'First bundle, up to the login': ['src/start/main.ts'],
  'Until the first screen': [
    'src/start/main.ts',
    'src/start/rooms.ts',
    'src/platform/map-control/leaflet/control.ts',
  ],
};

type Chunk = Rolldown.OutputChunk & { viteMetadata?: { importedCss: Set<string> } };

/** The chunk with all that is loaded along with it, styles too. */
function filesWith(chunk: Chunk, bundle: Rolldown.OutputBundle, found = new Set<string>()): Set<string> {
  if (found.has(chunk.fileName)) return found;
  found.add(chunk.fileName);
  for (const style of chunk.viteMetadata?.importedCss ?? []) found.add(style);
  for (const name of chunk.imports) filesWith(bundle[name] as Chunk, bundle, found);
  return found;
}

const kilobytes = (bytes: number) => `${(bytes / 1000).toFixed(0)} kB`;

/** Says at the end of a build how much the page loads before it can be used. */
export function bundleSizes(): Plugin {
  /** Told when the builder's own list of files has been printed. */
  const lines: string[] = [];
  return {
    name: 'bundle-sizes',
    apply: 'build',
    writeBundle(_options, bundle) {
      const chunks = Object.values(bundle).filter((file): file is Chunk => file.type === 'chunk');
      for (const [part, modules] of Object.entries(PARTS)) {
        const files = new Set<string>();
        for (const module of modules) {
          const chunk = chunks.find(({ moduleIds }) => moduleIds.some((id) => id.endsWith(module)));
          if (!chunk) this.error(`No chunk of the build holds ${module}.`);
          filesWith(chunk, bundle, files);
        }
        const contents = [...files].map((name) => {
          const file = bundle[name];
          return Buffer.from(file.type === 'chunk' ? file.code : file.source);
        });
        const size = contents.reduce((sum, { length }) => sum + length, 0);
        const compressed = contents.reduce((sum, content) => sum + gzipSync(content).length, 0);
        lines.push(`${part}: ${kilobytes(size)}, compressed ${kilobytes(compressed)}`);
      }
    },
    closeBundle() {
      for (const line of lines.splice(0)) console.log(line);
    },
  };
}
