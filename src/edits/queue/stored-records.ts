import { Connections } from '../../foundation/registries/connections.ts';
import { within } from '../../foundation/util/within.ts';
import type { Record } from '../../records/record.ts';
import { editQueue } from '../persistence.ts';
import { recordsOf } from '../request-rows.ts';
import { askForRecord } from './service-questions.ts';

/** Milliseconds to wait for a connection's word. */
const PATIENCE = 3000;

/** A record that somebody is about to store for the first time. */
export interface NewRecord {
  connectionId: string;
  resource: string;
  id: string;
}

export function newRecord(record: Record, resource: string, connectionId: string): NewRecord {
  const id = record.val('_QEL_ID') || `${record.val('_SESSIONID')}_${record.val('_RECSEQ')}`;
  return { connectionId, resource, id: String(id) };
}

async function isStored(record: NewRecord): Promise<boolean> {
  const { connectionId, resource, id } = record;
  const key = `${resource} ${id}`.toUpperCase();
  if (editQueue.waitingEdits().some((edit) => recordsOf(edit).has(key))) return true;
  const connection = Connections[connectionId];
  if (!connection) return false;
  const answer = new Promise<boolean | null>((done) => {
    askForRecord(record, connection, done, () => done(null));
  });
  return (await within(PATIENCE, answer)) === true;
}

/** Whether all of the records wait to be sent or have been written. What can't be found out now counts as a "no". */
export async function areStored(records: readonly NewRecord[]): Promise<boolean> {
  return (await Promise.all(records.map(isStored))).every(Boolean);
}
