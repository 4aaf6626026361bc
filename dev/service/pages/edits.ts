/*
 * Keeps edited records as a chain of rows, in which a change adds a row and retires or replaces
 * the former one. Rows of a transaction request pass through `writeRow`, which resolves their
 * values, finds the current row and inserts the next one. While a version isn't checked in, its
 * new rows carry its id in `_HELD_BY`; `versions` later publishes or deletes them. The world's
 * versions and its own database are the state that the pages share. A version has to be created
 * and be ACTIVE before `transaction` accepts rows for it.
 */
import { type Database, geometryFields, type Row, type Table, type Value } from '../database.ts';
import { Failure } from '../failure.ts';
import { quoted } from '../filter-text.ts';
import { fieldsOf, findRecords, shapesFrom } from '../records.ts';
import { jsonAnswer, oneOrList, type Page, type ServiceRequest, success } from '../request.ts';
import { innerPoint, pointShape, readWkt, writeWkt } from '../shapes.ts';
import type { Version, World } from '../worlds.ts';
import { elementsOf, readXml, textOf, type XmlElement } from '../xml.ts';
import { storedAsFile } from './media.ts';

/**
 * Cuts the milliseconds off instead of rounding: 1500 becomes "1970-01-01T00:00:01Z". The fixed
 * width lets such times be ordered as text.
 */
const asTime = (milliseconds: number) => `${new Date(milliseconds).toISOString().slice(0, 19)}Z`;
const now = () => asTime(Date.now());

/**
 * The time of a change that is made here: always later than the record's newest version, which may come from a device with a
 * fast clock. Devices take the latest version for the current one.
 */
function timeOfChange(database: Database, table: Table, key: Value): string {
  // An aggregate gives one row even where nothing matches, so the destructuring holds for a new
  // record too; `newest` is null then.
  const [{ newest }] = database.read(
    `SELECT max(_CREATEDDATE) AS newest FROM ${quoted(table.sqlName)} WHERE _QEL_ID = ? AND _HELD_BY IS NULL`,
    [key],
  );
  // A null becomes the text "null", which parses to NaN and leads to the present time below.
  const last = Date.parse(String(newest));
  // A whole second is added because `asTime` drops fractions. With a newest version of 10:00:05
  // and a clock at 10:00:05.700 the result is 10:00:06; the clock alone would give 10:00:05 again.
  return asTime(Number.isNaN(last) ? Date.now() : Math.max(Date.now(), last + 1000));
}

/** Starts, ends and hands on edit versions. */
export const versions: Page = async (request) => {
  const { world } = request;
  const action = request.need('action').toLowerCase();
  if (action === 'create' || action === 'createandcheckin') {
    // The text "null" counts as a missing value, and both end as an empty text.
    const given = (name: string) => {
      const value = request.get(name);
      return value === undefined || value === 'null' ? '' : value;
    };
    const version = world.addVersion(given('name'), given('desc'), action === 'createandcheckin');
    return success({ versionId: version.id });
  }
  // Needed from here on only: the create actions have returned by now, and they have no id to
  // give.
  const id = request.need('versionid');
  const version = world.versions.get(id);
  if (!version) throw new Failure(`The version "${id}" does not exist`);
  switch (action) {
    case 'discard': {
      // With `layers`, which is taken as one resource name, the held rows of that table go and the
      // version stays usable. Without it, all tables in use are emptied of them and the version
      // ends.
      const layers = request.get('layers');
      const database = await world.ownDatabase();
      for (const table of layers ? [database.needTable(request.path(layers))] : database.tablesInUse()) {
        // Published rows have null in `_HELD_BY`, so a discard doesn't reach what the version has
        // already handed over.
        database.write(`DELETE FROM ${quoted(table.sqlName)} WHERE _HELD_BY = ?`, [id]);
      }
      if (!layers) version.status = 'DISCARDED';
      break;
    }
    case 'checkin':
      await publishRows(world, id);
      // Set after the rows are out: from now on `writeRow` stores this version's rows as current
      // at once. The status stays as it is, so an active version still takes changes.
      version.isCheckedIn = true;
      break;
    case 'publish':
      await publishRows(world, id);
      // Unlike a check-in this closes the version to `transaction`, which accepts no status but
      // ACTIVE.
      version.status = 'PUBLISHED';
      break;
    case 'suspend':
      version.status = 'SUSPENDED';
      break;
    case 'activate':
    case 'assign':
      version.status = 'ACTIVE';
      break;
    default:
      throw new Failure(`The action "${action}" is not offered`);
  }
  return success({ versionId: id });
};

export const getVersionInfo: Page = (request) => {
  const version = request.world.versions.get(request.get('versionId') ?? '');
  const status = request.get('status')?.toUpperCase();
  // An unknown version and one whose status differs from the wanted one are answered alike, as an
  // empty result with "-1" for its bounds and not as a failure.
  const found = version && (!status || version.status === status) ? version : null;
  return success({
    Results: {
      Data: found ? { Row: { VERSIONID: found.id, NAME: found.name, STATUS: found.status } } : null,
      recordFrom: found ? '0' : '-1',
      recordTo: found ? '0' : '-1',
      totalRecords: found ? '1' : '0',
    },
  });
};

async function publishRows(world: World, versionId: string): Promise<void> {
  const database = await world.ownDatabase();
  // The database is awaited beforehand, as the work inside the transaction is synchronous. One
  // transaction spans the tables, so that a version's rows come out together.
  database.transaction(() => {
    for (const table of database.tablesInUse()) publish(database, table, versionId);
  });
}

/**
 * Rows held back by a version take their place among the others: with new numbers, since devices may have asked for all up
 * to a later one.
 */
function publish(database: Database, table: Table, versionId: string): void {
  const name = quoted(table.sqlName);
  // `_SEQ_ID` is split off so that it isn't inserted again, while the old numbers still decide the
  // order in which the rows get their new ones.
  for (const { _SEQ_ID, ...row } of database.read(
    `SELECT * FROM ${name} WHERE _HELD_BY = ? ORDER BY _SEQ_ID`,
    [versionId],
  )) {
    // One time serves as the end of the old row and the start of the new one, which leaves no gap
    // between them.
    const time = timeOfChange(database, table, row._QEL_ID);
    database.write(`DELETE FROM ${name} WHERE _SEQ_ID = ?`, [_SEQ_ID]);
    // This has to come before the insert: the new row is neither retired nor held, so it would
    // match the condition and be retired at once. Rows that other versions hold for the same
    // record are left alone.
    database.write(
      `UPDATE ${name} SET _RETIREDBY = ?, _RETIREDDATE = ?, _STATUS = 'Deleted'
       WHERE _QEL_ID = ? AND _RETIREDBY IS NULL AND _HELD_BY IS NULL`,
      [versionId, time, row._QEL_ID],
    );
    // The rest of the held row is kept, its `_STATUS` included, so a held deletion is published as
    // a row marked "Deleted".
    database.insertRow(table, { ...row, _CREATEDDATE: time, _HELD_BY: null });
  }
}

/** Writes the rows of a transaction request; each row is written or refused by itself. */
export const transaction: Page = async (request) => {
  const xml = request.need('xml');
  let document: XmlElement;
  try {
    document = readXml(xml);
  } catch (error) {
    throw new Failure(`The transaction is not understood: ${(error as Error).message}`);
  }
  const versionId = document.attributes.versionId ?? '';
  const version = request.world.versions.get(versionId);
  // An unknown version has no status and fails the same check.
  if (version?.status !== 'ACTIVE') throw new Failure(`The version "${versionId}" is not active`);
  const actions = elementsOf(document);
  // The resources of all actions are named in advance, since the rows are then written without any
  // further waiting.
  const database = await request.world.ownDatabase(
    actions.map((action) => request.path(action.attributes.resource ?? '')),
  );

  // What was asked and how each row ended is kept in the world's `transactions`, refused rows
  // included.
  const received = {
    xml,
    versionId,
    rows: [] as { action: string; resource: string; key: string; status: string }[],
  };
  const outcomes = new Map<string, { Row: unknown }[]>();
  for (const action of actions) {
    const resource = request.path(action.attributes.resource ?? '');
    const rows = elementsOf(action, 'Row').map((element) => {
      const recseq = element.attributes._RECSEQ ?? '';
      let outcome: { _RECSEQ: string; status: string; message?: string } = {
        _RECSEQ: recseq,
        status: 'success',
      };
      // The key as sent, or an empty text, is what gets recorded if the row fails; a successful
      // write replaces it with the record's real key.
      let key = element.attributes._QEL_ID ?? '';
      try {
        refuseIfAsked(request, action.name, resource, recseq);
        // Each row has a database transaction of its own, with the catch outside it: an error
        // undoes this row and becomes its "fail" outcome, while the rows before and after it
        // stand.
        key = database.transaction(() =>
          writeRow(database, request, version, action.name, resource, element),
        );
      } catch (error) {
        outcome = { _RECSEQ: recseq, status: 'fail', message: (error as Error).message };
      }
      received.rows.push({ action: action.name, resource, key, status: outcome.status });
      return outcome;
    });
    // Actions of the same name are gathered under one member. Insert, Update, Insert gives two
    // entries for "Insert" and one for "Update".
    outcomes.set(action.name, [...(outcomes.get(action.name) ?? []), { Row: oneOrList(rows) }]);
  }
  request.world.transactions.push(received);
  const members = [...outcomes].map(([name, entries]) => [name, oneOrList(entries)]);
  return jsonAnswer({ Response: { versionId, ...Object.fromEntries(members) } });
};

/** A change of one record that this client doesn't make: of a colleague, or in the office. */
export interface ForeignChange {
  resource: string;
  /** "Update" where it isn't said; "Insert" and "Delete" are the others. */
  action?: string;
  /** Names the record, and says what becomes of it. */
  values: { [field: string]: string };
}

/**
 * Takes the same way through `writeRow` as a client's row, but consults no refusals, records
 * nothing in `transactions` and lets errors reach the caller.
 */
export async function changeAsSomebodyElse(
  request: ServiceRequest,
  { resource, action = 'Update', values }: ForeignChange,
): Promise<void> {
  const name = request.path(resource);
  const database = await request.world.ownDatabase([name]);
  const version = request.world.addVersion('Somebody else', '', true);
  // Stands in for a parsed Row element. It has no children, hence no lookups, and a "{name}" in a
  // value stays as written.
  const row = { name: 'Row', attributes: values, children: [] };
  database.transaction(() => writeRow(database, request, version, action, name, row));
}

function refuseIfAsked({ world }: ServiceRequest, action: string, resource: string, recseq: string): void {
  // A condition that is left out fits everything; the resource needs to contain the wanted text,
  // while `recseq` has to be equal. The first entry that fits and has `times` left is used.
  const refusal = world.refusals.find(
    (wanted) =>
      wanted.times > 0 &&
      (!wanted.action || wanted.action.toLowerCase() === action.toLowerCase()) &&
      (!wanted.recseq || wanted.recseq === recseq) &&
      (!wanted.resource || resource.toLowerCase().includes(wanted.resource.toLowerCase())),
  );
  if (!refusal) return;
  // Counted down before the throw: an entry with `times` 2 refuses two fitting rows and lets the
  // third pass.
  refusal.times--;
  throw new Failure(refusal.message);
}

/**
 * Writes one row and returns the record's key. It throws before the first write if the table, a
 * value or the action isn't acceptable, and expects the caller to have opened the database
 * transaction.
 */
function writeRow(
  database: Database,
  request: ServiceRequest,
  version: Version,
  action: string,
  resource: string,
  element: XmlElement,
): string {
  const table = database.needTable(resource);
  if (!table.resource.permissions.includes('W')) throw new Failure(`${resource} can't be changed`);
  const given = valuesOf(database, request, table, element);
  const name = quoted(table.sqlName);
  // A replicated row brings its own id, time and creator, so the search for a current row and the
  // stamping below don't apply.
  if (action === 'Replicate') return replicate(database, table, given);

  const current = findCurrent(database, table, given, version, action);
  // The key of a found record wins, then the id sent. A new record without one is named after its
  // session and row: "s1" and "3" give "s1_3".
  const key = String(current?._QEL_ID ?? given._QEL_ID ?? `${given._SESSIONID}_${given._RECSEQ}`);
  if (action === 'Insert' && current) throw new Failure(`The record ${key} exists already`);
  if (action !== 'Insert' && !current) throw new Failure(`The record ${key} does not exist`);
  if (!['Insert', 'Update', 'Delete'].includes(action))
    throw new Failure(`The action "${action}" is not offered`);

  const time = timeOfChange(database, table, key);
  if (current) {
    // A held row is replaced outright, because its values go on in the new one. A published row is
    // retired only by a checked-in version; otherwise it stays current for others until the
    // version is published.
    if (current._HELD_BY) database.write(`DELETE FROM ${name} WHERE _SEQ_ID = ?`, [current._SEQ_ID]);
    else if (version.isCheckedIn) {
      database.write(
        `UPDATE ${name} SET _RETIREDBY = ?, _RETIREDDATE = ?, _STATUS = 'Deleted' WHERE _SEQ_ID = ?`,
        [version.id, time, current._SEQ_ID],
      );
    }
  }
  // Without its number the copy is inserted as a new row instead of clashing with the old one.
  const { _SEQ_ID: _, ...before } = current ?? {};
  // Later entries win: sent values over former ones, and the marks of this change over both. A
  // deletion ignores the sent values and keeps the last known ones in its row.
  database.insertRow(table, {
    ...before,
    // What a row doesn't mention stays as it was: clients send the fields they have read.
    ...(action === 'Delete' ? {} : given),
    _QEL_ID: key,
    _CREATEDBY: version.id,
    _CREATEDDATE: time,
    _RETIREDBY: null,
    _RETIREDDATE: null,
    _STATUS: action === 'Delete' ? 'Deleted' : (given._STATUS ?? 'Active'),
    _HELD_BY: version.isCheckedIn ? null : version.id,
  });
  return key;
}

/** A row's values by their columns, with the lookups of its row actions filled in. */
function valuesOf(database: Database, request: ServiceRequest, table: Table, element: XmlElement): Row {
  // Lookups are all resolved before anything is filled in, so their position among the row's
  // children doesn't matter. Attributes are applied after the copied fields and override them.
  const lookups = new Map<string, Row | string>();
  const values: Row = {};
  for (const action of elementsOf(element)) {
    if (action.name !== 'CopyFields')
      lookups.set(action.attributes.Name ?? '', lookUp(database, request, action));
  }
  for (const copy of elementsOf(element, 'CopyFields')) {
    const source = lookups.get(textOf(copy).trim());
    const excluded = (copy.attributes.Exclude ?? '').toUpperCase().split(',');
    // A text has no fields to copy, and a name without a lookup is passed over.
    if (!source || typeof source === 'string') continue;
    for (const { name, script } of table.resource.fields) {
      // Fields with a script are not copied. A null in the source is, and may thus empty a field.
      if (!script && source[name] !== undefined && !excluded.includes(name.toUpperCase()))
        values[name] = source[name];
    }
  }
  const types = new Map(fieldsOf(table).map((field) => [field.name, field.type]));
  for (const [name, text] of Object.entries(element.attributes)) {
    // `_SEQ_ID` is never taken from a client, as it numbers the stored rows. Other "_" names count
    // where the table has such a column, as with `_QEL_ID`.
    const column = table.columns.get(name.toUpperCase());
    // Names with "_" in front are the client's own marks.
    if (column === '_SEQ_ID' || (!column && name.startsWith('_'))) continue;
    if (!column) throw new Failure(`${table.resource.name} has no field "${name}"`);
    // If lookup "A" found a row whose NAME is "Elm", "{A.name} Road" becomes "Elm Road". An
    // unknown lookup leaves the braces standing, and a field that the row lacks gives an empty
    // text.
    const filled = text.replace(/\{(\w+)(?:\.(\w+))?\}/g, (whole, lookup: string, field?: string) => {
      const found = lookups.get(lookup);
      if (found === undefined) return whole;
      return String(typeof found === 'string' ? found : (found[(field ?? '').toUpperCase()] ?? ''));
    });
    values[column] = storedValue(storedAsFile(request.world, filled), types.get(column) ?? 'string');
  }
  // Comes last, so that a copied geometry gets its dependent fields just as a sent one does.
  if (values.GEOMETRY) {
    const shape = readWkt(String(values.GEOMETRY));
    if (!shape) throw new Failure('The geometry can’t be read');
    Object.assign(values, geometryFields(shape));
  }
  return values;
}

function storedValue(text: string, type: string): Value {
  // Has to precede the number check, since `Number('')` is 0 and an emptied field would turn into
  // a zero.
  if (text === '') return null;
  if (type === 'int' || type === 'double') {
    const number = Number(text);
    if (Number.isNaN(number)) throw new Failure(`"${text}" is no number`);
    return number;
  }
  // "2024-05-01T08:30:00Z" is stored as "2024-05-01 08:30:00.0". What follows the seconds is
  // dropped without conversion, and a date without a time is kept as sent.
  const date = type === 'date' && /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d:\d\d)/.exec(text);
  return date ? `${date[1]} ${date[2]}.0` : text;
}

/** A lookup that a row asks for: the first row that fits, or a text. */
function lookUp(database: Database, request: ServiceRequest, action: XmlElement): Row | string {
  const get = (name: string) => {
    const value = action.attributes[name];
    return value === undefined || value === 'null' || value === '' ? undefined : value;
  };
  if (action.name === 'String') return get('Value') ?? '';
  if (!['GetByKey', 'GetQuery', 'GetByGeometry'].includes(action.name)) {
    throw new Failure(`The row action "${action.name}" is not offered`);
  }
  const geometry = get('Geo');
  // The three kinds of lookup share one search; the attributes that are present decide what it
  // filters by. Without a version of its own the lookup uses that of the request.
  const found = findRecords(database, {
    resource: request.path(get('Datasource') ?? ''),
    fields: '*',
    filters: [get('Query')],
    keyName: get('KeyFields'),
    keyValue: action.attributes.KeyValues,
    ground: geometry ? [{ shapes: shapesFrom(geometry), metres: 0 }] : undefined,
    maxRecords: 1,
    versionId: get('ActiveVersionId') ?? request.versionId,
  });
  if (!found.rows.length) throw new Failure(`The row action ${get('Name')} finds no record`);
  const [row] = found.rows;
  const shape = readWkt(row.GEOMETRY as string);
  // For these two types the found shape gives way to a point inside it, so "{name.GEOMETRY}" and
  // copied fields yield a point.
  if (shape && ['1', '2'].includes(get('ReturnGeoType') ?? ''))
    row.GEOMETRY = writeWkt(pointShape(...innerPoint(shape)));
  return row;
}

/** The record that a row speaks of, by its id or by the key fields. */
function findCurrent(
  database: Database,
  table: Table,
  given: Row,
  version: Version,
  action: string,
): Row | undefined {
  // Without `_QEL_ID`, session and row number together form the id, as they did when `writeRow`
  // named the record. If either is missing, the key fields decide.
  const id =
    given._QEL_ID ?? (given._SESSIONID && given._RECSEQ ? `${given._SESSIONID}_${given._RECSEQ}` : null);
  const keys = id === null ? table.resource.keyFields.split(',') : ['_QEL_ID'];
  // A missing key field becomes null, and "= NULL" is true for no row in SQL, so an incomplete key
  // finds nothing.
  const values = id === null ? keys.map((key) => given[key] ?? null) : [id];
  // Whoever says that a record is there again means one that was marked as deleted. An insert makes it anew.
  const visible =
    given._STATUS === 'Active' && action !== 'Insert'
      ? {
          sql: '_RETIREDBY IS NULL AND (_HELD_BY IS NULL OR _HELD_BY = ?) ORDER BY _SEQ_ID DESC',
          values: [version.id],
        }
      : database.visibleRows(table, version.id);
  // The visibility part has to stay at the end, as it can carry an ORDER BY, and its values follow
  // those of the keys in the same order.
  const [row] = database.read(
    `SELECT * FROM ${quoted(table.sqlName)} WHERE ${keys.map((key) => `${quoted(key)} = ?`).join(' AND ')} AND ${visible.sql}`,
    [...values, ...visible.values],
  );
  return row;
}

/** A row version made on a device: of the current versions of a record the newest one stays. */
function replicate(database: Database, table: Table, given: Row): string {
  const name = quoted(table.sqlName);
  const key = String(given._QEL_ID ?? `${given._SESSIONID}_${given._RECSEQ}`);
  const row: Row = {
    ...given,
    _QEL_ID: key,
    _CREATEDDATE: given._CREATEDDATE ?? now(),
    _STATUS: given._STATUS ?? 'Active',
  };
  // The same id, time and creator mean that this row version has arrived before; sending it again
  // changes nothing.
  const [known] = database.read(
    `SELECT 1 FROM ${name} WHERE _QEL_ID = ? AND _CREATEDDATE = ? AND _CREATEDBY = ?`,
    [key, row._CREATEDDATE, row._CREATEDBY ?? null],
  );
  if (known) return key;
  database.insertRow(table, row);
  // The new row is already among the candidates and may lose. If one of 10:00 arrives while one of
  // 10:05 is current, the latter stays. At equal times the higher number wins.
  const [newest] = database.read(
    `SELECT _SEQ_ID, _CREATEDBY, _CREATEDDATE FROM ${name} WHERE _QEL_ID = ? AND _RETIREDBY IS NULL AND _HELD_BY IS NULL
     ORDER BY _CREATEDDATE DESC, _SEQ_ID DESC LIMIT 1`,
    [key],
  );
  // There is no current row if the one brought was itself retired and no other is left.
  if (newest) {
    // The losers take the winner's creator and time as their end, whichever of them arrived first.
    database.write(
      `UPDATE ${name} SET _RETIREDBY = ?, _RETIREDDATE = ?, _STATUS = 'Deleted'
       WHERE _QEL_ID = ? AND _RETIREDBY IS NULL AND _HELD_BY IS NULL AND _SEQ_ID <> ?`,
      [newest._CREATEDBY, newest._CREATEDDATE, key, newest._SEQ_ID],
    );
  }
  return key;
}
