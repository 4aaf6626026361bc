import { errorMessage } from '../../foundation/connection/types.ts';
import { pageStorage } from '../../foundation/util/page-storage.ts';
import { LocalCache } from '../../offline/replication/local-cache.ts';
import type { PullProgress } from '../../offline/replication/page-request.ts';
import { currentUser } from '../../state/application-context.ts';
import { changeDataState, dataState, type FirstLoad } from './data-state.ts';

/**
 * Tells the screen how the exchange of the tables goes. It stands apart from what it tells, since the engine that exchanges them comes
 * after the first screen.
 */

const keyOf = () => `tablesUpToDate_${currentUser()}`;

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
  if (isMissingSome) changeDataState({ firstLoad: firstLoad('under way') });
  else if (dataState.firstLoad?.phase === 'under way') changeDataState({ firstLoad: null });
});

LocalCache.loading.addCallback(({ done, total, table }) => {
  progressOf.set(table.tableName, { done, total });
  changeDataState({ firstLoad: firstLoad('under way') });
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
  const stopped = {
    ...firstLoad('stopped'),
    isFull: hasFailed && /\bfull\b/i.test(errorMessage(result.Error)),
  };
  changeDataState({
    upToDate: hasTables ? upToDate : null,
    hasFailed: hasTables && hasFailed,
    firstLoad: hasLoaded ? (isMissingSome ? stopped : firstLoad('done')) : null,
  });
});
