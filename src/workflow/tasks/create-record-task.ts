/*
 * Makes a new record of a layer, fills it from the first record of the step and reports it within
 * the set that stands at `recordsPath`. `makeRecord` gives undefined where the layer can't be had,
 * and `work` then falls back on the source record, so this is no failure of the step. `fill`
 * resolves the configured `Fields` against the source, and runs only if there is one.
 */
import { resolveAliases } from '../../forms/state/aliases.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { valueAt } from '../process/expressions.ts';
import { getCurrentState } from '../state/current-state.ts';
import { type Outcome, ServiceTask } from './service-task.ts';

/** Adds a new record of a layer to a record set of the workflow. */
export class CreateRecordWrapper extends ServiceTask {
  protected override readonly surfaceName = 'ServiceTask_CreateRecordWrapper';

  protected override work(recordSet: RecordSet | undefined, report: (outcome: Outcome) => void): void {
    const former = valueAt(getCurrentState(), this.recordsPath);
    // The record goes into a clone, so the state's set changes only through the reported result.
    const target = former instanceof RecordSet ? former.clone() : new RecordSet(['_QEL_ID']);
    const source = recordSet?.getByIndex(0);
    // With neither a new record nor a source, the set is reported without an addition.
    const record = this.makeRecord() ?? source;
    if (record) {
      if (source) this.fill(record, source);
      target.setRecord(record, true);
    }
    report({ result: target });
  }

  private makeRecord(): DataRecord | undefined {
    const { ConnectionId, ResourceName } = this._params;
    const connectionId = ConnectionId || (Connections.LOCAL ? 'LOCAL' : 'MX');
    const connection = Connections[connectionId];
    if (!connection || typeof ResourceName !== 'string') return undefined;
    try {
      const name = resolveFolderAliases(ResourceName, connection, this.context?.applicationObjects);
      const resource = Resource.getResource(name, connectionId);
      // The default is set on the resource before the record is made, and stays there for later
      // users of the same object.
      if (resource && !resource.keyFields?.length) resource.keyFields = [Resource.DEFAULT_KEYFIELD];
      return resource?.getNewRecord();
    } catch (failure) {
      error(failure);
      return undefined;
    }
  }

  private fill(record: DataRecord, source: DataRecord): void {
    const { record: fields } = source.toJSON();
    // The spread copies the fields before any is written, so aliases still read the former values
    // when the source itself is being filled. The two added names win over fields of the same
    // name.
    const dataObj = { ...fields, _RESOURCE_NAME: source.getResourceName(), _PARAMS: this._params };
    const table = this.mapParameter('Fields');
    // Reads all aliases from the table's text at once: { BODY: '$(APM), $(TITLE)' } gives APM and
    // TITLE.
    const aliases = Array.from(JSON.stringify(table).matchAll(/\$\((\w+)/g), ([, name]) => name);
    this.tellUnread(source, aliases);
    this.tellNotStored(record, Object.keys(table));
    for (const [name, text] of Object.entries(table)) {
      // A null or missing text is resolved as an empty one, not as the word "null".
      record.val(name, resolveAliases({ str: String(text ?? ''), dataObj }));
    }
  }
}
