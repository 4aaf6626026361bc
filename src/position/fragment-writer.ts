import { inOperationGroup } from '../edits/operation-groups.ts';
import { errorMessage, isOffline } from '../foundation/connection/types.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { error } from '../foundation/util/log.ts';
import type { Record } from '../records/record.ts';
import type { Resource } from '../resources/resource.ts';
import type { GeoTrail } from './trail.ts';

/** Milliseconds until the undo manager is asked again. */
const UNDO_PAUSE = 250;

/** Whether somebody is in the middle of a change, which must be neither closed for him nor mixed with ours. */
function isChangeUnderWay(): boolean {
  return (
    OperationManager.isGroupOpen() ||
    OperationManager.getCurrentOperation() !== null ||
    OperationManager.isBusy()
  );
}

/** Adds a record in an operation group of its own. Hears of a failure once at most. */
function addAlone(resource: Resource, record: Record, onFailure: (failure: unknown) => void): void {
  let hasFailed = false;
  const fail = (failure: unknown) => {
    // What waits for the network or was refused by the service is kept with the other edits of this device.
    if (hasFailed || !(failure instanceof Error) || isOffline(failure)) return;
    hasFailed = true;
    onFailure(failure);
  };

  inOperationGroup('Trail', () => resource.addRecord(record), undefined, fail);
}

/**
 * Writes the points of one recording, a row per fragment. Points that can't be written go back into the trail, and so into
 * the next fragment; after the last one, the writer tries again by itself.
 */
export class FragmentWriter {
  private isLast = false;
  private waiting: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly trail: GeoTrail,
    private readonly resource: Resource,
    private readonly describe: (record: Record) => void,
    /** Milliseconds. */
    private readonly fragmentInterval: number,
  ) {}

  /** Writes what the trail holds and empties it, at once or as soon as nobody else's change is under way. */
  save(): void {
    clearTimeout(this.waiting);
    if (isChangeUnderWay()) {
      // A group may end closed, cancelled or undone, and only the first is announced.
      this.waiting = setTimeout(() => this.save(), UNDO_PAUSE);
      return;
    }
    const { trail, resource } = this;
    const record = resource.getNewRecord();
    this.describe(record);
    const points = trail.getPoints();
    trail.clear();
    addAlone(resource, record, (failure) => {
      error(`GeoLocationRecorder - Error in save trail [${trail.trailId}]: ${errorMessage(failure)}`);
      trail.addCollection([...points, ...trail.getPoints()]);
      if (this.isLast) this.waiting = setTimeout(() => this.save(), this.fragmentInterval);
    });
  }

  saveLast(): void {
    this.isLast = true;
    this.save();
  }
}
