import { answerOf, factory } from './indexed-db.ts';

/** All that is in a database, if that is nothing but marks. */
async function readMarks<Content>(
  transaction: IDBTransaction,
  isMark: (content: Content) => boolean,
): Promise<Map<string, Content> | undefined> {
  const marks = new Map<string, Content>();
  for (const name of transaction.objectStoreNames) {
    const store = transaction.objectStore(name);
    for (const key of await answerOf(store.getAllKeys())) {
      const content = await answerOf(store.get(key));
      if (!isMark(content)) return undefined;
      marks.set(String(key), content);
    }
  }
  return marks;
}

/**
 * Deletes a database in which nothing is left but marks, and gives these, to be written down anew; undefined where it stays. Emptying a
 * store alone leaves its texts in the browser's files.
 *
 * What another window writes meanwhile is safe: from the look on, there is no store that would take it before there is a new database.
 * Nobody waits for a window that doesn't let go of this one.
 */
export async function deleteEmptied<Content>(
  name: string,
  isMark: (content: Content) => boolean,
): Promise<Map<string, Content> | undefined> {
  const from = factory();
  const known = await answerOf(from.open(name));
  known.close();
  // A new version has the database to itself.
  const request = from.open(name, known.version + 1);
  let isGivenUp = false;
  let marks: Map<string, Content> | undefined;
  let deletion: Promise<unknown> | undefined;
  request.onupgradeneeded = async () => {
    const { result: database, transaction } = request;
    marks = await readMarks(transaction!, isMark).catch(() => undefined);
    if (!marks || isGivenUp) return;
    for (const store of [...database.objectStoreNames]) database.deleteObjectStore(store);
    // Before anybody else can ask for it.
    deletion = answerOf(from.deleteDatabase(name));
  };
  const isBlocked = new Promise<void>((resolve) => {
    request.onblocked = () => {
      isGivenUp = true;
      resolve();
    };
  });
  const isOver = answerOf(request).then(
    (database) => database.close(),
    // What has been deleted all the same is told.
    () => {},
  );
  await Promise.race([isOver, isBlocked]);
  await deletion;
  return deletion && marks;
}
