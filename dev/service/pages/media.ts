import { createHash } from 'node:crypto';
import { Failure } from '../failure.ts';
import type { Page } from '../request.ts';
import type { World } from '../worlds.ts';

/** A photo or recording that came with a record. */
export interface StoredMedia {
  type: string;
  bytes: Buffer;
}

/** Endings by which apps know a photo from a recording; others are named like their type. */
const ENDINGS: Record<string, string> = { 'image/jpeg': 'jpg', 'audio/x-wav': 'wav' };

/** Keeps a content that came inside a record's value as a file, and gives the link that takes its place. */
export function storedAsFile(world: World, value: string): string {
  const content = /^data:((?:image|audio|video)\/[\w.+-]+)[^,]*;base64,/i.exec(value);
  if (!content) return value;
  const type = content[1].toLowerCase();
  const id = `${world.media.size + 1}.${ENDINGS[type] ?? type.split('/')[1]}`;
  world.media.set(id, { type, bytes: Buffer.from(value.slice(content[0].length), 'base64') });
  return `GetMedia.aspx?id=${id}`;
}

export const getMedia: Page = (request) => {
  const found = request.world.media.get(request.need('id'));
  if (!found) throw new Failure('There is no such photo or recording');
  return { type: found.type, body: found.bytes };
};

/** What tests compare with the files of the device. */
export const mediaList = (world: World) =>
  [...world.media].map(([id, { type, bytes }]) => ({
    id,
    type,
    size: bytes.length,
    sha256: createHash('sha256').update(bytes).digest('hex'),
  }));
