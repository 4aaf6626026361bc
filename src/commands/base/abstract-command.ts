import { errorMessage } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { Qel } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error } from '../../foundation/util/log.ts';
import { fieldReplace, resolveFolderAliases } from '../../foundation/util/texts.ts';
import { AddLayerToLegend } from '../../map/composition/legend-entries.ts';
import { GetOnDemandLayer } from '../../map/composition/on-demand/on-demand-layers.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import type { CommandContext } from '../../state/application-context.ts';
import {
  DesignTimeControl,
  isParameterControl,
  type ParameterControl,
  RunTimeControl,
} from './parameter-controls.ts';
import { VALIDATOR_PATHS } from './parameter-file.ts';
import {
  type CommandParameters,
  connectionIdFor,
  evaluateParameters,
  expressionsBehind,
  noteExpressions,
  type OnDemandLayerEntry,
} from './parameters.ts';

/** What `commandExecuted` of most commands carries. */
export interface CommandOutcome<Value = unknown> {
  self: AbstractCommand;
  /** Whether the command did its work. */
  executed: boolean;
  value?: Value;
}

/** The questions for records that have no answer yet, each with the command that asks. A card makes one for every tap. */
const underway = new Set<string>();

/**
 * Base of every command: what a menu item, a button of a card, a form or a task of a workflow names by its class and
 * runs with `exec`. See docs/writing-a-command.md.
 *
 * A command works in one of two ways. One that needs a record of the data service overrides `_execute` and leaves
 * `exec` alone, which first makes the layers and fetches the record that the parameters name. Any other overrides `exec`.
 *
 * The constructor calls members that subclasses override, so fields that it sets are declared here without values.
 */
export class AbstractCommand<Parameters extends CommandParameters = CommandParameters> {
  /** The parts of the name of a parameter file that belong to the class; see `parameter-file.ts`. */
  static readonly transformerType: string = 'INPUTVALIDATOR';
  static readonly commandNamespace: string | undefined = undefined;
  static readonly commandName: string | undefined = undefined;

  /** The caller's own bag, unless the class has default parameters. */
  declare params: Parameters;
  declare context: CommandContext;
  declare label: string | undefined;

  declare isActiveChanged: QelEvent;
  declare isEnabledChanged: QelEvent;
  /** The command begins its work; carries the parameter `CloseWindow`. */
  declare executed: QelEvent;
  /** The parameters were entered at design time. */
  declare dtcLoaded: QelEvent;
  /** The parameters of this run are there: no question was to be asked, or the user has answered it. */
  declare rtcLoaded: QelEvent;
  /** A configuration is ready to be stored. */
  declare readyToSave: QelEvent;

  /** What the user entered last in a parameter dialog. */
  declare userInput: Record<string, any>;
  declare transformerType: string;
  declare commandNamespace: string | undefined;
  declare commandName: string | undefined;
  declare layerFolder: string;
  declare layerName: string;
  declare surfaceName: string;
  declare dialogMode: string;
  declare inputValidatorTitle: string;
  /** Names of the parameters that make up the configuration; all of them when it is not given. */
  declare configParams: string[] | undefined;
  declare _defaults: CommandParameters;
  declare _designTimeControl: ParameterControl | { Error: string };
  declare _runTimeControl: ParameterControl | { Error: string };

  /** What `exec` reads, also after a subclass has put another bag into `params`. */
  declare private givenParams: CommandParameters;

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    this.isActiveChanged = new QelEvent();
    this.isEnabledChanged = new QelEvent();
    this.executed = new QelEvent();
    this.dtcLoaded = new QelEvent();
    this.rtcLoaded = new QelEvent();
    this.readyToSave = new QelEvent();
    this.userInput = {};
    this.label = label;
    this.context = context ?? Qel.CommandContext;
    this.setupControls();

    const bag = withDefaults(this.getDefaultParameters(), params);
    this.params = bag as Parameters;
    this.givenParams = bag;
    bag.validatorPaths = [...VALIDATOR_PATHS];
    evaluateParameters(bag, label);
    bag.resourceConnectionId = connectionIdFor(bag);
    bag.ConnectionId ||= bag.resourceConnectionId;
  }

  private setupControls(): void {
    const { transformerType, commandNamespace, commandName } = this.constructor as typeof AbstractCommand;
    Object.assign(this, { transformerType, commandNamespace, commandName });
    this.layerFolder = commandNamespace ?? 'QEL_TOOLKIT_COMMANDS';
    this.layerName = commandName ?? '';
    this.surfaceName = '';
    this.dialogMode = 'ALWAYS_PROMPT';
    this.inputValidatorTitle = this.label ?? '';
    this._defaults = { validatorPaths: [...VALIDATOR_PATHS] };
    this._designTimeControl = new DesignTimeControl(this);
    this._runTimeControl = new RunTimeControl(this);
  }

  /**
   * The parameters that hold where none is configured. A configured value replaces the whole default, also where that is
   * an object. The constructor calls this, so it can't read fields of the subclass.
   */
  protected getDefaultParameters(): CommandParameters | undefined {
    return undefined;
  }

  /** The fields that the record must be fetched with; "*" at the first place stands for all. */
  getRequiredFields(): string[] {
    return [];
  }

  /** The form in which the record's geometry is fetched; -1 leaves it to the data service. */
  getReturnGeoType(): number {
    return -1;
  }

  getName(): string | undefined {
    return this.label;
  }

  /** Whether the command can work with what the user entered. */
  isConfigured(_input: CommandParameters): boolean {
    return true;
  }

  /** The work of the command, with the record that the parameters name if they name one. */
  _execute(_rows?: unknown, _recordSets?: RecordSet[]): void {
    showAlert('AbstractCommand.execute must be overridden!');
  }

  /**
   * Runs the command. Callers hand over what they have: mostly a record set, some a callback behind it, form buttons
   * their parameters. A subclass reads what it knows and ignores the rest.
   */
  exec(..._given: any[]): void {
    const { OnDemandLayers, ConnectionId } = this.givenParams;
    if (OnDemandLayers && ConnectionId) {
      this.getOnDemandLayers(OnDemandLayers, ConnectionId, () => this.run());
    } else this.run();
  }

  private run(): void {
    const { ResourceName, KeyFields, KeyValues, ConnectionId, CloseWindow } = this.givenParams;
    if (ResourceName && KeyFields && KeyValues && ConnectionId) {
      this.fetchRecord(ResourceName, KeyFields, KeyValues);
      return;
    }
    this.executed._notify(CloseWindow);
    this._execute();
  }

  private fetchRecord(resourceName: string, keyFields: string, keyValues: string): void {
    const { resourceConnectionId, TimeFrame, Links, CloseWindow } = this.givenParams;
    const datasource = TimeFrame ? `${resourceName}.${TimeFrame}` : resourceName;
    const keyNames = keyFields.split(',');
    const required = this.getRequiredFields();
    const fields = required[0] === '*' ? required : [...new Set([...required, ...keyNames])];
    const returnGeoType = this.getReturnGeoType();
    const request = {
      datasource,
      fields: fields.join(','),
      ...(returnGeoType !== -1 && { returnGeoType }),
      ...(Links && { links: fieldReplace(Links, this.givenParams) }),
      keyName: keyFields,
      keyValue: keyValues,
      returnFullWkt: 'true',
    };
    const tell = (reason: string) => showToast(reason, { header: this.label });
    const fail = (failure: unknown) => {
      error(`Error in AbstractCommand2 getByKey: ${errorMessage(failure)}`);
      tell('The record could not be loaded. Check the connection and try again.');
    };
    const connection = connectionOf(datasource, resourceConnectionId ?? '');
    if (!connection) {
      fail(`there is no connection "${resourceConnectionId}"`);
      return;
    }
    // On a weak line people tap again.
    const question = JSON.stringify([this.constructor.name, this.label, request]);
    if (underway.has(question)) return;
    underway.add(question);
    const endNotice = tellWhenSlow('This is being loaded.', this.label);
    const end = () => {
      underway.delete(question);
      endNotice();
    };
    const take = (answer: any) => {
      end();
      const { Data, RecordSet: chained } = answer?.Response?.Results ?? {};
      if (!Data && !chained) {
        tell('This record does not exist any more.');
        return;
      }
      this.executed._notify(CloseWindow);
      this._execute(chained ?? Data.Row, JSON2RecordSet(answer, keyNames, datasource));
    };
    connection.getJson('GetByKey.aspx', request, take, (failure) => {
      end();
      fail(failure);
    });
  }

  /** Calls back once all layers of the list are there. One that can't be had is reported, and no callback follows. */
  getOnDemandLayers(list: OnDemandLayerEntry[] | string, connectionId: string, callback: () => void): void {
    const entries: OnDemandLayerEntry[] = typeof list === 'string' ? JSON.parse(list) : list;
    const finishOne = countDown(entries.length, callback);
    const map = this.context.map!;
    for (const entry of entries) {
      entry.resourceName = resolveFolderAliases(entry.resourceName, Connections[connectionId]);
      const { resourceName, templateName, overwrite, groupId, groupName } = entry;
      const description = typeof entry.description === 'string' ? entry.description : undefined;
      const take = (reference: any) => {
        if (!reference) return;
        if (typeof groupId === 'string') {
          AddLayerToLegend(reference, map, groupId, groupName, entry.makeVisible, entry.makeIdentifiable);
        }
        finishOne();
      };
      const fail = (message: string) => showAlert(message);
      GetOnDemandLayer(resourceName, templateName, map, description, overwrite === true, take, fail);
    }
  }

  // The controls through which the user enters parameters.

  isValidRTC(control: unknown): control is ParameterControl {
    return isParameterControl(control);
  }

  isValidDTC(control: unknown): control is ParameterControl {
    return isParameterControl(control) && typeof control.saveCommandState === 'function';
  }

  getDTC(): any {
    const control = this._designTimeControl;
    return this.isValidDTC(control) ? control : this.getDefaultDTC(this.params);
  }

  setDTC(control: unknown): void {
    this._designTimeControl = this.isValidDTC(control)
      ? control
      : { Error: 'Not a valid Design-Time Control' };
  }

  getRTC(): ParameterControl | undefined {
    const control = this._runTimeControl;
    return this.isValidRTC(control) ? control : undefined;
  }

  setRTC(control: unknown): void {
    this._runTimeControl = this.isValidRTC(control) ? control : { Error: 'Not a valid Run-Time Control' };
  }

  getDefaultDTC(_params?: CommandParameters): any {
    return undefined;
  }

  getDefaultRTC(): any {
    return undefined;
  }

  /** Whether the command can run, with the given parameters in place of its own where there are any. */
  isEnabled(_params?: CommandParameters): boolean {
    return true;
  }
}

/** Without defaults the caller's own bag, which the command edits; else a new one. */
function withDefaults(
  defaults: CommandParameters | undefined,
  params: CommandParameters | null | undefined,
): CommandParameters {
  if (!defaults) return params ?? {};
  const merged = { ...defaults };
  for (const [name, value] of Object.entries(params ?? {})) if (value !== undefined) merged[name] = value;
  noteExpressions(merged, expressionsBehind(params));
  return merged;
}
