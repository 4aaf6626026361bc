import type { ServerRow } from '../../foundation/connection/types.ts';
import type { Location } from '../../platform/map-control/types.ts';
import { DEFAULT_KEYFIELD, KEY_DELIMITER } from '../../records/key-fields.ts';
import { PixelReference } from '../../resources/pixels.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { QelMap } from '../object/types.ts';
import type { PointerEventRecord } from '../pointer/event-manager.ts';

/** A place on a map: that of the event's location, or else of its pixel. */
export interface HitQuestion {
  map: QelMap;
  e: Pick<PointerEventRecord, 'xy' | 'mapEvent'>;
  /** Lines that are drawn up to so many pixels beside the place are wanted too. */
  reach?: number;
}

export function locationOf({ map, e }: HitQuestion): Location | null {
  return e.mapEvent?.location ?? map.tryPixelToLocation(e.xy, PixelReference.Control);
}

/** A record that lies under the finger, or a line beside it. */
export interface Hit {
  /** The record's fields. `_qel_visible` is true on it when the map shows it. */
  record: ServerRow;
  resourceReference: ResourceReference;
  /** The object that was asked. */
  sfi?: unknown;
  /** Of a line that lies beside the finger, in pixels. */
  distance?: number;
}

/** The map shows the record. */
export const isDrawn = ({ record }: Hit) => Boolean(record._qel_visible);

/** A line that the finger hasn't met. */
export const isBeside = ({ distance }: Hit) => distance !== undefined;

export const keyOf = ({ record, resourceReference }: Hit) =>
  (resourceReference.getResource()?.keyFields ?? [DEFAULT_KEYFIELD])
    .map((name) => record[name])
    .join(KEY_DELIMITER);

export const isSameRecord = (one: Hit, other: Hit) =>
  one.resourceReference === other.resourceReference && keyOf(one) === keyOf(other);

export type HitCallback<Question = HitQuestion> = (question: Question, hits: Hit[]) => void;

/**
 * What a layer's reference offers when it can tell by itself what lies at a place. For a reference without `search`,
 * which only shows pictures, the data service is asked.
 */
export interface HitSource {
  /**
   * Calls back once with the records at the place, the uppermost first, and with an empty list when there is none or
   * the reference isn't shown. What is on the device is answered before the call returns: a tap marks it at once.
   */
  search<Question extends HitQuestion>(question: Question, callback: HitCallback<Question>): void;
  /**
   * Whether all records at the place are on the device by now. While they aren't and `search` finds nothing, the data
   * service is asked in its place. Left out by those that always know.
   */
  isLoadedAt?(question: HitQuestion): boolean;
}
