import type { PlanePoint } from '../../geometry/types.ts';

interface Segment {
  from: PlanePoint;
  to: PlanePoint;
}

const lengthOf = ({ from, to }: Segment) => Math.hypot(to.x - from.x, to.y - from.y);

/** Infinite for a horizontal segment, and no number for one without length, which no comparison accepts. */
const slopeOf = ({ from, to }: Segment) => (to.x - from.x) / (to.y - from.y);

/**
 * Chooses the vertices between which the sides of an outline are labelled, so that no label stands on a side that is
 * shorter on the screen than the least length: short edges join the neighbour that goes on in their direction. Gives the
 * places of the vertices in order, of a closed outline also the one where it comes round; none for a single side.
 */
export function labelVertices(
  metres: readonly PlanePoint[],
  pixels: readonly PlanePoint[],
  leastLength: number,
  isClosed: boolean,
): number[] {
  const lastEdge = metres.length - 2;
  const edge = (i: number): Segment => ({ from: metres[i], to: metres[i + 1] });
  const edgeOnScreen = (i: number): Segment => ({ from: pixels[i], to: pixels[i + 1] });
  const isLong = (segment: Segment) => lengthOf(segment) >= leastLength;

  const chosen: number[] = [];
  /** The last labelled side. */
  let side: Segment | null = null;
  /** The same on the screen, with the short edges that have joined it. */
  let growing: Segment | null = null;

  const startSide = (i: number) => {
    side = edge(i);
    growing = edgeOnScreen(i);
    chosen.push(i + 1);
  };

  const joinSide = (i: number, current: Segment, onScreen: Segment) => {
    const wasLong = isLong(onScreen);
    onScreen.to = pixels[i + 1];
    if (!isLong(onScreen)) return;
    if (wasLong) chosen.pop();
    chosen.push(i + 1);
    current.to = metres[i + 1];
  };

  /** Whether a short edge goes on in the direction of the next edge rather than in that of the last side. */
  const joinsNext = (i: number, next: number | null, current: Segment) => {
    if (next === null) return false;
    const bend = Math.abs(slopeOf(current) - slopeOf({ from: current.to, to: metres[i + 1] }));
    return Math.abs(slopeOf(edge(next)) - slopeOf(edge(i))) < bend;
  };

  const walk = (from: number, to: number, nextOf: (i: number) => number | null, closingEdge: number) => {
    for (let i = from; i <= to; i++) {
      if (isLong(edgeOnScreen(i))) startSide(i);
      else if (side && growing) {
        if (!joinsNext(i, nextOf(i), side)) joinSide(i, side, growing);
        // The short edge before the first side belongs to that.
        else if (i === closingEdge) chosen[0] = chosen[chosen.length - 1];
      } else if (i === 0) growing = edgeOnScreen(0);
      else if (growing) {
        // A line that begins with short edges: together they may make a side.
        growing.to = pixels[i + 1];
        if (!isLong(growing)) continue;
        chosen.push(i + 1);
        side = { from: metres[0], to: metres[i + 1] };
      }
    }
  };

  if (isClosed) {
    let first = 0;
    while (first <= lastEdge && !isLong(edgeOnScreen(first))) first++;
    if (first > lastEdge) return [];
    chosen.push(first);
    startSide(first);
    walk(first + 1, lastEdge, (i) => (i === lastEdge ? 0 : i + 1), first === 0 ? lastEdge : -1);
    if (first > 0) walk(0, first - 1, (i) => i + 1, first - 1);
  } else {
    chosen.push(0);
    walk(0, lastEdge, (i) => (i === lastEdge ? null : i + 1), -1);
  }
  return chosen.length > 2 ? chosen : [];
}
