import './waiting-mark.css';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { Pushpin } from '../../platform/map-control/types.ts';
import type { QelMap } from '../object/types.ts';
import { locationOf } from './hits.ts';
import type { SmartSelector } from './smart-selector.ts';

/** Pixels across the ring. */
const SIZE = 44;

/** Has a ring on the map show where a tap waits for an answer. */
export function showWaitingTaps(map: QelMap, selector: SmartSelector): void {
  let ring: Pushpin | null = null;
  selector.addCallback('rlsAwaited', (position) => {
    if (ring) map.entities.remove(ring);
    ring = null;
    const location = position && locationOf({ map, e: position });
    if (!location) return;
    const { Point, Pushpin } = mapControl();
    const anchor = new Point(SIZE / 2, SIZE / 2);
    ring = new Pushpin(location, { icon: '', typeName: 'tap-waits', width: SIZE, height: SIZE, anchor });
    map.entities.add(ring);
  });
}
