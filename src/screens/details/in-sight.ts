import { Point } from '../../geometry/point.ts';
import { panBy, setView } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
import { getRecordSetBBox } from '../../map/selection/zoom.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { latLngToPixel, PixelReference } from '../../resources/pixels.ts';

/** Pixels between the record and whatever covers the map. */
const MARGIN = 12;

type Span = readonly [from: number, to: number];

const lengthOf = ([from, to]: Span) => to - from;

/** The shortest way by which a span comes to lie within the room or, where it is the longer one, fills it. */
export function shiftInto([from, to]: Span, [start, end]: Span): number {
  const ways = [start - from, end - to];
  return Math.min(Math.max(0, Math.min(...ways)), Math.max(...ways));
}

/** Pixels of the region above a card that peeks from below: so far it can be pulled up. */
export function pullOf(region: HTMLElement): number {
  const [empty] = getComputedStyle(region).gridTemplateRows.split(' ');
  return Number.parseFloat(empty) || region.clientHeight;
}

/** What the card leaves free of the map, in pixels of the map. */
export function freeRoom(map: QelMap, region: HTMLElement): { x: Span; y: Span } {
  const [width, height] = [map.getWidth(), map.getHeight()];
  // Layout rather than what is seen: the region may still be on its way in.
  const { offsetLeft, offsetTop } = region;
  const isBeside = offsetLeft > 0;
  if (isBeside) return { x: [0, offsetLeft], y: [0, height] };
  const offer = document.querySelector<HTMLElement>('.unfinished-bar.is-left')?.offsetTop || Infinity;
  return { x: [0, width], y: [offsetTop, Math.min(offsetTop + pullOf(region), offer)] };
}

/** What the records cover of the map, in its pixels; null for records without a place. */
function spansOf(map: QelMap, recordSet: RecordSet): { x: Span; y: Span } | null {
  if (!recordSet.getByIndex(0)?.val('GEOMETRY')) return null;
  const box = getRecordSetBBox(recordSet);
  const corners = [new Point(box.xMin, box.yMax), new Point(box.xMax, box.yMin)];
  const [northWest, southEast] = corners.map((corner) => latLngToPixel(map, corner, PixelReference.Control));
  return { x: [northWest.x, southEast.x], y: [northWest.y, southEast.y] };
}

/**
 * Whether the record was seen before the device was turned, when the sides of the map had changed places. From one that was
 * not the user has moved on.
 */
export function wasSeenBeforeTurn(map: QelMap, recordSet: RecordSet): boolean {
  const spans = spansOf(map, recordSet);
  const [width, height] = [map.getWidth(), map.getHeight()];
  const isWithin = ([from, to]: Span, middle: number, reach: number) =>
    to > middle - reach && from < middle + reach;
  return (
    spans !== null && isWithin(spans.x, width / 2, height / 2) && isWithin(spans.y, height / 2, width / 2)
  );
}

/**
 * Moves the map just enough that the card doesn't hide its record. One that has no room beside the card is shown smaller
 * if the map may be zoomed.
 */
export function keepInSight(map: QelMap, recordSet: RecordSet, region: HTMLElement, mayZoom = false): void {
  const spans = spansOf(map, recordSet);
  if (!spans) return;
  const room = freeRoom(map, region);
  const across: Span = [spans.x[0] - MARGIN, spans.x[1] + MARGIN];
  const down: Span = [spans.y[0] - MARGIN, spans.y[1] + MARGIN];
  const excess = Math.max(lengthOf(down) / lengthOf(room.y), lengthOf(across) / lengthOf(room.x));
  if (mayZoom && excess > 1 && Number.isFinite(excess)) {
    setView(map, { zoom: map.getZoom() - Math.ceil(Math.log2(excess)) });
    keepInSight(map, recordSet, region);
    return;
  }
  const aside = shiftInto(across, room.x);
  const y = shiftInto(down, belowSearch(room.y, [across[0] + aside, across[1] + aside]));
  const x = shiftInto(across, besideButtons(room.x, [down[0] + y, down[1] + y]));
  if (Math.round(x) || Math.round(y)) panBy(map, -x, -y);
}

/** What is left of the room at that side: the search bar lies at its top. */
function belowSearch([start, end]: Span, [left, right]: Span): Span {
  const bar = document.querySelector('.search-toolbar')?.getBoundingClientRect();
  const isBeside = !bar?.width || right < bar.left || left > bar.right;
  return [isBeside ? start : Math.max(start, bar.bottom), end];
}

/** What is left of the room at that height: the map's buttons stand at its right or, on a phone on its side, at its left. */
export function besideButtons([start, end]: Span, [top, bottom]: Span): Span {
  const buttons = document.querySelector('.map-buttons')?.getBoundingClientRect();
  const isBeside = !buttons?.width || bottom < buttons.top || top > buttons.bottom;
  if (isBeside) return [start, end];
  return buttons.left < (start + end) / 2
    ? [Math.max(start, buttons.right), end]
    : [start, Math.min(end, buttons.left)];
}
