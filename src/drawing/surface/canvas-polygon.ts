import type { ControlMap, Location } from '../../platform/map-control/types.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { CanvasPrimitive } from './canvas-primitive.ts';
import type { DrawingSurface } from './drawing-surface.ts';

export class CanvasPolygon extends CanvasPrimitive {
  /** Gives the surface the map's size, which erases it. */
  constructor(canvas: DrawingSurface, map: ControlMap, locations: Location[]) {
    super(canvas, map, locations);
    canvas.resize(map.getWidth(), map.getHeight());
  }

  protected override paint(): void {
    this.trace();
    this._setFill(this.renderingProperties);
    this.fill();
    this._setStroke(this.renderingProperties);
    this.stroke();
  }

  /** Without a colour there is no visible fill, and no visible outline either unless it has a colour of its own. */
  _setFill({ FILL_COLOR }: RenderingProperties): void {
    this.applyColour('fillStyle', typeof FILL_COLOR === 'string' ? FILL_COLOR : '#00FFFFFF');
  }

  _setStroke({ STROKE_COLOR }: RenderingProperties): void {
    if (typeof STROKE_COLOR === 'string') this.applyColour('strokeStyle', STROKE_COLOR);
    else this.canvas.context.strokeStyle = '#FFFFFF';
  }

  /** Fills or strokes the area once more, as the surface is. The outline ends at the last location. */
  _redraw(part: 'fill' | 'stroke'): void {
    this.trace();
    this[part]();
    this.canvas.context.closePath();
  }
}
