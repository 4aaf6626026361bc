import { fieldThatWaits } from '../../forms/fields/command-fields.tsx';
import { InputValidator as Form, type FormParameters } from '../../forms/form.tsx';
import { getFieldValues } from '../../forms/state/field-values.ts';
import { sectionsOf } from '../../forms/state/reducer.ts';
import { splitFullName } from '../../forms/state/types.ts';
import { withEnteredParts } from '../../forms/validation/incomplete-value.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { clone } from '../../foundation/util/copies.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { isSameContent } from '../../records/as-read.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Table } from '../process/process-file.ts';
import { getCurrentState } from '../state/current-state.ts';
import { endEntries, entriesFor, keepEntries, ownerOf } from '../state/step-entries.ts';
import { isTest } from '../state/test-store.ts';
import type { StepEntries, TaskMemento } from '../state/types.ts';
import { firstOrNew } from './first-record.ts';
import { Base } from './task.ts';

type Values = Table;

/** Names of folders, with those of the record's layer. */
function aliasesFor(context: CommandContext, record: DataRecord | undefined): Table {
  const folders = context?.applicationObjects?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
  const name = record?.getResourceName();
  if (!name) return { ...folders };
  const end = name.lastIndexOf('/');
  return { ...folders, LAYER_FOLDER: name.slice(0, Math.max(end, 0)), LAYER_NAME: name.slice(end + 1) };
}

/** A list that nobody can read, such as a text that was cut off, shows no sections. It stays until there are some again. */
const isUnread = (value: unknown, held: unknown): boolean =>
  Array.isArray(value) && value.length === 0 && Boolean(held) && sectionsOf(held).length === 0;

/** What is null isn't sent, and the service keeps what it has: a value that was taken away becomes the empty text. */
function fill(record: DataRecord, values: Values): void {
  for (const [name, value] of Object.entries(values)) {
    const held = record.val(name);
    if (!isUnread(value, held)) record.val(name, value === null && held != null ? '' : value);
  }
}

/** The form as it looked last, without life. It fills the panel while a step behind it works that shows nothing. */
function pictureOf(surface: HTMLElement): HTMLElement {
  const picture = surface.cloneNode(true) as HTMLElement;
  const controls = surface.querySelectorAll<HTMLInputElement>('input, select, textarea');
  picture.querySelectorAll<HTMLInputElement>('input, select, textarea').forEach((copy, index) => {
    const { type, value, checked } = controls[index];
    if (type !== 'file') copy.value = value;
    copy.checked = checked;
  });
  for (const element of picture.querySelectorAll('[id]')) element.removeAttribute('id');
  picture.inert = true;
  return picture;
}

/** A step that asks the user for the values of a record with a form. */
export abstract class FormStep extends Base {
  protected readonly surface = document.createElement('div');
  private form: Form | null = null;
  private given: RecordSet | undefined;
  private record: DataRecord | undefined;
  /** What the record has got of earlier visits. */
  protected typedBefore: Values = {};
  /** What it came with in the fields that the user has filled in, on all visits. */
  protected cameWith: Values = {};
  /** What its form had offered to the fields when it was last on show. */
  private offers: Values | undefined;
  /** What the step has handed over last. */
  private result: RecordSet | undefined;

  constructor(params?: Table | null, context?: CommandContext | null, label?: string) {
    super(clone(params ?? {}), context, label);
  }

  /** What the form is made with, beside its record and its place. */
  protected abstract formParameters(): Omit<FormParameters, 'surface' | 'record'>;

  /** Writes the answers into the record. */
  protected write(record: DataRecord, values: Values): void {
    fill(record, values);
  }

  override _execute(recordSet?: RecordSet): void {
    this.given = recordSet;
    this.record = recordSet && firstOrNew(recordSet);
    const { record, surface } = this;
    const { entered, cameWith, offers } = getCurrentState()?.memento ?? {};
    const draft =
      record && entriesFor(this.drafts, this.stepId, record, (name) => this.valueIn(record, name));
    this.offers = draft?.offers ?? offers;
    this.cameWith = { ...cameWith };
    this.typedBefore = { ...entered, ...draft?.typed };
    if (record) {
      this.noteOrigin(record, this.typedBefore);
      fill(record, this.typedBefore);
    }
    this.createSurface(this._params, recordSet, undefined, this.context, this.label, () => {
      surface.replaceChildren();
      this.render(surface);
      const { transformerPath, ...others } = this.formParameters();
      const form = new Form({
        transformerPath: transformerPath && fieldReplace(transformerPath, aliasesFor(this.context, record)),
        surface,
        record,
        offers: this.offers,
        cameWith: this.cameWith,
        ...others,
      });
      this.form = form;
      form.render();
    });
  }

  end(callback: () => void, errCallback?: () => void): void {
    const { form, record } = this;
    if (isTest()) {
      this.handOver(this.given);
      this.dispose(callback);
      return;
    }
    if (!form?.isShown || !record) {
      errCallback?.();
      return;
    }
    form.validate(
      (values) => {
        // The user may have gone back meanwhile.
        if (this.form !== form || !this.isCurrent) return;
        const entered = this.enteredIn(values, record);
        this.noteOrigin(record, entered);
        const answered = record.clone(true);
        // What was typed on an earlier visit into a field that is hidden by now is no answer.
        for (const name of Object.keys(this.typedBefore))
          if (!Object.hasOwn(values, name)) answered.val(name, this.cameWith[name]);
        this.write(answered, values);
        this.typedBefore = { ...this.typedBefore, ...entered };
        this.offers = form.offers;
        this.result = new RecordSet(answered.getCompositeKeyField());
        this.result.setRecord(answered, true);
        endEntries(this.drafts, this.stepId, record);
        this.handOver(this.result);
        const picture = pictureOf(this.surface);
        this.close();
        this.surface.append(picture);
        callback();
      },
      (values) => {
        this.refuse(values);
        errCallback?.();
      },
    );
  }

  /** The form stays, and shows what is wrong. */
  protected refuse(_values: Values): void {}

  answersSoFar(): StepEntries | undefined {
    const { form, record } = this;
    if (!form?.isShown || !record) return undefined;
    const values = withEnteredParts(
      getFieldValues({ storePath: form.params.storePath, formId: form.formId }),
    );
    const awaiting = fieldThatWaits(this.surface);
    // Its picture comes into the section as it is now.
    const group = splitFullName(awaiting ?? '')?.group;
    const typed = {
      ...this.typedBefore,
      ...this.enteredIn(values, record),
      ...(group && { [group]: values[group] }),
    };
    this.noteOrigin(record, typed);
    return { typed, cameWith: { ...this.cameWith }, of: ownerOf(record), offers: form.offers, awaiting };
  }

  protected noteOrigin(record: DataRecord, entered: Values): void {
    for (const name of Object.keys(entered))
      if (!Object.hasOwn(this.cameWith, name)) this.cameWith[name] = this.valueIn(record, name) ?? null;
  }

  /** What the record has for a field of the form. */
  protected valueIn(record: DataRecord, name: string): unknown {
    return record.val(name);
  }

  private enteredIn(values: Values, record: DataRecord): Values {
    const isEntered = ([name, value]: [string, unknown]) =>
      Object.hasOwn(this.typedBefore, name) || !isSameContent(value, record.val(name));
    return Object.fromEntries(Object.entries(values).filter(isEntered));
  }

  /** What was typed is there when the user comes to the form again. */
  private keepDraft(): void {
    this.form?.leaveField();
    const entries = this.answersSoFar();
    if (entries) keepEntries(this.drafts, this.stepId, entries);
  }

  dispose(callback: () => void): void {
    this.keepDraft();
    this.close();
    callback();
  }

  private close(): void {
    this.form?.dispose();
    this.form = null;
  }

  override _saveState(memento: TaskMemento): TaskMemento {
    const { result: recordSet, typedBefore: entered, cameWith, offers } = this;
    return { ...memento, recordSet, entered, cameWith, offers };
  }

  override _restoreState({ recordSet }: TaskMemento): void {
    this.result = recordSet ?? this.result;
  }
}
