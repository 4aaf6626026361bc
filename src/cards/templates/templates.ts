import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import { fileConnection } from '../../foundation/registries/connections.ts';
import { debug, warn } from '../../foundation/util/log.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { compileTemplate, precompiledTemplates, type Template } from './engine.ts';
import './helpers.ts';

type Receiver<Value> = ((value: Value | null) => void) | null | undefined;

/** Compiled templates by their text: a list of cards runs the same one for each of them. */
const compiled = new Map<string, Template>();

type Readers = Map<string, ((text: string | null) => void)[]>;

/** Who waits for a file that is being read, for each connection. */
const reads = new WeakMap<object, Readers>();

function compile(text: string): Template {
  let template = compiled.get(text);
  if (!template) {
    template = compileTemplate(text);
    compiled.set(text, template);
  }
  return template;
}

/** Runs what may fail; a failure is logged behind the given words and gives nothing. */
function attempt<Value>(words: string, work: () => Value): Value | null {
  try {
    return work();
  } catch (failure) {
    warn(`${words}: ${failure}`);
    return null;
  }
}

/** Templates by path on the data service, or by the name of a precompiled one. Every failure is answered with null. */
export const Templates = {
  getTemplateByName(name: string): Template | null {
    debug(`getTemplateByName: Retrieving precompiled template: ${name}`);
    const template = precompiledTemplates.get(name);
    debug(
      template
        ? `getTemplateByName: Successfully retrieved precompiled template: ${name}`
        : `getTemplateByName: Unable to retriev precompiled template: ${name}`,
    );
    return template ?? null;
  },

  /** The path is sent in capitals; folder names in it are found in any case. Without a path the answer comes at once. */
  getTemplateByPath(path: unknown, mapName: string, callback: Receiver<string>): void {
    if (typeof callback !== 'function') {
      warn('getTemplateByPath: No callback specified');
      return;
    }
    if (typeof path !== 'string') {
      debug('getTemplateByPath: no path specified');
      callback(null);
      return;
    }
    const fail = () => {
      warn('getTemplateByPath: Failed to retrieve template');
      callback(null);
    };
    const registry = registryOf(mapName);
    const connection =
      registry && fileConnection(registry.getObjectByName(ApplicationObjectNames.CONNECTION_ID) ?? '');
    if (!connection) {
      fail();
      return;
    }
    const folders = registry.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
    const file = fieldReplace(path.toUpperCase(), folders, null, null, true);
    const take = (text: string | null) => {
      if (text === null) {
        fail();
        return;
      }
      debug('getTemplateByPath: Retrieved template');
      callback(text);
    };
    // All cards of a list ask at once.
    const underway: Readers = reads.get(connection) ?? new Map();
    reads.set(connection, underway);
    const waiting = underway.get(file);
    if (waiting) {
      waiting.push(take);
      return;
    }
    const takers = [take];
    underway.set(file, takers);
    const finish = (text: string | null) => {
      underway.delete(file);
      for (const taker of takers) taker(text);
    };
    connection.getFile({ file }, finish, () => finish(null));
  },

  /** The compiled template of the path, else the precompiled one of the name. */
  getTemplate(
    name: string,
    path: unknown,
    mapName: string,
    callback: (template: Template | null) => void,
  ): void {
    Templates.getTemplateByPath(path, mapName, (text) => {
      const template =
        typeof text === 'string'
          ? attempt('getTemplate: failed to compile template', () => compile(text))
          : null;
      callback(template ?? Templates.getTemplateByName(name));
    });
  },

  /** The markup of a template run with the parameter object. */
  runTemplate(
    name: string,
    path: unknown,
    params: unknown,
    mapName: string,
    callback: Receiver<string>,
  ): void {
    if (typeof callback !== 'function') {
      warn('runTemplate: No callback specified');
      return;
    }
    const run = (template: Template | null) =>
      template && attempt('runTemplate: failed to run template', () => template(params));
    Templates.getTemplateByPath(path, mapName, (text) => {
      const template =
        typeof text === 'string'
          ? attempt('runTemplate: failed to compile template', () => compile(text))
          : null;
      callback(run(template) ?? run(Templates.getTemplateByName(name)));
    });
  },
};
