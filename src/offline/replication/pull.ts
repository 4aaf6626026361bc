import type {
  IConnection,
  RequestError,
  ServerJSON,
  ServerResult,
  ServerRow,
} from '../../foundation/connection/types.ts';
import { listOf, serviceErrorOf } from '../../foundation/connection/types.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import type { Database } from '../../platform/database/database.ts';
import { inSpareTime } from '../../platform/line/spare-work.ts';
import { type AppliedChanges, applyPage } from './apply-page.ts';
import { directionOf, partOf, type ReplicatedTable } from './replicated-table.ts';
import type { StatusLogs } from './status-log.ts';

/** Rows of a page. */
const PAGE_SIZE = 500;

/** Rows of the first page of a first load, before anybody knows how fast the line is. */
const FIRST_PAGE_SIZE = 100;

/** The smallest page that a thin line leads to. */
const THIN_PAGE_SIZE = 25;

/** Milliseconds for which a page of a first load should keep the line busy: the user may want it for himself meanwhile. */
const PAGE_TIME = 1500;

/** What concerns the device alone, and isn't sent with a request. */
const OWN_KEYS = new Set([
  ...['resource', 'tableName', 'id', 'query', 'optional', 'oneWaySync', 'numRetries', 'lastRowId'],
  ...['nextSyncId', 'recordFrom', 'metadata', 'columns', 'errorReductionRate', 'minRecords', 'tableCreated'],
  ...['smallPages', 'fittingRows'],
]);

/** So many pages that come at the first try say that the line is better again. */
const GOOD_PAGES = 3;

export interface PullSettings {
  /** Milliseconds for which the line may be silent. */
  requestTimeout: number;
  /** The smallest page that failures lead to, for tables without a wish of their own. */
  minRecords: number;
}

export interface PullProgress {
  /** Rows that this pull has brought so far. */
  done: number;
  /** Rows that it found at its start. */
  total: number;
}

export interface PullTarget {
  connection: IConnection;
  database: Database;
  logs: StatusLogs;
  settings: PullSettings;
  /** Called before the first page is applied. */
  prepare?(): Promise<void>;
  /** Hears that a page that came could not be stored, and gets what tries that again. */
  notStored?(store: () => Promise<void>): void;
  /** Hears what each page has changed, with its rows. */
  applied?(changes: AppliedChanges, result: ServerResult, progress: PullProgress): void;
}

/** What is wanted of the data service: versions of records that hold now. */
const filterOf = (table: ReplicatedTable) => `${partOf(table)}_RETIREDBY is NULL`;

/** One try to get a page. A further one may ask for fewer rows, and those after it begin with that size. */
function requestPage(
  table: ReplicatedTable,
  recordFrom: number,
  attempt: number,
  isFirstLoad: boolean,
  { connection, logs, settings }: PullTarget,
  query = filterOf(table),
): Promise<ServerJSON> {
  logs.record(table.tableName, 'PULL_START', {
    debug: `ATTEMPTING TO PULL RECORDS FROM SERVER WHERE ${query}`,
  });
  const isEmptyLoad = isFirstLoad && directionOf(table) === 'push';
  const fullSize = Number(table.maxRecords ?? (isEmptyLoad ? 0 : PAGE_SIZE));
  let size = isFirstLoad ? Math.min(fullSize, table.fittingRows ?? FIRST_PAGE_SIZE) : fullSize;
  if (table.errorReductionRate && attempt > 0) {
    const smaller = Math.ceil(size * table.errorReductionRate);
    const least = typeof table.minRecords === 'number' ? table.minRecords : settings.minRecords;
    if (smaller >= least) {
      table.smallPages ??= { fullSize, inARow: 0 };
      size = smaller;
      table.maxRecords = size;
    }
  }
  let begin = performance.now();
  const params = {
    ...{ showSchema: false, datasource: table.resource, recordFrom, query, method: 'POST' },
    timeout: settings.requestTimeout,
    ...Object.fromEntries(Object.entries(table).filter(([name]) => !OWN_KEYS.has(name))),
    maxRecords: size,
    lineRank: 'spare',
    // A large page over a weak line takes its time; what matters is that it goes on.
    timeoutCountsSilence: true,
    answerBegins: () => {
      begin = performance.now();
    },
  };
  return new Promise((resolve, reject) => {
    connection.getJson(
      'sync.aspx',
      params,
      (answer: ServerJSON) => {
        // An answer without a result is that of somebody on the way.
        if (!answer?.Response?.Results) {
          fail('The data service did not say which records there are.');
          return;
        }
        const count = listOf(answer.Response.Results.Data?.Row).length;
        if (isFirstLoad && count > 0) table.fittingRows = fittingRows(count, performance.now() - begin);
        const debug = `${count} RECORD${count === 1 ? '' : 'S'} PULLED FROM SERVER`;
        logs.record(table.tableName, 'PULL_END', { debug, count, json: answer });
        resolve(answer);
      },
      (failure) => fail(failure),
    );
    const fail = (failure: RequestError) => {
      const reason = serviceErrorOf(failure)?.message ?? (typeof failure === 'string' ? failure : '');
      logs.record(table.tableName, 'ERROR', {
        debug: `Request failed. Retrying: ${reason}`,
        json: failure,
      });
      reject(failure);
    };
  });
}

/** How many rows of a table the line brings in the time of a page, as the last one shows. */
function fittingRows(count: number, milliseconds: number): number {
  const fitting = Math.round((count * PAGE_TIME) / Math.max(milliseconds, 1));
  return Math.max(THIN_PAGE_SIZE, Math.min(fitting, count * 4));
}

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
    const request = () => requestPage(table, recordFrom, attempt, isFirstLoad, target);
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

const isOneOf = (ids: string[]) => `_QEL_ID IN (${ids.map(textLiteral).join()})`;

const rowsIn = ({ Response }: ServerJSON): ServerRow[] => listOf(Response.Results!.Data?.Row);

/** What the data service says of single records, whenever they have changed. */
export async function pullRecords(
  table: ReplicatedTable,
  ids: string[],
  target: PullTarget,
): Promise<ServerRow[]> {
  const wanted = { ...table, query: isOneOf(ids), maxRecords: ids.length };
  return rowsIn(await requestPage(wanted, 1, 0, false, target));
}

/** The versions that the data service has of single records, also those that are over. */
export async function pullVersions(
  table: ReplicatedTable,
  ids: string[],
  target: PullTarget,
): Promise<ServerRow[]> {
  const wanted = { ...table, maxRecords: PAGE_SIZE };
  return rowsIn(await requestPage(wanted, 1, 0, false, target, isOneOf(ids)));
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
    const page = { rows, recordTo, isFirstLoad };
    const store = async () => {
      if (isFirst) await target.prepare?.();
      const changes = await applyPage(target.database, table, page);
      progress.done += rows.length;
      // Others may have added some meanwhile.
      progress.total = Math.max(progress.total || 0, progress.done);
      target.applied?.(changes, result, progress);
    };
    await store().catch((failure) => {
      target.notStored?.(store);
      throw failure;
    });
  }
}
