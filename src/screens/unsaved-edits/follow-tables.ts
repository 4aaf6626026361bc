import { errorMessage } from '../../foundation/connection/types.ts';
import { LocalCache } from '../../offline/replication/local-cache.ts';
import type { PullProgress } from '../../offline/replication/page-request.ts';
import { changeDataState, dataState, type FirstLoad, keepUpToDate, lastUpToDate } from './data-state.ts';

/**
 * Tells the screen how the exchange of the tables goes. It stands apart from what it tells, since the engine that exchanges them comes
 * after the first screen.
 */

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
  // One that stopped is tried again and again. That is no news until something comes.
  if (isMissingSome && dataState.firstLoad?.phase !== 'stopped')
    changeDataState({ firstLoad: firstLoad('under way') });
  else if (dataState.firstLoad?.phase === 'under way') changeDataState({ firstLoad: null });
});

LocalCache.loading.addCallback(({ done, total, table }) => {
  progressOf.set(table.tableName, { done, total });
  changeDataState({ firstLoad: firstLoad('under way') });
});

onSyncEnd.addCallback((result) => {
  const hasTables = Object.keys(LocalCache.getAllTableStatuses()).length > 0;
  const hasFailed = 'Error' in result;
  if (hasTables && !hasFailed) keepUpToDate(Date.now());
  const upToDate = hasFailed ? lastUpToDate() : Date.now();
  const isMissingSome = LocalCache.missingTables().length > 0;
  const hasLoaded = isMissingSome || dataState.firstLoad !== null;
  const stopped = {
    ...firstLoad('stopped'),
    isFull: hasFailed && /\bfull\b/i.test(errorMessage(result.Error)),
  };
  const missing = LocalCache.missingTables().filter(({ tableName }) => !progressOf.has(tableName));
  if (stopped.total > 0 && stopped.done === stopped.total)
    stopped.missing = missing.map(({ resource }) => resource.split('/').at(-1)!);
  changeDataState({
    upToDate: hasTables ? upToDate : null,
    hasFailed: hasTables && hasFailed,
    firstLoad: hasLoaded ? (isMissingSome ? stopped : firstLoad('done')) : null,
  });
});
