/*
 * Fetches the link-table records that belong to one record, with one query for each link described
 * in the definition, and gathers them in a map by link name. The description is checked as a whole
 * before anything is sent, so one faulty link leaves the map empty for the others too. The
 * requests then run side by side and share a counter, which triggers the callback at the last
 * answer or failure.
 */
import type { IConnection } from '../../foundation/connection/types.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';

/** What is known of a link. Without records, `askAgain` is there if no answer came. */
export interface LinkedRecords {
  records?: RecordSet;
  /** Calls back with the records, or with nothing when there is no answer again. */
  askAgain?: (callback: (records?: RecordSet) => void) => void;
}

/** The link-table records of the form's record, by the name of the link. */
export type LinkMap = ReadonlyMap<string, LinkedRecords>;

interface LinkDescription {
  To: string;
  RTable: string;
  Class?: string;
  RTYPE?: string;
}

const FIELDS =
  '_QEL_ID,RTABLE(_QEL_ID,RL._QEL_ID,RL._SESSIONID,RL._RECSEQ,RL._CREATEDBY,RL.KEY2,RL.RTYPE,RL.DESCRIPTION)';

function parseLinks(text: string): [string, LinkDescription][] {
  // The text "null" is valid JSON, and `Object.entries` would throw on it; with the empty object
  // it simply means no links.
  const links = Object.entries<LinkDescription>(JSON.parse(text) ?? {});
  for (const [, link] of links) {
    // `?.` covers a link that is null. Past this check the link is known to be there, so the next
    // one can do without it.
    if (typeof link?.To !== 'string') throw new Error('Missing the link resource name');
    if (typeof link.RTable !== 'string') throw new Error('Missing the RTable resource name');
  }
  return links;
}

function queryOf(record: DataRecord, { Class, RTable, To, RTYPE }: LinkDescription) {
  // `textLiteral` quotes the id, so that "a'b" gives `_QEL_ID='a''b'` and can't end the literal
  // early. Without an `RTYPE` the condition "1=1" holds for every row.
  return {
    fields: FIELDS,
    orderBy: '_CREATEDDATE',
    dataSource: record.getResourceName(),
    query: `_QEL_ID=${textLiteral(record.val('_QEL_ID'))}`,
    links: JSON.stringify({
      RTABLE: { Class: Class || 'Qel.Sorbel.Links.Rlink', RTABLE: RTable, To, RTYPE: RTYPE || '1=1' },
    }),
  };
}

/**
 * Reads the link-table records of the form's record, which become the sections of groups. Calls back once, when each link
 * has its answer, or none.
 */
export function loadLinkRecords(
  description: unknown,
  connection: IConnection | undefined,
  record: DataRecord | null | undefined,
  callback: (links: LinkMap) => void,
): void {
  const links = new Map<string, LinkedRecords>();
  if (typeof description !== 'string') {
    error('InputValidator Error: Link data parameter is not a string');
    callback(links);
    return;
  }
  let descriptions: [string, LinkDescription][];
  try {
    descriptions = parseLinks(description);
  } catch (failure) {
    error(`InputValidator Error: Invalid Link data - ${errorMessage(failure)}`);
    callback(links);
    return;
  }
  // The callback gets an empty map here, in which a link is simply absent. That differs from a
  // link whose request failed, which has an entry with `askAgain`.
  if (!record || !connection || descriptions.length === 0) {
    if (descriptions.length > 0) {
      debug(
        'InputValidator: Getting the link recordSet: Base record is null.No link records are loaded. Passing null to callback.',
      );
    }
    callback(links);
    return;
  }

  // Holds the full number before the first request. Counting up per request would reach zero too
  // early with a connection that answers within the call.
  let pending = descriptions.length;
  for (const [name, link] of descriptions) {
    const ask = (take: (records?: RecordSet, failure?: unknown) => void) =>
      connection.getJson(
        'getQuery.aspx',
        queryOf(record, link),
        (answer) => take(JSON2RecordSet(answer)[1]),
        (failure) => {
          error(`InputValidator Error: Cannot get link record \n      - ${errorMessage(failure)}`);
          // An undefined failure is the sign of success for `take`, so a connection that fails
          // without a reason needs this substitute.
          take(undefined, failure ?? 'No answer');
        },
      );
    // An answer without records becomes an empty set, because undefined already tells the caller
    // that no answer came.
    const askAgain: LinkedRecords['askAgain'] = (done) =>
      ask((records, failure) => done(failure === undefined ? (records ?? new RecordSet()) : undefined));
    ask((records, failure) => {
      links.set(name, failure === undefined ? { records } : { askAgain });
      pending--;
      if (pending === 0) callback(links);
    });
  }
}
