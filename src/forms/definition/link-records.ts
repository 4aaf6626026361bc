import type { IConnection } from '../../foundation/connection/types.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { LinkMap } from './content.ts';

interface LinkDescription {
  To: string;
  RTable: string;
  Class?: string;
  RTYPE?: string;
}

const FIELDS =
  '_QEL_ID,RTABLE(_QEL_ID,RL._QEL_ID,RL._SESSIONID,RL._RECSEQ,RL._CREATEDBY,RL.KEY2,RL.RTYPE,RL.DESCRIPTION)';

function parseLinks(text: string): [string, LinkDescription][] {
  const links = Object.entries<LinkDescription>(JSON.parse(text) ?? {});
  for (const [, link] of links) {
    if (typeof link?.To !== 'string') throw new Error('Missing the link resource name');
    if (typeof link.RTable !== 'string') throw new Error('Missing the RTable resource name');
  }
  return links;
}

function queryOf(record: DataRecord, { Class, RTable, To, RTYPE }: LinkDescription) {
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
 * has its answer; a link without one has no records.
 */
export function loadLinkRecords(
  description: unknown,
  connection: IConnection | undefined,
  record: DataRecord | null | undefined,
  callback: (links: LinkMap) => void,
): void {
  const recordSets = new Map<string, RecordSet | undefined>();
  if (typeof description !== 'string') {
    error('InputValidator Error: Link data parameter is not a string');
    callback(recordSets);
    return;
  }
  let links: [string, LinkDescription][];
  try {
    links = parseLinks(description);
  } catch (failure) {
    error(`InputValidator Error: Invalid Link data - ${errorMessage(failure)}`);
    callback(recordSets);
    return;
  }
  if (!record || !connection || links.length === 0) {
    if (links.length > 0) {
      debug(
        'InputValidator: Getting the link recordSet: Base record is null.No link records are loaded. Passing null to callback.',
      );
    }
    callback(recordSets);
    return;
  }

  let pending = links.length;
  const take = (name: string, recordSet?: RecordSet) => {
    recordSets.set(name, recordSet);
    pending--;
    if (pending === 0) callback(recordSets);
  };
  for (const [name, link] of links) {
    connection.getJson(
      'getQuery.aspx',
      queryOf(record, link),
      (answer) => take(name, JSON2RecordSet(answer)[1]),
      (failure) => {
        error(`InputValidator Error: Cannot get link record \n      - ${errorMessage(failure)}`);
        take(name);
      },
    );
  }
}
