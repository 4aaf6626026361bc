import { getGuid } from '../../foundation/util/basics.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { originOf, recordName } from '../../records/key-fields.ts';
import type { Record } from '../../records/record.ts';
import { BrowserTextStore } from '../text-store.ts';

/**
 * Goes with the edits that a draft becomes, and is written down with them at one go: so the next start can tell whether the draft
 * is over, at whatever moment the app has ended.
 */
export interface DraftMark {
  /** Names the draft as it was when it was stored. */
  draft: string;
  /** So many records are stored of it. */
  total: number;
  /** Which of them this is, from 0 on: an edit may be found in several places, and a record may have several edits. */
  part: number;
  /** The record. A draft may hold copies of it that were made before it was marked. */
  record: string;
}

/** The property of a record that holds its mark. Copies of the record have it too. */
const MARK = 'draftMark';

const nameOf = (record: Record): string => recordName(record.getResourceName(), originOf(record));

/** The records are about to be stored. */
export function markRecords(records: readonly Record[], draft: string): void {
  const each = [...new Set(records)];
  for (const [part, record] of each.entries()) {
    const mark: DraftMark = { draft, total: each.length, part, record: nameOf(record) };
    record.getProperties()[MARK] = mark;
  }
}

export function markOf(record: Partial<Pick<Record, 'getProperty'>>): DraftMark | undefined {
  return record.getProperty?.(MARK);
}

/** For a row that stands for the record. */
export function passMark(record: Record, row: Record): void {
  const mark = markOf(record);
  if (mark) row.getProperties()[MARK] = mark;
}

/** Records out of drafts that a store has had before this page began. */
const storedRecords = new Set<string>();

export function noteStoredParts(marks: readonly DraftMark[]): void {
  for (const { record } of marks) storedRecords.add(record);
}

/** The property of a new record that has been stored before, as it was then. It stays with the draft. */
const STORED = 'wasStored';

/** A record comes back out of a draft: the app may have ended when only a part of that was stored. */
export function noteReturn(record: Record): void {
  if (storedRecords.has(nameOf(record))) record.getProperties()[STORED] = true;
}

/** Whether the stores may refuse the new record only because they have it: then it is one that changes. */
export const wasStored = (record: Partial<Pick<Record, 'getProperty'>>): boolean =>
  record.getProperty?.(STORED) === true;

/** Marks of edits that have left the device. */
const arrived = new BrowserTextStore('arrived-drafts');

/** The data service has the edits. Resolves when that is known for good. */
export async function noteArrival(marks: readonly DraftMark[]): Promise<void> {
  await arrived.put(getGuid(), JSON.stringify(marks));
}

/** There is nothing to send of the record: the stores have it as it is. */
export function noteUnchanged(record: Record): void {
  const mark = markOf(record);
  if (mark) noteArrival([mark]).catch(logError);
}

/** None in a text of which the device has lost a part: the others count all the same. */
function marksIn(text: string): DraftMark[] {
  try {
    return [JSON.parse(text)].flat();
  } catch (failure) {
    logError(failure);
    return [];
  }
}

export async function readArrivals(): Promise<DraftMark[]> {
  return [...(await arrived.all()).values()].flatMap(marksIn);
}

/** `isOpen` tells of a draft whether somebody may still go on with it. */
export async function forgetArrivals(isOpen: (draft: string) => boolean): Promise<void> {
  for (const [id, text] of await arrived.all()) {
    if (!marksIn(text).some(({ draft }) => isOpen(draft))) await arrived.remove(id);
  }
}
