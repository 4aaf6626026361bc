import type { Value } from '../database.ts';
import { Failure } from '../failure.ts';
import { quoted, readFilter } from '../filter-text.ts';
import { fieldsOf, rowAsTexts, schemaOf } from '../records.ts';
import { jsonAnswer, oneOrList, type Page } from '../request.ts';

/**
 * The versions of a layer's records for devices that keep a copy, in the order in which they became everybody's. Versions
 * are numbered: `recordFrom` is the first number wanted, `recordTo` the last one given, and `recordNext`, while more
 * follow, where the next page begins.
 */
export const syncRecords: Page = async (request) => {
  const database = await request.world.database();
  const table = database.table(request.path(request.need('datasource')));
  if (!table) throw new Failure('The resource name does not exist');
  const whole = (name: string, standard: number) => {
    const number = Number.parseInt(request.get(name) ?? '', 10);
    return Number.isNaN(number) ? standard : number;
  };
  const from = Math.max(1, whole('recordFrom', 1));
  const maximum = whole('maxRecords', 500);

  const conditions = ['_SEQ_ID >= ?', '_HELD_BY IS NULL'];
  const values: Value[] = [from];
  const filter = request.get('query');
  if (filter) {
    const condition = readFilter(filter, table.columns);
    conditions.push(condition.sql);
    values.push(...condition.values);
  }
  const name = quoted(table.sqlName);
  const where = conditions.join(' AND ');
  const [{ total }] = database.read(`SELECT count(*) AS total FROM ${name} WHERE ${where}`, values);
  const rows = database.read(`SELECT * FROM ${name} WHERE ${where} ORDER BY _SEQ_ID LIMIT ?`, [
    ...values,
    maximum,
  ]);

  const fields = fieldsOf(table);
  const last = rows.length ? Number(rows.at(-1)!._SEQ_ID) : from - 1;
  const isWithSchema = request.get('showSchema')?.toLowerCase() !== 'false';
  return jsonAnswer({
    Response: {
      status: 'success',
      Results: {
        Resource: table.resource.name,
        datasource: table.resource.name,
        ...(isWithSchema ? { Schema: schemaOf(fields) } : {}),
        Data: rows.length ? { Row: oneOrList(rows.map((row) => rowAsTexts(row, fields))) } : null,
        recordFrom: String(rows.length ? rows[0]._SEQ_ID : -1),
        recordTo: String(rows.length ? last : -1),
        totalRecords: String(total),
        ...(rows.length < Number(total) ? { recordNext: String(last + 1) } : {}),
      },
    },
  });
};
