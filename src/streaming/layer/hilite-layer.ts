import { error } from '../../foundation/util/log.ts';
import type { LayerParameters } from '../../map/layers/server-layer.ts';
import type { QelMap } from '../../map/object/types.ts';
import { RecordSet } from '../../records/record-set.ts';
import { StreamingFeatureLayer } from './streaming-feature-layer.ts';

/** Shows the records that the app gives it, and asks the data service for none. */
export class SFLHiLiteLayer extends StreamingFeatureLayer {
  constructor(
    tagOrXml?: string | Element | null,
    connectionId?: string | null,
    params?: LayerParameters | null,
    map?: QelMap | null,
  ) {
    super(tagOrXml, connectionId, params, map);
    this.handlerlsfound = this.handlerlsfound.bind(this);
    for (const reference of this._resourceReferences) reference.disableServerCalls = 'true';
  }

  override getClassName(): string {
    return 'SFLHiLiteLayer';
  }

  /** The style is fetched ahead, so that the first record is shown as fast as the others. */
  override _joinMap(map: QelMap): void {
    super._joinMap(map);
    for (const reference of this._resourceReferences) reference.getLdr();
  }

  /** Adds each record to the references of its resource. */
  setData(recordSet: RecordSet): void {
    if (!(recordSet instanceof RecordSet)) {
      error('Invalid RecordSet');
      return;
    }
    for (const reference of this._resourceReferences) {
      const resourceName = reference.resourceName.toLowerCase();
      for (const record of recordSet.toArray()) {
        if (String(record.getResourceName()).toLowerCase() !== resourceName) continue;
        reference.addRecordCA(record.toJSON().record);
      }
    }
    this.refresh();
  }

  clear(): void {
    for (const reference of this._resourceReferences) reference.clearCache();
  }

  /** Shows these records and no others. */
  handlerlsfound(recordSet: RecordSet): void {
    if (!(recordSet instanceof RecordSet)) {
      error('SmartSelector: Invalid RLS data');
      return;
    }
    this.clear();
    this.setData(recordSet);
  }
}
