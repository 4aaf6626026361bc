import { areaOf, innerPoint, middleOf, pointShape, type Shape } from '../shapes.ts';
import type { County, CountyParcel } from './county.ts';
import { COUNTY, givenName, ownerName, surname } from './names.ts';
import { type Random, randomFrom } from './random.ts';

/** One field of a resource, as its description gives it. A field with a script is computed by the client. */
export interface Field {
  name: string;
  type: 'string' | 'int' | 'double' | 'bool' | 'date' | 'datetime' | 'wkt' | 'json';
  label?: string;
  length?: number;
  script?: string;
  sourceFields?: string;
}

/** What a resource is. Its rows are in the database, under its name. */
export interface Resource {
  /** Folder path, "/", layer name. */
  name: string;
  description: string;
  geometryType: 'NONE' | 'POINT' | 'LINE' | 'POLYGON' | 'ANY';
  keyFields: string;
  permissions: string;
  fields: Field[];
}

export type SeedRow = { shape?: Shape; [field: string]: any };

/** A resource of the sample county with its first rows. */
export interface SeededResource extends Resource {
  rows(county: County): Iterable<SeedRow>;
}

const text = (name: string, label: string, length = 60): Field => ({ name, label, length, type: 'string' });
const number = (name: string, label: string, type: 'int' | 'double' = 'int'): Field => ({
  name,
  label,
  type,
});
const date = (name: string, label: string): Field => ({ name, label, type: 'date' });

/** Fields that every table carries, whatever it holds. */
export const STANDARD_FIELDS: Field[] = [
  text('_QEL_ID', 'Record id', 64),
  text('_CFTID', 'Bucket', 21),
  { name: 'GEOMETRY', label: 'Geometry', type: 'wkt' },
  number('_GEO_TYPE', 'Geometry type'),
  number('_X_COORD', 'Longitude', 'double'),
  number('_Y_COORD', 'Latitude', 'double'),
  number('_XMIN', 'West', 'double'),
  number('_YMIN', 'South', 'double'),
  number('_XMAX', 'East', 'double'),
  number('_YMAX', 'North', 'double'),
  text('_SYMBOLOGY', 'Symbology', 4000),
  number('DRAW_TYPE', 'Draw type'),
  text('FEATURE_STYLE', 'Style', 200),
  text('LABEL', 'Label', 200),
  text('_DESCRIPTOR', 'Descriptor', 200),
  text('_SESSIONID', 'Session', 40),
  text('_RECSEQ', 'Record sequence', 20),
  text('_CREATEDBY', 'Created by', 40),
  { name: '_CREATEDDATE', label: 'Created', type: 'datetime' },
  text('_RETIREDBY', 'Retired by', 40),
  { name: '_RETIREDDATE', label: 'Retired', type: 'datetime' },
  text('_STATUS', 'Status', 20),
];

/** The sample account: names of its folders and of the person who logs in. */
export const ACCOUNT = {
  id: '4107',
  name: 'Wrenford',
  group: 'Field',
  login: 'ida',
  /** Numbers of the users by their login. */
  users: { ida: '12', noor: '13' } as Record<string, string>,
};

const PUBLIC = `${ACCOUNT.name}.Public`;
const USER = `${ACCOUNT.name}.${ACCOUNT.login}`;

const WALL_MATERIALS = [
  'Brick',
  'Clay plaster',
  'Concrete',
  'Natural stone',
  'Timber',
  'Steel and glass',
  'Straw bales',
];

const LAND_USES: Record<CountyParcel['use'], string> = {
  home: 'Residential',
  shop: 'Commercial',
  public: 'Civic',
  park: 'Park',
  vacant: 'Vacant',
  farm: 'Farmstead',
  field: 'Agricultural',
  meadow: 'Open space',
  wood: 'Woodland',
};

/** Value of a square metre of land. */
const LAND_PRICES = {
  home: 62,
  shop: 150,
  public: 40,
  park: 4,
  vacant: 45,
  farm: 6,
  field: 1.4,
  meadow: 0.7,
  wood: 0.9,
};

const SQUARE_METRES_PER_ACRE = 4046.86;

interface Owned {
  parcel: CountyParcel;
  owners: string[];
  acres: number;
  landValue: number;
  buildingValue: number;
  yearBuilt: number | null;
  saleDate: string;
}

const ownedLand = new WeakMap<County, Owned[]>();

/** Who owns what, and what it is worth: the same for all tables that tell of it. */
function ownershipOf(county: County): Owned[] {
  const known = ownedLand.get(county);
  if (known) return known;
  const random = randomFrom(5);
  const owned = county.parcels.map((parcel): Owned => {
    const area = areaOf(parcel.shape);
    const floor = parcel.buildings.reduce((sum, building) => sum + areaOf(building), 0);
    const isPublic = parcel.use === 'public' || parcel.use === 'park' || parcel.use === 'meadow';
    const owners = isPublic
      ? [COUNTY.name]
      : [ownerName(random, random() < (parcel.use === 'shop' ? 0.7 : 0.07))];
    if (parcel.use === 'home' && random() < 0.35)
      owners.push(`${owners[0].split(',')[0]}, ${givenName(random)}`);
    const age = random() ** 1.4;
    const month = Math.floor(random.between(1, 13));
    return {
      parcel,
      owners,
      acres: Math.round((area / SQUARE_METRES_PER_ACRE) * 100) / 100,
      landValue: Math.round((area * LAND_PRICES[parcel.use] * random.between(0.8, 1.2)) / 100) * 100,
      buildingValue: Math.round(floor * random.between(0.9, 2.3) * (1 - age * 0.4)) * 1000,
      yearBuilt: floor ? Math.round(2023 - age * 130) : null,
      saleDate: `${Math.floor(random.between(1987, 2025))}-${String(month).padStart(2, '0')}-${String(Math.floor(random.between(1, 29))).padStart(2, '0')} 00:00:00.0`,
    };
  });
  ownedLand.set(county, owned);
  return owned;
}

const addressOf = (parcel: CountyParcel) => `${parcel.houseNumber} ${parcel.street}`;
const zipOf = (town: string) => String(67200 + ((town.charCodeAt(0) * 7 + town.length) % 97));

const SITE_FIELDS = [
  text('SITE_ADDR', 'Site address'),
  text('SITE_CITY', 'City', 40),
  text('SITE_STATE', 'State', 2),
  text('SITE_ZIP', 'ZIP', 10),
];

const siteOf = (parcel: CountyParcel) => ({
  SITE_ADDR: addressOf(parcel),
  SITE_CITY: parcel.town,
  SITE_STATE: COUNTY.state,
  SITE_ZIP: zipOf(parcel.town),
});

/** A built-up parcel somewhere in town, for things that people enter there. */
function somewhere(county: County, random: Random): CountyParcel {
  for (;;) {
    const parcel = random.pick(county.parcels);
    if (parcel.buildings.length && parcel.town === COUNTY.town) return parcel;
  }
}

/** Visits are planned from today on, whenever the sample is looked at. */
function dayFromToday(days: number): string {
  const day = new Date();
  day.setDate(day.getDate() + days);
  const [month, date] = [day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, '0'));
  return `${day.getFullYear()}-${month}-${date} 00:00:00.0`;
}

const at = (shape: Shape) => pointShape(...innerPoint(shape));

export const SEEDED_RESOURCES: SeededResource[] = [
  {
    name: `${PUBLIC}.Property/Parcels`,
    description: 'Parcels',
    geometryType: 'POLYGON',
    keyFields: '_QEL_ID',
    permissions: 'RWS',
    fields: [
      text('APN', 'Parcel number', 12),
      text('OWNER_NAME_1', 'Owner'),
      text('OWNER_NAME_2', 'Second owner'),
      ...SITE_FIELDS,
      text('LAND_USE', 'Land use', 20),
      number('ACRES', 'Acres', 'double'),
      number('YEAR_BUILT', 'Year built'),
      number('LAND_VALUE', 'Land value'),
      number('TOTAL_VALUE', 'Total value'),
      date('SALE_DATE', 'Last sale'),
      {
        name: 'VALUE_PER_ACRE',
        label: 'Value per acre',
        type: 'double',
        script: "Math.round(record.val('TOTAL_VALUE') / record.val('ACRES'))",
        sourceFields: 'TOTAL_VALUE,ACRES',
      },
    ],
    *rows(county) {
      for (const { parcel, owners, acres, landValue, buildingValue, yearBuilt, saleDate } of ownershipOf(
        county,
      )) {
        yield {
          shape: parcel.shape,
          APN: parcel.number,
          OWNER_NAME_1: owners[0],
          OWNER_NAME_2: owners[1] ?? null,
          ...siteOf(parcel),
          LAND_USE: LAND_USES[parcel.use],
          ACRES: acres,
          YEAR_BUILT: yearBuilt,
          LAND_VALUE: landValue,
          TOTAL_VALUE: landValue + buildingValue,
          SALE_DATE: saleDate,
          LABEL: parcel.number,
          _DESCRIPTOR: siteOf(parcel).SITE_ADDR || parcel.number,
        };
      }
    },
  },
  {
    name: `${PUBLIC}.Property/Addresses`,
    description: 'Addresses',
    geometryType: 'POINT',
    keyFields: 'LOCATION_ID,ADDRESS_ID',
    permissions: 'R',
    fields: [
      number('LOCATION_ID', 'Location'),
      number('ADDRESS_ID', 'Address'),
      text('APN', 'Parcel number', 12),
      number('HOUSE_NUMBER', 'House number'),
      text('STREET', 'Street'),
      text('UNIT', 'Unit', 10),
      text('FULL_ADDR', 'Full address', 120),
      ...SITE_FIELDS,
    ],
    *rows(county) {
      let location = 0;
      for (const parcel of county.parcels) {
        if (!parcel.buildings.length) continue;
        location++;
        // Shops share their house with flats.
        const units = parcel.use === 'shop' && location % 3 === 0 ? ['', 'A', 'B'] : [''];
        for (let i = 0; i < units.length; i++) {
          yield {
            shape: at(parcel.buildings[0]),
            LOCATION_ID: location,
            ADDRESS_ID: i + 1,
            APN: parcel.number,
            HOUSE_NUMBER: parcel.houseNumber,
            STREET: parcel.street,
            UNIT: units[i] || null,
            FULL_ADDR: `${addressOf(parcel)}${units[i] && ` ${units[i]}`}, ${parcel.town}`,
            ...siteOf(parcel),
            LABEL: String(parcel.houseNumber),
          };
        }
      }
    },
  },
  {
    name: `${PUBLIC}.Property/Owners`,
    description: 'Owners',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [
      text('APN', 'Parcel number', 12),
      text('OWNER_NAME', 'Owner'),
      number('SHARE', 'Share in per cent'),
      text('MAIL_ADDR', 'Mailing address'),
      text('MAIL_CITY', 'City', 40),
      text('MAIL_ZIP', 'ZIP', 10),
    ],
    *rows(county) {
      for (const { parcel, owners } of ownershipOf(county)) {
        for (const owner of owners) {
          yield {
            APN: parcel.number,
            OWNER_NAME: owner,
            SHARE: 100 / owners.length,
            MAIL_ADDR: addressOf(parcel),
            MAIL_CITY: parcel.town,
            MAIL_ZIP: zipOf(parcel.town),
          };
        }
      }
    },
  },
  {
    name: `${PUBLIC}.Base/Buildings`,
    description: 'Buildings',
    geometryType: 'POLYGON',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [text('APN', 'Parcel number', 12), number('STOREYS', 'Storeys')],
    *rows(county) {
      const random = randomFrom(9);
      for (const parcel of county.parcels) {
        for (const shape of parcel.buildings) {
          yield { shape, APN: parcel.number, STOREYS: Math.ceil(random() * (parcel.use === 'shop' ? 4 : 2)) };
        }
      }
    },
  },
  {
    name: `${PUBLIC}.Base/Streets`,
    description: 'Streets',
    geometryType: 'LINE',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [
      text('NAME', 'Name'),
      text('CLASS', 'Class', 12),
      number('WIDTH', 'Width in metres', 'double'),
      number('LENGTH', 'Length in metres'),
      number('TURN', 'Turn of its name in degrees'),
    ],
    *rows(county) {
      for (const { name, rank, width, shape } of county.streets) {
        const { length, turn } = middleOf(shape.parts[0][0]);
        yield {
          shape,
          NAME: name,
          CLASS: rank,
          WIDTH: width,
          LENGTH: Math.round(length),
          TURN: turn,
          LABEL: name,
        };
      }
    },
  },
  {
    name: `${PUBLIC}.Base/Water`,
    description: 'Water',
    geometryType: 'POLYGON',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [text('NAME', 'Name'), text('KIND', 'Kind', 12)],
    *rows(county) {
      for (const { name, kind, shape } of county.waters)
        yield { shape, NAME: name || null, KIND: kind, LABEL: name };
    },
  },
  {
    name: `${PUBLIC}.Base/Parks`,
    description: 'Parks',
    geometryType: 'POLYGON',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [text('NAME', 'Name'), number('ACRES', 'Acres', 'double')],
    *rows(county) {
      for (const { parcel, acres } of ownershipOf(county)) {
        if (parcel.use !== 'park') continue;
        const name = `${parcel.street.split(' ')[0]} Green`;
        yield { shape: parcel.shape, NAME: name, ACRES: acres, LABEL: name };
      }
    },
  },
  {
    name: `${PUBLIC}.Error/Error`,
    description: 'Steps that failed',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [text('ERROR_MESSAGE', 'Message', 400)],
    *rows() {},
  },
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
        const status = (['Urgent', 'Planned', 'Planned', 'Planned', 'Visited', 'Planned'] as const)[i % 6];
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
    *rows(county) {
      const random = randomFrom(34);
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
    name: `${PUBLIC}.Property/LandUses`,
    description: 'Land uses',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [text('NAME', 'Name', 20)],
    *rows() {
      for (const NAME of Object.values(LAND_USES)) yield { NAME };
    },
  },
  {
    name: `${PUBLIC}.Property/WallMaterials`,
    description: 'Materials of walls',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [text('NAME', 'Name', 40)],
    *rows() {
      for (const NAME of WALL_MATERIALS) yield { NAME };
    },
  },
  {
    name: `${PUBLIC}.Property/UseCodes`,
    description: 'Use codes',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [text('CODE', 'Code', 10), text('NAME', 'Name', 60), text('LAND_USE', 'Land use', 20)],
    *rows() {
      const uses = Object.values(LAND_USES);
      for (let i = 0; i < 5000; i++) {
        const use = uses[i % uses.length];
        yield {
          CODE: String(1000 + i),
          NAME: `${use}, class ${1 + Math.floor(i / uses.length)}`,
          LAND_USE: use,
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
