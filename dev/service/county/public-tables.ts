/*
 * Describes the public tables of the sample account, each with its columns and a generator that
 * yields rows from the county on demand. Tables that tell of owners, values or acres go through
 * ownershipOf, which works these out once per county and keeps them, so the tables agree whichever
 * is read first. Storeys are drawn from a separate seed and leave those results alone. The parcel
 * number in APN ties rows of different tables together, while the lists of choices don't depend on
 * the county at all.
 */
import { areaOf, innerPoint, middleOf, pointShape } from '../shapes.ts';
import type { County, CountyParcel } from './county.ts';
import { ACCOUNT, COUNTY, givenName, ownerName } from './names.ts';
import { randomFrom } from './random.ts';
import { date, number, type SeededResource, text } from './resource.ts';

/**
 * Gives table names such as "Wrenford.Public.Property/Parcels".
 */
const PUBLIC = `${ACCOUNT.name}.Public`;

const WALL_MATERIALS = [
  'Brick',
  'Clay plaster',
  'Concrete',
  'Natural stone',
  'Timber',
  'Steel and glass',
  'Straw bales',
];

/**
 * The type demands an entry for each use a parcel can have. The order matters too: UseCodes
 * numbers its rows by going round these values.
 */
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

/**
 * A parcel of 10,000 square metres comes to 2.47 acres after rounding to hundredths.
 */
const SQUARE_METRES_PER_ACRE = 4046.86;

interface Owned {
  parcel: CountyParcel;
  /**
   * One or two names; the county alone for public land, parks and meadows.
   */
  owners: string[];
  acres: number;
  landValue: number;
  /**
   * In whole thousands, and 0 for a parcel without buildings.
   */
  buildingValue: number;
  /**
   * Null when the buildings have no floor area.
   */
  yearBuilt: number | null;
  saleDate: string;
}

/**
 * Keyed by the county object itself, so an entry can go when its county does. A county changed in
 * place after the first call would still get the old result.
 */
const ownedLand = new WeakMap<County, Owned[]>();

/** Who owns what, and what it is worth: the same for all tables that tell of it. */
function ownershipOf(county: County): Owned[] {
  const known = ownedLand.get(county);
  if (known) return known;
  // Starting from a fixed seed here makes the result depend on the county alone, not on what was
  // read before.
  const random = randomFrom(5);
  // Parcels share one sequence, and the number of draws varies with their use. Inserting a parcel
  // or changing its use therefore alters the owners and values of those after it.
  const owned = county.parcels.map((parcel): Owned => {
    const area = areaOf(parcel.shape);
    const floor = parcel.buildings.reduce((sum, building) => sum + areaOf(building), 0);
    const isPublic = parcel.use === 'public' || parcel.use === 'park' || parcel.use === 'meadow';
    // Land of the county takes no draw here; other land is a company's in 70 % of the draws for
    // shops and 7 % for the rest.
    const owners = isPublic
      ? [COUNTY.name]
      : [ownerName(random, random() < (parcel.use === 'shop' ? 0.7 : 0.07))];
    // The second owner takes the surname before the comma: "Ström, Léonie" may be joined by
    // "Ström, Otto". Only homes use up the draw.
    if (parcel.use === 'home' && random() < 0.35)
      owners.push(`${owners[0].split(',')[0]}, ${givenName(random)}`);
    // The exponent favours small ages, thus newer buildings. A draw of 0.5 becomes 0.379, which
    // gives the year 1974 and takes 15 % off the value of the building. Years run from 1893 to
    // 2023.
    const age = random() ** 1.4;
    // The upper bound is never reached, so this gives 1 to 12.
    const month = Math.floor(random.between(1, 13));
    // Properties draw in the order written, so moving them changes the figures. With middling
    // draws, 800 square metres of a home's land cost 800 * 62 * 1.0 = 49,600, and a floor of 120
    // gives 120 * 1.6 * 0.848, rounded to 163,000. Days stop at 28, so the date exists in every
    // month.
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

export const addressOf = (parcel: CountyParcel) => `${parcel.houseNumber} ${parcel.street}`;
/**
 * Depends on the name of the town alone, so all its addresses share one code. For Wrenford: (87 *
 * 7 + 8) % 97 = 35, giving 67235. Results stay within 67200 and 67296.
 */
const zipOf = (town: string) => String(67200 + ((town.charCodeAt(0) * 7 + town.length) % 97));

/**
 * These names must match the keys that siteOf returns, since tables spread the two side by side.
 */
export const SITE_FIELDS = [
  text('SITE_ADDR', 'Site address'),
  text('SITE_CITY', 'City', 40),
  text('SITE_STATE', 'State', 2),
  text('SITE_ZIP', 'ZIP', 10),
];

export const siteOf = (parcel: CountyParcel) => ({
  SITE_ADDR: addressOf(parcel),
  SITE_CITY: parcel.town,
  SITE_STATE: COUNTY.state,
  SITE_ZIP: zipOf(parcel.town),
});

/** What everybody in the account sees: the land, who owns it, and lists to choose from. */
export const PUBLIC_TABLES: SeededResource[] = [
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
        // The total is the sum of the rounded parts: 49,600 for land and 163,000 for buildings
        // show as 212,600.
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
        // Counted after the check, so parcels without buildings leave no gaps in the numbers.
        location++;
        // Shops share their house with flats.
        const units = parcel.use === 'shop' && location % 3 === 0 ? ['', 'A', 'B'] : [''];
        // Address numbers start again at 1 for each location, so only both together identify a
        // row. A shop at location 6 yields 6/1, 6/2 and 6/3.
        for (let i = 0; i < units.length; i++) {
          // Units of one house share a point of its first building. The letter goes into the full
          // address only where there is one: "12 Oak Street A, Wrenford" beside "12 Oak Street,
          // Wrenford".
          yield {
            shape: pointShape(...innerPoint(parcel.buildings[0])),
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
        // A row per owner, with equal shares: 100, or 50 each for two. Mail goes to the parcel
        // itself.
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
      // Created anew for each reading, so that storeys stay the same from one reading to the next.
      const random = randomFrom(9);
      for (const parcel of county.parcels) {
        for (const shape of parcel.buildings) {
          // One draw per building: 0.6 gives a shop 3 storeys and any other building 2.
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
        // This middleOf is the one from shapes.ts, which also tells length and turn, not the
        // average of corners in plane.ts. It measures only the first line of the shape.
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
      // Taking acres from here keeps them equal to those in Parcels.
      for (const { parcel, acres } of ownershipOf(county)) {
        if (parcel.use !== 'park') continue;
        // A park on "Alder Street" becomes "Alder Green".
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
    // A generator without a yield: the table exists with its column but has no rows.
    *rows() {},
  },
  {
    name: `${PUBLIC}.Property/LandUses`,
    description: 'Land uses',
    geometryType: 'NONE',
    keyFields: '_QEL_ID',
    permissions: 'R',
    fields: [text('NAME', 'Name', 20)],
    *rows() {
      // The same texts that Parcels writes to LAND_USE, so a choice from this list matches the
      // data.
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
        // Goes round the nine uses, and the class rises after each round. Row 10 has code 1010 and
        // the name "Commercial, class 2"; codes end at 5999.
        const use = uses[i % uses.length];
        yield {
          CODE: String(1000 + i),
          NAME: `${use}, class ${1 + Math.floor(i / uses.length)}`,
          LAND_USE: use,
        };
      }
    },
  },
];
