/*
 * Wraps Leaflet's lines and areas in one base class, which holds the path, its visibility and the
 * map it belongs to. The subclasses only supply the function that makes the path. The map is
 * remembered even while a shape is hidden, so that making it visible again puts it back without
 * another showOn() from outside.
 */
import * as L from 'leaflet';
import type * as contract from '../types.ts';

const STROKE = '#1f6feb';
const FILL = 'rgba(31, 111, 235, 0.15)';

/**
 * Leaflet takes latitude first.
 */
function latLngs(locations: contract.Location[]): L.LatLngTuple[] {
  return locations.map(({ latitude, longitude }) => [latitude, longitude]);
}

/** A line or an area of the drawing library. */
type DrawnPath = L.Path & { setLatLngs(points: L.LatLngTuple[]): unknown };

abstract class Shape<Options extends contract.AreaOptions> {
  protected readonly path: DrawnPath;
  private visible: boolean;
  private map?: L.Map;

  constructor(
    locations: contract.Location[],
    options: Options | undefined,
    makePath: (points: L.LatLngTuple[], style: L.PolylineOptions) => DrawnPath,
  ) {
    // Presses go through to the map, and no points are left out for smoothness. The fill colour
    // carries its own transparency, so fillOpacity is 1 to leave it unchanged.
    this.path = makePath(latLngs(locations), {
      interactive: false,
      smoothFactor: 0,
      color: STROKE,
      weight: 2,
      fillColor: FILL,
      fillOpacity: 1,
    });
    // Set before setOptions(), which compares the wanted visibility with it.
    this.visible = true;
    if (options) this.setOptions(options);
  }

  showOn(map: L.Map | undefined): void {
    this.map = map;
    // Removed first in every case: this covers hiding, taking off and a move to another map.
    this.path.remove();
    if (map && this.visible) this.path.addTo(map);
  }

  setLocations(locations: contract.Location[]): void {
    this.path.setLatLngs(latLngs(locations));
  }

  setOptions({ strokeColor, strokeThickness, strokeDashArray, fillColor, visible }: Options): void {
    // Only options with a value are copied, since Leaflet would write an undefined one over the
    // style in use.
    const style: L.PathOptions = {};
    if (strokeColor !== undefined) style.color = strokeColor;
    if (strokeThickness !== undefined) style.weight = strokeThickness;
    if (strokeDashArray !== undefined) style.dashArray = strokeDashArray;
    if (fillColor !== undefined) style.fillColor = fillColor;
    this.path.setStyle(style);
    if (visible === undefined || visible === this.visible) return;
    this.visible = visible;
    // Puts the path on the remembered map or takes it off; without a map nothing appears until
    // showOn() is given one.
    this.showOn(this.map);
  }
}

export class Polyline extends Shape<contract.LineOptions> implements contract.Polyline {
  constructor(locations: contract.Location[], options?: contract.LineOptions) {
    // Switches the fill off after the shared style, so that a line with bends isn't filled like an
    // area.
    super(locations, options, (points, style) => L.polyline(points, { ...style, fill: false }));
  }
}

export class Polygon extends Shape<contract.AreaOptions> implements contract.Polygon {
  constructor(locations: contract.Location[], options?: contract.AreaOptions) {
    super(locations, options, (points, style) => L.polygon(points, style));
  }
}
