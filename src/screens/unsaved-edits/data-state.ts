import { QelEvent } from '../../foundation/events/event.ts';
import { pageStorage } from '../../foundation/util/page-storage.ts';
import { LocalCache } from '../../offline/replication/local-cache.ts';
import type { PullProgress } from '../../offline/replication/pull.ts';
import { currentUser } from '../../state/application-context.ts';

/** How far the tables are that the device has never held as a whole. Until they are there, the app needs a network. */
export interface FirstLoad extends PullProgress {
  phase: 'under way' | 'stopped' | 'done';
}

/** How the tables on the device stand to the data service. */
interface DataState {
  /** When they were the same last, in milliseconds since 1970; null when nobody knows, or when there are no tables. */
  upToDate: number | null;
  /** The last exchange has failed. */
  hasFailed: boolean;
  /** Null when the device held all tables from the start. */
  firstLoad: FirstLoad | null;
}

export const dataState: DataState = { upToDate: null, hasFailed: false, firstLoad: null };

/** Notified with each change. */
export const dataStateChanged = new QelEvent<void>();

const keyOf = () => `tablesUpToDate_${currentUser()}`;

function change(state: Partial<DataState>): void {
  Object.assign(dataState, state);
  dataStateChanged._notify();
}

/** By the names of the tables. */
const progressOf = new Map<string, PullProgress>();

function firstLoad(phase: FirstLoad['phase']): FirstLoad {
  const sumOf = (count: 'done' | 'total') =>
    [...progressOf.values()].reduce((sum, progress) => sum + progress[count], 0);
  return { phase, done: sumOf('done'), total: sumOf('total') };
}

const { onSyncStart, onSyncEnd } = LocalCache.tableChangeEvents;

// The first run tells of its start twice: only then is it known which tables are there.
onSyncStart.addCallback(() => {
  const isMissingSome = LocalCache.missingTables().length > 0;
  if (isMissingSome) change({ firstLoad: firstLoad('under way') });
  else if (dataState.firstLoad?.phase === 'under way') change({ firstLoad: null });
});

LocalCache.loading.addCallback(({ done, total, table }) => {
  progressOf.set(table.tableName, { done, total });
  change({ firstLoad: firstLoad('under way') });
});

onSyncEnd.addCallback((result) => {
  const hasTables = Object.keys(LocalCache.getAllTableStatuses()).length > 0;
  const hasFailed = 'Error' in result;
  const kept = Number(pageStorage()?.getItem(keyOf())) || null;
  const upToDate = hasFailed ? kept : Date.now();
  try {
    if (hasTables && !hasFailed) pageStorage()?.setItem(keyOf(), String(upToDate));
  } catch {
    // A full storage has edits to keep, which matter more.
  }
  const isMissingSome = LocalCache.missingTables().length > 0;
  const hasLoaded = isMissingSome || dataState.firstLoad !== null;
  change({
    upToDate: hasTables ? upToDate : null,
    hasFailed: hasTables && hasFailed,
    firstLoad: hasLoaded ? firstLoad(isMissingSome ? 'stopped' : 'done') : null,
  });
});

const countOf = (count: number) => count.toLocaleString('en-US');

/** What the user hears of it, on the map and in the menu. */
export function firstLoadWords({ phase, done, total }: FirstLoad): { text: string; more: string } {
  const count = total > 0 ? `${countOf(done)} of ${countOf(total)} records` : '';
  switch (phase) {
    case 'under way':
      return { text: 'Getting ready for work offline', more: count || 'Your data comes to this device' };
    case 'stopped':
      return {
        text: 'Not ready for work offline',
        more: [count, 'Tried again by itself'].filter(Boolean).join('. '),
      };
    case 'done':
      return { text: 'Ready for work offline', more: 'Your data is on this device' };
  }
}
