import type { Record as DataRecord } from '../../records/record.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Table } from '../process/process-file.ts';
import { FormStep } from './form-step.ts';

/** A form for a photo, which goes into the field of the record that a parameter names. */
export class TakePhoto extends FormStep {
  constructor(params?: Table | null, context?: CommandContext | null, label?: string) {
    super({ PhotoField: 'Photo', ...params }, context, label);
  }

  /** They hold as they are configured; so the workflow's own connection is none of them. */
  protected override formParameters() {
    const { InputValidatorPath, FormTitle, ConnectionId, storePath } = this.configured;
    return {
      transformerPath: InputValidatorPath ?? '',
      dialogTitle: FormTitle || 'Take Photo',
      connectionId: ConnectionId || 'MX',
      storePath: storePath || 'QEL.RF',
    };
  }

  protected override write(record: DataRecord, values: Table): void {
    const { PHOTO, ...others } = values;
    super.write(record, others);
    record.val(this._params.PhotoField, PHOTO || others.PHOTO2);
  }
}
