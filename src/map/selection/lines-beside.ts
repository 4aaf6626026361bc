import { type Hit, isBeside, isDrawn, isSameRecord } from './hits.ts';

/** Where else an area is looked for: all around, a finger's breadth away. */
const AROUND = Array.from({ length: 8 }, (_, index) => {
  const angle = (index * Math.PI) / 4;
  return { x: 2 * Math.cos(angle), y: 2 * Math.sin(angle) };
});

/** How much farther than their reach the lines must be there, so that a finger finds the place. */
const ROOM = 1.2;

/** A symbol or a line. Not every source tells the shape, and a symbol of those is found nowhere around. */
const isSmall = ({ record: { GEOMETRY: geometry } }: Hit) =>
  /POINT|LINE/i.test(geometry?.TYPE ?? String(geometry).slice(0, 20));

/**
 * What a finger has touched, of all that lies under it and of the lines beside it. Nobody touches a fence exactly, so the nearest one
 * takes the touch from the area below. A symbol or another line right under the finger keeps it, and so does an area that is too
 * narrow on the screen to be touched anywhere else.
 *
 * @param hits one list for each layer, the topmost first
 * @param reach pixels up to which lines beside the finger were looked for
 * @param lookAt gives the same for a place so many pixels from the finger, as far as the device knows
 */
export function touchedHits(
  hits: Hit[][],
  reach: number,
  lookAt: (x: number, y: number, reach: number) => Hit[][],
): Hit[][] {
  if (!hits.some((ofLayer) => ofLayer.some(isBeside))) return hits;
  const drawn = hits.flat().filter(isDrawn);
  const under = drawn.filter((hit) => !isBeside(hit));
  const [top] = under;
  const above = top ? drawn.slice(0, drawn.indexOf(top)) : drawn;
  const [nearest] = above.sort((one, other) => one.distance! - other.distance!);

  const isTop = (hit?: Hit) => hit !== undefined && isSameRecord(hit, top);
  const isFoundAround = () =>
    AROUND.some(({ x, y }) =>
      isTop(
        lookAt(x * reach, y * reach, reach * ROOM)
          .flat()
          .find(isDrawn),
      ),
    );
  // What only the data service knows can't be looked for.
  const isUnknown = () => !lookAt(0, 0, reach).flat().some(isTop);
  const isTouched = nearest && !under.some(isSmall) && (!top || isFoundAround() || isUnknown());
  return hits.map((ofLayer) => ofLayer.filter((hit) => !isBeside(hit) || (isTouched && hit === nearest)));
}
