import { watchCommits } from '../../edits/edit-client.ts';
import { waitingInOutboxes } from '../../edits/queue/outboxes.ts';
import { countEdits, readContents, unsentRecords } from '../../edits/queue/waiting-edits.ts';
import type { IConnection, RequestParameters, ServerJSON } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources, resourceKey } from '../../foundation/registries/resources.ts';
import { error } from '../../foundation/util/log.ts';
import { loadPlanarLibrary } from '../../geometry/planar/planar.ts';
import { isLeftOut } from '../../offline/filter/judge.ts';
import { SpatialFilter } from '../../offline/pipeline/spatial-filter.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { parserOf } from '../../records/answers/value-parsers.ts';
import { noteAsRead } from '../../records/as-read.ts';
import { changeLink, hasKeyOf, putFirst } from '../../records/links.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';

interface Link {
  To?: string;
  FromKey?: string;
  ToKey?: string;
}

/** A record that the data service doesn't have as the user has left it. */
interface Unsent {
  isNew: boolean;
  isDeleted: boolean;
  /** What is known of it, as texts: of long ones perhaps only the beginnings. */
  values: Record<string, string>;
  media?: Record<string, string>;
  /** It stands in a table of the device, with all its values. */
  isInTable?: boolean;
}

/** What has gone out since a question was put, by the names of resources in small letters. */
type Sent = Map<string, Unsent[]>;

const queuedOf = (resource: string): Unsent[] =>
  Object.keys(Connections).flatMap((id) => unsentRecords(id, resource));

async function unsentOf(resource: string, sent?: Sent): Promise<Unsent[]> {
  const queued = [...(sent?.get(resource.toLowerCase()) ?? []), ...queuedOf(resource)];
  const edits = (await waitingInOutboxes()).sort((one, other) => one.savedAt - other.savedAt);
  const rows = edits.flatMap((edit) => edit.rows);
  const inTables = rows
    .filter((row) => row.resource.toLowerCase() === resource.toLowerCase())
    .map(({ action, values }) => ({
      isNew: action === 'Insert',
      isDeleted: action === 'Delete',
      values,
      isInTable: true,
    }));
  return [...queued, ...inTables];
}

/** The description of a layer, if anybody has asked for it. */
export const describedBy = (resource: string) =>
  Object.keys(Connections)
    .map((id) => Resources[resourceKey(resource, id)]?.getMetadata())
    .find(Boolean);

/** The record, as far as it is known; of other fields than `fields` without photos and recordings. */
async function recordOf(
  resource: string,
  { isInTable, isDeleted, values, media = {} }: Unsent,
  fields?: ReadonlySet<string>,
): Promise<DataRecord | undefined> {
  if (!isInTable || isDeleted) {
    const wanted = Object.entries(media).filter(([name]) => !fields || fields.has(name));
    const Row = { ...values, ...(await readContents(Object.fromEntries(wanted))) };
    return JSON2RecordSet([Row], '_QEL_ID', resource, describedBy(resource)?.Schema)[0].getByIndex(0);
  }
  const question = { datasource: resource, fields: '*', keyName: '_QEL_ID', keyValue: values._QEL_ID };
  return new Promise((resolve) => {
    Connections.LOCAL.getJson(
      'GetByKey.aspx',
      question,
      (answer) => resolve(JSON2RecordSet(answer, '_QEL_ID', resource)[0]?.getByIndex(0)),
      () => resolve(undefined),
    );
  });
}

/** Puts the values of a record, which need not have all fields and may be texts, into one that was just read. */
function takeValues(record: DataRecord, changed: DataRecord): void {
  for (const name of changed.getNames()) {
    if (record._calculatedFields?.has(name) || changed._calculatedFields?.has(name)) continue;
    const value = changed.val(name);
    const isDate = record.val(name) instanceof Date;
    const parse = parserOf(isDate ? 'datetime' : (record.getDataTypeByName(name) ?? ''));
    record.val(name, parse && typeof value === 'string' ? parse(value) : value, false);
  }
  noteAsRead(record);
}

/** Does with the linked records what `layUnsentOver` promises. `links` is the configured text. */
async function takeUnsentLinks(records: DataRecord[], links: string, sent?: Sent): Promise<void> {
  const configured: Record<string, Link> = JSON.parse(links);
  for (const [name, { To = '', FromKey = '', ToKey = '' }] of Object.entries(configured)) {
    for (const unsent of await unsentOf(To, sent)) {
      const parentKey = unsent.values[ToKey];
      const linked: DataRecord[] = records.flatMap(
        (record) => record.getProperty('link')?.[name]?.toArray() ?? [],
      );
      const isLinked = linked.some((record) => String(record.val('_QEL_ID')) === unsent.values._QEL_ID);
      const owners = records.filter((record) => String(record.val(FromKey)) === parentKey);
      if (!isLinked && owners.length === 0) continue;
      const changed = await recordOf(To, unsent);
      if (!changed) continue;
      for (const record of records) {
        const known: DataRecord[] = record.getProperty('link')?.[name]?.toArray() ?? [];
        const former = known.find((each) => hasKeyOf(each, changed));
        const isElsewhere = parentKey !== undefined && !owners.includes(record);
        if (unsent.isDeleted || isElsewhere) changeLink(record, name, changed, 'remove');
        else if (former) takeValues(former, changed);
        else if (unsent.isNew) changeLink(record, name, changed, 'put');
      }
    }
  }
}

/** What a command has asked for the records that it got. */
export interface Question {
  connection: IConnection;
  resource: string;
  page: string;
  params: RequestParameters;
}

/** The fields that were asked for; nothing where it was all of them. Those of linked records stand in brackets. */
function askedFields({ fields }: RequestParameters): Set<string> | undefined {
  const names = String(fields || '*')
    .replace(/\w+\(.*\)/, '')
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);
  return names.includes('*') ? undefined : new Set(names);
}

const hasKey = (record: DataRecord, { keyName, keyValue }: RequestParameters): boolean => {
  const names = String(keyName).split(',');
  const key = names.map((name) => String(record.val(name) ?? '')).join(':');
  return String(keyValue).split(',').includes(key);
};

/**
 * What a filter reads of a new record: a field that it doesn't have holds nothing, unless the service fills that in. The names of those
 * fields begin with "_".
 */
function rowOf(record: DataRecord, filter: unknown): Record<string, unknown> {
  const row = record.toJSON().record;
  const known = new Set(Object.keys(row).map((name) => name.toUpperCase()));
  const words: string[] =
    String(filter ?? '')
      .toUpperCase()
      .match(/\b[A-Z]\w*/g) ?? [];
  const missing = words.filter((word) => !known.has(word)).map((word) => [word, null]);
  return { ...row, ...Object.fromEntries(missing) };
}

async function liesAt(record: DataRecord, { geo, geoBufferDist, geoBufferUnit }: RequestParameters) {
  if (!record.val('GEOMETRY')) return false;
  await loadPlanarLibrary();
  const buffer = geoBufferDist ? { distance: geoBufferDist, unit: geoBufferUnit } : undefined;
  const filter = new SpatialFilter({ filterOperation: 'intersects', filterGeometry: geo, buffer });
  let isThere = false;
  filter.process(record, (passed) => {
    isThere = passed !== null;
  });
  return isThere;
}

/** Whether the question is about a record that only this device has. */
async function asksFor(record: DataRecord, { page, params }: Question): Promise<boolean> {
  if (params.keyName) return hasKey(record, params);
  if (!/^get(query|bygeometry)/i.test(page) || isLeftOut(rowOf(record, params.query), params.query))
    return false;
  return !params.geo || liesAt(record, params);
}

async function takeUnsent(records: RecordSet, question: Question, sent?: Sent): Promise<void> {
  const { connection, resource, params } = question;
  for (const unsent of await unsentOf(resource, sent)) {
    // The device has answered out of its tables, as they are now.
    if (unsent.isInTable && connection === Connections.LOCAL) continue;
    const known = records.toArray().find((each) => String(each.val('_QEL_ID')) === unsent.values._QEL_ID);
    if (known && unsent.isDeleted) records.removeRecord(known.getKey(), true);
    if (unsent.isDeleted || (!known && !unsent.isNew)) continue;
    const changed = await recordOf(resource, unsent, askedFields(params));
    if (!changed) continue;
    if (known) {
      takeValues(known, changed);
      if (isLeftOut(known.toJSON().record, params.query)) records.removeRecord(known.getKey(), true);
    } else if (await asksFor(changed, question)) putFirst(changed, records);
  }
}

/**
 * The data service's answer doesn't know yet what this device has still to send: records that were made here are added where the
 * question is about them, those that were changed here get their new values, and those that were deleted here are taken away; the
 * linked ones too. Calls back in any case, and at once where nothing waits.
 */
export function layUnsentOver(
  records: RecordSet,
  question: Question,
  callback: () => void,
  sent?: Sent,
): void {
  const { waiting, setAside } = countEdits();
  if (waiting + setAside === 0 && !sent?.size) {
    callback();
    return;
  }
  const { links } = question.params;
  takeUnsent(records, question, sent)
    .then(() => (links ? takeUnsentLinks(records.toArray(), String(links), sent) : undefined))
    .catch(error)
    .then(callback);
}

/**
 * Puts the question, and lays over the records of its answer what that need not know: also what has gone out since, for the service may
 * have answered before it got that.
 */
export function askWithUnsent(
  question: Question,
  read: (answer: ServerJSON) => RecordSet,
  take: (records: RecordSet) => void,
  fail: (failure: unknown) => void,
): void {
  const { connection, page, params } = question;
  const sent: Sent = new Map();
  const end = watchCommits(connection.getTransactionClient?.(), (actions) => {
    for (const name of new Set(actions.map(({ resource }) => resource.toLowerCase())))
      sent.set(name, [...(sent.get(name) ?? []), ...queuedOf(name)]);
  });
  connection.getJson(
    page,
    params,
    (answer: ServerJSON) => {
      end();
      const records = read(answer);
      layUnsentOver(records, question, () => take(records), sent);
    },
    (failure: unknown) => {
      end();
      fail(failure);
    },
  );
}
