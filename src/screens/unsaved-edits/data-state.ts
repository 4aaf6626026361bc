import { QelEvent } from '../../foundation/events/event.ts';
import { pageStorage } from '../../foundation/util/page-storage.ts';
import { LocalCache } from '../../offline/replication/local-cache.ts';
import { layerNameOf } from '../../records/resource-names.ts';
import { currentUser } from '../../state/application-context.ts';

/** How the tables on the device stand to the data service. */
interface DataState {
  /** When they were the same last, in milliseconds since 1970; null when nobody knows, or when there are no tables. */
  upToDate: number | null;
  /** The last exchange has failed. */
  hasFailed: boolean;
  /** What is being brought, while a first load runs. */
  progress: string | null;
}

export const dataState: DataState = { upToDate: null, hasFailed: false, progress: null };

/** Notified with each change. */
export const dataStateChanged = new QelEvent<void>();

const keyOf = () => `tablesUpToDate_${currentUser()}`;

function change(state: Partial<DataState>): void {
  Object.assign(dataState, state);
  dataStateChanged._notify();
}

LocalCache.loading.addCallback(({ done, table }) => {
  change({ progress: `${layerNameOf(table.resource)}: ${done.toLocaleString('en-US')}` });
});

LocalCache.tableChangeEvents.onSyncEnd.addCallback((result) => {
  const hasTables = Object.keys(LocalCache.getAllTableStatuses()).length > 0;
  const hasFailed = 'Error' in result;
  const kept = Number(pageStorage()?.getItem(keyOf())) || null;
  const upToDate = hasFailed ? kept : Date.now();
  try {
    if (hasTables && !hasFailed) pageStorage()?.setItem(keyOf(), String(upToDate));
  } catch {
    // A full storage has edits to keep, which matter more.
  }
  change({ upToDate: hasTables ? upToDate : null, hasFailed: hasTables && hasFailed, progress: null });
});
