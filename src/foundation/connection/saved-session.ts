/** The session of the last online start, in the device's protected storage. */
import { protectedStorage } from '../../platform/shell/protected-storage.ts';
import type { ConnectionData } from './types.ts';
import { CONNECTION_DATA_KEY } from './types.ts';

export async function readSavedSession(): Promise<ConnectionData | null> {
  const text = await protectedStorage.get(CONNECTION_DATA_KEY);
  return text ? JSON.parse(text) : null;
}

export async function saveSession(record: ConnectionData): Promise<void> {
  await protectedStorage.set(CONNECTION_DATA_KEY, JSON.stringify(record));
}

/** The next start needs the network again. */
export function forgetSession(): Promise<void> {
  return protectedStorage.remove(CONNECTION_DATA_KEY);
}
