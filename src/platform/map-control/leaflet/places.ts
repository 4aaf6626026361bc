/*
 * Plain values for locations, pixels and rectangles on the map. A rectangle stores its centre and
 * its size in degrees, and works out its edges from these at each call, so a changed centre moves
 * all four.
 */
import type * as contract from '../types.ts';

export class Location implements contract.Location {
  constructor(
    public latitude: number,
    public longitude: number,
  ) {}
}

export class Point implements contract.PixelPoint {
  constructor(
    public x: number,
    public y: number,
  ) {}
}

export class LocationRect implements contract.LocationRect {
  constructor(
    public center: contract.Location,
    public width: number,
    public height: number,
  ) {}

  static fromEdges(north: number, west: number, south: number, east: number): LocationRect {
    // Edges of 52 north, 4 west, 50 south and 8 east give the centre (51, 6), width 4 and height
    // 2.
    const center = new Location((north + south) / 2, (west + east) / 2);
    return new LocationRect(center, Math.abs(east - west), Math.abs(north - south));
  }

  getNorth(): number {
    return this.center.latitude + this.height / 2;
  }

  getSouth(): number {
    return this.center.latitude - this.height / 2;
  }

  getEast(): number {
    return this.center.longitude + this.width / 2;
  }

  getWest(): number {
    return this.center.longitude - this.width / 2;
  }
}
