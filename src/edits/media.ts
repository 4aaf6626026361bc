import { getGuid } from '../foundation/util/basics.ts';
import { error as logError } from '../foundation/util/log.ts';
import { getNodeValue, getXmlDom } from '../foundation/util/xml.ts';
import {
  addressOfPlace,
  isOwnMedia,
  type MediaPlace,
  placeOf,
  readAsDataAddress,
} from '../platform/shell/files.ts';

/** Where a photo or recording lies on the device. One without an address has its content in the picture store alone. */
export interface MediaSource {
  address?: string;
  /** The app's folders move with an update of the app, and the files in them too. */
  place?: MediaPlace;
}

export type MediaSources = Record<string, MediaSource>;

/** An attribute value such as "image://file:///photos/1.jpg", as it stands in the text of a request. */
const REFERENCE = /(?<=")(image|audio):\/\/([^"]*)(?=")/gi;

/** The same for one whose content is kept beside the request, by its id. */
const KEPT_REFERENCE = /(?<=")(?:image|audio):\/\/kept:([^"]*)(?=")/gi;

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
  const text = xml.replace(REFERENCE, (reference, kind: string, escapedAddress: string) => {
    const address = unescapeXml(escapedAddress);
    if (!isOwnMedia(address)) return reference;
    const id = getGuid();
    if (/^data:/i.test(address)) {
      media[id] = {};
      contents.set(id, address);
    } else media[id] = { address, place: placeOf(address) };
    return `${kind}://kept:${id}`;
  });
  return { xml: text, media, contents };
}

/** The ids that `detachMedia` has left in a text. */
export function mediaIdsIn(text: string): string[] {
  return [...text.matchAll(KEPT_REFERENCE)].map(([, id]) => id);
}

/** Puts the contents in the place of their ids. */
export function attachMedia(xml: string, contents: ReadonlyMap<string, string>): string {
  return xml.replace(KEPT_REFERENCE, (reference, id: string) => contents.get(id) ?? reference);
}

/**
 * Puts the contents of photos and recordings in the place of their addresses on the device, and hands the text on once
 * the last of them has been dealt with. What can't be read, or is no photo or recording of the app, stays as it is.
 */
export function inlineMedia(text: string, done: (text: string) => void): void {
  const references = [...text.matchAll(REFERENCE)];
  const contents = references.map(async ([reference, , escapedAddress]) => {
    try {
      const address = unescapeXml(escapedAddress);
      return isOwnMedia(address) ? await readInTime(address) : reference;
    } catch (failure) {
      logError(failure);
      return reference;
    }
  });
  if (contents.length === 0) {
    done(text);
    return;
  }
  Promise.all(contents).then((texts) => {
    let index = 0;
    done(text.replace(REFERENCE, () => texts[index++]));
  });
}
