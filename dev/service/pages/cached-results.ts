import type { Field } from '../county/resource.ts';
import type { Database, Table } from '../database.ts';
import { Failure } from '../failure.ts';
import { quoted } from '../filter-text.ts';
import { findRecords, type RecordQuery } from '../records.ts';
import { type Answer, type ServiceRequest, success } from '../request.ts';
import { distanceBetween, pointShape, readWkt } from '../shapes.ts';

/** How many results of one database are kept; the oldest goes first. */
const MAX_KEPT = 40;
const METRES: Record<string, number> = { MILE: 1609.344, KILOMETER: 1000, METER: 1, FOOT: 0.3048 };

const kept = new WeakMap<Database, string[]>();
let results = 0;

interface DistanceProcessor {
  field: string;
  /** Of a row's middle, in the wanted unit; null without a place to measure from. */
  measure(x: number, y: number): number | null;
}

/** The one record processor that results are kept with: how far each record lies from a place. */
function distanceProcessor(text: string | undefined): DistanceProcessor | undefined {
  if (!text) return undefined;
  const [processor] = [JSON.parse(text)].flat();
  const { operation, geometry, unit = 'METER', outputField } = processor?.params ?? {};
  if (processor?.type !== 'SpatialOperation' || operation !== 'distance' || !/^\w+$/.test(outputField ?? ''))
    throw new Failure(`The record processor "${processor?.type}" is not known here`);
  const from = readWkt(geometry);
  return {
    field: String(outputField).toUpperCase(),
    measure: (x, y) => from && distanceBetween(pointShape(x, y), from) / (METRES[unit] ?? 1),
  };
}

/**
 * Keeps what a query finds as a resource of its own, in the user's temporary folder, and answers with its name. Its rows
 * tell by `_QEL_ID_FK` which record they stand for.
 */
export function keepResult(database: Database, request: ServiceRequest, query: RecordQuery): Answer {
  const distance = distanceProcessor(request.get('recordProcessors'));
  const found = findRecords(database, {
    ...query,
    fields: '_X_COORD,_Y_COORD',
    maxRecords: query.maxRecords ?? -1,
  });
  const base = found.table;
  const user = request.session!.userId.split('_').at(-1);
  const name = `${request.session!.account}_T${user}/Result${++results}`;
  const fields: Field[] = [
    ...base.resource.fields.filter((field) => !field.script),
    { name: '_QEL_ID_FK', label: 'Record', type: 'string' },
    ...(distance ? [{ name: distance.field, label: distance.field, type: 'double' } as const] : []),
  ];
  database.addTable({ ...base.resource, name, keyFields: '_QEL_ID', permissions: 'R', fields });
  const measured = found.rows.map((row) => [
    row._SEQ_ID,
    distance && typeof row._X_COORD === 'number'
      ? distance.measure(row._X_COORD, row._Y_COORD as number)
      : null,
  ]);
  copyRows(database, base, database.needTable(name), measured, distance?.field);

  const names = kept.get(database) ?? [];
  names.push(name);
  if (names.length > MAX_KEPT) database.dropTable(names.shift()!);
  kept.set(database, names);
  return success({
    Results: { totalRecords: String(found.rows.length), RecordSet: { CachedAs: name } },
  });
}

function copyRows(
  database: Database,
  base: Table,
  target: Table,
  measured: unknown[][],
  distanceField?: string,
): void {
  const shared = [...base.columns.values()].filter((name) => name !== '_SEQ_ID' && name !== '_QEL_ID');
  const columns = [...shared, '_QEL_ID', '_QEL_ID_FK', ...(distanceField ? [distanceField] : [])];
  const values = [
    ...shared.map((name) => `base.${quoted(name)}`),
    `'0_' || (found.key + 1)`,
    'base._QEL_ID',
    ...(distanceField ? ["json_extract(found.value, '$[1]')"] : []),
  ];
  database.write(
    `INSERT INTO ${quoted(target.sqlName)} (${columns.map(quoted).join(', ')})
     SELECT ${values.join(', ')} FROM json_each(?) AS found
     JOIN ${quoted(base.sqlName)} AS base ON base._SEQ_ID = json_extract(found.value, '$[0]')
     ORDER BY found.key`,
    [JSON.stringify(measured)],
  );
}
