import { getGuid } from '../../foundation/util/basics.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { getNodeValue, getXmlDom } from '../../foundation/util/xml.ts';
import {
  addressOfPlace,
  isOwnMedia,
  type MediaPlace,
  placeOf,
  readAsDataAddress,
} from '../../platform/shell/files.ts';

/** Where a photo or recording lies on the device. One without an address has its content in the picture store alone. */
export interface MediaSource {
  address?: string;
  /** The app's folders move with an update of the app, and the files in them too. */
  place?: MediaPlace;
}

export type MediaSources = Record<string, MediaSource>;

/** Begins an attribute value such as "image://file:///photos/1.jpg", as it stands in the text of a request. */
const REFERENCE = /"(image|audio):\/\//gi;

/** Stands before the id of one whose content is kept beside the request. */
const KEPT = 'kept:';

interface Reference {
  kind: string;
  /** As it stands in the text. */
  address: string;
  start: number;
  end: number;
}

/** All references of a text. Contents are searched by hand: regular expressions give up on texts of many megabytes. */
function referencesIn(text: string): Reference[] {
  const references: Reference[] = [];
  for (const { 0: opening, 1: kind, index } of text.matchAll(REFERENCE)) {
    const end = text.indexOf('"', index + 1);
    if (end < 0) break;
    references.push({ kind, address: text.slice(index + opening.length, end), start: index + 1, end });
  }
  return references;
}

/** The text with what `replace` gives in the place of each reference; undefined leaves it as it is. */
function replaceReferences(text: string, replace: (reference: Reference) => string | undefined): string {
  let result = '';
  let position = 0;
  for (const reference of referencesIn(text)) {
    const replacement = replace(reference);
    if (replacement === undefined) continue;
    result += text.slice(position, reference.start) + replacement;
    position = reference.end;
  }
  return result + text.slice(position);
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
    readAsDataAddress(address)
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
 * Takes the photos and recordings of the app out of a request's text and leaves an id in the place of each. `contents`
 * holds those that the text itself held.
 */
export function detachMedia(xml: string): {
  xml: string;
  media: MediaSources;
  contents: Map<string, string>;
} {
  const media: MediaSources = {};
  const contents = new Map<string, string>();
  const text = replaceReferences(xml, ({ kind, address: escapedAddress }) => {
    const address = unescapeXml(escapedAddress);
    if (!isOwnMedia(address)) return undefined;
    const id = getGuid();
    if (/^data:/i.test(address)) {
      media[id] = {};
      contents.set(id, address);
    } else media[id] = { address, place: placeOf(address) };
    return `${kind}://${KEPT}${id}`;
  });
  return { xml: text, media, contents };
}

const keptId = ({ address }: Reference) =>
  address.startsWith(KEPT) ? address.slice(KEPT.length) : undefined;

/** The ids that `detachMedia` has left in a text. */
export function mediaIdsIn(text: string): string[] {
  return referencesIn(text)
    .map(keptId)
    .filter((id) => id !== undefined);
}

/** Puts the contents in the place of their ids. */
export function attachMedia(xml: string, contents: ReadonlyMap<string, string>): string {
  return replaceReferences(xml, (reference) => contents.get(keptId(reference) ?? ''));
}

/**
 * Puts the contents of photos and recordings in the place of their addresses on the device, and hands the text on once
 * the last of them has been dealt with. What can't be read, or is no photo or recording of the app, stays as it is.
 */
export function inlineMedia(text: string, done: (text: string) => void): void {
  const contents = referencesIn(text).map(async ({ address: escapedAddress }) => {
    try {
      const address = unescapeXml(escapedAddress);
      return isOwnMedia(address) ? await readInTime(address) : undefined;
    } catch (failure) {
      logError(failure);
      return undefined;
    }
  });
  if (contents.length === 0) {
    done(text);
    return;
  }
  Promise.all(contents).then((texts) => {
    let index = 0;
    done(replaceReferences(text, () => texts[index++]));
  });
}
