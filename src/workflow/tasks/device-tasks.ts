/*
 * Steps that use the device or start another piece of work without a form of their own. Each
 * `work` prepares its records, listens for the end of what it starts, and hands the outcome to
 * `report`. Scanning, data reports and activity types write their answer into the step's first
 * record, for which `withRecord` makes sure that there is one. Making an activity needs an
 * existing feature instead, and gives a new set with only the activity in it.
 */
import { Barcode } from '../../commands/field/barcode.ts';
import { DataReportingCommand } from '../../commands/field/data-reporting-command.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { ResolveAliases } from '../../foundation/util/aliases.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { RunActivityType } from '../launcher/run-activity-type.ts';
import { firstOrNew } from './first-record.ts';
import { type Outcome, ServiceTask } from './service-task.ts';

type Report = (outcome: Outcome) => void;

/** Works by itself, whatever kind of element names it. */
abstract class DeviceTask extends ServiceTask {
  protected override get worksAlone(): boolean {
    return true;
  }
}

/** The step's records, with at least one to write into. */
function withRecord(recordSet: RecordSet | undefined): RecordSet {
  // An empty set that was passed in is filled in place. Only a missing one is replaced, and
  // `getByIndex(0)` can be relied on afterwards.
  const records = recordSet ?? new RecordSet(['_QEL_ID']);
  if (records.getCount() === 0) records.setRecord(firstOrNew(records), true);
  return records;
}

/** Scans a barcode into the step's record. */
export class BarcodeReader extends DeviceTask {
  protected override readonly surfaceName = 'ServiceTask_BarcodeReader';

  protected override work(recordSet: RecordSet | undefined, report: Report): void {
    const records = withRecord(recordSet);
    // `BarcodeField` comes after the spread, so the code goes to BARCODE even if the parameters
    // name another field.
    const scanner = new Barcode({ ...this._params, BarcodeField: 'BARCODE' }, this.context, this.label);
    if (!scanner.isEnabled()) {
      report({ failure: 'This device has no barcode scanner.' });
      return;
    }
    // Three endings: not executed is a failure, executed without a value counts as cancelled, and
    // only a value lets the records go on.
    scanner.commandExecuted.addCallback(({ executed, value }) => {
      if (!executed) report({ failure: 'The barcode could not be scanned.' });
      else report(value ? { result: records } : { isCancelled: true });
    });
    scanner.exec(records);
  }
}

/** Reports the step's record as a data issue, and keeps whether that was done. */
export class DataReportingWrapper extends DeviceTask {
  protected override readonly surfaceName = 'ServiceTask_DataReportingWrapper';

  protected override work(recordSet: RecordSet | undefined, report: Report): void {
    const records = withRecord(recordSet);
    const command = new DataReportingCommand(this._params, this.context, 'DataReportingCommand');
    command.executed.addCallback((isSuccess) => {
      // A report that didn't succeed doesn't stop the step. It is kept as false, and anything but
      // exactly true counts as that.
      records.getByIndex(0)!.val('isSuccess', isSuccess === true);
      report({ result: records });
    });
    command.exec(records);
  }
}

/** Makes an activity record for the feature that the step's record is. */
export class CreateActivityWrapper extends DeviceTask {
  protected override readonly surfaceName = 'ServiceTask_CreateActivityWrapper';

  protected override work(recordSet: RecordSet | undefined, report: Report): void {
    // The default name holds an alias, which is resolved below just like one in a configured name.
    const { ResourceName = '$(ACCOUNT_NAME).Public.Activity/Activity', ConnectionId } = this._params;
    const connectionId = ConnectionId || 'LOCAL';
    const name = ResolveAliases(ResourceName, this.context?.applicationObjects);
    const resource = Resource.getResource(name, connectionId);
    const feature = recordSet?.getByIndex(0);
    // Checked before the metadata is loaded, so a step without a feature fails at once.
    if (!resource || !feature) {
      report({ failure: 'There is nothing to make an activity for.' });
      return;
    }
    // The activity is made only when the metadata has been loaded, and the step stays open until
    // then.
    resource.loadResourceMetadata(() => {
      const activity = resource.getNewRecord();
      // For a feature keyed by _QEL_ID, KEYTYPE1 is 'KEY:_QEL_ID' and KEY1 is the key itself.
      // `ActivityProps` come last, so a configured PERFORMED_BY replaces the login.
      const fields = {
        GEOMETRY: feature.val('GEOMETRY') ?? null,
        RESOURCE1: feature.getResourceName(),
        KEYTYPE1: `KEY:${feature.getKeyField()}`,
        KEY1: feature.getKey(),
        PERFORMED_BY: Connections[connectionId]?.login,
        ...this.mapParameter('ActivityProps'),
      };
      for (const [field, value] of Object.entries(fields)) activity.val(field, value);
      const result = new RecordSet(activity.getCompositeKeyField());
      result.setRecord(activity, true);
      // Those who listen to the command get the new set before the step reports its outcome.
      this.commandExecuted._notify(result);
      report({ result });
    });
  }
}

/** Runs the workflow of an activity type, and keeps which one it was. */
export class RunActivityTypeWrapper extends DeviceTask {
  protected override readonly surfaceName = 'ServiceTask_RunActivityTypeWrapper';

  protected override work(recordSet: RecordSet | undefined, report: Report): void {
    const records = withRecord(recordSet);
    const command = new RunActivityType(this._params, this.context, this.label);
    command.executed.addCallback((event) => {
      // Without a `passedEvent` nothing is written to the record. An error fails the step, and any
      // other ending, even one without an event, cancels it.
      if (!event?.passedEvent) {
        report(event?.error ? { failure: event.error } : { isCancelled: true });
        return;
      }
      // With `FieldName` 'APN' and the activity type 'Visit7', the record's APN becomes 'Visit7'.
      records.getByIndex(0)!.val(this._params.FieldName || 'ActivityTypeResponse', event.passedEvent);
      report({ result: records });
    });
    // Comes after the listener, since a key that is refused is answered before `exec` returns.
    command.exec();
  }
}
