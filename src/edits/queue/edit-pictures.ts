import { error as logError } from '../../foundation/util/log.ts';
import { detachMedia, readMedia } from '../media/media.ts';
import type { TextStore } from '../text-store.ts';
import type { StoredEdit } from './edit-journal.ts';

/** Milliseconds until pictures that nobody needs are thrown away: another window may be about to write down what needs them. */
const CLEANING_PAUSE = 10_000;

/** The photos and recordings of the edits that wait. They are kept beside the texts, which have little room. */
export class EditPictures {
  constructor(private readonly store: TextStore) {}

  /** Takes the photos out of an edit's text. False when there are none. */
  detach(edit: StoredEdit): boolean {
    const { xml, media, contents } = detachMedia(edit.xml);
    if (Object.keys(media).length === 0) return false;
    edit.media = { ...edit.media, ...media };
    if (contents.size > 0) edit.unkept = { ...edit.unkept, ...Object.fromEntries(contents) };
    edit.xml = xml;
    return true;
  }

  /**
   * Files are copied too: the system may empty the folder that the camera leaves them in. Until the picture store has them,
   * photos without a file are kept with their edit: the page may end at any moment. `changed` hears of each that no longer is.
   */
  async keep(edit: StoredEdit, changed: () => void): Promise<void> {
    for (const [id, source] of Object.entries(edit.media ?? {})) {
      const content = edit.unkept?.[id];
      if (!content && !source.address) continue;
      try {
        await this.store.put(id, content ?? (await readMedia(source)));
      } catch (failure) {
        logError(failure);
        continue;
      }
      if (!content) continue;
      const { [id]: _kept, ...unkept } = edit.unkept ?? {};
      edit.unkept = Object.keys(unkept).length > 0 ? unkept : undefined;
      changed();
    }
  }

  async contentOf({ unkept, media }: StoredEdit, id: string): Promise<string> {
    return unkept?.[id] ?? (await this.store.get(id).catch(logError)) ?? (await readMedia(media?.[id] ?? {}));
  }

  /** Throws the photos of an edit away that is done with. Others may need them still. */
  forget({ media }: StoredEdit, isNeeded: (id: string) => boolean): void {
    for (const id of Object.keys(media ?? {})) {
      if (!isNeeded(id)) this.store.remove(id).catch(logError);
    }
  }

  /** Throws away what earlier pages have left behind. */
  async forgetOld(isNeeded: (id: string) => boolean): Promise<void> {
    const ids = await this.store.ids();
    if (ids.length === 0) return;
    await new Promise((done) => setTimeout(done, CLEANING_PAUSE));
    for (const id of ids) if (!isNeeded(id)) await this.store.remove(id);
  }
}
