/*
 * Turns typed text into addresses, parcels, towns and streets of the sample county.
 * suggestAddresses asks the address index of one layer and gives its rows as texts. locateText
 * first works out a point to measure nearness from, lets locate try one kind of place after
 * another until one gives a result, drops what lies outside the requested area, and writes the
 * rest as rows with a geometry and a box.
 */
import { type AddressEntry, addressIndex, distance, fitOf, type Place, wordsOf } from '../address-index.ts';
import { ACCOUNT, COUNTY } from '../county/names.ts';
import { Failure } from '../failure.ts';
import { asText, bufferOf, shapesFrom } from '../records.ts';
import { jsonAnswer, oneOrList, type Page, type ServiceRequest } from '../request.ts';
import { type Box, innerPoint, isWithin, pointShape, type Shape, writeWkt } from '../shapes.ts';
import { sampleCounty } from '../worlds.ts';

const PARCELS = `${ACCOUNT.name}.Public.Property/Parcels`;
const MAX_FOUND = 10;
/** Half the height of what is shown of a town, in degrees. */
const TOWN_REACH = 0.01;

const asTexts = (row: object) =>
  Object.fromEntries(Object.entries(row).map(([name, value]) => [name, asText(value, 'string')]));

/** Addresses that begin with what is typed, those nearest to the middle of the view first. */
export const suggestAddresses: Page = (request) => {
  // Cuts by the length of the prefix alone, so the page name must already begin with it. The rest
  // is the layer, still percent-encoded until here.
  const name = decodeURIComponent(request.page.slice('addressautocomplete/'.length));
  const index = addressIndex(sampleCounty(), request.path(name));
  if (!index) throw new Failure(`The layer "${name}" has no addresses`);
  const edge = (side: string) => Number(request.need(side));
  const middle = { x: (edge('xmin') + edge('xmax')) / 2, y: (edge('ymin') + edge('ymax')) / 2 };
  const found = index.find(request.need('addr'), middle, MAX_FOUND);
  // The matches sit in a list inside another list, so no match gives [[]].
  return jsonAnswer([found.map(({ row }) => asTexts(row))]);
};

interface Found {
  source: string;
  shape: Shape;
  /**
   * Set only where the shape's own box would not do, as for a town that is a mere point.
   */
  box?: Box;
  fields: object;
}

const asParcel = ({ row, shape }: AddressEntry): Found => ({
  source: 'PARCELS',
  shape,
  fields: {
    APN: row.APN,
    ADDRESS: row.SITE_ADDR,
    CITY: row.SITE_CITY,
    STATE: row.SITE_STATE,
    ZIPCODE: row.SITE_ZIP,
  },
});

/** The names that fit a text best, those nearest to a place first. */
function bestNamed<Named extends { name: string }>(
  all: Named[],
  typed: string[],
  near: Place,
  placeOf: (named: Named) => Place,
): Named[] {
  // Holds one fit per name at the same position as in the full list; the filter below relies on
  // that.
  const fits = all.map((named) => fitOf(wordsOf(named.name), typed));
  const best = Math.max(...fits);
  // Without words, or with a best fit of 0, nothing counts as found; otherwise every name would
  // tie and be returned.
  if (!typed.length || !best) return [];
  // The filter makes a new list, so the sort does not reorder the county's own towns or streets.
  // Only names that tie for the best fit stay, and distance decides among them.
  return all
    .filter((_named, i) => fits[i] === best)
    .sort((a, b) => distance(placeOf(a), near) - distance(placeOf(b), near))
    .slice(0, MAX_FOUND);
}

const asPlace = ([x, y]: number[]): Place => ({ x, y });

/** What a free text means: a parcel number, an address, else a town or a street. */
function locate(text: string, sources: string[], near: Place): Found[] {
  const county = sampleCounty();
  const hasParcels = sources.includes('PARCELS');
  // The whole text must be the number, with or without "apn" before it: "APN: 11-100-01" gives
  // "11-100-01".
  const number = /^(?:apn\s*:?\s*)?(\d{2,}-\d{3}-\d{2})$/i.exec(text.trim())?.[1];
  const parcels = hasParcels ? addressIndex(county, PARCELS)! : undefined;
  if (number && parcels) {
    const parcel = county.parcels.find((candidate) => candidate.number === number);
    // A number that no parcel has ends the search here; it is not tried as an address or a name.
    if (!parcel) return [];
    const address = `${parcel.houseNumber} ${parcel.street} ${parcel.town}`;
    // The index is searched by address, not by number, so the parcel's own address is looked up
    // around its own inner point. Other parcels may fit that address too, hence the filter by APN
    // after it.
    const entries = parcels.find(address, asPlace(innerPoint(parcel.shape)), MAX_FOUND, true);
    return entries.filter(({ row }) => row.APN === number).map(asParcel);
  }
  const addresses = parcels?.find(text, near, MAX_FOUND, true) ?? [];
  if (addresses.length) return addresses.map(asParcel);

  // A first word of digits alone is taken for a house number and dropped: "12 Oak" leaves one
  // word. Digits further on stay.
  const typed = wordsOf(text).filter((word, i) => i > 0 || !/^\d+$/.test(word));
  // The lengths differ only when a house number was dropped, and such a text is not looked up
  // among the towns.
  const isTown = typed.length === wordsOf(text).length;
  const towns = isTown
    ? bestNamed(county.towns, typed, near, (town) => ({ x: town.longitude, y: town.latitude }))
    : [];
  if (towns.length) {
    // The box reaches 0.01 degrees to each side: a town at longitude 10 and latitude 50 gets 9.99,
    // 49.99, 10.01, 50.01.
    return towns.map(({ name, longitude, latitude }) => ({
      source: 'BING',
      shape: pointShape(longitude, latitude),
      box: [longitude - TOWN_REACH, latitude - TOWN_REACH, longitude + TOWN_REACH, latitude + TOWN_REACH],
      fields: { ADDRESS: name, CITY: '', STATE: COUNTY.state, EntityType: 'PopulatedPlace' },
    }));
  }
  if (!sources.includes('STREET_CENTERLINE')) return [];
  const placeOf = ({ shape }: { shape: Shape }) => asPlace(innerPoint(shape));
  return bestNamed(county.streets, typed, near, placeOf).map(({ name, shape }) => ({
    source: 'STREET_CENTERLINE',
    shape,
    fields: { ADDRESS: name, STATE: COUNTY.state },
  }));
}

/** Keeps what lies in the area that the request may name. A constraint of the view has no meaning here. */
function inArea(request: ServiceRequest, found: Found[]): Found[] {
  const area = request.get('constraintGeo');
  if (!area) return found;
  const shapes = shapesFrom(area);
  const metres = bufferOf(request);
  // Lying within one of the shapes is enough.
  return found.filter(({ shape }) => shapes.some((other) => isWithin(shape, other, metres)));
}

/** Free text to places. One letter may be wrong. */
export const locateText: Page = (request) => {
  // Latitude comes first: "50,10,52,14" has its middle at x 12, y 51. Without a mapView the last
  // three are undefined, so isView is false and the county's middle is used.
  const [south, west, north, east] = (request.get('mapView') ?? '').split(',').map(Number);
  const isView = [south, west, north, east].every(Number.isFinite);
  const near = isView
    ? { x: (west + east) / 2, y: (south + north) / 2 }
    : { x: COUNTY.longitude, y: COUNTY.latitude };
  const sources = (request.get('resources') ?? 'PARCELS,STREET_CENTERLINE').toUpperCase().split(',');
  const found = inArea(request, locate(request.get('query') ?? '', sources, near));
  const rows = found.map(({ source, shape, box = shape.box, fields }) =>
    asTexts({
      DATASOURCE: source,
      ...fields,
      GEOMETRY: writeWkt(shape),
      xMin: box[0],
      yMin: box[1],
      xMax: box[2],
      yMax: box[3],
    }),
  );
  // No row gives null for Data. The total counts the rows given here, after the limit and the
  // area, and is written as text.
  return jsonAnswer({
    Response: {
      status: 'success',
      Results: { Data: rows.length ? { Row: oneOrList(rows) } : null, totalRecords: String(rows.length) },
    },
  });
};
