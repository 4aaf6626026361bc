import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { FieldValues } from '../state/types.ts';
import type { ValidatorMap } from '../validation/types.ts';

/** A field that another one listens to. */
export interface ListenedField {
  name: string;
  validators?: ValidatorMap | null;
}

export interface ListenerEntry {
  /** Dotted name of the function that decides. */
  class: string;
  fields: ListenedField[];
}

/** Asks for the records that belong into a group. Calls back without any when there is no answer. */
export type LoadSections = (callback: (sections?: FieldValues[]) => void) => void;

/** A field as the definition describes it: what the reader has worked out, and every other member in lower case. */
export interface WidgetProps {
  /** Under which the form holds the value. A group's ends in "[]", and its children's begin with that. */
  key: string;
  id: string;
  name: string;
  type?: string;
  /** The value to begin with: the record's, else the definition's. */
  initial?: any;
  /** Width in twelfths of the row. */
  size?: string | number;
  validators?: ValidatorMap | null;
  listeners?: ListenerEntry[];
  /** The fields of each section of a group. */
  childfield?: WidgetProps[];
  /** Of a field that was answered on an earlier visit: what the record came with, in a group that of all sections. */
  ownValues?: readonly unknown[];
  /** Of a group whose sections did not come. */
  loadSections?: LoadSections;
  [member: string]: any;
}

export interface DefinitionParameters {
  /** The definition itself when it begins with "<", else where it lies; none makes a form of the record's fields. */
  transformerPath?: string | null;
  record?: DataRecord | null;
  connectionId?: string;
  /** Wins over `connectionId`. */
  ConnectionId?: string;
  /** Names joined by ",": only these, or all but these. */
  showFields?: string;
  hideFields?: string;
  applicationObjects?: ObjectRegistry | null;
}

export interface FormDefinitionResult {
  /** In the order of the definition: one field or group, or the fields of a row. Missing when nothing could be read. */
  fieldPropertyArray?: (WidgetProps | WidgetProps[])[];
  fieldKeys?: string[];
  initialValues?: Record<string, any>;
  validators?: Record<string, ValidatorMap>;
  templatePath: string | null;
}
