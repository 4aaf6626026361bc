import { QelEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { hiliteFeature, removeHiliteFeature } from '../../map/selection/highlight.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { Resource } from '../../resources/resource.ts';
import { completeRecord, SUMMARY_LINK } from '../../search/located-record.ts';
import { tellFailure } from '../../search/notices.ts';
import { close, show } from '../../state/branches/detail-panel.ts';

interface SelectParameters {
  /** The record; `Record` is another name for it. */
  StackObs?: DataRecord;
  Record?: DataRecord;
  Resource?: Resource | null;
  /** False for a record that is only marked on the map. */
  BalloonDisplay?: boolean;
  [further: string]: unknown;
}

/** Shows a record as what is selected: marked on the map, and with its card in the detail panel. */
export class DisplayMapSelect {
  /** What is shown now. */
  static instance: DisplayMapSelect | undefined;

  /** The card is on the screen. */
  readonly displayComplete = new QelEvent<{ record: DataRecord }>();
  private recordSet: RecordSet | undefined;

  constructor(
    private readonly params: SelectParameters,
    _context?: unknown,
  ) {}

  execute(): void {
    DisplayMapSelect.instance?.destroy();
    DisplayMapSelect.instance = this;
    const { StackObs, Record, Resource, BalloonDisplay } = this.params;
    const given = StackObs ?? Record;
    const linked: RecordSet | undefined = given?.getProperty('link')?.[SUMMARY_LINK];
    const record = linked?.getByIndex(0) ?? given;
    if (!record) return;
    const connectionId = Resource?.getConnectionId();
    const display = (found: DataRecord) => {
      // Something else has been selected meanwhile.
      if (DisplayMapSelect.instance !== this) return;
      this.recordSet = new RecordSet(found.getCompositeKeyField());
      this.recordSet.setRecord(found);
      hiliteFeature(this.recordSet);
      if (BalloonDisplay === false) return;
      const isLoaded = found.getResourceName() === ApplicationObjectNames.GENERIC_LOCATE_RESOURCE_NAME;
      dispatch(close());
      dispatch(show(this.recordSet, connectionId, { isLoaded }));
      this.displayComplete._notify({ record: found });
    };
    completeRecord(record, connectionId, display, tellFailure);
  }

  /** Takes away what this command shows, and nothing that the user has selected since. */
  destroy(): void {
    if (DisplayMapSelect.instance === this) DisplayMapSelect.instance = undefined;
    if (!this.recordSet) return;
    const shown = StoreManager.get('QEL.OVV.DetailPanel.recordSet');
    if (shown === this.recordSet) dispatch(close());
    if (!shown || shown === this.recordSet) removeHiliteFeature();
    this.recordSet = undefined;
  }
}
