/*
 * Serves configuration files from the sample folder, overlaid with what has been written since.
 * Nothing goes back to the disk: `FileStore` keeps written files in memory, and they win over
 * sample files of the same key. Keys come from `normalName`, so reading, writing and overlaying
 * agree only while all use it.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { normalName } from './database.ts';

export interface ServiceFile {
  /** Folder names joined by ".". */
  folder: string;
  name: string;
  /** Pictures of pixels as base64. */
  text: string;
  modified: string;
}

const SAMPLE_FOLDER = fileURLToPath(new URL('../sample/files/', import.meta.url));

/**
 * Must give the same key as `normalName` gives for a caller's path, or a written file would not
 * replace its sample.
 */
const keyOf = (folder: string, name: string) => normalName(folder ? `${folder}.${name}` : name);

/** The configuration files of the sample account. Read anew now and then, so that an edit shows at the next reload. */
let sample = new Map<string, ServiceFile>();
let readAt = 0;

function sampleFiles(): Map<string, ServiceFile> {
  // At most one reading of the folder a second; `readAt` starts at 0, so the first call reads.
  if (Date.now() - readAt < 1000) return sample;
  readAt = Date.now();
  sample = new Map();
  for (const entry of readdirSync(SAMPLE_FOLDER, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = `${entry.parentPath}/${entry.name}`.replaceAll('\\', '/');
    // `maps/roads/style.xml` gives `maps` and `roads`; the filter drops the empty part that a
    // doubled slash leaves.
    const inside = path.slice(SAMPLE_FOLDER.length).split('/').slice(0, -1).filter(Boolean);
    const file = {
      folder: inside.join('.'),
      name: entry.name,
      text: readFileSync(path, /\.png$/i.test(path) ? 'base64' : 'utf8'),
      modified: statSync(path).mtime.toISOString(),
    };
    sample.set(keyOf(file.folder, file.name), file);
  }
  return sample;
}

/**
 * Escaping comes first and spares "*", as the dot of an inserted `.*` would otherwise be escaped
 * too.
 */
const asPattern = (text: string) =>
  new RegExp(`^${text.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*')}$`, 'i');

/** The sample files with what has been written since. Published and staging folders are one. */
export class FileStore {
  private readonly written = new Map<string, ServiceFile>();
  /**
   * Folders added by name, since others exist only through their files.
   */
  private readonly folders = new Set<string>();

  read(path: string): ServiceFile | undefined {
    const key = normalName(path);
    return this.written.get(key) ?? sampleFiles().get(key);
  }

  write(path: string, text: string): void {
    const known = this.read(path);
    const slash = path.lastIndexOf('/');
    // Without "/" the folder is the longest one that exists.
    let folder = path.slice(0, Math.max(0, slash)).replaceAll('/', '.');
    if (slash < 0) {
      const parts = path.split('.');
      // Longest first: for `a.b.style.xml` it tries `a.b.style`, then `a.b`. If that exists, the
      // name is `style.xml`; if no folder fits, the whole path is the name.
      for (let i = parts.length - 1; i > 0; i--) {
        const start = parts.slice(0, i).join('.');
        if (!this.hasFolder(start)) continue;
        folder = start;
        break;
      }
    }
    const name = slash < 0 ? path.slice(folder ? folder.length + 1 : 0) : path.slice(slash + 1);
    // A file that is already known keeps its folder and name as first spelt.
    this.written.set(normalName(path), {
      folder: known?.folder ?? folder,
      name: known?.name ?? name,
      text,
      modified: new Date().toISOString(),
    });
  }

  /** Files that a path with "*" names; a "*" stays inside its folder. */
  find(path: string): ServiceFile[] {
    const exact = path.includes('*') ? undefined : this.read(path);
    if (exact) return [exact];
    const slash = path.lastIndexOf('/');
    // Without a slash, the dots do not tell where the folder ends.
    if (slash < 0) return [];
    const folder = normalName(path.slice(0, slash));
    const pattern = asPattern(path.slice(slash + 1));
    return this.all().filter((file) => normalName(file.folder) === folder && pattern.test(file.name));
  }

  all(): ServiceFile[] {
    return [...new Map([...sampleFiles(), ...this.written]).values()];
  }

  hasFolder(folder: string): boolean {
    const key = normalName(folder);
    // The closing dots keep `map` from matching `maps`, while `a` still counts as a folder when
    // only `a.b` holds files.
    return (
      this.folders.has(key) || this.all().some((file) => `${normalName(file.folder)}.`.startsWith(`${key}.`))
    );
  }

  addFolder(folder: string): void {
    this.folders.add(normalName(folder));
  }
}
