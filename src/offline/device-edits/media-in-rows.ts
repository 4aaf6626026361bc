import { valueWithContents } from '../../edits/media/media.ts';
import { storedValue } from '../tables/columns.ts';
import type { RecordValues, TeTransaction } from '../tables/versioned-rows.ts';

/**
 * Puts the contents of a written record's photos and recordings into its row, where the data service has them too: the system
 * may empty the folder that the camera leaves them in. What can't be read now is read when the row is sent.
 */
export function copyMedia(writer: TeTransaction, record: RecordValues): void {
  for (const [name, value] of Object.entries(record)) {
    if (typeof value !== 'string' && !Array.isArray(value)) continue;
    const text = storedValue(writer.metadata, name, writer.columns?.[name], value);
    if (typeof text !== 'string') continue;
    valueWithContents(text).then((content) => {
      if (content !== undefined) writer.replaceText(record._QEL_ID, name, text, content);
    });
  }
}
