import { getGuid } from '../../foundation/util/basics.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { encodeXmlAttributeValue, getNodeValue, getXmlDom } from '../../foundation/util/xml.ts';
import { addressOfPlace, type MediaPlace, readAsDataAddress } from '../../platform/shell/files.ts';
import { findNoted } from './noted-locations.ts';

/** Where a photo or recording lies on the device. One without an address has its content in the picture store alone. */
export interface MediaSource {
  address?: string;
  /** The app's folders move with an update of the app, and the files in them too. */
  place?: MediaPlace;
}

export type MediaSources = Record<string, MediaSource>;

/** Stands before the id of a photo or recording whose content is kept beside the request. */
const KEPT = 'kept:';

/** Whether the value of a field stands for such a content. */
export const isKeptApart = (value: string): boolean => value.startsWith(KEPT);

/** What a value that names a photo or recording may begin with; some records say of which kind it is. */
const KIND = /^(image|audio):\/\//i;

/** A picture or recording with its whole content: nothing has to be read for it. */
const CONTENT = /^data:(image|audio|video)\//i;

/** Addresses on the device are short; what is longer is a text, or a content. */
const LONGEST_ADDRESS = 4096;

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

/** Where the photo or recording lies that a value names as a whole; undefined when it is no media of this device. */
function findMedia(value: string): (MediaSource & { content?: string }) | undefined {
  const address = value.replace(KIND, '');
  if (CONTENT.test(address)) return { content: address };
  if (address.length > LONGEST_ADDRESS) return undefined;
  const noted = findNoted(address);
  return noted && { address, ...noted };
}

/** As `findMedia`, for a value as it stands in the text of a request. */
function findMediaIn(value: string): ReturnType<typeof findMedia> {
  return /^(\/|[a-z][\w+.-]*:)/i.test(value) ? findMedia(unescapeXml(value)) : undefined;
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
const PATIENCE = 15_000;

function unescapeXml(text: string): string {
  return text.includes('&') ? getNodeValue(getXmlDom(`<Text>${text}</Text>`)) : text;
}

function readInTime(address: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(
      () => reject(new Error(`The file ${address} can not be read in time.`)),
      PATIENCE,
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
  const text = replaceValues(xml, (value) => {
    const found = findMediaIn(value);
    if (!found) return undefined;
    const id = getGuid();
    const { content, ...source } = found;
    media[id] = source;
    if (content) contents.set(id, content);
    return KEPT + id;
  });
  return { xml: text, media, contents };
}

/** Those of the photos and recordings that stand in the text: rows that were written have left it. */
export function mediaIdsIn(text: string, media: MediaSources = {}): string[] {
  return Object.keys(media).filter((id) => text.includes(`"${KEPT}${id}"`));
}

/** All ids that stand in a text of any form. */
export function mediaIdsNamedIn(text: string): string[] {
  return [...text.matchAll(/kept:(\d+)/g)].map(([, id]) => id);
}

/** Whether the row holds one of the photos and recordings that are kept beside its request. */
export function holdsMedia(row: Element, id: string): boolean {
  return [...row.attributes].some(({ value }) => value === KEPT + id);
}

/** Puts the contents in the place of their ids. */
export function attachMedia(xml: string, contents: ReadonlyMap<string, string>): string {
  return replaceValues(xml, (value) => {
    const content = isKeptApart(value) ? contents.get(value.slice(KEPT.length)) : undefined;
    return content && escapeXml(content);
  });
}

/**
 * The content of the photo or recording that a record's value names as a whole, as a data address. Undefined for any other
 * value, and for what can't be read now.
 */
export async function contentOfMedia(value: string): Promise<string | undefined> {
  const found = findMedia(value);
  if (!found || found.content) return found?.content;
  return readMedia(found).catch((failure) => {
    logError(failure);
    return undefined;
  });
}

/**
 * Puts the contents of photos and recordings in the place of their addresses on the device, and hands the text on once
 * the last of them has been dealt with. What can't be read, or is no photo or recording of this device, stays as it is.
 */
export function inlineMedia(text: string, done: (text: string) => void): void {
  const contents = new Map<string, Promise<string | undefined>>();
  replaceValues(text, (value) => {
    if (findMediaIn(value)) contents.set(value, contentOfMedia(unescapeXml(value)));
    return undefined;
  });
  if (contents.size === 0) {
    done(text);
    return;
  }
  Promise.all([...contents].map(async ([value, content]) => [value, await content] as const)).then((read) => {
    const found = new Map(read);
    done(replaceValues(text, (value) => found.get(value) && escapeXml(found.get(value)!)));
  });
}
