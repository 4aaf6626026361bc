import { markRecords } from '../../edits/drafts/draft-marks.ts';
import {
  findStoredDrafts,
  forgetStoredDrafts,
  isOnlyInPage,
  isSetAside,
  isWaiting,
} from '../../edits/drafts/stored-drafts.ts';
import { valueWithContents } from '../../edits/media/media.ts';
import { kindPrefixOf, mediaNamesIn } from '../../edits/media/media-names.ts';
import { storingBegun } from '../../edits/operation-groups.ts';
import { whenEditsAreKept } from '../../edits/queue/waiting-edits.ts';
import { BrowserTextStore, type TextStore } from '../../edits/text-store.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { currentUser } from '../application-context.ts';
import { type KeptTexts, type Plain, readBack, type TextOf, type WrittenValue } from './written-values.ts';

/** Of the form in which drafts are kept. What an earlier version has written may not lead back into the app. */
const VERSION = 1;

/** Milliseconds until what was entered is on the device, also while the user goes on. */
const PAUSE = 1000;

/** What can be taken up again after the app has ended in the middle of it. */
export type DraftKind = 'workflow' | 'card' | 'shape';

/** What somebody is entering, as it is now. */
export interface Entered {
  /** By which the user knows it again. */
  title: string;
  /** All that is needed to go on with it. */
  content: Plain;
  /** What the user has entered, by the names of the fields: it can be read whatever becomes of the rest. */
  answers: WrittenValue;
}

/** As it stands in the store, under "draft " and its id. */
interface KeptDraft extends Entered {
  version: number;
  user: string;
  kind: DraftKind;
  /** Milliseconds since 1970. */
  savedAt: number;
  /** Goes with the edits that it becomes: where they are, the draft is over. */
  mark: string;
  /** The data service has refused them. Once they are sent or discarded among the edits that are not saved, the draft is over. */
  isRefused?: boolean;
}

/** Behind the mark of a draft that goes on, with those of its records that are stored. */
const PART = ' part';

const DRAFT = 'draft ';
const MEDIA = 'media ';

const store: TextStore = new BrowserTextStore('drafts');

/** The drafts that this page is writing. */
const open = new Set<Draft>();

/** Those whose records could not be stored. The next try need not bring another entry. */
const failed = new Set<Draft>();

/** Those of an earlier page that the user has been asked about, and has neither taken up nor thrown away. */
const offered = new Set<FoundDraft>();

/** Something has taken away what a draft was read from, and nobody has asked the user. Whoever can offer it to him takes it up. */
export const draftLeft = new QelEvent<Draft>();

/** Held by the page to which a draft belongs. */
const lockOf = (id: string) => `field client: draft ${id}`;

const mediaKey = (draftId: string, id: string) => `${MEDIA}${draftId} ${id}`;

async function forget(id: string): Promise<void> {
  // While the text is there, the photos are too.
  await store.remove(DRAFT + id);
  for (const key of await store.ids()) if (key.startsWith(mediaKey(id, ''))) await store.remove(key);
}

/** Takes a draft for this page until it is closed; false when another window has it. */
function claim(id: string): Promise<boolean> {
  if (!navigator.locks) return Promise.resolve(true);
  return new Promise((resolve) => {
    navigator.locks
      .request(lockOf(id), { ifAvailable: true }, (lock) => {
        resolve(lock !== null);
        return lock ? new Promise<void>(() => {}) : undefined;
      })
      // A page that may not lock has no storage to share either.
      .catch(() => resolve(true));
  });
}

/** Keeps a value that names photos or recordings with their contents. Where there is no room for that, their files may outlive the app. */
async function keepMedia(key: string, text: string): Promise<void> {
  const whole = await valueWithContents(text);
  await store.put(key, whole === undefined ? text : kindPrefixOf(text) + whole).catch(async (failure) => {
    if (whole !== undefined) await store.put(key, text);
    throw failure;
  });
}

/** Nobody goes on with it as a draft: it stays on the map, and among the edits that are not saved. */
const isRefusedShape = (kind: DraftKind, mark: string): boolean => kind === 'shape' && isSetAside(mark);

let isWarned = false;

function tellNotKept(failure: unknown): void {
  logError(failure);
  if (isWarned) return;
  isWarned = true;
  showToast('Finish what you are doing before you leave the app: this device has no room left to keep it.', {
    header: 'Your answers are not kept yet',
  });
}

/**
 * What is being entered somewhere in the app. It is kept on the device as it is, until it has been stored or thrown away: a
 * phone may end the app at any moment, above all while the camera is open.
 */
export class Draft {
  /** The ids of photos and recordings. */
  private readonly media = new Map<string, string>();
  /** Those whose contents are on the device. */
  private readonly kept = new Set<string>();
  private timer: number | undefined;
  private writing: Promise<void> | undefined;
  private readonly id: string;
  /** Somebody else may log in before the page is gone. */
  private readonly user = currentUser();
  private isStored: boolean;
  /** What it was read from. "left": whoever has been offered the draft decides what is to become of it. */
  private source: 'there' | 'left' | 'closed' = 'there';
  /** As it was last written down. */
  private latest: KeptDraft | undefined;
  /** Another one after each time that its records were stored. */
  mark = getGuid();
  /** The mark under which its records are being stored. */
  private pending: string | undefined;

  /**
   * `read` gives what there is to be kept, null as long as the user has entered nothing, and undefined when it can't tell any
   * more. With a former draft, this one goes on in its place. `holds` tells of a record whether it has what was entered: whoever
   * stores it stores that.
   */
  constructor(
    private readonly kind: DraftKind,
    private readonly read: (texts: KeptTexts) => Entered | null | undefined,
    former: FoundDraft | undefined,
    readonly holds: (record: DataRecord) => boolean,
  ) {
    this.id = former?.id ?? getGuid();
    this.isStored = former !== undefined;
    if (former) {
      offered.delete(former);
      open.add(this);
    }
    for (const [id, text] of former?.media ?? []) {
      this.media.set(text, id);
      this.kept.add(id);
    }
  }

  /** Something may have been entered. */
  changed(): void {
    if (this.source !== 'there' || this.timer !== undefined) return;
    this.timer = window.setTimeout(() => this.keep(), PAUSE);
    open.add(this);
  }

  /** Writes down what is there now. */
  keep(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { user } = this;
    if (this.source !== 'there' || !user) return;
    try {
      const { kind, mark } = this;
      const entered = this.read({ idOf: (text) => this.idOf(text) });
      if (entered) this.write({ ...entered, version: VERSION, user, kind, savedAt: Date.now(), mark });
      else if (entered === null && this.isStored) this.remove();
    } catch (failure) {
      logError(failure);
    }
  }

  /**
   * Its records are about to be stored, all at once. It is kept as it is now until `stored` or `notStored` tells how that has
   * ended, whatever becomes of what it was read from.
   */
  storing(mark: string): void {
    this.mark = mark;
    this.keep();
    // What it was read from may be gone already.
    if (this.latest && this.latest.mark !== mark) this.write({ ...this.latest, mark });
    open.delete(this);
    failed.delete(this);
    this.pending = mark;
    // What is entered from now on isn't among them.
    this.mark = getGuid();
  }

  /** Some of its records are about to be stored, and it goes on. Should the app end now, it comes back as it was before. */
  storingPart(records: readonly DataRecord[]): void {
    markRecords(records, this.mark + PART);
  }

  /** The stores have all that it held. It goes once that outlives the app. */
  async stored(): Promise<void> {
    const { pending } = this;
    if (pending && isWaiting(pending)) {
      await whenEditsAreKept();
      // The next start finds out whether they have been sent.
      if (isOnlyInPage(pending)) return;
    }
    // Meanwhile they may be on their way once more.
    if (this.pending !== pending) return;
    this.pending = undefined;
    if (this.source === 'closed') await this.discard();
    else if (this.latest?.mark === pending) await this.remove();
  }

  /** The next start offers it again, unless the user goes on with it now. */
  notStored(): void {
    const { pending, latest } = this;
    if (pending && isRefusedShape(this.kind, pending)) {
      this.stored();
      return;
    }
    this.pending = undefined;
    if (this.source === 'there') failed.add(this);
    if (pending && latest?.mark === pending && isSetAside(pending))
      this.write({ ...latest, isRefused: true });
  }

  /** The user has closed what it was read from. Only what is being stored, or could not be, outlives that. */
  close(): void {
    if (this.source !== 'there') return;
    if (this.pending === undefined && !failed.has(this)) this.discard();
    else this.letGo('closed');
  }

  private letGo(source: 'left' | 'closed'): void {
    clearTimeout(this.timer);
    this.source = source;
    open.delete(this);
    failed.delete(this);
  }

  /** Whether it holds what is neither stored, nor on its way there, nor among the edits that are not saved. */
  get isUnsaved(): boolean {
    const { latest } = this;
    const hasFailed = failed.has(this) && !latest?.isRefused;
    return this.timer !== undefined || hasFailed || latest?.mark === this.mark;
  }

  /**
   * What it was read from goes, and the user has not said what is to become of it: gives what he can be asked about. Nothing
   * where all of it is being stored.
   */
  async leave(): Promise<FoundDraft | undefined> {
    if (this.isUnsaved) this.keep();
    const { latest } = this;
    if (!latest || !this.isUnsaved) {
      this.close();
      return undefined;
    }
    this.letGo('left');
    const found = new FoundDraft(this.id, latest);
    offered.add(found);
    await this.writing;
    return found;
  }

  /** It isn't wanted any more. */
  discard(): Promise<void> {
    this.letGo('closed');
    return this.remove();
  }

  private idOf(text: string): string | undefined {
    if (mediaNamesIn(text).length === 0) return undefined;
    const id = this.media.get(text) ?? getGuid();
    this.media.set(text, id);
    return id;
  }

  /** One after the other, in the order in which they were made. */
  private then(work: () => Promise<void>): Promise<void> {
    const turn = this.writing ? this.writing.then(work) : work();
    this.writing = turn.catch(tellNotKept);
    return this.writing;
  }

  private write(draft: KeptDraft): void {
    this.latest = draft;
    const text = JSON.stringify(draft);
    const media = [...this.media].filter(([, id]) => text.includes(`"${id}"`));
    this.then(async () => {
      if (!this.isStored) await claim(this.id);
      this.isStored = true;
      // What the user has replaced makes room.
      const needed = new Set(media.map(([, id]) => id));
      for (const id of this.kept) {
        if (needed.has(id)) continue;
        this.kept.delete(id);
        await store.remove(mediaKey(this.id, id));
      }
      // Before the photos: there may be no room for them.
      await store.put(DRAFT + this.id, text);
      for (const [location, id] of media) {
        if (this.kept.has(id)) continue;
        await keepMedia(mediaKey(this.id, id), location);
        this.kept.add(id);
      }
    });
  }

  private remove(): Promise<void> {
    return this.then(async () => {
      if (!this.isStored) return;
      this.isStored = false;
      this.latest = undefined;
      this.kept.clear();
      await forget(this.id);
    });
  }
}

/** The page may be gone in a moment: what was entered last doesn't wait any longer. */
export function keepDraftsNow(): void {
  for (const draft of open) draft.keep();
}

storingBegun.addCallback(({ records, ended }) => {
  // Several may hold a record, such as a card and the one behind it.
  const drafts = [...new Set([...open, ...failed])].filter((draft) => records.some(draft.holds));
  if (drafts.length === 0) return;
  const [{ mark }] = drafts;
  markRecords(records, mark);
  for (const draft of drafts) {
    draft.storing(mark);
    ended.addCallback((failure) => (failure === undefined ? draft.stored() : draft.notStored()));
  }
});

/** The user lets go of all that is being entered, and knows it. */
export async function discardOpenDrafts(): Promise<void> {
  const unsaved = [...failed].filter((draft) => draft.isUnsaved);
  await Promise.all([...open, ...unsaved, ...offered].map((draft) => draft.discard()));
}

/** Leaves none of the user's drafts on this device, also none of what the data service has refused. */
export async function discardAllDrafts(): Promise<void> {
  await discardOpenDrafts();
  const user = currentUser();
  for (const key of await store.ids()) {
    if (key.startsWith(DRAFT) && parse(await store.get(key))?.user === user)
      await forget(key.slice(DRAFT.length));
  }
}

/** A draft of an app that has ended in the middle of it. It belongs to this page from now on. */
export class FoundDraft {
  /** Photos and recordings by their ids, once they have been read. */
  readonly media = new Map<string, string>();

  constructor(
    readonly id: string,
    private readonly draft: KeptDraft,
  ) {}

  get kind(): DraftKind {
    return this.draft.kind;
  }

  get title(): string {
    return this.draft.title;
  }

  /** The title, on a card with what was entered first: two new contacts can be told apart by it. */
  get heading(): string {
    const { kind, title, answers } = this.draft;
    const entries = kind === 'card' ? (answers.value as [string, Plain][]) : [];
    const first = entries
      .map(([, value]) => value)
      .find((value) => typeof value === 'string' && value !== '');
    return first === undefined || title.includes(String(first)) ? title : `${title}: ${first}`;
  }

  get savedAt(): number {
    return this.draft.savedAt;
  }

  /** What to go on with; fails for what another version of the app has written. */
  async open(): Promise<{ content: any; textOf: TextOf }> {
    const { version, content } = this.draft;
    if (version !== VERSION) throw new Error(`The draft is of version ${version}.`);
    return { content, textOf: await this.readMedia() };
  }

  /** What the user has entered, with the names of the fields. */
  async answers(): Promise<[name: string, value: unknown][]> {
    return readBack(this.draft.answers, await this.readMedia());
  }

  discard(): Promise<void> {
    offered.delete(this);
    return forget(this.id);
  }

  private async readMedia(): Promise<TextOf> {
    const prefix = mediaKey(this.id, '');
    for (const key of await store.ids()) {
      const text = key.startsWith(prefix) && (await store.get(key));
      if (text) this.media.set(key.slice(prefix.length), text);
    }
    return (id) => this.media.get(id);
  }
}

function parse(text: string | undefined): KeptDraft | undefined {
  try {
    return JSON.parse(text ?? '');
  } catch (failure) {
    logError(failure);
    return undefined;
  }
}

/** The user's drafts that no other window is at work on, the latest first. */
export async function findDrafts(): Promise<FoundDraft[]> {
  const user = currentUser();
  const keys = await store.ids();
  const ids = keys.filter((key) => key.startsWith(DRAFT)).map((key) => key.slice(DRAFT.length));
  for (const key of keys) {
    // The app ended while it threw a draft away.
    if (key.startsWith(MEDIA) && !ids.includes(key.split(' ')[1])) await store.remove(key);
  }
  const found: FoundDraft[] = [];
  const stored = await findStoredDrafts();
  const left: string[] = [];
  for (const id of ids) {
    const text = await store.get(DRAFT + id);
    const draft = parse(text);
    if (!draft) continue;
    left.push(text!);
    if (draft.user !== user || !(await claim(id))) continue;
    const { kind, mark, isRefused } = draft;
    if (stored.has(mark) || isRefusedShape(kind, mark) || (isRefused && !isSetAside(mark))) {
      await forget(id);
      left.pop();
    } else found.push(new FoundDraft(id, draft));
  }
  // Drafts that were stored in part, or belong to somebody else, still need theirs.
  if (stored.size > 0) {
    const isLeft = (mark: string) => left.some((text) => text.includes(mark.replace(PART, '')));
    await forgetStoredDrafts(isLeft);
  }
  for (const draft of found) offered.add(draft);
  return found.sort((one, other) => other.savedAt - one.savedAt);
}
