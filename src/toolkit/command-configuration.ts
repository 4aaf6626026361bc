/** From configuration to classes: dotted class names, and the `Command` elements of toolbar and search files. */
import { loadClasses } from '../foundation/connection/scripts/class-scripts.ts';
import { type IConnection, mayComeLater, type RequestError } from '../foundation/connection/types.ts';
import { getClassFromString } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { error as logError } from '../foundation/util/log.ts';
import { isTrue } from '../foundation/util/texts.ts';
import { getChildNodeByName, getNodeValue, getNodeXml } from '../foundation/util/xml.ts';

type ConfiguredClass = new (...values: any[]) => any;

/** How a command is described by its element. Members other than `id` and `parameters` are there only when given. */
export interface CommandDefinition {
  id: string | null;
  /** Values by name; a name that occurs several times has a list. */
  parameters: Record<string, any>;
  label?: string;
  help?: { type: string | null; value?: string | null };
  /** Path with its aliases unresolved. */
  iconFile?: string;
  iconTitle?: string | null;
  iconClass?: string;
  cssClass?: string;
  disabled?: true;
  hidden?: true;
}

type CommandCallback = (
  commandClass?: ConfiguredClass | null,
  definition?: CommandDefinition,
  failure?: RequestError,
) => void;

function readParameters(command: Element): Record<string, any> {
  const parameters: Record<string, any> = {};
  for (const element of command.getElementsByTagName('Parameter')) {
    const name = element.getAttribute('Name');
    if (name === null || name === '__proto__') continue;
    const value = element.getAttribute('Value') ?? getNodeXml(element.firstChild as Node);
    const former = Object.hasOwn(parameters, name) ? parameters[name] : null;
    if (!former) parameters[name] = value;
    else if (Array.isArray(former)) former.push(value);
    else parameters[name] = [former, value];
  }
  return parameters;
}

function readHelp(help: Element): CommandDefinition['help'] {
  const type = help.getAttribute('type');
  if (type === 'window') return { type, value: help.getAttribute('url') };
  if (type === 'dialog') return { type, value: getNodeValue(help) };
  return { type };
}

/** What a `Command` element says about its command, whether or not the app has its class. */
function readCommand(command: Element): CommandDefinition {
  const childText = (name: string) => getNodeValue(getChildNodeByName(command, name));
  const definition: CommandDefinition = {
    id: command.getAttribute('ID'),
    parameters: readParameters(command),
  };
  const take = (member: 'label' | 'id' | 'iconFile' | 'iconClass' | 'cssClass', text: string | null) => {
    if (text !== null) definition[member] = text;
  };
  take('label', childText('Label'));
  const help = getChildNodeByName(command, 'Help');
  if (help) definition.help = readHelp(help);
  take('id', childText('Id'));
  const icon = getChildNodeByName(command, 'IconFile');
  if (icon) {
    definition.iconFile = getNodeValue(icon);
    definition.iconTitle = icon.getAttribute('Title');
  }
  take('iconClass', childText('IconClass'));
  take('cssClass', childText('CssClass') ?? childText('cssClass'));
  if (isTrue(command.getAttribute('Disabled'))) {
    definition.disabled = true;
    definition.hidden = true;
  }
  return definition;
}

function loadCommandClass(
  connection: IConnection,
  location: string,
  className: string,
  callback: (failure?: RequestError) => void,
): void {
  const fail = (failure: RequestError) => {
    logError(failure);
    callback(failure);
  };
  const address = `${connection.getBaseUrl()}GetFile.aspx?File=${encodeURIComponent(location)}`;
  const run = (text: string) =>
    loadClasses(text, location, className)
      .catch(logError)
      .then(() => callback());
  connection.getJson(connection.finalizeUrl(address), run, fail);
}

/**
 * Reads a `Command` element and calls back once: with the class and the definition; with the definition alone when
 * the element names no class; with nothing when there is no usable command; and with the failure alone when its script
 * got no answer. A class that is known is handed over before this returns; one that its `Location` defines comes later.
 */
export function getCommand(
  commandNode: Element | null | undefined,
  connection: IConnection,
  callback?: CommandCallback,
): void {
  if (!commandNode) {
    callback?.();
    return;
  }
  const className = getNodeValue(getChildNodeByName(commandNode, 'Class'))?.split(',', 1)[0];
  const location = getNodeValue(getChildNodeByName(commandNode, 'Location'));
  const finish = (failure?: RequestError) => {
    if (typeof callback !== 'function') return;
    const commandClass = className === undefined ? undefined : getClassFromString(className);
    if (commandClass === null && mayComeLater(failure)) callback(undefined, undefined, failure);
    else if (commandClass === null) callback();
    else callback(commandClass, readCommand(commandNode));
  };
  if (location === null || (className && getClassFromString(className))) finish();
  else if (className === undefined) callback?.();
  else loadCommandClass(connection, location, className, finish);
}

/** Loads a script file of the data service and makes one instance of a class. */
export const Factory = {
  load(pathName: string, className: string, callback: (instance: any) => void): void {
    const make = () => {
      const FoundClass = getClassFromString(className);
      let instance: any = null;
      try {
        if (FoundClass) instance = new FoundClass();
      } catch (failure) {
        logError(failure);
      }
      callback(instance);
    };
    if (Connections.MX) Connections.MX.getScript(pathName, make);
    else callback(null);
  },
};
