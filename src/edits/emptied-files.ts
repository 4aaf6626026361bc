import { error as logError } from '../foundation/util/log.ts';
import { deleteEmptied } from '../platform/database/emptied-database.ts';
import { type BrowserStore, stores } from './text-store.ts';

export async function clearFilesOf<Content>(store: BrowserStore<Content>): Promise<void> {
  const marks = (await deleteEmptied(store.name, store.isMark)) ?? [];
  await Promise.all(Array.from(marks, ([id, mark]) => store.put(id, mark)));
}

/**
 * Emptying a store leaves its texts in the browser's files. Takes them out, wherever nothing but marks is left of anybody's. The page is
 * to end then.
 */
export async function clearEmptiedFiles(): Promise<void> {
  // One that fails doesn't end the page while another has yet to write its marks.
  await Promise.all(Array.from(stores.values(), (store) => clearFilesOf(store).catch(logError)));
}
