/*
 * Describes the tables that belong to the sample user and makes up their first rows. Each entry
 * pairs a field list with a generator, which the database runs when the table is first used; the
 * n-th row it yields gets the record id 0_n. The insert statement is built from the keys of the
 * first row, so the rows of one generator must have the same keys in the same order. Generators
 * that draw at random start a source from a number of their own, so the draws of one table do not
 * shift those of another.
 */
import { innerPoint, pointShape, type Shape } from '../shapes.ts';
import type { County, CountyParcel } from './county.ts';
import { ACCOUNT, COUNTY, givenName, surname } from './names.ts';
import { addressOf, SITE_FIELDS, siteOf } from './public-tables.ts';
import { type Random, randomFrom } from './random.ts';
import { date, number, type SeededResource, text } from './resource.ts';

const USER = `${ACCOUNT.name}.${ACCOUNT.login}`;

/**
 * Title and text of each note. The order fixes the record ids, 0_1 to 0_10.
 */
const NOTES = [
  ['Gate code changed', 'Ask at the neighbour’s house; the old code no longer works.'],
  ['Fence over the line', 'The new fence stands about 40 cm on the eastern neighbour’s land.'],
  ['Dog in the yard', 'Friendly, but ring before you open the gate.'],
  ['Roof being replaced', 'Scaffold until the end of the month. Measure again afterwards.'],
  ['Owner wants a call', 'Question about the last assessment, mornings only.'],
  ['Drive washed out', 'Park at the road and walk up.'],
  ['Garage not in the plan', 'Detached, roughly 6 by 4 metres, built last summer.'],
  ['Señora Iñez speaks Spanish', 'Bring the form in both languages.'],
  ['Survey mark found', 'Iron pin at the north-western corner, 5 cm below the grass.'],
  ['For sale', 'Sign at the road; the agent has the keys.'],
];

/** A built-up parcel somewhere in town, for things that people enter there. */
function somewhere(county: County, random: Random): CountyParcel {
  // Draws until a parcel fits, so the county needs at least one with a building in that town, or
  // the loop does not end. The same parcel can come up more than once.
  for (;;) {
    const parcel = random.pick(county.parcels);
    if (parcel.buildings.length && parcel.town === COUNTY.town) return parcel;
  }
}

/** Visits are planned from today on, whenever the sample is looked at. */
function dayFromToday(days: number): string {
  // Counts in local time. setDate carries over the end of a month: 3 days after 30 January asks
  // for day 33 and gives 2 February.
  const day = new Date();
  day.setDate(day.getDate() + days);
  const [month, date] = [day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, '0'));
  return `${day.getFullYear()}-${month}-${date} 00:00:00.0`;
}

/**
 * The layers that use this are declared as POINT, so a parcel's outline is reduced to one point.
 */
const at = (shape: Shape) => pointShape(...innerPoint(shape));

/** What the sample user has entered. */
export const USER_TABLES: SeededResource[] = [
  {
    name: `${USER}/Notes`,
    description: 'My notes',
    geometryType: 'POINT',
    keyFields: '_QEL_ID',
    permissions: 'RWS',
    fields: [
      text('TITLE', 'Title', 120),
      text('BODY', 'Text', 4000),
      text('NOTETYPE', 'Kind', 12),
      text('IMAGE_BODY', 'Picture', 4_000_000),
      text('AUDIO_BODY', 'Recording', 4_000_000),
      text('APN', 'Parcel number', 12),
    ],
    *rows(county) {
      const random = randomFrom(31);
      for (const [title, body] of NOTES) {
        const parcel = somewhere(county, random);
        yield {
          shape: at(parcel.shape),
          TITLE: title,
          BODY: body,
          NOTETYPE: 'TEXT',
          APN: parcel.number,
          LABEL: title,
          _DESCRIPTOR: title,
        };
      }
    },
  },
  {
    name: `${USER}/Sites`,
    description: 'My sites',
    geometryType: 'POINT',
    keyFields: '_QEL_ID',
    permissions: 'RWS',
    fields: [
      text('NAME', 'Name', 120),
      text('SITE_STATUS', 'Status', 20),
      text('APN', 'Parcel number', 12),
      ...SITE_FIELDS,
      date('VISIT_DATE', 'Next visit'),
    ],
    *rows(county) {
      const random = randomFrom(32);
      for (let i = 0; i < 18; i++) {
        const parcel = somewhere(county, random);
        // Eighteen rows run through the six places three times: 3 urgent, 12 planned and 3
        // visited.
        const status = (['Urgent', 'Planned', 'Planned', 'Planned', 'Visited', 'Planned'] as const)[i % 6];
        // The row number sets the date: i = 1 is planned 3 days ahead, i = 4 was visited 5 days
        // ago, and the urgent rows 0, 6 and 12 are due today.
        yield {
          shape: at(parcel.shape),
          NAME: addressOf(parcel),
          SITE_STATUS: status,
          APN: parcel.number,
          ...siteOf(parcel),
          VISIT_DATE: dayFromToday({ Planned: i + 2, Visited: -i - 1, Urgent: i % 2 }[status]),
          LABEL: addressOf(parcel),
          _DESCRIPTOR: addressOf(parcel),
        };
      }
    },
  },
  {
    name: `${USER}/Inspections`,
    description: 'My inspections',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'RWS',
    fields: [
      text('APN', 'Parcel number', 12),
      text('MET', 'Who let you in', 120),
      date('VISIT_DATE', 'Date'),
      { name: 'RETURN_AT', label: 'Next visit', type: 'datetime' },
      { name: 'ARRIVED', label: 'Time of arrival', type: 'datetime' },
      number('STOREYS', 'Storeys'),
      number('YEAR_BUILT', 'Year built'),
      number('HEIGHT', 'Height in metres', 'double'),
      text('REMARKS', 'What was noticed', 4000),
      { name: 'PHOTOS_ALLOWED', label: 'Photos are allowed', type: 'bool' },
      text('HEATING', 'Heating', 20),
      text('GROUND_FLOOR', 'Use of the ground floor', 20),
      text('WALLS', 'Materials of the walls', 200),
      text('LAND_USE', 'Land use', 20),
      text('USE_CODE', 'Use code', 10),
      text('NEIGHBOUR', 'Neighbour to be told', 120),
      text('NEIGHBOUR_ADDR', 'Address of the neighbour', 120),
      text('METER', 'Meter', 40),
      text('PHOTO', 'Photo', 4_000_000),
      text('RECORDING', 'Recording', 4_000_000),
      text('ROOF', 'Roof', 20),
      text('DRAINS', 'Drains', 400),
      text('CHIMNEY', 'Chimney', 400),
      { name: 'PEOPLE', label: 'People met', type: 'json' },
    ],
    // No shape is given, so the geometry columns stay null and a search by box does not find these
    // rows.
    *rows(county) {
      const random = randomFrom(34);
      // The two rows become 0_1 and 0_2, to which the joining table below refers.
      for (const met of ['Ines Elldottir', 'Joost Ellerbeck']) {
        const parcel = somewhere(county, random);
        yield {
          APN: parcel.number,
          MET: met,
          VISIT_DATE: '2025-10-12 00:00:00.0',
          STOREYS: 2,
          YEAR_BUILT: 1983,
          PEOPLE: JSON.stringify([{ NAME: met, PHONE: '555-0162' }]),
          LABEL: met,
          _DESCRIPTOR: `Inspection, ${addressOf(parcel)}`,
        };
      }
    },
  },
  {
    // Who is to be asked about an inspected parcel: joins inspections and contacts.
    name: `${USER}/InspectionContacts`,
    description: 'People of inspections',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'RWS',
    fields: [
      text('KEY1', 'Inspection', 64),
      text('KEY2', 'Contact', 64),
      text('RTYPE', 'Kind', 20),
      text('DESCRIPTION', 'Part they play', 120),
    ],
    // KEY1 is the record id of an inspection and KEY2 that of a contact, both made from row
    // positions: 0_3 is the contact of i = 2, with work number 555-0112. Moving rows in either
    // generator changes whom a link means.
    *rows() {
      yield { KEY1: '0_1', KEY2: '0_3', RTYPE: 'person', DESCRIPTION: 'Has the keys' };
      yield { KEY1: '0_1', KEY2: '0_5', RTYPE: 'person', DESCRIPTION: 'Knows the garden' };
      yield { KEY1: '0_2', KEY2: '0_3', RTYPE: 'person', DESCRIPTION: 'Neighbour' };
    },
  },
  {
    name: `${USER}/Contacts`,
    description: 'My contacts',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'RWS',
    fields: [
      text('GIVENNAME', 'Given name', 40),
      text('SURNAME', 'Surname', 40),
      text('WORKNUMBER', 'Work phone', 30),
      text('CELLNUMBER', 'Mobile phone', 30),
      text('EMAIL', 'E-mail', 120),
      text('APN', 'Parcel number', 12),
    ],
    *rows(county) {
      const random = randomFrom(33);
      for (let i = 0; i < 24; i++) {
        const [given, family] = [givenName(random), surname(random)];
        // Every fourth contact, from the first on, has no mobile phone. The key is still there
        // with null, so that each row has as many values as the insert has places.
        yield {
          GIVENNAME: given,
          SURNAME: family,
          WORKNUMBER: `555-01${10 + i}`,
          CELLNUMBER: i % 4 ? `555-01${50 + i}` : null,
          EMAIL: `contact${i + 1}@wrenford.example`,
          APN: somewhere(county, random).number,
          LABEL: `${given} ${family}`,
          _DESCRIPTOR: `${given} ${family}`,
        };
      }
    },
  },
];
