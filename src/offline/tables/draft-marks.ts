import type { DraftMark } from '../../edits/drafts/draft-marks.ts';
import type { Database, Transaction } from '../../platform/database/database.ts';

const MARKS = 'StoredDraftRecords';

const MAKE = `CREATE TABLE IF NOT EXISTS ${MARKS} (draft, total INTEGER, part INTEGER, record)`;

/** Writes the mark of an edit in the edit's own transaction: either both are there or none. */
export function writeMark(transaction: Transaction, { draft, total, part, record }: DraftMark): void {
  transaction.execute(MAKE);
  transaction.execute(`INSERT INTO ${MARKS} (draft, total, part, record) VALUES (?, ?, ?, ?)`, [
    draft,
    total,
    part,
    record,
  ]);
}

export async function readMarks(database: Database): Promise<DraftMark[]> {
  const isMade = await database.read(`SELECT 1 FROM sqlite_master WHERE name = '${MARKS}'`);
  return isMade.length > 0
    ? ((await database.read(`SELECT draft, total, part, record FROM ${MARKS}`)) as DraftMark[])
    : [];
}

/** `isOpen` tells of a draft whether somebody may still go on with it. */
export async function forgetMarks(database: Database, isOpen: (draft: string) => boolean): Promise<void> {
  const drafts = new Set((await readMarks(database)).map(({ draft }) => draft));
  const over = [...drafts].filter((draft) => !isOpen(draft)).map((draft) => [draft]);
  if (over.length === 0) return;
  await database.transaction((transaction) =>
    transaction.executeMany(`DELETE FROM ${MARKS} WHERE draft = ?`, over),
  );
}
