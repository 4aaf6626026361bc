import { mercatorFraction, type Quadkey, quadkeyOf } from './quadkeys.ts';

/** Metres along the side of a tile at the levels 1 to 21, rounded as the data service rounds them. */
const TILE_WIDTHS = [
  20037508.34, 10018754.17, 5009377.086, 2504688.543, 1252344.271, 626172.1357, 313086.0679, 156543.0339,
  78271.51696, 39135.75848, 19567.87924, 9783.939621, 4891.96981, 2445.984905, 1222.992453, 611.4962263,
  305.7481131, 152.8740566, 76.43702829, 38.21851414, 19.10925707,
];

const SEMI_MAJOR_AXIS = 6378137.0;
const SEMI_MINOR_AXIS = 6356752.3142;
const ECCENTRICITY = Math.sqrt(1 - (SEMI_MINOR_AXIS / SEMI_MAJOR_AXIS) ** 2);
const RADIANS = Math.PI / 180;
const MOST_LATITUDE = 89.5;

/** The northing of a latitude in metres on the ellipsoid. */
function ellipsoidNorthing(latitude: number): number {
  const angle = Math.min(MOST_LATITUDE, Math.max(-MOST_LATITUDE, latitude)) * RADIANS;
  const flattened = ECCENTRICITY * Math.sin(angle);
  const correction = ((1 - flattened) / (1 + flattened)) ** (ECCENTRICITY / 2);
  return -SEMI_MAJOR_AXIS * Math.log(Math.tan((Math.PI / 2 - angle) / 2) / correction);
}

/** The deepest level whose tiles are at least that many metres wide; 0 when none is. */
function levelOf(size: number): number {
  for (let level = TILE_WIDTHS.length; level > 0; level--) {
    if (TILE_WIDTHS[level - 1] >= size) return level;
  }
  return 0;
}

/** Names the tile into which a box fits, as records carry it. */
export const cftidIndex = {
  /**
   * The key of the tile at the middle of a box, on the deepest level whose tiles are as wide as the box's larger side.
   * Corners are in degrees. The box may still cross an edge of that tile.
   */
  getCFTID(lon1: number, lat1: number, lon2: number, lat2: number): Quadkey {
    const width = SEMI_MAJOR_AXIS * (lon2 - lon1) * RADIANS;
    const height = ellipsoidNorthing(lat2) - ellipsoidNorthing(lat1);
    const level = levelOf(Math.max(width, height));
    const longitude = lon1 + (lon2 - lon1) / 2;
    const latitude = lat1 + (lat2 - lat1) / 2;
    const tilesAcross = 2 ** level;
    const column = Math.floor(((longitude + 180) / 360) * tilesAcross);
    const row = Math.floor(mercatorFraction(latitude) * tilesAcross);
    return quadkeyOf(column, row, level);
  },
};
