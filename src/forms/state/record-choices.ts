import type { FieldAddress } from './types.ts';

/** Values of a record that was chosen in a field that searches records. */
export type AutoFillValues = Readonly<Record<string, any>>;

export interface RecordChoice {
  readonly values: AutoFillValues;
  /** The user hasn't chosen it just now: what was entered meanwhile stays. */
  readonly isLate: boolean;
  /** The values come from several records, and more may follow. */
  readonly isOfAll?: boolean;
}

/** Names a field for as long as it is there: its section may move. */
export const idOfField = (field: FieldAddress): string =>
  'key' in field ? field.key : `${field.group}[${field.section}].${field.child}`;

const isSameTable = (one: AutoFillValues, other: AutoFillValues) => {
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length && names.every((name) => Object.is(one[name], other[name]))
  );
};

/** The records that were chosen in a form's search fields. */
export class RecordChoices {
  /** By the ids of the fields, the latest last. */
  private readonly choices = new Map<string, RecordChoice>();
  /** The values of all of them, the latest on top. */
  private common: RecordChoice | undefined;

  /** `searchFields`: the keys of the fields that search, "Owners[].Name" for one of each section. */
  constructor(private readonly searchFields: ReadonlySet<string>) {}

  /** False where nothing changes by it. */
  take(field: string, choice: RecordChoice): boolean {
    const known = this.choices.get(field);
    if (known && isSameTable(known.values, choice.values)) return false;
    this.choices.delete(field);
    this.choices.set(field, choice);
    this.common = {
      values: { ...this.commonValues, ...choice.values },
      isLate: choice.isLate,
      isOfAll: true,
    };
    return true;
  }

  get commonValues(): AutoFillValues {
    return this.common?.values ?? {};
  }

  /** The record by which a field is filled in that listens to these, if any was chosen. Where none of them searches, it is the values of all. */
  for(listened: readonly FieldAddress[]): RecordChoice | undefined {
    const searching = listened.filter((field) =>
      this.searchFields.has('key' in field ? field.key : `${field.group}[].${field.child}`),
    );
    if (searching.length === 0) return this.common;
    const ids = new Set(searching.map(idOfField));
    return [...this.choices].findLast(([id]) => ids.has(id))?.[1];
  }
}
