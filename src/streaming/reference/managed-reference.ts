/*
 * Puts the data manager's knowledge of buckets, records, requests and rendering behind the
 * reference, so that callers need not hold the manager themselves. The methods keep no state of
 * their own: each call goes to whatever manager is set at that moment, which must therefore be
 * there before the first one.
 */
import type { ServerJSON } from '../../foundation/connection/types.ts';
import type { Record } from '../../records/record.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import type { Bucket, BucketRow } from '../bucket-row.ts';
import type { StreamingDataManager } from '../data-manager.ts';
import type { AnyBox } from '../quad-tree.ts';
import type { ViewBox } from '../types.ts';

/** A reference that passes on what its data manager knows. */
export class ManagedReference extends ResourceReference {
  /**
   * With declare no field is emitted. A plain field could be reset to undefined after the base
   * constructor has run, and lose a manager set during it.
   */
  declare sDataManager: StreamingDataManager;

  /**
   * Nothing is carried over from the manager before: its buckets, records and counts are no longer
   * reached through this reference.
   */
  setDataManager(manager: StreamingDataManager): void {
    this.sDataManager = manager;
  }

  getDataManager(): StreamingDataManager {
    return this.sDataManager;
  }

  getRecordFromRecordTable(id: unknown): Record | null {
    return this.sDataManager.getRecordFromRecordTable(id);
  }

  getRecordTable(): { [key: string]: Record } {
    return this.sDataManager.getRecordTable();
  }

  removeRecord(keyName: string, keyValue: unknown, cftid?: string | null): boolean {
    return this.sDataManager.removeRecord(keyName, keyValue, cftid);
  }

  /**
   * The parameter types are taken from the manager, so a change of its signature reaches the
   * callers of this method too.
   */
  runInspectors(...args: Parameters<StreamingDataManager['runInspectors']>): ServerJSON {
    return this.sDataManager.runInspectors(...args);
  }

  getNumOfRequestsSent(): number {
    return this.sDataManager.getNumOfRequestsSent();
  }

  getNumOfRequestsReturned(): number {
    return this.sDataManager.getNumOfRequestsReturned();
  }

  /**
   * The id is a quadkey or the catch-all key; callers must be ready for null.
   */
  getBucketById(id: string): Bucket | null {
    return this.sDataManager.getBucketById(id);
  }

  getRecordByField(cftid: string, value: unknown, field: string): BucketRow[] | null {
    return this.sDataManager.getRecordByField(cftid, value, field);
  }

  getActiveRecord(): unknown {
    return this.sDataManager.getActiveRecord();
  }

  setActiveRecord(record: unknown): void {
    this.sDataManager.setActiveRecord(record);
  }

  getRecordsFound(): BucketRow[] {
    return this.sDataManager.getRecordsFound();
  }

  /**
   * Takes no number, unlike what a setter suggests: the manager settles the value itself.
   */
  setTimesToRender(): void {
    this.sDataManager.setTimesToRender();
  }

  getTimesToRender(): number {
    return this.sDataManager.getTimesToRender();
  }

  resetTimesToRender(): void {
    this.sDataManager.resetTimesToRender();
  }

  getMaxTimesToRender(): number {
    return this.sDataManager.getMaxTimesToRender();
  }

  getEndSignal(): boolean {
    return this.sDataManager.getEndSignal();
  }

  intersect(point: AnyBox | null, bbox: AnyBox | null): boolean {
    return this.sDataManager.intersect(point, bbox);
  }

  countTimesToRender(bbox: ViewBox, params: { disableServerCalls?: any }): number {
    return this.sDataManager.countTimesToRender(bbox, params);
  }
}
