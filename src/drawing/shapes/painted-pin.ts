import { Point } from '../../geometry/point.ts';
import { Pushpin } from '../pins/pushpin.ts';
import { CanvasShape, locationOf } from './canvas-shape.ts';

/** A shape at a point that paints its own small canvas in a pin. */
export abstract class PaintedPin extends CanvasShape {
  declare _canvas: HTMLCanvasElement | undefined;
  declare protected _context: CanvasRenderingContext2D | undefined;
  declare _shape: Pushpin | null;

  override _addShape(): boolean {
    if (!(this.geometry instanceof Point)) return false;
    const canvas = document.createElement('canvas');
    // Taps read its pixels.
    const context = canvas.getContext('2d', { willReadFrequently: true });
    if (!context) return false;
    this._canvas = canvas;
    this._context = context;
    this._shape = new Pushpin(locationOf(this.geometry));
    this._shape.setContent(canvas);
    this._setOptions();
    this.container.getFeatureLayer().add(this._shape);
    return true;
  }

  override _setOptions(): void {
    if (this._context) this.paint(this._context, this._shape!);
  }

  /** Gives the pin its size and options, which erases the canvas, and paints it. */
  protected abstract paint(context: CanvasRenderingContext2D, pin: Pushpin): void;

  override getElement(): HTMLCanvasElement | null {
    return this._canvas ?? null;
  }
}
