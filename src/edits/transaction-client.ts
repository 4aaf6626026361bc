import { type ErrorCallback, errorMessage, type RequestParameters } from '../foundation/connection/types.ts';
import { getConnectionId } from '../foundation/util/basics.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { debug, error as logError } from '../foundation/util/log.ts';
import { getNodeXml } from '../foundation/util/xml.ts';
import { editLimit } from '../platform/line/limits.ts';
import { KEY_DELIMITER } from '../records/key-fields.ts';
import {
  type CommitReport,
  type EditClient,
  isWritten,
  type RowOutcome,
  tellCallbacks,
} from './edit-client.ts';
import { type ActionEntry, EditVersions } from './edit-versions.ts';
import { attachMedia, inlineMedia, withoutContents } from './media/media.ts';
import { findResource, RequestDraft } from './request-draft.ts';
import {
  type RequestRow,
  readOutcomes,
  requestRoot,
  rowsOf,
  type TransactionRequest,
  UNCLEAR_ANSWER,
} from './request-rows.ts';

/** Hears the service's answer, the number of rows sent and the number of rows written. */
type CommitSuccess = (answer: any, attempted: number, written: number) => void;
type CommitError = (error: Parameters<ErrorCallback>[0], written: 0) => void;

/**
 * The edit client of a connection. It gathers the edited rows in one request document, sends it to the data service, and
 * tells its observers what was written.
 */
export class TransactionClient extends EditVersions implements EditClient {
  /** `resolveLocalFileURIs`: photos and recordings are sent in place of their addresses on the device. */
  params: { resolveLocalFileURIs: boolean } = { resolveLocalFileURIs: false };
  private draft: RequestDraft | null = null;
  private commitsUnderWay = 0;

  beginTransaction(): void {
    this.draft = new RequestDraft(this.connection, this.versionId);
  }

  hasActiveTransaction(): boolean {
    return this.draft !== null;
  }

  /** Adds one action with the record's row. There must be an open document. */
  addTransaction(actionName: string, record: any, resourceName: string): void {
    if (!this.draft)
      throw new Error(`TransactionClient: ${actionName} of ${resourceName} without beginTransaction`);
    this.draft.add(actionName, record, resourceName);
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

  getTransactionXml(): string | undefined {
    return this.draft?.toRequest().xml;
  }

  setTransactionXml(xml: string): void {
    const root = requestRoot(xml);
    this.draft = root && new RequestDraft(this.connection, this.versionId, root);
  }

  clearTransaction(): void {
    this.draft = null;
  }

  getTemporaryResourceName(): string {
    return this.draft?.temporaryResourceName ?? '';
  }

  /** Of the open document. */
  setTemporaryResourceName(name: string): void {
    if (this.draft) this.draft.temporaryResourceName = name;
  }

  transactionInProgress(): boolean {
    return this.commitsUnderWay > 0;
  }

  /** The open document as a value. The edits that follow go into a new one. */
  takeRequest(): TransactionRequest | null {
    const { draft } = this;
    this.clearTransaction();
    return draft?.toRequest() ?? null;
  }

  /**
   * Sends the open document. A commit of which the service has written some rows is a success, and the two counts tell how
   * many; one of which it has written none, or has not told so, is a failure.
   */
  commitTransaction(onSuccess?: CommitSuccess, onError?: CommitError, forceVersionUpdate?: boolean): void {
    const request = this.takeRequest();
    if (!request) return;
    this.send(
      request,
      (report) => tellCallbacks(report, onSuccess, (failure) => onError?.(failure, 0)),
      forceVersionUpdate,
    );
  }

  commit(done: (report: CommitReport) => void): void {
    const request = this.takeRequest();
    if (request && requestRoot(request.xml)!.childElementCount > 0) this.send(request, done);
    else done({ answer: null, outcomes: [] });
  }

  /** Sends a request with its photos, under the version that it was made in. */
  private send(
    request: TransactionRequest,
    done: (report: CommitReport) => void,
    forceVersionUpdate?: boolean,
  ): void {
    const stampedVersion = requestRoot(request.xml)?.getAttribute('versionId');
    const versionId =
      stampedVersion && stampedVersion !== 'null' && !forceVersionUpdate ? stampedVersion : null;
    this.commitsUnderWay += 1;
    const sendText = (xml: string) => {
      this.commitsUnderWay -= 1;
      this.sendRequest({ ...request, xml }, done, versionId);
    };
    if (this.params.resolveLocalFileURIs) inlineMedia(request.xml, sendText);
    else sendText(request.xml);
  }

  /** Sends a request as it is, under the current version unless another one is given. */
  sendRequest(
    request: TransactionRequest,
    done: (report: CommitReport) => void,
    versionId: string | null = null,
  ): void {
    const root = requestRoot(request.xml);
    if (!root) {
      done({ failure: 'TransactionClient: the request can not be read.' });
      return;
    }
    const version = versionId ?? this.versionId;
    if (version) root.setAttribute('versionId', version);
    const actions = this.listActions(root);
    const text = getNodeXml(root);
    debug(withoutContents(text));
    const xml = request.contents ? attachMedia(text, request.contents) : text;
    const timeout = editLimit(xml.length, Boolean(request.contents?.size));
    const params: RequestParameters = { xml, _qel_debug: 'true', method: 'POST', timeout };
    if (request.useStagingFolder || this.writesToStaging(actions)) params.Folder_Location = 'STAGING';
    this.commitsUnderWay += 1;
    const finish = (report: CommitReport) => {
      this.commitsUnderWay -= 1;
      callSafely(done, report);
      this.announce(isWritten(report) ? 'transactionComplete' : 'transactionFailed', actions);
    };
    this.connection.getJson(
      `${this.connection.getBaseUrl(request.temporaryResourceName)}Transaction.aspx`,
      params,
      (answer: any) => {
        debug(answer);
        const rows = rowsOf(root);
        const outcomes = readOutcomes(rows, answer);
        if (outcomes) logRefusals(rows, outcomes);
        finish(outcomes ? { answer, outcomes } : { failure: new Error(UNCLEAR_ANSWER) });
      },
      (failure) => {
        logError(`TransactionClient: ${errorMessage(failure)}`);
        finish({ failure });
      },
    );
  }

  /** Tells the observers of rows that the service has after all, though it refused the request that repeated them. */
  announceWritten(xml: string): void {
    const root = requestRoot(xml);
    if (root) this.announce('transactionComplete', this.listActions(root));
  }

  private get sourceId(): string {
    return getConnectionId(this.connection) ?? 'MX';
  }

  /** A request that was set as a text names its resources, but not where they are written. */
  private writesToStaging(actions: ActionEntry[]): boolean {
    return actions.some(({ resource }) => findResource(resource, this.sourceId)?.useStagingFolder);
  }

  private listActions(root: Element): ActionEntry[] {
    return [...root.children].map((action) => {
      const resource = action.getAttribute('resource') ?? '';
      const keyFields: string[] = findResource(resource, this.sourceId)?.keyFields ?? [];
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

function logRefusals(rows: RequestRow[], outcomes: RowOutcome[]): void {
  const lines = rows.flatMap(({ action, resource, row }, index) =>
    outcomes[index] === null
      ? []
      : [`${action} ${resource} recseq: ${row.getAttribute('_RECSEQ')} ${outcomes[index]}\n`],
  );
  if (lines.length > 0) logError(lines.join(''));
}
