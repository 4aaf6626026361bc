/*
 * Builds layer metadata and turns it into an empty SQLite table with a matching entry in
 * LastSyncIdTable. The metadata serves twice: its attributes become the columns, and its JSON is
 * kept in the entry. Everything runs in one transaction, and a repeated call replaces both the
 * table and its entry.
 */
import { declaredTypeOf } from '../src/offline/tables/columns.ts';
import type { Database } from '../src/platform/database/database.ts';
import { quoted } from '../src/platform/database/quoted.ts';
import { attributesOf, type LayerMetadata } from '../src/resources/metadata.ts';

/**
 * For example, field('RANK', 'int') gives { name: 'RANK', Datatype: { type: 'int' } }.
 */
const field = (name: string, type = 'string') => ({ name, Datatype: { type } });

/** The fields that every resource has. */
export const SYSTEM_FIELDS = [
  ...['_QEL_ID', '_SESSIONID', '_RECSEQ', '_STATUS', '_CREATEDBY', '_RETIREDBY', '_CFTID'].map((name) =>
    field(name),
  ),
  field('_CREATEDDATE', 'datetime'),
  field('_RETIREDDATE', 'datetime'),
  field('GEOMETRY', 'wkt'),
];

/** A small layer of notes, with a number and a calculated field. */
export const NOTES_METADATA: LayerMetadata = {
  Schema: {
    ElementType: {
      KeyFields: '_QEL_ID',
      AttributeType: [
        ...SYSTEM_FIELDS,
        field('TITLE'),
        field('BODY'),
        field('RANK', 'int'),
        { ...field('SHORT'), script: "record.val('TITLE')", sourceFields: 'TITLE' },
      ],
    },
  },
};

/** Makes an empty table as it stands on a device after its first load, in the place of a former one. */
export function makeDeviceTable(
  database: Database,
  tableName: string,
  metadata: LayerMetadata,
  resource = `Acct.ida/${tableName}`,
): Promise<void> {
  const columns = attributesOf(metadata).map(
    ({ name, Datatype }) => `${quoted(name)} ${declaredTypeOf(Datatype?.type)}`,
  );
  return database.transaction((transaction) => {
    transaction.execute(
      `CREATE TABLE IF NOT EXISTS LastSyncIdTable
       (tableName UNIQUE, lastRowId INTEGER, nextSyncId INTEGER, resourceName, metadata)`,
    );
    // Because tableName is unique, REPLACE overwrites this table's former entry, setting lastRowId
    // back to 0 and nextSyncId to 1, and leaves other tables' entries alone.
    transaction.execute('REPLACE INTO LastSyncIdTable VALUES (?, 0, 1, ?, ?)', [
      tableName,
      resource.toLowerCase(),
      JSON.stringify(metadata),
    ]);
    transaction.execute(`DROP TABLE IF EXISTS ${quoted(tableName)}`);
    // _SEQ_ID is added to the metadata's columns; SQLite numbers it when an insert leaves it out.
    transaction.execute(
      `CREATE TABLE ${quoted(tableName)} (${columns.join()}, _SEQ_ID INTEGER PRIMARY KEY AUTOINCREMENT)`,
    );
    // A _QEL_ID may recur with another creation date or creator. SQLite counts nulls as distinct,
    // so rows lacking either are not held unique.
    transaction.execute(
      `CREATE UNIQUE INDEX ${quoted(`IDX_${tableName}__QEL_ID_CREATEDDATE_CREATEDBY`)}
       ON ${quoted(tableName)} (_QEL_ID, _CREATEDDATE, _CREATEDBY)`,
    );
  });
}
