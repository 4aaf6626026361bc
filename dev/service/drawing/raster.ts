import sharp from 'sharp';

const MAX_KEPT = 600;

/** Pictures by their drawing; a map asks for the same ones again and again. The last used stand at the end. */
const kept = new Map<string, Promise<Uint8Array>>();

/** A drawing as a PNG. Browsers read it beside their other work, while they build a whole page for every SVG. */
export function rasterize(drawing: string, density: number): Promise<Uint8Array> {
  const key = `${density} ${drawing}`;
  const picture = kept.get(key) ?? render(drawing, density);
  kept.delete(key);
  kept.set(key, picture);
  if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!);
  return picture;
}

/** Runs in a thread of its own. 72 dots per inch are one pixel per unit. */
const render = (drawing: string, density: number): Promise<Uint8Array> =>
  sharp(Buffer.from(drawing), { density: 72 * density })
    .png({ compressionLevel: 3 })
    .toBuffer();
