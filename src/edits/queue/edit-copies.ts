import { error as logError } from '../../foundation/util/log.ts';
import type { BrowserTextStore } from '../text-store.ts';
import type { StoredEdit } from './edit-journal.ts';

/** What stands in the place of an edit that is done with: when that was written, in milliseconds since 1970. */
interface Mark {
  goneAt: number;
}

/** Nothing for one of which the device has lost a part. */
function readCopy(text: unknown): StoredEdit | Mark | null {
  try {
    const kept = JSON.parse(String(text));
    if ('goneAt' in kept || typeof kept.xml === 'string') return kept;
  } catch {
    // The same as a text that says something else.
  }
  logError('A copy of an edit can not be read');
  return null;
}

/** Whether a text only says that an edit is done with. */
export const isGoneMark = (text: string): boolean => 'goneAt' in (readCopy(text) ?? {});

/** Milliseconds after which local storage has surely written to the disk that an edit is gone. */
const DAY = 86_400_000;

/**
 * Copies of the edits in the browser's database. Browsers write local storage to the disk late, some by more than a minute. When
 * the phone ends the app before, an edit that only stands there is lost, and one that has been sent or thrown away since is
 * there again. A copy is on the disk as soon as it is written, and so is the mark that takes its place.
 */
export class EditCopies {
  /** What this page wants to stand there for each edit. */
  private readonly texts = new Map<string, string>();
  /** What stands there. */
  private readonly written = new Map<string, string>();
  /** Edits for whose latest text there was no room. */
  private readonly unwritten = new Set<string>();
  /** Edits that are done with, and since when. */
  private readonly gone = new Map<string, number>();
  private writing: Promise<unknown> = Promise.resolve();

  constructor(private readonly store: Pick<BrowserTextStore, 'all' | 'put' | 'remove'>) {}

  /** Writes down what isn't written yet. */
  keep(edit: StoredEdit): void {
    const text = JSON.stringify(edit);
    const former = this.gone.has(edit.id)
      ? undefined
      : (this.texts.get(edit.id) ?? this.written.get(edit.id));
    this.texts.set(edit.id, text);
    if (former === text && !this.unwritten.has(edit.id)) return;
    this.then(async () => {
      this.unwritten.add(edit.id);
      await this.store.put(edit.id, text);
      this.unwritten.delete(edit.id);
      this.written.set(edit.id, text);
    });
  }

  /** Whether the edit is there as it is now. */
  holds(id: string): boolean {
    return this.texts.has(id) && this.texts.get(id) === this.written.get(id);
  }

  /** The same as soon as that can be said: an edit may change while it is being written. */
  async willHold(id: string): Promise<boolean> {
    for (let last: unknown; !this.holds(id) && last !== this.writing; await last) last = this.writing;
    return this.holds(id);
  }

  /** The edit was sent or thrown away: whatever local storage says later, it must not go out. */
  forget(id: string): void {
    const mark: Mark = { goneAt: Date.now() };
    this.texts.delete(id);
    this.gone.set(id, mark.goneAt);
    this.then(async () => {
      this.unwritten.delete(id);
      this.written.delete(id);
      // What is unwritten may have taken this one in, and would be lost with it. A full device still lets go of something.
      if (this.unwritten.size > 0) await this.store.remove(id);
      else await this.store.put(id, JSON.stringify(mark)).catch(() => this.store.remove(id));
    });
  }

  isGone(id: string): boolean {
    return this.gone.has(id);
  }

  /** Throws marks away that nobody needs any more. Whoever has found such an edit in local storage calls `forget` before. */
  forgetOldMarks(): void {
    for (const [id, time] of this.gone) {
      if (Math.abs(Date.now() - time) < DAY) continue;
      this.gone.delete(id);
      this.then(() => this.store.remove(id));
    }
  }

  /** Resolves when all that was saved so far outlives the app. */
  whenWritten(): Promise<unknown> {
    return this.writing;
  }

  /** What earlier pages have left, the oldest first. */
  async read(): Promise<StoredEdit[]> {
    const edits: StoredEdit[] = [];
    for (const [id, text] of await this.store.all()) {
      const kept = readCopy(text);
      // It stays where it is: the others have nothing to do with it.
      if (!kept) continue;
      if ('goneAt' in kept) this.gone.set(id, kept.goneAt);
      else {
        this.written.set(id, text);
        edits.push({ ...kept, id });
      }
    }
    return edits.sort((one, other) => (one.savedAt ?? 0) - (other.savedAt ?? 0));
  }

  /** One after the other: the last one says what is there. */
  private then(work: () => Promise<void>): void {
    this.writing = this.writing.then(work).catch(logError);
  }
}
