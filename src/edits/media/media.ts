import { getGuid } from '../../foundation/util/basics.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { encodeXmlAttributeValue } from '../../foundation/util/xml.ts';
import { addressOfPlace, type MediaPlace, readAsDataAddress } from '../../platform/shell/files.ts';
import {
  isContent,
  keptIdOf,
  keptNameOf,
  kindOfNamed,
  LONGEST_ADDRESS,
  replaceTexts,
  withoutKind,
} from './media-names.ts';
import { findNoted } from './noted-locations.ts';

/** Where a photo or recording lies on the device. One without an address has its content in the picture store alone. */
interface MediaSource {
  address?: string;
  /** The app's folders move with an update of the app, and the files in them too. */
  place?: MediaPlace;
}

export type MediaSources = Record<string, MediaSource>;

/**
 * The text of a request with some of its attribute values replaced; undefined leaves one as it is. The values are searched by
 * hand, as they stand in the text: regular expressions give up on texts of many megabytes.
 */
function replaceValues(text: string, replace: (value: string) => string | undefined): string {
  let result = '';
  let position = 0;
  for (let start = text.indexOf('="') + 2; start > 1; ) {
    const end = text.indexOf('"', start);
    if (end < 0) break;
    const replacement = replace(text.slice(start, end));
    if (replacement !== undefined) {
      result += text.slice(position, start) + replacement;
      position = end;
    }
    start = text.indexOf('="', end + 1) + 2;
  }
  return result + text.slice(position);
}

/** Where the photo or recording lies that a text names; undefined when it is no media of this device. */
function findMedia(text: string): (MediaSource & { content?: string }) | undefined {
  const address = withoutKind(text);
  if (isContent(address)) return { content: address };
  if (address.length > LONGEST_ADDRESS) return undefined;
  const noted = findNoted(address);
  return noted && { address, ...noted };
}

/** The text of a request with other texts in the place of some that its values hold, also within sections. */
function replaceInRequest(xml: string, replace: (text: string) => string | undefined): string {
  return replaceValues(xml, (value) => {
    if (!/^(\s*[[{]|\/|[a-z][\w+.-]*:)/i.test(value)) return undefined;
    const replaced = replaceTexts(unescapeXml(value), replace);
    return replaced === undefined ? undefined : escapeXml(replaced);
  });
}

function escapeXml(text: string): string {
  return /[&<>"]/.test(text) ? encodeXmlAttributeValue(text) : text;
}

/** The text without the contents of photos and recordings, which no log has room for. */
export function withoutContents(text: string): string {
  const [first, ...parts] = text.split(';base64,');
  return parts.reduce((result, part) => `${result};base64,…${part.slice(part.indexOf('"'))}`, first);
}

/** Milliseconds. A file that the device fetches from elsewhere may never come. */
const LONGEST_READING = 15_000;

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** By hand: a parser of documents may refuse texts as long as some photos. */
function unescapeXml(text: string): string {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi, (_entity, hex, decimal, name) =>
    name ? ENTITIES[name] : String.fromCodePoint(Number.parseInt(hex ?? decimal, hex ? 16 : 10)),
  );
}

function readInTime(address: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(
      () => reject(new Error(`The file ${address} can not be read in time.`)),
      LONGEST_READING,
    );
    readAsDataAddress(address.startsWith('/') ? `file://${address}` : address)
      .then(resolve, reject)
      .finally(() => clearTimeout(timer));
  });
}

/** The content of a photo or recording on the device, also when its folder has moved. */
export async function readMedia({ address, place }: MediaSource): Promise<string> {
  const addresses = [address, place && addressOfPlace(place)].filter((each) => each !== undefined);
  let failure: unknown = new Error('The content of a photo or recording is no longer on this device.');
  for (const each of new Set(addresses)) {
    try {
      return await readInTime(each);
    } catch (reason) {
      failure = reason;
    }
  }
  throw failure;
}

/**
 * Takes the photos and recordings of this device out of a request's text and leaves an id in the place of each. `contents`
 * holds those that the text itself held.
 */
export function detachMedia(xml: string): {
  xml: string;
  media: MediaSources;
  contents: Map<string, string>;
} {
  const media: MediaSources = {};
  const contents = new Map<string, string>();
  const text = replaceInRequest(xml, (name) => {
    const found = findMedia(name);
    if (!found) return undefined;
    const id = getGuid();
    const { content, ...source } = found;
    media[id] = source;
    if (content) contents.set(id, content);
    return keptNameOf(id, kindOfNamed(name));
  });
  return { xml: text, media, contents };
}

/** The ids of all photos and recordings for which ids stand in a text of any form. */
export function mediaIdsNamedIn(text: string): string[] {
  return [...text.matchAll(/kept:(\d+)/g)].map(([, id]) => id);
}

/** Those of the photos and recordings that stand in the text: rows that were written have left it. */
export function mediaIdsIn(text: string, media: MediaSources = {}): string[] {
  const named = new Set(mediaIdsNamedIn(text));
  return Object.keys(media).filter((id) => named.has(id));
}

/** The ids of the photos and recordings that are kept beside the request of a value. */
export function keptIdsIn(value: string): string[] {
  const ids: string[] = [];
  if (value.includes('kept:')) {
    replaceTexts(value, (text) => {
      const id = keptIdOf(text);
      if (id !== undefined) ids.push(id);
      return undefined;
    });
  }
  return ids;
}

/** Whether the row holds one of the photos and recordings that are kept beside its request. */
export function holdsMedia(row: Element, id: string): boolean {
  return [...row.attributes].some(({ value }) => keptIdsIn(value).includes(id));
}

/** Puts the contents in the place of their ids. */
export function attachMedia(xml: string, contents: ReadonlyMap<string, string>): string {
  return replaceInRequest(xml, (text) => contents.get(keptIdOf(text) ?? ''));
}

/**
 * The content of the photo or recording that a text names, as a data address. Undefined for any other text, and for what can't
 * be read now.
 */
export async function contentOfMedia(text: string): Promise<string | undefined> {
  const found = findMedia(text);
  if (!found || found.content) return found?.content;
  return readMedia(found).catch((failure) => {
    logError(failure);
    return undefined;
  });
}

type ReplaceIn<Text> = (replace: (text: string) => string | undefined) => Text;

/** Replaces what names a photo or recording by its content, once the last of them has been read. */
async function withContents<Text>(replaceIn: ReplaceIn<Text>): Promise<Text> {
  const contents = new Map<string, Promise<string | undefined>>();
  replaceIn((text) => {
    if (findMedia(text)) contents.set(text, contentOfMedia(text));
    return undefined;
  });
  const read = new Map(
    await Promise.all([...contents].map(async ([text, content]) => [text, await content] as const)),
  );
  return replaceIn((text) => read.get(text));
}

/**
 * The value of a field with the contents of the photos and recordings that it names, also within sections. Undefined where there
 * are none to put in.
 */
export async function valueWithContents(value: string): Promise<string | undefined> {
  const replaced = await withContents((replace) => replaceTexts(value, replace));
  return replaced === value ? undefined : replaced;
}

/**
 * Puts the contents of photos and recordings in the place of their addresses on the device, and hands the text on once
 * the last of them has been dealt with. What can't be read, or is no photo or recording of this device, stays as it is.
 */
export function inlineMedia(text: string, done: (text: string) => void): void {
  let hasMedia = false;
  replaceInRequest(text, (each) => {
    hasMedia ||= findMedia(each) !== undefined;
    return undefined;
  });
  if (hasMedia) withContents((replace) => replaceInRequest(text, replace)).then(done);
  else done(text);
}
