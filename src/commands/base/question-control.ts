import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { isTrue } from '../../foundation/util/texts.ts';
import type { AbstractCommand } from './abstract-command.ts';
import type { ParameterControl } from './parameter-controls.ts';
import { ParameterDialog } from './parameter-dialog.ts';
import { registryFor } from './parameter-file.ts';
import type { CommandParameters } from './parameters.ts';

/** A value that a configuration holds as an expression over the record. */
interface StoredExpression {
  eval: string;
}

/** What a configuration tool stores of a command. */
export type StoredConfiguration = Record<string, unknown>;

interface QuestionSettings {
  /** Name of the parameter file in the application's folder, without its ending. */
  file: string;
  title: string;
  /** The class by which a configuration tool knows the control. */
  className?: string;
  /** Makes what is stored out of what was entered. */
  configure(entered: CommandParameters): StoredConfiguration;
}

const isExpression = (value: any): value is StoredExpression => typeof value?.eval === 'string';

/** Expressions are edited as texts; a companion named with "Script" behind says that they are expressions. */
function valuesToShow({ params }: AbstractCommand<any>): CommandParameters {
  const shown: CommandParameters = { ResourceName: params.record?.getResourceName?.(), ...params };
  for (const [name, value] of Object.entries(shown)) {
    if (!isExpression(value)) continue;
    shown[name] = value.eval;
    shown[`${name}Script`] = 'true';
  }
  return shown;
}

/** The design-time control of a command that asks about records: which ones, by which key or query. */
export class QuestionControl implements ParameterControl {
  readonly className: string;
  readonly html = null;
  /** What is to be stored, once the user has confirmed. */
  config: StoredConfiguration | undefined;

  constructor(
    private readonly command: AbstractCommand<any>,
    private readonly settings: QuestionSettings,
  ) {
    this.className = settings.className ?? 'Custom';
  }

  load(): void {
    const registry = registryFor(this.command);
    const folders = registry?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
    new ParameterDialog(
      `${folders?.APP}/Transformers/${this.settings.file}.XML`,
      null,
      'USER_PREFERENCES',
      valuesToShow(this.command),
      this.settings.title,
      'OK',
      registry,
      (entered) => this.handleOnSubmit(entered),
    );
  }

  getUserInput(): StoredConfiguration | undefined {
    return this.config;
  }

  setUpCommand(params: CommandParameters): void {
    Object.assign(this.command.params, params);
  }

  handleOnCancel(): void {}

  handleOnSubmit(entered: CommandParameters): void {
    this.config = this.settings.configure(entered);
    this.saveCommandState(this.config);
  }

  handleOnDefault(): void {}

  saveCommandState(params: StoredConfiguration): void {
    this.command.readyToSave._notify(params);
  }
}

/** The members that were entered, under their own names. */
export function enteredMembers(entered: CommandParameters, names: readonly string[]): StoredConfiguration {
  return Object.fromEntries(names.filter((name) => entered[name]).map((name) => [name, entered[name]]));
}

/** An entered value; where it is to be an expression, what was entered or else the standard one. */
export function enteredValue(
  entered: CommandParameters,
  name: string,
  standardExpression: string,
): string | StoredExpression {
  const text = entered[name] || '';
  const isScript = isTrue(entered[`${name}Script`]);
  return isScript ? { eval: text || standardExpression } : text;
}

/** What all such commands store: how they are called, and whose records they ask for. */
export function commonMembers(entered: CommandParameters, label: string): StoredConfiguration {
  return {
    Label: entered.Label || label,
    Description: entered.Description || '',
    Service: entered.Service || 'GETBYKEY',
    ResourceName: entered.ResourceName || { eval: 'record.getResourceName()' },
  };
}

/** The key of a record: one entered, or that of the record at hand. */
export function keyMembers(entered: CommandParameters): StoredConfiguration {
  const KeyFields = entered.KeyFields || '_QEL_ID';
  return { KeyFields, KeyValues: enteredValue(entered, 'KeyValues', `record.val('${KeyFields}')`) };
}
