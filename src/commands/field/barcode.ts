import { QelEvent } from '../../foundation/events/event.ts';
import { Qel } from '../../foundation/names/names.ts';
import { clone } from '../../foundation/util/copies.ts';
import { error } from '../../foundation/util/log.ts';
import { canScanBarcode, type ScanResult, scanBarcode } from '../../platform/shell/barcode.ts';
import { openOnce } from '../../platform/shell/open-once.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { AbstractCommand, type CommandOutcome } from '../base/abstract-command.ts';
import { findParameterFile } from '../base/parameter-file.ts';
import { type CommandParameters, isPlainObject } from '../base/parameters.ts';

interface BarcodeParameters {
  /** The field that gets the code; "FIELD.member.member" leads into the JSON text of a field. */
  BarcodeField?: string;
  [name: string]: any;
}

/**
 * Scans a barcode into a field of all records that it is run on. Every scan is announced, also one that the user
 * cancelled, which has no value.
 */
export class Barcode extends AbstractCommand<BarcodeParameters> {
  /** Whether there is a dialog to show first is known before the tap: on a weak line the scanner opens at once. */
  static prepare(_resource: unknown, params: CommandParameters): void {
    const ignore = () => {};
    if (canScanBarcode()) findParameterFile(new Barcode(params, Qel.CommandContext), 'RTC', ignore);
  }

  readonly commandExecuted = new QelEvent<CommandOutcome<string>>();
  readonly commandLabel: string | undefined;
  private recordSet: RecordSet | undefined;

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    this.commandLabel = label;
    this.rtcLoaded.addCallback(() => this.rtcCallback());
  }

  protected override getDefaultParameters(): BarcodeParameters {
    return { BarcodeField: undefined };
  }

  override isEnabled(): boolean {
    return canScanBarcode();
  }

  override exec(recordSet?: unknown): void {
    this.recordSet = recordSet instanceof RecordSet ? recordSet : undefined;
    this.getRTC()?.load();
  }

  /** The parameters of the run are there. */
  async rtcCallback(): Promise<void> {
    if (!this.isEnabled()) {
      error('Scanner plugin missing');
      showToast('This device has no barcode scanner.', { header: this.label });
      return;
    }
    try {
      const result = await openOnce(this, scanBarcode);
      if (result) this.takeResult(result);
    } catch (failure) {
      error(failure);
      showToast('The barcode could not be scanned.', { header: this.label });
      this.commandExecuted._notify({ self: this, executed: false });
    }
  }

  private takeResult({ code, type }: ScanResult): void {
    const { BarcodeField } = this.params;
    if (type !== 'Cancel' && code && BarcodeField) {
      const records = this.recordSet?.toArray() ?? [];
      const missed = records.filter((record) => !writeCode(record, BarcodeField, code));
      if (missed.length > 0) {
        error(`Barcode: ${BarcodeField} can not be written, since its field holds something else.`);
        showToast(`The code ${code} could not be stored.`, { header: this.label });
      }
    }
    // Run from a menu, nobody else would tell what was read.
    if (code && !this.recordSet && !this.commandExecuted.hasListener())
      showToast(code, { header: this.label });
    this.commandExecuted._notify({ self: this, executed: true, value: code });
  }
}

/** Answers whether the record has the code now. */
function writeCode(record: DataRecord, target: string, code: string): boolean {
  const isPath = target.indexOf('.') > 0 && !target.endsWith('.');
  const [field, ...path] = isPath ? target.split('.') : [target];
  if (path.length === 0) {
    record.val(field, code);
    return true;
  }
  const text = withMember(record.val(field), path, code);
  if (text === null) return false;
  record.val(field, text);
  return true;
}

/** The JSON of a field with the value at the path. Null when that would replace what the user or others have stored there. */
function withMember(content: unknown, path: string[], value: string): string | null {
  if (path.some((step) => step in Object.prototype)) return null;
  let root: unknown;
  try {
    root = typeof content === 'string' && content.trim() ? JSON.parse(content) : clone(content || {});
  } catch {
    return null;
  }
  const steps = path.slice(0, -1);
  let current = root;
  for (const step of steps) {
    if (!isPlainObject(current)) return null;
    current[step] ??= {};
    current = current[step];
  }
  if (!isPlainObject(current)) return null;
  current[path[path.length - 1]] = value;
  return JSON.stringify(root);
}
