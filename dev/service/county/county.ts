/*
 * Turns the flat layout, in metres, into shapes in degrees and gives streets, towns, waters and
 * parcels their names and numbers. Streets keep the order of the layout's roads, so the road index
 * that the finder returns also picks the street's name. A parcel's address comes from the middle
 * of its first shell: the nearest road gives street and house number, the nearest town the town.
 * Distances are measured in metres, before anything is put on the globe.
 */
import { areaShape, type Box, boxesMeet, lineShape, type Shape } from '../shapes.ts';
import { type LandUse, layOutCounty, type Road, type Water } from './layout.ts';
import { COUNTY, streetNamer, TOWN_NAMES } from './names.ts';
import { middleOf, type Ring } from './plane.ts';
import { randomFrom } from './random.ts';

/** The sample county on the globe, with names and addresses. It never changes; the tables start from it. */
export interface County {
  outline: Shape;
  /**
   * The place is in degrees, but the radius stays in metres.
   */
  towns: { name: string; longitude: number; latitude: number; radius: number }[];
  streets: { name: string; rank: Road['rank']; width: number; shape: Shape }[];
  blocks: { isGreen: boolean; shape: Shape }[];
  waters: { name: string; kind: Water['kind']; shape: Shape }[];
  parcels: CountyParcel[];
}

export interface CountyParcel {
  number: string;
  use: LandUse;
  shape: Shape;
  buildings: Shape[];
  street: string;
  houseNumber: number;
  town: string;
}

const METRES_NORTH = 110_990;
/**
 * A degree of longitude shrinks with the cosine of the latitude. One value serves the whole
 * county, so straight lines stay straight.
 */
const METRES_EAST = 111_320 * Math.cos((COUNTY.latitude * Math.PI) / 180);

function onGlobe(line: number[], isClosed: boolean): number[] {
  const result: number[] = [];
  for (let i = 0; i < line.length; i += 2) {
    result.push(COUNTY.longitude + line[i] / METRES_EAST, COUNTY.latitude + line[i + 1] / METRES_NORTH);
  }
  // Repeats the first point to close the ring: four corners, eight numbers, become ten.
  if (isClosed) result.push(result[0], result[1]);
  return result;
}

const areaOnGlobe = (parts: Ring[][]) =>
  areaShape(parts.map((rings) => rings.map((ring) => onGlobe(ring, true))));

/** Finds the nearest road, and how far along it a point lies; looks only at roads in the squares around. */
class RoadFinder {
  /**
   * Pieces of road by square. Each piece is filed once, under the square of its middle, and "from"
   * is the length of road before it.
   */
  private readonly squares = new Map<
    string,
    { road: number; from: number; ax: number; ay: number; bx: number; by: number }[]
  >();
  private readonly size = 140;

  constructor(roads: Road[]) {
    roads.forEach(({ line }, road) => {
      let from = 0;
      for (let i = 0; i + 3 < line.length; i += 2) {
        const piece = { road, from, ax: line[i], ay: line[i + 1], bx: line[i + 2], by: line[i + 3] };
        const key = this.keyOf((piece.ax + piece.bx) / 2, (piece.ay + piece.by) / 2);
        const square = this.squares.get(key);
        if (square) square.push(piece);
        else this.squares.set(key, [piece]);
        from += Math.hypot(piece.bx - piece.ax, piece.by - piece.ay);
      }
    });
  }

  private keyOf(x: number, y: number): string {
    return `${Math.floor(x / this.size)},${Math.floor(y / this.size)}`;
  }

  nearest(x: number, y: number): { road: number; along: number; isLeft: boolean } {
    let best = { road: 0, along: 0, isLeft: false };
    let nearest = Infinity;
    // Looks at 3 by 3 squares first, then 7 by 7 and so on, and stops at the first reach that
    // finds a piece. If none does, road 0 at its start is the answer.
    for (let reach = 1; reach < 20 && nearest === Infinity; reach += 2) {
      for (let i = -reach; i <= reach; i++) {
        for (let j = -reach; j <= reach; j++) {
          for (const piece of this.squares.get(this.keyOf(x + i * this.size, y + j * this.size)) ?? []) {
            const dx = piece.bx - piece.ax;
            const dy = piece.by - piece.ay;
            // The share of the piece at which the point's foot lies, held between its ends; "|| 1"
            // keeps a piece without length from dividing by zero. For a piece from (0, 0) to (40,
            // 0) and the point (10, 5), t is 0.25, the distance 5, and the point lies on the left.
            const t = Math.min(
              1,
              Math.max(0, ((x - piece.ax) * dx + (y - piece.ay) * dy) / (dx * dx + dy * dy || 1)),
            );
            const distance = Math.hypot(x - piece.ax - dx * t, y - piece.ay - dy * t);
            if (distance >= nearest) continue;
            nearest = distance;
            const isLeft = dx * (y - piece.ay) - dy * (x - piece.ax) > 0;
            best = { road: piece.road, along: piece.from + Math.hypot(dx, dy) * t, isLeft };
          }
        }
      }
    }
    return best;
  }
}

export function surveyCounty(wantedParcels?: number): County {
  const layout = layOutCounty(wantedParcels);
  const random = randomFrom(77);
  const nameStreet = streetNamer(random);
  const streets = layout.roads.map(({ rank, width, line }) => ({
    name: nameStreet(rank),
    rank,
    width,
    shape: lineShape(onGlobe(line, false)),
  }));
  const towns = layout.towns.map(({ x, y, radius }, i) => {
    const [longitude, latitude] = onGlobe([x, y], false);
    // When the list is used up it starts again with a number: the first town after the last name
    // gets the first name and a 2.
    const name =
      TOWN_NAMES[i] ?? `${TOWN_NAMES[i % TOWN_NAMES.length]} ${Math.floor(i / TOWN_NAMES.length) + 1}`;
    return { name, longitude, latitude, radius, x, y };
  });
  const finder = new RoadFinder(layout.roads);
  const taken = new Set<string>();
  const parcels = layout.parcels.map((parcel, i): CountyParcel => {
    const [x, y] = middleOf(parcel.parts[0][0]);
    const { road, along, isLeft } = finder.nearest(x, y);
    // Numbers grow by 2 for every 8 metres, even on the right and odd on the left: 50 metres along
    // gives 112 or 113. A taken number moves on by 2, which keeps its side.
    let houseNumber = 100 + Math.round(along / 8) * 2 + (isLeft ? 1 : 0);
    while (taken.has(`${road}/${houseNumber}`)) houseNumber += 2;
    taken.add(`${road}/${houseNumber}`);
    let town = towns[0];
    let nearest = Infinity;
    for (const other of towns) {
      // Measured in radii, so a large town reaches further: 1900 metres from a radius of 960
      // counts as nearer than 600 metres from one of 290.
      const distance = Math.hypot(other.x - x, other.y - y) / other.radius;
      if (distance < nearest) {
        nearest = distance;
        town = other;
      }
    }
    // The index splits into groups of 800 and of 20, so no two parcels share a number: index 823
    // becomes 12-101-04.
    return {
      number: [Math.floor(i / 800) + 11, Math.floor((i % 800) / 20) + 100, (i % 20) + 1]
        .map((part, k) => String(part).padStart(k === 1 ? 3 : 2, '0'))
        .join('-'),
      use: parcel.use,
      shape: areaOnGlobe(parcel.parts),
      buildings: parcel.buildings.map((ring) => areaOnGlobe([[ring]])),
      street: streets[road].name,
      houseNumber,
      town: town.name,
    };
  });
  // Counts lakes only, so rivers and ponds in between use up no name.
  let lakes = 0;
  return {
    outline: areaOnGlobe([[layout.outline]]),
    towns,
    streets,
    blocks: layout.blocks.map(({ isGreen, ring }) => ({ isGreen, shape: areaOnGlobe([[ring]]) })),
    waters: layout.waters.map(({ kind, ring }) => ({
      kind,
      name: kind === 'river' ? COUNTY.river : kind === 'lake' ? `${LAKES[lakes++ % LAKES.length]} Mere` : '',
      shape: areaOnGlobe([[ring]]),
    })),
    parcels,
  };
}

const LAKES = ['Hern', 'Little Hern', 'Tarn', 'Silver', 'Osier', 'Long', 'Heron', 'Widow’s', 'Glass'];

/** The entries whose shape meets the box. Hot for a big county: one pass over plain boxes. */
export function entriesIn<Entry extends { shape: Shape }>(entries: Entry[], box: Box): Entry[] {
  const found: Entry[] = [];
  // Only the boxes are compared, so an entry can be found though its shape itself stays outside.
  for (const entry of entries) if (boxesMeet(entry.shape.box, box)) found.push(entry);
  return found;
}
