/*
 * Feeds small XML files to the reader and checks the table of searches and the zoom settings that
 * come out. The files of one test share a table and are read in the given order, which is how the
 * precedence of keywords is tested.
 */
import { expect, test } from 'vitest';
import { getXmlDom } from '../foundation/util/xml.ts';
import { readSearches } from './configuration.ts';
import type { LocateTable } from './types.ts';

/**
 * Knows one alias; other placeholders pass through as written.
 */
const resolveAliases = (text: string) => text.replaceAll('$(PRODUCTION)', 'Acct.Public');

function read(...files: string[]) {
  // Has no prototype, so a lookup finds only keywords that were added.
  const table: LocateTable = Object.create(null);
  const zooms = files.map((file) =>
    readSearches(getXmlDom(`<Searches>${file}</Searches>`), table, { resolveAliases, geoBufferDist: '5' }),
  );
  return { table, zooms };
}

test('a keyword search sends its attributes in their order, and always asks for the box', () => {
  const { table } = read(
    `<Search Keyword="APN;Parcel" Title="Number"><GetQuery Datasource="$(PRODUCTION)/Parcels" Query="apn = 1"
       Fields="apn,_xmin"/><GetByKey Datasource="D" keyName="apn"/><Autocomplete displayField="$(late)"/></Search>`,
  );
  expect(Object.keys(table)).toEqual(['apn', 'parcel']);
  expect(table.apn).toBe(table.parcel);
  // Compared as a list because the order counts. `_xmin` was already asked for and is not added
  // twice.
  expect(Object.entries(table.apn.service!)).toEqual([
    ['name', 'getquery'],
    ['datasource', 'Acct.Public/Parcels'],
    ['query', 'APN = 1'],
    ['fields', 'APN,_XMIN,_XMAX,_YMIN,_YMAX'],
  ]);
  expect(table.apn.dataService).toEqual({ name: 'GetByKey', datasource: 'D', keyname: 'apn' });
  expect(table.apn).toMatchObject({ title: 'Number', geoBufferDist: '5' });
  // The suggestion stands behind the second service, where reading has stopped.
  expect(table.apn.autocompletes).toBeUndefined();
});

test('the first search keeps a keyword, and one without any is passed over', () => {
  const { table } = read(
    '<Search Keyword="apn" Title="1"/><Search/><Search type="Locate" Title="2"/>',
    '<Search Keyword="APN;owner" Title="3"/><Search Keyword="apn" Title="4"/><Search type="locate" Title="5"/>',
  );
  // The search titled 3 lost "apn" but still got "owner"; those titled 4 and 5 found nothing free.
  expect(Object.entries(table).map(([keyword, { title }]) => `${keyword} ${title}`)).toEqual([
    'apn 1',
    '_locate 2',
    'owner 3',
  ]);
});

test('the address search has services and suggestions for each source; suggestions need no resource', () => {
  const { table, zooms } = read(
    `<Search type="locate"><Parcels><GetByKey Datasource="P" KeyValue="$(apn)"/>
       <Autocomplete displayField="$(addr)" class="A"/></Parcels><Custom><GetQuery Datasource="C"/></Custom>
       <CustomProperties><Property><Name>LocateMinZoom</Name><Value>12px</Value></Property><Property/>
       </CustomProperties></Search>`,
  );
  expect(table._locate).toMatchObject({
    service: { parcels: { datasource: 'P', keyvalue: '$(APN)' }, custom: { datasource: 'C' } },
    autocompletes: [
      { geocodeSourceName: 'parcels', displayField: '$(ADDR)', className: 'A', resourceList: [] },
    ],
    MinZoom: 12,
  });
  // "12px" is read as 12, and the property without a name is ignored. The settings of a search
  // count for its file as well.
  expect(zooms).toEqual([{ MinZoom: 12 }]);
});
