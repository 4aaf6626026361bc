import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import type { ActionEntry } from '../../edits/edit-versions.ts';
import type { RecordAction } from '../../edits/edited-records.ts';
import type { TransactionClient } from '../../edits/transaction-client.ts';
import type { ServerJSON, ServerRow } from '../../foundation/connection/types.ts';
import type { EventCallback } from '../../foundation/events/event.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { error } from '../../foundation/util/log.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import type { Geometry } from '../../geometry/types.ts';
import type { Resource } from '../../map/resources/resource.ts';
import { Retry } from '../../platform/shell/retry.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { FieldTypes } from '../../records/answers/field-types.ts';
import type { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { IRowAction } from '../../records/row-actions.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import type { SFLResourceReference } from '../reference/sfl-resource-reference.ts';
import type { StreamingFeatureLayer } from './streaming-feature-layer.ts';

/** Stands between the values of a key that has several, inside and towards the service. */
const KEY_SEPARATOR = '+*+';
const SERVICE_KEY_SEPARATOR = ':';

/** The edited record as the layer keeps it, and as its processors have left it. */
interface EditedCopy {
  row: ServerRow;
  record: Record;
}

/**
 * Shows edits of the layer's resource at once. An edited record lies among those of the device, since nobody here knows
 * in which bucket the service will file it; the service's row of the same record is left out.
 */
export class RecordEdits {
  private resource: Resource | null = null;
  private changeHandle: number | null = null;
  private editCommand: { activating: any } | null = null;
  private editHandle?: EventCallback;
  private transactionHandle?: string;
  /** Keys of records that were deleted here. */
  private readonly deleted = new Set<string>();
  /** The edited records that the service doesn't have yet, by key. Nobody would bring them again. */
  private readonly unsent = new Map<string, Record>();
  /** A record was committed whose values the service fills in. */
  private isAwaiting = false;
  /** Keys of committed records whose values the service fills in. */
  private awaited = '';
  private readonly retry = new Retry(() => this.askForCommitted());

  constructor(private readonly layer: StreamingFeatureLayer) {}

  private get reference(): SFLResourceReference | undefined {
    return this.layer._resourceReferences[0];
  }

  private get client(): TransactionClient | null {
    return (this.reference?.connectionObj?.getTransactionClient?.() as TransactionClient | null) ?? null;
  }

  /** Listens as long as the layer is drawn. */
  start(): void {
    const { reference } = this;
    if (!reference) return;
    this.showUnsent(reference);
    if (!this.resource && !reference.disableResourceListener) {
      this.resource = reference.getResource();
      const change = ([record]: Record[], action: RecordAction) => {
        if (this.isShownHere(record)) this.take(record, action);
      };
      this.changeHandle = this.resource?.addCallback('recordChanged', change) ?? null;
      reference.getDataManager().isReplaced = (row) => this.isReplaced(row);
    }
    if (this.editCommand) return;
    this.editCommand = resolveName('Qel.Command.EditCommand') ?? null;
    this.editHandle = this.editCommand?.activating?.addCallback(({ params }: { params: unknown[] }) => {
      if (params?.[0]) this.remove(params[0] as Record);
    });
  }

  /** While the layer is hidden, geometries that are being edited don't matter. */
  stopEditing(): void {
    if (this.editHandle) this.editCommand?.activating?.removeCallback(this.editHandle);
    this.editCommand = null;
    this.editHandle = undefined;
  }

  stop(): void {
    this.stopEditing();
    if (this.changeHandle !== null) this.resource?.removeCallback('recordChanged', this.changeHandle);
    this.resource = null;
    this.changeHandle = null;
    this.isAwaiting = false;
    this.stopListening();
    this.retry.stop();
  }

  /** What is sent after the layer has left the map must not come back with it. */
  private stopListening(): void {
    if (this.isAwaiting || this.unsent.size > 0) return;
    if (this.transactionHandle) this.client?.removeCallback('transactionComplete', this.transactionHandle);
    this.transactionHandle = undefined;
  }

  private listenToCommits(): void {
    this.transactionHandle ??= this.client?.addCallback('transactionComplete', (items) =>
      this.takeCommitted(items),
    );
  }

  /** The cache may have been emptied since, for instance for another filter. */
  private showUnsent(reference: SFLResourceReference): void {
    const field = reference.getKeyField();
    for (const record of this.unsent.values()) {
      if (reference.getDataManager().isOnDevice(field, record.val(field))) continue;
      const copy = this.copyOf(reference, record, true);
      if (copy) reference.addRecordCA(copy.row, copy.record);
    }
  }

  /** A layer that shows what the app gives it, such as a highlight, takes no other records on its own. */
  private isShownHere(record: Record): boolean {
    const { reference } = this;
    if (!reference?.disableServerCalls) return true;
    const field = reference.getKeyField();
    return reference.getDataManager().isOnDevice(field, record.val(field));
  }

  private isReplaced(row: ServerRow): boolean {
    const { reference } = this;
    if (!reference) return false;
    const field = reference.getKeyField();
    return this.deleted.has(String(row[field])) || reference.getDataManager().isOnDevice(field, row[field]);
  }

  /** Takes the record's row off the layer; tells whether there was one. */
  remove(record: Record): boolean {
    const wasThere = this.drop(record);
    if (wasThere && this.layer.deleteOnEditRefresh) this.layer.redraw();
    return wasThere;
  }

  private drop(record: Record): boolean {
    const { reference } = this;
    if (!reference) return false;
    const field = reference.getKeyField();
    return reference.removeRecord(field, record.val(field), record.val('_CFTID'));
  }

  /** @param isSent the service has told the record as it is */
  take(record: Record, action: RecordAction, isSent = false): void {
    const { reference } = this;
    if (!reference || !record) return;
    if (record.val(IRowAction.QEL_ROW_ACTION_FIELD)) {
      this.isAwaiting = true;
      this.listenToCommits();
      return;
    }
    const key = String(record.val(reference.getKeyField()));
    if (isSent || action === 'Delete' || reference.disableServerCalls) this.unsent.delete(key);
    else {
      this.unsent.set(key, record);
      this.listenToCommits();
    }
    let isChanged = false;
    if (action !== 'Insert') isChanged = this.drop(record);
    if (action === 'Delete') {
      this.deleted.add(key);
      if (record.val('LABEL') && this.layer._map) new ImageSymbolizer().clearDraw(this.layer._map, record);
    } else {
      this.deleted.delete(key);
      writePlace(record);
      const copy = this.copyOf(reference, record, action === 'Update');
      isChanged = (copy !== null && reference.addRecordCA(copy.row, copy.record)) || isChanged;
    }
    if (isChanged && this.layer.deleteOnEditRefresh) this.layer.redraw();
  }

  /** What of the record is drawn; null when a processor drops it. */
  private copyOf(reference: SFLResourceReference, given: Record, isUpdate: boolean): EditedCopy | null {
    const records = new RecordSet(reference.getKeyFields());
    records.setRecord(given.clone(), true);
    let [record] = records.toArray();
    if (reference.recordProcessors.length) {
      const name = String(given.getResourceName());
      try {
        const answer = reference.runInspectors(reference.recordProcessors, null, records, name);
        [record] = JSON2RecordSet(answer, reference.getKeyFields())[0]?.toArray() ?? [];
      } catch (failure) {
        // What the user has just entered is rather shown as it is than not at all.
        error(failure);
      }
    }
    if (!record) return null;
    // The device can't tell in which bucket it will be.
    record.val('_CFTID', null, false);
    const row: ServerRow = { ...record.toJSON().record };
    delete row._CFTID;
    if (isUpdate) for (const name in reference.tooltipCalcFields ?? {}) delete row[name];
    const geometry = row.GEOMETRY as Geometry | null;
    if (Number(row.DRAW_TYPE) === DrawType.Polygon && geometry?.TYPE && !(geometry instanceof Polygon)) {
      row.GEOMETRY = new Polygon(geometry.getPoints());
    }
    return { row, record };
  }

  // Records whose values the service fills in are fetched once they are committed.

  private takeCommitted(items: ActionEntry[]): void {
    const name = this.reference?.getDataResourceName().toLowerCase();
    const committed = items.filter(({ resource }) => resource?.toLowerCase() === name);
    if (committed.length === 0) return;
    const keys = committed.flatMap(({ recordKeys }) => recordKeys ?? []);
    for (const [key, record] of this.unsent) {
      const origin = `${record.val('_SESSIONID')}_${record.val('_RECSEQ')}`;
      if (keys.includes(origin) || keys.includes(String(record.getKey()))) this.unsent.delete(key);
    }
    const { isAwaiting } = this;
    this.isAwaiting = false;
    this.stopListening();
    if (!isAwaiting || keys.length === 0) return;
    const texts = keys.map((key) => String(key).replaceAll(KEY_SEPARATOR, SERVICE_KEY_SEPARATOR));
    this.awaited = [this.awaited, ...texts].filter(Boolean).join(',');
    this.askForCommitted();
  }

  private askForCommitted(): void {
    const { reference, awaited } = this;
    const connection = reference?.connectionObj;
    if (!reference || !connection || !awaited) return;
    const dataSource = reference.getDataResourceName();
    const parameters = Object.entries({
      dataSource,
      fields: reference.fields,
      keyName: reference.getKeyFields().join(','),
      keyValue: awaited,
      returnFullWkt: 'true',
    }).map(([name, value]) => `${name}=${encodeURIComponent(String(value ?? ''))}`);
    this.awaited = '';
    connection.getJson(
      `${connection.getBaseUrl(dataSource)}GetByKey.aspx?${parameters.join('&')}`,
      (answer: ServerJSON) => {
        this.retry.succeeded();
        this.takeFetched(reference, answer);
      },
      () => {
        this.awaited = [awaited, this.awaited].filter(Boolean).join(',');
        this.retry.failed();
      },
    );
  }

  private takeFetched(reference: SFLResourceReference, answer: ServerJSON): void {
    const results = answer?.Response?.Results;
    const resource = reference.getResource();
    if (!resource || !(results?.Data || results?.RecordSet)) return;
    const [records] = JSON2RecordSet(answer, reference.getKeyFields(), reference.getDataResourceName());
    this.layer.deleteOnEditRefresh = false;
    try {
      for (const record of records?.toArray() ?? []) this.take(record, 'Update', true);
      resource.clearEdit();
    } catch (failure) {
      error(failure);
    } finally {
      this.layer.deleteOnEditRefresh = true;
    }
    this.layer.redraw();
  }
}

/** Bounds and middle of the geometry, as the service would tell them. */
function writePlace(record: Record): void {
  const geometry: Geometry | null = record.val('GEOMETRY');
  if (!geometry?.TYPE) return;
  const centre = geometry.getCenter();
  if (!centre) return;
  const { xMin, yMin, xMax, yMax } =
    geometry instanceof Point
      ? { xMin: centre.x, yMin: centre.y, xMax: centre.x, yMax: centre.y }
      : geometry.getBounds();
  const place = {
    _XMAX: xMax,
    _YMAX: yMax,
    _XMIN: xMin,
    _YMIN: yMin,
    _X_COORD: centre.x,
    _Y_COORD: centre.y,
  };
  for (const [name, value] of Object.entries(place))
    record.val(name, String(value), FieldTypes.String, false);
}
