/**
 * What the name of a photo or recording looks like, and where such names stand in the value of a field: as the whole value, or
 * within sections, which are kept and sent as one JSON text.
 */
import { findNoted } from './noted-locations.ts';

type MediaKind = 'image' | 'audio';

/** Some records say of which kind a location is. */
const KIND = /^(image|audio):\/\//i;

/** A photo or recording with its whole content: nothing has to be read for it. */
const CONTENT = /^data:(image|audio|video)\//i;

const ON_DEVICE = /^(file|content):\/\//i;

/** Stands for a content that is kept beside a request. */
const KEPT = /^kept:(\d+)(\/audio)?$/;

/** Addresses on the device are short; what is longer is a text, or a content. */
export const LONGEST_ADDRESS = 4096;

const beginningOf = (text: string) => text.slice(0, 40);

/** What stands before the location or the content, if anything does. */
export const kindPrefixOf = (text: string): string => KIND.exec(beginningOf(text))?.[0] ?? '';

export const withoutKind = (text: string): string => text.slice(kindPrefixOf(text).length);

export const isContent = (text: string): boolean => CONTENT.test(withoutKind(beginningOf(text)));

export const keptNameOf = (id: string, kind: MediaKind): string =>
  `kept:${id}${kind === 'audio' ? '/audio' : ''}`;

export const keptIdOf = (text: string): string | undefined => KEPT.exec(beginningOf(text))?.[1];

/** Whether a text is nothing but the name of a photo or recording of this device, or its content. */
export function isMediaName(text: string): boolean {
  if (isContent(text) || kindPrefixOf(text) !== '') return true;
  if (text.length > LONGEST_ADDRESS) return false;
  return ON_DEVICE.test(text) || KEPT.test(text) || findNoted(text) !== undefined;
}

/** Where the ending of a file's name may stand at the earliest. */
const NOT_AT_START = 1;

/** What a text shows, by its beginning or by the name of its file. */
export function mediaKindOf(text: string): MediaKind | undefined {
  // A whole photo may stand in it.
  const lower = (text.length > LONGEST_ADDRESS ? beginningOf(text) : text).toLowerCase();
  const names = (...endings: string[]) => endings.some((ending) => lower.includes(ending, NOT_AT_START));
  if (lower.startsWith('data:image/') || names('.jpg', '.png')) return 'image';
  if (lower.startsWith('data:audio/') || names('.wav', '.aac')) return 'audio';
  return undefined;
}

/** The kind of what `isMediaName` is true for. The album's locations don't tell it; they are those of photos. */
export function kindOfNamed(text: string): MediaKind {
  if (KEPT.exec(text)?.[2] || /^audio/i.test(kindPrefixOf(text))) return 'audio';
  return mediaKindOf(withoutKind(text)) ?? 'image';
}

function read(value: string): unknown {
  if (!/^\s*[[{]/.test(value)) return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

type Replace = (text: string) => string | undefined;

function replaceWithin(data: unknown, replace: Replace): unknown {
  if (typeof data === 'string') return replace(data) ?? data;
  if (Array.isArray(data)) return data.map((each) => replaceWithin(each, replace));
  if (typeof data !== 'object' || data === null) return data;
  return Object.fromEntries(Object.entries(data).map(([name, each]) => [name, replaceWithin(each, replace)]));
}

/**
 * Shows `replace` the value or, where that is the JSON text of sections, each text within them. Gives the value with what it has
 * replaced; undefined when that is nothing.
 */
export function replaceTexts(value: string, replace: Replace): string | undefined {
  const data = read(value);
  if (typeof data === 'string') return replace(value);
  let isReplaced = false;
  const replaced = replaceWithin(data, (text) => {
    const other = replace(text);
    if (other !== undefined) isReplaced = true;
    return other;
  });
  return isReplaced ? JSON.stringify(replaced) : undefined;
}

/** Whether a value is the JSON text of sections. */
export const isSections = (value: string): boolean => typeof read(value) !== 'string';

/** The names of photos and recordings in the value of a field. */
export function mediaNamesIn(value: string): string[] {
  const names: string[] = [];
  replaceTexts(value, (text) => {
    if (isMediaName(text)) names.push(text);
    return undefined;
  });
  return names;
}

/** "1 photo and 2 recordings", for what the values of a record name; empty when that is nothing. */
export function describeMedia(values: readonly string[]): string {
  const kinds = values.flatMap(mediaNamesIn).map(kindOfNamed);
  const count = (kind: MediaKind, word: string) => {
    const { length } = kinds.filter((each) => each === kind);
    return length === 0 ? [] : [`${length} ${word}${length === 1 ? '' : 's'}`];
  };
  return [...count('image', 'photo'), ...count('audio', 'recording')].join(' and ');
}
