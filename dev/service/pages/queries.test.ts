/*
 * Checks the record pages through whole requests to a test world: conditions, dates, paging, keys,
 * geometry and links between records. A fresh world is opened before each test, so no test sees
 * what another left behind. The expected numbers and ids belong to the sample county, and a change
 * of that data can break them without any change of the query code.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { openWorld, type TestWorld } from '../test-world.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';

let world: TestWorld;
beforeEach(async () => {
  world = await openWorld();
});

describe('a query', () => {
  test('answers one row as an object, several as a list, and none as nothing', async () => {
    // Asks for the same two fields each time, so only the condition decides the form of the
    // answer.
    const rows = async (query: string) =>
      (await world.ask('GetQuery.aspx', { datasource: PARCELS, fields: 'APN,ACRES', query })).Response
        .Results;
    const several = await rows("APN LIKE '11-100-%'");
    expect(several.Data.Row).toHaveLength(20);
    expect(several.Data.Row[0]).toEqual({ APN: '11-100-01', ACRES: expect.stringMatching(/^\d/) });
    // The order of the schema follows the requested fields, so ACRES, asked for second, is at
    // position 1.
    expect(several.Schema.ElementType.AttributeType[1]).toMatchObject({
      name: 'ACRES',
      Datatype: { type: 'double' },
    });
    expect((await rows("APN = '11-100-01'")).Data.Row.APN).toBe('11-100-01');
    // With no row, Data is null and recordFrom is -1, both counts being texts.
    expect(await rows("APN = 'none'")).toMatchObject({ Data: null, totalRecords: '0', recordFrom: '-1' });
  });

  // The second value tells whether at least one row must match. "between 9 and 9" holds for a
  // number such as 11-100-01, which has nine characters, so both ends count. The doubled quote in
  // 'O''Nobody' stands for a single one inside the text.
  test.each([
    ["LAND_USE = 'residential' and TOTAL_VALUE > 100000", true],
    ["(SITE_ADDR + ', ' + SITE_CITY) like '%, Wren%' or APN in ('11-100-01','x')", true],
    ['len(APN) between 9 and 9 and not YEAR_BUILT is null', true],
    ["OWNER_NAME_1 like '%BJÖRN%' and not OWNER_NAME_1 in ('x', 'björn')", true],
    ["OWNER_NAME_1 = 'O''Nobody'", false],
    ["LAND_USE NOT LIKE '%' or 1 > 2", false],
  ])('understands %s', async (query, finds) => {
    // The parameter names are written in other letter cases than in the tests around it, so this
    // needs them to be read without regard to case.
    const answer = await world.ask('GetQuery.aspx', { DataSource: PARCELS, QUERY: query, maxRecords: 1 });
    expect(Number(answer.Response.Results?.totalRecords) > 0).toBe(finds);
  });

  test('compares dates, however they are written', async () => {
    const ask = async (query: string) =>
      (
        await world.ask('GetQuery.aspx', {
          datasource: PARCELS,
          fields: 'APN,SALE_DATE',
          query,
          maxRecords: 1,
        })
      ).Response.Results;
    // Takes a real sale from the data, so the test does not depend on a fixed date.
    const { APN, SALE_DATE } = (await ask("SALE_DATE > '1900-01-01'")).Data.Row;
    const day = SALE_DATE.slice(0, 10);
    // The same day as a plain date, with a time of midnight, as both ends of a range, and in a
    // list.
    const forms = [`= '${day}'`, `= '${day}T00:00:00'`, `BETWEEN '${day}' AND '${day}'`, `IN ('${day}')`];
    // The APN narrows each query to one parcel, so a total of 1 means that the form matched the
    // date.
    const found = await Promise.all(forms.map((form) => ask(`APN = '${APN}' AND SALE_DATE ${form}`)));
    expect(found.map(({ totalRecords }) => totalRecords)).toEqual(['1', '1', '1', '1']);
  });

  // A second statement, an unknown field, a function that is not offered, a nested select and an
  // open quote must each end in an error that begins with "Query text".
  test.each([
    '1=1; DROP TABLE x',
    'NO_SUCH_FIELD = 1',
    'load_extension(APN) = 1',
    'APN = (select 1)',
    "APN = 'open",
  ])('refuses %s', async (query) => {
    const answer = await world.ask('GetQuery.aspx', { datasource: PARCELS, query });
    expect(answer.Response.Error.message).toMatch(/^Query text/);
  });

  test('comes in pages', async () => {
    const page = (recordFrom: number) =>
      world.ask('GetQuery.aspx', {
        datasource: PARCELS,
        fields: 'APN',
        recordFrom,
        maxRecords: 3,
        orderBy: 'APN',
        sortDir: 'desc',
      });
    const first = (await page(0)).Response.Results;
    const second = (await page(first.recordNext)).Response.Results;
    // Positions count from zero and recordTo is included: three rows from 0 end at 2, and the next
    // page starts at 3.
    expect([first.recordTo, first.recordNext, second.recordFrom]).toEqual(['2', '3', '3']);
    // In descending order the last APN of the first page must be greater than the first of the
    // second, which also shows that no row is repeated.
    expect(first.Data.Row[2].APN > second.Data.Row[0].APN).toBe(true);
  });

  test('by key takes several values, and several fields of a key', async () => {
    const keyed = async (datasource: string, keyName: string, keyValue: string) =>
      (await world.ask('getbykey.aspx', { datasource, keyName, keyValue })).Response.Results.totalRecords;
    expect(await keyed(PARCELS, 'APN', '11-100-01,11-100-02')).toBe('2');
    // Commas part the keys and colons part the fields of one key. The value 3 lacks its second
    // field, and the total stays at 2.
    expect(await keyed('wrenford/public/property.addresses', 'LOCATION_ID,ADDRESS_ID', '1:1,2:1,3')).toBe(
      '2',
    );
  });

  test('by geometry finds what touches, and identify what lies under a finger', async () => {
    const parcel = (
      await world.ask('GetByKey.aspx', { datasource: PARCELS, keyName: '_QEL_ID', keyValue: '0_900' })
    ).Response.Results.Data.Row;
    const point = `POINT(${parcel._X_COORD} ${parcel._Y_COORD})`;
    const under = await world.ask('GetByGeometry.aspx', { datasource: PARCELS, geo: point, fields: 'APN' });
    // Row is an object here, not a list, so exactly one parcel may lie at the point.
    expect(under.Response.Results.Data.Row.APN).toBe(parcel.APN);
    const near = await world.ask('GetByGeometry.aspx', {
      datasource: PARCELS,
      geo: point,
      bufferDist: 60,
      fields: 'APN',
    });
    expect(Number(near.Response.Results.totalRecords)).toBeGreaterThan(3);
    const place = { lat: parcel._Y_COORD, long: parcel._X_COORD, bufferDist: 30, bufferUnit: '3' };
    const tapped = await world.ask('Identify.aspx', {
      dataSource: PARCELS,
      keyField: '_QEL_ID',
      fields: 'APN',
      ...place,
    });
    // The parcel under the point must come first although the buffer takes in its neighbours. The
    // key field is in the row without being listed in fields.
    expect(tapped.Response.Results.Data.Row[0]).toEqual({ APN: parcel.APN, _QEL_ID: '0_900' });
  });

  test('a link table joins records by their ids, and tells of each link', async () => {
    // The name RTABLE is what ties this definition to the brackets in the field list below.
    const RTABLE = {
      Class: 'Qel.Sorbel.Links.Rlink',
      RTABLE: 'Wrenford.ida/InspectionContacts',
      To: 'Wrenford.ida/Contacts',
      RTYPE: '1=1',
    };
    const answer = await world.ask('getQuery.aspx', {
      dataSource: 'Wrenford.ida/Inspections',
      fields: '_QEL_ID,RTABLE(_QEL_ID,RL._QEL_ID,RL.KEY2,RL.DESCRIPTION)',
      query: "_QEL_ID='0_1'",
      links: JSON.stringify({ RTABLE }),
    });
    const [inspections, contacts] = answer.Response.Results.RecordSet;
    // The value lists positions in the contacts set, counted from zero, not ids.
    expect(inspections.Data.Row.Link.value).toBe('0,1');
    // Fields that begin with RL. come from the link table, the others from the contact itself.
    expect(contacts.Data.Row).toMatchObject([
      { _QEL_ID: '0_3', 'RL._QEL_ID': '0_1', 'RL.KEY2': '0_3', 'RL.DESCRIPTION': 'Has the keys' },
      { _QEL_ID: '0_5', 'RL.KEY2': '0_5' },
    ]);
  });

  test('links records, chained by position or nested in their rows', async () => {
    const links = JSON.stringify({
      Owners: {
        Class: 'Qel.Sorbel.Links.KeyLink',
        To: '$(ACCOUNT_NAME).Public.Property/Owners',
        FromKey: 'APN',
        ToKey: 'APN',
      },
    });
    // Asks for parcels with a second owner, so that each is expected to have two linked rows.
    const ask = {
      datasource: PARCELS,
      fields: 'APN,Owners(OWNER_NAME)',
      query: 'OWNER_NAME_2 is not null',
      maxRecords: 2,
      links,
    };
    const [parcels, owners] = (await world.ask('GetQuery.aspx', ask)).Response.Results.RecordSet;
    const [link] = parcels.Data.Row.map((row: any) => row.Link);
    expect(link).toMatchObject({ Name: 'Owners', ToResource: 'Wrenford.Public.Property/Owners' });
    // Turns each position back into the owner's APN; both must be that of the first parcel.
    const linked = link.value.split(',').map((position: string) => owners.Data.Row[Number(position)].APN);
    expect(linked).toEqual([parcels.Data.Row[0].APN, parcels.Data.Row[0].APN]);

    // The same request again, with the owners now inside each parcel's row instead of in a set of
    // their own.
    const nested = (await world.ask('GetQuery.aspx', { ...ask, nested: true })).Response.Results;
    expect(nested.Schema.RecordSet.map((set: any) => set.Resource)).toEqual([
      PARCELS,
      'Wrenford.Public.Property/Owners',
    ]);
    expect(nested.Data.Row[0].Link.Row).toHaveLength(2);
  });
});
