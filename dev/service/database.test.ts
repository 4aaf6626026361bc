/*
 * Checks that a table first used inside a failed transaction is filled anew on its next use and
 * then takes a row.
 */
import { expect, test } from 'vitest';
import { surveyCounty } from './county/county.ts';
import { Database } from './database.ts';

const NOTES = 'Wrenford.ida/Notes';

test('a table can be filled while a row is written, and again after that was taken back', async () => {
  const database = await Database.create(surveyCounty(200));
  const write = () => {
    const table = database.needTable(NOTES);
    database.insertRow(table, { _QEL_ID: '7_1', TITLE: 'first' });
  };
  const refuse = () => {
    // The write succeeds first, so the error has both a filled table and a new row to take back.
    write();
    throw new Error('refused');
  };
  expect(() => database.transaction(refuse)).toThrow('refused');
  database.transaction(write);
  const rows = database.read(
    `SELECT TITLE FROM "${database.needTable(NOTES).sqlName}" WHERE _QEL_ID = '7_1'`,
  );
  expect(rows).toEqual([{ TITLE: 'first' }]);
  database.close();
});
