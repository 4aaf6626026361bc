import {
  type ErrorCallback,
  errorMessage,
  listOf,
  type RequestParameters,
  type ServerRow,
} from '../foundation/connection/types.ts';
import { Resources, resourceKey } from '../foundation/registries/resources.ts';
import { getConnectionId } from '../foundation/util/basics.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { debug, error as logError } from '../foundation/util/log.ts';
import { getNodeXml, getXmlDom } from '../foundation/util/xml.ts';
import { KEY_DELIMITER } from '../records/key-delimiter.ts';
import type { CommitReport, EditClient } from './edit-client.ts';
import { type ActionEntry, EditVersions } from './edit-versions.ts';
import { attachMedia, inlineMedia, withoutContents } from './media/media.ts';
import {
  readOutcomes,
  requestRoot,
  rowsOf,
  type TransactionRequest,
  UNCLEAR_ANSWER,
} from './request-rows.ts';

/** Hears the service's answer, the number of rows sent and the number of rows written. */
export type CommitSuccess = (answer: any, attempted: number, written: number) => void;
export type CommitError = (error: Parameters<ErrorCallback>[0], written: 0) => void;

/** Folders whose first part ends in "_T" and a number hold temporary resources, and have an address of their own. */
function isTemporary(resourceName: string): boolean {
  return /_T\d/i.test(resourceName);
}

/**
 * The edit client of a connection. It gathers the edited rows in one request document, sends it to the data service, and
 * tells its observers what was written.
 */
export class TransactionClient extends EditVersions implements EditClient {
  /** `resolveLocalFileURIs`: photos and recordings are sent in place of their addresses on the device. */
  params: { resolveLocalFileURIs: boolean } = { resolveLocalFileURIs: false };
  useStagingFolder = false;
  private request: Document | null = null;
  private temporaryResourceName = '';
  private commitsUnderWay = 0;

  beginTransaction(): void {
    this.clearTransaction();
    this.request = getXmlDom('<Request></Request>')!;
    this.request.documentElement.setAttribute('versionId', String(this.versionId));
  }

  hasActiveTransaction(): boolean {
    return this.request !== null;
  }

  /** Adds one action with the record's row. There must be an open document. */
  addTransaction(actionName: string, record: any, resourceName: string): void {
    const request = this.request;
    if (!request)
      throw new Error(`TransactionClient: ${actionName} of ${resourceName} without beginTransaction`);
    const resource = this.findResource(resourceName, getConnectionId(this.connection) ?? '');
    const row = record.toXml(request, false, this.connection, resource?.getMetadata());
    const action = request.createElement(actionName);
    action.setAttribute('resource', resourceName);
    action.appendChild(row);
    request.documentElement.appendChild(action);
    if (!this.temporaryResourceName && isTemporary(resourceName)) this.temporaryResourceName = resourceName;
    if (resource?.useStagingFolder) this.useStagingFolder = true;
  }

  insert(record: any, resourceName: string): void {
    this.addTransaction('Insert', record, resourceName);
  }

  update(record: any, resourceName: string): void {
    this.addTransaction('Update', record, resourceName);
  }

  remove(record: any, resourceName: string): void {
    this.addTransaction('Delete', record, resourceName);
  }

  replicate(record: any, resourceName: string): void {
    this.addTransaction('Replicate', record, resourceName);
  }

  private findResource(resourceName: string, connectionId: string): any {
    return Resources[resourceKey(resourceName, connectionId)];
  }

  getTransactionXml(): string | undefined {
    return this.request ? (getNodeXml(this.request.documentElement) ?? undefined) : undefined;
  }

  setTransactionXml(xml: string): void {
    this.request = requestRoot(xml)?.ownerDocument ?? null;
  }

  clearTransaction(): void {
    this.request = null;
    this.temporaryResourceName = '';
    this.useStagingFolder = false;
  }

  getTemporaryResourceName(): string {
    return this.temporaryResourceName;
  }

  setTemporaryResourceName(name: string): void {
    this.temporaryResourceName = name;
  }

  transactionInProgress(): boolean {
    return this.commitsUnderWay > 0;
  }

  /** The open document as a value. The edits that follow go into a new one. */
  takeRequest(): TransactionRequest | null {
    const { request, temporaryResourceName, useStagingFolder } = this;
    this.clearTransaction();
    if (!request) return null;
    return {
      xml: getNodeXml(request.documentElement),
      temporaryResourceName,
      ...(useStagingFolder && { useStagingFolder }),
    };
  }

  /** Sends the open document. Rows that the service refuses don't fail the commit; they show in the two counts. */
  commitTransaction(onSuccess?: CommitSuccess, onError?: CommitError, forceVersionUpdate?: boolean): void {
    const request = this.takeRequest();
    if (!request) return;
    const stampedVersion = requestRoot(request.xml)?.getAttribute('versionId');
    const versionId =
      stampedVersion && stampedVersion !== 'null' && !forceVersionUpdate ? stampedVersion : null;
    this.commitsUnderWay += 1;
    const send = (xml: string) => {
      this.commitsUnderWay -= 1;
      this.sendRequest({ ...request, xml }, onSuccess, onError, versionId);
    };
    if (this.params.resolveLocalFileURIs) inlineMedia(request.xml, send);
    else send(request.xml);
  }

  commit(done: (report: CommitReport) => void): void {
    const root = this.request?.documentElement;
    const rows = root ? rowsOf(root) : [];
    if (rows.length === 0) {
      this.clearTransaction();
      done({ answer: null, outcomes: [] });
      return;
    }
    this.commitTransaction(
      (answer) => {
        const outcomes = readOutcomes(rows, answer);
        done(outcomes ? { answer, outcomes } : { failure: new Error(UNCLEAR_ANSWER) });
      },
      (failure) => done({ failure }),
    );
  }

  /** Sends a request, under the current version unless another one is given. Calls back with the counts of its rows. */
  sendRequest(
    request: TransactionRequest,
    onSuccess?: CommitSuccess,
    onError?: CommitError,
    versionId: string | null = null,
  ): void {
    const root = requestRoot(request.xml);
    if (!root) {
      callSafely(onError, 'TransactionClient: the request can not be read.', 0);
      return;
    }
    const version = versionId ?? this.versionId;
    if (version) root.setAttribute('versionId', version);
    const actions = this.listActions(root);
    const text = getNodeXml(root);
    debug(withoutContents(text));
    const xml = request.contents ? attachMedia(text, request.contents) : text;
    const params: RequestParameters = { xml, _qel_debug: 'true', method: 'POST' };
    if (request.useStagingFolder || this.writesToStaging(actions)) params.Folder_Location = 'STAGING';
    this.commitsUnderWay += 1;
    this.connection.getJson(
      `${this.connection.getBaseUrl(request.temporaryResourceName)}Transaction.aspx`,
      params,
      (answer: any) => {
        debug(answer);
        this.commitsUnderWay -= 1;
        const { attempted, written } = countRows(answer);
        callSafely(onSuccess, answer, attempted, written);
        this.announce('transactionComplete', actions);
      },
      (error) => {
        logError(`TransactionClient: ${errorMessage(error)}`);
        this.commitsUnderWay -= 1;
        callSafely(onError, error, 0);
        this.announce('transactionFailed', actions);
      },
    );
  }

  private get sourceId(): string {
    return getConnectionId(this.connection) ?? 'MX';
  }

  /** A request that was set as a text names its resources, but not where they are written. */
  private writesToStaging(actions: ActionEntry[]): boolean {
    return actions.some(({ resource }) => this.findResource(resource, this.sourceId)?.useStagingFolder);
  }

  private listActions(root: Element): ActionEntry[] {
    return [...root.children].map((action) => {
      const resource = action.getAttribute('resource') ?? '';
      const keyFields: string[] = this.findResource(resource, this.sourceId)?.keyFields ?? [];
      const rows = keyFields.length > 0 ? [...action.children].filter((row) => row.nodeName === 'Row') : [];
      return {
        action: action.nodeName,
        resource,
        recordKeys: [...new Set(rows.map((row) => keyOfRow(row, keyFields)))],
      };
    });
  }
}

function keyOfRow(row: Element, keyFields: string[]): string {
  return keyFields
    .map((field) =>
      field.toUpperCase() === '_QEL_ID'
        ? `${row.getAttribute('_SESSIONID')}_${row.getAttribute('_RECSEQ')}`
        : String(row.getAttribute(field)),
    )
    .join(KEY_DELIMITER);
}

function countRows(answer: any): { attempted: number; written: number } {
  let attempted = 0;
  let failures = 0;
  let failureText = '';
  for (const [name, member] of Object.entries(answer?.Response ?? {})) {
    if (name === 'versionId') continue;
    for (const entry of listOf(member as any)) {
      for (const row of listOf<ServerRow>(entry?.Row)) {
        attempted += 1;
        if (row.status !== 'fail') continue;
        failures += 1;
        failureText += `recseq: ${row._RECSEQ} ${row.message}\n`;
      }
    }
  }
  if (failureText) logError(failureText);
  return { attempted, written: attempted - failures };
}
