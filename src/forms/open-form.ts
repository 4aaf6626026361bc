import { dispatch } from '../foundation/store/store-manager.ts';
import { clone, objectsAreEqual } from '../foundation/util/copies.ts';
import type { FormDefinitionResult, WidgetProps } from './definition/types.ts';
import {
  entryOf,
  type FormPlace,
  isHidden,
  offersIn,
  substoreAt,
  valuesOf,
  visibleValuesOf,
} from './state/field-values.ts';
import { idOfField, RecordChoices } from './state/record-choices.ts';
import {
  addSection,
  changeField,
  closeForm,
  leaveField,
  noteFormValues,
  openForm,
  removeSection,
  setFormErrors,
  touchForm,
} from './state/reducer.ts';
import { type FieldAddress, type FieldValues, isFieldEntry, type Substore } from './state/types.ts';
import { findIncomplete, INCOMPLETE_MESSAGE } from './validation/incomplete-value.ts';
import type { ValidationMessages } from './validation/types.ts';
import { messageText, runValidators, type ValidatorTable } from './validation/validation-run.ts';

/** What a widget calls when its user does something. They stay the same for as long as the field is there. */
export interface FieldOperations {
  /** Takes the new value, or the event of a control that holds it. */
  onChange(valueOrEvent: unknown): void;
  /**
   * The field was left: it may show its errors from now on, and the form is validated. A value that is handed over is
   * stored; an event or nothing keeps what the field has.
   */
  onBlur(valueOrEvent?: unknown): void;
  /** The list that is on its way may not have what is chosen: whoever wants to go on waits for it. Gives what ends that. */
  awaitList(): () => void;
  /** A new list has come without what was chosen. */
  onLoss(): void;
}

function valueOfControl(control: any): unknown {
  if (control.type === 'checkbox') return control.checked;
  if (control.type === 'select-multiple')
    return Array.from(control.selectedOptions, ({ value }: any) => value);
  return control.value;
}

/** Also gets a copy of the values without the hidden fields. */
type FormRunEnd = (allValid: boolean, messages: ValidationMessages, values: FieldValues) => void;

/** The fields of the definition, those of rows among them. */
export function fieldsOf({ fieldPropertyArray = [] }: FormDefinitionResult): WidgetProps[] {
  return fieldPropertyArray.flat();
}

const isForDates = ({ type }: Pick<WidgetProps, 'type'>) => /^(date|time|datetime)$/i.test(String(type));

/** What the form on the screen has to hear beside the changes of the store. */
interface DrawnForm {
  redraw(): void;
  /** Runs what may move the fields. */
  whenAtRest(run: () => void): void;
  /** The user has changed something. */
  valueChanged(): void;
  /** So many answers have kept the form from going on. */
  showRefusal(count: number): void;
}

/** The state of one form on the screen, and what happens to it. Knows no page. */
export class OpenForm {
  readonly place: FormPlace;
  readonly validators: ValidatorTable;
  readonly choices: RecordChoices;
  /** By field key, from the last validation. */
  warnings: Readonly<Record<string, string>> = {};
  view: DrawnForm | undefined;
  private isOpen = true;
  private runs = 0;
  private markedRun = 0;
  private readonly operations = new Map<string, FieldOperations>();
  /** Lists that are on their way, and may not have what is chosen. */
  private readonly awaited = new Set<Promise<void>>();
  /** So many choices have gone with a new list. */
  private losses = 0;

  constructor(
    place: FormPlace,
    definition: FormDefinitionResult,
    /** For the author of the form. */
    readonly name: string,
    /** What an earlier form over the same record had offered to its fields. */
    offers: Readonly<FieldValues> = {},
  ) {
    this.place = place;
    this.validators = definition.validators ?? {};
    const fields = fieldsOf(definition).flatMap((field) => [field, ...(field.childfield ?? [])]);
    const searching = fields.filter(({ type }) => String(type).toLowerCase() === 'linkrecord');
    this.choices = new RecordChoices(new Set(searching.map(({ key }) => key)));
    const keysByName = new Map<string, string>();
    const dateKeys = new Set<string>();
    for (const { name, key, type, childfield = [] } of fieldsOf(definition)) {
      for (const field of [{ key, type }, ...childfield]) if (isForDates(field)) dateKeys.add(field.key);
      const ownKey = key.replace(/\[\]$/, '');
      if (ownKey !== name) keysByName.set(name, ownKey);
    }
    const { fieldKeys = [], initialValues = {} } = definition;
    dispatch(openForm(place.formId, { fieldKeys, initialValues, keysByName, dateKeys }));
    for (const [name, value] of Object.entries(offers)) {
      const entry = this.substore && entryOf(this.substore, name);
      if (isFieldEntry(entry)) entry.autoFillValue = value;
    }
  }

  /** With it, a later form over the same record knows which values are its own, and not the user's. */
  get offers(): FieldValues {
    return this.substore ? offersIn(this.substore) : {};
  }

  get substore(): Substore | undefined {
    return this.isOpen ? substoreAt(this.place) : undefined;
  }

  operationsOf(address: FieldAddress): FieldOperations {
    const id = idOfField(address);
    let operations = this.operations.get(id);
    if (!operations) {
      operations = this.makeOperations(address);
      this.operations.set(id, operations);
    }
    return operations;
  }

  /** A command may answer when the form is long gone, and another has its name. Such values are dropped. */
  private makeOperations(address: FieldAddress): FieldOperations {
    const { formId } = this.place;
    const change = (value: unknown) => {
      if (!this.isOpen) return;
      this.view?.valueChanged();
      dispatch(changeField(formId, address, value));
    };
    return {
      onChange: (value) => change(value instanceof Event ? valueOfControl(value.target) : value),
      onBlur: (value) => {
        if (!this.isOpen) return;
        if (value !== undefined && !(value instanceof Event)) change(value);
        const leave = () => {
          if (!this.isOpen) return;
          dispatch(leaveField(formId, address));
          this.validate();
        };
        if (this.view) this.view.whenAtRest(leave);
        else leave();
      },
      awaitList: () => {
        let end = () => {};
        const list = new Promise<void>((resolve) => {
          end = resolve;
        });
        this.awaited.add(list);
        return () => {
          this.awaited.delete(list);
          end();
        };
      },
      onLoss: () => {
        this.losses++;
      },
    };
  }

  /** Draws the fields anew that a chosen record fills in. */
  fillIn(): void {
    this.view?.redraw();
    if (this.isOpen) dispatch(noteFormValues(this.place.formId));
  }

  addSection(group: string, children: readonly string[], values: FieldValues): void {
    this.view?.valueChanged();
    dispatch(addSection(this.place.formId, group, children, values));
  }

  removeSection(group: string, section: number): void {
    this.view?.valueChanged();
    dispatch(removeSection(this.place.formId, group, section));
    // What is said of the sections behind it belongs to their new places.
    this.validate();
  }

  /** From now on each field shows what is wrong with it. */
  touchAll(): void {
    dispatch(touchForm(this.place.formId));
  }

  /**
   * Validates the form for somebody who wants to go on, once all lists are there that may not have what is chosen. Whoever loses a
   * choice by that is to see it first.
   */
  validateToEnd(end: FormRunEnd, losses = this.losses): void {
    if (this.awaited.size === 0) {
      this.validate((allValid, ...rest) => end(allValid && losses === this.losses, ...rest));
      return;
    }
    this.validate();
    Promise.all(this.awaited).then(() => this.validateToEnd(end, losses));
  }

  /**
   * Validates the form and marks its fields. An older run that is answered late doesn't undo the marks of a newer one.
   * `end` hears of the values that the form has by then: what was entered meanwhile is validated first.
   */
  validate(end?: FormRunEnd): void {
    const { substore } = this;
    if (!substore) return;
    this.runs++;
    const run = this.runs;
    const visible = visibleValuesOf(substore);
    const input = {
      values: valuesOf(substore),
      visible,
      validators: this.validators,
      isHidden: (key: string) => isHidden(substore, key),
    };
    let isLate = false;
    const atOnce = runValidators(input, (allValid, messages) => {
      const now = this.substore;
      if (end && isLate && now && !objectsAreEqual(visible, visibleValuesOf(now))) {
        this.validate(end);
        return;
      }
      const complete = withIncomplete(visible, messages);
      if (run > this.markedRun && this.isOpen) {
        this.markedRun = run;
        this.mark(complete);
      }
      end?.(allValid && complete === messages, complete, clone(visible));
    });
    isLate = true;
    // Whoever has to fetch something first may wait for the line. What the others say is there.
    if (run > this.markedRun) this.mark(withIncomplete(visible, atOnce));
  }

  private mark({ errors = {}, warnings = {} }: ValidationMessages): void {
    const hadWarnings = Object.keys(this.warnings).length > 0;
    this.warnings = warnings;
    const shown = Object.entries(errors).map(([key, text]) => [key, text || '[Invalid input]']);
    dispatch(setFormErrors(this.place.formId, Object.fromEntries(shown)));
    if (hadWarnings || Object.keys(warnings).length > 0) this.view?.redraw();
  }

  close(): void {
    this.isOpen = false;
    dispatch(closeForm(this.place.formId));
  }
}

/** Says of each half-filled field that it is one, whatever its validators made of it. */
function withIncomplete(visible: Readonly<FieldValues>, messages: ValidationMessages): ValidationMessages {
  const errors = { ...messages.errors };
  let hasMore = false;
  findIncomplete(visible, (key) => {
    if (errors[key]?.includes(INCOMPLETE_MESSAGE)) return;
    hasMore = true;
    errors[key] = messageText(undefined, INCOMPLETE_MESSAGE);
  });
  return hasMore ? { errors, warnings: messages.warnings ?? {} } : messages;
}
