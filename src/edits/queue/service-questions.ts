/** What the queue asks of the data service, as promises. An answer that doesn't come is never taken for a "no". */

import {
  type IConnection,
  isRefusal,
  isSessionExpired,
  isUnanswered,
  listOf,
  type ServerRow,
} from '../../foundation/connection/types.ts';
import { getConnectionId } from '../../foundation/util/basics.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { within } from '../../foundation/util/within.ts';
import { DOUBT_LIMIT } from '../../platform/line/limits.ts';
import type { ResourceMetadata } from '../../records/record-output.ts';
import type { CommitReport } from '../edit-client.ts';
import { keptIdsIn } from '../media/media.ts';
import { findResource } from '../request-draft.ts';
import {
  type RequestRow,
  recordIdOf,
  requestRoot,
  rowsOf,
  type TransactionRequest,
} from '../request-rows.ts';
import type { TransactionClient } from '../transaction-client.ts';

export function sendRequest(client: TransactionClient, request: TransactionRequest): Promise<CommitReport> {
  return new Promise((done) => client.sendRequest(request, done));
}

/** Gives the failure, if there is one. */
export function openVersion(client: TransactionClient): Promise<unknown> {
  return new Promise((done) => client.createVersion(undefined, undefined, () => done(undefined), done));
}

/** Whether the service still takes edits into the current version. Null when that can't be found out now. */
export async function isVersionOpen(client: TransactionClient): Promise<boolean | null> {
  const asked = new Promise<boolean | null>((done) => client.checkVersion(done, () => done(null)));
  return (await within(DOUBT_LIMIT, asked)) ?? null;
}

/** What a layer is like; undefined when the service knows none of that name. Fails when that can't be found out now. */
export function describeLayer(
  name: string,
  connection: IConnection,
  request: TransactionRequest,
): Promise<ResourceMetadata | undefined> {
  const known = findResource(name, getConnectionId(connection) ?? '')?.getMetadata();
  return known ? Promise.resolve(known) : askForLayer(name, connection, request);
}

/** The same as the service says it now, whatever is known of the layer. */
export function askForLayer(
  name: string,
  connection: IConnection,
  { temporaryResourceName, useStagingFolder }: TransactionRequest,
): Promise<ResourceMetadata | undefined> {
  return new Promise((done, fail) => {
    connection.getJson(
      `${connection.getBaseUrl(temporaryResourceName)}BrowseLayers.aspx`,
      { layers: name, ...(useStagingFolder && { Folder_Location: 'STAGING' }) },
      (answer: any) => done(listOf<ResourceMetadata>(answer?.Layers?.Layer)[0]),
      (failure) => (isUnanswered(failure) || isSessionExpired(failure) ? fail(failure) : done(undefined)),
    );
  });
}

/** Times and numbers may come back in a longer form, and yes and no with a capital. */
const plain = (text: unknown) =>
  String(text ?? '')
    .replace(/^([\d-]{10})T/, '$1 ')
    .replace(/^(True|False)$/, (word) => word.toLowerCase())
    .replace(/\.0+$/, '');

/** The values that come back from the service as they were sent. It writes shapes and photos in its own way. */
const comparedIn = (row: Element): Attr[] =>
  [...row.attributes].filter(
    ({ name, value }) => !name.startsWith('_') && name !== 'GEOMETRY' && keptIdsIn(value).length === 0,
  );

/** Whether a version of a record is what a row makes of it. */
export const isMadeBy = ({ action, row }: RequestRow, version: ServerRow): boolean =>
  action === 'Delete'
    ? version._STATUS === 'Deleted'
    : comparedIn(row).every(({ name, value }) => plain(version[name]) === plain(value));

/** Records may also be marked as deleted, as a device marks each of their versions that is over. */
const isDeletion = ({ action, row }: RequestRow) =>
  action === 'Delete' || (row.getAttribute('_STATUS') === 'Deleted' && !row.getAttribute('_RETIREDBY'));

/**
 * Whether the service refuses a row because it has arrived before: the record to insert is there, or the one to delete is gone.
 * Null when that can't be found out now. Where nobody knows of an earlier try (`wasSent`), the line may have doubled this one; but the
 * record may also be another one of the same name. `ownVersion` is an edit version into which no other edit of the record has gone.
 */
export function hasArrived(
  entry: RequestRow,
  connection: IConnection,
  temporaryResourceName: string,
  { wasSent, ownVersion }: { wasSent: boolean; ownVersion: string | null },
): Promise<boolean | null> {
  const { resource, row } = entry;
  const action = isDeletion(entry) ? 'Delete' : entry.action;
  const id = recordIdOf(row);
  // Only of these two the record itself tells. A version from a device that has arrived is not refused.
  if (!id || (action !== 'Insert' && action !== 'Delete')) return Promise.resolve(false);
  // What the service fills in can't be compared.
  const compared = row.childElementCount > 0 ? [] : comparedIn(row).map(({ name }) => name);
  const isSame = (found: ServerRow) =>
    String(found._CREATEDBY) === ownVersion || (compared.length > 0 && isMadeBy(entry, found));
  const isEnough = wasSent || action === 'Delete';
  const fields = isEnough ? '_QEL_ID' : ['_QEL_ID', '_CREATEDBY', ...compared].join();
  return new Promise((done) => {
    connection.getJson(
      `${connection.getBaseUrl(temporaryResourceName)}GetByKey.aspx`,
      { datasource: resource, fields, keyName: '_QEL_ID', keyValue: id },
      (answer: any) => {
        const results = answer?.Response?.Results;
        const [found] = listOf<ServerRow>(results?.Data?.Row);
        if (!results) done(null);
        else if (action === 'Delete') done(!found);
        else done(found !== undefined && (isEnough || isSame(found)));
      },
      (failure) => done(isRefusal(failure) ? false : null),
    );
  });
}

/**
 * Whether a request changes records only that the service doesn't have any more, as far as it says so. Where it was to bring them back, the
 * service's own words tell why it didn't.
 */
export async function areDeleted(
  { xml, temporaryResourceName }: TransactionRequest,
  connection: IConnection,
): Promise<boolean> {
  const rows = rowsOf(requestRoot(xml)!);
  if (rows.some(({ action, row }) => action !== 'Update' || row.hasAttribute('_STATUS'))) return false;
  const isGone = (row: RequestRow) =>
    hasArrived({ ...row, action: 'Delete' }, connection, temporaryResourceName, {
      wasSent: false,
      ownVersion: null,
    });
  return (await Promise.all(rows.map(isGone))).every((answer) => answer === true);
}

/** What differs between two versions of a record that hold the same. */
const isMark = (field: string) => field.startsWith('_');

/**
 * What an edit version has made of each of the records, by their ids, the latest last. What the line has sent twice stands there
 * once. Fails when that can't be found out now; a service that doesn't tell it of a layer has nothing.
 */
export function versionsIn(
  asked: { versionId: string; resource: string; ids: string[]; temporaryResourceName: string },
  connection: IConnection,
): Promise<Map<string, ServerRow[]>> {
  const query = `_CREATEDBY = ${textLiteral(asked.versionId)} AND _QEL_ID IN (${asked.ids.map(textLiteral).join()})`;
  const contentOf = (row?: ServerRow) =>
    row && JSON.stringify(Object.entries(row).filter(([field]) => !isMark(field)));
  return new Promise((done, fail) => {
    connection.getJson(
      `${connection.getBaseUrl(asked.temporaryResourceName)}sync.aspx`,
      {
        datasource: asked.resource,
        query,
        recordFrom: 1,
        maxRecords: 500,
        showSchema: false,
        method: 'POST',
        timeout: DOUBT_LIMIT,
      },
      (answer: any) => {
        const results = answer?.Response?.Results;
        if (!results) return fail(new Error('The service does not say what it has.'));
        const versions = new Map<string, ServerRow[]>();
        for (const row of listOf<ServerRow>(results.Data?.Row)) {
          // An edit that is taken for one that has arrived is lost: a service may answer with more than was asked for.
          if (String(row._CREATEDBY) !== asked.versionId) continue;
          const id = String(row._QEL_ID);
          const earlier = versions.get(id) ?? [];
          if (contentOf(earlier.at(-1)) !== contentOf(row)) versions.set(id, [...earlier, row]);
        }
        done(versions);
      },
      (failure) => (isUnanswered(failure) || isSessionExpired(failure) ? fail(failure) : done(new Map())),
    );
  });
}
