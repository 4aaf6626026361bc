import { listOf, type ServerResult } from '../../foundation/connection/types.ts';
import { inSpareTime } from '../../platform/line/spare-work.ts';
import { applyPage } from './apply-page.ts';
import { findVersions } from './others-changes.ts';
import { type PullProgress, type PullTarget, requestPage } from './page-request.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';

/** So many pages that come at the first try say that the line is better again. */
const GOOD_PAGES = 3;

/** Lets pages that failures have made smaller grow again, step by step: each takes the time of an answer. */
function growPages(table: ReplicatedTable, isFirstTry: boolean): void {
  const { smallPages } = table;
  if (!smallPages) return;
  smallPages.inARow = isFirstTry ? smallPages.inARow + 1 : 0;
  if (smallPages.inARow < GOOD_PAGES) return;
  smallPages.inARow = 0;
  table.maxRecords = Math.min(Number(table.maxRecords) * 2, smallPages.fullSize);
  if (table.maxRecords === smallPages.fullSize) table.smallPages = undefined;
}

async function getPage(
  table: ReplicatedTable,
  recordFrom: number,
  isFirstLoad: boolean,
  target: PullTarget,
  rowsLeft: () => number,
): Promise<ServerResult> {
  for (let attempt = 0; ; attempt++) {
    const request = () => requestPage(table, target, { recordFrom, attempt, isFirstLoad });
    try {
      // Nobody waits for a first load, since the data service answers meanwhile. The table that is nearest to its end comes first.
      const answer = await (isFirstLoad ? inSpareTime(request, rowsLeft) : request());
      growPages(table, attempt === 0);
      return answer.Response.Results!;
    } catch (failure) {
      if (attempt >= (table.numRetries ?? 0)) throw failure;
    }
  }
}

/**
 * Brings what has changed on the data service since the last pull, page by page, and stores it. While a page is stored, the
 * next one is on its way; no more of them are in memory. Fails with the error of the page that didn't come, after those before it
 * have been stored.
 */
export async function pull(table: ReplicatedTable, isFirstLoad: boolean, target: PullTarget): Promise<void> {
  const isEmptyLoad = isFirstLoad && directionOf(table) === 'push';
  const progress: PullProgress = { done: 0, total: 0 };
  const askFrom = (recordFrom: number) =>
    getPage(table, recordFrom, isFirstLoad, target, () => progress.total - progress.done);
  let coming: Promise<ServerResult> | null = askFrom(table.nextSyncId ?? 1);
  for (let isFirst = true; coming; isFirst = false) {
    const result: ServerResult = await coming;
    const total = Number(result.totalRecords);
    if (isFirst) progress.total = total;
    if (!isFirstLoad && !(total > 0)) return;
    const next = isEmptyLoad ? undefined : result.recordNext;
    coming = next === undefined ? null : askFrom(Number(next));
    // Its failure is met above, once this page has been stored.
    coming?.catch(() => {});

    const rows = listOf(result.Data?.Row);
    const recordTo = Number.parseInt(String(result.recordTo), 10);
    if (!isFirstLoad) await target.beforeStoring?.(rows);
    const store = async (device?: string) => {
      if (isFirst) await target.prepare?.();
      // A page that has waited for room may meet changes that were made and sent since it came.
      const there = isFirstLoad ? [] : await findVersions(table, rows, { ...target, device });
      const changes = await applyPage(target.database, table, { rows, recordTo, isFirstLoad, there });
      progress.done += rows.length;
      // Others may have added some meanwhile.
      progress.total = Math.max(progress.total || 0, progress.done);
      target.applied?.(changes, result, progress);
    };
    await store(target.device).catch((failure) => {
      target.notStored?.(store);
      throw failure;
    });
  }
}
