/** Scripts of the data service that export functions, by the names under which their users share them. */
import { changeable, loadModule, loadScriptHost } from '../../../platform/scripts/script-host.ts';
import { Connections } from '../../registries/connections.ts';

/** What each script exports. Nothing is ever removed: a script is fetched and run once per page. */
export const scriptModules = new Map<string, any>();

const loading = new Map<string, Promise<any>>();

/** The global object of each script, by what it exports. */
const globalsOfScripts = new WeakMap<object, any>();

/**
 * Calls a function of a script once for each plain row, which takes over what the script changes. Many rows cross to
 * the script together.
 */
export function callForRows(exports: any, functionName: string, rows: readonly object[]): void {
  const globals = globalsOfScripts.get(exports);
  if (globals) globals.Array.from(rows.map(changeable), exports[functionName], exports);
  else for (const row of rows) exports[functionName](changeable(row));
}

function readScript(path: string): Promise<string> {
  return new Promise((resolve, reject) => {
    if (!Connections.MX) throw new Error(`The script "${path}" can't be read: there is no connection "MX".`);
    Connections.MX.getJson('GetFile.aspx', { Output: 'jsonxml', File: path }, resolve, reject);
  });
}

async function loadScriptModule(name: string, path: string): Promise<any> {
  const [text] = await Promise.all([readScript(path), loadScriptHost()]);
  const { exports, globals } = loadModule(text, path);
  globalsOfScripts.set(exports, globals);
  scriptModules.set(name, exports);
  return exports;
}

/** Gives the exports of the script with that name, which is read from the path when it isn't there yet. */
export function getScriptModule(name: string, path: string): Promise<any> {
  if (scriptModules.has(name)) return Promise.resolve(scriptModules.get(name));
  let module = loading.get(name);
  if (!module) {
    module = loadScriptModule(name, path).finally(() => loading.delete(name));
    loading.set(name, module);
  }
  return module;
}
