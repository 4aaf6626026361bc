/*
 * Paints a rectangle, turned by its angle, about the middle of a square canvas that a pin carries.
 * The base class makes the canvas and the pin, then has them painted here, where the pin's options
 * are set before anything is drawn. Intersection tests are always answered with no.
 */
import type { Geometry } from '../../geometry/types.ts';
import type { PinOptions, Pushpin } from '../pins/pushpin.ts';
import { PaintedPin } from './painted-pin.ts';

/** A filled rectangle at a point, such as the tick at a measured corner. Taps go through it. */
export class Marker extends PaintedPin {
  override _addShape(): boolean {
    const isAdded = super._addShape();
    if (isAdded) this._shape!.element.style.pointerEvents = 'none';
    return isAdded;
  }

  protected override paint(context: CanvasRenderingContext2D, pin: Pushpin): void {
    const { FILL_COLOR, ANGLE, ANCHOR_POINT, OFFSET_POINT, ZINDEX, VISIBILITY } = this.renderingProperties;
    const width = Number(this.renderingProperties.WIDTH) || 0;
    const height = Number(this.renderingProperties.HEIGHT) || 0;
    const side = Math.max(width, height);
    // Fractions of the square's side plus pixels: for 10 by 4 the side is 10, so an anchor of
    // (0.5, 1) with an offset of (0, 2) gives (5, 12). With neither, it is the centre, (5, 5).
    const anchor = ANCHOR_POINT
      ? {
          x: ANCHOR_POINT.x * side + (OFFSET_POINT?.x ?? 0),
          y: ANCHOR_POINT.y * side + (OFFSET_POINT?.y ?? 0),
        }
      : (OFFSET_POINT ?? { x: side / 2, y: side / 2 });
    const options: PinOptions = { WIDTH: side, HEIGHT: side, ANCHOR_POINT: anchor };
    if (ZINDEX != null) options.zIndex = ZINDEX;
    if (typeof VISIBILITY === 'boolean') options.VISIBILITY = VISIBILITY;
    pin.setOptions(options);

    context.translate(side / 2, side / 2);
    if (ANGLE != null) context.rotate((Number(ANGLE) * Math.PI) / 180);
    if (FILL_COLOR != null) context.fillStyle = FILL_COLOR;
    context.fillRect(-width / 2, -height / 2, width, height);
  }

  override intersects(_geometry: Geometry): boolean {
    return false;
  }
}
