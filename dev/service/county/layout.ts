/*
 * Builds the county by cutting one large outline again and again until the pieces are small enough
 * to use. The river and the main roads cut first; then each piece is settled by recursion, into
 * town blocks with lots or into country with fields, depending on how far it lies from the nearest
 * town. All steps add to one shared layout and draw from one random sequence, so an added or moved
 * draw changes everything after it. Joining fields, bending the land and building houses come
 * last, in that order.
 */
import {
  chordOf,
  cutRing,
  distanceToRing,
  type Frame,
  frameOf,
  middleOf,
  type Ring,
  reversed,
  ringArea,
  rounded,
  shrunk,
  withSteps,
} from './plane.ts';
import { type Random, randomFrom } from './random.ts';

/**
 * Lays out an invented county: a river, main roads that meet in the old town, streets, blocks, lots with their
 * houses, and fields around. Land is laid out straight and convex, and bent at the end, so that streets curve
 * and the river winds, and neighbours still fit.
 */
export interface Layout {
  /** All coordinates are metres from the county's middle, x to the east, y to the north. */
  outline: Ring;
  towns: Town[];
  roads: Road[];
  blocks: Block[];
  waters: Water[];
  parcels: Parcel[];
}

export interface Town {
  x: number;
  y: number;
  radius: number;
}

export interface Road {
  rank: 'main' | 'collector' | 'street' | 'country';
  width: number;
  /**
   * Points as x and y in turn, as in rings, but open at the ends.
   */
  line: number[];
}

/** Built-up land between streets, or a green in town. */
export interface Block {
  ring: Ring;
  isGreen: boolean;
}

export interface Water {
  kind: 'river' | 'lake' | 'pond';
  ring: Ring;
}

export type LandUse = 'home' | 'shop' | 'public' | 'park' | 'vacant' | 'farm' | 'field' | 'meadow' | 'wood';

export interface Parcel {
  use: LandUse;
  /** One entry per part: the shell, then holes. */
  parts: Ring[][];
  /**
   * Stays empty until the land is bent.
   */
  buildings: Ring[];
}

const RIVER_WIDTH = 62;
/**
 * On each side of the river: with half the river's 62 metres, a bank reaches from 31 to 67 metres
 * off its middle line.
 */
const BANK_WIDTH = 36;
/** Largest stretch of country without a road through it, in square metres. */
const COUNTRY_SECTION = 620_000;

class Surveyor {
  readonly layout: Layout = { outline: [], towns: [], roads: [], blocks: [], waters: [], parcels: [] };
  private readonly random: Random;

  constructor(
    private readonly scale: number,
    seed: number,
  ) {
    this.random = randomFrom(seed);
  }

  survey(): Layout {
    const { layout, random, scale } = this;
    const corners = 11;
    for (let i = 0; i < corners; i++) {
      const angle = (i / corners) * 2 * Math.PI;
      // The narrow spread keeps the outline convex: two neighbours at 4900 span a chord that
      // passes some 4120 from the middle, still inside a corner at 4300. A wider spread or more
      // corners could dent it.
      const reach = random.between(4300, 4900) * scale;
      layout.outline.push(Math.cos(angle) * reach * 1.12, Math.sin(angle) * reach * 0.92);
    }
    // Needs the outline, and must come before any land is settled, since remoteness is measured
    // from the towns.
    this.placeTowns();

    const tilt = 0.16;
    // The unit vector across the river, which itself runs 0.16 radians off the x axis.
    const across = [-Math.sin(tilt), Math.cos(tilt)];
    const river = [120, -460];
    let pieces = this.takeRiver(layout.outline, river, across);
    // A point on each main road and its direction in degrees from east. Each road cuts all the
    // pieces that the ones before it left.
    for (const [x, y, degrees] of [
      [0, 0, 9],
      [-70, 30, 78],
      [60, -40, 133],
    ]) {
      const [dx, dy] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
      // Taken from the whole outline and not from the pieces, so that the road runs on across the
      // river.
      const chord = chordOf(layout.outline, x, y, dx, dy);
      if (chord) layout.roads.push({ rank: 'main', width: 17, line: chord });
      pieces = pieces.flatMap((piece) => this.divide(piece, x, y, dx, dy, 17));
    }
    for (const piece of pieces) this.settle(piece);
    this.joinFarms();
    this.bendLand();
    // Houses are fitted into the bent lots; placed earlier, they would have to be bent too.
    for (const parcel of layout.parcels) this.build(parcel);
    return layout;
  }

  private placeTowns(): void {
    const { towns } = this.layout;
    // First in the list, and at the middle, which is why the grid below leaves out its own middle.
    towns.push({ x: 0, y: 0, radius: 960 });
    if (this.scale === 1) {
      towns.push(
        { x: 2750, y: 1750, radius: 290 },
        { x: -2900, y: -1900, radius: 250 },
        { x: -2300, y: 2150, radius: 210 },
      );
      return;
    }
    // A big county for measurements: towns on a loose grid.
    const step = 5200;
    // At scale 2 this is floor(8000 / 5200) = 1, a grid of 3 by 3 with up to eight more towns.
    const reach = Math.floor((4000 * this.scale) / step);
    for (let i = -reach; i <= reach; i++) {
      for (let j = -reach; j <= reach; j++) {
        if (i === 0 && j === 0) continue;
        const x = i * step + this.random.between(-700, 700);
        const y = j * step + this.random.between(-700, 700);
        // Distance 0 means that the point lies within the outline; places outside get no town.
        if (distanceToRing(this.layout.outline, x, y) === 0) {
          towns.push({ x, y, radius: this.random.between(950, 1450) });
        }
      }
    }
  }

  /** Cuts out the river with green banks; answers the land on both sides. */
  private takeRiver(land: Ring, [x, y]: number[], [nx, ny]: number[]): Ring[] {
    // Keeps what lies between two parallel lines: cutRing keeps the side its normal points to, so
    // the second cut turns the normal round.
    const strip = (ring: Ring, from: number, to: number) =>
      cutRing(cutRing(ring, x + nx * from, y + ny * from, nx, ny), x + nx * to, y + ny * to, -nx, -ny);
    const half = RIVER_WIDTH / 2;
    const far = 1e6;
    this.layout.waters.push({ kind: 'river', ring: strip(land, -half, half) });
    for (const bank of [strip(land, half, half + BANK_WIDTH), strip(land, -half - BANK_WIDTH, -half)]) {
      const frame = frameOf(bank);
      // Pieces of equal length, none over 700 metres: a bank of 9000 metres gives 13 of about 692.
      const count = Math.ceil(frame.length / 700);
      for (let i = 0; i < count; i++) {
        const from = -frame.length / 2 + (i * frame.length) / count;
        const piece = sliceAlong(bank, frame, from, from + frame.length / count);
        if (piece.length) this.addParcel('meadow', piece);
      }
    }
    return [strip(land, half + BANK_WIDTH, far), strip(land, -far, -half - BANK_WIDTH)].filter(
      (ring) => ring.length,
    );
  }

  /** Both sides of a road through the ring. */
  private divide(ring: Ring, x: number, y: number, dx: number, dy: number, width: number): Ring[] {
    const [nx, ny] = [-dy, dx];
    // Each cut is moved half the width off the road's middle line, so the road's own strip belongs
    // to neither side. Remnants up to 120 square metres are dropped.
    const half = width / 2;
    return [
      cutRing(ring, x + nx * half, y + ny * half, nx, ny),
      cutRing(ring, x - nx * half, y - ny * half, -nx, -ny),
    ].filter((side) => side.length && ringArea(side) > 120);
  }

  /** How far out of town: 0 the middle, 1 the last houses; by the nearest corner of the land. */
  private remoteness(ring: Ring): number {
    let least = Infinity;
    const [mx, my] = middleOf(ring);
    for (const town of this.layout.towns) {
      const angle = Math.atan2(my - town.y, mx - town.x);
      // The edge of town is wavy, between 0.73 and 1.27 of the radius depending on the direction;
      // 960 gives about 700 to 1220 metres. The town's x shifts the waves, so towns differ in
      // outline.
      const edge = town.radius * (1 + 0.17 * Math.sin(3 * angle + town.x) + 0.1 * Math.sin(5 * angle + 1));
      least = Math.min(least, distanceToRing(ring, town.x, town.y) / edge);
    }
    return least;
  }

  /** Cuts land with streets until it is a block, or with country roads until it is a stretch of fields. */
  private settle(ring: Ring): void {
    const { random } = this;
    const frame = frameOf(ring);
    const area = ringArea(ring);
    // Ends the recursion for slivers, which become no parcel at all.
    if (area < 500 || frame.width < 12) return;
    const remoteness = this.remoteness(ring);
    if (remoteness > 1) {
      // The limit is drawn anew for each stretch, between 496,000 and 744,000 square metres, so
      // the stretches don't come out alike.
      if (area > COUNTRY_SECTION * random.between(0.8, 1.2)) {
        this.cutWithRoad(ring, frame, random.between(0.42, 0.58), random.between(-0.09, 0.09), 9, 'country');
      } else this.farm(ring, random.between(24_000, 130_000));
      return;
    }
    // The wanted block, in metres: smallest in the middle of town, larger towards its edge.
    const [length, width] = remoteness < 0.2 ? [92, 64] : remoteness < 0.55 ? [138, 76] : [196, 88];
    const long = frame.length / length;
    const short = frame.width / width;
    // A little over size still counts as one block. At remoteness 0.4, land of 150 by 80 metres
    // measures 1.09 by 1.05 blocks and is divided into lots.
    if (Math.max(long, short) <= 1.12) {
      this.plat(ring, frame, remoteness);
      return;
    }
    const rank = area > 260_000 ? 'collector' : 'street';
    const roadWidth = rank === 'collector' ? 14 : remoteness < 0.55 ? 10.5 : 11.5;
    const lean = random.between(-0.035, 0.035);
    if (long >= short) {
      // The cut falls on a whole share of the length, so that both sides can be cut into blocks of
      // like size. Land three blocks long is cut at 1/3 or 2/3, land two blocks long in the
      // middle.
      const pieces = Math.ceil(long / 1.05);
      const at = Math.round(pieces * random.between(0.4, 0.6)) / pieces || 0.5;
      this.cutWithRoad(ring, frame, at === 1 ? 0.5 : at, lean, roadWidth, rank);
    } else {
      // The frame turned by a quarter with its sides swapped: cutWithRoad cuts across the length,
      // and here the width has to be divided.
      const turned = { ...frame, dx: -frame.dy, dy: frame.dx, length: frame.width, width: frame.length };
      const pieces = Math.ceil(short / 1.05);
      const at = Math.round(pieces * 0.5) / pieces;
      this.cutWithRoad(ring, turned, at, lean, roadWidth, rank);
    }
  }

  /** Lays a road across the frame's length, `at` of the way along, and settles both sides. */
  private cutWithRoad(
    ring: Ring,
    frame: Frame,
    at: number,
    lean: number,
    width: number,
    rank: Road['rank'],
  ): void {
    // Measured from the frame's middle: 0.42 of 1000 metres lies 80 metres before it.
    const along = (at - 0.5) * frame.length;
    const x = frame.x + frame.dx * along;
    const y = frame.y + frame.dy * along;
    const [cos, sin] = [Math.cos(lean), Math.sin(lean)];
    // The direction across the frame, turned by the lean.
    const dx = -frame.dy * cos - frame.dx * sin;
    const dy = frame.dx * cos - frame.dy * sin;
    const chord = chordOf(ring, x, y, dx, dy);
    const sides = this.divide(ring, x, y, dx, dy, width);
    // A little longer than the land, to meet the middle of the roads at both ends.
    if (chord) {
      const reach = 6.5;
      this.layout.roads.push({
        rank,
        width,
        line: [chord[0] - dx * reach, chord[1] - dy * reach, chord[2] + dx * reach, chord[3] + dy * reach],
      });
    }
    // Each side is measured afresh, with its own frame and remoteness, so part of a piece of town
    // can turn out to be country.
    for (const side of sides) this.settle(side);
  }

  /** Divides a block into lots, back to back, or keeps it whole for a green, a school or a church. */
  private plat(ring: Ring, frame: Frame, remoteness: number): void {
    const { random, layout } = this;
    // One draw decides: below 0.045 a green, from there to 0.075 a yard with a public lot,
    // otherwise lots.
    const chance = random();
    const isGreen = chance < 0.045;
    layout.blocks.push({ ring, isGreen });
    if (isGreen) {
      const isPond = frame.width > 50 && random() < 0.6;
      const pond = rounded(shrunk(ring, random.between(0.3, 0.45)));
      if (isPond) layout.waters.push({ kind: 'pond', ring: pond });
      // The pond is a hole in the park, so no parcel covers the water.
      this.addParcel('park', ring, isPond ? [pond] : []);
      return;
    }
    if (chance < 0.075) {
      // A churchyard or schoolyard around a lot of its own.
      const inner = shrunk(ring, 0.42);
      // The hole and the public lot are the same ring, which leaves neither gap nor overlap
      // between them.
      this.addParcel('park', ring, [inner]);
      this.addParcel('public', inner);
      return;
    }
    // Up to 46 metres wide, the block keeps a single row, with lots that reach from street to
    // street.
    const rows = frame.width > 46 ? this.rowsOf(ring, frame) : [ring];
    const frontage = remoteness < 0.2 ? 13.5 : remoteness < 0.55 ? 17 : 23;
    for (const row of rows) {
      // Takes the block's direction instead of the row's own, so that the lots of both rows stand
      // parallel.
      const rowFrame = { ...frameOf(row), dx: frame.dx, dy: frame.dy };
      const [low, high] = extentAlong(row, frame.dx, frame.dy);
      let from = low;
      while (from < high) {
        const wide = random() < 0.08 ? 1.9 : 1;
        let to = from + frontage * wide * random.between(0.88, 1.16);
        // A short rest joins the last lot: with a frontage of 17, anything under 11.9 metres.
        if (high - to < frontage * 0.7) to = high;
        // The extent is measured from the origin of the coordinates, so the frame's middle must be
        // set to 0 here; otherwise sliceAlong would add it once more.
        const lot = sliceAlong(row, { ...rowFrame, x: 0, y: 0 }, from, to);
        // Moves on before the check below, because a skipped sliver would otherwise be cut again
        // without end.
        from = to;
        if (!lot.length || ringArea(lot) < 60) continue;
        const isShop = random() < (remoteness < 0.2 ? 0.62 : remoteness < 0.55 ? 0.1 : 0.02);
        this.addParcel(random() < 0.035 ? 'vacant' : isShop ? 'shop' : 'home', lot);
      }
    }
  }

  private rowsOf(ring: Ring, frame: Frame): Ring[] {
    // The line between the rows lies up to a twentieth of the width off the middle.
    const shift = this.random.between(-0.05, 0.05) * frame.width;
    const x = frame.x - frame.dy * shift;
    const y = frame.y + frame.dx * shift;
    return [cutRing(ring, x, y, -frame.dy, frame.dx), cutRing(ring, x, y, frame.dy, -frame.dx)].filter(
      (r) => r.length,
    );
  }

  /** Fields without roads between them; some with a farmstead inside, some wooded, one now and then a lake. */
  private farm(ring: Ring, wanted: number): void {
    const { random } = this;
    const area = ringArea(ring);
    const frame = frameOf(ring);
    // Halves the land until a piece is at most one and a half times the wanted size. Both halves
    // share one cutting line, so fields touch without a gap.
    if (area > wanted * 1.5) {
      const at = random.between(-0.1, 0.1) * frame.length;
      const lean = random.between(-0.12, 0.12);
      const nx = frame.dx * Math.cos(lean) - frame.dy * Math.sin(lean);
      const ny = frame.dx * Math.sin(lean) + frame.dy * Math.cos(lean);
      const x = frame.x + frame.dx * at;
      const y = frame.y + frame.dy * at;
      for (const side of [cutRing(ring, x, y, nx, ny), cutRing(ring, x, y, -nx, -ny)]) {
        // Each half gets a wanted size of its own, which makes field sizes drift apart as the
        // cutting goes on.
        if (side.length) this.farm(side, random.between(0.8, 1.25) * wanted);
      }
      return;
    }
    const [x, y] = middleOf(ring);
    // Depends only on the place and changes slowly, so fields close together get similar values
    // and woods form larger stretches. The sum lies between -3 and 3.
    const wildness = Math.sin(x / 870 + 1.3) + Math.sin(y / 640 - 0.6) + Math.sin((x + y) / 1130);
    if (wildness > 1.45 && area > 60_000 && random() < 0.3) {
      const lake = rounded(shrunk(ring, 0.74), 3);
      this.layout.waters.push({ kind: 'lake', ring: lake });
      this.addParcel('wood', ring, [lake]);
    } else if (wildness > 1.05) this.addParcel('wood', ring);
    else if (wildness < -1.5) this.addParcel('meadow', ring);
    else if (area > 26_000 && frame.width > 130 && random() < 0.42) {
      // The yard serves twice, as a hole in the field and as the farm's own parcel.
      const yard = this.farmstead(ring, frame);
      this.addParcel('field', ring, [yard]);
      this.addParcel('farm', yard);
    } else this.addParcel('field', ring);
  }

  private farmstead(ring: Ring, frame: Frame): Ring {
    const { random } = this;
    const [mx, my] = middleOf(ring);
    // The index of a corner's x, hence even: a ring of four corners gives 0, 2, 4 or 6. The yard
    // lies 0.42 of the way from the middle to that corner.
    const corner = Math.floor((random() * ring.length) / 2) * 2;
    const x = mx + (ring[corner] - mx) * 0.42;
    const y = my + (ring[corner + 1] - my) * 0.42;
    // Half the yard's sides, since the corners lie on both sides of its middle: the yard is 54 to
    // 72 metres long and 40 to 54 wide.
    const length = random.between(27, 36);
    const width = random.between(20, 27);
    const yard: Ring = [];
    for (const [a, b] of [
      [-1, -1],
      [1, -1],
      [1, 1],
      [-1, 1],
    ]) {
      yard.push(
        x + frame.dx * a * length - frame.dy * b * width,
        y + frame.dy * a * length + frame.dx * b * width,
      );
    }
    return yard;
  }

  private addParcel(use: LandUse, ring: Ring, holes: Ring[] = []): void {
    // Holes run the other way round than their shell.
    this.layout.parcels.push({ use, parts: [[ring, ...holes.map(reversed)]], buildings: [] });
  }

  /** Some farms own fields on both sides of a road: one parcel in several parts. */
  private joinFarms(): void {
    const { parcels } = this.layout;
    const fields = parcels.filter((parcel) => parcel.use === 'field');
    const gone = new Set<Parcel>();
    for (let i = 0; i + 7 < fields.length; i += 13) {
      const [ax, ay] = middleOf(fields[i].parts[0][0]);
      // Field 0 looks at fields 2 to 12, field 13 at 15 to 25. The ranges never overlap, so no
      // field is given away twice and none that takes another is itself removed.
      const other = fields.slice(i + 2, i + 13).find((field) => {
        const [bx, by] = middleOf(field.parts[0][0]);
        const isApart =
          distanceToRing(field.parts[0][0], ax, ay) > 150 &&
          !touches(fields[i].parts[0][0], field.parts[0][0]);
        return isApart && Math.hypot(ax - bx, ay - by) < 900;
      });
      if (!other) continue;
      fields[i].parts.push(...other.parts);
      // Its parts now belong to the first field; left in the list, the same land would appear
      // twice.
      gone.add(other);
    }
    this.layout.parcels = parcels.filter((parcel) => !gone.has(parcel));
  }

  private bendLand(): void {
    const { layout } = this;
    // Bending only moves points, so long edges first get more of them to follow the curve. Rings,
    // roads and town middles all go through the same bend, which keeps them in place to each
    // other.
    const bendRing = (ring: Ring) => bend(withSteps(withoutRepeats(ring), 55, true));
    layout.outline = bendRing(layout.outline);
    for (const road of layout.roads) road.line = bend(withSteps(road.line, 45, false));
    for (const block of layout.blocks) block.ring = bendRing(block.ring);
    for (const water of layout.waters) water.ring = bendRing(water.ring);
    for (const parcel of layout.parcels) parcel.parts = parcel.parts.map((rings) => rings.map(bendRing));
    for (const town of layout.towns) [town.x, town.y] = bend([town.x, town.y]);
  }

  /** Puts houses on a lot. */
  private build(parcel: Parcel): void {
    const { random } = this;
    // Only the first part's shell counts, so a field joined from several parts has no say here.
    const ring = parcel.parts[0][0];
    const frame = frameOf(ring);
    const add = (x: number, y: number, length: number, width: number, wing = 0) => {
      const house = houseAt(frame, x, y, length, width, wing);
      // Refuses a house with a corner outside the lot. The answer lets callers try a smaller one.
      for (let i = 0; i < house.length; i += 2)
        if (distanceToRing(ring, house[i], house[i + 1]) > 0) return false;
      parcel.buildings.push(house);
      return true;
    };
    const { length, width } = frame;
    if (parcel.use === 'home') {
      const depth = Math.min(length * 0.42, random.between(10, 14.5));
      const breadth = Math.min(width * 0.74, random.between(9, 14));
      // Moves the house towards one end, 4 to 7 metres from it: a lot 40 long, a house 12 deep and
      // a gap of 5 give 9 metres from the middle. On short lots it stays in the middle.
      const front = (random() < 0.5 ? -1 : 1) * Math.max(0, length / 2 - depth / 2 - random.between(4, 7));
      const wing = random() < 0.4 ? 0.55 : 0;
      // Each try is smaller and also nearer the middle.
      for (const shrink of [1, 0.8, 0.6])
        if (add(front * shrink, 0, depth * shrink, breadth * shrink, wing)) break;
      // A small outbuilding at the other end, on deep lots only.
      if (length > 32 && random() < 0.45) add(-front * 0.85, width * random.between(-0.2, 0.2), 4.5, 3.6);
    } else if (parcel.use === 'shop') {
      for (const shrink of [0.9, 0.78, 0.62])
        if (add(0, 0, length * shrink, width * shrink, random() < 0.3 ? 0.5 : 0)) break;
    } else if (parcel.use === 'public') {
      // The second building is tried only when the main one has found room.
      if (add(0, 0, length * 0.62, width * 0.4, 0.5)) add(length * 0.36, 0, width * 0.26, width * 0.26);
    } else if (parcel.use === 'farm') {
      add(-length * 0.24, width * 0.1, 17, 11, 0.5);
      add(length * 0.2, width * 0.22, 25, 12);
      add(length * 0.12, -width * 0.27, 14, 9);
    }
  }
}

/** Cuts through a corner leave it twice. */
function withoutRepeats(ring: Ring): Ring {
  const result: Ring = [];
  // Starts with the last point as the one before the first, so a repeat across the ring's end goes
  // as well. Points within 5 centimetres count as one.
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    if (Math.hypot(ring[i] - ring[j], ring[i + 1] - ring[j + 1]) > 0.05) result.push(ring[i], ring[i + 1]);
  }
  return result;
}

/** Slopes stay gentle, so that houses and corners keep their shape. */
function bend(line: number[]): number[] {
  const result = new Array<number>(line.length);
  for (let i = 0; i < line.length; i += 2) {
    const x = line[i];
    const y = line[i + 1];
    // Both results come from the old x and y, so a point shared by two neighbours lands on the
    // same spot for both. The origin moves to about (68, -47), and no point moves more than 121
    // metres in x or 144 in y.
    result[i] = x + 95 * Math.sin(y / 620 + 0.8) + 26 * Math.sin(y / 190 + x / 410);
    result[i + 1] = y + 120 * Math.sin(x / 690 - 0.4) + 24 * Math.sin(x / 205 - y / 460);
  }
  return result;
}

function extentAlong(ring: Ring, dx: number, dy: number): [number, number] {
  let low = Infinity;
  let high = -Infinity;
  for (let i = 0; i < ring.length; i += 2) {
    // Measured from the origin of the coordinates, not from the ring's middle. An empty ring
    // leaves low above high, so a loop from low to high doesn't run.
    const along = ring[i] * dx + ring[i + 1] * dy;
    low = Math.min(low, along);
    high = Math.max(high, along);
  }
  return [low, high];
}

/** The part of the ring between two distances along the frame's direction, measured from the frame's middle. */
function sliceAlong(ring: Ring, frame: Frame, from: number, to: number): Ring {
  const { x, y, dx, dy } = frame;
  const rest = cutRing(ring, x + dx * from, y + dy * from, dx, dy);
  return rest.length ? cutRing(rest, x + dx * to, y + dy * to, -dx, -dy) : rest;
}

function touches(a: Ring, b: Ring): boolean {
  // Checks the corners of both rings, since a corner of one can lie on a long edge of the other
  // that has no corner near it. Fields on two sides of a country road, 9 metres wide, don't touch.
  for (let i = 0; i < a.length; i += 2) if (distanceToRing(b, a[i], a[i + 1]) < 3) return true;
  for (let i = 0; i < b.length; i += 2) if (distanceToRing(a, b[i], b[i + 1]) < 3) return true;
  return false;
}

/** A house in the frame's directions; with a wing it is L-shaped, the wing's share of the length given. */
function houseAt(frame: Frame, x: number, y: number, length: number, width: number, wing: number): Ring {
  // With length 12, width 10 and wing 0.5, a is 6 and b is 5: one half keeps the full width, the
  // other ends at 0.75 instead of 5.
  const a = length / 2;
  const b = width / 2;
  const corners = wing
    ? [-a, -b, a, -b, a, b * 0.15, a - length * wing, b * 0.15, a - length * wing, b, -a, b]
    : [-a, -b, a, -b, a, b, -a, b];
  const ring: Ring = [];
  for (let i = 0; i < corners.length; i += 2) {
    // The shift is added before turning, so x and y count along and across the frame.
    const along = corners[i] + x;
    const across = corners[i + 1] + y;
    ring.push(frame.x + frame.dx * along - frame.dy * across, frame.y + frame.dy * along + frame.dx * across);
  }
  return ring;
}

/** Some 5,000 parcels by default; more make a bigger county with more towns. */
export function layOutCounty(wantedParcels = 5000, seed = 20): Layout {
  // Land grows with the square of the scale, hence the root: 45,200 parcels give scale 2. A scale
  // of exactly 1 also selects the fixed towns.
  return new Surveyor(wantedParcels > 6000 ? Math.sqrt(wantedParcels / 11_300) : 1, seed).survey();
}
