import { resolveName } from '../../foundation/names/names.ts';
import type { RecordSet } from '../../records/record-set.ts';

/** The records that a test has for one pass through an element. */
interface Pass {
  loopIteration: number;
  recordSet: RecordSet;
}

/** What a tool that plays recorded workflows back puts in the place of the user. */
interface TestStore {
  isDebug?: boolean;
  isBackend?: boolean;
  /** How often each element has been passed. */
  Counter?: Record<string, number>;
  [elementId: string]: RecordSet | Pass[] | unknown;
}

/** Nothing, unless such a tool is at work. */
export const testStore = (): TestStore | undefined => resolveName('Qel.Cookbook.Stator.DebugStore' as string);

export const isTest = (): boolean => testStore()?.isDebug === true;

/** The records of the element's next pass, in place of those that a user would have entered. */
export function takeTestRecords(elementId: string, entered: unknown): unknown {
  const store = testStore();
  const records = store?.[elementId];
  if (!store || !records) return entered;
  if (!Array.isArray(records)) return records;
  store.Counter ??= {};
  const counter = store.Counter;
  const pass = counter[elementId] ?? 0;
  counter[elementId] = pass + 1;
  return (records as Pass[]).find(({ loopIteration }) => loopIteration === pass)?.recordSet ?? entered;
}
