import { searchFile } from '../../foundation/connection/files.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { resolveName } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
  registryOf,
} from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getKnownFolderLocations } from '../../foundation/util/aliases.ts';
import { getName } from '../../foundation/util/map-element.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { within } from '../../foundation/util/within.ts';
import type { AbstractCommand } from './abstract-command.ts';

const OF_LAYER = '$(TRANSFORMER_TYPE)_$(LAYER_FOLDER)_$(LAYER_NAME)_$(APP_NAME)_$(SURFACE_NAME).xml';
const OF_COMMAND = '$(TRANSFORMER_TYPE)_$(COMMAND_NAMESPACE)_$(COMMAND_NAME)_$(APP_NAME)_$(SURFACE_NAME).xml';

/** Where the parameter file of a command may lie, the user's own first. */
export const VALIDATOR_PATHS: readonly string[] = [
  ...['USER', 'PRODUCTION', 'APPLICATION'].flatMap((folder) => [
    `$(${folder}).TRANSFORMERS/${OF_LAYER}`,
    `$(${folder}).TRANSFORMERS/${OF_COMMAND}`,
  ]),
  '$(APPLICATION).TRANSFORMERS/$(TRANSFORMER_TYPE)_DEFAULT_$(APP_NAME)_$(SURFACE_NAME).xml',
];

export function registryFor(command: AbstractCommand<any>): ObjectRegistry | undefined {
  return registryOf(mapNameOf(command));
}

function mapNameOf({ context }: AbstractCommand<any>): string {
  return context?.map ? getName(context.map) : 'qelMapDiv';
}

/** The paths of the application's settings, then the standard ones, with all that is known filled in. */
function pathsFor(command: AbstractCommand<any>, defaultSurface: string): string[] {
  const settings = registryFor(command)?.getObjectByName(ApplicationObjectNames.APP_SETTINGS);
  const configured = Array.from(
    settings?.querySelectorAll('SurfaceTransformers SurfaceTransformer') ?? [],
    ({ textContent }) => textContent ?? '',
  );
  const names = {
    TRANSFORMER_TYPE: command.transformerType,
    LAYER_FOLDER: command.layerFolder,
    LAYER_NAME: command.layerName,
    COMMAND_NAMESPACE: command.commandNamespace,
    COMMAND_NAME: command.commandName,
    APP_NAME: command.context?.appName,
    SURFACE_NAME: command.surfaceName || defaultSurface,
  };
  const folders = getKnownFolderLocations(mapNameOf(command), true);
  const fill = (text: string, values: object) => String(fieldReplace(text, values) ?? text);
  return [...configured, ...VALIDATOR_PATHS].map((path) => fill(fill(path, names), folders).toUpperCase());
}

/** Milliseconds until a command goes on without its file, rather than begin when nobody expects it any more. */
const FILE_WAIT = 8000;

/** The searches that have been answered or are under way, so that a command waits for one at most. */
const searches = new WeakMap<object, Map<string, Promise<string | undefined>>>();

/**
 * Looks for the parameter file of a command and calls back with its path, never within the call. Mostly there is none.
 */
export function findParameterFile(
  command: AbstractCommand<any>,
  defaultSurface: 'DTC' | 'RTC',
  callback: (path?: string) => void,
): void {
  const connection: IConnection | undefined = Connections[resolveName('connectionID') ?? 'MX'];
  if (!connection) throw new Error('findParameterFile: the connection to the data service is missing.');
  const paths = pathsFor(command, defaultSurface);
  const key = paths.join('\n');
  const known = searches.get(connection) ?? new Map<string, Promise<string | undefined>>();
  searches.set(connection, known);
  const search = known.get(key) ?? searchAll(connection, paths, () => known.delete(key));
  known.set(key, search);
  within(FILE_WAIT, search).then(callback);
}

/** Gives the first path that exists. `isOpen` is called when not all questions have been answered. */
async function searchAll(
  connection: IConnection,
  paths: string[],
  isOpen: () => void,
): Promise<string | undefined> {
  // All at once: one after the other, the user would wait for each answer before anything happens.
  const found = await Promise.all(
    paths.map(
      (path) =>
        new Promise<'there' | 'missing' | 'unanswered'>((resolve) => {
          searchFile(connection, [path], (isThere, unanswered) =>
            resolve(isThere ? 'there' : unanswered ? 'unanswered' : 'missing'),
          );
        }),
    ),
  );
  if (found.includes('unanswered')) isOpen();
  return paths[found.indexOf('there')];
}
