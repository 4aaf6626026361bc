/*
 * Checks the helpers that work on plain rows: wrapping rows in an answer, getting them out again
 * by source, filling in calculated fields and turning XML into the JSON shape. Where rows are
 * handed through, identity is tested as well as content, because callers share these objects with
 * the answer.
 */
import { beforeAll, expect, test } from 'vitest';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { buildJsonResponse, evaluateCalculatedFields, getJSONRow, serverXml2Json } from './answer-rows.ts';

beforeAll(loadScriptHost);

test('the rows of an answer are laid out by their source, uncopied', () => {
  const row = { APN: '1' };
  expect(getJSONRow(null)).toEqual({});
  expect(getJSONRow(buildJsonResponse('Parcels', []))).toEqual({ Parcels: [] });
  expect(getJSONRow(buildJsonResponse('Parcels', null))).toEqual({ Parcels: [] });
  expect(getJSONRow(buildJsonResponse('Parcels', row)).Parcels[0]).toBe(row);
  // Owners has no Data at all and still gets an entry, an empty list.
  const RecordSet = [{ Resource: 'Parcels', Data: { Row: row } }, { Resource: 'Owners' }];
  expect(getJSONRow({ Response: { Results: { RecordSet } } })).toEqual({ Parcels: [row], Owners: [] });
});

test.each([
  ['no rows', null, null, 0],
  ['an empty list', [], { Row: [] }, 0],
  ['one row', { A: 1 }, { Row: { A: 1 } }, 1],
])('an answer made of %s counts them', (_what, rows, Data, totalRecords) => {
  // An empty list is truthy and stays as Data, while null leaves Data null; both count 0.
  expect(buildJsonResponse('Parcels', rows)).toEqual({
    Response: { Results: { Data, datasource: 'Parcels', totalRecords } },
    status: 'success',
  });
});

test('a row gets the calculated fields that it lacks and can have', () => {
  const GEOMETRY = { x: 1 };
  const row = { GEOMETRY, A: 2, GIVEN: null };
  // GIVEN is present, though null, and isn't computed. SHAPE is left out because a filled geometry
  // is withheld from the calculation, so its base field counts as missing. TWICE gives 2 * 2 = 4,
  // and a failing script ends as null.
  const result = evaluateCalculatedFields(row, {
    TWICE: { fields: 'A', value: "var a = record.val('A'); return a * 2;" },
    GIVEN: { value: 'return 1' },
    SHAPE: { fields: 'GEOMETRY', value: 'return 1' },
    UNLISTED: { value: "return record.val('MISSING') || 'x'" },
    BAD: { value: 'return nothing.here' },
  });
  expect(result).toBe(row);
  expect(result).toEqual({ GEOMETRY, A: 2, GIVEN: null, TWICE: 4, UNLISTED: null, BAD: null });
  expect(result.GEOMETRY).toBe(GEOMETRY);
  // Without a row, a new object is filled and returned.
  expect(evaluateCalculatedFields(null, { ONE: { value: 'return 1' } })).toEqual({ ONE: 1 });
});

test('an XML answer has the shape of a JSON answer', () => {
  const xml = '<Response status="ok"><Row>1</Row><Row>2</Row></Response>';
  // Repeated elements gather into one list of texts, and an attribute becomes a member beside
  // them.
  expect(serverXml2Json(new DOMParser().parseFromString(xml, 'text/xml'))).toEqual({
    Response: { status: 'ok', Row: ['1', '2'] },
  });
});
