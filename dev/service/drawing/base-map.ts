/*
 * Draws the ground beneath the data layers, and the names above it, as SVG text for one frame.
 * Each drawing fetches the county's entries around the frame with some margin, turns them into
 * path strings in pixels and joins them from back to front, so the order of the pieces is the
 * order of painting. Zoom levels decide which details appear. Nothing is kept between calls:
 * colours, trees and places of names are worked out from parcel numbers, grid positions and whole
 * lines, not from what else the frame shows.
 */
import { type County, type CountyParcel, entriesIn } from '../county/county.ts';
import { type Box, isInRings, type Shape } from '../shapes.ts';
import { encodeXml } from '../xml.ts';
import { boxAround, type Frame, pathOf, pathOfPoints, pixelX, pixelY, svg } from './frame.ts';

/** What lies below all layers: the county as a road map or seen from above, and names as an overlay. */
export type BaseMap = 'road' | 'aerial' | 'labels' | 'flood';

/** The same pictures as layers of the service, for zoom levels that the map control has none for. */
export const IMAGERY: ReadonlyMap<string, BaseMap[]> = new Map([
  ['mx.base.bing.roads', ['road', 'labels']],
  ['mx.base.bing.aerial', ['aerial']],
  ['mx.base.bing.hybrid', ['aerial', 'labels']],
]);

/** Several kinds on top of each other in one picture. */
export function drawImagery(county: County, kinds: BaseMap[], frame: Frame): string {
  // The kinds are painted in the order given. Road and aerial pictures start with a rectangle over
  // the full frame, so they must come before the labels.
  return svg(frame, kinds.map((kind) => drawBaseMap(county, kind, frame)).join(''));
}

/**
 * Whatever is not named here is drawn as the aerial picture, so a new kind needs a case of its
 * own.
 */
export function drawBaseMap(county: County, kind: BaseMap, frame: Frame): string {
  if (kind === 'labels') return drawNames(county, frame);
  if (kind === 'flood') return drawFloodZone(county, frame);
  return kind === 'road' ? drawRoadMap(county, frame) : drawAerial(county, frame);
}

/** One path for all shapes of a look: a tile has few elements, however many parcels it shows. */
function paths(frame: Frame, shapes: Iterable<Shape>, look: string): string {
  let path = '';
  for (const shape of shapes) path += pathOf(frame, shape);
  // Without shapes the result is an empty string, which callers can join in without leaving an
  // empty element.
  return path && `<path d="${path}" ${look}/>`;
}

const shapesOf = (entries: { shape: Shape }[]) => entries.map((entry) => entry.shape);

/**
 * Also the order of painting: where streets cross, the later rank covers the earlier one.
 */
const STREET_ORDER = ['country', 'street', 'collector', 'main'] as const;

/** A road is as wide as on the ground, and never too thin to see. */
const LEAST_WIDTHS = { country: 0.8, street: 0.6, collector: 1.3, main: 2.6 };

/** From which zoom level a street is drawn. */
const FIRST_ZOOM = { country: 12, street: 13.5, collector: 12, main: 8 };

interface StreetLook {
  edge: string;
  fill: Record<(typeof STREET_ORDER)[number], string>;
  /**
   * Added to the width of the street as a whole, so 1.6 shows 0.8 pixels on either side. With 0
   * there are no edges.
   */
  edgeWidth: number;
}

function drawStreets(county: County, frame: Frame, look: StreetLook): string {
  const near = entriesIn(county.streets, boxAround(frame, 30));
  // Edges and fills are gathered apart and all edges go below all fills. Otherwise the edge of one
  // street would cut across another at a crossing.
  let edges = '';
  let fills = '';
  for (const rank of STREET_ORDER) {
    if (frame.zoom < FIRST_ZOOM[rank]) continue;
    const streets = near.filter((street) => street.rank === rank);
    // The first street found sets the width for its whole rank. One 10 metres wide at 0.5 pixels
    // per metre gives 10 * 0.72 * 0.5 = 3.6 pixels; at 0.1 it would be 0.72, and a main street is
    // then drawn at its least width, 2.6.
    const narrow = Math.max(LEAST_WIDTHS[rank], (streets[0]?.width ?? 0) * 0.72 * frame.pixelsPerMetre);
    const width = Math.round(narrow * 10) / 10;
    const path = pathOf(frame, {
      kind: 'line',
      parts: streets.flatMap((street) => street.shape.parts),
      box: frame.box,
    });
    if (!path) continue;
    const line = 'fill="none" stroke-linecap="round" stroke-linejoin="round"';
    if (look.edgeWidth && frame.zoom >= 14) {
      edges += `<path d="${path}" ${line} stroke="${look.edge}" stroke-width="${width + look.edgeWidth}"/>`;
    }
    fills += `<path d="${path}" ${line} stroke="${look.fill[rank]}" stroke-width="${width}"/>`;
  }
  return edges + fills;
}

const ROAD_COLOURS: Record<CountyParcel['use'], string> = {
  home: '#f3efe6',
  shop: '#f6e7dc',
  public: '#ebe4f1',
  park: '#cfe8bd',
  vacant: '#f3efe6',
  farm: '#efe6d2',
  field: '#f1f2e3',
  meadow: '#dcedc8',
  wood: '#c3deb0',
};

/**
 * Homes, vacant lots and fields are not painted on their own. The blocks are filled with the
 * colour of homes, which vacant lots share, and the county's outline is filled with the colour of
 * fields. A change of one of these colours has to be made in both places.
 */
function drawRoadMap(county: County, frame: Frame): string {
  const near = boxAround(frame, 8);
  const parcels = entriesIn(county.parcels, near);
  // The stroke has the colour of the fill, so that no thin seams show between neighbouring
  // parcels.
  const land = (use: CountyParcel['use']) =>
    paths(
      frame,
      shapesOf(parcels.filter((parcel) => parcel.use === use)),
      `fill="${ROAD_COLOURS[use]}" stroke="${ROAD_COLOURS[use]}" fill-rule="evenodd"`,
    );
  const blocks = shapesOf(entriesIn(county.blocks, near).filter((block) => !block.isGreen));
  const waters = shapesOf(entriesIn(county.waters, near));
  const buildings =
    frame.zoom >= 16
      ? paths(
          frame,
          parcels.flatMap((parcel) => parcel.buildings),
          'fill="#ddd3c3" stroke="#c9bda9" stroke-width=".6"',
        )
      : '';
  // Waters come after the land and streets come last, so a road that crosses a river stays whole.
  return svg(
    frame,
    [
      `<rect width="100%" height="100%" fill="#e9ebe0"/>`,
      paths(
        frame,
        [county.outline],
        'fill="#f1f2e3" stroke="#b9b29a" stroke-width="1.5" stroke-dasharray="7 4"',
      ),
      land('wood'),
      land('meadow'),
      paths(frame, blocks, `fill="${ROAD_COLOURS.home}" stroke="#e2dccd" stroke-width=".8"`),
      frame.zoom >= 14 ? land('shop') + land('public') + land('farm') : '',
      land('park'),
      paths(frame, waters, 'fill="#a5cfe6" stroke="#86b8d3" stroke-width=".8"'),
      buildings,
      drawStreets(county, frame, {
        edge: '#cdc5b4',
        edgeWidth: 1.6,
        fill: { country: '#ffffff', street: '#ffffff', collector: '#fff3cf', main: '#fbd58a' },
      }),
    ].join(''),
  );
}

// Seen from above.

/** Crops differ from field to field: a colour by the parcel's number. */
const CROPS = ['#a9a36a', '#8f9f58', '#b8a873', '#7f9650', '#9c8c5c', '#a3ad66', '#c0b27f', '#869a5c'];
const HOME = '#7f9560';
const ROOFS = ['#a8705a', '#8d6353', '#9a8f86', '#b5806a', '#7d7873', '#a39a8f'];

/**
 * Turns a text into a whole number that is the same on each run; callers take its remainder to
 * choose from a list. The shift by 13 mixes high bits into the low ones, and Math.abs matters
 * because a negative remainder would miss the list. For "A": 7 * 31 + 65 = 282, and 282 % 8 picks
 * entry 2.
 */
function hashOf(text: string): number {
  let hash = 7;
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) | 0;
  return Math.abs(hash ^ (hash >>> 13));
}

/**
 * Groups come out in the order in which their keys first appear. keyOf runs twice for the first
 * entry of a group, so it must give the same key both times.
 */
function groupBy<Entry, Key>(entries: Iterable<Entry>, keyOf: (entry: Entry) => Key): Map<Key, Entry[]> {
  const groups = new Map<Key, Entry[]>();
  for (const entry of entries) {
    const group = groups.get(keyOf(entry));
    if (group) group.push(entry);
    else groups.set(keyOf(entry), [entry]);
  }
  return groups;
}

function drawAerial(county: County, frame: Frame): string {
  const near = boxAround(frame, 20);
  const parcels = entriesIn(county.parcels, near);
  const byUse = groupBy(parcels, (parcel) => parcel.use);
  const land = (use: CountyParcel['use'], colour: string) =>
    paths(frame, shapesOf(byUse.get(use) ?? []), `fill="${colour}" stroke="${colour}" fill-rule="evenodd"`);
  // Fields are gathered by crop colour, which makes one path for each colour instead of one for
  // each field.
  const fields = [
    ...groupBy(byUse.get('field') ?? [], (parcel) => CROPS[hashOf(parcel.number) % CROPS.length]),
  ]
    .map(([colour, group]) => {
      const shapes = shapesOf(group);
      const hedge = frame.zoom >= 14 ? 'stroke="#6f7f48" stroke-width="1.2"' : '';
      // One of 0, 30, 60, 90, 120 or 150, the same for all fields of a colour. The patterns below
      // must offer each of these angles, since the fill refers to them by id.
      const angle = (hashOf(colour) % 6) * 30;
      const furrows =
        frame.zoom >= 15 ? paths(frame, shapes, `fill="url(#f${angle})" fill-rule="evenodd"`) : '';
      return paths(frame, shapes, `fill="${colour}" fill-rule="evenodd" ${hedge}`) + furrows;
    })
    .join('');
  // Furrows are 7 metres apart but at least 3 pixels: 0.5 pixels per metre gives 3.5, and 0.2
  // gives 3 instead of 1.4.
  const gap = Math.max(3, 7 * frame.pixelsPerMetre);
  const furrows = [0, 30, 60, 90, 120, 150]
    .map(
      (angle) =>
        `<pattern id="f${angle}" width="${gap}" height="${gap}" patternUnits="userSpaceOnUse" patternTransform="translate(${-frame.left % 4096} ${-frame.top % 4096}) rotate(${angle})"><path d="M0 0h${gap}" stroke="#4d5527" stroke-opacity=".16" stroke-width="${gap / 2}"/></pattern>`,
    )
    .join('');
  const waters = shapesOf(entriesIn(county.waters, near));
  // Switches two things together: from zoom 15 on the home parcels bring their own green and the
  // blocks take another; below that the blocks wear the green of homes.
  const hasGardens = frame.zoom >= 15;
  return svg(
    frame,
    [
      '<rect width="100%" height="100%" fill="#87915e"/>',
      paths(frame, [county.outline], 'fill="#8f9862"'),
      fields,
      land('meadow', '#7f9a56'),
      land('wood', '#4c6a3c'),
      // From far, the gardens of a block are one green.
      paths(frame, shapesOf(entriesIn(county.blocks, near)), `fill="${hasGardens ? '#7d8f5e' : HOME}"`),
      hasGardens ? land('home', HOME) : '',
      land('vacant', '#a09a72'),
      land('shop', '#a5a199'),
      land('public', '#98a07c'),
      land('farm', '#a3946c'),
      land('park', '#6d9150'),
      paths(frame, waters, 'fill="#3f6470" stroke="#5d7a5c" stroke-width="1.4"'),
      drawStreets(county, frame, {
        edge: '#8b8f7a',
        edgeWidth: 1.2,
        fill: { country: '#b9ad8d', street: '#9b9b95', collector: '#a3a39d', main: '#aeada6' },
      }),
      frame.zoom >= 14.5 ? drawRoofs(parcels, frame) : '',
      frame.zoom >= 15.5 ? drawTrees(parcels, frame) : '',
    ].join(''),
    frame.zoom >= 15 ? furrows : '',
  );
}

function drawRoofs(parcels: CountyParcel[], frame: Frame): string {
  // The colour hangs on the parcel's number, so a house and its shed on one parcel have the same
  // roof.
  const roofs = groupBy(
    parcels.flatMap((parcel) => parcel.buildings.map((shape) => ({ shape, parcel }))),
    ({ parcel }) => ROOFS[hashOf(parcel.number) % ROOFS.length],
  );
  const all = [...roofs.values()].flatMap(shapesOf);
  // Shadows fall 2.6 metres to the right and down, at most 7 pixels: 2 pixels per metre gives 5.2,
  // and 3 would give 7.8 and is cut to 7.
  const height = Math.min(7, 2.6 * frame.pixelsPerMetre);
  // All shadows are one path below all roofs, so none falls on a neighbour's roof and overlapping
  // ones do not add up to a darker patch.
  const shadow =
    frame.zoom >= 16
      ? `<g transform="translate(${height} ${height})">${paths(frame, all, 'fill="#2c3322" fill-opacity=".38"')}</g>`
      : '';
  const tops = [...roofs]
    .map(([colour, group]) => paths(frame, shapesOf(group), `fill="${colour}"`))
    .join('');
  return shadow + tops + (frame.zoom >= 17 ? drawRidges(all, frame) : '');
}

/** The side of a roof that lies away from the sun is darker. */
function drawRidges(roofs: Shape[], frame: Frame): string {
  let path = '';
  for (const { parts } of roofs) {
    const ring = parts[0][0];
    // Ten numbers are five points: four corners and the point that closes the ring. Roofs of
    // another form get no ridge.
    if (ring.length !== 10) continue;
    const [ax, ay, bx, by, cx, cy, dx, dy] = ring.map((value, i) =>
      i % 2 ? pixelY(frame, value) : pixelX(frame, value),
    );
    const isLong = Math.hypot(bx - ax, by - ay) >= Math.hypot(cx - bx, cy - by);
    // The half between one long side and the middle line. For corners (0,0), (20,0), (20,10),
    // (0,10) the first side is the long one, and the half is (0,0), (20,0), (20,5), (0,5).
    const half = isLong
      ? [ax, ay, bx, by, (bx + cx) / 2, (by + cy) / 2, (ax + dx) / 2, (ay + dy) / 2]
      : [bx, by, cx, cy, (cx + dx) / 2, (cy + dy) / 2, (ax + bx) / 2, (ay + by) / 2];
    path += pathOfPoints(half, 10, true);
  }
  return path && `<path d="${path}" fill="#20180f" fill-opacity=".17"/>`;
}

/**
 * Length of a degree of latitude. A degree of longitude is shorter by the cosine of the latitude,
 * which the tree grid allows for with its stretch.
 */
const METRES_PER_DEGREE = 111_320;

/**
 * Trees stand on a grid over the whole world, each moved a little from its place, wherever the land has trees. All of
 * a kind are the round ends of one dotted line.
 */
function drawTrees(parcels: CountyParcel[], frame: Frame): string {
  // Half the spacing from zoom 17 on means four times as many places on the same land.
  const spacing = frame.zoom >= 17 ? 9 : 18;
  const size = Math.round(frame.pixelsPerMetre * spacing * 9) / 10;
  const crowns: number[] = [];
  // The latitude is rounded to a whole degree so that nearby frames get the same stretch. With the
  // exact value each row of tiles would have its own grid, and trees would be cut at the seams.
  const stretch = Math.cos((Math.round(frame.box[1]) * Math.PI) / 180);
  const stepX = spacing / METRES_PER_DEGREE / stretch;
  const stepY = spacing / METRES_PER_DEGREE;
  // The margin is as wide as a crown, so trees that stand just outside still reach into the
  // picture.
  const [west, south, east, north] = boxAround(frame, size);
  for (const parcel of parcels) {
    const density = TREES[parcel.use];
    if (!density) continue;
    const box: Box = [
      Math.max(west, parcel.shape.box[0]),
      Math.max(south, parcel.shape.box[1]),
      Math.min(east, parcel.shape.box[2]),
      Math.min(north, parcel.shape.box[3]),
    ];
    // Counts grid steps from longitude and latitude 0, not from the parcel, so each frame finds
    // the same trees. It begins at or before the edge because trees are moved only east and north
    // of their grid place.
    for (let i = Math.floor(box[0] / stepX); i * stepX <= box[2]; i++) {
      for (let j = Math.floor(box[1] / stepY); j * stepY <= box[3]; j++) {
        // One number made from the grid place decides everything about its tree. The remainder by
        // 997 tells whether it stands: at a density of 0.85 those up to 847 do. Other bits move it
        // by up to 63/90 of a step; 45 in the x bits is half a step.
        const chance = (Math.imul(i, 73856093) ^ Math.imul(j, 19349663)) >>> 0;
        if ((chance % 997) / 997 > density) continue;
        const x = (i + ((chance >>> 8) % 64) / 90) * stepX;
        const y = (j + ((chance >>> 15) % 64) / 90) * stepY;
        // Tested after the move, which may have carried the tree over the boundary or onto a
        // building.
        if (!isOpenLand(parcel, x, y)) continue;
        crowns.push(pixelX(frame, x), pixelY(frame, y));
      }
    }
  }
  if (!crowns.length) return '';
  const dots = (shift: number) => {
    let path = '';
    for (let i = 0; i < crowns.length; i += 2) {
      // A line of no length with round ends shows as a dot as wide as the stroke, so two rounded
      // numbers are enough for each tree.
      path += `M${Math.round(crowns[i] + shift)} ${Math.round(crowns[i + 1] + shift)}h0`;
    }
    return path;
  };
  const look = (colour: string, width: number, opacity = 1) =>
    `stroke="${colour}" stroke-width="${Math.round(width * 10) / 10}" stroke-opacity="${opacity}"`;
  // The same dots are painted up to three times: a shadow moved right and down, the crown, and
  // from zoom 16.5 a smaller light spot moved left and up.
  const lift = size * 0.14;
  return `<g fill="none" stroke-linecap="round"><path d="${dots(lift)}" ${look('#1d2a17', size, 0.4)}/><path d="${dots(0)}" ${look('#47693a', size)}/>${
    frame.zoom >= 16.5 ? `<path d="${dots(-lift)}" ${look('#5f8449', size * 0.55)}/>` : ''
  }</g>`;
}

/**
 * The share of grid places that carry a tree, from 0 to 1. Uses that are not listed have none.
 */
const TREES: Partial<Record<CountyParcel['use'], number>> = {
  wood: 0.85,
  park: 0.22,
  home: 0.13,
  farm: 0.16,
  public: 0.1,
  meadow: 0.06,
};

function isOpenLand({ shape, buildings }: CountyParcel, x: number, y: number): boolean {
  if (!shape.parts.some((rings) => isInRings(rings, x, y))) return false;
  const room = 2.5 / METRES_PER_DEGREE;
  // Compares with the box of a building, not its outline, so a building that stands askew also
  // keeps the corners of its box free.
  return buildings.every(
    ({ box }) => x < box[0] - room || x > box[2] + room || y < box[1] - room || y > box[3] + room,
  );
}

/** Land that a high river reaches: tiles as another organisation would offer them. */
function drawFloodZone(county: County, frame: Frame): string {
  // The stroke is 170 metres wide and centred on the river's outline, so the zone reaches 85
  // metres beyond it.
  const reach = 170 * frame.pixelsPerMetre;
  const rivers = entriesIn(county.waters, boxAround(frame, reach)).filter((water) => water.kind === 'river');
  const path = rivers.map((river) => pathOf(frame, river.shape, reach + 10)).join('');
  const look = `stroke="#3b82c4" stroke-width="${Math.round(reach)}" stroke-linejoin="round" fill="#3b82c4"`;
  // The opacity belongs to the whole element: stroke and fill overlap along the bank, and with
  // opacities of their own that strip would be darker.
  return svg(frame, path && `<path d="${path}" ${look} opacity=".22"/>`);
}

// Names.

interface Name {
  text: string;
  x: number;
  y: number;
  size: number;
  /**
   * In degrees, clockwise on the screen; a name without it stands level.
   */
  angle?: number;
  look: string;
}

function drawNames(county: County, frame: Frame): string {
  const names: Name[] = [];
  const { zoom } = frame;
  for (const town of county.towns) {
    // Names of towns vanish close up, where those of streets take over, and below zoom 9.
    if (zoom > (town.radius > 500 ? 15 : 15.6) || zoom < 9) continue;
    const size = Math.round((town.radius > 500 ? 17 : 12.5) + Math.max(0, zoom - 12) * 1.5);
    const look = 'font-weight="600" fill="#3b3a34"';
    names.push({
      text: town.name,
      x: pixelX(frame, town.longitude),
      y: pixelY(frame, town.latitude),
      size,
      look,
    });
  }
  for (const water of entriesIn(county.waters, boxAround(frame, 120))) {
    const [west, south, east, north] = water.shape.box;
    // Width of the water in pixels. A name of 10 letters at size 12 needs at least 60, or it is
    // left out.
    const width = ((east - west) / 360) * frame.world;
    const size = water.kind === 'river' ? 13 : 12;
    if (!water.name || width < water.name.length * size * 0.5) continue;
    const look = 'font-style="italic" fill="#2f6d8c"';
    if (water.kind === 'lake') {
      names.push({
        text: water.name,
        x: pixelX(frame, (west + east) / 2),
        y: pixelY(frame, (south + north) / 2),
        size,
        look,
      });
    } else if (zoom >= 13) {
      // The first half of the ring is taken as one bank, so that the name does not run back along
      // the other. The count stays even to keep x and y together: 22 numbers give 10, which are
      // five points.
      const bank = water.shape.parts[0][0];
      names.push(
        ...alongLine(frame, bank.slice(0, Math.floor(bank.length / 4) * 2), water.name, size, 700, look),
      );
    }
  }
  const least = { main: 13.5, collector: 15, street: 16, country: 15 };
  // The deepest tiles are shown at half their size on dense screens.
  const growth = Math.max(0, Math.min(3, zoom - 17)) + Math.max(0, zoom - 19) * 5;
  for (const street of entriesIn(county.streets, boxAround(frame, 150))) {
    if (zoom < least[street.rank]) continue;
    // At zoom 20 the growth is 3 + 5, so a main street is written at 20.5 and others at 19.
    const size = (street.rank === 'main' ? 12.5 : 11) + growth;
    const look = `fill="#4a463c"${street.rank === 'main' ? ' font-weight="600"' : ''}`;
    names.push(...alongLine(frame, street.shape.parts[0][0], street.name, size, 520, look));
  }
  const text = names
    .map(({ text, x, y, size, angle, look }) => {
      const turn = angle ? ` rotate(${angle.toFixed(1)})` : '';
      return `<text transform="translate(${x.toFixed(1)} ${y.toFixed(1)})${turn}" dy=".35em" font-size="${size}" ${look}>${encodeXml(text)}</text>`;
    })
    .join('');
  return svg(
    frame,
    text &&
      `<g font-family="system-ui, 'Noto Sans', 'DejaVu Sans', sans-serif" text-anchor="middle" stroke="#fffdf6" stroke-width="3" stroke-linejoin="round" paint-order="stroke">${text}</g>`,
  );
}

/**
 * Places for a name along a line, the same in every picture that shows the line: they are measured along the whole
 * line in pixels of the zoom level. The name stands where the line is straight enough.
 */
function alongLine(
  frame: Frame,
  line: number[],
  text: string,
  size: number,
  distance: number,
  look: string,
): Name[] {
  const points = line.map((value, i) => (i % 2 ? pixelY(frame, value) : pixelX(frame, value)));
  // Distance from the start of the line to each point: entry k belongs to the point at index 2 *
  // k.
  const lengths = [0];
  for (let i = 2; i < points.length; i += 2) {
    lengths.push(
      lengths[lengths.length - 1] + Math.hypot(points[i] - points[i - 2], points[i + 1] - points[i - 1]),
    );
  }
  const length = lengths[lengths.length - 1];
  // An estimate from the number of letters: 12 letters at size 11 take about 74 pixels, so the
  // line must have about 90.
  const wide = text.length * size * 0.56;
  if (length < wide + 16) return [];
  // Finds the point at a distance along the line. The search gives the end of the piece that holds
  // it; at least 1, so that there is a point before it. Two equal points in a row have length 0,
  // and dividing by 1 avoids NaN.
  const at = (along: number): [number, number] => {
    const k = Math.max(
      1,
      lengths.findIndex((reached) => reached >= along),
    );
    const t = (along - lengths[k - 1]) / (lengths[k] - lengths[k - 1] || 1);
    const i = k * 2;
    return [
      points[i - 2] + (points[i] - points[i - 2]) * t,
      points[i - 1] + (points[i + 1] - points[i - 1]) * t,
    ];
  };
  const count = Math.max(1, Math.floor(length / distance));
  // Names of long roads would meet where the roads do.
  const shift = count > 1 ? 0.3 + (text.length % 5) / 10 : 0.5;
  const names: Name[] = [];
  for (let n = 0; n < count; n++) {
    // A line of 1300 pixels with a distance of 520 has two names. For 13 letters the shift is 0.6,
    // which puts them at 390 and 1040.
    const middle = ((n + shift) / count) * length;
    const [ax, ay] = at(middle - wide / 2);
    const [bx, by] = at(middle + wide / 2);
    // Only now is the frame looked at, with 40 pixels to spare. Leaving out places earlier would
    // change the count and move the name from tile to tile.
    if (Math.max(ax, bx) < -40 || Math.min(ax, bx) > frame.width + 40) continue;
    if (Math.max(ay, by) < -40 || Math.min(ay, by) > frame.height + 40) continue;
    let angle = (Math.atan2(by - ay, bx - ax) * 180) / Math.PI;
    // Turns a name that would stand on its head by half a circle: 135 degrees becomes -45.
    if (angle > 90) angle -= 180;
    if (angle < -90) angle += 180;
    const [x, y] = at(middle);
    names.push({ text, x, y, size, angle, look });
  }
  return names;
}
