import { answerOf, openStores, whenWritten } from '../platform/database/indexed-db.ts';

/** Texts by their ids: edits and drafts, and the contents of photos and recordings as data addresses. */
export interface TextStore {
  put(id: string, content: string): Promise<void>;
  get(id: string): Promise<string | undefined>;
  remove(id: string): Promise<void>;
  ids(): Promise<string[]>;
}

/** The name that it has always had: unsent edits lie there. */
const PICTURES = 'pictures';

/** All of this page, by their names. */
export const stores = new Map<string, BrowserStore<any>>();

/** In the browser's database, which has room for more than the text storage. */
export class BrowserStore<Content> {
  private database: Promise<IDBDatabase> | undefined;

  /** `isMark` tells of a content that it only says that something has been here. */
  constructor(
    readonly name = 'waiting-edits',
    readonly isMark: (content: Content) => boolean = () => false,
  ) {
    stores.set(name, this);
  }

  private open(): Promise<IDBDatabase> {
    const forget = () => {
      this.database = undefined;
    };
    this.database ??= openStores(this.name, [PICTURES], forget).catch((failure) => {
      forget();
      throw failure;
    });
    return this.database;
  }

  private async store(mode: IDBTransactionMode): Promise<IDBObjectStore> {
    return (await this.open()).transaction(PICTURES, mode, { durability: 'strict' }).objectStore(PICTURES);
  }

  async put(id: string, content: Content): Promise<void> {
    const store = await this.store('readwrite');
    const isWritten = whenWritten(store.transaction);
    store.put(content, id);
    await isWritten;
  }

  /** Puts a text in the place of the one that is there. Nobody else writes in between, also no other window. */
  async change(id: string, next: (former: Content | undefined) => Content): Promise<Content> {
    const store = await this.store('readwrite');
    const isWritten = whenWritten(store.transaction);
    const content = next(await answerOf(store.get(id)));
    store.put(content, id);
    await isWritten;
    return content;
  }

  async get(id: string): Promise<Content | undefined> {
    return answerOf((await this.store('readonly')).get(id));
  }

  async remove(id: string): Promise<void> {
    await answerOf((await this.store('readwrite')).delete(id));
  }

  async ids(): Promise<string[]> {
    return (await answerOf((await this.store('readonly')).getAllKeys())).map(String);
  }

  /** Everything at once: for texts, not for pictures. */
  async all(): Promise<Map<string, Content>> {
    const store = await this.store('readonly');
    const [ids, contents] = await Promise.all([answerOf(store.getAllKeys()), answerOf(store.getAll())]);
    return new Map(ids.map((id, index) => [String(id), contents[index]]));
  }
}

export class BrowserTextStore extends BrowserStore<string> implements TextStore {}
