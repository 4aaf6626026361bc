import { error as logError } from '../../foundation/util/log.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { buffer } from '../../geometry/planar/buffers.ts';
import { createPlexaGeom, type PlanarGeometry } from '../../geometry/planar/planar.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import { Record } from '../../records/record.ts';
import { readPlanar } from './planar-io.ts';
import type { Passed, PipelineRecord, PlainRow, RecordProcessor } from './types.ts';

/** What of a record's geometry takes part in a spatial test. */
export const ReturnGeoType = { NONE: 0, CENTROID: 1, LABEL_POINT: 2, GEOMETRY: 3 } as const;

export interface SpatialFilterParameters {
  /** What a record must fulfil; a name that isn't known lets every record pass. */
  filterOperation: string;
  /** A value of `ReturnGeoType`; the whole geometry when absent. */
  filterType?: number | string;
  /** A box [xMin, yMin, xMax, yMax], WKT, a geometry, or a list of geometries for the operations on an "array". */
  filterGeometry?: unknown;
  /** A geometry of the planar library, which serves when there is no other. */
  filterGeometryB?: PlanarGeometry;
  filterGeoSource?: object;
  buffer?: { distance: number; unit?: number | string };
  /** The size of a map request: then a box as filter is compared with the extents of the records only. */
  width?: number;
  height?: number;
}

/** One geometry that records are compared with. */
interface Target {
  geometry: PlanarGeometry;
  parts: PlanarGeometry[];
  extent: Bounds;
  isRectangle: boolean;
}

/** A record's geometry; the library's form is only made when the extents don't decide. */
interface Subject {
  extent: Bounds;
  vertices(): readonly PlanePoint[];
  whole(): PlanarGeometry;
  parts(): PlanarGeometry[];
}

type Relation = 'within' | 'overlaps' | 'touches' | 'intersects' | 'contains';

const SAME_PLACE = 1e-9;

const isPlanar = (value: any): value is PlanarGeometry => typeof value?.getGeometryType === 'function';

function partsOf(geometry: PlanarGeometry): PlanarGeometry[] {
  return Array.from({ length: geometry.getNumGeometries() }, (_, i) => geometry.getGeometryN(i));
}

function extentOf(geometry: PlanarGeometry): Bounds {
  const envelope = geometry.getEnvelopeInternal();
  const extent = new Bounds();
  extent.setBounds(envelope.getMinX(), envelope.getMinY(), envelope.getMaxX(), envelope.getMaxY());
  return extent;
}

function isRectangle(geometry: PlanarGeometry, extent: Bounds): boolean {
  if (geometry.getGeometryType() !== 'Polygon' || geometry.getCoordinates().length !== 5) return false;
  const centroid = geometry.getCentroid();
  const middle = extent.getCenter();
  return (
    Math.abs(centroid.getX() - middle.x) <= SAME_PLACE && Math.abs(centroid.getY() - middle.y) <= SAME_PLACE
  );
}

function targetOf(geometry: PlanarGeometry): Target {
  const extent = extentOf(geometry);
  return { geometry, parts: partsOf(geometry), extent, isRectangle: isRectangle(geometry, extent) };
}

function toPlanar(geometry: Geometry | null): PlanarGeometry {
  // The library knows no circles.
  const planar = createPlexaGeom(geometry?.TYPE === 'CIRCLE' ? new Polygon(geometry.getPoints()) : geometry);
  if (!planar) throw new Error('the geometry is missing or can not be read');
  return planar;
}

function subjectOf(value: unknown): Subject {
  if (isPlanar(value)) {
    return {
      extent: extentOf(value),
      vertices: () => value.getCoordinates(),
      whole: () => value,
      parts: () => partsOf(value),
    };
  }
  const geometry = typeof value === 'string' ? readWkt(value) : (value as Geometry | null);
  if (!geometry?.TYPE) throw new Error('the geometry is missing or can not be read');
  let planar: PlanarGeometry | undefined;
  const whole = () => {
    planar ??= toPlanar(geometry);
    return planar;
  };
  return {
    extent: geometry.getBounds(),
    vertices: () => geometry.getPoints(),
    whole,
    parts: () => partsOf(whole()),
  };
}

/** Widens a box by a percentage of its sides, on each side. */
function boxOf(corners: readonly number[], widening: SpatialFilterParameters['buffer']): PlanarGeometry {
  let [xMin, yMin, xMax, yMax] = corners.map(Number);
  const percent = Number(widening?.distance);
  if (percent && String(widening?.unit).toUpperCase() === 'PERCENT') {
    const width = ((xMax - xMin) * percent) / 100;
    const height = ((yMax - yMin) * percent) / 100;
    [xMin, yMin, xMax, yMax] = [xMin - width, yMin - height, xMax + width, yMax + height];
  }
  const box = new Bounds();
  // What reaches beyond the globe is no other box.
  box.unbounded = true;
  box.setBounds(xMin, yMin, xMax, yMax);
  return toPlanar(box);
}

function readFilterGeometries(params: SpatialFilterParameters, isList: boolean): PlanarGeometry[] {
  const { filterGeometry: given, filterGeometryB, filterGeoSource, buffer: widening } = params;
  if (!given) {
    if (filterGeometryB) return [filterGeometryB];
    // Without its geometry the filter would let everything pass as if it had been tested.
    if (filterGeoSource) throw new Error('inclusion geo source not yet supported');
    throw new Error('parameter "filterGeometry" or "filterGeoSource" is not defined');
  }
  if (Array.isArray(given)) return isList ? given.map(toPlanar) : [boxOf(given, widening)];
  if (typeof given === 'string') {
    const geometry = readPlanar(given);
    return [widening ? buffer(geometry, Number(widening.distance), widening.unit) : geometry];
  }
  if (isPlanar(given)) return [given];
  if (typeof given === 'object' && ('points' in given || 'TYPE' in given))
    return [toPlanar(given as Geometry)];
  throw new Error('type of FilterGeometry is not correct');
}

/** Lets the records pass whose geometry stands in a relation to another one. */
export class SpatialFilter implements RecordProcessor {
  private readonly operation: string;
  private readonly filterType: number;
  private readonly targets: Target[];
  /** Extents decide, as for images whose pixels are larger than the difference. */
  private readonly comparesExtents: boolean;

  constructor(params: SpatialFilterParameters) {
    try {
      if (!params.filterOperation) throw new Error('parameter "filterOperation" is not defined');
      this.operation = params.filterOperation;
      const isList = this.operation.split(' ')[1]?.toLowerCase() === 'array';
      const type = Number.parseInt(String(params.filterType), 10);
      this.filterType = Number.isNaN(type) ? ReturnGeoType.GEOMETRY : type;
      this.targets = readFilterGeometries(params, isList).map(targetOf);
      const isSized = Boolean(Number(params.width) && Number(params.height));
      this.comparesExtents = isSized && this.targets.every((target) => target.isRectangle);
    } catch (failure) {
      const reason = failure instanceof Error ? failure.message : failure;
      throw new Error(`Error occured in SpatialFilter Constructor: ${reason}`);
    }
  }

  process(record: Passed, next: (record: Passed) => void): void {
    next(record && this.passes(record) ? record : null);
  }

  getRequiredFields(callback: (fieldNames: string[]) => void): void {
    callback(['GEOMETRY']);
  }

  signal(_totalRecords: number, done: () => void): void {
    done();
  }

  /** A record that can't be tested passes. */
  passes(record: PipelineRecord): boolean {
    if (this.filterType === ReturnGeoType.NONE) return true;
    try {
      return this.test(record);
    } catch (failure) {
      const reason = failure instanceof Error ? failure.message : failure;
      logError(` Error in SpatialFilter.applyFilter : ${reason}`);
      return true;
    }
  }

  private test(record: PipelineRecord): boolean {
    const read = () =>
      subjectOf(record instanceof Record ? record.val('GEOMETRY') : (record as PlainRow).GEOMETRY);
    switch (this.operation) {
      case 'intersects':
      case 'intersects array':
        return this.meetsAny(read());
      case 'nintersects':
      case 'nintersects array':
        return !this.meetsAny(read());
      case 'within':
      case 'contains':
      case 'overlaps':
      case 'touches':
        return this.hasPair(read(), this.targets[0], this.operation);
      case 'intersection':
        return this.cut(record, read());
      default:
        return true;
    }
  }

  private meetsAny(subject: Subject): boolean {
    return this.targets.some((target) => {
      if (this.comparesExtents) return subject.extent.intersects(target.extent);
      if (this.filterType === ReturnGeoType.GEOMETRY) {
        // Most records lie wholly inside or outside of a view, and of the others most have a corner in it.
        if (!subject.extent.intersects(target.extent)) return false;
        if (target.isRectangle && subject.vertices().some((vertex) => target.extent.contains(vertex)))
          return true;
      }
      return this.hasPair(subject, target, 'intersects');
    });
  }

  private hasPair(subject: Subject, target: Target, relation: Relation): boolean {
    const isWhole = this.filterType === ReturnGeoType.GEOMETRY;
    const tested = subject.parts().map((part) => (isWhole ? part : part.getCentroid()));
    return tested.some((part) => target.parts.some((other) => part[relation](other)));
  }

  /** Leaves of the record what lies in the filter geometry. */
  private cut(record: PipelineRecord, subject: Subject): boolean {
    const common = subject.whole().intersection(this.targets[0].geometry);
    if (common.isEmpty()) return false;
    if (record instanceof Record) record.val('GEOMETRY', common);
    else record.GEOMETRY = common.toString();
    return true;
  }
}
