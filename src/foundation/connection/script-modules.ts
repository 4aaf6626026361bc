/** Scripts of the data service that export functions, by the names under which their users share them. */
import { loadModule, loadScriptHost } from '../../platform/scripts/script-host.ts';
import { Connections } from '../registries/connections.ts';

/** What each script exports. Nothing is ever removed: a script is fetched and run once per page. */
export const scriptModules = new Map<string, any>();

const loading = new Map<string, Promise<any>>();

function readScript(path: string): Promise<string> {
  return new Promise((resolve, reject) => {
    if (!Connections.MX) throw new Error(`The script "${path}" can't be read: there is no connection "MX".`);
    Connections.MX.getJson('GetFile.aspx', { Output: 'jsonxml', File: path }, resolve, reject);
  });
}

async function loadScriptModule(name: string, path: string): Promise<any> {
  const [text] = await Promise.all([readScript(path), loadScriptHost()]);
  const { exports } = loadModule(text, path);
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
