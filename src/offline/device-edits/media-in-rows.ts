import { inlineMedia } from '../../edits/media/media.ts';
import { encodeXmlAttributeValue } from '../../foundation/util/xml.ts';
import type { RecordValues, TeTransaction } from '../tables/versioned-rows.ts';

/** A photo or recording that lies elsewhere on the device. */
const REFERENCE = /^(image|audio):\/\//i;

/**
 * Puts the contents of a written record's photos and recordings into its row, where the data service has them too: the system
 * may empty the folder that the camera leaves them in. What can't be read now is read when the row is sent.
 */
export function copyMedia(writer: TeTransaction, record: RecordValues): void {
  for (const [name, value] of Object.entries(record)) {
    if (typeof value !== 'string' || !REFERENCE.test(value)) continue;
    const quoted = `"${encodeXmlAttributeValue(value)}"`;
    inlineMedia(quoted, (text) => {
      if (text !== quoted) writer.replaceText(record._QEL_ID, name, value, text.slice(1, -1));
    });
  }
}
