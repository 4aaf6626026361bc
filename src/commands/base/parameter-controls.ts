import { error } from '../../foundation/util/log.ts';
import { openDialog } from '../../platform/widgets/dialog.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { AbstractCommand } from './abstract-command.ts';
import { ParameterDialog } from './parameter-dialog.ts';
import { findParameterFile, registryFor } from './parameter-file.ts';
import type { CommandParameters } from './parameters.ts';

/** Asks the user for the parameters of a command. A command class may bring its own. */
export interface ParameterControl {
  /** The class that draws the control. */
  className: string;
  /** Markup of a control that draws itself, or null. */
  html: unknown;
  load(surfaceId?: string, surfaceName?: string): void;
  getUserInput(): any;
  setUpCommand(params: CommandParameters): void;
  handleOnCancel(): void;
  handleOnSubmit(input?: CommandParameters): void;
  handleOnDefault(): void;
  /** Hands on what is to be stored; at design time only. */
  saveCommandState?(params: CommandParameters): void;
}

const OPERATIONS = [
  'load',
  'getUserInput',
  'setUpCommand',
  'handleOnCancel',
  'handleOnSubmit',
  'handleOnDefault',
] as const;

export function isParameterControl(control: any): control is ParameterControl {
  return (
    typeof control === 'object' &&
    control !== null &&
    typeof control.className === 'string' &&
    control.className !== '' &&
    'html' in control &&
    typeof control.html !== 'function' &&
    !Array.isArray(control.html) &&
    OPERATIONS.every((name) => typeof control[name] === 'function')
  );
}

/** What both standard controls do: they show the dialog of the command's parameter file, when it has one. */
abstract class FileControl implements ParameterControl {
  readonly className = 'Qel.Toolkit.UI.InputValidator';
  readonly html = null;
  protected abstract readonly surface: 'DTC' | 'RTC';
  private isSearching = false;

  constructor(protected readonly command: AbstractCommand<any>) {}

  load(): void {
    // On a slow line people tap again.
    if (this.isSearching) return;
    this.isSearching = true;
    // The first search takes several requests.
    const endNotice = tellWhenSlow('One moment…', this.command.label);
    const end = () => {
      this.isSearching = false;
      endNotice();
    };
    try {
      findParameterFile(this.command, this.surface, (path) => {
        end();
        if (path) this.openDialog(path);
        else this.announce(this.command.params);
      });
    } catch (failure) {
      end();
      error(failure);
    }
  }

  private openDialog(transformerPath: string): void {
    const { command } = this;
    const { params } = command;
    new ParameterDialog({
      transformerPath,
      userPreferencesPath: params.userPreferencesPath,
      record: params,
      okButtonText: params.buttonText ?? 'OK',
      applicationObjects: registryFor(command),
      ...this.dialogSettings(),
      callback: (values) => {
        command.userInput = values;
        this.handleOnSubmit();
      },
    });
  }

  protected abstract dialogSettings(): { dialogMode: string; dialogTitle: string; isModal?: unknown };
  protected abstract announce(params: CommandParameters): void;
  abstract handleOnSubmit(): void;

  getUserInput(): CommandParameters {
    return this.command.userInput;
  }

  setUpCommand(params: CommandParameters): void {
    if (this.command.params) Object.assign(this.command.params, params);
    else this.command.params = { ...params };
  }

  /** The dialog closes itself. */
  handleOnCancel(): void {}

  handleOnDefault(): void {
    const { command } = this;
    if (!this.accepts(command._defaults)) return;
    command.userInput = command._defaults;
    this.handleOnSubmit();
  }

  protected abstract accepts(params: CommandParameters): boolean;
}

/** Asks for the parameters of one run; the command's work begins with `rtcLoaded`. */
export class RunTimeControl extends FileControl {
  protected readonly surface = 'RTC';

  protected dialogSettings() {
    const { params, dialogMode, inputValidatorTitle } = this.command;
    const ownMode = params.rtcDialogMode;
    return {
      dialogMode: typeof ownMode === 'string' && ownMode ? ownMode : dialogMode,
      dialogTitle: inputValidatorTitle,
      isModal: params.IsModal,
    };
  }

  protected announce(params: CommandParameters): void {
    this.command.rtcLoaded._notify(params);
  }

  protected accepts(params: CommandParameters): boolean {
    return this.command.isConfigured(params);
  }

  handleOnSubmit(): void {
    const values = this.getUserInput();
    if (this.accepts(values)) {
      this.setUpCommand(values);
      this.announce(values);
      return;
    }
    openDialog({
      title: 'Invalid Input',
      content: 'These parameters are invalid. Would you like to use the default parameters?',
      width: 'auto',
      height: 'auto',
      buttons: [
        { label: 'Cancel' },
        {
          label: 'OK',
          isMain: true,
          onPress: (dialog) => {
            this.handleOnDefault();
            dialog.close();
          },
        },
      ],
    });
  }
}

/** What a stored configuration doesn't hold: it comes from the place where the command is used. */
const SYSTEM_PARAMETERS = ['KEYFIELDS', 'KEYVALUES', 'RESOURCENAME', 'CONNECTIONID'];

/** Lets a configuration tool edit the command's parameters, and hands back what is to be stored. */
export class DesignTimeControl extends FileControl {
  protected readonly surface = 'DTC';

  protected dialogSettings() {
    const { params, dialogMode, inputValidatorTitle } = this.command;
    params.Label = inputValidatorTitle;
    return { dialogMode, dialogTitle: params.Id ?? inputValidatorTitle };
  }

  protected announce(params: CommandParameters): void {
    this.command.dtcLoaded._notify(params);
  }

  protected accepts(params: CommandParameters): boolean {
    return this.command.isEnabled(params);
  }

  handleOnSubmit(): void {
    const { command } = this;
    this.setUpCommand(this.getUserInput());
    if (!this.accepts(command.params)) {
      showToast('Parameters setup is invalid.');
      return;
    }
    this.saveCommandState(command.params);
    this.announce(command.params);
  }

  saveCommandState(params: CommandParameters): void {
    this.command.readyToSave._notify(params);
  }

  /** The command's configuration; its expressions stand there as texts. */
  getConfig(): CommandParameters {
    const { params, configParams } = this.command;
    const names = Object.keys(params);
    const wanted = configParams
      ? configParams.map((wish) => names.findLast((name) => name.toUpperCase() === wish.toUpperCase()))
      : names;
    const stored = wanted.filter((name) => name && !SYSTEM_PARAMETERS.includes(name.toUpperCase()));
    return Object.fromEntries(stored.map((name) => [name, params[name!]]));
  }
}
