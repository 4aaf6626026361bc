/*
 * Times the work on record sets: reading answers, calculating a field, removing by key and finding
 * what lies at a place. Most of it stands beside a plainer way to the same end, such as a Map or a
 * loop over all records. Answers are made up here in the form the service sends, with each row's
 * values as text.
 */
import { bench, describe } from 'vitest';
import type { ServerJSON, ServerRow } from '../src/foundation/connection/types.ts';
import { createPlexaGeom, loadPlanarLibrary } from '../src/geometry/planar/planar.ts';
import { Point } from '../src/geometry/point.ts';
import { Polygon } from '../src/geometry/polygon.ts';
import { loadScriptHost } from '../src/platform/scripts/script-host.ts';
import { JSON2RecordSet } from '../src/records/answers/answer-reader.ts';
import { Record } from '../src/records/record.ts';
import { RecordSet } from '../src/records/record-set.ts';

await Promise.all([loadScriptHost(), loadPlanarLibrary()]);

/** A record set takes 2,000 records, so 10,000 rows come as five answers. */
const ANSWERS = 5;
/**
 * Also the size of the sets in the later groups; the removal check counts on it being even.
 */
const ROWS = 2000;
const TYPES = ['string', 'string', 'string', 'int', 'double'];
/**
 * The five types repeat, so FIELD_0 is a string, FIELD_3 an int and FIELD_4 a double.
 */
const FIELDS = Array.from({ length: 20 }, (_, i) => ({
  name: `FIELD_${i}`,
  Datatype: { type: TYPES[i % TYPES.length] },
}));

/**
 * Numbers are texts too: row 7 has "text 7 0" in FIELD_0, "21" in FIELD_3 and "28.25" in FIELD_4.
 * The row number in FIELD_0 makes it fit to be the key.
 */
function textOf(type: string, row: number, field: number): string {
  return type === 'string' ? `text ${row} ${field}` : `${row * field}${type === 'double' ? '.25' : ''}`;
}

/**
 * Rows are numbered from `first`, so keys don't repeat between answers: the second one starts with
 * "text 2000 0". Columns in `extra` go into the schema.
 */
function answerOf(first: number, extra: object[] = []): ServerJSON {
  const rows = Array.from({ length: ROWS }, (_, row) =>
    Object.fromEntries(FIELDS.map(({ name, Datatype }, i) => [name, textOf(Datatype.type, first + row, i)])),
  );
  const AttributeType = [...FIELDS, ...extra] as typeof FIELDS;
  // The calculated column is there but empty, so its value has to come from the script.
  const Row = extra.length ? rows.map((row) => ({ ...row, TOTAL: null })) : rows;
  const Results = { Resource: 'Land/Parcels', Data: { Row }, Schema: { ElementType: { AttributeType } } };
  // As it comes from the network.
  return JSON.parse(JSON.stringify({ Response: { Results } }));
}

function rowsOf(answer: ServerJSON): ServerRow[] {
  return answer.Response.Results!.Data!.Row as ServerRow[];
}

/** Reading should take at most three times as long as the plain way. */
describe('10,000 rows with 20 fields', () => {
  const answers = Array.from({ length: ANSWERS }, (_, i) => answerOf(i * ROWS));

  bench('JSON2RecordSet', () => {
    for (const answer of answers) JSON2RecordSet(answer, 'FIELD_0');
  });

  bench('a Map per row with the same values, by key', () => {
    for (const answer of answers) {
      const records = new Map<string, Map<string, unknown>>();
      for (const row of rowsOf(answer)) {
        const record = new Map<string, unknown>();
        for (const { name, Datatype } of FIELDS) {
          // Numbers are parsed here as well, or the comparison would skip a part of the reading.
          record.set(name, Datatype.type === 'string' ? row[name] : Number.parseFloat(row[name]));
        }
        records.set(record.get('FIELD_0') as string, record);
      }
    }
  });
});

/** The script runs over all rows at once; record by record it took some ten times as long. */
describe('2,000 rows with a calculated field', () => {
  // For row 7, with 21 and 28.25 as numbers, this is 21 * 2 + 28.25 = 70.25.
  const script = "record.val('FIELD_3') * 2 + record.val('FIELD_4')";
  const answer = answerOf(0, [{ name: 'TOTAL', Datatype: { type: 'double' }, script }]);
  // Has no TOTAL in its schema or rows; the loop below hands the script to each record instead.
  const plain = answerOf(0);

  bench('JSON2RecordSet', () => {
    JSON2RecordSet(answer, 'FIELD_0');
  });

  bench('JSON2RecordSet, then refresh record by record', () => {
    for (const record of JSON2RecordSet(plain, 'FIELD_0')[0].toArray()) {
      record.val('TOTAL', null, script);
      record.refresh();
    }
  });
});

/** The records that stay are numbered anew once, not once for each one that goes. */
describe('half of 2,000 records removed by their keys', () => {
  const [records] = JSON2RecordSet(answerOf(0), 'FIELD_0');
  const members = records.toArray();
  // Every second key, starting with the second: 1,000 of the 2,000.
  const keys = records.getKeys().filter((_, i) => i % 2);
  // A Map takes 1 and "1" for different keys, so they are made texts.
  const byKey = new Map(members.map((record) => [String(record.getKey()), record]));

  bench('removeRecordCollection', () => {
    // Removing uses the set up, so each round fills a new one, and the filling counts in the time.
    const set = new RecordSet(['FIELD_0']);
    set.addRecordCollection(members);
    if (set.removeRecordCollection(keys).length !== ROWS / 2) throw new Error('Not all were removed');
  });

  bench('removeRecord for each', () => {
    const set = new RecordSet(['FIELD_0']);
    set.addRecordCollection(members);
    for (const key of keys) set.removeRecord(key, true);
  });

  bench('a Map of the same records', () => {
    // Copied for the same reason: the next round needs all the records again.
    const map = new Map(byKey);
    for (const key of keys) map.delete(key);
  });
});

/** A tap among parcels: only those whose box it touches are worth a closer look. */
describe('one place among 2,000 parcels of 30 vertices', () => {
  const parcels = new RecordSet();
  for (let i = 0; i < ROWS; i++) {
    const [x, y] = [(i % 50) / 100, Math.floor(i / 50) / 100];
    const corners = Array.from({ length: 30 }, (_, k) => {
      // 30 steps of 12 degrees make a full circle. Its radius of 1/250 = 0.004 is less than half
      // the spacing, so neighbours don't touch.
      const angle = (k * Math.PI) / 15;
      return new Point(x + Math.cos(angle) / 250, y + Math.sin(angle) / 250);
    });
    const parcel = new Record();
    parcel.setByName('_QEL_ID', i);
    // The ring is closed with a clone of its first corner.
    parcel.setByName('GEOMETRY', new Polygon([...corners, corners[0].getClone()]));
    parcels.setRecord(parcel);
  }
  // The centre of parcel 1025, and outside all others.
  const place = new Point(0.25, 0.2);

  bench('getIntersectedRecords', () => {
    parcels.getIntersectedRecords(place);
  });

  bench('nearest', () => {
    parcels.nearest(place);
  });

  bench('every parcel handed to the planar library', () => {
    // The place is converted once a round, but each parcel anew, with no look at its box first.
    const subject = createPlexaGeom(place)!;
    for (const parcel of parcels.toArray()) createPlexaGeom(parcel.val('GEOMETRY'))!.intersects(subject);
  });
});
