import '../src/drawing/names.ts';
import { SelectionSet } from '../src/drawing/editing/selection-set.ts';
import { OperationManager } from '../src/foundation/undo/operation-manager.ts';
import type { Point } from '../src/geometry/point.ts';
import type { QelMap } from '../src/map/object/types.ts';
import type { PointerEventType } from '../src/map/pointer/event-manager.ts';
import type { Record } from '../src/records/record.ts';
import { latLngToPixel, PixelReference } from '../src/resources/pixels.ts';
import { placeAt } from './drawing-layer.ts';
import { removeMap, sampleMap } from './sample-map.ts';

/** A map of 300 by 200 pixels with a selection set on it, and a pointer that the test moves. Pixels count from its corner. */
export class DrawingWorld {
  private constructor(
    readonly map: QelMap,
    readonly set: SelectionSet,
  ) {}

  static async open(): Promise<DrawingWorld> {
    const map = await sampleMap();
    return new DrawingWorld(map, new SelectionSet(map));
  }

  close(): void {
    removeMap(this.map);
    while (OperationManager.getCurrentOperation())
      OperationManager.endOperation(OperationManager.getCurrentOperation());
    if (OperationManager.isGroupOpen()) OperationManager.endOperationGroup();
  }

  at(x: number, y: number): Point {
    return placeAt(this.map, x, y);
  }

  /** The map's own pointer event at a pixel. */
  event(x: number, y: number, more: object = {}) {
    return {
      getX: () => x - this.map.getWidth() / 2,
      getY: () => y - this.map.getHeight() / 2,
      handled: false,
      ...more,
    };
  }

  tell(eventType: PointerEventType, x: number, y: number, more?: object): void {
    const mapEvent = this.event(x, y, more);
    this.map.EM!.notify({ eventType, xy: { x, y }, mapEvent });
  }

  tap(x: number, y: number): void {
    this.tell('onmouseclick', x, y);
  }

  /** Whole pixels of all points of the record's geometry. */
  pixelsOf(record: Record | null): string {
    const points: Point[] = record?.val('GEOMETRY')?.getPoints() ?? [];
    return points
      .map((point) => latLngToPixel(this.map, point, PixelReference.Control))
      .map(({ x, y }) => `${Math.round(x)},${Math.round(y)}`)
      .join(' ');
  }
}

/** The open group and operation, which nobody may leave behind. */
export const openSteps = (): [group: string | undefined, operation: string | undefined] => [
  OperationManager.getCurrentGroup()?.name,
  OperationManager.getCurrentOperation()?.name,
];
