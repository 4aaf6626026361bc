import type { StyleRules } from '../../styles/style-rules.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import anchor from './pictures/anchor.svg?inline';
import anchorHilite from './pictures/anchorHilite.svg?inline';
import held from './pictures/held.svg?inline';
import insertVertex from './pictures/insertVertex.svg?inline';
import insertVertexHilite from './pictures/insertVertexHilite.svg?inline';
import lastVertex from './pictures/lastVertex.svg?inline';
import rotation from './pictures/rotation.svg?inline';
import rotationHilite from './pictures/rotationHilite.svg?inline';
import vertex from './pictures/vertex.svg?inline';
import vertexHilite from './pictures/vertexHilite.svg?inline';

/** Marks of the corners while a shape is drawn. */
export const CORNER = vertex;
export const LAST_CORNER = lastVertex;

/** What a held handle looks like, by its picture at rest. */
const HIGHLIGHTED = new Map([
  [anchor, anchorHilite],
  [insertVertex, insertVertexHilite],
  [rotation, rotationHilite],
  [vertex, vertexHilite],
]);

/** The picture of a handle that the pointer is on: the app's own, or the file beside the given one. */
function highlightedImage(image: string): string {
  const own = HIGHLIGHTED.get(image);
  if (own) return own;
  const dot = image.lastIndexOf('.');
  return dot < 0 ? image : `${image.slice(0, dot)}Hilite${image.slice(dot)}`;
}

/** Pixels of the picture, which are also what a finger may touch. */
export const HANDLE_SIZE = 48;

/** What a point looks like below a finger, which would hide a smaller mark: a ring around it whose ticks point to the place. */
const HELD: RenderingProperties = { IMAGE: held, WIDTH: 120, HEIGHT: 120 };

/** The looks of a highlighted handle, which is held by a finger or lies under the pointer. */
export function highlightedLooks({ IMAGE }: RenderingProperties, isHeld: boolean): RenderingProperties {
  if (isHeld && (IMAGE === vertex || IMAGE === insertVertex)) return HELD;
  return { IMAGE: highlightedImage(String(IMAGE)) };
}

const LOOKS: { [type: string]: RenderingProperties } = {
  // Corners lie above all others, since they are meant where two overlap.
  VertexHandle: { IMAGE: vertex, ZINDEX: 4 },
  RotationHandle: { IMAGE: rotation, ZINDEX: 3 },
  InsertVertexHandle: { IMAGE: insertVertex, ZINDEX: 2 },
  AnchorHandle: { IMAGE: anchor, ZINDEX: 1 },
};

/** Where the handle stands that turns a symbol: beside it, or nobody could take hold of the symbol itself. */
const BESIDE_SYMBOL = '-0.75,0.5';

/** Serves until the configured style of the handles has come, and where there is none. */
export const ownHandleStyle: StyleRules = {
  Type: 'POINT',
  Fields: ['TYPE'],
  allocateSymbolizer({ TYPE }: { TYPE?: string }, ofSymbol?: boolean): RenderingProperties {
    const look = LOOKS[String(TYPE)];
    if (!look) return { STROKE_COLOR: '#FFFFB000', SIZE: 2 };
    const place = ofSymbol && TYPE === 'RotationHandle' ? { ANCHOR_POINT: BESIDE_SYMBOL } : {};
    return { ...look, ...place, WIDTH: HANDLE_SIZE, HEIGHT: HANDLE_SIZE };
  },
};
