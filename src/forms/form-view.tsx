/*
 * Draws an open form from its substore and follows the store, drawing again only when that
 * substore is another object than the one drawn last. Each drawing passes the rows through caches,
 * so that unchanged rows and groups can keep their nodes. After a drawing it looks in the page for
 * errors of touched fields that found no place, and lists them above the fields in a second pass.
 * A refused validation adds a notice whose button leads from one wrong field to the next.
 */
import { Component, createRef, type VNode } from 'preact';
import '../platform/look/forms.css';
import '../platform/look/steps.css';
import { StoreManager } from '../foundation/store/store-manager.ts';
import '../foundation/store/drawing.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { afterTap } from '../platform/widgets/after-tap.ts';
import type { Record as DataRecord } from '../records/record.ts';
import type { WidgetProps } from './definition/types.ts';
import { compile } from './fields/compile.ts';
import { drawField } from './fields/draw-field.ts';
import { KeptNodes } from './fields/kept-nodes.ts';
import { MessageText } from './fields/messages.tsx';
import { type FieldProps, type FormShell, HIDE_CLASS, IS_COLLAPSED_CLASS } from './fields/types.ts';
import { listensOnlyWithin } from './listeners/run-listeners.ts';
import type { OpenForm } from './open-form.ts';
import { entryOf } from './state/field-values.ts';
import type { AutoFillValues } from './state/record-choices.ts';
import { isFieldEntry, type Substore, splitFullName } from './state/types.ts';
import {
  goToField,
  goToNextControl,
  goToNextWrongField,
  leadToOwnControl,
  showsMessageOf,
  wrongFields,
} from './wrong-fields.ts';

interface FormViewProps {
  form: OpenForm;
  storePath: string;
  formId: string;
  fieldProperties: (WidgetProps | WidgetProps[])[];
  formTitle: string;
  record?: DataRecord | null;
  applicationObjects?: ObjectRegistry | null;
}

interface FormViewState {
  autoFillValues: AutoFillValues;
  /** How many answers kept the form from going on, until the next change. */
  refused: number;
  /** Errors of fields that don't show them, with the field's label. */
  elsewhere: readonly Elsewhere[];
}

interface Elsewhere {
  key: string;
  label: string;
  text: string;
}

/**
 * Labels are left out, since they are derived from the key.
 */
const isSameList = (one: readonly Elsewhere[], other: readonly Elsewhere[]) =>
  one.length === other.length &&
  one.every(({ key, text }, i) => key === other[i].key && text === other[i].text);

/** Draws the fields of an open form, anew after each change of its state. */
export class FormView extends Component<FormViewProps, FormViewState> implements FormShell {
  override state: FormViewState = { autoFillValues: {}, refused: 0, elsewhere: [] };
  /**
   * Taken once, when the view is made: another form needs a view of its own, which its owner gets
   * by giving a new `key`.
   */
  readonly form = this.props.form;
  private readonly element = createRef<HTMLFormElement>();
  private readonly rows = new KeptNodes();
  /**
   * Kept by the field's definition object, while rows are kept by their index.
   */
  private readonly groups = new KeptNodes<VNode<FieldProps> | undefined>();
  /**
   * The substore of the last drawing. Both the store listener and the search for errors rely on
   * it, so `render` has to set it each time.
   */
  private drawn: Substore | undefined;
  /** The wrong field to which the user was led last. */
  private lastWrong: HTMLElement | undefined;
  /**
   * Also serves as the sign that the view is still there: unmounting empties it, and a late notice
   * from the store then draws nothing.
   */
  private endWatching: (() => void) | undefined = StoreManager.getStore().subscribe(() => {
    if (this.endWatching && this.form.substore !== this.drawn) this.forceUpdate();
  });

  override componentDidMount(): void {
    // From here on the form can reach the view, for instance to show a refusal. Preact doesn't
    // call `componentDidUpdate` after the first drawing, so the next line does, for errors that
    // are there from the start.
    this.form.view = this;
    this.componentDidUpdate();
  }

  /**
   * Draws even if the substore is the same object, which the store listener would pass over.
   */
  redraw(): void {
    this.forceUpdate();
  }

  readonly whenAtRest = afterTap;

  valueChanged(): void {
    // The count is out of date with the first change. The test spares a drawing when no notice is
    // shown.
    if (this.state.refused > 0) this.setState({ refused: 0 });
  }

  /** What is wrong with a field that isn't drawn, or that has no place for it, stands above all fields. */
  override componentDidUpdate(): void {
    const form = this.element.current;
    // Without a substore nothing was drawn, and `errors` would have nothing to read.
    if (!form || !this.drawn) return;
    const elsewhere = this.errors().filter(({ key }) => !showsMessageOf(form, this.idOf(key)));
    // Setting the state leads back into this method, and `filter` gives a new array each time.
    // Without the comparison of contents the drawing would never come to rest.
    if (!isSameList(elsewhere, this.state.elsewhere)) this.setState({ elsewhere });
  }

  override componentWillUnmount(): void {
    this.endWatching?.();
    this.endWatching = undefined;
  }

  private get fields(): WidgetProps[] {
    return this.props.fieldProperties.flat();
  }

  /**
   * Fields within a section aren't among `fields`, so for them the key itself is the id.
   */
  private idOf(key: string): string {
    return this.fields.find((field) => field.key === key)?.id ?? key;
  }

  /** The errors of touched fields. */
  private errors(): Elsewhere[] {
    const data = this.drawn as Substore;
    const errors: Elsewhere[] = [];
    for (const [key, entry] of Object.entries(data)) {
      const text = Array.isArray(entry) ? undefined : (entry as { error?: string }).error;
      // An error may lie under a key whose entry is no field, as with fields in sections.
      // `entryOf` then finds the field that tells whether it was touched.
      const field = isFieldEntry(entry) ? entry : entryOf(data, key);
      if (text && isFieldEntry(field) && field.touched) errors.push({ key, text, label: this.labelOf(key) });
    }
    return errors;
  }

  /**
   * A field in a section is named after its group, counted from one: index 1 in a group labelled
   * "Owners" with a child labelled "Name" gives "Owners 2, Name".
   */
  private labelOf(key: string): string {
    const own = this.fields.find((field) => field.key === key);
    if (own) return String(own.label || own.name);
    const { group, index = 0, child } = splitFullName(key) ?? {};
    const section = this.fields.find((field) => field.key === `${group}[]`);
    const field = section?.childfield?.find(({ name }) => name === child);
    const title = [section?.grouplabel || section?.label, index + 1].filter(Boolean).join(' ');
    return `${title}, ${field?.label || child}`;
  }

  /** Leads to the first wrong answer, and says how many there are. */
  showRefusal(count: number): void {
    this.setState({ refused: count });
    const form = this.element.current;
    if (!form) return;
    // Remembered as the place from which the button in the notice goes on.
    [this.lastWrong] = wrongFields(form);
    goToField(this.lastWrong);
  }

  private goToNextWrong = (): void => {
    this.lastWrong = goToNextWrongField(this.element.current as Element, this.lastWrong);
  };

  /** A group whose fields look at nothing outside of it is left alone while the user types elsewhere. */
  private drawGroup(field: WidgetProps, sections: unknown, data: Substore): VNode<FieldProps> | undefined {
    // `compile` gets a shallow copy, while `field` itself remains the key under which the group is
    // kept.
    const draw = () => compile({ ...field } as FieldProps, this, data, (props) => props);
    if (!listensOnlyWithin(field)) return draw();
    // "OWNERS[]" becomes "OWNERS[". With the bracket, the keys of a group named "OWNERS_OLD" don't
    // match.
    const start = `${field.key.slice(0, -2)}[`;
    const errors = Object.keys(data).flatMap((key) => (key.startsWith(start) ? [data[key]] : []));
    // All that may change the group's look has to be in this list, or the group could be left
    // standing with old contents.
    const parts = [sections, this.state.autoFillValues, this.form.warnings, ...errors];
    return this.groups.keep(field, parts, draw);
  }

  private drawOne(field: WidgetProps, data: Substore): VNode<FieldProps> | undefined {
    const entry = entryOf(data, field.key);
    if (!isFieldEntry(entry)) return this.drawGroup(field, entry, data);
    return drawField(field, { address: { key: field.key }, entry, error: entry.error }, this, data);
  }

  private drawRow(row: WidgetProps | WidgetProps[], index: number, data: Substore) {
    // Fields that give no node drop out here, so a row may end up empty.
    const widgets = [row].flat().flatMap((field) => this.drawOne(field, data) ?? []);
    return this.rows.keep(index, widgets, () => {
      // Has to come first: `every` is true for an empty list, which would draw an empty collapsed
      // section.
      if (widgets.length === 0) return null;
      const isCollapsed = widgets.every(({ props }) => props.hidden === HIDE_CLASS);
      return (
        <section key={index} class={`card-section${isCollapsed ? ` ${IS_COLLAPSED_CLASS}` : ''}`}>
          <div class="row">{widgets}</div>
        </section>
      );
    });
  }

  private goOn = (event: KeyboardEvent): void => {
    const control = event.target as HTMLElement;
    // Enter in a text area still makes a new line, and an Enter that ends the composing of a
    // character belongs to the input method.
    if (event.key !== 'Enter' || event.isComposing || !(control instanceof HTMLInputElement)) return;
    if (['button', 'submit', 'reset'].includes(control.type)) return;
    // Otherwise the browser would submit the form through its hidden submit button.
    event.preventDefault();
    goToNextControl(this.element.current as HTMLFormElement, control);
  };

  private leadToOwn = (event: MouseEvent): void => {
    leadToOwnControl(this.element.current as HTMLFormElement, event);
  };

  private check = (event: Event): void => {
    event.preventDefault();
    // Comes before validating, since errors show only for touched fields.
    this.form.touchAll();
    this.form.validate();
  };

  render() {
    const { fieldProperties, formTitle, formId } = this.props;
    const { refused, elsewhere } = this.state;
    const data = this.form.substore;
    // Set before the early return as well, so that a form without a substore isn't drawn again
    // with each change elsewhere in the store.
    this.drawn = data;
    if (!data) return null;
    return (
      <form
        ref={this.element}
        noValidate
        onSubmit={this.check}
        onKeyDown={this.goOn}
        onClick={this.leadToOwn}
      >
        {formTitle && (
          <section class="card-section text-center">
            <h1>{formTitle}</h1>
          </section>
        )}
        {elsewhere.length > 0 && (
          <section class="card-section">
            {elsewhere.map(({ key, label, text }) => (
              <small key={key} class="error" tabIndex={-1}>
                <span>
                  {label}: <MessageText text={text} />
                </span>
              </small>
            ))}
          </section>
        )}
        {fieldProperties.map((row, index) => this.drawRow(row, index, data))}
        <input type="submit" class={`${formId}-submit`} style={{ display: 'none' }} />
        {refused > 0 && (
          <p class="step-notice is-urgent" role="status">
            <button
              type="button"
              // The focus stays in the field from which it goes on.
              onMouseDown={(event) => event.preventDefault()}
              onClick={this.goToNextWrong}
            >
              <i class="fa fa-exclamation-circle" aria-hidden="true" />
              {refused === 1 ? '1 answer is missing or wrong' : `${refused} answers are missing or wrong`}
              <i class="fa fa-angle-down" aria-hidden="true" />
            </button>
          </p>
        )}
      </form>
    );
  }
}
