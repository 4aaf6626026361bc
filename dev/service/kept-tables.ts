import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const SOURCES = fileURLToPath(new URL('.', import.meta.url));
const FOLDER = fileURLToPath(new URL('../../node_modules/.sample-county/', import.meta.url));

/** The file differs as soon as anything in the data service does that may decide what its tables hold. */
function fileFor(parcels: number): string {
  const hash = createHash('sha256');
  const files = readdirSync(SOURCES, { recursive: true, withFileTypes: true }).filter((file) =>
    file.isFile(),
  );
  for (const path of files.map((file) => join(file.parentPath, file.name)).sort())
    hash.update(readFileSync(path));
  return join(FOLDER, `${parcels}-${hash.digest('hex').slice(0, 16)}.sqlite`);
}

/** The tables of a big county as an earlier server has laid them out. */
export function keptTables(parcels: number): Uint8Array | null {
  const file = fileFor(parcels);
  if (!existsSync(file)) return null;
  const { buffer, byteOffset, length } = readFileSync(file);
  // The engine takes no buffers of Node.
  return new Uint8Array(buffer, byteOffset, length);
}

/** They take some hundred MB, so only those of the last county are kept. */
export function keepTables(parcels: number, bytes: Uint8Array): void {
  rmSync(FOLDER, { recursive: true, force: true });
  mkdirSync(FOLDER, { recursive: true });
  // A server that is ended meanwhile leaves no half a file under the name.
  const draft = join(FOLDER, `${process.pid}.draft`);
  writeFileSync(draft, bytes);
  renameSync(draft, fileFor(parcels));
}
