/*
 * Holds a snapshot of an image overlay tool's state for undo.
 */
import { Memento } from '../../foundation/undo/mementos.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';

/** How far the fitting of an image had come. */
export class ImageOverlayMemento extends Memento {
  readonly controlPoints: PlanePoint[];

  constructor(
    readonly layer: ResourceReference | null,
    controlPoints: readonly PlanePoint[],
    readonly clickCount: number,
    readonly active: boolean,
  ) {
    super('ImageOverlayMemento');
    // Fresh x and y objects keep later moves of the tool's points out of the saved state; the
    // layer stays a shared reference.
    this.controlPoints = controlPoints.map(({ x, y }) => ({ x, y }));
  }
}
