declare module 'geobuf' {
  import type Pbf from 'pbf';
  /** Gives the GeoJSON object that the bytes hold. */
  export function decode(pbf: Pbf): any;
  export function encode(geoJson: unknown, pbf: Pbf): Uint8Array;
}
