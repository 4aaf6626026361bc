import { ShapeBuilder, ShapeKind, wktOf } from '../flat-shapes.ts';

const COLLECTION = 7;
const HAS_Z = 0x80000000;
const HAS_SRID = 0x20000000;

/** Reads geometries in their binary form. All numbers are little-endian; a third coordinate is passed over. */
class WkbReader {
  private view: DataView = new DataView(new ArrayBuffer(0));
  private offset = 0;
  private hasZ = false;

  /** The text of one geometry; nothing for a type that is none. */
  toWKT(bytes: Uint8Array): string | undefined {
    this.start(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength), 0);
    return this.nextText();
  }

  /**
   * Adds the geometry between two places of a view to flat ones; false, and none is added, for a collection or an
   * unknown type.
   */
  addTo(builder: ShapeBuilder, view: DataView, from: number, end: number): boolean {
    this.start(view, from);
    const type = this.readHeader();
    if (type < ShapeKind.point || type > ShapeKind.areas) return false;
    this.addShape(builder, type as ShapeKind);
    if (this.offset > end) throw new Error('WKB: a geometry runs past its end');
    return true;
  }

  private start(view: DataView, offset: number): void {
    this.view = view;
    this.offset = offset;
  }

  private nextText(): string | undefined {
    const type = this.readHeader();
    if (type === COLLECTION) {
      const count = this.readCount();
      const members: (string | undefined)[] = [];
      for (let i = 0; i < count; i++) members.push(this.nextText());
      return `GEOMETRYCOLLECTION(${members.join(',')})`;
    }
    if (type < ShapeKind.point || type > COLLECTION) return undefined;
    const builder = new ShapeBuilder();
    this.addShape(builder, type as ShapeKind);
    return wktOf({ shapes: builder.finish(), index: 0 });
  }

  private readCount(): number {
    const count = this.view.getUint32(this.offset, true);
    this.offset += 4;
    return count;
  }

  /** Byte order, type and reference system; the geometry's type. */
  private readHeader(): number {
    this.offset++;
    const word = this.readCount();
    this.hasZ = (word & HAS_Z) !== 0;
    if (word & HAS_SRID) this.offset += 4;
    return word & 0xff;
  }

  private addShape(builder: ShapeBuilder, kind: ShapeKind): void {
    builder.beginShape(kind);
    if (kind <= ShapeKind.area) {
      this.addPart(builder, kind);
      return;
    }
    const memberKind = kind - 3;
    const count = this.readCount();
    for (let i = 0; i < count; i++) {
      const type = this.readHeader();
      if (type !== memberKind) throw new Error(`WKB: a geometry of type ${kind} holds one of type ${type}`);
      this.addPart(builder, memberKind);
    }
  }

  private addPart(builder: ShapeBuilder, kind: number): void {
    switch (kind) {
      case ShapeKind.point:
        builder.beginPath();
        this.addPoints(builder, 1);
        break;
      case ShapeKind.line:
        builder.beginPath();
        this.addPoints(builder, this.readCount());
        break;
      case ShapeKind.area: {
        const rings = this.readCount();
        for (let ring = 0; ring < rings; ring++) {
          builder.beginPath(ring === 0);
          this.addPoints(builder, this.readCount());
        }
      }
    }
  }

  /** Hot: every vertex of every record. */
  private addPoints(builder: ShapeBuilder, count: number): void {
    const { view } = this;
    const step = this.hasZ ? 24 : 16;
    let offset = this.offset;
    for (let i = 0; i < count; i++) {
      builder.addPoint(view.getFloat64(offset, true), view.getFloat64(offset + 8, true));
      offset += step;
    }
    this.offset = offset;
  }
}

export const wkbReader = new WkbReader();
