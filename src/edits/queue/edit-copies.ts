import { error as logError } from '../../foundation/util/log.ts';
import type { PictureStore } from '../media/picture-store.ts';
import type { StoredEdit } from './edit-journal.ts';

/** No two edits of a device have the same time. */
export const copyIdOf = ({ savedAt }: StoredEdit): string => String(savedAt ?? 0);

/**
 * Copies of the edits in the browser's database. Browsers write local storage to the disk late, some by more than a minute: an
 * edit that only stands there is gone when the phone ends the app before. A copy is on the disk as soon as it is written.
 */
export class EditCopies {
  /** What was written last for each edit. */
  private readonly texts = new Map<string, string>();
  private writing: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly store: PictureStore,
    /** Milliseconds since 1970. What was saved later can't have been lost by an earlier page. */
    private readonly pageStart = performance.timeOrigin,
  ) {}

  /** Writes down what isn't written yet. */
  keep(edit: StoredEdit): void {
    const copyId = copyIdOf(edit);
    const text = JSON.stringify(edit);
    if (this.texts.get(copyId) === text) return;
    this.texts.set(copyId, text);
    this.then(() => this.store.put(copyId, text));
  }

  /** Throws the copies away of all edits but these. */
  keepOnly(edits: readonly StoredEdit[]): void {
    const needed = new Set(edits.map(copyIdOf));
    for (const copyId of this.texts.keys()) {
      if (needed.has(copyId)) continue;
      this.texts.delete(copyId);
      this.then(() => this.store.remove(copyId));
    }
  }

  /** Resolves when all that was saved so far outlives the app. */
  whenWritten(): Promise<unknown> {
    return this.writing;
  }

  /** What an earlier page has saved. */
  async ofEarlierPages(): Promise<StoredEdit[]> {
    const edits: StoredEdit[] = [];
    for (const copyId of await this.store.ids()) {
      const text = await this.store.get(copyId);
      const edit: StoredEdit | undefined = text && JSON.parse(text);
      if (!edit || (edit.savedAt ?? 0) >= this.pageStart) continue;
      if (!this.texts.has(copyId)) this.texts.set(copyId, text!);
      edits.push(edit);
    }
    return edits.sort((one, other) => (one.savedAt ?? 0) - (other.savedAt ?? 0));
  }

  /** One after the other: the last one says what is there. */
  private then(work: () => Promise<void>): void {
    this.writing = this.writing.then(work).catch(logError);
  }
}
