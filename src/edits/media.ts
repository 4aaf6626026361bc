import { error as logError } from '../foundation/util/log.ts';
import { getNodeValue, getXmlDom } from '../foundation/util/xml.ts';
import { isOwnMedia, readAsDataAddress } from '../platform/shell/files.ts';

/** An attribute value such as "image://file:///photos/1.jpg", as it stands in the text of a request. */
const REFERENCE = /(?<=")(?:image|audio):\/\/([^"]*)(?=")/gi;

function unescapeXml(text: string): string {
  return getNodeValue(getXmlDom(`<Text>${text}</Text>`));
}

/**
 * Puts the contents of photos and recordings in the place of their addresses on the device, and hands the text on once
 * the last of them has been dealt with. What can't be read, or is no photo or recording of the app, stays as it is.
 */
export function inlineMedia(text: string, done: (text: string) => void): void {
  const references = [...text.matchAll(REFERENCE)];
  const contents = references.map(async ([reference, escapedAddress]) => {
    try {
      const address = unescapeXml(escapedAddress);
      return isOwnMedia(address) ? await readAsDataAddress(address) : reference;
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
