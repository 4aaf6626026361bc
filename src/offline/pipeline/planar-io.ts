import { type PlanarGeometry, planar } from '../../geometry/planar/planar.ts';

interface Tools {
  reader: { read(wkt: string): unknown };
  writer: { write(geometry: any): object };
}

/** One of the library's readers and writers serves all. */
let tools: Tools | undefined;

function getTools(): Tools {
  if (!tools) {
    const { factory, GeoJSONWriter, WKTReader } = planar();
    tools = { reader: new WKTReader(factory as any), writer: new GeoJSONWriter() };
  }
  return tools;
}

/** Reads a WKT text into a geometry of the library; fails when it can't be read. */
export function readPlanar(wkt: string): PlanarGeometry {
  return getTools().reader.read(wkt) as PlanarGeometry;
}

export function writeGeoJson(geometry: PlanarGeometry): object {
  return getTools().writer.write(geometry);
}
