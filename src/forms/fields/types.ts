import type { ComponentType } from 'preact';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { WidgetProps } from '../definition/types.ts';
import type { FieldOperations, OpenForm } from '../open-form.ts';
import type { AutoFillValues } from '../state/record-choices.ts';

/** Class of a hidden field, and the value of `hidden` once a field is compiled. */
export const HIDE_CLASS = 'hide';
/** Class of a row whose fields are all hidden. */
export const IS_COLLAPSED_CLASS = 'is-collapsed';
/** Class of the label of a field that has to be filled in. */
export const IS_REQUIRED = 'is-required';

/** What field compilation needs of the form around a field. */
export interface FormShell {
  readonly form: OpenForm;
  readonly props: {
    storePath: string;
    formId: string;
    record?: DataRecord | null;
    applicationObjects?: ObjectRegistry | null;
  };
  /** The values of all records that were chosen in search fields. */
  state: { autoFillValues: AutoFillValues };
}

/** What a widget is drawn with: the members of its definition in lower case, and over them what the form knows of it. */
export interface FieldProps extends WidgetProps, FieldOperations {
  /** The field's key. (`key` itself stays with the view library.) */
  fieldKey: string;
  /** What the form holds. */
  value?: any;
  /** What it held at first. */
  initialValue?: any;
  /** For tick boxes: what the value says, or nothing where it says neither. */
  checked?: boolean;
  /** Messages show only once the field was touched. */
  touched: boolean;
  error?: string;
  warning?: string;
  /** The type in lower case. */
  componentName: string;
  /** Width in twelfths of the row. */
  mediumcolumns: string | number;
  isrequired?: string;
  /** `HIDE_CLASS` or the empty text. */
  hidden: any;
  blockGrid: string;
  record?: DataRecord | null;
  applicationObjects?: ObjectRegistry | null;
  storePath: string;
  formId: string;
  autoFillValues: AutoFillValues;
}

export type Widget = ComponentType<FieldProps>;

/** Gives the properties to go on with. */
export type ListenerHandler = (props: FieldProps) => FieldProps;
