/*
 * Checks the ways from a piece of text or a query to records: free search, completion of
 * addresses, and results that are kept and asked again. Each test gets a newly opened world.
 * Expected addresses are mostly read from that world first, so they follow its data instead of
 * repeating it.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { openWorld, type TestWorld } from '../test-world.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';

let world: TestWorld;
beforeEach(async () => {
  world = await openWorld();
});

describe('looking things up', () => {
  // The order here is south, west, north, east, unlike the boxes for pictures, which begin with
  // the west.
  const view = { mapView: '38.419,-98.122,38.421,-98.12' };
  const located = async (query: string) => {
    const row = (await world.ask('apputils/locate.ashx', { query, ...view })).Response.Results.Data?.Row;
    // The service gives no row, one row or a list of them; wrapping and flattening makes a list in
    // all three cases.
    return [row ?? []].flat().map((found: any) => `${found.DATASOURCE} ${found.ADDRESS}`);
  };

  test('a text leads to parcels, streets and towns, also with a wrong letter', async () => {
    const parcel = (
      await world.ask('GetByKey.aspx', { datasource: PARCELS, keyName: 'APN', keyValue: '11-100-01' })
    ).Response.Results.Data.Row;
    const address: string = parcel.SITE_ADDR;
    expect((await located(address))[0]).toBe(`PARCELS ${address}`);
    // The seventh character is replaced by an x: "1234 Main St" would become "1234 Mxin St". The
    // town behind the comma must not disturb the match.
    expect((await located(`${address.slice(0, 6)}x${address.slice(7)}, ${parcel.SITE_CITY}`))[0]).toBe(
      `PARCELS ${address}`,
    );
    expect(await located('11-100-01')).toEqual([`PARCELS ${address}`]);
    expect((await located(address.replace(/^\d+ /, '')))[0]).toBe(
      `STREET_CENTERLINE ${address.replace(/^\d+ /, '')}`,
    );
    // The search has to match the plain "a" with the "å" of the name.
    expect(await located('talgrove')).toEqual(['BING Tålgrove']);
    expect(await located('nowhere at all')).toEqual([]);
  });

  test('what is typed of an address finds the nearest that begin so', async () => {
    const [rows] = await world.ask('addressAutocomplete/Wrenford.Public.Property/Addresses', {
      addr: '12 ha',
      xmin: -98.122,
      xmax: -98.12,
      ymin: 38.419,
      ymax: 38.421,
    });
    expect(rows).toHaveLength(10);
    // A degree of longitude is shorter than one of latitude by the cosine of the latitude, about
    // 0.78 at 38.42 degrees. The distances are taken from the middle of the given box.
    const away = rows.map((row: any) =>
      Math.hypot((Number(row._X_COORD) + 98.121) * 0.78, Number(row._Y_COORD) - 38.42),
    );
    // Sorting works in place, so a copy is sorted; otherwise the list would be compared with
    // itself.
    expect(away).toEqual([...away].sort((a, b) => a - b));
    // "12" is only the beginning of a house number, so 125 fits, and "ha" may begin any later word
    // of the street.
    for (const row of rows) expect(row.FULL_ADDR).toMatch(/^12\d+ .*\bHa/);
  });

  test('a result can be kept, with distances, and asked like a layer', async () => {
    const kept = (
      await world.ask('GetQuery.aspx', {
        datasource: PARCELS,
        query: "APN LIKE '11-100-%'",
        cache: true,
        recordProcessors: JSON.stringify({
          type: 'SpatialOperation',
          params: {
            operation: 'distance',
            geometry: 'POINT(-98.12 38.42)',
            unit: 'MILE',
            outputField: 'AWAY',
          },
        }),
      })
    ).Response.Results;
    expect(kept.totalRecords).toBe('20');
    const datasource = kept.RecordSet.CachedAs;
    // The part of the kept name before the slash also stands in front of the page when the result
    // is asked again.
    const page = `${datasource.split('/')[0]}/GetQuery.aspx`;
    const { Row } = (
      await world.ask(page, { datasource, orderBy: 'AWAY', fields: '_QEL_ID_FK,APN,AWAY', maxRecords: 3 })
    ).Response.Results.Data;
    // The distances are turned into numbers first, because as texts "10" would come before "9".
    expect(Row.map((row: any) => Number(row.AWAY))).toEqual(
      Row.map((row: any) => Number(row.AWAY)).sort((a: number, b: number) => a - b),
    );
    // A kept row refers to its original by `_QEL_ID_FK`. Looking that up as `_QEL_ID` among the
    // parcels must give the same APN.
    const [{ _QEL_ID_FK: keyValue, APN }] = Row;
    const parcel = await world.ask('GetByKey.aspx', { datasource: PARCELS, keyName: '_QEL_ID', keyValue });
    expect(parcel.Response.Results.Data.Row.APN).toBe(APN);
  });
});
