import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { CanvasPrimitive } from './canvas-primitive.ts';

export class CanvasLine extends CanvasPrimitive {
  protected override paint(): void {
    this._redraw();
  }

  override setOptions(properties: RenderingProperties): void {
    super.setOptions(properties);
    const { STROKE_COLOR } = properties;
    if (typeof STROKE_COLOR === 'string') this.applyColour('strokeStyle', STROKE_COLOR);
    else this.canvas.context.strokeStyle = '#000000';
  }

  /** Strokes the line once more, as the surface is. */
  _redraw(): void {
    this.trace();
    this.stroke();
  }

  /** Later paints go to this context. */
  setShapeLayer(context: CanvasRenderingContext2D): void {
    this.canvas.context = context;
  }
}
