import { error as logError } from '../../foundation/util/log.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { joinRequests, recordsOf, shareRecords } from '../request-rows.ts';
import type { EditCopies } from './edit-copies.ts';
import type { EditJournal, SetAsideEdit, StoredEdit } from './edit-journal.ts';

/** The edits that the data service doesn't take. They stay on the device, and the user is told once. */
export class SetAsideEdits {
  private edits: SetAsideEdit[] = [];
  private news: SetAsideEdit[] = [];
  /** Those that found no room among the ones set aside, with the name of the waiting one that may still hold them. */
  private readonly unkept = new Map<SetAsideEdit, string | undefined>();

  constructor(
    private readonly journal: EditJournal,
    private readonly copies: EditCopies,
  ) {}

  /** Reads what is kept. Other pages only take something away. */
  load(): void {
    this.edits = [...this.journal.setAside(), ...this.unkept.keys()];
  }

  all(): SetAsideEdit[] {
    return this.edits;
  }

  find(id: string): SetAsideEdit | undefined {
    return this.edits.find((edit) => edit.id === id);
  }

  /** Keeps an edit, in the place of the waiting one of that name. `isUnsent`: it failed on its way. */
  add(edit: StoredEdit, words: string, isUnsent = false, waitingKey?: string): void {
    const { tries: _tries, isKnown, ...rest } = edit;
    const revision = (edit.revision ?? 0) + 1;
    const setAside: SetAsideEdit = { ...rest, revision, words, ...(isUnsent && { isUnsent }) };
    this.takeBack(setAside, waitingKey);
    if (!isKnown || !isUnsent) this.news.push(setAside);
    logError(`An edit is set aside. ${words}\n${edit.xml.slice(0, 2000)}`);
  }

  /** Takes up an edit that was set aside before, and keeps it. */
  takeBack(edit: SetAsideEdit, waitingKey?: string): void {
    this.edits.push(edit);
    this.unkept.set(edit, waitingKey);
    this.keepAll();
    this.copies.keep(edit);
  }

  /** Writes down what has found no room so far. */
  keepAll(): void {
    for (const [edit, waitingKey] of this.unkept) {
      if (this.journal.keepAside(edit, waitingKey)) this.unkept.delete(edit);
    }
  }

  /** Edits that are on no storage: they are lost when the page goes. */
  ofPageAlone(): SetAsideEdit[] {
    const isLost = (edit: SetAsideEdit) =>
      this.unkept.has(edit) && this.unkept.get(edit) === undefined && !this.copies.holds(edit.id);
    return this.edits.filter(isLost);
  }

  forget(edit: SetAsideEdit): void {
    const waitingKey = this.unkept.get(edit);
    if (waitingKey !== undefined) this.journal.remove(waitingKey);
    this.unkept.delete(edit);
    this.edits = this.edits.filter((other) => other !== edit);
    this.news = this.news.filter((other) => other !== edit);
    this.journal.forgetAside(edit.id);
  }

  /**
   * Lets a later edit take the place of the user's earlier ones of the same records. `keep` writes it down, and says
   * whether there was room.
   */
  joinTo(edit: StoredEdit, isOwn: (edit: StoredEdit) => boolean, keep: () => boolean): void {
    for (const older of this.edits) {
      if (older.connectionId !== edit.connectionId || !isOwn(older) || !shareRecords(older, edit)) continue;
      // It still holds them itself.
      if (older.sparedFrom === edit.id) continue;
      const joined = joinRequests(edit.xml, older.xml);
      if (!joined) continue;
      edit.xml = joined.xml;
      // Without an answer, it may have arrived.
      const takenIn = older.openTry || older.wasSent ? recordsOf(older) : older.takenIn;
      if (takenIn) edit.takenIn = [...(edit.takenIn ?? []), ...takenIn];
      if (older.media) edit.media = { ...older.media, ...edit.media };
      if (older.unkept) edit.unkept = { ...older.unkept, ...edit.unkept };
      if (older.useStagingFolder) edit.useStagingFolder = true;
      if (older.isUndescribed) edit.isUndescribed = true;
      const isKept = keep();
      if (joined.rest === null) {
        this.forget(older);
        this.copies.forget(older.id);
      } else {
        older.xml = joined.rest;
        older.revision = (older.revision ?? 0) + 1;
        this.journal.keepAside(older);
        this.copies.keep(older);
      }
      // There may be room now.
      if (!isKept) keep();
    }
  }

  /** Tells the user what was set aside since the last time. */
  tellNews(): void {
    const news = this.news.splice(0);
    if (news.length === 0) return;
    tellOfRefusals(news.length, news[0].words);
  }
}

/** Tells the user that edits are kept of which the data service doesn't want to hear. */
export function tellOfRefusals(count: number, words: string): void {
  const what =
    count === 1
      ? 'A change was not accepted and stays on this device'
      : `${count} changes were not accepted and stay on this device`;
  showToast(`${what}: ${words}`, { header: 'Not sent yet' });
}
