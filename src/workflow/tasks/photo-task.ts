import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Table } from '../process/process-file.ts';
import { FormStep } from './form-step.ts';

/** A form for a photo, which goes into the field of the record that a parameter names. */
export class TakePhoto extends FormStep {
  /** What the record itself has in a field of the name that the photo has in the form. */
  private own: unknown;

  constructor(params?: Table | null, context?: CommandContext | null, label?: string) {
    super({ PhotoField: 'Photo', ...params }, context, label);
  }

  /** They hold as they are configured; so the workflow's own connection is none of them. */
  protected override formParameters() {
    return {
      transformerPath: this.asConfigured('InputValidatorPath') ?? '',
      dialogTitle: this.asConfigured('FormTitle') || 'Take Photo',
      connectionId: this.asConfigured('ConnectionId') || 'MX',
      storePath: this.asConfigured('storePath') || 'QEL.RF',
    };
  }

  override _execute(recordSet?: RecordSet): void {
    this.own = recordSet?.getByIndex(0)?.val('PHOTO');
    super._execute(recordSet);
  }

  /** The form's field of that name stands for the one that the parameter names. */
  protected override valueIn(record: DataRecord, name: string): unknown {
    return record.val(name === 'PHOTO' ? this._params.PhotoField : name);
  }

  protected override write(record: DataRecord, values: Table): void {
    const { PHOTO, ...others } = values;
    if (this.own === undefined) record.remove('PHOTO');
    else record.val('PHOTO', this.own);
    const photo = PHOTO || others.PHOTO2;
    const isTakenAway = !photo && this.typedBefore.PHOTO;
    const { PhotoField } = this._params;
    this.noteOrigin(record, { [PhotoField]: photo });
    // Where a new photo is taken away again, the record keeps its own.
    const kept = photo || this.cameWith[PhotoField];
    super.write(record, { ...others, ...((photo || isTakenAway) && { [PhotoField]: kept }) });
  }
}
