import { debug } from '../../foundation/util/log.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { Table } from '../process/process-file.ts';
import { Debug, isRecording } from '../state/trace.ts';
import { FormStep } from './form-step.ts';

/** A form as a step. */
export class InputValidator extends FormStep {
  protected override formParameters() {
    const { InputValidatorPath, FormTitle, ConnectionId, storePath, showFields, hideFields } = this._params;
    return {
      transformerPath: InputValidatorPath,
      dialogTitle: FormTitle,
      connectionId: ConnectionId || 'MX',
      storePath: storePath || 'QEL.RF',
      showFields: showFields ?? '',
      hideFields: hideFields ?? '',
      applicationObjects: this.context?.applicationObjects,
    };
  }

  protected override write(record: DataRecord, values: Table): void {
    if (isRecording()) Debug.StatorInputToJSON({ ...values, resource: record.getResourceName() });
    super.write(record, values);
  }

  protected override refuse(values: Table): void {
    debug(`Input validator form values are invalid: ${JSON.stringify(values)}`);
  }
}
