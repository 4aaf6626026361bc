import { asItWas, changedFields, isSameContent } from '../../records/as-read.ts';
import { recordName } from '../../records/key-fields.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { StepEntries } from './types.ts';

/** What was entered in steps that the user has left without ending them, by the ids of the steps. */
export type StepDrafts = Map<string, StepEntries>;

/** All that a record came with, in one text. */
function contentOf(record: DataRecord): string {
  const former = asItWas(record);
  const values = former.getNames().map((name) => [name, former.val(name)]);
  return values.filter(([, value]) => !isSameContent(value, null)).join();
}

/** Names a stored record. A new one has no name: it is made anew each time, for the same answers. */
export function ownerOf(record: DataRecord): string {
  if (!changedFields(record)) return '';
  const key = String(record.getKey() ?? '');
  // Rows that come without a key are only numbered: the first of every answer is "1".
  return recordName(record.getResourceName(), /\D/.test(key) ? key : contentOf(record));
}

const idAside = (stepId: string, owner: string) => `${stepId} of ${owner}`;

/** Keeps what was entered for a record. What was entered there for another one is put aside until the user comes to that again. */
export function keepEntries(drafts: StepDrafts = new Map(), stepId: string, entries: StepEntries): void {
  const { of = '' } = entries;
  const former = drafts.get(stepId);
  if (former?.of !== undefined && former.of !== of) drafts.set(idAside(stepId, former.of), former);
  drafts.delete(idAside(stepId, of));
  drafts.set(stepId, entries);
}

/** The step has ended: its entries stand in the record. */
export function endEntries(drafts: StepDrafts = new Map(), stepId: string, record: DataRecord): void {
  keepEntries(drafts, stepId, { of: ownerOf(record) });
  drafts.delete(stepId);
}

/** What was entered for this record. On the first visit, what was entered last for another one goes where neither has a value. */
export function entriesFor(
  drafts: StepDrafts = new Map(),
  stepId: string,
  record: DataRecord,
  valueOf = (name: string): unknown => record.val(name),
): StepEntries | undefined {
  const owner = ownerOf(record);
  const last = drafts.get(stepId);
  const own = last?.of === owner ? last : drafts.get(idAside(stepId, owner));
  // Earlier versions of the app didn't keep whose they are.
  if (own || last?.of === undefined) return own ?? last;
  const { typed = {}, cameWith = {}, offers } = last;
  const isFree = ([name]: [string, unknown]) =>
    [cameWith[name], valueOf(name)].every((value) => isSameContent(value, null));
  return { offers, typed: Object.fromEntries(Object.entries(typed).filter(isFree)) };
}
