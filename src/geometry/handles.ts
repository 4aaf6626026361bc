import { resolveName } from '../foundation/names/names.ts';
import type { Geometry } from './types.ts';

/** What a user drags to edit a geometry on the map. */
export interface Handle {
  index: number;
  getPointIndex(): number;
  getGeometry(): Geometry;
}

type HandleClass = new (...settings: any[]) => Handle;

const NAMESPACE = 'Qel.Core.Geometry';

/**
 * Makes the handles of one geometry and numbers them in the order made. The handle classes belong to the drawing
 * tools and are found by their published names; without them, as in a worker, no geometry has handles.
 */
export class HandleMaker {
  readonly handles: Handle[] = [];

  static isAvailable(): boolean {
    return resolveName(`${NAMESPACE}.Handle`) !== undefined;
  }

  /** By name. A long line has thousands of handles. */
  private readonly classes = new Map<string, HandleClass>();

  private add(className: string, ...settings: unknown[]): void {
    let Class = this.classes.get(className);
    if (!Class) {
      Class = resolveName(`${NAMESPACE}.${className}`) as HandleClass;
      this.classes.set(className, Class);
    }
    this.handles.push(new Class(...settings));
  }

  rotation(origin: Geometry | null): void {
    this.add('RotationHandle', this.handles.length, origin);
  }

  vertex(pointIndex: number, point: Geometry): void {
    this.add('VertexHandle', pointIndex, this.handles.length, point);
  }

  insertVertex(pointIndex: number, middle: Geometry): void {
    this.add('InsertVertexHandle', pointIndex, this.handles.length, middle);
  }

  whole(copy: Geometry): void {
    this.add('GeometryHandle', this.handles.length, copy);
  }
}
