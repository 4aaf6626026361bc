const PNG = '\x89PNG\r\n\x1a\n';
const JPEG = '\xff\xd8';
/** A JPEG may become sharper step by step. Beyond the usual number, each takes time like a picture of its own. */
const STEP = '\xff\xda';
const USUAL_STEPS = 10;

/** How many pixels the contents of a file say that they have; not a number for all but PNGs and JPEGs. */
function pixelsOf(bytes: string): number {
  const wordAt = (at: number) => bytes.charCodeAt(at) * 256 + bytes.charCodeAt(at + 1);
  if (bytes.startsWith(PNG) && bytes.startsWith('IHDR', 12))
    return (wordAt(16) * 65_536 + wordAt(18)) * (wordAt(20) * 65_536 + wordAt(22));
  if (!bytes.startsWith(JPEG)) return Number.NaN;
  // From section to section, until one tells the size. Before it stand only those that say how long they are.
  for (let at = 2; ; at += 2 + wordAt(at + 2)) {
    const kind = wordAt(at);
    const isTable = kind === 0xffc4 || kind === 0xffcc || (kind >= 0xffdb && kind <= 0xfffe);
    if (isTable) continue;
    const isFrame = kind >= 0xffc0 && kind <= 0xffcf;
    const steps = bytes.split(STEP).length - 1;
    return isFrame ? wordAt(at + 5) * wordAt(at + 7) * Math.max(1, steps / USUAL_STEPS) : Number.NaN;
  }
}

/** A PNG or JPEG that stands in its address as a whole; null for all else. */
export function embeddedPicture(address: string): { address: string; pixels: number } | null {
  const [, kind, data] = /^\s*data:image\/(png|jpe?g);base64,([\w+/=\s]+)$/i.exec(address) ?? [];
  if (!data) return null;
  try {
    const pixels = pixelsOf(atob(data));
    return pixels > 0 ? { address: `data:image/${kind};base64,${data}`, pixels } : null;
  } catch {
    return null;
  }
}
