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
import type { AppliedChanges } from './apply-page.ts';
import { directionOf, isRunState, partOf, type ReplicatedTable } from './replicated-table.ts';
import type { StatusLogs } from './status-log.ts';

/** Rows of a page. */
const PAGE_SIZE = 500;

/** Rows of the first page of a first load, before anybody knows how fast the line is. */
const FIRST_PAGE_SIZE = 100;

/** The smallest page that a thin line leads to. */
const THIN_PAGE_SIZE = 25;

/** Milliseconds for which a page of a first load should keep the line busy: the user may want it for himself meanwhile. */
const PAGE_TIME = 1500;

/** Settings of a table that concern the device alone, and aren't sent with a request. */
const OWN_KEYS = new Set([
  ...['resource', 'tableName', 'id', 'query', 'optional', 'oneWaySync', 'numRetries', 'recordFrom'],
  ...['errorReductionRate', 'minRecords'],
]);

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

/** Stores a page. With `device`, versions of that device may have replaced some of the page's at the data service. */
export type StorePage = (device?: string) => Promise<void>;

export interface PullTarget {
  connection: IConnection;
  database: Database;
  logs: StatusLogs;
  settings: PullSettings;
  /** Begins the names of all edit versions of this device. Versions that these have replaced at the data service are wanted too. */
  device?: string;
  /** Called before the first page is applied. */
  prepare?(): Promise<void>;
  /** Hears of rows that are about to be stored, and keeps what they would take away. */
  beforeStoring?(rows: ServerRow[]): Promise<void>;
  /** Hears that a page that came could not be stored, and gets what tries that again. */
  notStored?(store: StorePage): void;
  /** Hears what each page has changed, with its rows. */
  applied?(changes: AppliedChanges, result: ServerResult, progress: PullProgress): void;
}

const CURRENT = '_RETIREDBY is NULL';

/** What is wanted of the data service: versions of records that hold now, and those that this device may not have known. */
function filterOf(table: ReplicatedTable, device?: string): string {
  const wanted = device ? `(${CURRENT} OR _RETIREDBY LIKE ${textLiteral(`${device}%`)})` : CURRENT;
  return partOf(table) + wanted;
}

interface PageWishes {
  /** The number of the first version. */
  recordFrom?: number;
  /** How often it was asked for in vain. */
  attempt?: number;
  isFirstLoad?: boolean;
  /** What is wanted in place of what holds now. */
  query?: string;
  /** "asked": somebody waits for it. */
  lineRank?: 'asked' | 'spare';
}

/** One try to get a page. A further one may ask for fewer rows, and those after it begin with that size. */
export function requestPage(
  table: ReplicatedTable,
  { connection, logs, settings, device }: PullTarget,
  {
    recordFrom = 1,
    attempt = 0,
    isFirstLoad = false,
    query = filterOf(table, device),
    lineRank = 'spare',
  }: PageWishes,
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
    showSchema: false,
    datasource: table.resource,
    recordFrom,
    query,
    method: 'POST',
    timeout: settings.requestTimeout,
    ...Object.fromEntries(Object.entries(table).filter(([name]) => !OWN_KEYS.has(name) && !isRunState(name))),
    maxRecords: size,
    lineRank,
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

const isOneOf = (ids: string[]) => `_QEL_ID IN (${ids.map(textLiteral).join()})`;

const rowsIn = ({ Response }: ServerJSON): ServerRow[] => listOf(Response.Results!.Data?.Row);

/** What the data service says of single records, whenever they have changed. */
export async function pullRecords(
  table: ReplicatedTable,
  ids: string[],
  target: PullTarget,
): Promise<ServerRow[]> {
  const wanted = { ...table, maxRecords: ids.length };
  return rowsIn(await requestPage(wanted, target, { query: `${isOneOf(ids)} AND ${CURRENT}` }));
}

/**
 * The versions that the data service has of single records, also those that are over, in the order in which they came there. An edit
 * waits for them.
 */
export async function pullVersions(
  table: ReplicatedTable,
  ids: string[],
  target: PullTarget,
  from = 1,
): Promise<ServerRow[]> {
  const wanted = { ...table, maxRecords: PAGE_SIZE };
  const rows: ServerRow[] = [];
  for (let next: number | undefined = from; next !== undefined; ) {
    const wishes: PageWishes = { recordFrom: next, query: isOneOf(ids), lineRank: 'asked' };
    const answer: ServerJSON = await requestPage(wanted, target, wishes);
    rows.push(...rowsIn(answer));
    const following = Number(answer.Response.Results!.recordNext);
    next = following > next ? following : undefined;
  }
  return rows;
}
