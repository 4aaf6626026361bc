import { QelEvent } from '../../foundation/events/event.ts';
import type { FieldDescription, Resource } from '../../resources/resource.ts';

export interface ChosenField {
  name: string;
  /** What the user calls the field, as it was typed. */
  label?: string;
}

interface FieldPickerSettings {
  /** What is chosen to begin with, in its order. */
  fields?: ChosenField[];
  /** As many fields may be chosen; any number where it is missing. */
  maxFields?: number;
  /** Names joined by ",": the fields to offer in place of the resource's own. */
  overrideFields?: string | null;
  /** Offered behind the fields. */
  furtherFields?: string[];
}

/** What a field picker offers, once the resource has told its fields. */
export interface FieldChoice {
  fields: FieldDescription[];
  chosen: ChosenField[];
  maxFields: number;
  /** The data service gave no answer. */
  isFailed: boolean;
}

/** Finds out which fields of a resource can be chosen. */
export class FieldPickerComponent {
  readonly onInit = new QelEvent<FieldChoice>();

  constructor(
    private readonly resource: Resource | null | undefined,
    private readonly settings: FieldPickerSettings = {},
  ) {}

  init(): void {
    const { resource } = this;
    if (resource) resource.loadResourceMetadata((metadata) => this.announce(metadata === null));
    else this.announce(false);
  }

  private announce(isFailed: boolean): void {
    const { fields: chosen = [], maxFields, overrideFields, furtherFields = [] } = this.settings;
    const described = new Map(this.resource?.getFields(true).map((field) => [field.name, field]));
    const names = overrideFields
      ? overrideFields.split(',')
      : (this.resource?.getFields() ?? []).map(({ name }) => name);
    // What has been chosen earlier can be taken back also when it is not offered any more.
    const all = new Set([...chosen.map(({ name }) => name), ...names, ...furtherFields]);
    this.onInit._notify({
      fields: Array.from(all, (name) => described.get(name) ?? { name }),
      chosen,
      maxFields: maxFields || Number.POSITIVE_INFINITY,
      isFailed,
    });
  }
}
