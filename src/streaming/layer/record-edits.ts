import type { EditCommand } from '../../drawing/editing/edit-command.ts';
import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import type { EditClient } from '../../edits/edit-client.ts';
import type { ActionEntry } from '../../edits/edit-versions.ts';
import {
  type UnsentRecord,
  unsentRecords,
  watchDiscards,
  watchSending,
} from '../../edits/queue/waiting-edits.ts';
import type { RecordAction } from '../../edits/records/edited-records.ts';
import type { IConnection, ServerJSON, ServerRow } from '../../foundation/connection/types.ts';
import type { EventCallback } from '../../foundation/events/event.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { error } from '../../foundation/util/log.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import type { Geometry } from '../../geometry/types.ts';
import { isLeftOut, judgeRow } from '../../offline/filter/judge.ts';
import { Retry } from '../../platform/line/retry.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { FieldTypes } from '../../records/answers/field-types.ts';
import { parserOf } from '../../records/answers/value-parsers.ts';
import { originOf } from '../../records/key-fields.ts';
import type { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { IRowAction } from '../../records/row-actions.ts';
import { attributesOf } from '../../resources/metadata.ts';
import type { Resource } from '../../resources/resource.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import type { KnownEdits } from '../bucket-records.ts';
import { bucketParameters } from '../bucket-requests.ts';
import type { Bucket, BucketRow } from '../bucket-row.ts';
import type { SFLResourceReference } from '../reference/sfl-resource-reference.ts';
import { viewRequestOf } from '../reference/view-request.ts';
import type { StreamingFeatureLayer } from './streaming-feature-layer.ts';

/** Stands between the values of a key that has several, inside and towards the service. */
const KEY_SEPARATOR = '+*+';
const SERVICE_KEY_SEPARATOR = ':';

/** How committed rows are named that were sent without their origin, as forms send them. */
const NAMELESS = 'null_null';

/** The edited record as the layer keeps it, and as its processors have left it. */
interface EditedCopy {
  row: ServerRow;
  record: Record;
}

/** An edited record. One without a geometry changes the service's row of it, wherever that comes. */
interface Edit {
  record: Record;
  /**
   * It has been given to the queue of edits: once that doesn't have it any more, the service does. Answers that were under
   * way by then may still bring the former row.
   */
  isQueued: boolean;
  /** Whether the layer's filter lets the record through is no question, or the service has been asked. */
  isSettled: boolean;
  /** Of a record that was changed before this start only the changed fields are known. The others come with the service's row. */
  isPartial?: boolean;
}

/** Often null only because nobody asked the service for them. */
const DRAWING_FIELDS = ['GEOMETRY', 'SIDX', 'DRAW_TYPE'];

/** The types whose values the service tells as such, and forms as texts. */
const READ_TYPES = new Set(['int', 'double', 'float', 'bool', 'date', 'datetime']);

/** What the renderer has written on a row. */
const DRAWN_MARKS = /^(_qel_|RENDERING_PROPS$)/;

/**
 * Shows edits of the layer's resource at once, and those of earlier days that the service still doesn't have. An edited
 * record lies among those of the device, since nobody here knows in which bucket the service will file it; the service's
 * row of the same record is left out.
 */
export class RecordEdits implements KnownEdits {
  private resource: Resource | null = null;
  private changeHandle: number | null = null;
  private editCommand: typeof EditCommand | null = null;
  private editHandles: EventCallback[] = [];
  /** What was drawn of the record whose geometry is being edited: the editing tool shows that itself. */
  private lent: { key: string; row: BucketRow } | null = null;
  /** The layer is about to be drawn from what the device holds by now. */
  private isStale = false;
  private stopHearingCommits: (() => void) | null = null;
  /** Whose commits are heard. */
  private heardClient: EditClient | null = null;
  private stopWatching: (() => void) | null = null;
  /** The edited records by key. The cache of buckets doesn't outlive a change of the filter; they do. */
  private readonly edits = new Map<string, Edit>();
  /** The records that were deleted here, by key, with what was drawn of them. */
  private readonly deleted = new Map<string, BucketRow | null>();
  /** The bucket that the edited records have been put into. */
  private filled: Bucket | null = null;
  /** Keys of records whose values the service fills in when it takes them. */
  private readonly incomplete = new Set<string>();
  /** Keys of committed records whose values the service fills in. */
  private awaited = '';
  private readonly retry = new Retry(() => {
    this.askForCommitted();
    this.askForUnsure();
  });

  constructor(private readonly layer: StreamingFeatureLayer) {}

  private get reference(): SFLResourceReference | undefined {
    return this.layer._resourceReferences[0];
  }

  /** Where the records are by now: those of a layer of the data service may have come to the device. */
  private get connection(): IConnection | null {
    const { reference } = this;
    return reference?.getResource()?.connectionObj ?? reference?.connectionObj ?? null;
  }

  private get client(): EditClient | null {
    return this.connection?.getTransactionClient?.() ?? null;
  }

  /** Listens as long as the layer is drawn. */
  start(): void {
    const { reference } = this;
    if (!reference) return;
    if (!this.resource && !reference.disableResourceListener) {
      this.resource = reference.getResource();
      const change = (records: Record[], action: RecordAction, isPulled = false) => {
        if (isPulled && !reference.disableServerCalls) {
          this.readAgain(records);
          return;
        }
        // With the user's own edit comes the record as it was before.
        const [edited, former] = records;
        for (const record of isPulled ? records : [edited]) {
          if (this.isShownHere(record)) this.take(record, action, isPulled, isPulled ? undefined : former);
        }
      };
      this.changeHandle = this.resource?.addCallback('recordChanged', change) ?? null;
      reference.getDataManager().edits = this;
      if (!reference.disableServerCalls && !this.stopWatching) {
        const ends = [watchDiscards(() => this.forget()), watchSending(() => this.askForUnsure())];
        this.stopWatching = () => {
          for (const end of ends) end();
        };
      }
    }
    this.fill(reference);
    if (this.editCommand) return;
    this.editCommand = resolveName('Qel.Command.EditCommand') ?? null;
    if (!this.editCommand) return;
    const { activating, editDiscarded } = this.editCommand;
    this.editHandles = [
      activating.addCallback(({ params }: { params: unknown[] }) => {
        if (params?.[0]) this.lend(params[0] as Record);
      }),
      editDiscarded.addCallback((record: Record) => this.takeBack(record)),
    ];
  }

  private keyOf(record: Record): string {
    return String(record.val(this.reference!.getKeyField()));
  }

  private lend(record: Record): void {
    const row = this.reference && this.drop(record);
    if (!row) return;
    this.lent = { key: this.keyOf(record), row };
    if (this.layer.deleteOnEditRefresh) this.layer.redraw();
  }

  /** Nothing was changed: the record is drawn again as it was, also without a network. */
  private takeBack(record: Record): void {
    const { lent, reference } = this;
    if (!lent || !reference || lent.key !== this.keyOf(record)) return;
    this.lent = null;
    const values = Object.entries(lent.row).filter(([name]) => !DRAWN_MARKS.test(name));
    reference.addRecordCA(Object.fromEntries(values) as BucketRow);
    this.layer.redraw();
  }

  /** While the layer is hidden, geometries that are being edited don't matter. */
  stopEditing(): void {
    const { activating, editDiscarded } = this.editCommand ?? {};
    for (const handle of this.editHandles) {
      activating?.removeCallback(handle);
      editDiscarded?.removeCallback(handle);
    }
    this.editHandles = [];
    this.editCommand = null;
  }

  stop(): void {
    this.stopEditing();
    if (this.changeHandle !== null) this.resource?.removeCallback('recordChanged', this.changeHandle);
    this.resource = null;
    this.changeHandle = null;
    this.stopWatching?.();
    this.stopWatching = null;
    this.incomplete.clear();
    // What is not sent by then comes back with the layer.
    this.edits.clear();
    this.deleted.clear();
    this.filled = null;
    this.stopListening();
    this.retry.stop();
  }

  private stopListening(): void {
    if (this.incomplete.size > 0 || [...this.edits.values()].some(({ isQueued }) => !isQueued)) return;
    this.stopHearingCommits?.();
    this.stopHearingCommits = null;
    this.heardClient = null;
  }

  private listenToCommits(): void {
    const { client } = this;
    if (!client || client === this.heardClient) return;
    this.stopHearingCommits?.();
    const handle = client.addCallback('transactionComplete', (items) => this.takeCommitted(items));
    this.stopHearingCommits = () => {
      if (handle !== undefined) client.removeCallback('transactionComplete', handle);
    };
    this.heardClient = client;
  }

  /** Puts the edits that the service doesn't have into a new cache. */
  private fill(reference: SFLResourceReference): void {
    const manager = reference.getDataManager();
    if (reference.disableServerCalls || this.filled === manager.getCatchAll()) return;
    this.filled = manager.getCatchAll();
    const field = reference.getKeyField();
    const unsent = unsentRecords(reference.connectionId, reference.getDataResourceName());
    const keys = new Set(unsent.map(({ values }) => values[field]));
    for (const [key, { isQueued }] of this.edits) if (isQueued && !keys.has(key)) this.edits.delete(key);
    this.takeUnsent(reference, unsent);
    for (const { record } of this.edits.values()) {
      if (!manager.isOnDevice(field, record.val(field))) this.show(reference, record, true);
    }
  }

  /** Takes over what the user did before this layer was there, or what the service has refused since. */
  private takeUnsent(reference: SFLResourceReference, unsent: UnsentRecord[]): void {
    const resourceName = reference.getDataResourceName();
    const field = reference.getKeyField();
    const schema = reference.getResource()?.getMetadata()?.Schema;
    for (const { values, isNew, isDeleted, isIncomplete } of unsent) {
      const key = values[field];
      if (!key || this.edits.has(key) || this.deleted.has(key)) continue;
      if (isDeleted) {
        this.deleted.set(key, null);
        continue;
      }
      const [records] = JSON2RecordSet([values], reference.getKeyFields(), resourceName, schema);
      const record = records.getByIndex(0)!;
      writePlace(record);
      this.edits.set(key, { record, isQueued: true, isSettled: isNew, isPartial: !isNew });
      if (!isIncomplete) continue;
      this.incomplete.add(key);
      this.listenToCommits();
    }
  }

  /** The user has thrown edits away: the service's form is shown again. */
  private forget(): void {
    this.edits.clear();
    this.deleted.clear();
    this.reference?.clearCache();
    this.layer.redraw();
  }

  /** Others' changes lie in the tables of the device. They come by the page, and are drawn together. */
  private readAgain(records: Record[]): void {
    const field = this.reference!.getKeyField();
    for (const record of records) this.deleted.delete(String(record.val(field)));
    if (this.isStale) return;
    this.isStale = true;
    queueMicrotask(() => {
      this.isStale = false;
      if (this.resource) this.layer.renew();
    });
  }

  /** A layer that shows what the app gives it, such as a highlight, takes no other records on its own. */
  private isShownHere(record: Record): boolean {
    const { reference } = this;
    if (!reference?.disableServerCalls) return true;
    const field = reference.getKeyField();
    return reference.getDataManager().isOnDevice(field, record.val(field));
  }

  update(row: BucketRow): void {
    const edit = this.edits.size > 0 && this.edits.get(String(row[this.reference!.getKeyField()]));
    if (!edit) return;
    if (edit.record.val('GEOMETRY')) {
      this.complete(edit, row);
      return;
    }
    for (const name of Object.keys(row)) {
      const value = edit.record.val(name);
      if (value === undefined || name.startsWith('_') || DRAWING_FIELDS.includes(name)) continue;
      // The service tells an emptied field as an empty text, whatever its type.
      const isNumber = typeof row[name] === 'number' && value !== null && value !== '';
      row[name] = isNumber ? Number(value) : (value ?? '');
    }
  }

  /** What the service knows of the other fields decides how the record is drawn. */
  private complete(edit: Edit, row: BucketRow): void {
    const { reference } = this;
    if (!edit.isPartial || !reference) return;
    edit.isPartial = false;
    edit.record = completed(edit.record, row);
    // The answer that brings the row is still being read.
    queueMicrotask(() => {
      if (this.edits.get(this.keyOf(edit.record)) !== edit) return;
      this.drop(edit.record);
      this.show(reference, edit.record, true);
      this.layer.redraw();
    });
  }

  isReplaced(row: BucketRow): boolean {
    const { reference } = this;
    if (!reference) return false;
    const field = reference.getKeyField();
    const key = String(row[field]);
    const edit = this.edits.get(key);
    if (edit && (edit.record.val('GEOMETRY') || isLeftOut(row, reference.attr('query')))) return true;
    return (
      this.deleted.has(key) ||
      this.lent?.key === key ||
      reference.getDataManager().isOnDevice(field, row[field])
    );
  }

  /** Takes the record's row off the layer; tells whether there was one. */
  remove(record: Record): boolean {
    const wasThere = this.drop(record) !== null;
    if (wasThere && this.layer.deleteOnEditRefresh) this.layer.redraw();
    return wasThere;
  }

  private drop(record: Record): BucketRow | null {
    const { reference } = this;
    if (!reference) return null;
    const field = reference.getKeyField();
    return reference.getDataManager().takeOut(field, record.val(field), record.val('_CFTID'));
  }

  /**
   * @param isSent the service has told the record as it is
   * @param before the record without the edit, as whoever made it knew it
   */
  take(record: Record, action: RecordAction, isSent = false, before?: Record): void {
    const { reference } = this;
    if (!reference || !record) return;
    if (record.val(IRowAction.QEL_ROW_ACTION_FIELD)) {
      this.incomplete.add(String(record.getKey()));
      this.listenToCommits();
      return;
    }
    const key = this.keyOf(record);
    const lent = this.lent?.key === key ? this.lent.row : null;
    if (lent) this.lent = null;
    const dropped = action === 'Insert' ? null : this.drop(record);
    const earlier = this.edits.get(key)?.record.toJSON().record;
    const shown = dropped ?? lent ?? this.deleted.get(key);
    const filter = reference.attr('query');
    const isFoundByFilter = Boolean(filter) && action === 'Update' && !isSent && !shown;
    const former = shown ?? earlier ?? (isFoundByFilter ? before?.toJSON().record : null) ?? null;
    let isChanged = dropped !== null;
    this.edits.delete(key);
    if (action === 'Delete') {
      this.deleted.set(key, former);
      if (record.val('LABEL') && this.layer._map) new ImageSymbolizer().clearDraw(this.layer._map, record);
    } else {
      this.deleted.delete(key);
      writePlace(record);
      const edited = this.typed(completed(record, former));
      // Unless it surely comes under the filter by the edit, only the service can tell whether the layer shows it.
      if (isFoundByFilter && judgeRow(edited.toJSON().record, filter) !== true)
        edited.val('GEOMETRY', null, false);
      if (!isSent && !reference.disableServerCalls) {
        this.edits.set(key, { record: edited, isQueued: false, isSettled: action === 'Insert' });
        this.listenToCommits();
      }
      isChanged = this.show(reference, edited, action === 'Update') || isChanged;
    }
    if (isChanged && this.layer.deleteOnEditRefresh) this.layer.redraw();
  }

  /** Forms and the queue tell numbers and dates as texts, for which a style has other colours or none. */
  private typed(record: Record): Record {
    for (const { name, Datatype } of attributesOf(this.reference?.getResource()?.getMetadata() ?? null)) {
      const value = record.val(name);
      if (typeof value !== 'string' || !value.trim() || !Datatype || !READ_TYPES.has(Datatype.type)) continue;
      record.val(name, parserOf(Datatype.type)?.(value) ?? value, false);
    }
    return record;
  }

  /** Puts the record among those of the device, if it is one that the layer shows. */
  private show(reference: SFLResourceReference, record: Record, isUpdate: boolean): boolean {
    const copy = record.val('GEOMETRY') ? this.copyOf(reference, record, isUpdate) : null;
    if (!copy || isLeftOut(copy.row, reference.attr('query'))) return false;
    return reference.addRecordCA(copy.row, copy.record);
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
    for (const edit of this.edits.values()) {
      const { record } = edit;
      edit.isQueued ||= [originOf(record), String(record.getKey()), NAMELESS].some((name) =>
        keys.includes(name),
      );
    }
    this.askForUnsure();
    const isAwaiting = this.incomplete.size > 0;
    const named = keys.flatMap((key) => (key === NAMELESS ? [...this.incomplete] : key));
    // Others may still wait to be sent.
    for (const key of keys) this.incomplete.delete(key);
    this.stopListening();
    if (!isAwaiting || named.length === 0) return;
    const texts = named.map((key) => key.replaceAll(KEY_SEPARATOR, SERVICE_KEY_SEPARATOR));
    this.awaited = [...new Set([this.awaited, ...texts])].filter(Boolean).join(',');
    this.askForCommitted();
  }

  private askForCommitted(): void {
    const { reference, awaited, connection } = this;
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

  /**
   * Once the service has an edit, it tells whether the layer's filter lets the record through, where nobody here knows its
   * shape or can judge it.
   */
  private askForUnsure(): void {
    const { reference, connection } = this;
    const filter = reference?.attr('query');
    if (!reference || !connection || !filter) return;
    const name = reference.getDataResourceName();
    const field = reference.getKeyField();
    const unsent = new Set(unsentRecords(reference.connectionId, name).map(({ values }) => values[field]));
    const unsure = [...this.edits].filter(([key, { record, isQueued, isSettled }]) => {
      if (!isQueued || isSettled || unsent.has(key)) return false;
      const verdict = judgeRow(record.toJSON().record, filter);
      return verdict === undefined || (verdict && !record.val('GEOMETRY'));
    });
    if (unsure.length === 0) return;
    const settle = (isSettled: boolean) => {
      for (const [, edit] of unsure) edit.isSettled = isSettled;
    };
    settle(true);
    const fail = () => {
      settle(false);
      this.retry.failed();
    };
    const keys = unsure.map(([key]) => textLiteral(key)).join();
    const question = bucketParameters(viewRequestOf(reference), `${field} IN (${keys})`, null, false);
    connection.getJson(
      `${connection.getBaseUrl(name)}GetQuery.aspx`,
      { ...question, output: 'json', showSchema: true },
      (answer: ServerJSON) => {
        if (!answer?.Response?.Results) {
          fail();
          return;
        }
        this.retry.succeeded();
        // What doesn't come back is left out.
        for (const [key, edit] of unsure) if (this.edits.get(key) === edit) this.drop(edit.record);
        this.takeFetched(reference, answer);
      },
      fail,
    );
  }

  private takeFetched(reference: SFLResourceReference, answer: ServerJSON): void {
    const [records] = JSON2RecordSet(answer, reference.getKeyFields(), reference.getDataResourceName());
    this.layer.deleteOnEditRefresh = false;
    try {
      for (const record of records?.toArray() ?? []) {
        const hasChangedAgain = this.edits.get(this.keyOf(record))?.isQueued === false;
        if (!hasChangedAgain) this.take(record, 'Update', true);
      }
    } catch (failure) {
      error(failure);
    } finally {
      this.layer.deleteOnEditRefresh = true;
    }
    this.layer.redraw();
  }
}

/** A copy of the record with what only its drawn row had: forms don't save the geometry, for instance. */
function completed(record: Record, row: BucketRow | null): Record {
  const copy = record.clone();
  for (const [name, value] of Object.entries(row ?? {})) {
    const own = copy.val(name);
    const isMissing = own === undefined || (own === null && DRAWING_FIELDS.includes(name));
    if (isMissing && !DRAWN_MARKS.test(name)) copy.val(name, value, false);
  }
  return copy;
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
