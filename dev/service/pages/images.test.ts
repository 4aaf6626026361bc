/*
 * Asks a freshly opened world for map pictures, legends, symbols and grids, and judges them by
 * size, painted share or text content rather than against stored pictures. Map pictures go through
 * an image element and then a canvas, which yields the share of painted pixels. The SVG texts and
 * JSON answers are read directly. Most map tests share one tile, so their shares can be compared
 * with each other.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { openWorld, type TestWorld } from '../test-world.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';

let world: TestWorld;
beforeEach(async () => {
  world = await openWorld();
});

describe('pictures', () => {
  /** The tile at zoom 17 that holds the middle of the town. */
  const tile = { zoom: 17, column: 29811, row: 50363 };
  // Builds one digit per zoom level, from the highest bit down: the column's bit counts 1 and the
  // row's bit counts 2. For zoom 3, column 3 (011) and row 5 (101), the digits are 2, 1 and 3, so
  // the key is "213".
  const quadkey = (zoom: number, column: number, row: number) =>
    Array.from(
      { length: zoom },
      (_, i) => ((column >> (zoom - 1 - i)) & 1) + 2 * ((row >> (zoom - 1 - i)) & 1),
    ).join('');

  async function picture(page: string, params: object): Promise<HTMLImageElement> {
    const image = new Image();
    image.src = world.address(page, params);
    // Decoding rejects when the answer is no readable picture, so a failed request ends the test
    // here. The natural size can be relied on afterwards.
    await image.decode();
    return image;
  }

  /** How many of the picture's pixels are painted. */
  function paintedShare(image: HTMLImageElement): number {
    const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
    const pen = canvas.getContext('2d')!;
    pen.drawImage(image, 0, 0);
    const { data } = pen.getImageData(0, 0, canvas.width, canvas.height);
    let painted = 0;
    // Pixels are four bytes each with alpha last, so the loop begins at 3. Anything not fully
    // transparent counts as painted, and the result is a share from 0 to 1.
    for (let i = 3; i < data.length; i += 4) if (data[i] > 0) painted++;
    return painted / (data.length / 4);
  }

  test.each(['road', 'aerial'])('of the %s map fill their tile and stay small', async (kind) => {
    const address = world.address(`basemap/${kind}/${tile.zoom}/${tile.column}/${tile.row}`);
    expect((await (await fetch(address)).text()).length).toBeLessThan(80_000);
    const image = await picture(`basemap/${kind}/${tile.zoom}/${tile.column}/${tile.row}`, {});
    // Road and aerial tiles are drawn at density 2, hence 512 pixels. A share of exactly 1 means
    // that not a single pixel is left transparent.
    expect([image.naturalWidth, paintedShare(image)]).toEqual([512, 1]);
  });

  test('of the map are layers of the service too, for the deepest levels', async () => {
    // Three more zeros lead three levels down, to zoom 20, into the upper left tile each time:
    // column 29811 × 8 = 238488 and row 50363 × 8 = 402904.
    const tileId = `${quadkey(tile.zoom, tile.column, tile.row)}000`;
    expect(paintedShare(await picture('GetMap.aspx', { layers: 'MX.BASE.BING/HYBRID', tileId }))).toBe(1);
  });

  test('of layers come as tiles and as views, with their styles and filters', async () => {
    const tileId = quadkey(tile.zoom, tile.column, tile.row);
    const plain = paintedShare(await picture('GetMap.aspx', { layers: PARCELS, tileId }));
    const styled = paintedShare(
      await picture('GetMap.aspx', {
        layers: PARCELS,
        tileId,
        sld: '$(PRODUCTION).Property/Styles/Parcels/LandUse.sld.xml',
      }),
    );
    expect(plain).toBeGreaterThan(0.05);
    // Both shares come from the same layer and tile, so a difference can only come from the style
    // file named in the second request.
    expect(styled).toBeGreaterThan(plain * 2);

    const view = { bbox: '-98.125,38.418,-98.115,38.424', width: 400, height: 300 };
    const layers = `${PARCELS},Wrenford.ida/Notes`;
    // Two layers mean two places in the query. The comma inside the brackets belongs to the first
    // entry, so the parcels get the APN condition and the notes get "BODY IS NOT NULL".
    const both = await picture('GetMap.aspx', {
      ...view,
      layers,
      query: "APN IN ('11-100-01','x'),BODY IS NOT NULL",
    });
    expect([both.naturalWidth, both.naturalHeight]).toEqual([800, 600]);
    // No record matches, so a view shrinks to a single pixel at density 1 instead of an empty 800
    // by 600 picture.
    const nothing = await picture('GetMap.aspx', { ...view, layers: PARCELS, query: "APN = 'none'" });
    expect([nothing.naturalWidth, nothing.naturalHeight]).toEqual([1, 1]);
  });

  test('can be asked for with JSON', async () => {
    const bbox = [-98.125, 38.418, -98.115, 38.424];
    const outputWriter = JSON.stringify({ type: 'RenderStream', params: { width: 200, height: 150, bbox } });
    const query = JSON.stringify({
      $and: [
        { GEOMETRY: { $intersects: ['LINESTRING(-98.1212 38.421,-98.1204 38.421)'] } },
        { LAND_USE: { $nin: ['x'] } },
      ],
    });
    const all = paintedShare(await picture(`MXDATA/${PARCELS}`, { outputWriter }));
    // The short line crosses few parcels, so the filtered picture must paint something, yet less
    // than a tenth of the unfiltered one.
    const one = paintedShare(await picture(`MXDATA/${PARCELS}`, { outputWriter, query }));
    expect(one).toBeGreaterThan(0);
    expect(one).toBeLessThan(all / 10);
  });

  test('have a grid that says what lies where', async () => {
    const { zoom: z, column: x, row: y } = tile;
    const { grid, keys, data } = await world.ask('GetUTFGrid.aspx', { datasource: PARCELS, z, x, y });
    // Spreading a line counts whole characters rather than UTF-16 units. The set then holds one
    // value only if all 64 lines are equally long.
    expect([grid.length, new Set(grid.map((line: string) => [...line].length))]).toEqual([64, new Set([64])]);
    expect(grid.join('')).not.toMatch(/["\\]/);
    // Where the grid names a parcel, the service finds the same one.
    const [row, column] = [30, 20];
    let code = grid[row].charCodeAt(column);
    // The grid's characters skip the quote (34) and the backslash (92), so codes beyond them move
    // back by one. The higher limit has to come first: index 60 is written as 94, which goes to
    // 93, then 92, and 92 - 32 = 60.
    if (code >= 93) code--;
    if (code >= 35) code--;
    const record = data[keys[code - 32]];
    // Half a cell is added to aim at the cell's middle. The tile's column plus 20.5 / 64 gives a
    // longitude of about -98.1208.
    const long = ((x + (column + 0.5) / 64) / 2 ** z) * 360 - 180;
    // Rows are evenly spaced in the Mercator projection and count from the north, so the latitude
    // needs the inverse formula with the hyperbolic sine.
    const lat = (Math.atan(Math.sinh(Math.PI * (1 - (2 * (y + (row + 0.5) / 64)) / 2 ** z))) * 180) / Math.PI;
    const under = await world.ask('Identify.aspx', { dataSource: PARCELS, long, lat, fields: 'APN' });
    expect(record.APN).toBe(under.Response.Results.Data.Row.APN);
  });

  test('of a legend and of symbols take their colours from the style', async () => {
    const sld = '$(PRODUCTION).Property/Styles/Parcels/LandUse.sld.xml';
    const legend = await (await fetch(world.address('Legend.aspx', { layer: PARCELS, sld }))).text();
    expect(legend).toContain('Shops and offices');
    // The parameter "body" is the id of a shape in the symbol, and its value lists the attributes
    // to change. The semicolon at the end leaves an empty pair, which the service drops.
    const symbol = { url: 'symbols/pin.svg', height: 40, body: 'fill:#112233;fill-opacity:0.5;' };
    const drawn = await (await fetch(world.address('SVGRasterizer.aspx', symbol))).text();
    expect(drawn).toContain('fill="#112233"');
    expect(drawn).toContain('height="40"');
  });

  test('have rules, whose text the service delivers', async () => {
    // No layer is named here. The service takes "Parcels" from the folder in the style's path and
    // looks for a layer whose name ends so.
    const rules = await world.ask('GetLdr.aspx', {
      format: 'json',
      sld: '$(FULL_PATH)Styles/Parcels/Default.sld.xml',
    });
    expect(rules.Response.Sld).toContain('<DefaultSymbology>');
  });
});
