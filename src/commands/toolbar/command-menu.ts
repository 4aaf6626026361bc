import { getBestFile } from '../../foundation/connection/files.ts';
import { type IConnection, type IRemoteConnection, isOwnRefusal } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
  registryOf,
} from '../../foundation/registries/application-objects.ts';
import { Connections, keptText } from '../../foundation/registries/connections.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { debug } from '../../foundation/util/log.ts';
import {
  faultOf,
  getChildNodeByName,
  getChildNodesByName,
  getNodeInnerXml,
  getNodeValue,
  getXmlDom,
  xmlToObject,
} from '../../foundation/util/xml.ts';
import { deviceCache } from '../../offline/kept-files/device-cache.ts';
import { Retry } from '../../platform/line/retry.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import type { MenuItem } from '../../state/branches/menu.ts';
import { type CommandDefinition, getCommand } from '../../toolkit/command-configuration.ts';
import { createCommand, tellCommandSlip } from '../base/create-command.ts';
import { COMMAND_EVENT } from '../command-event.ts';
import { type Command, type CommandClass, DEFAULT_BUTTONS, iconAddress } from './buttons.ts';
import { tellMissingCommand } from './missing-command.ts';

/** Draws the buttons of a toolbar. */
interface ToolbarView {
  render(callback: () => void): void;
}

type ToolbarViewClass = new (parameters: {
  mapName: string;
  surfaceId: string;
  buttons: MenuItem[];
  templateName: string;
}) => ToolbarView;

/** What the buttons of one toolbar share. */
interface Toolbar {
  /** The file that it is read from. */
  path: string;
  registry: ObjectRegistry;
  connection: IConnection;
  /** Each command by the id of its button, from the first tap on; of a button without an id by its element. */
  commands: Map<string | Element, Command>;
  /** Whether a button is missing only because the script of its command hasn't come. */
  isIncomplete?: boolean;
}

/** Where a toolbar file may lie, the user's own first. */
function toolbarPaths(registry: ObjectRegistry, configFileName: string): string[] {
  const { account, login } = remoteConnectionOf(registry);
  const folders = registry.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
  return [`${account}/${login}`, folders.PRODUCTION, folders.APPLICATION].map(
    (folder) => `${folder}/Config/${configFileName}`,
  );
}

/** How toolbar files are asked for; the connection keeps the answers. */
const TOOLBAR_QUESTION = { OutputFormat: 'xml' };

/** The first file that there is, where the device knows of those before it that they aren't there. */
async function findKept(
  connection: IRemoteConnection,
  paths: string[],
): Promise<{ text?: string; path?: string }> {
  for (const path of paths) {
    const text = await keptText(connection, path);
    if (text !== undefined || !(await deviceCache.isMissing(path))) return { text, path };
  }
  return {};
}

/** Asks for a toolbar file before its turn, in the two folders where it most likely lies. */
export async function fetchToolbarEarly(registry: ObjectRegistry, configFileName: string): Promise<void> {
  const connection = remoteConnectionOf(registry);
  const paths = toolbarPaths(registry, configFileName);
  if ((await findKept(connection, paths)).text !== undefined) return;
  for (const FILE of paths.slice(0, 2)) connection.getFile({ ...TOOLBAR_QUESTION, FILE });
}

/**
 * Reads a toolbar file from the first "Config" folder that has it, makes a button of each of its commands, and hands
 * them to a view, which is registered under the toolbar's id. Without a file the toolbar has no buttons.
 */
export function CommandMenu(
  View: ToolbarViewClass,
  surfaceId: string,
  mapName: string,
  configFileName: string,
  templateName: string,
  constructorCallback?: ((buttons: MenuItem[]) => void) | null,
  connectionId?: string | null,
): void {
  const registry = registryOf(mapName)!;
  const connection = remoteConnectionOf(registry);
  const source = typeof connectionId === 'string' ? Connections[connectionId] : connection;
  const paths = toolbarPaths(registry, configFileName);
  let buildAgain = () => {};
  const retry = new Retry(() => buildAgain());
  const build = async (text?: string, path = configFileName, failure?: unknown) => {
    buildAgain = () => build(text, path);
    if (text === undefined) debug('No custom toolbar configuration found.');
    if (isOwnRefusal(failure))
      tellSlip(
        path,
        `There is no such file: ${paths.join(', ')}.`,
        `The menu "${surfaceId}" has no entries.`,
      );
    const file = getXmlDom(text ?? '<Commands/>');
    const fault = faultOf(file);
    if (fault)
      tellSlip(
        path,
        `It is no valid XML: ${fault}.`,
        `What stands behind that is missing on the menu "${surfaceId}".`,
      );
    const toolbar: Toolbar = { path, registry, connection, commands: new Map() };
    const buttons = await readButtons(file, toolbar);
    if (toolbar.isIncomplete) retry.failed();
    const view = new View({ mapName, surfaceId, buttons, templateName });
    registry.addObject(surfaceId, view);
    view.render(() => constructorCallback?.(buttons));
  };
  findKept(connection, paths).then(({ text, path }) => {
    if (text === undefined) getBestFile(source, paths, build, TOOLBAR_QUESTION);
    else build(text, path);
  });
}

/** The sections of the file, then the buttons outside of them. */
async function readButtons(file: XMLDocument, toolbar: Toolbar): Promise<MenuItem[]> {
  const root = getChildNodeByName(file, 'Commands');
  const [sections, buttons] = await Promise.all([
    Promise.all(getChildNodesByName(root, 'Section').map((section) => readSection(section, toolbar))),
    readCommands(getChildNodesByName(root, 'Command'), toolbar),
  ]);
  return [...sections, ...buttons];
}

async function readSection(section: Element, toolbar: Toolbar): Promise<MenuItem> {
  const childText = (name: string) => getNodeValue(getChildNodeByName(section, name)) as string;
  return {
    text: section.getAttribute('text'),
    isSection: true,
    Label: childText('Label'),
    Icon: childText('Icon'),
    Id: childText('Id'),
    Description: childText('Description'),
    children: await readCommands([...section.getElementsByTagName('Command')], toolbar),
  };
}

async function readCommands(elements: Element[], toolbar: Toolbar): Promise<MenuItem[]> {
  const buttons = await Promise.all(elements.map((element) => readButton(element, toolbar)));
  return buttons.filter((button) => button !== null);
}

/** Nothing when the file names no command, or one that the app doesn't have. */
function readButton(element: Element, toolbar: Toolbar): Promise<MenuItem | null> {
  return new Promise((resolve) => {
    getCommand(element, toolbar.connection, (OwnCommand, definition, failure) => {
      if (failure) {
        toolbar.isIncomplete = true;
        resolve(null);
        return;
      }
      const button = definition ? makeButton(element, definition, OwnCommand, toolbar) : null;
      const className = getNodeValue(getChildNodeByName(element, 'Class'));
      const label = getNodeValue(getChildNodeByName(element, 'Label')) ?? element.getAttribute('ID');
      if (className) tellCommandSlip(toolbar.path, className, definition?.parameters, label);
      if (!button) {
        debug(`AppSetup: Toolbar command not defined for node '${getNodeInnerXml(element)}'`);
        const wrong = `"${element.getAttribute('ID')}" names no class, and is no command of the app's own.`;
        if (!className) tellSlip(toolbar.path, wrong, `"${label}" is missing on the menu.`);
      }
      resolve(button);
    });
  });
}

function makeButton(
  element: Element,
  definition: CommandDefinition,
  OwnCommand: CommandClass | null | undefined,
  { registry, commands }: Toolbar,
): MenuItem | null {
  const standard = DEFAULT_BUTTONS.get(definition.id ?? '');
  const Command = OwnCommand ?? standard?.Command;
  if (!Command) return null;

  // Whatever is bound to the standard button must not reach a command of the file's own.
  const id = `${definition.id ?? ''}${OwnCommand && standard ? '_Custom' : ''}`;
  const key = id || element;
  const parameters = { ...definition.parameters, commandId: id };
  const event = registry.getObjectByName(COMMAND_EVENT);
  const notify = () => event?._notify({ command: { id: element.getAttribute('ID') }, source: id });

  /** Some of the standard ones only show something, and can't be run. */
  const make = () =>
    OwnCommand
      ? createCommand(OwnCommand, parameters, Qel.CommandContext, definition.label)
      : new Command(parameters, Qel.CommandContext, definition.label);
  const run = () => {
    const command = commands.get(key) ?? make();
    if (!command) {
      tellMissingCommand(definition.label);
      return;
    }
    commands.set(key, command);
    if (command.exec && (!command.isEnabled || command.isEnabled())) {
      notify();
      command.exec();
    } else if (!OwnCommand && standard?.isCounted) {
      notify();
    }
  };
  return {
    ...(xmlToObject(element) as object),
    callback: run,
    prepare: () => OwnCommand?.prepare?.(null, parameters),
    Id: id,
    id,
    CssClass: definition.cssClass ?? standard?.cssClass ?? '',
    IconFile: iconAddress(
      definition.iconFile,
      registry.getObjectByName(ApplicationObjectNames.IMAGE_LOCATION),
    ),
  };
}
