import type { ServerRow } from '../../../foundation/connection/types.ts';
import { latLongToPix, TILE_SIZE } from '../../../geometry/earth/quadkeys.ts';
import type { Location } from '../../../platform/map-control/types.ts';

/** What lies where on a map tile: a character for every cell of 4 x 4 pixels, which leads to a key and so to a row. */
export interface GridTile {
  grid: string[];
  keys: string[];
  data: { [key: string]: ServerRow };
}

/** Pixels along the side of a cell, and cells along the side of a tile. */
export const CELL_SIZE = 4;
export const CELLS = TILE_SIZE / CELL_SIZE;

/** As many tiles as a phone keeps without noticing. */
const MOST_TILES = 400;

/** The tiles by `zoom_column_row`; null while one is on its way, and for good when it doesn't come. */
export class GridCache extends Map<string, GridTile | null> {
  /** Keeps a tile as the newest. The oldest one goes when there are too many. */
  override set(key: string, tile: GridTile | null): this {
    this.delete(key);
    super.set(key, tile);
    if (this.size > MOST_TILES) this.delete(this.keys().next().value!);
    return this;
  }
}

export const gridKey = (zoom: number, x: number, y: number) => `${zoom}_${x}_${y}`;

/** The position in `keys` for which a cell's character stands. The double quote and the backslash are left out. */
export function gridIndex(character: number): number {
  let code = character;
  if (code >= 93) code--;
  if (code >= 35) code--;
  return code - 32;
}

/** A cell of a tile that is there, with the row that lies on it. */
export interface GridCell {
  tile: GridTile;
  zoom: number;
  x: number;
  y: number;
  row: number;
  column: number;
  key?: string;
  entry?: ServerRow;
}

/** The cell at a place; nothing while its tile isn't there. */
function cellAt(cache: GridCache, { longitude, latitude }: Location, zoom: number): GridCell | undefined {
  const pixel = latLongToPix(longitude, latitude, zoom);
  const [worldX, worldY] = [Math.trunc(pixel.x), Math.trunc(pixel.y)];
  const [x, y] = [Math.floor(worldX / TILE_SIZE), Math.floor(worldY / TILE_SIZE)];
  const tile = cache.get(gridKey(zoom, x, y));
  const row = Math.floor((worldY % TILE_SIZE) / CELL_SIZE);
  const column = Math.floor((worldX % TILE_SIZE) / CELL_SIZE);
  const line = tile?.grid?.[row];
  if (!tile || line === undefined) return undefined;
  const key = tile.keys[gridIndex(line.charCodeAt(column))];
  const entry = key !== undefined && Object.hasOwn(tile.data ?? {}, key) ? tile.data[key] : undefined;
  return { tile, zoom, x, y, row, column, key, entry };
}

/** The cell at a place, from the first zoom level whose tile is there. */
export function firstCellAt(cache: GridCache, location: Location, zooms: number[]): GridCell | undefined {
  for (const zoom of zooms) {
    const cell = cellAt(cache, location, zoom);
    if (cell) return cell;
  }
  return undefined;
}
