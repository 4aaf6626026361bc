/*
 * Feeds the form step with settings from the step's parameters, traces the accepted answers while
 * a run is being recorded, and logs the values of a refused form.
 */
import { debug } from '../../foundation/util/log.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { Table } from '../process/process-file.ts';
import { Debug, isRecording } from '../state/trace.ts';
import { FormStep } from './form-step.ts';

/** A form as a step. */
export class InputValidator extends FormStep {
  protected override formParameters() {
    return {
      transformerPath: this.textParameter('InputValidatorPath'),
      dialogTitle: this.textParameter('FormTitle'),
      connectionId: this.textParameter('ConnectionId') || 'MX',
      storePath: this.textParameter('storePath') || 'QEL.RF',
      showFields: this.textParameter('showFields') ?? '',
      hideFields: this.textParameter('hideFields') ?? '',
      applicationObjects: this.context?.applicationObjects,
    };
  }

  protected override write(record: DataRecord, values: Table): void {
    // The resource is spread last, so it wins over a field of that name. The trace gets the
    // answers before the inherited write can turn a null into an empty text.
    if (isRecording()) Debug.StatorInputToJSON({ ...values, resource: record.getResourceName() });
    super.write(record, values);
  }

  protected override refuse(values: Table): void {
    debug(`Input validator form values are invalid: ${JSON.stringify(values)}`);
  }
}
