import { contentOfMedia } from '../../edits/media/media.ts';
import { BrowserPictureStore, type PictureStore } from '../../edits/media/picture-store.ts';
import { areStored, type NewRecord } from '../../edits/queue/stored-records.ts';
import { whenEditsAreKept } from '../../edits/queue/waiting-edits.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { currentUser } from '../application-context.ts';
import { type KeptTexts, type Plain, readBack, type TextOf, type WrittenValue } from './written-values.ts';

/** Of the form in which drafts are kept. What an earlier version has written may not lead back into the app. */
const VERSION = 1;

/** Milliseconds until what was entered is on the device, also while the user goes on. */
const PAUSE = 1000;

/** Milliseconds after which what was stored is among the edits. */
const STORED_BY_THEN = 1000;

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
  /** The new records that the user has asked to store: once they are, the draft is over. */
  stores?: NewRecord[];
}

const DRAFT = 'draft ';
const MEDIA = 'media ';

const store: PictureStore = new BrowserPictureStore('drafts');

/** The drafts that this page is writing. */
const open = new Set<Draft>();

/** Those of an earlier page that the user has been asked about, and has neither taken up nor thrown away. */
const offered = new Set<FoundDraft>();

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

/** Says of some photos and recordings what they are. */
const PREFIX = /^(image|audio):\/\//i;

const isMedia = (text: string): boolean =>
  /^((image|audio):\/\/)?(data:(image|audio|video)\/|(file|content):\/\/)/i.test(text.slice(0, 40));

/** Keeps a photo or recording with its content. Where there is no room for that, its file may outlive the app. */
async function keepMedia(key: string, text: string): Promise<void> {
  const isContent = text.startsWith('data:', PREFIX.exec(text)?.[0].length);
  const content = isContent ? undefined : await contentOfMedia(text);
  if (!content) {
    await store.put(key, text);
    return;
  }
  const prefix = PREFIX.exec(text)?.[0] ?? '';
  await store.put(key, prefix + content).catch(async (failure) => {
    await store.put(key, text);
    throw failure;
  });
}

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
  private isOver = false;
  /** As it was last written down. */
  private latest: KeptDraft | undefined;
  private stores: NewRecord[] | undefined;

  /**
   * `read` gives what there is to be kept, null as long as the user has entered nothing, and undefined when it can't tell any
   * more. With a former draft, this one goes on in its place.
   */
  constructor(
    private readonly kind: DraftKind,
    private readonly read: (texts: KeptTexts) => Entered | null | undefined,
    former?: FoundDraft,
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
    if (this.isOver || this.timer !== undefined) return;
    this.timer = window.setTimeout(() => this.keep(), PAUSE);
    open.add(this);
  }

  /** Writes down what is there now. */
  keep(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { user } = this;
    if (this.isOver || !user) return;
    try {
      const entered = this.read({ idOf: (text) => this.idOf(text) });
      if (entered) this.write({ ...entered, version: VERSION, user, kind: this.kind, savedAt: Date.now() });
      else if (entered === null && this.isStored) this.remove();
    } catch (failure) {
      logError(failure);
    }
  }

  /** Keeps it as it is now, whatever becomes of what it was read from. */
  seal(): void {
    this.keep();
    this.isOver = true;
    open.delete(this);
  }

  /** It is being stored, or was closed. The draft stays until the device has it as an edit. */
  end(): void {
    this.seal();
    setTimeout(() => this.stored(), STORED_BY_THEN);
  }

  /** Names the new records that it is about to be stored as. They tell the next start whether that was done. */
  willBe(records: NewRecord[]): void {
    if (records.length === 0) return;
    this.stores = records;
    if (this.latest) this.write(this.latest);
  }

  /** What it held is an edit by now. The draft goes once that outlives the app. */
  async stored(): Promise<void> {
    await whenEditsAreKept();
    await this.discard();
  }

  /** It has been stored, or isn't wanted any more. */
  discard(): Promise<void> {
    clearTimeout(this.timer);
    this.isOver = true;
    open.delete(this);
    return this.remove();
  }

  private idOf(text: string): string | undefined {
    if (!isMedia(text)) return undefined;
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
    this.latest = { ...draft, stores: this.stores };
    const text = JSON.stringify(this.latest);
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

/** The user lets go of all that is being entered, and knows it. */
export async function discardOpenDrafts(): Promise<void> {
  await Promise.all([...open, ...offered].map((draft) => draft.discard()));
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
  for (const id of ids) {
    const draft = parse(await store.get(DRAFT + id));
    if (!draft || draft.user !== user || !(await claim(id))) continue;
    if (draft.stores && (await areStored(draft.stores))) await forget(id);
    else found.push(new FoundDraft(id, draft));
  }
  for (const draft of found) offered.add(draft);
  return found.sort((one, other) => other.savedAt - one.savedAt);
}
