import type { IConnection } from '../foundation/connection/types.ts';
import { Resources, resourceKey } from '../foundation/registries/resources.ts';
import { getConnectionId } from '../foundation/util/basics.ts';
import { getNodeXml, getXmlDom, setField } from '../foundation/util/xml.ts';
import type { Record } from '../records/record.ts';
import { type DraftMark, markOf, wasStored } from './drafts/draft-marks.ts';
import { keyOf, type TransactionRequest } from './request-rows.ts';

/** One change of a record, on its way into a request. */
export interface RecordChange {
  action: 'Insert' | 'Update' | 'Delete' | 'Replicate';
  record: Record;
  resourceName: string;
}

/** The layer's own settings on a connection, as far as they are known by now. */
export function findResource(resourceName: string, connectionId: string): any {
  return Resources[resourceKey(resourceName, connectionId)];
}

/** Folders whose first part ends in "_T" and a number hold temporary resources, and have an address of their own. */
function isTemporary(resourceName: string): boolean {
  return /_T\d/i.test(resourceName);
}

/** A row of values as they are, for whoever has no record. */
export const plainRow = (values: { [field: string]: unknown }): Pick<Record, 'toXml'> => ({
  toXml(document: Document) {
    const row = document.createElement('Row');
    for (const [name, value] of Object.entries(values)) setField(row, name, value ?? '');
    return row;
  },
});

/** Changes that are being gathered in one request document. */
export class RequestDraft {
  readonly root: Element;
  temporaryResourceName = '';
  useStagingFolder = false;
  private isUndescribed = false;
  private readonly takenIn: string[] = [];
  private readonly marks: DraftMark[] = [];

  constructor(
    private readonly connection: IConnection,
    versionId: string | null,
    root?: Element,
  ) {
    this.root = root ?? getXmlDom('<Request></Request>')!.documentElement;
    if (!root) this.root.setAttribute('versionId', String(versionId));
  }

  /** Adds an action with the record's row as it is now. */
  add(action: string, record: Pick<Record, 'toXml'> & Partial<Record>, resourceName: string): void {
    const document = this.root.ownerDocument;
    const resource = findResource(resourceName, getConnectionId(this.connection) ?? '');
    const metadata = resource?.getMetadata();
    if (!metadata) this.isUndescribed = true;
    const mark = markOf(record);
    if (mark) this.marks.push(mark);
    const row = record.toXml(document, false, this.connection, metadata);
    const key = action === 'Insert' && wasStored(record) ? keyOf({ resource: resourceName, row }) : null;
    if (key) this.takenIn.push(key);
    const element = document.createElement(action);
    element.setAttribute('resource', resourceName);
    element.appendChild(row);
    this.root.appendChild(element);
    if (!this.temporaryResourceName && isTemporary(resourceName)) this.temporaryResourceName = resourceName;
    if (resource?.useStagingFolder) this.useStagingFolder = true;
  }

  toRequest(): TransactionRequest {
    const { temporaryResourceName, useStagingFolder, isUndescribed, takenIn, marks } = this;
    return {
      xml: getNodeXml(this.root),
      temporaryResourceName,
      ...(useStagingFolder && { useStagingFolder }),
      ...(isUndescribed && { isUndescribed }),
      ...(takenIn.length > 0 && { takenIn }),
      ...(marks.length > 0 && { marks }),
    };
  }
}

/** The request that carries the changes to the service of a connection. It shares nothing with the open transaction. */
export function requestOf(changes: RecordChange[], connection: IConnection): TransactionRequest {
  const draft = new RequestDraft(connection, connection.getTransactionClient()?.getVersionId() ?? null);
  for (const { action, record, resourceName } of changes) draft.add(action, record, resourceName);
  return draft.toRequest();
}
