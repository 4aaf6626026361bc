import { getGuid } from '../../foundation/util/basics.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { type MediaSources, mediaIdsNamedIn } from '../media/media.ts';
import type { TransactionRequest } from '../request-rows.ts';
import type { OpenTry } from './open-tries.ts';

/** An edit on its way to the data service, as it is kept on the device. */
export interface StoredEdit extends TransactionRequest {
  /** Names it for as long as anything of it is on the device. */
  id: string;
  /** Grows with each change, so that the latest of several texts is known. */
  revision?: number;
  connectionId: string;
  /** Id of the user who made it. Without one, it is anybody's. */
  user?: string | null;
  /** Milliseconds since 1970. Edits go out in this order. */
  savedAt?: number;
  /** It went out, and no answer has come. */
  openTry?: OpenTry;
  /** The same of a former try. */
  wasSent?: boolean;
  /** How often the service was there and did not take it. */
  tries?: number;
  /** The user has been told that it was not accepted. */
  isKnown?: boolean;
  /** Where its photos and recordings are. */
  media?: MediaSources;
  /** The edit that went without these photos, by its id. */
  sparedFrom?: string;
  /** What its record is called, where only photos are left of that. */
  title?: string;
  /** Contents of those that the picture store has not taken yet, by their ids. */
  unkept?: Record<string, string>;
}

/** An edit that the service doesn't take. It stays until it is sent again or thrown away. */
export interface SetAsideEdit extends StoredEdit {
  /** Why, in the words of the service. */
  words: string;
  /** It failed on the way. It is tried again without being asked for. */
  isUnsent?: boolean;
}

export interface JournalEntry {
  /** Its name in local storage. */
  key: string;
  edit: StoredEdit;
}

/** How all names begin under which local storage keeps edits. */
export const EDIT_KEYS = 'tq';
const START = 'tqStart';
const END = 'tqEnd';
const ITEM = 'tqItem';
const SET_ASIDE = 'tqSetAside';
/** Edits of windows that don't hold the lock stand under names of their own, which no other window writes. */
const LEFT = 'tqLeft';
/** The time of the latest edit, in whatever window it was made. */
const TIME = 'tqTime';
/** Written by a window without the lock when its user wants to send. */
const WISH = 'tqWish';
/** Items that can't be read are kept under this name, out of the way of the others. */
const UNREADABLE = 'tqUnreadable';

/**
 * The edits in local storage: what waits under growing numbers from "tqStart" to "tqEnd", what is set aside under ids. An
 * item is written before the counters count it, and they stop counting it before it is deleted, so a page that ends in
 * between loses nothing. Only the page that holds the lock of the edits changes what is kept. Others leave their own edits
 * for it, and take away what their user throws away.
 */
export class EditJournal {
  private latest = 0;

  constructor(private readonly storage: Storage | undefined) {}

  /** False when there is no room, or no storage at all. */
  private write(key: string, text: string): boolean {
    try {
      this.storage?.setItem(key, text);
      return this.storage !== undefined;
    } catch (failure) {
      logError(failure);
      return false;
    }
  }

  /** Where there is no room for its photos too, the edit is kept without them. */
  private writeEdit(key: string, edit: StoredEdit): boolean {
    return textsOf(edit).some((text) => this.write(key, text));
  }

  /** Each edit has a later time than the one before it, also when the device's clock is put back. */
  nextTime(): number {
    const time = Math.max(Date.now(), this.counter(TIME) + 1, this.latest + 1);
    this.latest = time;
    this.write(TIME, String(time));
    return time;
  }

  /** New edits come after these, which local storage may have lost with their times. */
  passTimes(edits: StoredEdit[]): void {
    this.latest = Math.max(this.latest, ...edits.map(({ savedAt }) => savedAt ?? 0));
  }

  private counter(key: string): number {
    return Number.parseInt(this.storage?.getItem(key) ?? '', 10) || 0;
  }

  private keysWith(prefix: string): string[] {
    const { storage } = this;
    const keys = Array.from({ length: storage?.length ?? 0 }, (_, index) => storage!.key(index)!);
    return keys.filter((key) => key?.startsWith(prefix));
  }

  private read(keys: string[]): JournalEntry[] {
    return keys
      .map((key) => ({ key, edit: readEdit(this.storage!.getItem(key), key) }))
      .filter((entry): entry is JournalEntry => entry.edit !== null)
      .sort((one, other) => (one.edit.savedAt ?? 0) - (other.edit.savedAt ?? 0));
  }

  /** What waits, the oldest first. */
  waiting(): JournalEntry[] {
    const start = this.counter(START);
    const count = Math.max(0, this.counter(END) - start);
    const items = Array.from({ length: count }, (_, index) => `${ITEM}${start + index}`);
    return this.read([...items, ...this.keysWith(LEFT)]);
  }

  /** What windows without the lock have left, the oldest first. */
  left(): JournalEntry[] {
    return this.read(this.keysWith(LEFT));
  }

  /** Begins to count anew when nothing waits, and moves out of the way what can't be read. */
  tidy(): void {
    const end = this.counter(END);
    let isEmpty = true;
    for (let number = this.counter(START); number < end; number++) {
      const text = this.storage!.getItem(ITEM + number);
      if (text === null) continue;
      if (readEdit(text, ITEM + number)) isEmpty = false;
      else {
        logError(`EditJournal: ${ITEM}${number} can not be read`);
        this.storage!.removeItem(ITEM + number);
        this.write(`${UNREADABLE}${Date.now()}.${number}`, text);
      }
    }
    if (!isEmpty) return;
    this.write(START, '0');
    this.write(END, '0');
  }

  /** The name under which the edit is kept; undefined when the storage doesn't take it. */
  add(edit: StoredEdit): string | undefined {
    const number = this.counter(END);
    const key = ITEM + number;
    if (!this.writeEdit(key, edit)) return undefined;
    if (this.storage!.getItem(START) === null) this.write(START, '0');
    if (this.write(END, String(number + 1))) return key;
    this.storage!.removeItem(key);
    return undefined;
  }

  /** Keeps an edit for the window with the lock, with all that it needs. */
  leave(edit: StoredEdit): string | undefined {
    const key = LEFT + getGuid();
    return this.write(key, JSON.stringify(edit)) ? key : undefined;
  }

  /** Asks the window with the lock to send what waits. */
  wish(): void {
    this.write(WISH, getGuid());
  }

  replace(key: string, edit: StoredEdit): boolean {
    return this.writeEdit(key, edit);
  }

  holds(key: string): boolean {
    return this.storage?.getItem(key) != null;
  }

  remove(key: string): void {
    const { storage } = this;
    if (!storage) return;
    // Numbers without an item are passed over.
    const start = this.counter(START);
    if (key === ITEM + start) this.write(START, String(start + 1));
    storage.removeItem(key);
  }

  setAside(): SetAsideEdit[] {
    return this.keysWith(SET_ASIDE)
      .map((key) => readEdit(this.storage!.getItem(key), key) as SetAsideEdit | null)
      .filter((edit) => edit !== null)
      .sort((one, other) => (one.savedAt ?? 0) - (other.savedAt ?? 0));
  }

  /**
   * Keeps the edit among those set aside, where it stood before or in the place of a waiting one. False when there is no
   * room: then the waiting one stays.
   */
  keepAside(edit: SetAsideEdit, waitingKey?: string): boolean {
    const key = SET_ASIDE + edit.id;
    const texts = textsOf(edit);
    if (!this.write(key, texts[0])) {
      // There may be room for one of the two.
      const former = waitingKey === undefined ? null : this.storage!.getItem(waitingKey);
      if (former !== null) this.storage!.removeItem(waitingKey!);
      if (!texts.some((text) => this.write(key, text))) {
        if (former !== null) this.write(waitingKey!, former);
        return false;
      }
    }
    if (waitingKey !== undefined) this.remove(waitingKey);
    return true;
  }

  forgetAside(id: string): void {
    this.storage?.removeItem(SET_ASIDE + id);
  }

  /** All photos and recordings that anything kept needs, also what can't be read. */
  mediaIds(): Set<string> {
    const texts = this.keysWith(EDIT_KEYS).map((key) => this.storage!.getItem(key) ?? '');
    return new Set(texts.flatMap((text) => mediaIdsNamedIn(text)));
  }
}

/** What a change of local storage by another window is about. */
export function changeIn(key: string | null): 'left' | 'wish' | 'waiting' | 'set aside' | undefined {
  if (key?.startsWith(LEFT)) return 'left';
  if (key === WISH) return 'wish';
  if (key?.startsWith(ITEM)) return 'waiting';
  return key?.startsWith(SET_ASIDE) ? 'set aside' : undefined;
}

/** The whole edit and, when it has photos of its own, the edit without them. */
function textsOf(edit: StoredEdit): string[] {
  const { unkept, ...rest } = edit;
  return unkept ? [JSON.stringify(edit), JSON.stringify(rest)] : [JSON.stringify(edit)];
}

function readEdit(text: string | null, key: string): StoredEdit | null {
  try {
    const edit = JSON.parse(text ?? '');
    if (typeof edit?.xml !== 'string' || typeof edit.connectionId !== 'string') return null;
    // Earlier versions of the app told edits apart by their times, and the first ones by their names here.
    edit.id ??= String(edit.savedAt ?? key);
    return edit;
  } catch {
    return null;
  }
}
