/*
 * Shows a geometry as an entity of the map control, while listing, `attr` and hit tests stay with
 * the base class. Adding goes from the inherited `_addEntity` to `_addShape`, which settles the
 * kind, creates the entity and hands it its options. Later changes reach that entity through
 * `takeGeometry` and `takeProperties`. The kind and `_shape` are set together, since every later
 * update reads the kind to know which calls the entity takes.
 */
import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry } from '../../geometry/types.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { Entity, EntityCollection } from '../../platform/map-control/types.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { splitColour } from '../surface/canvas-primitive.ts';
import { CanvasShape, isArea, locationOf, type PinBox, pinOptionsOf, wholeNumber } from './canvas-shape.ts';

type Kind = 'pin' | 'line' | 'area';

/** Colours of the map control are those of style sheets; without one, nothing shows. */
function colourOf(text: unknown): string {
  if (!text) return 'transparent';
  const { colour, alpha } = splitColour(String(text));
  // Two hex digits of alpha follow the colour: 0.5 gives 128, so "80", and 0.02 gives 5, padded to
  // "05".
  return `${colour}${Math.round(alpha * 255)
    .toString(16)
    .padStart(2, '0')}`;
}

/**
 * A shape that the map control draws itself, among the entities of a map. What it shows and what hits it are as for those
 * on a canvas.
 */
export class ControlShape extends CanvasShape {
  /**
   * Only the type changes; `declare` leaves the base class's initial null in place.
   */
  declare _shape: any;
  private kind: Kind | null = null;

  constructor(
    private readonly entities: Pick<EntityCollection, 'add' | 'remove'>,
    id: string,
    geometry: Geometry,
    renderingProperties: RenderingProperties,
  ) {
    // There is no drawing layer here, so whatever the base class does with `container` must be
    // overridden, as `_addShape` and `clear` are.
    super(null as never, id, geometry, renderingProperties);
  }

  private kindOf(geometry: Geometry): Kind | null {
    const isImage = geometry instanceof Bounds && Boolean(this.renderingProperties.IMAGE);
    if (geometry instanceof Point || isImage) return 'pin';
    if (isArea(geometry)) return 'area';
    return geometry instanceof LineString ? 'line' : null;
  }

  override _addShape(): boolean {
    const { Pushpin, Polygon, Polyline } = mapControl();
    this.kind = this.kindOf(this.geometry);
    if (!this.kind) return false;
    const locations = this.geometry.getPoints().map(locationOf);
    const shape: Entity =
      this.kind === 'pin'
        ? new Pushpin(locations[0], { icon: '' })
        : new (this.kind === 'area' ? Polygon : Polyline)(locations);
    this._shape = shape;
    this.entities.add(shape);
    this._setOptions();
    return true;
  }

  override _setOptions(): void {
    const { FILL_COLOR, STROKE_COLOR, SIZE, STROKE_DASHARRAY, VISIBILITY } = this.renderingProperties;
    const visible = VISIBILITY !== false;
    if (this.kind === 'pin') {
      const { IMAGE = '', WIDTH, HEIGHT, ANCHOR_POINT, zIndex } = pinOptionsOf(this.renderingProperties);
      this._shape.setOptions({
        icon: IMAGE,
        width: WIDTH,
        height: HEIGHT,
        anchor: ANCHOR_POINT,
        ...(zIndex !== undefined && { zIndex: Number(zIndex) }),
        visible,
      });
      return;
    }
    // Before anything is drawn there is no entity, and new properties simply wait. A SIZE of 0
    // stays 0; only one without a number becomes 1.
    this._shape?.setOptions({
      fillColor: colourOf(FILL_COLOR),
      strokeColor: colourOf(STROKE_COLOR),
      strokeThickness: wholeNumber(SIZE) ?? 1,
      strokeDashArray: (STROKE_DASHARRAY ?? []).map(Number),
      visible,
    });
  }

  protected override takeGeometry(): void {
    if (!this._shape) return;
    // An entity can't turn from a pin into a line or area, so another kind means a new entity.
    if (this.kindOf(this.geometry) !== this.kind) {
      this.entities.remove(this._shape);
      this._shape = null;
      this._addShape();
      return;
    }
    const locations = this.geometry.getPoints().map(locationOf);
    if (this.kind === 'pin') this._shape.setLocation(locations[0]);
    else this._shape.setLocations(locations);
  }

  protected override takeProperties(properties: RenderingProperties): void {
    this.setRendProps(properties);
    this._setOptions();
  }

  /**
   * Works the box out from the same options that `_setOptions` passes on, so taps are measured
   * against the size and anchor last asked for.
   */
  protected override pinBox(): PinBox | null {
    if (this.kind !== 'pin') return null;
    const { WIDTH = 0, HEIGHT = 0, ANCHOR_POINT } = pinOptionsOf(this.renderingProperties);
    return { location: this._shape.getLocation(), anchor: ANCHOR_POINT!, width: WIDTH, height: HEIGHT };
  }

  override getElement(): null {
    return null;
  }

  /**
   * The inherited `_removeEntity` ends here, as the control's pins are not the `Pushpin` it tests
   * for.
   */
  override clear(): void {
    if (this._shape) this.entities.remove(this._shape);
  }
}
