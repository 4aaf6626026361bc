import { gzipSync } from 'node:zlib';
import type { Plugin, Rolldown } from 'vite';

interface Part {
  /** The modules with which it begins. */
  modules: string[];
  /** Bytes. One import too many brings whole rooms along, and nobody would notice. */
  limit?: number;
}

/** What the first screen needs beside the code that logs in. */
export const FIRST_SCREEN = ['src/start/app-setup.tsx', 'src/platform/map-control/leaflet/control.ts'];

/** What the page waits for. */
const PARTS: Record<string, Part> = {
  'First bundle, up to the login': { modules: ['src/start/main.ts'], limit: 118_000 },
  'Until the first screen': {
    modules: ['src/start/main.ts', ...FIRST_SCREEN],
    limit: 950_000,
  },
};

export type Chunk = Rolldown.OutputChunk & { viteMetadata?: { importedCss: Set<string> } };

/** The chunk with all that is loaded along with it, styles too. */
export function filesWith(
  chunk: Chunk,
  bundle: Rolldown.OutputBundle,
  found = new Set<string>(),
): Set<string> {
  if (found.has(chunk.fileName)) return found;
  found.add(chunk.fileName);
  for (const style of chunk.viteMetadata?.importedCss ?? []) found.add(style);
  for (const name of chunk.imports) filesWith(bundle[name] as Chunk, bundle, found);
  return found;
}

const kilobytes = (bytes: number) => `${(bytes / 1000).toFixed(0)} kB`;

/** Says at the end of a build how much the page loads before it can be used, and fails when that is too much. */
export function bundleSizes(): Plugin {
  /** Told when the builder's own list of files has been printed. */
  const lines: string[] = [];
  return {
    name: 'bundle-sizes',
    apply: 'build',
    writeBundle(_options, bundle) {
      const chunks = Object.values(bundle).filter((file): file is Chunk => file.type === 'chunk');
      for (const [part, { modules, limit = Number.POSITIVE_INFINITY }] of Object.entries(PARTS)) {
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
        if (size > limit) {
          this.error(
            `${part}: ${kilobytes(size)}, but ${kilobytes(limit)} at most. What has it begun to import?`,
          );
        }
        const compressed = contents.reduce((sum, content) => sum + gzipSync(content).length, 0);
        lines.push(`${part}: ${kilobytes(size)}, compressed ${kilobytes(compressed)}`);
      }
    },
    closeBundle() {
      for (const line of lines.splice(0)) console.log(line);
    },
  };
}
